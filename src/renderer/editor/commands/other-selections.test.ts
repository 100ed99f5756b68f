/*
 * Checks whether "Delete" takes the selected layers, another selected item or nothing, by running
 * the real command on test editors. In each test `trackDeleteTarget` is active, because it turns
 * changes of selection and tool into `layersLeft` and deselects stale items. The tests change the
 * selection, the tool or a grid, then look at what is left or whether the command is enabled.
 */
import { expect, test } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { removeTrackAt, setTrackCount, tracksOf } from '../../../shared/geometry/grid-tracks.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { editCommands } from '../features/basic-commands/edit-commands.ts'
import { nonLayerSelectionsOf, protectSelectedLayers, trackDeleteTarget } from './other-selections.ts'
import { isEnabled } from './registry.ts'

test('"Delete" removes what was selected last, and layers only if nothing else is selected', async () => {
  const ed = await createTestEditor(documentOf(layer('1:1', '0:1', '!'), layer('1:2', '0:1', '"')) as never)
  const { engine } = ed
  const chosen = new Set<string>()
  const deleted: string[] = []
  // Deleting a fake item only logs its name. It stays selected until it is deselected or `chosen`
  // is cleared.
  const choice = (name: string, canDelete = true) =>
    nonLayerSelectionsOf(ed).add({
      isSelected: () => chosen.has(name),
      canDelete: () => canDelete,
      delete: () => void deleted.push(name),
      deselect: () => void chosen.delete(name),
      // The items survive a change of the layer selection only while 1:1 is part of it.
      goesWith: (refs) => refs.includes('1:1'),
    })
  choice('keyframe')
  choice('easing', false)
  choice('row')
  const off = trackDeleteTarget(ed)
  const choose = (name: string) => {
    chosen.add(name)
    // The selection is part of the editor's UI state, which notifies its listeners.
    ed.ui.set({ anchor: name })
  }
  const command = editCommands.find(({ id }) => id === 'edit.delete')!
  // Reports one key press: the names it deleted, then the layers that still exist. `splice(0)`
  // empties the log, so that the next call doesn't report them again.
  const run = () => {
    if (isEnabled(ed, command)) command.run(ed)
    const layers = engine.readNodes(['1:1', '1:2']).map(({ guid }) => guid)
    return [...deleted.splice(0), ...layers].join(' ')
  }

  engine.setSelection(['1:1'])
  choose('keyframe')
  expect(run()).toBe('keyframe 1:1 1:2')
  // Pressing the key again doesn't delete the layers.
  chosen.clear()
  expect(run()).toBe('1:1 1:2')
  choose('row')
  expect(run()).toBe('row 1:1 1:2')
  // An easing can't be deleted, and nothing else is deleted instead.
  choose('easing')
  expect(run()).toBe('1:1 1:2')
  // Agents delete layers, whatever the user has selected.
  expect(ed.asActor(run)).toBe('1:2')

  choose('row')
  // 1:2 is new to the selection and 1:1 isn't in it, so the row is deselected and `layersLeft` is
  // cleared. The next press therefore deletes 1:2.
  engine.setSelection(['1:2'])
  expect([...chosen]).toEqual([])
  expect(run()).toBe('')
  off()
  ed.dispose()
})

test('"Delete" ignores the selected layers in the comment tool until the user selects some', async () => {
  const ed = await createTestEditor(documentOf(layer('1:1', '0:1', '!'), layer('1:2', '0:1', '"')) as never)
  const off = trackDeleteTarget(ed)
  const { engine } = ed
  const command = editCommands.find(({ id }) => id === 'edit.delete')!
  const isForLayers = () => isEnabled(ed, command)
  engine.setSelection(['1:1', '1:2'])
  expect(isForLayers()).toBe(true)
  ed.setTool('COMMENT')
  // The comment tool has set `layersLeft` to `commenting`, which is ignored while an agent acts.
  expect([isForLayers(), ed.asActor(isForLayers)]).toEqual([false, true])
  // A colleague deletes the other layer.
  engine.setSelection(['1:1'])
  expect(isForLayers()).toBe(false)
  // 1:2 wasn't selected just before, so it counts as newly chosen and clears `layersLeft`, even
  // though the comment tool is still active.
  engine.setSelection(['1:2'])
  expect(isForLayers()).toBe(true)
  ed.setTool('MOVE')
  ed.setTool('COMMENT')
  expect(isForLayers()).toBe(false)
  ed.setTool('MOVE')
  expect(isForLayers()).toBe(true)

  // The user deleted something else before using the comment tool, so "Delete" still isn't for the layers.
  protectSelectedLayers(ed)
  // Entering the tool keeps `until-chosen` instead of replacing it with `commenting`, so leaving
  // the tool doesn't clear it.
  ed.setTool('COMMENT')
  ed.setTool('MOVE')
  expect(isForLayers()).toBe(false)
  off()
  ed.dispose()
})

test('pressing "Delete" again after deleting a grid’s column keeps the grid', async () => {
  const grid = { type: 'FRAME', stackMode: 'GRID', ...setTrackCount({}, 'columns', 3, 1).frame }
  const ed = await createTestEditor(documentOf(layer('1:1', '0:1', '!', grid as never)) as never)
  const off = trackDeleteTarget(ed)
  ed.engine.setSelection(['1:1'])
  ed.engine.command('SELECT_GRID_TRACKS', { frame: '1:1', axis: 'COLUMNS', tracks: [1] })
  const command = editCommands.find(({ id }) => id === 'edit.delete')!
  // The first press takes three columns to two. The second must leave the grid alone, although its
  // frame is still the selected layer.
  for (let press = 0; press < 2; press++) if (isEnabled(ed, command)) command.run(ed)
  expect(ed.engine.readNode('1:1')?.gridColumns?.entries).toHaveLength(2)
  off()
  ed.dispose()
})

test('“Delete” removes the selected column even if it was moved, and nothing if it is gone', async () => {
  const grid = { type: 'FRAME', stackMode: 'GRID', ...setTrackCount({}, 'columns', 3, 1).frame }
  const ed = await createTestEditor(documentOf(layer('1:1', '0:1', '!', grid as never)) as never)
  const off = trackDeleteTarget(ed)
  const command = editCommands.find(({ id }) => id === 'edit.delete')!
  const columns = () => tracksOf(ed.engine.readNode('1:1')!, 'columns').map(({ id }) => id)
  const [first, second, third] = columns()
  const remove = (place: number) =>
    ed.engine.setProps(['1:1'], removeTrackAt(ed.engine.readNode('1:1')!, 'columns', place, [])!.frame)
  ed.engine.setSelection(['1:1'])
  ed.engine.command('SELECT_GRID_TRACKS', { frame: '1:1', axis: 'COLUMNS', tracks: [1] })
  // This moves the selected column from place 1 to place 0. Deleting by the old place would remove
  // the third column and leave the second.
  remove(0)
  command.run(ed)
  expect(columns()).toEqual([third])
  ed.engine.undo()
  ed.engine.undo()
  expect(columns()).toEqual([first, second, third])
  ed.engine.command('SELECT_GRID_TRACKS', { frame: '1:1', axis: 'COLUMNS', tracks: [1] })
  // This removes the selected column itself. Neither press may then take the third column, which
  // has moved to place 1.
  remove(1)
  for (let press = 0; press < 2; press++) if (isEnabled(ed, command)) command.run(ed)
  expect(columns()).toEqual([first, third])
  off()
  ed.dispose()
})
