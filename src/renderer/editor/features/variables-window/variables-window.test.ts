import { expect, test } from 'vitest'
import type { EditorVariable } from '../../variables/index.ts'
import { findIncludedEnds, findInsertBeforeId, variablesInSameGroup } from './move-variables.ts'
import { fitIntoViewport, resizeWindowRect, WINDOW_MIN_SIZE } from './window-rect.ts'

test('keeps the window inside the page, and the opposite side in place while resizing', () => {
  const view = { w: 1200, h: 800 }
  const start = { x: 200, y: 100, w: 700, h: 500 }
  expect(fitIntoViewport({ x: 900, y: -50, w: 5000, h: 400 }, view)).toEqual({
    x: 16,
    y: 16,
    w: 1168,
    h: 400,
  })
  expect(fitIntoViewport(start, { w: 400, h: 300 })).toEqual({ x: 16, y: 16, w: 368, h: 268 })
  const narrow = resizeWindowRect(start, 'w', 600, 0, view)
  expect([narrow.w, narrow.x + narrow.w]).toEqual([WINDOW_MIN_SIZE.w, 900])
  expect(resizeWindowRect(start, 'nw', -900, -900, view)).toEqual({ x: 16, y: 16, w: 884, h: 584 })
  expect(resizeWindowRect(start, 'se', 9000, 20, view)).toEqual({ x: 200, y: 100, w: 984, h: 520 })
})

test('moves variables within their group, past those of other groups in between', () => {
  // In stored order. The table lists the variables of group "g" together.
  const all = ['g/a', 'x', 'g/b', 'g/c', 'y', 'g/d', 'z'].map((name) => ({
    id: name,
    name,
  })) as EditorVariable[]
  const siblings = variablesInSameGroup(all, all[0]!)
  expect(siblings).toEqual(['g/a', 'g/b', 'g/c', 'g/d'])
  expect(findIncludedEnds(siblings, ['g/a', 'g/c'])).toEqual({ first: true, last: false })
  const steps = (...moving: string[]) =>
    (['top', 'up', 'down', 'bottom'] as const).map((move) => findInsertBeforeId(all, siblings, moving, move))
  expect(steps('g/c')).toEqual(['g/a', 'g/b', 'z', 'z'])
  expect(steps('g/b', 'g/c')).toEqual(['g/a', 'g/a', 'z', 'z'])
  expect(steps('g/a')).toEqual(['g/b', undefined, 'g/c', 'z'])
})
