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
  list: { from: editor, answers: typed<FontIndex>() },
  /** Returns the font file that contains a face. */
  read: { takes: id, answers: typed<Uint8Array>() },
  /** Returns an installed face that contains this character. */
  withSign: { from: editor, takes: { codePoint: number() }, answers: typed<FontFaceEntry | null>() },
  /** Returns a small font that contains only the characters of `text`. */
  preview: { from: editor, takes: { family: text(), text: text() }, answers: typed<Uint8Array>() },
  uploaded: { answers: typed<UploadedFace[]>() },
  upload: { answers: typed<{ fonts: UploadedFace[]; failed: string[] } | Cancelled>() },
  removeUploaded: { takes: id, answers: typed<UploadedFace[]>() },
  sharedList: { takes: scope, answers: typed<{ faces: SharedFontFace[] }>() },
  sharedPick: { takes: scope, answers: typed<PickedFonts | Cancelled>() },
  sharedUpload: {
    takes: {
      ...scope,
      tokens: list(text()),
      licenceConfirmed: flag(),
      choices: valuesByName(oneOf('skip', 'replace'), 'by families'),
    },
    answers: typed<SharedUpload>(),
  },
  sharedRemove: {
    takes: { ...scope, ids: optional(list(text())), family: optional(text()) },
    answers: typed<{ faces: SharedFontFace[] }>(),
  },
  onChanged: { from: editor, tells: typed<{ version: number }>() },
})
export type FontCalls = CallsOf<typeof fontCalls, 'home'>
