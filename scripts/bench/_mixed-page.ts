// A page like designers create: 50,000 layers, of which 500 are groups with 99 shapes each.
import { keysBetween, type Message, type NodeChange } from '../../src/shared/schema/index.ts'

export interface Shape {
  kind: 'box' | 'card' | 'ellipse' | 'text'
  x: number
  y: number
  color: number
}
export interface ShapeGroup {
  x: number
  y: number
  shapes: Shape[]
}

const GROUPS = 500
const COLUMNS = 25
const SHAPES = 99
const KINDS = ['box', 'card', 'ellipse', 'text'] as const
/** Size of every shape, in page units. */
export const SIZE = { w: 36, h: 26 }
export const GROUP = { w: 10 * 44 - 8, h: 10 * 34 - 8 }
export const FONT = 11
export const TEXT = 'Label'
/**
 * Indexes of the two shapes in a group that are dragged: a shape in the middle, and the only shape that reaches the
 * group's right edge.
 */
export const [INNER, OUTER] = [44, SHAPES - 1]
/** Index of a group in the middle of the page. */
export const MIDDLE = 262

export const groups: ShapeGroup[] = Array.from({ length: GROUPS }, (_, g) => ({
  x: (g % COLUMNS) * 480,
  y: Math.floor(g / COLUMNS) * 380,
  shapes: Array.from({ length: SHAPES }, (_, i) => ({
    kind: KINDS[i % 4]!,
    // only the last shape reaches the right edge, so that moving it changes the size of the group
    x: (i === OUTER ? 9 : i % 9) * 44,
    y: Math.floor(i / 10) * 34,
    color: (((g * SHAPES + i) * 2654435761) >>> 8) & 0xffffff,
  })),
}))

const SESSION = 2 ** 20 + 1
export const shapeId = (group: number, shape: number) => `${SESSION}:${group * (SHAPES + 1) + shape + 2}`

const at = (m02: number, m12: number) => ({ m00: 1, m01: 0, m02, m10: 0, m11: 1, m12 })

/** Returns the page as a document that can be stored. */
export function createMixedPageDocument(): Message {
  const page = { sessionID: 0, localID: 1 }
  const root = { sessionID: 0, localID: 0 }
  const nodeChanges: NodeChange[] = [
    { guid: root, phase: 'CREATED', type: 'DOCUMENT', name: 'Document' },
    {
      guid: page,
      phase: 'CREATED',
      type: 'CANVAS',
      name: 'Page',
      parentIndex: { guid: root, position: '!' },
    },
  ]
  const keys = keysBetween('!', '~', GROUPS)
  const inner = keysBetween('!', '~', SHAPES)
  for (const [g, { x, y, shapes }] of groups.entries()) {
    const guid = { sessionID: SESSION, localID: g * (SHAPES + 1) + 1 }
    nodeChanges.push({
      guid,
      phase: 'CREATED',
      type: 'FRAME',
      name: `Group ${g + 1}`,
      resizeToFit: true,
      frameMaskDisabled: true,
      parentIndex: { guid: page, position: keys[g]! },
      size: { x: GROUP.w, y: GROUP.h },
      transform: at(x, y),
    })
    for (const [i, shape] of shapes.entries())
      nodeChanges.push({
        guid: { sessionID: SESSION, localID: guid.localID + i + 1 },
        parentIndex: { guid, position: inner[i]! },
        ...layerFields(shape),
      })
  }
  return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: [] }
}

function layerFields({ kind, x, y, color }: Shape): NodeChange {
  const paint = (value: number) => [
    {
      type: 'SOLID' as const,
      color: { r: (value >> 16) / 255, g: ((value >> 8) & 255) / 255, b: (value & 255) / 255, a: 1 },
    },
  ]
  return {
    phase: 'CREATED',
    type: kind === 'text' ? 'TEXT' : kind === 'ellipse' ? 'ELLIPSE' : 'ROUNDED_RECTANGLE',
    name: kind,
    size: { x: SIZE.w, y: SIZE.h },
    transform: at(x, y),
    fillPaints: paint(color),
    ...(kind === 'card' && { cornerRadius: 6, strokePaints: paint(0x333333), strokeWeight: 1 }),
    ...(kind === 'text' && {
      textData: { characters: TEXT },
      fontSize: FONT,
      fontName: { family: 'Inter', style: 'Regular', postscript: '' },
    }),
  }
}
