/*
 * Covers selecting, copying, pasting and deleting rows of fills in the design panel. The test
 * paints differ only in their red value, so a list of numbers shows which paints are left and in
 * what order. The clipboard tests write `propertyRows` straight into a small hand-made controller
 * around a test engine. The last test uses a full test editor instead, because there the row
 * selection has to follow document changes before the delete command runs.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import { readClipboard } from '../../../../shared/clipboard/index.ts'
import { isEnabled } from '../../commands/index.ts'
import { trackDeleteTarget } from '../../commands/other-selections.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { type SelectedRows, selectedRowsAfterClick } from '../../panel/selected-rows.ts'
import { editCommands } from '../basic-commands/edit-commands.ts'
import { pastePayload } from '../clipboard/payload.ts'
import { attachRowSelection, deleteSelectedRows, encodeSelectedRows } from './selected-properties.ts'

const paint = (r: number) => ({ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 } })

function editor() {
  // `1:1` supplies three fills to copy. `1:2` is the group whose children, `1:3` and `1:4`, start
  // with equal lists, so that they can take the same paste.
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { fillPaints: [paint(0), paint(0.25), paint(0.5)] } as never),
      layer('1:2', '0:1', '"', { type: 'FRAME', resizeToFit: true }),
      layer('1:3', '1:2', '!', { fillPaints: [paint(1)] } as never),
      layer('1:4', '1:2', '"', { fillPaints: [paint(1)] } as never),
    ),
  )
  // `ui.set` merges into this same object, so a test can both set the row selection here and read
  // what the code leaves behind.
  const state: { propertyRows: SelectedRows | null } = { propertyRows: null }
  const source: { fileKey?: string } = {}
  const ed = {
    engine,
    store: { page: '0:1' },
    source,
    ui: { get: () => state, set: (patch: object) => Object.assign(state, patch) },
    // A getter, because the tests change the engine's selection after the controller is built.
    get selection() {
      return engine.getSelection().refs
    },
    batch: (_: string, run: () => unknown) => run(),
    whenFreeAndFieldLeft: async () => true,
    focusCanvas() {},
  } as unknown as EditorController
  const reds = (ref: string) => engine.readNode(ref)!.fillPaints!.map(({ color }) => color!.r)
  return { ed, engine, state, reds, source }
}

test('selects a range from the row that was clicked first, within one list', () => {
  const first = selectedRowsAfterClick(null, 'fill', 4, 6, false)
  // Clicks count from the top of the panel, stored rows from the other end: position 4 of 6 is
  // index 6 - 1 - 4 = 1.
  expect(first).toEqual({ section: 'fill', rows: [1], anchor: 4 })
  // Position 1 is index 4, so the range covers 1 to 4. The anchor stays at the first click.
  expect(selectedRowsAfterClick(first, 'fill', 1, 6, true)).toEqual({
    section: 'fill',
    rows: [1, 2, 3, 4],
    anchor: 4,
  })
  // An anchor in the fills means nothing among the strokes, so the range click selects just its
  // own row.
  expect(selectedRowsAfterClick(first, 'stroke', 1, 6, true)).toEqual({
    section: 'stroke',
    rows: [4],
    anchor: 1,
  })
})

test('pastes rows into the layers of a group, above the selected row, but not if their lists differ', async () => {
  const { ed, engine, state, reds } = editor()
  engine.setSelection(['1:1'])
  expect(encodeSelectedRows(ed)).toBeNull()
  state.propertyRows = { section: 'fill', rows: [1, 2], anchor: 0 }
  const formats = encodeSelectedRows(ed)!
  const payload = readClipboard((type) => formats[type])!
  expect(deleteSelectedRows(ed)).toBe(true)
  // The first call cleared `propertyRows`, so there is nothing left to delete here.
  expect(deleteSelectedRows(ed)).toBe(false)
  expect(reds('1:1')).toEqual([0])

  engine.setSelection(['1:2'])
  // No row is selected any more, so the paints go to the end of the list, which the panel shows at
  // the top.
  expect(await pastePayload(ed, payload, null)).toBe(true)
  expect([reds('1:3'), reds('1:4')]).toEqual([
    [1, 0.25, 0.5],
    [1, 0.25, 0.5],
  ])
  // Index 0 of 3 rows gives the anchor 3 - 1 - 0 = 2.
  state.propertyRows = { section: 'fill', rows: [0], anchor: 2 }
  await pastePayload(ed, payload, null)
  expect(reds('1:3')).toEqual([1, 0.25, 0.5, 0.25, 0.5])
  // The paste went in at index 0 + 1, so the new rows are 1 and 2, and the anchor is 5 - 1 - 2 =
  // 2.
  expect(state.propertyRows).toEqual({ section: 'fill', rows: [1, 2], anchor: 2 })

  // One layer now has a single fill and the other has five, so there is no common position to
  // paste at.
  engine.setSelection(['1:1', '1:3'])
  await pastePayload(ed, payload, null)
  expect(reds('1:1')).toEqual([0])
})

test('pastes rows from another file with their colours instead of its variables', async () => {
  const { ed, engine, state, source } = editor()
  const colorVar = { dataType: 'ALIAS', value: { alias: { guid: '7:1' } }, resolvedDataType: 'COLOR' }
  engine.setProps(['1:1'], { fillPaints: [{ ...paint(0.5), colorVar }] } as never)
  engine.setSelection(['1:1'])
  state.propertyRows = { section: 'fill', rows: [0], anchor: 0 }
  source.fileKey = 'first'
  const formats = encodeSelectedRows(ed)!
  const payload = readClipboard((type) => formats[type])!
  // Pastes the same payload as if the open file had this key. The fills are emptied first, so the
  // pasted paint is at index 0.
  const pastedIn = async (fileKey: string) => {
    source.fileKey = fileKey
    engine.setProps(['1:3'], { fillPaints: [] })
    engine.setSelection(['1:3'])
    await pastePayload(ed, payload, null)
    return engine.readNode('1:3')!.fillPaints![0]!
  }
  expect(await pastedIn('first')).toMatchObject({ colorVar: { dataType: 'ALIAS' } })
  // The key differs from the copied one, so the variable is dropped and the paint's own colour
  // stays.
  const theirs = await pastedIn('second')
  expect([theirs.color!.r, theirs.colorVar]).toEqual([0.5, undefined])
})

test.each([
  ['one below goes', [1, 2], [2]],
  ['one comes on top', [0, 1, 2, 3], [0, 2, 3]],
  ['they change places', [2, 1, 0], [2, 0]],
  ['the row goes itself', [0, 2], [0, 2]],
])(
  '“Delete” removes the selected row after its list has changed, and never another one: %s',
  async (_, now, left) => {
    const reds = [0, 0.25, 0.5, 1]
    // Builds a list from indices into `reds`, the same numbers that the table above uses.
    const fills = (...places: number[]) => places.map((place) => paint(reds[place]!))
    const shape = layer('1:1', '0:1', '!', { fillPaints: fills(0, 1, 2) } as never)
    const ed = await createTestEditor(documentOf(shape) as never)
    const offs = [attachRowSelection(ed), trackDeleteTarget(ed)]
    ed.engine.setSelection(['1:1'])
    ed.ui.set({ propertyRows: { section: 'fill', rows: [1], anchor: 1 } })
    // Stands for another user's change: in the first case the selected paint moves from index 1 to
    // 0, and the selection has to follow.
    ed.engine.setProps(['1:1'], { fillPaints: fills(...now) } as never)
    const command = editCommands.find(({ id }) => id === 'edit.delete')!
    // The second press must not fall through to the layer once the row is gone.
    for (let press = 0; press < 2; press++) if (isEnabled(ed, command)) command.run(ed)
    // If the layer itself were deleted, this would be undefined and match no expected list.
    const stored = ed.engine.readNode('1:1')?.fillPaints?.map(({ color }) => reds.indexOf(color!.r))
    expect(stored).toEqual(left)
    for (const off of offs) off()
    ed.dispose()
  },
)
