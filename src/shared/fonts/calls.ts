import type { FontFaceEntry, FontIndex, FontScope, SharedFontFace } from './face.ts'

/** A face of the user's own fonts, as the settings list it. */
export interface UploadedFace extends FontFaceEntry {
  fileName: string
}

type Cancelled = { cancelled: true }
type Failure = { fileName: string; reason: string }

/** What pages can ask about fonts: `window.quorix.fonts`. */
export interface FontCalls {
  /** The bytes of a face by its id. */
  read(id: string): Promise<Uint8Array>
  uploaded(): Promise<UploadedFace[]>
  upload(): Promise<{ fonts: UploadedFace[]; failed: string[] } | Cancelled>
  removeUploaded(id: string): Promise<UploadedFace[]>
  sharedList(scope: FontScope): Promise<{ faces: SharedFontFace[] }>
  sharedPick(scope: FontScope): Promise<
    | {
        candidates: {
          token: string
          fileName: string
          size: number
          faces: { family: string; style: string }[]
        }[]
        conflicts: { family: string; existing: number }[]
        failed: Failure[]
      }
    | Cancelled
  >
  sharedUpload(request: {
    scope: FontScope
    tokens: string[]
    licenceConfirmed: boolean
    choices: Record<string, 'skip' | 'replace'>
  }): Promise<{ uploaded: unknown[]; skipped: string[]; replaced: unknown[]; failed: Failure[] }>
  sharedRemove(request: {
    scope: FontScope
    ids?: string[]
    family?: string
  }): Promise<{ faces: SharedFontFace[] }>
}

/** Editors draw with fonts, too. */
export interface EditorFontCalls extends FontCalls {
  list(): Promise<FontIndex>
  /** A small font with the letters of `text` alone. */
  preview(family: string, text: string): Promise<Uint8Array>
  onChanged(listener: (change: { version: number }) => void): () => void
}
