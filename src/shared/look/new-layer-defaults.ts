/*
 * Provides the type, name, paints and other properties with which new layers start.
 * `createGreyFill` builds three opaque fills, which the table of defaults uses: grey for closed
 * shapes, black for lines, vectors and text, and white for frames, components and sections.
 * `satisfies` checks every entry against the document's node type but keeps the exact keys.
 */
import type { EngineNodeChange } from '../schema/index.ts'

/** Returns an opaque grey fill. `brightness` is 0 for black and 1 for white. */
export const createGreyFill = (brightness: number) => ({
  type: 'SOLID' as const,
  color: { r: brightness, g: brightness, b: brightness, a: 1 },
  opacity: 1,
  visible: true,
  blendMode: 'NORMAL' as const,
})

/**
 * The lines, vectors and text below refer to this same object, so changing it in place would
 * change the defaults of all three.
 */
export const BLACK_FILL = createGreyFill(0)
/** Default fill of new shapes. */
export const GREY_FILL = createGreyFill(217 / 255)
export const WHITE_FILL = createGreyFill(1)

/** Initial properties of new layers, by layer type. The types have the names that plugins use. */
export const NEW_LAYER_DEFAULTS = {
  RECTANGLE: { type: 'ROUNDED_RECTANGLE', name: 'Rectangle', fillPaints: [GREY_FILL] },
  ELLIPSE: { type: 'ELLIPSE', name: 'Ellipse', fillPaints: [GREY_FILL] },
  POLYGON: { type: 'REGULAR_POLYGON', name: 'Polygon', fillPaints: [GREY_FILL], count: 3 },
  STAR: { type: 'STAR', name: 'Star', fillPaints: [GREY_FILL], count: 5, starInnerScale: 0.382 },
  LINE: { type: 'LINE', name: 'Line', strokePaints: [BLACK_FILL], strokeWeight: 1, size: { x: 100, y: 0 } },
  VECTOR: { type: 'VECTOR', name: 'Vector', strokePaints: [BLACK_FILL], strokeWeight: 1 },
  TEXT: {
    type: 'TEXT',
    name: 'Text',
    fillPaints: [BLACK_FILL],
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
    fontSize: 12,
    textAutoResize: 'WIDTH_AND_HEIGHT',
    autoRename: true,
    textData: { characters: '' },
    size: { x: 0, y: 14 },
  },
  FRAME: { type: 'FRAME', name: 'Frame', fillPaints: [WHITE_FILL], frameMaskDisabled: false },
  COMPONENT: { type: 'SYMBOL', name: 'Component', fillPaints: [WHITE_FILL], frameMaskDisabled: false },
  SECTION: { type: 'SECTION', name: 'Section', fillPaints: [WHITE_FILL] },
  SLICE: { type: 'SLICE', name: 'Slice' },
} satisfies Record<string, EngineNodeChange & { name: string }>

/**
 * Derived from the table's keys, so a new entry extends this type too.
 */
export type NewLayerType = keyof typeof NEW_LAYER_DEFAULTS
