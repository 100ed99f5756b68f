import type { NodeRecord } from '../../../../../engine/index.ts'

export const PAGE = '0:1'

const positionKeyAt = (at: number) => String.fromCharCode(40 + Math.floor(at / 80), 40 + (at % 80))
const translation = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const solidFill = (r: number) => [
  { type: 'SOLID' as const, color: { r, g: 0.3, b: 0.7, a: 1 }, opacity: 1, visible: true },
]

/**
 * Gives the test layers different combinations of optional fields, as in real files. Browsers optimise code for the
 * combinations that it has processed, and discard the optimised code when a new one appears. That would delay the first
 * step of a drag.
 */
const OPTIONAL_FIELDS: readonly Partial<NodeRecord>[] = [
  {},
  { visible: true },
  { locked: false },
  { opacity: 1 },
  { strokeAlign: 'INSIDE' },
  { visible: true, locked: false },
  { visible: true, opacity: 1 },
]

const createRectangle = (
  guid: string,
  parent: string,
  position: string,
  x: number,
  y: number,
  at = 0,
): NodeRecord => ({
  guid,
  type: 'ROUNDED_RECTANGLE',
  name: 'Longer than the layer',
  parentIndex: { guid: parent, position },
  size: { x: 16, y: 16 },
  transform: translation(x, y),
  fillPaints: solidFill(0),
  ...OPTIONAL_FIELDS[at % OPTIONAL_FIELDS.length],
})

/**
 * Functions that create test layers of different kinds. Together the layers have all fields that users often change for
 * many layers at once.
 */
export const LAYER_FACTORIES: ((at: number) => NodeRecord[])[] = [
  // rectangles with different sizes, radii and colours, not all in whole pixels
  (at) => [
    {
      ...createRectangle(
        `2:${at + 1}`,
        PAGE,
        `a${positionKeyAt(at)}`,
        (at % 20) * 20 + (at % 4) / 4,
        Math.floor(at / 20) * 20,
        at,
      ),
      size: { x: 16 + (at % 7) / 2, y: 16 },
      fillPaints: solidFill((at % 9) / 9),
      cornerRadius: at % 5,
    },
  ],
  // identical rectangles with equal distances
  (at) => [
    {
      ...createRectangle(`3:${at + 1}`, PAGE, `b${positionKeyAt(at)}`, at * 20, 200, at),
      strokePaints: solidFill(1),
      strokeWeight: 1,
    },
  ],
  // frames with auto layout, each with two children in a row
  (at) => {
    const guid = `4:${at + 1}`
    return [
      {
        ...createRectangle(
          guid,
          PAGE,
          `c${positionKeyAt(at)}`,
          (at % 20) * 45,
          220 + Math.floor(at / 20) * 20,
          at,
        ),
        type: 'FRAME',
        stackMode: 'HORIZONTAL',
        stackSpacing: at % 5,
        stackHorizontalPadding: at % 3,
      },
      createRectangle(`5:${at + 1}`, guid, 'a', 0, 0, at),
      createRectangle(`6:${at + 1}`, guid, 'b', 0, 0, at + 1),
    ]
  },
]
