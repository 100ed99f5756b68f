/*
 * Records how animated layers look at a series of times, so that an export can replay them.
 * `sampleMotion` first creates a sampler for each visible layer while the export engine shows no
 * motion, which fixes the resting state that later samples are compared with. It then poses the
 * whole design at one time after another and lets every sampler take one sample per time. Paths,
 * gradients, clips and effects are added to a sample only where they differ from the resting
 * state. Separately moving text elements get their own series of samples.
 */
import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import {
  EMPTY_PATH_TEXT,
  type SceneLayerSample,
  type SceneSamples,
  type SvgMatrix,
  toSvgMatrix,
} from '../../src/shared/motion/vector-scene.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { EngineInstance } from '../instance.ts'
import type { Fields, Layer } from '../layer.ts'
import { gradientBoxOf, isVisiblePaint } from '../look/paints.ts'
import { strokeWeightsOfSides } from '../look/stroke.ts'
import {
  gradientPositionIn,
  INVISIBLE_STROKE_WIDTH,
  type PaintedPaths,
  paintedPartsOf,
  paintedPathsOf,
  toSceneColor,
  withoutPathTrimIfLine,
} from './painted-paths.ts'
import {
  childrenClipOf,
  elementNodeId,
  getExportEngineWithoutMotion,
  toBoxCoordinates,
  visibleEffectsOf,
} from './shapes.ts'

/** Samples the animated layers of a design at given times, for exports. */

const solidColorsOf = (paints: readonly Paint[], layer: Layer) =>
  paints.map((paint) =>
    (paint.type ?? 'SOLID') === 'SOLID'
      ? toSceneColor(paint.color, layer, isVisiblePaint(paint) ? (paint.opacity ?? 1) : 0)
      : null,
  )

/**
 * Returns the visible share of the stroke as [start, end], or null without a trim. With a start of
 * 0.8 and an end of 0.2, a closed line gives [0.8, 1.2] and an open one [0.2, 0.8]. The end can
 * therefore be greater than 1.
 */
function trimOf(layer: Layer): SceneLayerSample['trim'] {
  const value = withoutPathTrimIfLine(layer) && layer.get('pathTrim')?.value
  if (!value) return null
  const [start, end] = [value.x, value.y].map((share) => Math.min(1, Math.max(0, share))) as [number, number]
  if (start <= end) return [start, end]
  // The trim starts after its end. On a closed line, it continues across the line's start. An open line has no such
  // connection, so start and end are swapped.
  return paintedPathsOf(layer).paths.some(({ data, stroke }) => stroke && data.endsWith('Z'))
    ? [start, end + 1]
    : [end, start]
}

/**
 * Hidden layers keep their place in the series with an opacity of 0. Paints that aren't solid
 * become null instead of being left out, so the indices of `fills` and `strokes` still match the
 * layer's paints.
 */
function sampleOf(layer: Layer, isRoot: boolean): SceneLayerSample {
  const { size, transform } = layer.laid
  return {
    t: isRoot ? toSvgMatrix(IDENTITY_MATRIX) : toSvgMatrix(transform),
    o: layer.get('visible') ? Math.min(1, layer.get('opacity')) : 0,
    w: size.x,
    h: size.y,
    fills: solidColorsOf(layer.get('fillPaints'), layer),
    strokes: solidColorsOf(layer.get('strokePaints'), layer),
    // The stroke's width, which animations may change. 0 if the sides have different widths, because these widths
    // aren't animated.
    sw:
      layer.get('strokePaints').length && !strokeWeightsOfSides(layer)
        ? Math.max(INVISIBLE_STROKE_WIDTH, layer.get('strokeWeight'))
        : 0,
    trim: trimOf(layer),
  }
}

/**
 * Fields that can be animated without changing a layer's paths. `pathTrim` changes them only if the export format can't
 * trim the stroke itself.
 */
const PAINT_FIELDS = new Set<keyof Fields>(['opacity', 'fillPaints', 'strokePaints', 'effects', 'pathTrim'])

const isSameMatrix = (a: SvgMatrix, b: SvgMatrix) => a.every((value, i) => value === b[i])
/**
 * Identity and the matrix are compared first, because they are cheaper than converting both
 * samples to text. A sample with extra fields such as `paths` always differs, since resting
 * samples don't have them.
 */
const isDifferentSample = (a: SceneLayerSample, b: SceneLayerSample) =>
  a !== b && (!isSameMatrix(a.t, b.t) || JSON.stringify(a) !== JSON.stringify(b))

/** Collects the samples of one layer, in the order of their times. */
class LayerSampler {
  /**
   * One entry for each call of `takeSample`, so the indices match the sampled times. Entries may
   * be the same object, so they must not be modified.
   */
  readonly samples: SceneLayerSample[] = []
  /**
   * The samples of separately moving text elements, by their index in the animation state's
   * `elements`. `elementNodeId` uses this index for the element's id.
   */
  readonly parts = new Map<number, SceneLayerSample[]>()
  readonly rest: SceneLayerSample
  readonly #ink: PaintedPaths
  readonly #effects: string
  readonly #clip: string | null
  readonly #painted: string
  #last: SceneLayerSample
  #rev: number

  constructor(
    readonly layer: Layer,
    readonly isRoot: boolean,
  ) {
    // The layer must be without motion here, since everything stored below serves as the resting
    // state. `rest` and `#last` start as the same object, so a layer that never changes is
    // recognized by identity alone.
    this.rest = this.#last = sampleOf(layer, isRoot)
    this.#ink = paintedPathsOf(layer)
    this.#effects = JSON.stringify(visibleEffectsOf(layer))
    this.#clip = childrenClipOf(layer)
    this.#painted = JSON.stringify(gradientBoxOf(layer))
    this.#rev = layer.rev
  }

  takeSample() {
    const { layer, rest, isRoot } = this
    // Most layers don't change from one sample to the next, so the last sample is reused.
    if (layer.rev !== this.#rev) {
      // The new sample starts from the layer's current state and not from the last sample. Paths
      // or effects that are back at their resting state thus disappear from it.
      this.#rev = layer.rev
      this.#last = {
        ...sampleOf(layer, isRoot),
        ...(this.#hasOtherShape() && this.#changedPaths()),
        ...this.#changedEffects(),
      }
    }
    this.samples.push(this.#last)
    for (const [i, { matrix, opacity, colors, clips, box }] of (
      layer.animationState?.elements ?? []
    ).entries()) {
      const samples = this.parts.get(i) ?? []
      this.parts.set(i, samples)
      // An animated color replaces only red, green and blue. The alpha comes from the resting
      // fill, so a fill with an alpha of 0.4 keeps it, and a fill without a solid color gets 1.
      const fills = rest.fills.map((own, at) =>
        colors?.[at] ? { ...toSceneColor(colors[at], layer), a: own?.a ?? 1 } : own,
      )
      // A clipped element's shape lies inside the shape of its box, so its matrix must be relative
      // to that box.
      const t = toSvgMatrix(clips ? toBoxCoordinates(box, matrix) : matrix)
      samples.push({ ...rest, t, o: opacity, fills })
    }
  }

  #changedPaths(): Pick<SceneLayerSample, 'paths' | 'gradients' | 'clip'> {
    const { layer } = this
    const { paths: resting, parts: names } = this.#ink
    const parts = paintedPartsOf(layer)
    // Paths are looked up by the names of the resting parts, so both lists have the same order and
    // length. A part that is no longer painted gets an empty path.
    const paths = names.map((name) => parts.get(name)?.shape.data ?? EMPTY_PATH_TEXT)
    const isMoved = JSON.stringify(gradientBoxOf(layer)) !== this.#painted
    // Gradients need a new position only if the box they are placed in has changed. The other
    // entries are null, which keeps the indices equal to those of the paths.
    const gradients = resting.map(({ paint, index }, i) => {
      const own = isMoved && paint.type !== 'SOLID' && parts.get(names[i]!)?.paints[index]
      return own ? gradientPositionIn(own, layer) : null
    })
    const clip = childrenClipOf(layer)
    return {
      ...(paths.some((data, i) => data !== resting[i]!.data) && { paths }),
      ...(gradients.some(Boolean) && { gradients }),
      ...(clip && clip !== this.#clip && { clip }),
    }
  }

  #changedEffects(): Pick<SceneLayerSample, 'effects'> {
    if (!('effects' in (this.layer.animationState?.fields ?? {}))) return {}
    const effects = visibleEffectsOf(this.layer)
    return JSON.stringify(effects) === this.#effects ? {} : { effects }
  }

  /**
   * Also finds layers whose size has changed although their own fields have no animated size.
   */
  get #isResized(): boolean {
    const { x, y } = this.layer.laid.size
    return x !== this.rest.w || y !== this.rest.h
  }

  /**
   * Decides whether the paths must be computed again, which `takeSample` skips for layers where
   * only paints, opacity or effects are animated.
   */
  #hasOtherShape(): boolean {
    const { layer } = this
    const fields = Object.keys(layer.animationState?.fields ?? {}) as (keyof Fields)[]
    return (
      this.#isResized ||
      fields.some((field) => !PAINT_FIELDS.has(field)) ||
      (fields.includes('pathTrim') && !withoutPathTrimIfLine(layer))
    )
  }
}

/**
 * Samples a design's layers at the given times. Returns only layers that the animation changes at one of these times.
 */
export function sampleMotion(
  editedEngine: EngineInstance,
  rootId: string,
  timesUs: readonly number[],
  exportId?: number,
): SceneSamples | null {
  const twin = getExportEngineWithoutMotion(editedEngine, rootId, exportId)
  if (!twin) return null
  const { it, design, pose } = twin
  const all: LayerSampler[] = []
  const visit = (layer: Layer) => {
    // A layer that is hidden at rest is left out with all its descendants, even if an animation
    // would show it later.
    if (!layer.get('visible')) return
    all.push(new LayerSampler(layer, layer === design))
    for (const child of layer.children) visit(child)
  }
  visit(design)
  for (const timeUs of timesUs) {
    // The derived state must be updated after the time is set and before any sampler reads its
    // layer. Otherwise the samples would show the previous time.
    pose.setView({ on: true, root: rootId, timeUs, autoKeyframe: false })
    it.updateDerivedState()
    for (const one of all) one.takeSample()
  }
  // Text elements are returned even if they never change. Their `rest` is the resting sample of
  // the whole text layer.
  const layers = all.flatMap(({ layer, rest, samples, parts }) => {
    const name = layer.get('name')
    return [
      ...(samples.some((sample) => isDifferentSample(rest, sample))
        ? [{ node: layer.id, name, rest, samples }]
        : []),
      ...[...parts].map(([i, own]) => ({ node: elementNodeId(layer, i), name, rest, samples: own })),
    ]
  })
  return { times: timesUs, layers }
}
