/** Ranges, defaults and options that the engine, panels, plugins and agents share. */

type Range = readonly [low: number, high: number]

// ---------------------------------------------------------------- strokes

export const REPEAT_COUNT_RANGE: Range = [2, 100]
export const DRAW_WEIGHT_RANGE: Range = [0.1, 1000]

export interface DynamicStroke {
  /** Number of waves per 100 units of path length. */
  frequency: number
  /** How far the waves extend to either side of the path, in units. */
  wiggle: number
  smoothen: number
}
export const DYNAMIC_STROKE_RANGES: Readonly<Record<keyof DynamicStroke, Range>> = {
  frequency: [0.01, 20],
  wiggle: [0, Number.POSITIVE_INFINITY],
  smoothen: [0.01, 1],
}
export const DYNAMIC_STROKE_DEFAULTS: Readonly<DynamicStroke> = { frequency: 2, wiggle: 3, smoothen: 0.5 }
/** Settings that draw a plain line without waves. */
export const PLAIN_DYNAMIC_STROKE: Readonly<DynamicStroke> = { frequency: 2, wiggle: 0, smoothen: 0.5 }

export interface ScatterStroke {
  /** Distance between two stamps, in stamp widths. */
  gap: number
  /** How far stamps may be from the path, in stamp widths. */
  wiggle: number
  /** Maximum random rotation of a stamp, in degrees. */
  angularJitter: number
  /** Rotation of all stamps, in degrees. */
  rotation: number
  /** How much the size of stamps varies, from 0 to 1. */
  sizeJitter: number
}
export const SCATTER_STROKE_RANGES: Readonly<Record<keyof ScatterStroke, Range>> = {
  gap: [0.05, 10],
  wiggle: [0, 10],
  angularJitter: [0, 180],
  rotation: [-180, 180],
  sizeJitter: [0, 1],
}
export const SCATTER_STROKE_DEFAULTS: Readonly<ScatterStroke> = {
  gap: 0.5,
  wiggle: 0,
  angularJitter: 0,
  rotation: 0,
  sizeJitter: 0,
}

/**
 * Shapes for the ends of lines. Every line can have the first three. The others are drawn only at the ends of open
 * paths.
 */
export const STROKE_END_SHAPES = [
  { value: 'NONE', label: 'None' },
  { value: 'ROUND', label: 'Round' },
  { value: 'SQUARE', label: 'Square' },
  { value: 'ARROW', label: 'Line arrow' },
  { value: 'TRIANGLE', label: 'Triangle arrow' },
  { value: 'CIRCLE', label: 'Circle' },
  { value: 'DIAMOND', label: 'Diamond' },
  { value: 'BAR', label: 'Bar' },
] as const

// ---------------------------------------------------------------- effects and paints

export const MAX_PROGRESSIVE_BLUR = 100
export const MAX_NOISE_SIZE = 100
export const DEFAULT_GLASS_FROST = 4
/** Default opacity of noise with several colours. */
export const MULTICOLOR_NOISE_OPACITY = 0.15
/** Stored value for the highest position of the contrast slider. */
export const MAX_STORED_CONTRAST = 0.3

// ---------------------------------------------------------------- corners, masks, points

/** The bit for each corner in `invertedCornerMask`. */
export const INVERTED_CORNER_BITS = {
  rectangleTopLeftCornerRadius: 1,
  rectangleTopRightCornerRadius: 2,
  rectangleBottomRightCornerRadius: 4,
  rectangleBottomLeftCornerRadius: 8,
} as const

export const PAINT_FIELDS = ['fillPaints', 'strokePaints'] as const
export const MASK_TYPES = [
  { value: 'ALPHA', label: 'Alpha' },
  { value: 'OUTLINE', label: 'Outline' },
  { value: 'LUMINANCE', label: 'Luminance' },
] as const
export const HANDLE_MIRRORING_MODES = ['NONE', 'ANGLE', 'SYMMETRIC'] as const
/** Name of the engine command that aligns the selected points of a path. */
export const ALIGN_POINTS_COMMAND = 'VECTOR_ALIGN_POINTS'

// ---------------------------------------------------------------- pathfinder

export interface PathfinderOptions {
  /** Points closer than this are merged, in px. */
  precision: number
  removeRedundantPoints: boolean
  removeUnpainted: boolean
}
export const DEFAULT_PATHFINDER_OPTIONS: Readonly<PathfinderOptions> = {
  precision: 0.01,
  removeRedundantPoints: true,
  removeUnpainted: true,
}
export const PATHFINDER_PRECISION_RANGE = { min: 0.001, max: 100 } as const

// ---------------------------------------------------------------- vectorize

export const VECTORIZE_RENDER_SIZE = { min: 16, max: 4096, area: 16_700_000 } as const
export const MAX_DETECTED_COLORS = 32
/**
 * Options for tracing an image for the first time. The maximum number of colours is used, to find out how many colours
 * the image has.
 */
export const VECTORIZE_DEFAULTS = {
  mode: 'FULL_COLOR',
  colors: MAX_DETECTED_COLORS,
  grays: 8,
  threshold: 0.5,
} as const
