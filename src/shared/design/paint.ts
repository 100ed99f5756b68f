/** A single fill or stroke as the colour picker edits it, and functions to change it. */
import { clamp01, type Rgba } from './color.ts'
import { MAGNETIZED_STOP_GAP, STOP_MAGNET_DISTANCE } from './interaction.ts'
import {
  BLACK,
  type ColorStop,
  colorAt,
  type HueMethod,
  hasHueChannel,
  type InterpolationSpace,
  sortStops,
} from './mix.ts'
import { rgbaToCss } from './parse-color.ts'

export const GRADIENT_TYPES = [
  'GRADIENT_LINEAR',
  'GRADIENT_RADIAL',
  'GRADIENT_ANGULAR',
  'GRADIENT_DIAMOND',
] as const
export const PAINT_TYPES = ['SOLID', ...GRADIENT_TYPES, 'PATTERN', 'IMAGE', 'VIDEO'] as const
export type PaintType = (typeof PAINT_TYPES)[number]

export type TileType = 'RECTANGULAR' | 'HORIZONTAL_HEXAGONAL' | 'VERTICAL_HEXAGONAL'
export type PatternAlignment = 'START' | 'CENTER' | 'END'

export interface PickerPaint {
  type: PaintType
  /** Opacity from 0 to 1. For a solid paint it replaces the colour's alpha, which is then always 1. */
  opacity?: number
  blendMode?: string
  color?: Rgba
  stops?: readonly ColorStop[]
  interpolationColorSpace?: InterpolationSpace
  interpolationHueMethod?: HueMethod
  imageScaleMode?: string
  /** Scale factor of a pattern. */
  scale?: number
  /** Gaps between the tiles of a pattern, as fractions of a tile's size. */
  patternSpacing?: { x: number; y: number }
  patternTileType?: TileType
  horizontalAlignment?: PatternAlignment
  verticalAlignment?: PatternAlignment
}

const DEFAULT_FILL: Rgba = { r: 217 / 255, g: 217 / 255, b: 217 / 255, a: 1 }
const DEFAULT_GRADIENT_END: Rgba = { r: 115 / 255, g: 115 / 255, b: 115 / 255, a: 1 }
export const MIN_STOPS = 2

export const isGradient = (paint: Pick<PickerPaint, 'type'>): boolean => paint.type.startsWith('GRADIENT_')
export const isMedia = (paint: { readonly type?: string }): boolean =>
  paint.type === 'IMAGE' || paint.type === 'VIDEO'

/**
 * Returns the colour that is being edited: that of a solid paint including its opacity, or that of a gradient's stop.
 */
export function editedColor(paint: PickerPaint, stop: number): Rgba {
  if (isGradient(paint)) return paint.stops?.[stop]?.color ?? paint.stops?.[0]?.color ?? BLACK
  return { ...(paint.color ?? BLACK), a: paint.opacity ?? 1 }
}

export function setEditedColor(paint: PickerPaint, stop: number, color: Rgba): PickerPaint {
  if (!isGradient(paint)) return { ...paint, color: { ...color, a: 1 }, opacity: color.a }
  return { ...paint, stops: paint.stops?.map((one, at) => (at === stop ? { ...one, color } : one)) }
}

export function setInterpolationSpace(paint: PickerPaint, space: InterpolationSpace): PickerPaint {
  const { interpolationColorSpace: _, interpolationHueMethod: method, ...rest } = paint
  if (space === 'DEFAULT') return rest
  if (!hasHueChannel(space)) return { ...rest, interpolationColorSpace: space }
  return {
    ...rest,
    interpolationColorSpace: space,
    interpolationHueMethod: method === 'DECREASING' ? 'DECREASING' : 'INCREASING',
  }
}

const CSS_SPACES = { OKLAB: 'oklab', OKLCH: 'oklch', HSL: 'hsl', SRGB_LINEAR: 'srgb-linear' } as const

/**
 * Returns the colour space in which a gradient's colours are mixed, as CSS such as "in oklch shorter hue". Returns an
 * empty text for the default.
 */
export function cssInterpolation(
  paint: Pick<PickerPaint, 'interpolationColorSpace' | 'interpolationHueMethod'>,
): string {
  const space = paint.interpolationColorSpace ?? 'DEFAULT'
  if (space === 'DEFAULT') return ''
  const method = hasHueChannel(space)
    ? ` ${(paint.interpolationHueMethod ?? 'SHORTER').toLowerCase()} hue`
    : ''
  return `in ${CSS_SPACES[space]}${method}`
}

/** Returns a CSS background that previews the paint. With `bar`, gradients of all types run from left to right. */
export function previewPaintCss(paint: PickerPaint, displayStyle: 'preview' | 'bar' = 'preview'): string {
  if (!isGradient(paint))
    return isMedia(paint) || paint.type === 'PATTERN' ? 'transparent' : rgbaToCss(editedColor(paint, 0))
  const sorted = sortStops(paint.stops ?? [])
  const stops = sorted.length === 1 ? [...sorted, ...sorted] : sorted
  const list = stops.map(({ color, position }) => `${rgbaToCss(color)} ${Math.round(position * 1000) / 10}%`)
  const mixing = cssInterpolation(paint)
  const gradient = (name: string, shape: string) =>
    `${name}(${mixing ? `${shape} ${mixing}` : shape}, ${list.join(', ')})`
  if (displayStyle === 'bar' || paint.type === 'GRADIENT_LINEAR') return gradient('linear-gradient', '90deg')
  if (paint.type === 'GRADIENT_ANGULAR') return gradient('conic-gradient', 'from 90deg')
  return gradient('radial-gradient', 'circle')
}

/** Converts a paint to another type. Keeps as much of its appearance as possible. */
export function changePaintType(paint: PickerPaint, type: PaintType): PickerPaint {
  if (type === paint.type) return paint
  const was = isGradient(paint)
  const next = { ...paint, type }
  if (isGradient(next)) {
    const opacity = was ? paint.opacity : 1
    if (paint.stops && paint.stops.length >= 2) return { ...next, opacity }
    const base = !paint.color && !was ? { ...DEFAULT_FILL, a: paint.opacity ?? 1 } : editedColor(paint, 0)
    const { r, g, b } = DEFAULT_FILL
    const plain = base.r === r && base.g === g && base.b === b
    const end = plain ? DEFAULT_GRADIENT_END : { ...base, a: 0 }
    return {
      ...next,
      opacity,
      stops: [
        { color: { ...base, a: 1 }, position: 0 },
        { color: end, position: 1 },
      ],
    }
  }
  if (type === 'SOLID') {
    const color = sortStops(paint.stops ?? [])[0]?.color ?? paint.color ?? BLACK
    return { ...next, color: { ...color, a: 1 }, opacity: was ? color.a : (paint.opacity ?? 1) }
  }
  if (type === 'PATTERN')
    return {
      ...next,
      scale: 1,
      patternSpacing: { x: 0, y: 0 },
      patternTileType: 'RECTANGULAR',
      horizontalAlignment: 'START',
      verticalAlignment: 'START',
    }
  return { ...next, imageScaleMode: paint.imageScaleMode ?? 'FILL' }
}

type Stops = readonly ColorStop[]
interface Placed {
  stops: ColorStop[]
  /** Index of the stop that was passed in or added. */
  index: number
}

/** Returns the stops in order of their position, with the new index of the stop that was at `index`. */
export function ordered(stops: Stops, index: number): Placed {
  const sorted = sortStops(stops)
  return { stops: sorted, index: sorted.indexOf(stops[index] as ColorStop) }
}

const added = (stops: Stops, stop: ColorStop): Placed => ({ stops: [...stops, stop], index: stops.length })

/**
 * Adds a stop without changing the gradient's appearance: the stop gets the colour that the gradient has at this
 * position.
 */
export const addStop = (stops: Stops, position: number, paint: PickerPaint): Placed =>
  added(stops, {
    position,
    color: colorAt(stops, position, paint.interpolationColorSpace, paint.interpolationHueMethod),
  })

export const duplicateStop = (stops: Stops, index: number, position: number): Placed =>
  added(stops, { color: stops[index]?.color ?? BLACK, position })

export const moveStop = (stops: Stops, index: number, position: number): ColorStop[] =>
  stops.map((stop, at) => (at === index ? { ...stop, position: clamp01(position) } : stop))

export const removeStop = (stops: Stops, index: number): ColorStop[] =>
  stops.length <= MIN_STOPS ? [...stops] : stops.filter((_, at) => at !== index)

/** Converts a point on the gradient's bar to the position of a stop. With Shift, it is rounded to tenths. */
export const roundStopPosition = (fraction: number, isShiftPressed: boolean): number =>
  clamp01(isShiftPressed ? Math.round(fraction * 10) / 10 : fraction)

/** Returns a position for another stop, halfway between the selected one and its successor. */
export function newStopPosition(stops: Stops, selectedIndex: number): number {
  const sorted = sortStops(stops)
  const [first] = sorted
  if (!first) return 0
  if (sorted.length === 1) return first.position < 0.5 ? 1 : 0
  const found = Math.max(0, sorted.indexOf(stops[selectedIndex] as ColorStop))
  const at = Math.min(found, sorted.length - 2)
  return ((sorted[at] as ColorStop).position + (sorted[at + 1] as ColorStop).position) / 2
}

/**
 * Returns the position for a gradient stop that was dropped at `position`. If another stop is very close, the dropped
 * stop is placed right next to it, on the side where it was dropped.
 */
export function snapStopPosition(stops: Stops, index: number, position: number): number {
  let near: number | null = null
  stops.forEach((stop, at) => {
    const distance = Math.abs(stop.position - position)
    if (at === index || distance > STOP_MAGNET_DISTANCE) return
    if (near === null || distance < Math.abs(near - position)) near = stop.position
  })
  if (near === null) return position
  const before = position < near || (position === near && near === 1)
  return clamp01(before ? near - MAGNETIZED_STOP_GAP : near + MAGNETIZED_STOP_GAP)
}

// Reversing also swaps stops at the same position, which keeps the hard edge between their colours.
const flipStops = (stops: Stops): ColorStop[] =>
  sortStops(stops)
    .reverse()
    .map((stop) => ({ ...stop, position: 1 - stop.position }))

const MIRRORED: Readonly<Partial<Record<HueMethod, HueMethod>>> = {
  INCREASING: 'DECREASING',
  DECREASING: 'INCREASING',
}

export function flipGradient(paint: PickerPaint): PickerPaint {
  const turned = paint.interpolationHueMethod && MIRRORED[paint.interpolationHueMethod]
  return {
    ...paint,
    stops: flipStops(paint.stops ?? []),
    ...(turned && { interpolationHueMethod: turned }),
  }
}

/** Distributes the stops evenly between the first and the last one. */
export function redistributeStops(stops: Stops): ColorStop[] {
  const sorted = sortStops(stops)
  const start = sorted[0]?.position ?? 0
  const length = (sorted.at(-1)?.position ?? 1) - start
  return sorted.map((stop, at) => ({
    ...stop,
    position: sorted.length < 2 ? stop.position : start + (length * at) / (sorted.length - 1),
  }))
}
