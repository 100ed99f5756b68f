import { flag, list, number, oneOf, optional, text, typedAs, valuesByName } from '../calls/arguments.ts'
import { type CallsOf, defineCallGroup, typed } from '../calls/call-group.ts'
import type { FontFaceEntry, FontIndex, FontScope, SharedFontFace } from './face.ts'

/** A font face that the user has uploaded, as listed in the settings. */
export interface UploadedFace extends FontFaceEntry {
  fileName: string
}

type Cancelled = { cancelled: true }
type Failure = { fileName: string; reason: string }

/** Fonts that a user has chosen for an organisation or a team, before they are uploaded. */
export interface PickedFonts {
  candidates: {
    token: string
    fileName: string
    size: number
    faces: { family: string; style: string }[]
  }[]
  conflicts: { family: string; existing: number }[]
  failed: Failure[]
}
export interface SharedUpload {
  uploaded: unknown[]
  skipped: string[]
  replaced: unknown[]
  failed: Failure[]
}

const id = { id: text() }
const scope = { scope: typedAs<FontScope>(valuesByName(text())) }
const editor = ['editor'] as const

/** Requests that pages send to the main process about fonts. */
export const fontCalls = defineCallGroup('fonts', ['editor', 'home'], {
  list: { from: editor, result: typed<FontIndex>() },
  /** Returns the font file that contains a face. */
  read: { args: id, result: typed<Uint8Array>() },
  /** Returns an installed face that contains this character. */
  withSign: { from: editor, args: { codePoint: number() }, result: typed<FontFaceEntry | null>() },
  /** Returns a small font that contains only the characters of `text`. */
  preview: { from: editor, args: { family: text(), text: text() }, result: typed<Uint8Array>() },
  uploaded: { result: typed<UploadedFace[]>() },
  upload: { result: typed<{ fonts: UploadedFace[]; failed: string[] } | Cancelled>() },
  removeUploaded: { args: id, result: typed<UploadedFace[]>() },
  sharedList: { args: scope, result: typed<{ faces: SharedFontFace[] }>() },
  sharedPick: { args: scope, result: typed<PickedFonts | Cancelled>() },
  sharedUpload: {
    args: {
      ...scope,
      tokens: list(text()),
      licenceConfirmed: flag(),
      choices: valuesByName(oneOf('skip', 'replace'), 'by families'),
    },
    result: typed<SharedUpload>(),
  },
  sharedRemove: {
    args: { ...scope, ids: optional(list(text())), family: optional(text()) },
    result: typed<{ faces: SharedFontFace[] }>(),
  },
  onChanged: { from: editor, event: typed<{ version: number }>() },
})
export type FontCalls = CallsOf<typeof fontCalls, 'home'>
