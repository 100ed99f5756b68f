/*
 * Converts a design file in place against a test board and checks the result, including an
 * interrupted run and a refused change of type. Stubbed file operations write the file type to
 * `ed.source` and the stored plan to `kept`, and the tests read both back. `beforeEach` makes two
 * frames of 1080 × 1350 at 0 and 1200, which the tests expect to become posts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BOARD, defaultConvertChoices } from '../../../shared/social/index.ts'
import type { FileUi } from '../../../shared/store/index.ts'
import { keepPostsArranged } from './arranger.ts'
import { applyPendingConversion, convertToSocialFile, findInEditor } from './convert.ts'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from './fixture.ts'
import { readPost } from './post-data.ts'

let ed: TestBoard
let posts: string[]
/** The settings stored with the file. They remain when the editor is closed. */
let kept: Partial<FileUi>
beforeEach(async () => {
  ed = await createTestBoard()
  ed.ui.set({ mode: 'design' })
  kept = {}
  vi.stubGlobal('document', { querySelector: () => null })
  Object.assign(ed.source, {
    editorType: 'design',
    fileOps: {
      fileKey: 'file',
      canChangeKind: () => true,
      setEditorType: async (editorType: string) => void Object.assign(ed.source, { editorType }),
      setUiStateOf: async (_: string, patch: Partial<FileUi>) => void Object.assign(kept, patch),
    },
  })
  const frame = { type: 'FRAME' as const }
  posts = [0, 1200].map((x) =>
    addTestLayer(ed, ed.store.page, [x, 0, 1080, 1350], { ...frame, name: `At ${x}` }),
  )
})
afterEach(() => closeBoard(ed))

const convert = () => {
  const found = findInEditor(ed, [])
  return convertToSocialFile(ed, found, defaultConvertChoices(found), 'convert')
}
const lefts = () => posts.map((id) => ed.engine.readNode(id)!.transform!.m02)
const made = () => posts.filter((id) => readPost(ed, id)).length

test('converts a file in one undo step, and then deletes the plan', async () => {
  const detach = keepPostsArranged(ed)
  expect(await convert()).toBe('file')
  expect([made(), ed.source.editorType, kept.socialConvert]).toEqual([2, 'buzz', null])
  // The conversion itself puts the frames at 0 and 1080 + `BOARD.gap`. The added `BOARD.pad` shows
  // that the arranger has run too.
  expect(lefts()).toEqual([BOARD.pad, BOARD.pad + 1080 + BOARD.gap])
  ed.engine.undo()
  // A single undo has to take back both the post data and the arranging.
  expect([made(), ...lefts()]).toEqual([0, 0, 1200])
  detach()
})

test('finishes an interrupted conversion when the file is opened again', async () => {
  // the application ends before the first post is created
  ed.whenFree = () => new Promise(() => {})
  // This promise never settles, because `whenFree` doesn't, so it can't be awaited.
  void convert()
  await expect.poll(() => ed.source.editorType).toBe('buzz')
  expect(made()).toBe(0)
  Reflect.deleteProperty(ed, 'whenFree')
  // `uiState` is the same object as `kept`, so the plan stored before the interruption is found
  // here.
  Object.assign(ed.source, { uiState: kept, setUiState: (patch: object) => Object.assign(kept, patch) })
  expect(await applyPendingConversion(ed)).toBe(2)
  expect([made(), kept.socialConvert]).toEqual([2, null])
})

test('leaves the file as it was if its type can’t be changed', async () => {
  const refuse = () => Promise.reject(new Error('no'))
  ed.source.fileOps!.setEditorType = refuse
  await expect(convert()).rejects.toThrow('no')
  expect([made(), ed.source.editorType]).toEqual([0, 'design'])
})
