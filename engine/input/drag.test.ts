import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { layer } from '../fixture.ts'
import { drag, type Place, withHands } from './fixture.ts'

const box = (x: number, y: number, width: number, height: number): EngineNodeChange => ({
  size: { x: width, y: height },
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})

test('in wrapped rows a card goes into the line under the pointer, however high the others are', () => {
  const sizes = [
    [100, 100],
    [100, 20],
    [200, 40],
    [100, 100],
    [100, 20],
  ] as const
  const wrapped = {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackWrap: 'WRAP',
    stackPrimarySizing: 'FIXED',
    stackCounterAlignItems: 'CENTER',
    stackCounterSpacing: 20,
    ...box(0, 0, 210, 280),
  }
  const fillPaints = [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } } as const]
  /** The order after a drag; the lines begin at 0, 120 and 180. */
  const after = (from: Place, to: Place) => {
    const engine = withHands(
      layer('1:1', '0:1', '!', wrapped),
      ...sizes.map(([x, y], i) =>
        layer(`1:${i + 2}`, '1:1', '!"#$%'[i]!, { ...box(0, 0, x, y), fillPaints }),
      ),
      layer('1:7', '0:1', '"', { ...box(400, 0, 50, 50), fillPaints }),
    )
    drag(engine, [from, to])
    return engine
      .readNode('1:1', { childIds: true })!
      .childIds!.map((id) => id.slice(2))
      .join('')
  }
  const outside = [410, 10] as const
  expect([
    after(outside, [120, 190]),
    after(outside, [190, 270]),
    after(outside, [10, 50]),
    // into the gap below the second line
    after(outside, [10, 165]),
    // what is hardly moved stays, also where its line is much lower without it, or gone
    after([50, 90], [52, 96]),
    after([100, 140], [150, 145]),
  ]).toEqual(['234576', '234567', '723456', '237456', '23456', '23456'])
})
