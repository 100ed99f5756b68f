import { beforeAll, expect, test } from 'vitest'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { MOD_ALT, PointerType } from '../engine.ts'
import { documentOf, layer } from '../fixture.ts'
import { type Call, findFault, openStage, perform } from './random-tests/play.ts'
import { startStage, type TestStage, WIDTH } from './random-tests/stage.ts'

beforeAll(startStage)

const COLORS = { red: [1, 0, 0], green: [0, 1, 0], blue: [0, 0, 1] }
type Name = keyof typeof COLORS
const ids: Record<Name, string> = { red: '1:2', green: '1:3', blue: '1:4' }

const box = (name: Name, more = {}) => {
  const [r, g, b] = COLORS[name]
  const fillPaints = [{ type: 'SOLID', color: { r, g, b, a: 1 } }]
  return layer(ids[name], '1:1', { red: '#', green: '%', blue: "'" }[name], { fillPaints, ...more })
}

/**
 * An auto-layout row at 20, 20 with three boxes of 100 × 100. Each overlaps the previous one by 20, so they start at x
 * = 20, 100 and 180.
 */
const row = (more = {}) =>
  layer('1:1', '0:1', '!', {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackSpacing: -20,
    stackPrimarySizing: 'FIXED',
    size: { x: 400, y: 100 },
    transform: { m00: 1, m01: 0, m02: 20, m10: 0, m11: 1, m12: 20 },
    ...more,
  })

const mask = (position: string) =>
  layer('1:5', '1:1', position, {
    mask: true,
    stackPositioning: 'ABSOLUTE',
    size: { x: 400, y: 50 },
    fillPaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }],
  })

function colorAt({ canvas }: TestStage, x: number, y: number): string {
  const [r, g, b] = canvas.pixels.subarray((y * WIDTH + x) * 4)
  const near = ([red, green, blue]: number[]) => r === red! * 255 && g === green! * 255 && b === blue! * 255
  return Object.entries(COLORS).find(([, color]) => near(color))?.[0] ?? 'none'
}

const pointer = (kind: number, x: number, y: number, modifiers = 0): Call => [
  'pointer',
  ...[kind, x, y, 0, kind === PointerType.UP ? 0 : 1, modifiers, 0.5, 1, 0, 0],
]

type Seen = [x: number, y: number, color: string]
interface Case {
  layers: EngineNodeChange[]
  drags: Name[]
  by: number
  modifiers?: number
  during: Seen[]
  rest: Seen[]
}

const three = [box('red'), box('green'), box('blue')]
const cases: Record<string, Case> = {
  'the first of a row': {
    layers: [row(), ...three],
    drags: ['red'],
    by: 30,
    during: [
      [140, 60, 'red'],
      [160, 60, 'green'],
    ],
    rest: [[110, 60, 'green']],
  },
  'several, which keep their order': {
    layers: [row(), ...three],
    drags: ['red', 'green'],
    by: 30,
    during: [
      [140, 60, 'green'],
      [220, 60, 'green'],
    ],
    rest: [[190, 60, 'blue']],
  },
  'the last of a row with its first layer on top': {
    layers: [row({ stackReverseZIndex: true, cornerRadius: 8 }), ...three],
    drags: ['blue'],
    by: -30,
    during: [[160, 60, 'blue']],
    rest: [[190, 60, 'green']],
  },
  'one in front of which others lie behind a mask': {
    layers: [row(), ...three, mask('$')],
    drags: ['red'],
    by: 30,
    during: [
      [140, 40, 'red'],
      [140, 90, 'red'],
    ],
    rest: [[110, 40, 'green']],
  },
  'one that lies behind a mask itself': {
    layers: [row(), ...three, mask('$')],
    drags: ['green'],
    by: 30,
    during: [
      [220, 40, 'green'],
      [220, 90, 'none'],
    ],
    rest: [[190, 40, 'blue']],
  },
  'in a component, whose instance shows it at rest': {
    layers: [
      row({ type: 'SYMBOL' }),
      ...three,
      layer('1:6', '0:1', '"', {
        type: 'INSTANCE',
        symbolData: { symbolID: '1:1' },
        size: { x: 400, y: 100 },
        transform: { m00: 1, m01: 0, m02: 20, m10: 0, m11: 1, m12: 140 },
      }),
    ],
    drags: ['red'],
    by: 30,
    during: [
      [140, 60, 'red'],
      [110, 180, 'green'],
    ],
    rest: [
      [110, 60, 'green'],
      [110, 180, 'green'],
    ],
  },
  'a copy': {
    layers: [row(), ...three],
    drags: ['red'],
    by: 30,
    modifiers: MOD_ALT,
    during: [[140, 60, 'red']],
    rest: [[110, 60, 'green']],
  },
}

test.each(Object.entries(cases))(
  'layers dragged within auto layout are painted in front until they are dropped: %s',
  (_, { layers, drags, by, modifiers, during, rest }) => {
    const stage = openStage({ layers: documentOf(...layers).nodeChanges, steps: [] })
    const step = (what: string, seen: Seen[], ...calls: Call[]) => {
      perform(stage, calls)
      for (const [x, y, color] of seen) expect(colorAt(stage, x, y), `${what} at ${x}, ${y}`).toBe(color)
      expect(findFault(stage, 0)?.what, what).toBeUndefined()
    }
    // points on each box that no mask covers
    const [x, y] = { red: [60, 100], green: [150, 30], blue: [240, 30] }[drags[0]!] as [number, number]
    const press = [pointer(PointerType.MOVE, x, y), pointer(PointerType.DOWN, x, y)]
    try {
      step('before', rest, ['setSelection', drags.map((name) => ids[name])])
      for (const end of ['Escape', 'release']) {
        step('during', during, ...press, pointer(PointerType.MOVE, x + by, y, modifiers))
        step('outside', [], pointer(PointerType.MOVE, x, 280, modifiers))
        step('back', during, pointer(PointerType.MOVE, x + by, y, modifiers))
        // back at the original position, only the paint order changes when the drag ends
        step('at home', [], pointer(PointerType.MOVE, x, y), ['paint'], ['wait', 600])
        step(end, rest, pointer(end === 'Escape' ? PointerType.CANCEL : PointerType.UP, x, y))
      }
    } finally {
      stage.end()
    }
  },
)
