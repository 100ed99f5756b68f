/*
 * Tests the pencil and brush settings against a test editor, with the engine attached. Both tests
 * attach the draw tools first, change something through a function, the mode, the tool or undo,
 * and then read the store. Where the effect depends on a subscription, they pump the engine before
 * they check.
 */
import { expect, test } from 'vitest'
import { createTestEditor } from '../../controller/fixture.ts'
import { setMode } from '../../controller/modes.ts'
import { findBrushEntry, listBrushSections } from '../../panel/strokes/brushes.ts'
import { EMPTY_DOCUMENT, REFERENCE_DOCUMENT } from '../../samples/empty.ts'
import {
  adoptSampledStrokeSettings,
  attachDrawTools,
  chooseBrush,
  drawToolsOf,
  setPencilSettings,
} from './draw-tools.ts'

test('limits the settings, applies those of a sampled stroke, and installs a brush for the brush tool', async () => {
  const ed = await createTestEditor(EMPTY_DOCUMENT)
  const end = attachDrawTools(ed)
  const { get } = drawToolsOf(ed)
  // Both values are above their range and are clamped: 5000 to 1000, and smoothen 9 to 1. The
  // patch has no frequency, so the 2 comes from the earlier settings.
  setPencilSettings(ed, { weight: 5000, dynamic: { smoothen: 9 } })
  expect(get().settings.pencil).toMatchObject({ weight: 1000, dynamic: { frequency: 2, smoothen: 1 } })

  const red = { r: 1, g: 0, b: 0, a: 1 }
  // The sampled stroke has no dynamic settings, so the smoothen value 1 from the step above has to
  // survive.
  adoptSampledStrokeSettings(ed, { tool: 'PENCIL', color: red, opacity: 0.5, weight: 3, kind: 'BASIC' })
  const { pencil } = get().settings
  expect(pencil).toMatchObject({
    color: red,
    opacity: 0.5,
    weight: 3,
    kind: 'BASIC',
    dynamic: { smoothen: 1 },
  })

  expect(listBrushSections(ed).stretch[0]).toMatchObject({ name: 'Ink', guid: null })
  setMode(ed, 'draw')
  // Changing the tool triggers the check that the current brush exists. Its guid is still null, so
  // it gets installed.
  ed.setTool('BRUSH')
  ed.engine.pump()
  const { guid } = get().brush
  expect(get().settings.brush.brush).toBe(guid)
  expect(listBrushSections(ed).stretch[0]).toEqual({ name: 'Ink', type: 'STRETCH', builtin: 'ink', guid })
  // installing the brush isn't an undo step
  expect(ed.engine.undoState().canUndo).toBe(false)

  const spray = listBrushSections(ed).scatter[0]!
  chooseBrush(ed, spray)
  // Spray is current here, so the entry for the sampled guid has to be looked up for the name to
  // become Ink again.
  adoptSampledStrokeSettings(ed, { tool: 'BRUSH', color: red, weight: 40, brush: guid! })
  expect(get()).toMatchObject({ brush: { name: 'Ink' }, settings: { brush: { weight: 40, brush: guid } } })

  setMode(ed, 'design')
  ed.engine.pump()
  expect(ed.store.tool).toBe('MOVE')
  end()
})

test('switches to another brush if undo removes the current one', async () => {
  const ed = await createTestEditor(REFERENCE_DOCUMENT)
  const end = attachDrawTools(ed)
  setMode(ed, 'draw')
  const { created } = ed.engine.runCommand('CREATE_BRUSH', { refs: ['1:1'], type: 'STRETCH' })
  chooseBrush(ed, findBrushEntry(listBrushSections(ed), created[0]!)!)
  ed.setTool('BRUSH')
  ed.engine.pump()
  expect(drawToolsOf(ed).get().brush.guid).toBe(created[0])
  // Undo removes the node of the current brush. No listed brush has its name and type any more, so
  // the first brush, Ink, takes over.
  ed.engine.undo()
  ed.engine.pump()
  const { brush, settings } = drawToolsOf(ed).get()
  expect(brush.name).toBe('Ink')
  expect(ed.engine.readNode(settings.brush.brush!)?.type).toBe('BRUSH')
  // creating the removed brush can still be redone
  expect(ed.engine.undoState().redoLabel).toBe('Create brush')
  end()
})
