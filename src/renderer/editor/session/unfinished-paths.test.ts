/*
 * Runs the recovery of unfinished paths on a test editor, then calls the listener it registered
 * with made-up events to see which ids are stored.
 */
import { expect, test, vi } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { translation } from '../../../shared/geometry/matrix.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { persistUnfinishedPaths } from './unfinished-paths.ts'

test('after a crash, adds the path that was being drawn to its auto layout', async () => {
  const row = {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackPrimarySizing: 'FIXED',
    size: { x: 400, y: 200 },
  }
  const above = { type: 'VECTOR', stackPositioning: 'ABSOLUTE', transform: translation(250, 20) }
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', row),
      layer('1:2', '1:1', '!'),
      layer('1:3', '1:1', '"', above),
      layer('1:4', '1:1', '#', above),
    ),
  )
  const kept: object[] = []
  // The document has no `1:9`, so an id without a layer must not keep `1:3` from joining the
  // layout.
  Object.assign(ed.source, {
    uiState: { pathsInHand: ['1:3', '1:9'] },
    setUiState: (patch: object) => kept.push(patch),
  })
  // Spy only once the editor exists, so that `mock.calls[0]` is the listener of
  // `persistUnfinishedPaths`.
  const on = vi.spyOn(ed.engine, 'on')
  persistUnfinishedPaths(ed)
  // the other path stays in place, because the user positioned it freely
  expect(['1:3', '1:4'].map((ref) => ed.engine.pageBox([ref])?.x)).toEqual([100, 250])

  const tell = on.mock.calls[0]![1] as (event: object) => void
  for (const aboveFlow of [['1:5'], ['1:5'], undefined]) tell({ type: 'VECTOR_EDIT', aboveFlow })
  // The first null is written at the start, when the stored ids are cleared. The repeated `1:5`
  // adds no entry.
  expect(kept).toEqual([{ pathsInHand: null }, { pathsInHand: ['1:5'] }, { pathsInHand: null }])
})
