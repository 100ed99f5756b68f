import { IDENTITY, multiply } from '../../src/shared/geometry/matrix.ts'
import { pathText } from '../../src/shared/look/path.ts'
import {
  type MotionSample,
  type MotionSamples,
  type MotionShape,
  type ScenePath,
  type Six,
  sixOf,
} from '../../src/shared/motion/scene.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { clipsChildren, paintsChildren } from '../doc/layers.ts'
import type { EnginePixels } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Fields, Layer, Matrix } from '../layer.ts'
import { blends } from '../look/blend.ts'
import { drawnBounds } from '../look/bounds.ts'
import { setKit } from '../look/kit.ts'
import { areaOf } from '../look/outline.ts'
import { isShown } from '../look/paints.ts'
import { inkArea } from '../look/stroke.ts'
import { elementLetters } from '../look/text.ts'
import { variant } from '../look/variant.ts'
import { drawPixels, pictureLook, pictureSize } from '../out/pixels.ts'
import { elementParts } from './elements.ts'
import { addLetters, figure, type Ink, inkOf, rgba, untrimmed } from './ink.ts'
import { type LayerPlan, planOf } from './plan.ts'
import { turnsOf } from './turns.ts'
import { twinFor } from './twin.ts'

/** A design's layers as paths, and as pictures where no path says what they show. */

function restingTwin(live: EngineInstance, root: string, run: number | undefined) {
  const twin = twinFor(live, root, run ?? null)
  twin?.pose.set({ on: false })
  twin?.it.settle()
  setKit(live.kit)
  return twin
}

/** Whether only a picture shows what the layer and all in it make together. */
const isPicture = (layer: Layer): boolean =>
  blends(layer.get('blendMode')) ||
  layer.get('type') === 'TRANSFORM' ||
  layer.get('effects').some(({ visible }) => visible !== false) ||
  layer.children.some((child) => child.get('visible') && blends(child.get('blendMode')))

/** What of a layer is drawn as a picture, and its box: all of it, or its own ink without what lies in it. */
function rasterOf(layer: Layer): { part: Layer; box: Box } | null {
  if (isPicture(layer)) {
    // where it lies and how much of it shows is told beside it
    const part = variant(layer, { opacity: 1, blendMode: 'PASS_THROUGH', mask: false })
    return { part, box: drawnBounds(layer) }
  }
  if (inkOf(layer).whole) return null
  const part = variant(layer, { opacity: 1, effects: [], mask: false }, [])
  return { part, box: hooks.drawnBox(layer) }
}

const placeOf = ({ x, y, width }: Box): MotionShape['raster'] => ({ width, transform: [1, 0, 0, 1, x, y] })

/** What cuts off the layers in it, as SVG writes it. */
const clipOf = (layer: Layer): string | null =>
  layer.children.length && paintsChildren(layer) && clipsChildren(layer) ? pathText(areaOf(layer)) : null

const STILL = {
  opacity: 1,
  paths: [] as ScenePath[],
  turns: [],
  curves: [],
  anchor: [0, 0],
} satisfies Partial<MotionShape>
const elementName = (layer: Layer, i: number) => `${layer.id}/${i}`

/** From a text's space into that of a box that cuts a part of it off. */
const intoBox = ({ x, y }: Box, matrix: Matrix) => multiply({ ...IDENTITY, m02: -x, m12: -y }, matrix)

/** Each letter, word or line that moves by itself, within its own box where it ends at that. */
function elementShapes(layer: Layer, plan: LayerPlan): MotionShape[] | null {
  const all = elementParts(layer, plan)
  const elements = all?.map(({ element }) => element) ?? []
  const text = layer.get('textData')?.characters ?? ''
  return (
    all?.flatMap(({ element, parts }, i): MotionShape[] => {
      const ink: Ink = { paths: [], whole: true }
      addLetters(ink, layer, elementLetters(layer, element, elements))
      const { from, to, box } = element
      const { x, y, width, height } = box
      const letters: MotionShape = {
        ...STILL,
        node: elementName(layer, i),
        parent: layer.id,
        name: text.slice(from, to),
        transform: sixOf(IDENTITY),
        width,
        height,
        paths: ink.paths,
        anchor: [x + width / 2, y + height / 2],
        ...turnsOf(parts),
      }
      if (!parts.some(({ behaviour }) => behaviour.clipContent)) return [letters]
      const node = `${letters.node}/box`
      const clip = `M0 0L${width} 0L${width} ${height}L0 ${height}Z`
      const frame = { ...letters, ...STILL, node, clip, transform: [1, 0, 0, 1, x, y] as const }
      return [frame, { ...letters, parent: node, transform: sixOf(intoBox(box, IDENTITY)) }]
    }) ?? null
  )
}

function shapeOf(layer: Layer, parent: string | null, plan: LayerPlan | null): MotionShape {
  const { size, transform } = layer.laid
  const mask = layer.get('mask') && parent !== null ? (layer.get('maskType') ?? 'ALPHA') : undefined
  const shape: MotionShape = {
    node: layer.id,
    parent,
    name: layer.get('name'),
    transform: parent === null ? sixOf(IDENTITY) : sixOf(transform),
    opacity: Math.min(1, layer.get('opacity')),
    width: size.x,
    height: size.y,
    ...(mask && { mask }),
    paths: [],
    anchor: plan ? [plan.anchor.x * size.x, plan.anchor.y * size.y] : [0, 0],
    ...turnsOf(plan ? [{ motion: plan, delayUs: 0 }] : []),
  }
  if (mask === 'OUTLINE') {
    const paint = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 } } as const
    return { ...shape, opacity: 1, paths: [{ ...figure(inkArea(layer)), paint, source: null, index: 0 }] }
  }
  const raster = rasterOf(layer)
  if (raster) return { ...shape, raster: placeOf(raster.box) }
  const clip = clipOf(layer)
  return { ...shape, ...(clip && { clip }), paths: inkOf(layer).paths }
}

export function motionShapes(live: EngineInstance, root: string, run?: number): MotionShape[] | null {
  const twin = restingTwin(live, root, run)
  if (!twin) return null
  const shapes: MotionShape[] = []
  const visit = (layer: Layer, parent: string | null) => {
    if (!layer.get('visible') || layer.get('type') === 'SLICE') return
    const plan = parent === null ? null : planOf(layer.node)
    const shape = shapeOf(layer, parent, plan)
    const parts = plan && !shape.raster && !shape.mask ? elementShapes(layer, plan) : null
    if (parts) return void shapes.push({ ...shape, paths: [] }, ...parts)
    shapes.push(shape)
    if (shape.mask === 'OUTLINE' || isPicture(layer)) return
    for (const child of layer.children) visit(child, layer.id)
  }
  visit(twin.design, null)
  return shapes
}

/** The picture that a shape lacks. */
export function motionRaster(
  live: EngineInstance,
  root: string,
  node: string,
  scale: number,
  run?: number,
): EnginePixels | null {
  const twin = restingTwin(live, root, run)
  const layer = twin?.it.doc.layer(node)
  const raster = layer && rasterOf(layer)
  const size = raster && pictureSize(raster.box, scale)
  if (!twin || !raster || !size) return null
  return drawPixels(raster.box, size.width, size.height, null, false, (canvas) =>
    hooks.paint(canvas, raster.part, pictureLook(twin.it, scale)),
  )
}

const colorsOf = (paints: readonly Paint[]) =>
  paints.map((paint) =>
    (paint.type ?? 'SOLID') === 'SOLID' ? rgba(paint.color, isShown(paint) ? (paint.opacity ?? 1) : 0) : null,
  )

function trimOf(layer: Layer): MotionSample['trim'] {
  const value = untrimmed(layer) && layer.get('pathTrim')?.value
  if (!value) return null
  const [start, end] = [value.x, value.y].map((share) => Math.min(1, Math.max(0, share))) as [number, number]
  if (start <= end) return [start, end]
  // an open line has no way on through its start
  return inkOf(layer).paths.some(({ data, stroke }) => stroke && data.endsWith('Z'))
    ? [start, end + 1]
    : [end, start]
}

function sampleOf(layer: Layer, isRoot: boolean): MotionSample {
  const { size, transform } = layer.laid
  return {
    t: isRoot ? sixOf(IDENTITY) : sixOf(transform),
    o: layer.get('visible') ? Math.min(1, layer.get('opacity')) : 0,
    w: size.x,
    h: size.y,
    fills: colorsOf(layer.get('fillPaints')),
    strokes: colorsOf(layer.get('strokePaints')),
    sw: layer.get('strokePaints').length ? (layer.get('strokeWeight') ?? 1) : 0,
    trim: trimOf(layer),
  }
}

/** Fields that move no path. */
const PAINTED = new Set<keyof Fields>(['opacity', 'fillPaints', 'strokePaints', 'effects', 'pathTrim'])

const same = (a: Six, b: Six) => a.every((value, i) => value === b[i])
const differs = (a: MotionSample, b: MotionSample) =>
  a !== b && (!same(a.t, b.t) || JSON.stringify(a) !== JSON.stringify(b))

const dataOf = (layer: Layer) => inkOf(layer).paths.map(({ data }) => data)

/** One layer through the times. */
class Followed {
  readonly samples: MotionSample[] = []
  readonly parts = new Map<number, MotionSample[]>()
  readonly rest: MotionSample
  /** It is a picture, or a part of one: only the whole picture moves. */
  readonly #isStill: boolean
  readonly #paths: string
  readonly #clip: string | null
  #last: MotionSample
  #rev: number
  /** Something of it moves that the shapes leave out. */
  isLost = false

  constructor(
    readonly layer: Layer,
    readonly isRoot: boolean,
    readonly inPicture: boolean,
  ) {
    this.rest = this.#last = sampleOf(layer, isRoot)
    this.#isStill = inPicture || isPicture(layer) || !inkOf(layer).whole
    this.#paths = dataOf(layer).join()
    this.#clip = clipOf(layer)
    this.#rev = layer.rev
  }

  take() {
    const { layer, rest, isRoot } = this
    // most layers rest most of the time
    if (layer.rev !== this.#rev) {
      this.#rev = layer.rev
      this.#last = { ...sampleOf(layer, isRoot), ...(this.#isOtherShape() && this.#otherPaths()) }
      const placed = { ...this.#last, ...(!this.inPicture && { t: rest.t, o: rest.o }) }
      this.isLost ||= (this.#isStill && differs(rest, placed)) || 'effects' in (layer.posed?.fields ?? {})
    }
    this.samples.push(this.#last)
    for (const [i, { matrix, opacity, colors, clips, box }] of (layer.posed?.elements ?? []).entries()) {
      const samples = this.parts.get(i) ?? []
      this.parts.set(i, samples)
      const fills = rest.fills.map((own, at) => (colors?.[at] ? { ...colors[at], a: own?.a ?? 1 } : own))
      const t = sixOf(clips ? intoBox(box, matrix) : matrix)
      samples.push({ ...rest, t, o: opacity, fills })
    }
  }

  #otherPaths(): Pick<MotionSample, 'paths' | 'clip'> {
    const [paths, clip] = [dataOf(this.layer), clipOf(this.layer)]
    return {
      ...(paths.join() !== this.#paths && { paths }),
      ...(clip && clip !== this.#clip && { clip }),
    }
  }

  #isOtherShape(): boolean {
    const { size } = this.layer.laid
    const fields = Object.keys(this.layer.posed?.fields ?? {}) as (keyof Fields)[]
    return size.x !== this.rest.w || size.y !== this.rest.h || fields.some((field) => !PAINTED.has(field))
  }
}

/** Only layers that differ from how they rest at some of the times. */
export function motionSamples(
  live: EngineInstance,
  root: string,
  times: readonly number[],
  run?: number,
): MotionSamples | null {
  const twin = restingTwin(live, root, run)
  if (!twin) return null
  const { it, design, pose } = twin
  const all: Followed[] = []
  const visit = (layer: Layer, inPicture: boolean) => {
    if (!layer.get('visible')) return
    all.push(new Followed(layer, layer === design, inPicture))
    for (const child of layer.children) visit(child, inPicture || isPicture(layer))
  }
  visit(design, false)
  for (const timeUs of times) {
    pose.set({ on: true, root, timeUs, autoKeyframe: false })
    it.settle()
    for (const one of all) one.take()
  }
  const layers = all.flatMap(({ layer, rest, samples, parts }) => [
    ...(samples.some((sample) => differs(rest, sample)) ? [{ node: layer.id, rest, samples }] : []),
    ...[...parts].map(([i, own]) => ({ node: elementName(layer, i), rest, samples: own })),
  ])
  const lost = all.flatMap(({ isLost, layer }) => (isLost ? layer.get('name') : []))
  return { times, layers, lost }
}
