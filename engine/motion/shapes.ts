import { isText } from '../../src/shared/document/kinds.ts'
import { apply, IDENTITY, invert } from '../../src/shared/geometry/matrix.ts'
import { gradientMap, gradientStops } from '../../src/shared/look/gradient.ts'
import { type PathData, pathText } from '../../src/shared/look/path.ts'
import {
  type MotionSample,
  type MotionSamples,
  type MotionShape,
  type Rgba,
  type ScenePaint,
  type ScenePath,
  type Six,
  sixOf,
} from '../../src/shared/motion/scene.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { clipsChildren, paintsChildren, paintsItself } from '../doc/layers.ts'
import type { EnginePixels } from '../engine.ts'
import { dashLengths } from '../geom/measure.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { blends } from '../look/blend.ts'
import { drawnBounds } from '../look/bounds.ts'
import { colorLetters } from '../look/color-letters.ts'
import { setKit } from '../look/kit.ts'
import { outline } from '../look/outline.ts'
import { isShown } from '../look/paints.ts'
import { strokePieces } from '../look/stroke.ts'
import { lettersOf } from '../look/text.ts'
import { variant } from '../look/variant.ts'
import { drawPixels, pictureLook, pictureSize } from '../out/pixels.ts'
import { twinFor } from './twin.ts'

/** A design's layers as paths, and as pictures where no path says what they show. */

const rgba = (color: Paint['color'], opacity = 1): Rgba => ({
  r: color?.r ?? 0,
  g: color?.g ?? 0,
  b: color?.b ?? 0,
  a: (color?.a ?? 1) * opacity,
})

/** Null for paints that only pixels show. */
function scenePaint(paint: Paint, { laid }: Layer): ScenePaint | null {
  const { type = 'SOLID', opacity = 1, color } = paint
  if (blends(paint.blendMode)) return null
  if (type === 'SOLID') return { type, color: rgba(color, opacity) }
  if (type !== 'GRADIENT_LINEAR' && type !== 'GRADIENT_RADIAL') return null
  const map = gradientMap(paint.transform, laid.size.x, laid.size.y)
  const stops = gradientStops(paint).map((stop) => ({
    position: stop.position,
    color: rgba(stop.color, opacity),
  }))
  if (!map || stops.length < 2) return stops[0] ? { type: 'SOLID', color: stops.at(-1)!.color } : null
  const back = invert(map)
  if (type === 'GRADIENT_RADIAL') {
    const [from, to, side] = [apply(back, 0.5, 0.5), apply(back, 1, 0.5), apply(back, 0.5, 1)]
    const [x, y] = [to.x - from.x, to.y - from.y]
    const [u, v] = [side.x - from.x, side.y - from.y]
    // only a circle is said by two points
    const isRound = Math.abs(Math.hypot(x, y) - Math.hypot(u, v)) < 0.5 && Math.abs(x * u + y * v) < 0.5
    return isRound ? { type, stops, from, to } : null
  }
  // colours go across the lines of equal colour, which a skewed box slants
  const from = apply(back, 0, 0)
  const steep = map.m00 ** 2 + map.m01 ** 2
  return { type, stops, from, to: { x: from.x + map.m00 / steep, y: from.y + map.m01 / steep } }
}

type Figure = Pick<ScenePath, 'data' | 'evenOdd' | 'source'> & Partial<Pick<ScenePath, 'stroke'>>
const filled = (path: PathData, source: ScenePath['source'] = 'fills'): Figure => ({
  data: pathText(path),
  evenOdd: path.evenOdd === true,
  source,
})

/** Answers whether all of the layer's own ink is among them. */
function addPaths(layer: Layer, paths: ScenePath[]): boolean {
  let whole = true
  const add = (figure: Figure, paints: readonly Paint[]) => {
    for (const [index, paint] of paints.entries()) {
      if (!isShown(paint)) continue
      const shown = scenePaint(paint, layer)
      if (shown) paths.push({ ...figure, paint: shown, index })
      else whole = false
    }
  }
  if (!paintsItself(layer)) return true
  const fills = layer.get('fillPaints')
  if (isText(layer.get('type'))) {
    if (colorLetters(layer).length) return false
    for (const { path, paints } of lettersOf(layer)) add(filled(path), paints)
  } else {
    const shape = outline(layer)
    if (shape.regions) for (const one of shape.regions) add(filled(one.path), one.style?.fillPaints ?? fills)
    else if (shape.filled) add(filled(shape.fill), fills)
  }
  const strokes = layer.get('strokePaints')
  if (!strokes.some(isShown)) return whole
  for (const { path, line } of strokePieces(layer)) {
    const { width = 1, cap, join = 'MITER', miterLimit = 4, dash } = line ?? {}
    const stroke: ScenePath['stroke'] = line && {
      weight: width,
      cap: cap === 'ROUND' || cap === 'SQUARE' ? cap : 'NONE',
      join: join === 'ROUND' || join === 'BEVEL' ? join : 'MITER',
      miterLimit,
      dashes: dashLengths(dash) ?? [],
    }
    add({ ...filled(path, 'strokes'), ...(stroke && { stroke }) }, strokes)
  }
  return whole
}

/** Whether only a picture shows what the layer and all in it make together. */
const isPicture = (layer: Layer): boolean =>
  blends(layer.get('blendMode')) ||
  layer.get('type') === 'TRANSFORM' ||
  layer.get('effects').some(({ visible }) => visible !== false) ||
  layer.children.some(
    (child) => child.get('visible') && (child.get('mask') || blends(child.get('blendMode'))),
  )

const pictureOf = ({ x, y, width }: Box): MotionShape['raster'] => ({ width, transform: [1, 0, 0, 1, x, y] })

/** What of a layer is drawn as a picture, and its box: all of it, or its own ink without what lies in it. */
function rasterOf(layer: Layer): { part: Layer; box: Box } | null {
  if (isPicture(layer)) {
    // where it lies and how much of it shows is told beside it
    const part = variant(layer, { opacity: 1, blendMode: 'PASS_THROUGH' })
    return { part, box: drawnBounds(layer) }
  }
  if (addPaths(layer, [])) return null
  const part = variant(layer, { opacity: 1, effects: [] }, [])
  return { part, box: hooks.drawnBox(layer) }
}

export function motionShapes(live: EngineInstance, root: string): MotionShape[] | null {
  const twin = twinFor(live, root)
  if (!twin) return null
  const { it, design, pose } = twin
  pose.set({ on: false })
  it.settle()
  setKit(live.kit)
  const shapes: MotionShape[] = []
  const visit = (layer: Layer, parent: string | null) => {
    if (!layer.get('visible') || layer.get('type') === 'SLICE') return
    const whole = isPicture(layer)
    const raster = rasterOf(layer)
    const paths: ScenePath[] = []
    if (!raster) addPaths(layer, paths)
    const { size, transform } = layer.laid
    shapes.push({
      node: layer.id,
      parent,
      name: layer.get('name'),
      transform: parent === null ? sixOf(IDENTITY) : sixOf(transform),
      opacity: Math.min(1, layer.get('opacity')),
      width: size.x,
      height: size.y,
      clips: !whole && paintsChildren(layer) && clipsChildren(layer),
      paths,
      ...(raster && { raster: pictureOf(raster.box) }),
    })
    if (!whole) for (const child of layer.children) visit(child, layer.id)
  }
  visit(design, null)
  return shapes
}

/** The picture that a shape lacks. */
export function motionRaster(
  live: EngineInstance,
  root: string,
  node: string,
  scale: number,
): EnginePixels | null {
  const twin = twinFor(live, root)
  const layer = twin?.it.doc.layer(node)
  if (!twin || !layer) return null
  const { it, pose } = twin
  pose.set({ on: false })
  it.settle()
  setKit(live.kit)
  const raster = rasterOf(layer)
  const size = raster && pictureSize(raster.box, scale)
  if (!raster || !size) return null
  return drawPixels(raster.box, size.width, size.height, null, false, (canvas) =>
    hooks.paint(canvas, raster.part, pictureLook(it, scale)),
  )
}

const colorsOf = (paints: readonly Paint[]) =>
  paints.map((paint) =>
    (paint.type ?? 'SOLID') === 'SOLID' ? rgba(paint.color, isShown(paint) ? (paint.opacity ?? 1) : 0) : null,
  )

function sampleOf(layer: Layer, isRoot: boolean): MotionSample {
  const { size, transform } = layer.laid
  const trim = layer.get('pathTrim')?.value
  return {
    t: isRoot ? sixOf(IDENTITY) : sixOf(transform),
    o: layer.get('visible') ? Math.min(1, layer.get('opacity')) : 0,
    w: size.x,
    h: size.y,
    fills: colorsOf(layer.get('fillPaints')),
    strokes: colorsOf(layer.get('strokePaints')),
    sw: layer.get('strokePaints').length ? (layer.get('strokeWeight') ?? 1) : 0,
    trim: trim ? [trim.x, trim.y] : null,
  }
}

const same = (a: Six, b: Six) => a.every((value, i) => value === b[i])
const differs = (a: MotionSample, b: MotionSample) =>
  a !== b && (!same(a.t, b.t) || JSON.stringify(a) !== JSON.stringify(b))

/** Only layers that differ from how they rest at some of the times. */
export function motionSamples(
  live: EngineInstance,
  root: string,
  times: readonly number[],
): MotionSamples | null {
  const twin = twinFor(live, root)
  if (!twin) return null
  const { it, design, pose } = twin
  pose.set({ on: false })
  it.settle()
  const all: {
    layer: Layer
    rest: MotionSample
    rev: number
    last: MotionSample
    samples: MotionSample[]
  }[] = []
  const visit = (layer: Layer) => {
    const rest = sampleOf(layer, layer === design)
    all.push({ layer, rest, rev: layer.rev, last: rest, samples: [] })
    for (const child of layer.children) visit(child)
  }
  visit(design)
  for (const timeUs of times) {
    pose.set({ on: true, root, timeUs, autoKeyframe: false })
    it.settle()
    for (const one of all) {
      const { layer } = one
      // most layers rest most of the time
      if (layer.rev !== one.rev) {
        one.rev = layer.rev
        one.last = sampleOf(layer, layer === design)
      }
      one.samples.push(one.last)
    }
  }
  const layers = all
    .filter(({ rest, samples }) => samples.some((sample) => differs(rest, sample)))
    .map(({ layer, samples }) => ({ node: layer.id, samples }))
  return { times, layers }
}
