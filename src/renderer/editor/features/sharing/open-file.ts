import { t } from '../../../../shared/i18n/index.ts'
import type { SharedFile } from '../../../sharing/file-sharing.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'
import { encodeSnapshot } from '../../session/snapshot.ts'

/**
 * Maximum number of attempts to read the document. An attempt fails while the user is changing something, which usually
 * doesn't take long.
 */
const MAX_ATTEMPTS = 40
/** Time between two attempts, in ms. */
const RETRY_MS = 50

/** Provides the share dialog with the content of the file that is open in the editor. */
export const createShareableFile = (ed: EditorController): SharedFile => ({
  fileKey: ed.source.fileKey,
  /**
   * Returns the whole document. Waits until all of its changes are saved, so that the document matches the file's
   * journal.
   */
  async content() {
    const { source } = ed
    for (let left = MAX_ATTEMPTS; left > 0; left--) {
      await source.flush()
      const snapshot = source.saveState?.().pendingSince == null ? encodeSnapshot(ed) : null
      if (snapshot) return { snapshot, headSeq: source.knownHeadSeq ?? 0 }
      await new Promise((done) => setTimeout(done, RETRY_MS))
    }
    throw new Error(t('The file is busy. Try again in a moment.'))
  },
  /** Returns the top-level layer that contains the selection, or else the current page. */
  shownNode() {
    const [ref] = ed.selection
    let frame: string | undefined
    for (const { type, guid } of layerAndAncestors(ed, ref)) {
      if (type === 'CANVAS') break
      frame = guid
    }
    return frame ?? ed.store.page
  },
})
