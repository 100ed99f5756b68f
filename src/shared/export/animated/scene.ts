import type {
  Curve,
  GradientPosition,
  MotionShape,
  Rgba,
  SceneLayerSample,
  ScenePath,
  SceneSamples,
  SvgMatrix,
} from '../../motion/vector-scene.ts'
import { reduceToKeyframes, type ValueKeyframe } from './keyframe-reduction.ts'
import { type FramePlan, timelineUs } from './settings.ts'

/**
 * An animated design as a tree of shapes whose values were sampled over time. Vector formats such as SVG and Lottie are
 * written from it.
 */

export interface SceneLayer {
  shape: MotionShape
  /** The layer's values at each of the scene's times. A layer that isn't animated has only one sample. */
  samples: readonly SceneLayerSample[]
  children: SceneLayer[]
}
export interface Scene {
  plan: FramePlan
  root: SceneLayer
  times: readonly number[]
}

/**
 * If a timeline has more keyframes than this, the scene isn't sampled at their exact times. The additional samples
 * would cost more than they save.
 */
const MAX_SAMPLED_KEYFRAMES = 2000

/**
 * Returns the times at which to sample a scene, in microseconds since the start of the exported animation. They include
 * every frame and every keyframe.
 */
export function sceneSampleTimes(plan: FramePlan, shapes: readonly MotionShape[]): number[] {
  const { frames, fps, rangeUs, durationUs, playback } = plan
  const times = new Set([rangeUs])
  for (let k = 0; k < frames; k++) times.add(Math.round((k * 1_000_000) / fps))
  const turns = new Set(shapes.flatMap((shape) => shape.turns))
  if (turns.size <= MAX_SAMPLED_KEYFRAMES)
    for (const time of turns) {
      if (time > durationUs) continue
      times.add(time)
      if (playback === 'PING_PONG') times.add(2 * durationUs - time)
    }
  return [...times].filter((time) => time <= rangeUs).sort((a, b) => a - b)
}

/** Returns a path's SVG data at each of the scene's times. */
export const pathDataOverTime = ({ samples }: SceneLayer, path: ScenePath, index: number): string[] =>
  samples.map(({ paths }) => paths?.[index] ?? path.data)

/**
 * Returns the path that clips a layer's children at each time. Null if nothing needs to be clipped, for example because
 * the exported image ends at the same edge.
 */
export function clipPathOverTime({ shape, samples }: SceneLayer): string[] | null {
  const { clip } = shape
  if (!clip || (shape.parent === null && !/[QC]/.test(clip))) return null
  return samples.map((sample) => sample.clip ?? clip)
}

const sampleAtRest = (shape: MotionShape): SceneLayerSample => ({
  t: shape.transform,
  o: shape.opacity,
  w: shape.width,
  h: shape.height,
  fills: [],
  strokes: [],
  sw: 0,
  trim: null,
})

/** Joins the samples of several consecutive time ranges of the same design. */
export function joinSamples(parts: readonly SceneSamples[]): SceneSamples {
  const moving = new Map(parts.flatMap(({ layers }) => layers.map((layer) => [layer.node, layer] as const)))
  const found = parts.map(({ layers }) => new Map(layers.map((layer) => [layer.node, layer.samples])))
  return {
    times: parts.flatMap(({ times }) => times),
    layers: [...moving.values()].map(({ node, name, rest }) => ({
      node,
      name,
      rest,
      samples: parts.flatMap(({ times }, i) => found[i]!.get(node) ?? times.map(() => rest)),
    })),
  }
}

/** Builds the tree of layers from their shapes and samples. Returns null if there is no outermost layer. */
export function buildScene(
  plan: FramePlan,
  times: readonly number[],
  shapes: readonly MotionShape[],
  motionSamples: SceneSamples,
): Scene | null {
  const samples = new Map(motionSamples.layers.map((layer) => [layer.node, layer.samples]))
  const layers = new Map<string, SceneLayer>()
  let root: SceneLayer | null = null
  // parents come before their children, so a layer's parent is already in `layers`
  for (const shape of shapes) {
    const moves = samples.get(shape.node)
    const layer: SceneLayer = moves
      ? { shape, samples: moves, children: [] }
      : { shape: withoutHiddenPaths(shape), samples: [sampleAtRest(shape)], children: [] }
    layers.set(shape.node, layer)
    if (shape.parent === null) root = layer
    else layers.get(shape.parent)?.children.push(layer)
  }
  return root && { plan, root, times }
}

function withoutHiddenPaths(shape: MotionShape): MotionShape {
  const paths = shape.paths.filter(({ isHidden }) => !isHidden)
  return paths.length < shape.paths.length ? { ...shape, paths } : shape
}

/** Converts times of the exported animation to times of the timeline. */
export const toTimelineTimes = (plan: FramePlan, times: readonly number[]): number[] =>
  times.map((time) => timelineUs(plan, time))

/** How far the exported keyframes may deviate from the sampled values, in the unit of each value. */
export const TOLERANCES = { place: 0.05, turn: 0.05, scale: 0.0005, share: 0.002, path: 0.05 }

/** Computes keyframes from a layer's samples. */
export class SceneKeyframes {
  readonly #turns: Map<readonly number[], number[]> = new Map()

  constructor(readonly scene: Scene) {}

  /** Returns the keyframes of one value, or null if the value doesn't change. */
  forValue(
    layer: SceneLayer,
    read: (sample: SceneLayerSample) => readonly number[],
    miss: number,
  ): ValueKeyframe[] | null {
    return this.series(layer, layer.samples.map(read), miss)
  }

  /**
   * Returns the keyframes for a list of values, one for each of the scene's times. Returns null if the values don't
   * change.
   */
  series(
    { shape }: SceneLayer,
    values: readonly (readonly number[])[],
    miss: number,
  ): ValueKeyframe[] | null {
    if (values.length < 2) return null
    const { times, plan } = this.scene
    return reduceToKeyframes(
      times,
      values,
      miss,
      this.#turnsOf(shape),
      withReversedCurves(shape.curves, plan),
    )
  }

  /**
   * Returns the keyframes of a path, whose data is given for each time. A path can't change gradually into one with
   * another number or kind of segments, so it jumps.
   */
  paths(layer: SceneLayer, pathDataByTime: readonly string[]): ValueKeyframe[] | null {
    if (pathDataByTime.length < 2) return null
    if (new Set(pathDataByTime.map((text) => text.replace(/[^A-Z]/g, ''))).size > 1)
      return this.forDiscreteValues(pathDataByTime)
    const values = pathDataByTime.map((text) => (text.match(/-?[\d.]+(e-?\d+)?/g) ?? []).map(Number))
    return this.series(layer, values, TOLERANCES.path)
  }

  /** Returns the keyframes of a value that can't change gradually, for example a text. */
  forDiscreteValues(all: readonly string[]): ValueKeyframe[] | null {
    if (all.every((one) => one === all[0])) return null
    const last = all.length - 1
    return all.flatMap((one, at) =>
      one === all[at - 1] && at < last
        ? []
        : { timeUs: this.scene.times[at]!, at, value: [], way: 'HOLD' as const },
    )
  }

  #turnsOf({ turns }: MotionShape): number[] {
    let found = this.#turns.get(turns)
    if (!found) {
      const own = new Set(turns)
      const { times, plan } = this.scene
      found = times.flatMap((time, i) =>
        own.has(timelineUs(plan, time)) || time === plan.durationUs ? i : [],
      )
      this.#turns.set(turns, found)
    }
    return found
  }
}

/** Adds the reversed easings if the timeline also plays backwards. */
function withReversedCurves(curves: readonly Curve[], { playback }: FramePlan): readonly Curve[] {
  if (playback !== 'PING_PONG') return curves
  const back = curves.map(([x1, y1, x2, y2]): Curve => [1 - x2, 1 - y2, 1 - x1, 1 - y1])
  return [...curves, ...back]
}

export interface TransformParts {
  /** The position of the layer's anchor point in its parent. */
  place: readonly number[]
  /** The rotation in degrees, clockwise. */
  turn: number
  scale: readonly number[]
  /**
   * The horizontal skew, applied before the rotation: by how much a point moves to the right for each unit that it is
   * further down.
   */
  slant: number
}

/** Splits each transform into its parts. A rotation may exceed 360° instead of jumping back to 0°. */
export function splitTransforms({
  samples,
  shape,
}: {
  samples: readonly Pick<SceneLayerSample, 't'>[]
  shape: Pick<MotionShape, 'anchor'>
}): TransformParts[] {
  const [ax, ay] = shape.anchor
  let last = 0
  return samples.map(({ t: [a, b, c, d, e, f] }) => {
    const sx = Math.hypot(a, b)
    const area = a * d - b * c
    // The rotation is the direction of the layer's x axis. If the layer is scaled to 0 on this axis, the y axis is used
    // instead. If it is scaled to 0 on both, the previous rotation is kept.
    let turn =
      sx > 1e-9
        ? (Math.atan2(b, a) * 180) / Math.PI
        : Math.hypot(c, d) > 1e-9
          ? (Math.atan2(-c, d) * 180) / Math.PI
          : last
    turn += 360 * Math.round((last - turn) / 360)
    last = turn
    const sy = sx > 1e-9 ? area / sx : Math.hypot(c, d)
    const slant = Math.abs(sy) > 1e-9 && sx > 1e-9 ? (a * c + b * d) / (sx * sy) : 0
    return {
      place: [a * ax + c * ay + e, b * ax + d * ay + f],
      turn,
      scale: [sx, sy],
      slant: Math.abs(slant) < 1e-6 ? 0 : slant,
    }
  })
}

/** Returns a path's colour at one time. */
export function colorAt(path: ScenePath, sample: SceneLayerSample): Rgba {
  const found = path.source && sample[path.source][path.index]
  if (found) return found
  return path.paint.type === 'SOLID' ? path.paint.color : path.paint.stops[0]!.color
}

/**
 * Returns the opacity of a path's paint at one time. It is 0 for a line of length zero, which would otherwise be
 * visible as a dot if it has round ends.
 */
export function alphaAt(path: ScenePath, sample: SceneLayerSample): number {
  if (path.stroke && sample.trim && sample.trim[0] === sample.trim[1]) return 0
  return path.paint.type === 'SOLID' ? colorAt(path, sample).a : 1
}

/** Returns the position of a path's gradient at each time, or null if the gradient doesn't move. */
export function gradientPositions(
  { shape, samples }: SceneLayer,
  pathIndex: number,
): GradientPosition[] | null {
  const { paint } = shape.paths[pathIndex]!
  if (paint.type === 'SOLID' || !samples.some(({ gradients }) => gradients?.[pathIndex])) return null
  return samples.map(({ gradients }) => gradients?.[pathIndex] ?? paint)
}

/** Returns the weight of a stroke at one time. */
export const weightAt = (path: ScenePath, sample: SceneLayerSample): number =>
  sample.sw || path.stroke!.weight

export const isIdentity = (m: SvgMatrix): boolean =>
  m.every((value, i) => Math.abs(value - (i === 0 || i === 3 ? 1 : 0)) < 1e-6)
