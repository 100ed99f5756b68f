import type { Engine } from '../../../../engine/index.ts'
import { perFile } from '../per-file.ts'
import type { EditorController } from './controller.ts'
import { Store } from './store.ts'

export interface ShownPage {
  engine: Engine
  page: string
}

/** The version that is being looked at, and its page on show. */
export interface ShownVersion extends ShownPage {
  id: string
}

/** Told by the preview, for whoever shows what is in it. */
export const shownVersionOf = perFile(
  (_: object) => new Store<{ shown: ShownVersion | null }>({ shown: null }),
)

/** What the person sees: the document's page, or that of an older version over it. Null while that one loads. */
export function shownPageOf(ed: EditorController): ShownPage | null {
  const { versionDialog, historyVersion } = ed.ui.get()
  if (versionDialog !== 'history' || !historyVersion) return { engine: ed.engine, page: ed.store.page }
  const { shown } = shownVersionOf(ed).get()
  return shown?.id === historyVersion ? shown : null
}
