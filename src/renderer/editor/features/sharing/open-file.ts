import { t } from '../../../../shared/i18n/index.ts'
import type { SharedFile } from '../../../sharing/people.ts'
import type { EditorController } from '../../controller/controller.ts'
import { upFrom } from '../../controller/geometry.ts'
import { captureSnapshot } from '../../session/snapshot.ts'

/** A step that is open when somebody shares the file ends soon. */
const TRIES = 40
const TRY_AGAIN = 50

/** The editor's open file, for those who share it. */
export const openFileOf = (ed: EditorController): SharedFile => ({
  fileKey: ed.source.fileKey,
  /** The document as the engine has it, at a moment when the journal has all of it. */
  async content() {
    const { source } = ed
    for (let left = TRIES; left > 0; left--) {
      await source.flush()
      const snapshot = source.saveState?.().pendingSince == null ? captureSnapshot(ed) : null
      if (snapshot) return { snapshot, headSeq: source.knownHeadSeq ?? 0 }
      await new Promise((done) => setTimeout(done, TRY_AGAIN))
    }
    throw new Error(t('The file is busy. Try again in a moment.'))
  },
  /** The frame that holds the selection, else the page. */
  shownNode() {
    const [ref] = ed.selection
    let frame: string | undefined
    for (const { type, guid } of upFrom(ed, ref)) {
      if (type === 'CANVAS') break
      frame = guid
    }
    return frame ?? ed.store.page
  },
})
