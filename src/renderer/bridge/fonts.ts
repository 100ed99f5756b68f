/*
 * Maps font calls to `fonts:` channels of the line and returns what the line gives back, so
 * results and failures reach the caller unchanged.
 */
import type { EditorFontCalls, FontCalls } from '../../shared/fonts/calls.ts'
import type { Line } from './line.ts'
import { text } from './plain.ts'

export const fontMembers = (line: Line): FontCalls => ({
  read: (id) => line.request('fonts:read', { id: text(id) }),
  uploaded: () => line.request('fonts:uploaded'),
  upload: () => line.request('fonts:upload'),
  removeUploaded: (id) => line.request('fonts:remove-uploaded', { id: text(id) }),
  // `scope` and the `request` objects below go out as given, without passing through `text`.
  sharedList: (scope) => line.request('fonts:shared-list', { scope }),
  sharedPick: (scope) => line.request('fonts:shared-pick', { scope }),
  sharedUpload: (request) => line.request('fonts:shared-upload', request),
  sharedRemove: (request) => line.request('fonts:shared-remove', request),
})

export const editorFontMembers = (line: Line): EditorFontCalls => ({
  ...fontMembers(line),
  list: () => line.request('fonts:list'),
  preview: (family, letters) => line.request('fonts:preview', { family: text(family), text: text(letters) }),
  // Asks for nothing: `run` waits for pushes, and the caller gets what `onPush` returns.
  onChanged: (run) => line.onPush('fonts:changed', run),
})
