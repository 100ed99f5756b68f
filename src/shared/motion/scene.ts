/** A design as shapes that move: what formats without pixels are made of. Matrices are a, b, c, d, e, f as in SVG. */

export type Six = readonly [a: number, b: number, c: number, d: number, e: number, f: number]
export interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

export type ScenePaint =
  | { type: 'SOLID'; color: Rgba }
  | {
      type: 'GRADIENT_LINEAR' | 'GRADIENT_RADIAL'
      stops: { position: number; color: Rgba }[]
      /** In the layer's space: the first stop's place, and the last one's. */
      from: { x: number; y: number }
      to: { x: number; y: number }
    }

export interface ScenePath {
  /** As SVG writes it. */
  data: string
  evenOdd: boolean
  paint: ScenePaint
  /** The list that the paint stands in, and its place there: strokes beside an edge are areas too. */
  source: 'fills' | 'strokes'
  index: number
  /** Absent: the path is filled. */
  stroke?: {
    weight: number
    cap: 'NONE' | 'ROUND' | 'SQUARE'
    join: 'MITER' | 'ROUND' | 'BEVEL'
    miterLimit: number
    dashes: readonly number[]
  }
}

/** A layer as it rests. */
export interface MotionShape {
  node: string
  parent: string | null
  name: string
  transform: Six
  opacity: number
  width: number
  height: number
  clips: boolean
  paths: ScenePath[]
  /** What no path can say is a picture: so wide in the layer's units, and where it lies. */
  raster?: { width: number; transform: Six }
}

/** A layer at a time. */
export interface MotionSample {
  /** Where it lies in its parent. */
  t: Six
  /** Opacity. */
  o: number
  w: number
  h: number
  /** The colours of solid paints, by their places. */
  fills: (Rgba | null)[]
  strokes: (Rgba | null)[]
  /** The stroke's weight. */
  sw: number
  trim: readonly [start: number, end: number] | null
}

export interface MotionSamples {
  times: readonly number[]
  /** Those that differ from how they rest at some time. */
  layers: { node: string; samples: MotionSample[] }[]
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
