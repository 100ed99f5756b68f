import type { StudioBrief } from '../../../../../shared/agents/briefs.ts'
import type { Brand } from '../../../../../shared/brands/records.ts'
import { socialOf } from '../../../social/board.ts'
import { boardView, glide } from '../../../social/camera.ts'
import { newPost, setCampaign } from '../../../social/posts.ts'
import { readCampaigns, socialId, withinWrite } from '../../../social/records.ts'
import { ensureTemplate, type HeldTemplate } from '../../../social/templates/list.ts'
import { productPicture } from '../../../social/templates/pictures.ts'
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
  /** The posts' ids, in the order asked for. */
  ids: string[]
  isTemplate: boolean
}

/** Puts a request's posts on the board in view, all in one step; without the template where it can't be applied. */
export async function boardPosts(
  env: Pick<ManagerEnv, 'ed' | 'step'>,
  { brand, productId, campaign, template, posts }: BoardWanted,
): Promise<BoardMade> {
  const { ed, step } = env
  const isFirst = socialOf(ed).get().posts.length === 0
  const held = template ? await prepared(env, template, brand, productId) : null
  const make = (from: HeldTemplate | null) =>
    step('New posts', () => {
      const { page } = ed.store
      const known = readCampaigns(ed, page).find(({ id, name }) => id === campaign || name === campaign)
      const campaignId = known?.id ?? socialId()
      if (!known) {
        const made = { id: campaignId, name: campaign, brandId: brand.id, created: Date.now() }
        setCampaign(ed, withinWrite, page, made)
      }
      const ids = posts.map(({ name, formatId, format }) =>
        newPost(ed, withinWrite, {
          ...{ name, formatId, format, campaignId, productId, brandId: brand.id, brand },
          ...(from && { template: { key: from.key } }),
        }),
      )
      return { campaignId, ids, isTemplate: from !== null }
    })
  // a template that fails half-way is taken back with all that was made of it
  const made = await (held ? make(held).catch(() => make(null)) : make(null))
  // on an empty board nobody is looking at anything yet
  const view = isFirst && boardView(ed)
  if (view) glide(ed, view)
  return made
}

/** The template and the product's photo in this file; null when the template can't be had. */
async function prepared({ ed }: Pick<ManagerEnv, 'ed'>, key: string, brand: Brand, productId: string) {
  const held = await ensureTemplate(ed, key).catch(() => null)
  if (held) await productPicture(ed, brand.id, productId).catch(() => null)
  return held
}
