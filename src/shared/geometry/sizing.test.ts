/*
 * Checks how stored layout fields translate to fixed, hug or fill sizing on each axis, and which
 * fields a change has to write. The functions return partial nodes, so the tests compare these
 * directly or spread them over a node and read the sizing again. Many nodes leave fields out on
 * purpose, because a missing field has a meaning of its own.
 */
import { expect, test } from 'vitest'
import {
  changeSizeLimit,
  childFillForNewDirection,
  hugsContent,
  type SizingNode,
  sizingChanges,
  sizingForNewDirection,
  sizingOf,
} from './sizing.ts'

const row: SizingNode = { type: 'FRAME', stackMode: 'HORIZONTAL' }
const box: SizingNode = { type: 'ROUNDED_RECTANGLE', size: { x: 120, y: 50 } }

test('a child that fills its parent gives a hugging parent a fixed size on that axis', () => {
  // `row` has no `stackPrimarySizing`, which counts as hugging, so the parent must become fixed.
  expect(sizingChanges(box, row, 'x', 'FILL')).toEqual({
    node: { stackChildPrimaryGrow: 1 },
    parent: { stackPrimarySizing: 'FIXED' },
  })
  // Across the row, a missing `stackCounterSizing` already means fixed, so the parent needs no
  // change.
  expect(sizingChanges(box, row, 'y', 'FILL')).toEqual({
    node: { stackChildAlignSelf: 'STRETCH' },
    parent: null,
  })
})

// The last row expects undefined because a mode that stays the same is left out of the changes.
test.each([
  ['WIDTH_AND_HEIGHT', 'x', 'FIXED', 'HEIGHT'],
  ['WIDTH_AND_HEIGHT', 'y', 'FIXED', 'NONE'],
  ['NONE', 'y', 'HUG', 'HEIGHT'],
  ['HEIGHT', 'x', 'HUG', 'WIDTH_AND_HEIGHT'],
  ['WIDTH_AND_HEIGHT', 'y', 'HUG', undefined],
] as const)('a text sized %s, %s set to %s, becomes %s', (textAutoResize, axis, mode, next) => {
  expect(sizingChanges({ type: 'TEXT', textAutoResize }, null, axis, mode).node.textAutoResize).toBe(next)
})

test('without sizing fields, a container hugs along its direction and is fixed across, and a grid hugs its width', () => {
  expect([hugsContent(row, 'x'), hugsContent(row, 'y')]).toEqual([true, false])
  expect(hugsContent({ stackMode: 'GRID' }, 'x')).toBe(true)
  // An absolutely positioned child is outside the flow, so its grow value is ignored.
  expect(sizingOf({ ...box, stackChildPrimaryGrow: 1, stackPositioning: 'ABSOLUTE' }, row, 'x')).toBe('FIXED')
})

test('a new limit changes a size that exceeds it, and a removed one never does', () => {
  expect(changeSizeLimit(box, 'max', 'x', 80)).toEqual({
    maxSize: { value: { x: 80, y: 0 } },
    size: { x: 80, y: 50 },
  })
  // Removing a limit writes 0 for that axis only, and the 7 on the other axis stays.
  expect(changeSizeLimit({ ...box, minSize: { value: { x: 9, y: 7 } } }, 'min', 'x', null)).toEqual({
    minSize: { value: { x: 0, y: 7 } },
  })
})

test('changing the direction of auto layout keeps all widths and heights, also when it is changed back', () => {
  const hug = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
  const sides = (frame: SizingNode, child: SizingNode) =>
    (['x', 'y'] as const).flatMap((axis) => [sizingOf(frame, null, axis), sizingOf(child, frame, axis)])
  // The pairs include both directions of each change. Horizontal and grid share their primary
  // axis, so only changes from or to vertical swap fields.
  for (const stackMode of ['VERTICAL', 'HORIZONTAL', 'GRID'] as const)
    for (const to of ['VERTICAL', 'HORIZONTAL', 'GRID'] as const)
      for (const sizing of [{}, { stackPrimarySizing: 'FIXED', stackCounterSizing: hug }] as const)
        for (const fill of [{ stackChildPrimaryGrow: 1 }, { stackChildAlignSelf: 'STRETCH' }] as const) {
          const frame: SizingNode = { type: 'FRAME', stackMode, ...sizing }
          const child = { ...box, ...fill }
          const turned = { ...frame, stackMode: to, ...sizingForNewDirection(frame, to) }
          // `childFillForNewDirection` may return null, and spreading null adds no fields.
          expect(sides(turned, { ...child, ...childFillForNewDirection(child, frame, to) })).toEqual(
            sides(frame, child),
          )
        }
})
