/*
 * Condenses the board into its brand, its campaigns with their post counts, and the number of
 * posts outside any campaign.
 */
import { loadBrand } from '../../../brands/brands-repository.ts'
import type { EditorController } from '../../controller/controller.ts'
import { socialOf } from '../../social/board.ts'
import type { SocialContext } from '../chats/social-prompt.ts'

/** Returns the data about the current board that is included in the manager's instructions. */
export async function readSocialContext(ed: EditorController): Promise<SocialContext> {
  const { brandId, groups } = socialOf(ed).get()
  // The board's own brand comes first; the one chosen in the interface only fills in when the
  // board has none.
  const id = brandId ?? ed.ui.get().socialBrandId
  const brand = id ? await loadBrand(id).catch(() => null) : null
  return {
    brand: brand && { id: brand.id, name: brand.name },
    campaigns: groups.flatMap(({ campaign, posts }) =>
      campaign ? [{ id: campaign.id, name: campaign.name, posts: posts.length }] : [],
    ),
    unplaced: groups.find(({ campaign }) => !campaign)?.posts.length ?? 0,
  }
}
