import type { ClipboardFormats } from '../../../shared/clipboard/index.ts'
import { perFileService } from '../file-services.ts'

/** Where to paste layers, if the engine shouldn't choose the position. */
export type PasteMode =
  /** With the layers' top left corner at this point of the page. */
  | { mode: 'point'; x: number; y: number }
  /** `over`: in front of the layers `refs`, which were selected when the user pasted. `replace`: in place of them. */
  | { mode: 'over' | 'replace'; refs: readonly string[] }

interface Clipboard {
  /** The content that was last copied in this editor. Pasting uses it if the system's clipboard can't be read. */
  lastCopy: ClipboardFormats | null
  /**
   * The layers that were last copied in this editor. `mark` is also written to the system's clipboard. If a paste finds
   * it there, these layers are pasted.
   */
  lastLayers: { mark: string; layers: Uint8Array } | null
  /** Where the next paste goes, if a menu command triggers it. */
  pendingPaste: PasteMode | null
  /**
   * The previous paste. The next one waits until it has finished, so that layers are pasted in the order in which the
   * user requested it.
   */
  lastPaste: Promise<unknown>
}

export const clipboardOf = perFileService(
  (): Clipboard => ({ lastCopy: null, lastLayers: null, pendingPaste: null, lastPaste: Promise.resolve() }),
)
