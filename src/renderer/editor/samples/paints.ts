/*
 * Lays out a grid of squares that each show a paint, stroke, effect or blend mode, with a
 * translucent blurred panel over part of it. Small builders make the paint and effect objects, a
 * table pairs each name with the fields that set it apart, and the document turns the table into
 * nodes. Position, id and sort key all come from an entry's index in the table, so inserting an
 * entry shifts the ones after it.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import {
  colorFromHex,
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  solidFill,
  sortKeyAt,
  translateTo,
} from './node-builders.ts'

/**
 * Positions run from 0 to 1, so the two colours sit at the very ends of the gradient.
 */
const stops = (a: number, b: number) => [
  { color: colorFromHex(a), position: 0 },
  { color: colorFromHex(b), position: 1 },
]

/**
 * The linear gradient gets a quarter turn inside the unit square: a point (x, y) maps to (y, 1 -
 * x), so (0, 0) becomes (0, 1). The other types get the identity matrix.
 */
const gradient = (type: string, a: number, b: number) => ({
  type,
  stops: stops(a, b),
  opacity: 1,
  visible: true,
  transform:
    type === 'GRADIENT_LINEAR' ? { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 } : translateTo(0, 0),
})

/**
 * The colour is black at 25% alpha. The offset is vertical only, and callers vary it and the blur
 * to suggest different heights.
 */
const shadow = (type: string, y = 4, blur = 4) => ({
  type,
  color: colorFromHex(0, 0.25),
  offset: { x: 0, y },
  radius: blur,
  spread: 0,
  visible: true,
  blendMode: 'NORMAL',
})

/**
 * The same shape serves for a blur of the layer itself and for one of what lies behind it; the
 * type decides which.
 */
const blur = (type: string, radius: number) => ({ type, radius, visible: true, blendMode: 'NORMAL' })

/**
 * These layers share one gradient, so the blend mode is the only thing that differs between them.
 * The layer name is the mode in lower case, and replace changes just the first underscore, which
 * is enough for COLOR_DODGE.
 */
const MODES = ['MULTIPLY', 'SCREEN', 'OVERLAY', 'DIFFERENCE', 'COLOR_DODGE', 'LUMINOSITY']

/** The names and fields of the example layers, which are arranged in rows of six. */
const SWATCHES: [name: string, fields: object][] = [
  ['Solid', { fillPaints: solidFill(0x0d99ff) }],
  ['Linear', { fillPaints: [gradient('GRADIENT_LINEAR', 0x9747ff, 0x0d99ff)] }],
  ['Radial', { fillPaints: [gradient('GRADIENT_RADIAL', 0xffc700, 0xf24822)] }],
  ['Angular', { fillPaints: [gradient('GRADIENT_ANGULAR', 0x14ae5c, 0x0d99ff)] }],
  ['Diamond', { fillPaints: [gradient('GRADIENT_DIAMOND', 0xffffff, 0x1e1e1e)] }],
  [
    'Two fills',
    {
      fillPaints: [
        ...solidFill(0xffc700),
        { ...gradient('GRADIENT_LINEAR', 0xf24822, 0xffffff), opacity: 0.5 },
      ],
    },
  ],
  ['Drop shadow', { fillPaints: solidFill(0xffffff), effects: [shadow('DROP_SHADOW', 8, 24)] }],
  ['Inner shadow', { fillPaints: solidFill(0xe5f4ff), effects: [shadow('INNER_SHADOW', 4, 12)] }],
  ['Layer blur', { fillPaints: solidFill(0x9747ff), effects: [blur('FOREGROUND_BLUR', 12)] }],
  [
    'Two shadows',
    {
      fillPaints: solidFill(0xffffff),
      effects: [shadow('DROP_SHADOW', 2, 4), shadow('DROP_SHADOW', 16, 32)],
    },
  ],
  [
    'Dashed',
    {
      fillPaints: [],
      strokePaints: solidFill(0x1e1e1e),
      strokeWeight: 4,
      strokeAlign: 'CENTER',
      dashPattern: [12, 8],
      cornerRadius: 16,
    },
  ],
  [
    'Gradient stroke',
    {
      fillPaints: solidFill(0xffffff),
      strokePaints: [gradient('GRADIENT_ANGULAR', 0xf24822, 0x9747ff)],
      strokeWeight: 8,
      strokeAlign: 'INSIDE',
      cornerRadius: 60,
    },
  ],
  ...MODES.map((blendMode): [string, object] => [
    blendMode.toLowerCase().replace('_', ' '),
    { fillPaints: [gradient('GRADIENT_LINEAR', 0xf24822, 0x14ae5c)], blendMode },
  ]),
]

/**
 * Half of this is 60, the corner radius that turns the square with the gradient stroke into a
 * circle.
 */
const SIDE = 120
/**
 * Side plus a gap of 32. The entry with index 8 lands in column 2 of row 1, at x 336 and y 184.
 * The 18 entries fill three rows, and the frame has height for a fourth. The frosted panel starts
 * at y 408, so it covers the lower 48 of the third row, which ends at 456, and gives the
 * background blur something to act on. Its sort key uses 30 to come after the squares, so more
 * than 30 entries would break that order.
 */
const STEP = 152

/** A document with all kinds of paint, the usual effects and blend modes, side by side. */
export const PAINTS_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Page 1', 0),
  createInternalPage(),
  createNode({
    guid: '3:1',
    type: 'FRAME',
    name: 'Paints and effects',
    parentIndex: { guid: '0:1', position: sortKeyAt(0) },
    transform: translateTo(0, 0),
    size: { x: 6 * STEP + 32, y: 4 * STEP + 32 },
    fillPaints: solidFill(0xf5f5f5),
  }),
  ...SWATCHES.map(
    ([name, fields], i): EngineNodeChange =>
      createNode({
        guid: `3:${i + 2}`,
        type: 'ROUNDED_RECTANGLE',
        name,
        parentIndex: { guid: '3:1', position: sortKeyAt(i) },
        transform: translateTo(32 + (i % 6) * STEP, 32 + Math.floor(i / 6) * STEP),
        size: { x: SIDE, y: SIDE },
        cornerRadius: 8,
        ...fields,
      }),
  ),
  createNode({
    guid: '3:40',
    type: 'FRAME',
    name: 'Frosted',
    parentIndex: { guid: '3:1', position: sortKeyAt(30) },
    transform: translateTo(32, 32 + 2 * STEP + 72),
    size: { x: 5 * STEP + SIDE, y: SIDE },
    cornerRadius: 16,
    fillPaints: [{ ...solidFill(0xffffff)[0], opacity: 0.4 }],
    effects: [blur('BACKGROUND_BLUR', 16)],
  }),
])
