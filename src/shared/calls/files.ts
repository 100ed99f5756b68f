import type { Lacking } from '../export/pipeline.ts'
import type { Aged } from '../store/index.ts'
import type { Turned } from '../store/turned.ts'
import { anything, as, bytes, flag, list, optional, text, valuesByName } from './args.ts'
import { group, type } from './group.ts'

type Cancelled = { cancelled: true }

export interface ImportAnswer {
  files: {
    fileKey: string
    name: string
    /** Number of images that are missing in the imported file. */
    missing?: number
  }[]
  failed: { path: string; error: string }[]
}
export interface SavedCopy extends Aged {
  path: string
  /** Number of images that are missing in the copy. */
  missing: number
  turned: Turned
  /** Why the copy lacks the most recent changes of the open file. Missing if it has them all. */
  unsaved?: string
}
export interface PreviewParts {
  pageIds: string[] | 'all'
  inspect: boolean
  export: boolean
}

/** Calls that import files from the disk and save files to it. The main process shows the file dialogs. */
export const fileCalls = group('files', ['editor', 'home'], {
  /** Imports files. Without `paths`, the user picks them in a dialog. Without `folderId`, they are added to Drafts. */
  import: {
    takes: { folderId: optional(text()), paths: optional(list(text())) },
    answers: type<ImportAnswer>(),
  },
  saveLocalCopy: {
    takes: {
      fileKey: text(),
      /** Whether to save the copy even if some images can't be loaded. */
      partial: optional(flag()),
    },
    answers: type<SavedCopy | Cancelled>(),
  },
  exportPreview: {
    takes: { fileKey: text(), snapshot: bytes(), options: as<PreviewParts>(valuesByName(anything())) },
    answers: type<{ path: string; bytes: number; lacking?: Lacking } | Cancelled>(),
  },
  revealDataFolder: { note: true },
})
