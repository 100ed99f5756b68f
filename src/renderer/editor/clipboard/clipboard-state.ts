import type { ClipboardFormats } from '../../../shared/clipboard/index.ts'
import { perFileService } from '../file-services.ts'

/** Where pasted layers go, if not to the position that the engine chooses. */
export type PasteMode =
  /** With their top left corner at a point of the page. */
  | { mode: 'point'; x: number; y: number }
  /** In front of the layers that were selected when the user pasted, or in their place. */
  | { mode: 'over' | 'replace'; refs: readonly string[] }

interface Clipboard {
  /** What was last copied in this editor. Pasting uses it if the system's clipboard can't be read. */
  lastCopy: ClipboardFormats | null
  /**
   * The layers that were last copied in this editor. The system's clipboard then contains `mark`, by which a paste
   * recognises them.
   */
  lastLayers: { mark: string; layers: Uint8Array } | null
  /** Where the next paste goes, if a menu command triggers it. */
  pendingPaste: PasteMode | null
  /**
   * The previous paste. The next one waits for it, so that layers are pasted in the requested order, however long each
   * paste takes.
   */
  lastPaste: Promise<unknown>
}

export const clipboardOf = perFileService(
  (): Clipboard => ({ lastCopy: null, lastLayers: null, pendingPaste: null, lastPaste: Promise.resolve() }),
)
