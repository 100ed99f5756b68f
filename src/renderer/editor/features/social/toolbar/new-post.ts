import type { Brand } from '../../../../../shared/brands/records.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { brandFormatId, parseBrandFormatId, resolveFormat } from '../../../../../shared/social/index.ts'
import { brandList } from '../../../../brands/brands-repository.ts'
import type { MenuEntry } from '../../../../design/index.ts'
import { showToast } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { selectOnTheirPage } from '../../../controller/select.ts'
import { canWritePosts } from '../../../social/board.ts'
import { boardBrandId } from '../../../social/board-brand.ts'
import { newStepRunner, readPost } from '../../../social/post-data.ts'
import { formatMenuItems } from '../../../social/post-menu.ts'
import { addPostToPage } from '../../../social/posts.ts'

const FORMAT_PREFIX = 'format:'

/** Returns the menu entries for creating a post in one of the platforms' formats, or in one of the brand's own. */
export function newPostEntries(brand: Brand | null): MenuEntry[] {
  const own = (brand?.formats ?? []).map(({ id, name, width, height }) => ({
    id: FORMAT_PREFIX + brandFormatId(brand!.id, id),
    label: name,
    hint: `${width} × ${height}`,
  }))
  return [
    ...formatMenuItems(FORMAT_PREFIX),
    ...(own.length ? ['-' as const, { header: brand!.name }, ...own] : []),
  ]
}

interface MakeOptions {
  campaignId?: string | null
  /** The id of a post. If it is a slide of a carousel, the new post becomes the next slide. */
  behind?: string | undefined
  zoom?: boolean
}

/** Creates a post and selects it. Errors are shown in a toast. */
export function createAndSelectPost(
  ed: EditorController,
  formatId: string,
  { campaignId = null, behind: previousPostId, zoom = true }: MakeOptions = {},
): void {
  if (!canWritePosts(ed)) return
  try {
    const { brands } = brandList.get()
    const format = parseBrandFormatId(formatId) && resolveFormat(formatId, brands)
    const slide = previousPostId ? readPost(ed, previousPostId) : null
    const options = {
      formatId,
      format,
      brandId: boardBrandId(ed),
      behind: slide?.group,
      campaignId: slide?.group ? slide.campaignId : campaignId,
    }
    selectOnTheirPage(ed, [addPostToPage(ed, newStepRunner(ed), options)], zoom)
    ed.focusCanvas()
  } catch (error) {
    showToast({ kind: 'error', message: t((error as Error).message) })
  }
}

export function runNewPostEntry(ed: EditorController, id: string, campaignId: string | null = null): void {
  if (id.startsWith(FORMAT_PREFIX)) createAndSelectPost(ed, id.slice(FORMAT_PREFIX.length), { campaignId })
}
