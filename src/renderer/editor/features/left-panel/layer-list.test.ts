/*
 * Tests when the list of layers opens and closes rows by itself. One list runs through all steps,
 * so each step starts from the rows and selection that the previous one left.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../../../shared/schema/index.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { LayerList } from './layer-list.ts'

const frame = (guid: string, parent: string, position: string) =>
  ({
    guid,
    phase: 'CREATED',
    type: 'FRAME',
    name: guid,
    parentIndex: { guid: parent, position },
    size: { x: 100, y: 100 },
    transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
  }) as unknown as EngineNodeChange

test('keeps a row closed if the user has closed it, but opens a row into which a selected layer is moved', async () => {
  const ed = await createTestEditor({
    type: 'NODE_CHANGES',
    sessionID: 1,
    nodeChanges: [
      { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT' },
      { ...frame('0:1', '0:0', '!'), type: 'CANVAS' },
      frame('1:1', '0:1', '!'),
      frame('1:2', '1:1', '!'),
      frame('1:3', '0:1', '"'),
      frame('1:4', '0:1', '#'),
    ],
  } as never)
  const list = new LayerList(ed)
  const rows = () => list.rows.map(({ id }) => id)
  // Without this, the list would wait for an animation frame before it follows a new selection.
  const changed = () => {
    ed.engine.pump()
    ed.invalidateLayerTree({ now: true })
    list.update()
  }
  ed.engine.setSelection(['1:2', '1:3'])
  changed()
  // Higher positions come first, so 1:4 with '#' is at the top.
  expect(rows()).toEqual(['1:4', '1:3', '1:1', '1:2'])
  ed.ui.set({ expanded: new Set() })
  expect(rows()).toEqual(['1:4', '1:3', '1:1'])

  // 1:2 is still selected, but it had no row before this move, so 1:1 stays closed.
  ed.engine.moveNodes(['1:4'], '0:1', 0)
  changed()
  expect(rows()).toEqual(['1:3', '1:1', '1:4'])

  ed.engine.setSelection(['1:3'])
  changed()
  // Unlike 1:2 before, 1:3 has a row when it moves, so 1:1 opens.
  ed.engine.moveNodes(['1:3'], '1:1', 0)
  changed()
  expect(rows()).toEqual(['1:1', '1:2', '1:3', '1:4'])

  // the row closes again with the selection that opened it, unless the user has selected something else inside it
  const afterwards = (goOn = () => {}) => {
    ed.engine.setSelection(['1:3'])
    changed()
    goOn()
    ed.engine.setSelection([])
    changed()
    return rows().length
  }
  expect(afterwards()).toBe(2)
  // Selecting through the list stops 1:1 from closing by itself, so its two children keep their
  // rows.
  expect(afterwards(() => list.select(['1:2']))).toBe(4)
  list.dispose()
})
