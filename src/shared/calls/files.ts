import type { Lacking } from '../export/pipeline.ts'
import type { Aged } from '../store/index.ts'
import type { Turned } from '../store/turned.ts'
import { anything, as, bytes, flag, list, optional, text, valuesByName } from './args.ts'
import { group, type } from './group.ts'

type Cancelled = { cancelled: true }

export interface ImportAnswer {
  files: { fileKey: string; name: string /** images */; missing?: number }[]
  failed: { path: string; error: string }[]
}
export interface SavedCopy extends Aged {
  path: string
  /** Images left out. */
  missing: number
  turned: Turned
  /** Why the open file's last changes aren't in it. */
  unsaved?: string
}
export interface PreviewParts {
  pageIds: string[] | 'all'
  inspect: boolean
  export: boolean
}

/** Files that come from the disk and go there, with the system's dialogs. */
export const fileCalls = group('files', ['editor', 'home'], {
  /** Without paths main asks with a dialog; without a folder they go to Drafts. */
  import: {
    takes: { folderId: optional(text()), paths: optional(list(text())) },
    answers: type<ImportAnswer>(),
  },
  saveLocalCopy: {
    takes: {
      fileKey: text(),
      /** Also without the images that can't be had. */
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
