import { t } from '../../../../../shared/i18n/index.ts'
import type { MenuEntry } from '../../../../design/index.ts'
import { showToast } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { applySelection } from '../../../controller/select.ts'
import { canWritePosts, socialOf } from '../../../social/board.ts'
import { formatItems } from '../../../social/menu.ts'
import { newPost } from '../../../social/posts.ts'
import { editorWriter } from '../../../social/records.ts'

const ITEM = 'format:'

export const newPostEntries = (): MenuEntry[] => formatItems(ITEM)

/** Makes a post and selects it; what goes wrong is told. */
export function makePost(
  ed: EditorController,
  formatId: string,
  { campaignId = null, zoom = true }: { campaignId?: string | null; zoom?: boolean } = {},
): void {
  if (!canWritePosts(ed)) return
  try {
    const { brandId } = socialOf(ed).get()
    applySelection(ed, [newPost(ed, editorWriter(ed), { formatId, brandId, campaignId })], zoom)
    ed.focusCanvas()
  } catch (error) {
    showToast({ kind: 'error', message: t((error as Error).message) })
  }
}

export function pickNewPost(ed: EditorController, id: string, campaignId: string | null = null): void {
  if (id.startsWith(ITEM)) makePost(ed, id.slice(ITEM.length), { campaignId })
}
