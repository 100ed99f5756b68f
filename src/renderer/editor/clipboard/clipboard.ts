import type { ClipboardFormats } from '../../../shared/clipboard/index.ts'
import { perFile } from '../per-file.ts'

/** Where a paste goes, when not where the engine puts it. */
export type PasteMode =
  /** With its corner at a point of the page. */
  | { mode: 'point'; x: number; y: number }
  /** Over the layers that were selected when it was asked for, or in their place. */
  | { mode: 'over' | 'replace'; refs: readonly string[] }

interface Clipboard {
  /** This editor's last copy: what a paste takes where the system's clipboard can't be read. */
  lastCopy: ClipboardFormats | null
  /** The message of that, where an event of the page took layers and gave the system's clipboard this mark. */
  lastLayers: { mark: string; layers: Uint8Array } | null
  /** How the next paste is meant, for the event that a menu raises. */
  pendingPaste: PasteMode | null
  /** Pastes land in the order they were asked for, and after what was copied before, however long each takes. */
  lastPaste: Promise<unknown>
}

export const clipboardOf = perFile(
  (): Clipboard => ({ lastCopy: null, lastLayers: null, pendingPaste: null, lastPaste: Promise.resolve() }),
)
