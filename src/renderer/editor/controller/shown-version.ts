import type { Engine } from '../../../../engine/index.ts'
import { perFileService } from '../file-services.ts'
import type { EditorController } from './controller.ts'
import { Store } from './store.ts'

export interface ShownPage {
  engine: Engine
  page: string
}

/** The earlier version of the file that is open in the version history, with the page that is shown. */
export interface ShownVersion extends ShownPage {
  id: string
}

/**
 * The earlier version that the user is looking at. The version history sets it, so that other parts of the editor can
 * read its layers.
 */
export const shownVersionOf = perFileService(
  (_: object) => new Store<{ shown: ShownVersion | null }>({ shown: null }),
)

/**
 * Returns the page that the user sees. This is usually the document's current page. If the version history shows an
 * earlier version, it is a page of that version, or null while the version is loading.
 */
export function shownPageOf(ed: EditorController): ShownPage | null {
  const { versionDialog, historyVersion } = ed.ui.get()
  if (versionDialog !== 'history' || !historyVersion) return { engine: ed.engine, page: ed.store.page }
  const { shown } = shownVersionOf(ed).get()
  return shown?.id === historyVersion ? shown : null
}
