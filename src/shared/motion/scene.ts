import type { ShadowCast } from '../look/svg-filter.ts'
import type { BlendMode, Effect, MaskType } from '../schema/index.ts'

/** A design as shapes that move: what formats without pixels are made of. Matrices are a, b, c, d, e, f as in SVG. */

export type Six = readonly [a: number, b: number, c: number, d: number, e: number, f: number]
export interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

type Point = { x: number; y: number }
/** In the layer's space: the first stop's place, and the last one's. */
export interface GradientPlace {
  from: Point
  to: Point
  /** Of one that goes round: where its last stop lies on the other axis. */
  side?: Point
}
export type ScenePaint =
  | { type: 'SOLID'; color: Rgba }
  | ({
      type: 'GRADIENT_LINEAR' | 'GRADIENT_RADIAL'
      stops: { position: number; color: Rgba }[]
    } & GradientPlace)

/** Whether it reaches as far on both axes, if it has two. */
export function isRound({ from, to, side }: GradientPlace): boolean {
  if (!side) return true
  const [x, y] = [to.x - from.x, to.y - from.y]
  const [u, v] = [side.x - from.x, side.y - from.y]
  return Math.abs(Math.hypot(x, y) - Math.hypot(u, v)) < 0.5 && Math.abs(x * u + y * v) < 0.5
}

/** The data of a path that shows nothing. */
export const NO_PATH = 'M0 0'

export interface ScenePath {
  /** As SVG writes it. */
  data: string
  evenOdd: boolean
  paint: ScenePaint
  /**
   * The list of the layer's that the paint stands in, and its place there: strokes beside an edge are areas too.
   * Null for paints of a part alone, which stay as they are.
   */
  source: 'fills' | 'strokes' | null
  index: number
  /** Nobody sees it while the layer rests; keyframes may bring it out. */
  isHidden?: true
  /** Absent: the path is filled. */
  stroke?: {
    weight: number
    cap: 'NONE' | 'ROUND' | 'SQUARE'
    join: 'MITER' | 'ROUND' | 'BEVEL'
    miterLimit: number
    dashes: readonly number[]
  }
}

/** A picture: so wide in the layer's units, and where it lies. */
export interface Placement {
  width: number
  transform: Six
}

/** A shadow that is a shape: its area is blurred and then cut off. */
export interface SceneShadow {
  isInner: boolean
  color: Rgba
  radius: number
  area: Area
  clip: Area | null
}
interface Area {
  data: string
  evenOdd: boolean
}

/** What lies over a layer, for formats that know shadows and blurs. */
export interface SceneEffects extends ShadowCast {
  list: readonly Effect[]
  /** All of them are shadows of its outline: what lies in it throws none. */
  isOutline: boolean
  /** The same as shapes, where the layer lets them show through: filters leave a light seam along its edge. */
  shadows?: readonly SceneShadow[]
  /** With them, as a picture: all of it, and without what lies in it. */
  all: Placement
  own: Placement
}
export type RasterPart = 'ink' | 'own' | 'all'

/** A layer as it rests, or a part of a text that moves by itself. */
export interface MotionShape {
  node: string
  parent: string | null
  name: string
  transform: Six
  opacity: number
  width: number
  height: number
  /** The path that cuts off what lies in it. */
  clip?: string
  /** Isn't drawn: what lies before it, up to the next mask, shows through it alone. */
  mask?: MaskType
  paths: ScenePath[]
  /** What no path can say is a picture. */
  raster?: Placement
  /** How it is laid onto what lies below; absent: plainly. */
  blend?: BlendMode
  /** What blends in it looks no further than the layer. */
  isolates?: boolean
  effects?: SceneEffects
  /** The point that it turns and grows around. */
  anchor: readonly [x: number, y: number]
  /** Times at which something of it begins or ends. */
  turns: readonly number[]
  /** The ways that its values take between them, where a cubic curve says those. */
  curves: readonly Curve[]
}
export type Curve = readonly [x1: number, y1: number, x2: number, y2: number]

/** A layer at a time. */
export interface MotionSample {
  /** Where it lies in its parent. */
  t: Six
  /** Opacity. */
  o: number
  w: number
  h: number
  /** The colours of solid paints, by their places. */
  fills: readonly (Rgba | null)[]
  strokes: readonly (Rgba | null)[]
  /** The stroke's weight. */
  sw: number
  /** Shares of the line's length, for lines that aren't cut already; beyond 1 it runs on through its start. */
  trim: readonly [start: number, end: number] | null
  /** The data of all its paths, where they aren't as they rest. */
  paths?: readonly string[]
  /** Where the paths' gradients lie then; null for other paints. */
  gradients?: readonly (GradientPlace | null)[]
  clip?: string
  /** Where they aren't as they rest. */
  effects?: readonly Effect[]
}

export interface MotionSamples {
  times: readonly number[]
  /** Those that differ from how they rest at some time. */
  layers: { node: string; name: string; rest: MotionSample; samples: MotionSample[] }[]
}

export const sixOf = ({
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
}): Six => [m00, m10, m01, m11, m02, m12]
