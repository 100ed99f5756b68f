import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BOARD, defaultChoices } from '../../../shared/social/index.ts'
import type { FileUi } from '../../../shared/store/index.ts'
import { attachArranger } from './arranger.ts'
import { applyPendingConversion, convertToSocialFile, findInEditor } from './convert.ts'
import { closeBoard, put, type TestBoard, testBoard } from './fixture.ts'
import { readPost } from './records.ts'

let ed: TestBoard
let posts: string[]
/** What lies beside the file, and survives the editor. */
let kept: Partial<FileUi>
beforeEach(async () => {
  ed = await testBoard()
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
  posts = [0, 1200].map((x) => put(ed, ed.store.page, [x, 0, 1080, 1350], { ...frame, name: `At ${x}` }))
})
afterEach(() => closeBoard(ed))

const convert = () => {
  const found = findInEditor(ed, [])
  return convertToSocialFile(ed, found, defaultChoices(found), 'convert')
}
const lefts = () => posts.map((id) => ed.engine.readNode(id)!.transform!.m02)
const made = () => posts.filter((id) => readPost(ed, id)).length

test('a file that becomes a board is one in a single step, and keeps no plan', async () => {
  const detach = attachArranger(ed)
  expect(await convert()).toBe('file')
  expect([made(), ed.source.editorType, kept.socialConvert]).toEqual([2, 'buzz', null])
  expect(lefts()).toEqual([BOARD.pad, BOARD.pad + 1080 + BOARD.gap])
  ed.engine.undo()
  expect([made(), ...lefts()]).toEqual([0, 0, 1200])
  detach()
})

test('what ended half way is finished when the file is opened again', async () => {
  // the application is gone before the first post is made
  ed.whenFree = () => new Promise(() => {})
  void convert()
  await expect.poll(() => ed.source.editorType).toBe('buzz')
  expect(made()).toBe(0)
  Reflect.deleteProperty(ed, 'whenFree')
  Object.assign(ed.source, { uiState: kept, setUiState: (patch: object) => Object.assign(kept, patch) })
  expect(await applyPendingConversion(ed)).toBe(2)
  expect([made(), kept.socialConvert]).toEqual([2, null])
})

test('a refused kind leaves the file as it was', async () => {
  const refuse = () => Promise.reject(new Error('no'))
  ed.source.fileOps!.setEditorType = refuse
  await expect(convert()).rejects.toThrow('no')
  expect([made(), ed.source.editorType]).toEqual([0, 'design'])
})
