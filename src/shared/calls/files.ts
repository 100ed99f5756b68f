import type { MissingContent } from '../export/render-export.ts'
import type { CopyAge } from '../store/index.ts'
import type { ConversionCounts } from '../store/plain-documents.ts'
import { anything, bytes, flag, list, optional, text, typedAs, valuesByName } from './arguments.ts'
import { defineCallGroup, typed } from './call-group.ts'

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
export interface SavedCopy extends CopyAge {
  path: string
  /** Number of images that are missing in the copy. */
  missing: number
  turned: ConversionCounts
  /** Why the copy lacks the most recent changes of the open file. Missing if it has them all. */
  unsaved?: string
}
export interface PreviewParts {
  pageIds: string[] | 'all'
  inspect: boolean
  export: boolean
}

/** Calls that import files from the disk and save files to it. The main process shows the file dialogs. */
export const fileCalls = defineCallGroup('files', ['editor', 'home'], {
  /** Imports files. Without `paths`, the user picks them in a dialog. Without `folderId`, they are added to Drafts. */
  import: {
    args: { folderId: optional(text()), paths: optional(list(text())) },
    result: typed<ImportAnswer>(),
  },
  saveLocalCopy: {
    args: {
      fileKey: text(),
      /** Whether to save the copy even if some images can't be loaded. */
      partial: optional(flag()),
    },
    result: typed<SavedCopy | Cancelled>(),
  },
  exportPreview: {
    args: { fileKey: text(), snapshot: bytes(), options: typedAs<PreviewParts>(valuesByName(anything())) },
    result: typed<{ path: string; bytes: number; lacking?: MissingContent } | Cancelled>(),
  },
  revealDataFolder: { note: true },
})
