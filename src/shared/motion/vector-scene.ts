import type { ShadowShape } from '../look/svg-filter.ts'
import type { BlendMode, Effect, MaskType } from '../schema/index.ts'

/**
 * Describes an animated design as vector shapes, for export formats such as SVG and Lottie. Matrices contain a, b, c,
 * d, e, f in this order, as in SVG.
 */

export type SvgMatrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number]
export interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

type Point = { x: number; y: number }
/** Where a gradient's first and last stops are, in the layer's coordinates. */
export interface GradientPosition {
  from: Point
  to: Point
  /** Only for radial gradients: the position of the last stop on the other axis. */
  side?: Point
}
export type ScenePaint =
  | { type: 'SOLID'; color: Rgba }
  | ({
      type: 'GRADIENT_LINEAR' | 'GRADIENT_RADIAL'
      stops: { position: number; color: Rgba }[]
    } & GradientPosition)

export function isLinearOrCircularGradient({ from, to, side }: GradientPosition): boolean {
  if (!side) return true
  const [x, y] = [to.x - from.x, to.y - from.y]
  const [u, v] = [side.x - from.x, side.y - from.y]
  return Math.abs(Math.hypot(x, y) - Math.hypot(u, v)) < 0.5 && Math.abs(x * u + y * v) < 0.5
}

/** Path data that draws nothing. */
export const EMPTY_PATH_TEXT = 'M0 0'

export interface ScenePath {
  /** Path data in SVG's notation. */
  data: string
  evenOdd: boolean
  paint: ScenePaint
  /**
   * The layer's list that contains the paint, at the position `index`. This is `strokes` even for a stroke that is
   * drawn as a filled area. Null if only a part of the layer has this paint, such as some letters of a text. Such
   * paints can't be animated.
   */
  source: 'fills' | 'strokes' | null
  index: number
  /** Whether the path is invisible without animation. Keyframes may show it. */
  isHidden?: true
  /** Missing if the path is filled. */
  stroke?: {
    weight: number
    cap: 'NONE' | 'ROUND' | 'SQUARE'
    join: 'MITER' | 'ROUND' | 'BEVEL'
    miterLimit: number
    dashes: readonly number[]
  }
}

/** The width and position of an image in the layer's coordinates. */
export interface ImagePlacement {
  width: number
  transform: SvgMatrix
}

/** A shadow as a shape. `area` is blurred and then clipped by `clip`. */
export interface SceneShadow {
  isInner: boolean
  color: Rgba
  radius: number
  area: FilledArea
  clip: FilledArea | null
}
interface FilledArea {
  data: string
  evenOdd: boolean
}

/** A layer's shadows and blurs, for formats that support them. */
export interface SceneEffects extends ShadowShape {
  list: readonly Effect[]
  /** Whether all effects are shadows of the layer's outline. In this case, the child layers don't cast shadows. */
  isOutline: boolean
  /** The same shadows as shapes, if they end at the layer's outline. SVG filters would leave a light line there. */
  shadows?: readonly SceneShadow[]
  /** Position of an image of the layer with its effects and child layers. */
  all: ImagePlacement
  /** Position of an image of the layer with its effects, but without strokes and child layers. */
  own: ImagePlacement
}
/**
 * What an image of a layer contains: only its paints (`ink`), also its effects but no strokes (`own`), or everything
 * including child layers (`all`).
 */
export type LayerImageContent = 'ink' | 'own' | 'all'

/** A layer without its animation, or a part of a text that is animated separately. */
export interface MotionShape {
  node: string
  parent: string | null
  name: string
  transform: SvgMatrix
  opacity: number
  width: number
  height: number
  /** Path that clips the child layers. */
  clip?: string
  /** Set if the layer is a mask. It isn't drawn itself, but limits the layers in front of it, up to the next mask. */
  mask?: MaskType
  paths: ScenePath[]
  /** Position of an image that replaces `paths` if they can't represent the layer. */
  raster?: ImagePlacement
  /** Missing for normal blending. */
  blend?: BlendMode
  /** Whether blend modes inside the layer only affect the layer's content, not the layers behind it. */
  isolates?: boolean
  effects?: SceneEffects
  /** The point around which the layer rotates and scales. */
  anchor: readonly [x: number, y: number]
  /** Times of all its keyframes in microseconds. */
  turns: readonly number[]
  /** The easings between keyframes that are cubic Bézier curves. */
  curves: readonly Curve[]
}
export type Curve = readonly [x1: number, y1: number, x2: number, y2: number]

/** A layer's values at one time of the animation. */
export interface SceneLayerSample {
  /** Transform in the parent's coordinates. */
  t: SvgMatrix
  /** Opacity. */
  o: number
  w: number
  h: number
  /** Colours of the fills in their order, with null for gradients and images. */
  fills: readonly (Rgba | null)[]
  /** Colours of the strokes in their order, with null for gradients and images. */
  strokes: readonly (Rgba | null)[]
  /** Stroke weight. */
  sw: number
  /**
   * The visible part of the line, as fractions of its length. Null if it isn't trimmed or `paths` are trimmed already.
   * An end above 1 continues past the start of a closed line.
   */
  trim: readonly [start: number, end: number] | null
  /** Data of all paths, if any of them differs from the layer without animation. */
  paths?: readonly string[]
  /**
   * The position of each path's gradient, or null for other paints. Missing if no gradient differs from the layer
   * without animation.
   */
  gradients?: readonly (GradientPosition | null)[]
  clip?: string
  /** Only present if they differ from the layer without animation. */
  effects?: readonly Effect[]
}

export interface SceneSamples {
  times: readonly number[]
  /** Only layers that change. `rest` contains the values without animation. */
  layers: { node: string; name: string; rest: SceneLayerSample; samples: SceneLayerSample[] }[]
}

export const toSvgMatrix = ({
  m00,
  m01,
  m02,
  m10,
  m11,
  m12,
}: {
  m00: number
  m01: number
  m02: number
  m10: number
  m11: number
  m12: number
}): SvgMatrix => [m00, m10, m01, m11, m02, m12]
