/*
 * Builds the context menu of a page and carries out the entry chosen from it. The two halves are
 * tied together only by the 'page:' ids, so an id added to one needs a counterpart in the other.
 * Changes to the document go through the engine, while renaming just marks the page in the UI
 * state.
 */
import { OK } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { MenuEntry } from '../../design/index.ts'
import { isEngineCommandEnabled } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'

/** Returns the context menu of a page in the list of pages. */
export function createPageMenu(ed: EditorController, pageId: string): MenuEntry[] {
  const { pages } = ed.store
  // The position decides which moves are offered. Of three pages, the first gets only 'Move down',
  // the second both and the last only 'Move up'; a single page gets neither.
  const at = pages.findIndex(({ guid }) => guid === pageId)
  return [
    { id: 'page:copy-link', label: t('Copy link to page'), disabled: true },
    '-',
    { id: 'page:rename', label: t('Rename page') },
    {
      id: 'page:duplicate',
      label: t('Duplicate page'),
      disabled: !isEngineCommandEnabled(ed, 'DUPLICATE_PAGE'),
    },
    '-',
    ...(at > 0 ? [{ id: 'page:move-up', label: t('Move up') }] : []),
    ...(at < pages.length - 1 ? [{ id: 'page:move-down', label: t('Move down') }] : []),
    '-',
    {
      id: 'page:delete',
      label: t('Delete page'),
      disabled: pages.length < 2 || !isEngineCommandEnabled(ed, 'DELETE_PAGE'),
    },
  ]
}

/** Runs an entry of a page's context menu. Returns whether it did anything. */
export function runPageMenuItem(ed: EditorController, pageId: string, itemId: string): boolean {
  switch (itemId) {
    case 'page:rename':
      ed.ui.set({ renaming: { kind: 'page', id: pageId } })
      return true
    case 'page:duplicate':
      return ed.engine.command('DUPLICATE_PAGE', { page: pageId }) === OK
    case 'page:delete':
      return ed.engine.command('DELETE_PAGE', { page: pageId }) === OK
    case 'page:move-up':
      return movePage(ed, pageId, -1)
    case 'page:move-down':
      return movePage(ed, pageId, 1)
    default:
      return false
  }
}

function movePage({ engine, store }: EditorController, pageId: string, offset: 1 | -1): boolean {
  const { pages } = store
  const neighbour = pages[pages.findIndex(({ guid }) => guid === pageId) + offset]
  if (!neighbour) return false
  // The document also has pages that aren't listed, so calculate the new index among all of them.
  const others = (engine.readNode('0:0', { fields: [], childIds: true })?.childIds ?? []).filter(
    (id) => id !== pageId,
  )
  // The index counts the children without the moved page. With A, B and C, moving B down leaves A
  // and C: C is at 1, plus 1 gives 2, behind C. Moving B up gives 0, in front of A.
  const index = others.indexOf(neighbour.guid) + (offset > 0 ? 1 : 0)
  return engine.moveNodes([pageId], '0:0', index) > 0
}
