import type { StudioBrief } from '../../../../../shared/agents/briefs.ts'
import type { Size } from '../../../../../shared/ai/images.ts'
import type { Brand } from '../../../../../shared/brands/records.ts'
import { formatById, type SocialTemplate } from '../../../../../shared/social/index.ts'
import { socialOf } from '../../../social/board.ts'
import { newPost, setCampaign } from '../../../social/posts.ts'
import { readCampaigns, socialId, withinWrite } from '../../../social/records.ts'
import { ensureTemplate, type HeldTemplate } from '../../../social/templates/list.ts'
import { productPhotos } from '../../../social/templates/pictures.ts'
import type { ManagerEnv } from '../env.ts'

export interface BoardWanted {
  brand: Brand
  productId: string
  /** The name or the id of one that is there, or a new one's name. */
  campaign: string
  template: string
  posts: readonly { name: string; formatId: string; format: StudioBrief['formats'][number] }[]
}
export interface BoardMade {
  campaignId: string
  /** In the order asked for. */
  posts: { id: string; isTemplate: boolean }[]
  /** Whose photo the template's posts lack, and why. */
  photoProblem?: string | undefined
}

/** Puts a request's posts on the board in view, all in one step; without the template where it can't be applied. */
export async function boardPosts(
  env: Pick<ManagerEnv, 'ed' | 'step' | 'show'>,
  { brand, productId, campaign, template, posts }: BoardWanted,
): Promise<BoardMade> {
  const { ed, step } = env
  const isFirst = socialOf(ed).get().posts.length === 0
  const held = template ? await ensureTemplate(ed, template).catch(() => null) : null
  const { problems } = await productPhotos(ed, held ? [{ brandId: brand.id, productId }] : [])
  const make = (from: HeldTemplate | null) =>
    step('New posts', () => {
      const { page } = ed.store
      const known = readCampaigns(ed, page).find(({ id, name }) => id === campaign || name === campaign)
      const campaignId = known?.id ?? socialId()
      if (!known) {
        const made = { id: campaignId, name: campaign, brandId: brand.id, created: Date.now() }
        setCampaign(ed, withinWrite, page, made)
      }
      const made = posts.map(({ name, formatId, format }) => {
        const own = from && formatOfSize(from.data, formatId, format)
        const id = newPost(ed, withinWrite, {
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
  // a template that fails half-way is taken back with all that was made of it
  const made = await (held ? make(held).catch(() => make(null)) : make(null))
  // on an empty board nobody is looking at anything yet
  const box = isFirst && ed.engine.pageBox(made.posts.map(({ id }) => id))
  if (box) env.show(box)
  return { ...made, photoProblem: problems[0] }
}

/** The template's format that is this one, or has its size: a brand's own formats are in no template. */
const formatOfSize = ({ formats }: SocialTemplate, formatId: string, { width, height }: Size) =>
  Object.values(formats).find((id) => {
    const known = formatById(id)
    return id === formatId || (known?.width === width && known.height === height)
  }) ?? null
