/*
 * Turns a compact table of layers into a complete document message. `createSampleDocument` walks
 * `LAYERS` once, gives each row a guid and a sort position, swaps the parent's name for its guid,
 * and hands the row to `createLayer`, which expands it into engine fields. Because names are
 * resolved during that single pass, the order of the rows and the uniqueness of parent names
 * matter. The document is built once, when the module loads.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import {
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  solidFill,
} from './node-builders.ts'

/** A short description of a layer, from which `createLayer` creates all its fields. */
export interface LayerDescription {
  type: string
  name: string
  /**
   * The parent's guid by the time `createLayer` reads it. Rows of `LAYERS` hold a name here
   * instead, which `createSampleDocument` replaces.
   */
  parent: string
  /**
   * The sort key among the children of the same parent, not a coordinate.
   */
  position: string
  /**
   * Relative to the parent. `x` and `y` become the translation part of the transform, so a rotated
   * layer keeps its top left corner at this point.
   */
  x: number
  y: number
  w: number
  h: number
  /** In degrees, clockwise, about the layer's top left corner. */
  rotation?: number
  /** The colour as 0xRRGGBB, or null for no fill. */
  fill?: number | null
  /**
   * Without a weight the stroke is 1 wide, and without an align it is INSIDE.
   */
  stroke?: { color: number; weight?: number; align?: string }
  /**
   * Copied whenever it is defined, so 0 is kept and not mistaken for a missing value.
   */
  opacity?: number
  locked?: boolean
  /** One radius for all corners, or one each for top left, top right, bottom right and bottom left. */
  radius?: number | [number, number, number, number]
  /**
   * Only an explicit false has an effect: it sets `frameMaskDisabled`. Leaving it out is the same
   * as true.
   */
  clip?: boolean
  /**
   * Sets `resizeToFit` on a layer of type FRAME, which is how Group 1 is described.
   */
  group?: boolean
}

/**
 * Expands a description into a node change. Optional fields are spread in only when they apply, so
 * an absent option leaves its field out instead of writing undefined. Fill and stroke settings
 * differ: no fill gives an empty paint list, while stroke weight and align are written even
 * without a stroke.
 */
export function createLayer(guid: string, description: LayerDescription): EngineNodeChange {
  // Degrees to radians for the matrix below. Rotation 20 gives cos 0.94 and sin 0.34, so m00 and
  // m11 are 0.94, m01 is -0.34 and m10 is 0.34.
  const turn = ((description.rotation ?? 0) * Math.PI) / 180
  const cos = Math.cos(turn)
  const sin = Math.sin(turn)
  // Brings both forms to four radii, clockwise from top left. A radius of 0 still yields an array
  // and so writes the corner fields; undefined skips them. [24, 4, 24, 4] gives `cornerRadius` 24
  // and marks the corners as independent, while 12 gives four equal corners that are not.
  const radii =
    typeof description.radius === 'number'
      ? [description.radius, description.radius, description.radius, description.radius]
      : description.radius
  return createNode({
    guid,
    type: description.type,
    name: description.name,
    parentIndex: { guid: description.parent, position: description.position },
    size: { x: description.w, y: description.h },
    transform: { m00: cos, m01: -sin, m02: description.x, m10: sin, m11: cos, m12: description.y },
    strokeWeight: description.stroke?.weight ?? 1,
    strokeAlign: description.stroke?.align ?? 'INSIDE',
    fillPaints: description.fill == null ? [] : solidFill(description.fill),
    ...(description.stroke && { strokePaints: solidFill(description.stroke.color) }),
    ...(description.opacity !== undefined && { opacity: description.opacity }),
    ...(description.locked && { locked: true }),
    ...(radii && {
      cornerRadius: radii[0],
      rectangleTopLeftCornerRadius: radii[0],
      rectangleTopRightCornerRadius: radii[1],
      rectangleBottomRightCornerRadius: radii[2],
      rectangleBottomLeftCornerRadius: radii[3],
      rectangleCornerRadiiIndependent: !radii.every((radius) => radius === radii[0]),
    }),
    ...(description.clip === false && { frameMaskDisabled: true }),
    ...(description.group && { resizeToFit: true }),
  })
}

const RECT = 'ROUNDED_RECTANGLE'

/**
 * The layers of the sample file, parents before their children. `parent` is the name of a layer, or empty for the page.
 */
const LAYERS: (Omit<LayerDescription, 'position'> & { parent: string })[] = [
  { type: 'FRAME', name: 'Desktop', parent: '', x: 0, y: 0, w: 640, h: 420, fill: 0xffffff },
  { type: RECT, name: 'Header', parent: 'Desktop', x: 0, y: 0, w: 640, h: 56, fill: 0x1e1e1e },
  { type: 'ELLIPSE', name: 'Logo', parent: 'Desktop', x: 20, y: 14, w: 28, h: 28, fill: 0x0d99ff },
  { type: RECT, name: 'Nav', parent: 'Desktop', x: 476, y: 14, w: 144, h: 28, fill: 0x3c3c3c, radius: 14 },
  {
    type: RECT,
    name: 'Card',
    parent: 'Desktop',
    x: 24,
    y: 80,
    w: 184,
    h: 132,
    fill: 0xf7f7f7,
    radius: 12,
    stroke: { color: 0xd9d9d9 },
  },
  {
    type: RECT,
    name: 'Card, mixed corners',
    parent: 'Desktop',
    x: 228,
    y: 80,
    w: 184,
    h: 132,
    fill: 0xe5f4ff,
    radius: [24, 4, 24, 4],
    stroke: { color: 0x0d99ff, weight: 2, align: 'CENTER' },
  },
  {
    type: 'FRAME',
    name: 'Clipped',
    parent: 'Desktop',
    x: 432,
    y: 80,
    w: 184,
    h: 132,
    fill: 0xfff1d6,
    radius: 8,
  },
  { type: 'ELLIPSE', name: 'Sun', parent: 'Clipped', x: 70, y: 30, w: 180, h: 180, fill: 0xffa629 },
  {
    type: RECT,
    name: 'Hill',
    parent: 'Clipped',
    x: -24,
    y: 92,
    w: 150,
    h: 80,
    rotation: -8,
    fill: 0x14ae5c,
    radius: 20,
  },
  { type: 'FRAME', name: 'Mobile', parent: '', x: 720, y: 0, w: 260, h: 420, fill: 0x1e1e1e, radius: 32 },
  { type: 'ELLIPSE', name: 'Glow', parent: 'Mobile', x: -60, y: -60, w: 220, h: 220, fill: 0x9747ff },
  { type: RECT, name: 'Button', parent: 'Mobile', x: 24, y: 216, w: 212, h: 44, fill: 0x0d99ff, radius: 22 },
  {
    type: RECT,
    name: 'Sheet',
    parent: 'Mobile',
    x: 0,
    y: 300,
    w: 260,
    h: 160,
    fill: 0xffffff,
    radius: [20, 20, 0, 0],
    opacity: 0.08,
  },
  {
    type: RECT,
    name: 'Outside stroke',
    parent: '',
    x: 0,
    y: 480,
    w: 120,
    h: 80,
    fill: 0xffffff,
    stroke: { color: 0xf24822, weight: 6, align: 'OUTSIDE' },
  },
  {
    type: 'ELLIPSE',
    name: 'Ring',
    parent: '',
    x: 160,
    y: 480,
    w: 80,
    h: 80,
    fill: null,
    stroke: { color: 0x14ae5c, weight: 8, align: 'CENTER' },
  },
  {
    type: RECT,
    name: 'Turned',
    parent: '',
    x: 310,
    y: 470,
    w: 110,
    h: 70,
    rotation: 20,
    fill: 0xffc700,
    radius: 6,
  },
  {
    type: 'FRAME',
    name: 'Group 1',
    parent: '',
    x: 470,
    y: 480,
    w: 130,
    h: 80,
    fill: null,
    clip: false,
    group: true,
  },
  {
    type: 'ELLIPSE',
    name: 'Left',
    parent: 'Group 1',
    x: 0,
    y: 0,
    w: 80,
    h: 80,
    fill: 0xf24822,
    opacity: 0.9,
  },
  {
    type: 'ELLIPSE',
    name: 'Right',
    parent: 'Group 1',
    x: 50,
    y: 0,
    w: 80,
    h: 80,
    fill: 0x0d99ff,
    opacity: 0.9,
  },
  {
    type: RECT,
    name: 'Locked',
    parent: '',
    x: 720,
    y: 480,
    w: 120,
    h: 80,
    fill: 0xb3b3b3,
    radius: 4,
    locked: true,
  },
  { type: RECT, name: 'Line 1', parent: 'Desktop', x: 24, y: 244, w: 388, h: 12, fill: 0xd9d9d9, radius: 6 },
  { type: RECT, name: 'Line 2', parent: 'Desktop', x: 24, y: 268, w: 320, h: 12, fill: 0xe6e6e6, radius: 6 },
  { type: RECT, name: 'Line 3', parent: 'Desktop', x: 24, y: 292, w: 356, h: 12, fill: 0xe6e6e6, radius: 6 },
  { type: RECT, name: 'Action', parent: 'Desktop', x: 24, y: 340, w: 120, h: 40, fill: 0x0d99ff, radius: 8 },
  { type: RECT, name: 'Label', parent: 'Mobile', x: 24, y: 180, w: 132, h: 14, fill: 0xe6e6e6, radius: 7 },
  { type: RECT, name: 'Handle', parent: 'Mobile', x: 110, y: 312, w: 40, h: 4, fill: 0x8c8c8c, radius: 2 },
]

/**
 * Resolves parents while it numbers the rows. Desktop is row 0, so it becomes 1:1 under page 0:1,
 * and Header becomes 1:2 under 1:1. Inserting a row shifts the guids of all rows after it.
 */
function createSampleDocument(): EngineMessage {
  // The empty name stands for the page, so top-level rows need no special case.
  const ids = new Map<string, string>([['', '0:1']])
  // Counts the children placed so far under each parent guid.
  const counts = new Map<string, number>()
  const layers = LAYERS.map((each, i) => {
    const guid = `1:${i + 1}`
    ids.set(each.name, guid)
    // The assertion holds only if the parent's row came earlier. If two rows shared a name,
    // children would attach to the latest one.
    const parent = ids.get(each.parent)!
    const place = counts.get(parent) ?? 0
    counts.set(parent, place + 1)
    // The first child gets '!' (code 33), the second '"', and so on, which keeps siblings in table
    // order. One character is enough for 94 children up to '~'; Desktop, the fullest parent, has
    // 10.
    return createLayer(guid, { ...each, parent, position: String.fromCharCode(33 + place) })
  })
  return createDocumentMessage([
    createRoot(),
    createPage('0:1', 'Page 1', 0),
    createInternalPage(),
    ...layers,
  ])
}

/** The sample file. It has what renderers most often get wrong: clipping, corners, strokes, rotation and groups. */
export const SAMPLE_DOCUMENT: EngineMessage = createSampleDocument()
