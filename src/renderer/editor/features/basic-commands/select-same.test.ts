/*
 * Checks which layers count as looking the same. The first test compares keys from `appearanceKey`
 * directly; the others run commands on a test board and compare the resulting selection, sorted
 * because its order doesn't matter here.
 */
import { expect, test } from 'vitest'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { SHAPE_PROPERTIES } from '../../../../shared/schema/index.ts'
import { addTestLayer, closeBoard, createTestBoard } from '../../social/fixture.ts'
import { appearanceKey, selectSameCommands } from './select-same.ts'

const corners = (radius: number): Partial<NodeRecord> => ({
  rectangleTopLeftCornerRadius: radius,
  rectangleTopRightCornerRadius: radius,
  rectangleBottomRightCornerRadius: radius,
  rectangleBottomLeftCornerRadius: radius,
})
const looks = (fields: Partial<NodeRecord>) =>
  appearanceKey({ guid: '1:1', type: 'ROUNDED_RECTANGLE', ...fields } as NodeRecord, SHAPE_PROPERTIES)

test('equal corner radii are recognised in whichever fields they are stored', () => {
  const one = looks({ cornerRadius: 8 })
  expect(looks({ cornerRadius: 8, ...corners(8), rectangleCornerRadiiIndependent: true })).toBe(one)
  expect(looks({ ...corners(8), rectangleCornerRadiiIndependent: true })).toBe(one)
  // Without the independent flag, the separate radii of 3 are ignored and the common radius of 8
  // counts.
  expect(looks({ cornerRadius: 8, ...corners(3) })).toBe(one)
  expect(
    looks({ ...corners(8), rectangleTopLeftCornerRadius: 2, rectangleCornerRadiiIndependent: true }),
  ).not.toBe(one)
  // A radius of 0 is treated like a missing one.
  expect(looks({ cornerRadius: 0, ...corners(0) })).toBe(looks({}))
})

test('selects unlocked layers that look the same, and keeps the original layer selected', async () => {
  const ed = await createTestBoard()
  const paint = (r: number) => [{ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 } }] as NodeRecord['fillPaints']
  const place: [number, number, number, number] = [0, 0, 100, 100]
  // Has the same fill as the ellipse inside it, but must stay out of the result: a layer can't be
  // selected together with its ancestor.
  const frame = addTestLayer(ed, ed.store.page, place, { type: 'FRAME', fillPaints: paint(0.1) })
  const began = addTestLayer(ed, frame, place, { type: 'ELLIPSE', fillPaints: paint(Math.fround(0.1)) })
  // The layer's own fill differs, but both characters override it with the wanted one, and the
  // visible fill is what counts.
  const letters = addTestLayer(ed, ed.store.page, place, {
    type: 'TEXT',
    fillPaints: paint(0.5),
    textData: {
      characters: 'Hi',
      characterStyleIDs: [1, 1],
      styleOverrideTable: [{ styleID: 1, fillPaints: paint(0.1) }],
    },
  })
  // Channels are compared in 8 bits: 0.1 and 0.102 both round to 26, while 0.098 below gives 25
  // and doesn't match.
  const rough = addTestLayer(ed, ed.store.page, place, { type: 'STAR', fillPaints: paint(0.102) })
  addTestLayer(ed, ed.store.page, place, { type: 'STAR', fillPaints: paint(0.098) })
  // The ellipse inside isn't locked itself, but a locked parent excludes it as well.
  const closed = addTestLayer(ed, ed.store.page, place, { type: 'FRAME', locked: true })
  addTestLayer(ed, closed, place, { type: 'ELLIPSE', fillPaints: paint(0.1) })
  ed.engine.setSelection([began])
  selectSameCommands.find(({ id }) => id === 'edit.select-same-fill')!.run!(ed)
  expect(ed.engine.getSelection().refs.toSorted()).toEqual([began, letters, rough].toSorted())
  closeBoard(ed)
})

test('ignores corner radii of layers without corners', async () => {
  const ed = await createTestBoard()
  const rounded = { ...corners(8), rectangleCornerRadiiIndependent: true }
  // The ellipse gets the same radius fields but is left out of the destructuring, since it must
  // not be selected.
  const [first, second] = ['ROUNDED_RECTANGLE', 'ROUNDED_RECTANGLE', 'ELLIPSE'].map((type, i) =>
    addTestLayer(ed, ed.store.page, [i * 200, 0, 100, 100], { type, ...rounded } as Partial<NodeRecord>),
  )
  ed.engine.setSelection([first!])
  selectSameCommands.find(({ id }) => id === 'edit.select-same-properties')!.run!(ed)
  expect(ed.engine.getSelection().refs.toSorted()).toEqual([first, second].toSorted())
  closeBoard(ed)
})
