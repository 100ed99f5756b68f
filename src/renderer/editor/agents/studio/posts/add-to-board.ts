import type { StudioBrief } from '../../../../../shared/agents/post-briefs.ts'
import type { Size } from '../../../../../shared/ai/images.ts'
import type { Brand } from '../../../../../shared/brands/records.ts'
import { findFormat, type SocialTemplate } from '../../../../../shared/social/index.ts'
import { socialOf } from '../../../social/board.ts'
import { newSocialId, openStepRunner, readCampaigns } from '../../../social/post-data.ts'
import { addPostToPage, saveOrRemoveCampaign } from '../../../social/posts.ts'
import { importProductPhotos } from '../../../social/templates/product-photos.ts'
import { ensureTemplateInFile, type TemplateInFile } from '../../../social/templates/template-list.ts'
import type { ManagerEnv } from '../manager-env.ts'

export interface BoardRequest {
  brand: Brand
  productId: string
  /** Name or id of an existing campaign, or the name of a new one. */
  campaign: string
  template: string
  posts: readonly { name: string; formatId: string; format: StudioBrief['formats'][number] }[]
}
export interface BoardResult {
  campaignId: string
  /** The new posts, in the requested order. */
  posts: { id: string; isTemplate: boolean }[]
  /** The reason why the posts lack the product's photo, if they do. */
  photoProblem?: string | undefined
}

/**
 * Adds the requested posts to the board in one undo step. If the template can't be applied, the posts are created
 * without it.
 */
export async function addPostsToBoard(
  env: Pick<ManagerEnv, 'ed' | 'step' | 'show'>,
  { brand, productId, campaign, template, posts }: BoardRequest,
): Promise<BoardResult> {
  const { ed, step } = env
  const isFirst = socialOf(ed).get().posts.length === 0
  const held = template ? await ensureTemplateInFile(ed, template).catch(() => null) : null
  const { problems } = await importProductPhotos(ed, held ? [{ brandId: brand.id, productId }] : [])
  const make = (from: TemplateInFile | null) =>
    step('New posts', () => {
      const { page } = ed.store
      const known = readCampaigns(ed, page).find(({ id, name }) => id === campaign || name === campaign)
      const campaignId = known?.id ?? newSocialId()
      if (!known) {
        const made = { id: campaignId, name: campaign, brandId: brand.id, created: Date.now() }
        saveOrRemoveCampaign(ed, openStepRunner, page, made)
      }
      const made = posts.map(({ name, formatId, format }) => {
        const own = from && matchTemplateFormat(from.data, formatId, format)
        const id = addPostToPage(ed, openStepRunner, {
          name,
          format,
          campaignId,
          productId,
          brandId: brand.id,
          brand,
          formatId: own ?? formatId,
          ...(from && own && { template: { key: from.key } }),
        })
        return { id, isTemplate: own !== null }
      })
      return { campaignId, posts: made }
    })
  // If applying the template fails, the whole undo step is reverted. Then create the posts without the template.
  const made = await (held ? make(held).catch(() => make(null)) : make(null))
  // On an empty board the user isn't looking at anything yet, so show the new posts.
  const box = isFirst && ed.engine.pageBox(made.posts.map(({ id }) => id))
  if (box) env.show(box)
  return { ...made, photoProblem: problems[0] }
}

/**
 * Returns the template's format with this id or size. Templates don't contain a brand's own formats, so those are
 * matched by size.
 */
const matchTemplateFormat = ({ formats }: SocialTemplate, formatId: string, { width, height }: Size) =>
  Object.values(formats).find((id) => {
    const known = findFormat(id)
    return id === formatId || (known?.width === width && known.height === height)
  }) ?? null
