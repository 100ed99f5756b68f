import { OK } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { MenuEntry } from '../../design/index.ts'
import { isEngineCommandEnabled } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'

/** Returns the context menu of a page in the list of pages. */
export function createPageMenu(ed: EditorController, page: string): MenuEntry[] {
  const { pages } = ed.store
  const at = pages.findIndex(({ guid }) => guid === page)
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
export function runPageMenuItem(ed: EditorController, page: string, id: string): boolean {
  switch (id) {
    case 'page:rename':
      ed.ui.set({ renaming: { kind: 'page', id: page } })
      return true
    case 'page:duplicate':
      return ed.engine.command('DUPLICATE_PAGE', { page }) === OK
    case 'page:delete':
      return ed.engine.command('DELETE_PAGE', { page }) === OK
    case 'page:move-up':
      return movePage(ed, page, -1)
    case 'page:move-down':
      return movePage(ed, page, 1)
    default:
      return false
  }
}

function movePage({ engine, store }: EditorController, page: string, by: 1 | -1): boolean {
  const { pages } = store
  const neighbour = pages[pages.findIndex(({ guid }) => guid === page) + by]
  if (!neighbour) return false
  // The document also has pages that aren't listed, so calculate the new index among all of them.
  const others = (engine.readNode('0:0', { fields: [], childIds: true })?.childIds ?? []).filter(
    (id) => id !== page,
  )
  const index = others.indexOf(neighbour.guid) + (by > 0 ? 1 : 0)
  return engine.moveNodes([page], '0:0', index) > 0
}
