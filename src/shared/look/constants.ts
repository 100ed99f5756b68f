/** Ranges, defaults and tables that the engine, panels, plugins and agents must agree on. */

type Range = readonly [low: number, high: number]

// ---------------------------------------------------------------- strokes

export const REPEAT_COUNT_RANGE: Range = [2, 100]
export const DRAW_WEIGHT_RANGE: Range = [0.1, 1000]

export interface DynamicStroke {
  /** Waves per 100 units of path */
  frequency: number
  /** Units to either side */
  wiggle: number
  smoothen: number
}
export const DYNAMIC_RANGE: Readonly<Record<keyof DynamicStroke, Range>> = {
  frequency: [0.01, 20],
  wiggle: [0, Number.POSITIVE_INFINITY],
  smoothen: [0.01, 1],
}
export const DYNAMIC_DEFAULTS: Readonly<DynamicStroke> = { frequency: 2, wiggle: 3, smoothen: 0.5 }
/** Draws the plain line */
export const DYNAMIC_NEUTRAL: Readonly<DynamicStroke> = { frequency: 2, wiggle: 0, smoothen: 0.5 }

export interface ScatterStroke {
  /** Stamp widths between stamps */
  gap: number
  /** Stamp widths to either side */
  wiggle: number
  /** Degrees of random turning */
  angularJitter: number
  /** Degrees */
  rotation: number
  sizeJitter: number
}
export const SCATTER_RANGE: Readonly<Record<keyof ScatterStroke, Range>> = {
  gap: [0.05, 10],
  wiggle: [0, 10],
  angularJitter: [0, 180],
  rotation: [-180, 180],
  sizeJitter: [0, 1],
}
export const SCATTER_DEFAULTS: Readonly<ScatterStroke> = {
  gap: 0.5,
  wiggle: 0,
  angularJitter: 0,
  rotation: 0,
  sizeJitter: 0,
}

/** The first three end any line; the others are drawn shapes for open ends. */
export const END_POINTS = [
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

export const PROGRESSIVE_MAX = 100
export const NOISE_SIZE_MAX = 100
export const GLASS_FROST = 4
/** Opacity of a many-coloured noise that has none */
export const MULTI_OPACITY = 0.15
/** The slider's full contrast as it is stored */
export const CONTRAST_SCALE = 0.3

// ---------------------------------------------------------------- corners, masks, points

/** Bit of each corner in `invertedCornerMask` */
export const CORNER_BIT = {
  rectangleTopLeftCornerRadius: 1,
  rectangleTopRightCornerRadius: 2,
  rectangleBottomRightCornerRadius: 4,
  rectangleBottomLeftCornerRadius: 8,
} as const

export const PAINTS = ['fillPaints', 'strokePaints'] as const
export const MASK_TYPES = [
  { value: 'ALPHA', label: 'Alpha' },
  { value: 'OUTLINE', label: 'Outline' },
  { value: 'LUMINANCE', label: 'Luminance' },
] as const
export const MIRRORING = ['NONE', 'ANGLE', 'SYMMETRIC'] as const
/** The engine's command that lines up path points */
export const POINT_ALIGN = 'VECTOR_ALIGN_POINTS'

/** A repeat's gap is stored as the number that is shown, in px or percent. */
export const gapShown = (stored: number): number => stored
export const gapStored = (shown: number): number => shown

// ---------------------------------------------------------------- pathfinder

export interface PathfinderOptions {
  /** px: nearer points become one */
  precision: number
  removeRedundantPoints: boolean
  removeUnpainted: boolean
}
export const DEFAULT_PATHFINDER: Readonly<PathfinderOptions> = {
  precision: 0.01,
  removeRedundantPoints: true,
  removeUnpainted: true,
}
export const PATHFINDER_PRECISION = { min: 0.001, max: 100 } as const

// ---------------------------------------------------------------- vectorize

export const VECTORIZE_RENDER = { min: 16, max: 4096, area: 16_700_000 } as const
export const VECTORIZE_DETECT_COLORS = 32
/** The first trace asks for all colours: what it finds is all that there is to choose from. */
export const VECTORIZE_DEFAULTS = {
  mode: 'FULL_COLOR',
  colors: VECTORIZE_DETECT_COLORS,
  grays: 8,
  threshold: 0.5,
} as const
