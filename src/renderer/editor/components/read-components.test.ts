/*
 * Checks on a small in-memory document how `locateMainComponent` classifies a main component
 * before and after its deletion.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../engine/fixture.ts'
import type { EditorController } from '../controller/controller.ts'
import { locateMainComponent } from './read-components.ts'

test('tells whether a component was deleted or belongs to another file', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      layer('1:2', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      layer('1:3', '0:2', '!', { type: 'SYMBOL' }),
    ),
  )
  // Only `engine` exists here; any other controller member that `locateMainComponent` read would
  // be undefined.
  const ed = { engine } as unknown as EditorController
  expect(['1:1', '1:3'].map((ref) => locateMainComponent(ed, ref))).toEqual(['here', 'elsewhere'])
  // Runs after the first check, which needs '1:1' to still exist in this shared engine.
  engine.runCommand('DELETE', { refs: ['1:1'] })
  expect(locateMainComponent(ed, '1:1')).toBe('deleted')
})
