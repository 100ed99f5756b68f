import { isDesign, isText } from '../../src/shared/document/kinds.ts'
import { decodeNetwork, type VectorNetwork } from '../../src/shared/look/network.ts'
import {
  type Bounds,
  decodePath,
  EMPTY_PATH,
  encodePath,
  joinPaths,
  type PathData,
  Pen,
  pathBounds,
  transformPath,
} from '../../src/shared/look/path.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import { clipsChildren, paintsItself, placeWithin, shownKind } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { movedBox, rrectOf } from '../geom/box.ts'
import { chainPath, regionPaths, sharpCorners, strokeChains } from '../geom/chains.ts'
import {
  type Contour,
  contourPath,
  contoursOf,
  reversedContour,
  signedArea,
  turnsOnce,
} from '../geom/contour.ts'
import { combined, holds, isIn, roughBox, united } from '../geom/ops.ts'
import {
  arcPath,
  boxPath,
  type Corners,
  ellipsePath,
  isFullArc,
  polygonPath,
  roundedPath,
} from '../geom/shapes.ts'
import type { Layer } from '../layer.ts'
import { kit, kitLoaded } from './kit.ts'
import { Lately, sameItems } from './lately.ts'
import { contentBox, repeatPlaces } from './repeat-places.ts'
import { lineInk } from './stroke.ts'
import { textOutline } from './text.ts'

/** A layer's shape in its own space. */
export interface Outline {
  /** It has an area that fills can cover */
  readonly filled: boolean
  /** What fills cover */
  readonly fill: PathData
  /** A network's areas, when some of them have paints of their own */
  readonly regions: readonly Region[] | null
  /** What strokes follow */
  readonly line: PathData
  /** Ends of the line's contours, in their order, where vertices set their own */
  readonly ends: readonly Ends[] | null
  /** The line's sharp corners, where some vertices set their own join */
  readonly joins?: readonly { path: PathData; join: NodeChange['strokeJoin'] }[]
  /** Every contour of the line is closed, so that a stroke can lie inside or outside */
  readonly closed: boolean
  /** Radii when the shape is a plain box, which draws and measures much faster than a path */
  readonly box: Corners | null
  /** The same box for the drawing module; null when its corners are square */
  readonly round: Float32Array | null
  readonly oval: boolean
}

/** Most layers are boxes and are drawn without a path: it is made when somebody asks. */
class BoxOutline implements Outline {
  readonly regions = null
  readonly ends = null
  readonly closed = true
  readonly oval = false
  readonly filled = true
  private path: PathData | null = null

  constructor(
    private readonly w: number,
    private readonly h: number,
    readonly box: Corners,
    readonly round: Float32Array | null,
  ) {}

  get fill(): PathData {
    this.path ??= boxPath(this.w, this.h, this.box)
    return this.path
  }

  get line(): PathData {
    return this.fill
  }
}

export interface Region {
  readonly path: PathData
  /** Null: the layer's own fills */
  readonly style: NodeChange | null
}

export interface Ends {
  readonly start: string | undefined
  readonly end: string | undefined
}

interface Cached {
  rev: number
  outline: Outline
  /** What a path was made from; null for boxes, which are quicker to make than to compare */
  from: readonly unknown[] | null
}
const cache = new WeakMap<Layer, Cached>()

let made = 0

/** Paths made so far; boxes need none. */
export const outlinesMade = (): number => made

/** Kept while the shape stays: another colour or place doesn't join areas anew. */
export function outline(layer: Layer): Outline {
  const known = cache.get(layer)
  if (known && known.rev === layer.rev) return known.outline
  if (known?.from && sameItems(known.from, shapeSources(layer))) {
    known.rev = layer.rev
    return known.outline
  }
  // Joined areas need the drawing module; until it is there the layer's box stands for them, unkept.
  if (!kitLoaded() && layer.get('type') === 'BOOLEAN_OPERATION') {
    const came = storedShape(layer)
    if (came) return plain(came)
    return new BoxOutline(layer.laid.size.x, layer.laid.size.y, SQUARE, null)
  }
  const shape = makeOutline(layer, known?.outline)
  if (!shape.box) made++
  cache.set(layer, { rev: layer.rev, outline: shape, from: shape.box ? null : shapeSources(layer) })
  return shape
}

/** All that `makeOutline` reads. Values of records are never changed in place, so equal ones are the same. */
function shapeSources(layer: Layer): unknown[] {
  const type = layer.get('type')
  const { x, y } = layer.laid.size
  const common = [type, x, y, layer.get('cornerRadius')]
  switch (type) {
    case 'ELLIPSE':
      return [...common, layer.get('arcData')]
    case 'REGULAR_POLYGON':
    case 'STAR':
      return [...common, layer.get('count'), layer.get('starInnerScale')]
    case 'LINE':
    case 'VECTOR':
    case 'TEXT_PATH':
    case 'BRUSH':
      return [...common, layer.get('vectorData')]
    case 'BOOLEAN_OPERATION':
      return [...common, layer.get('booleanOperation'), ...layer.children.flatMap((c) => [c, c.rev])]
    default:
      return [...common, ...cornersOf(layer), layer.get('cornerSmoothing'), layer.get('invertedCornerMask')]
  }
}

const plain = (path: PathData, more: Partial<Outline> = {}): Outline => ({
  fill: path,
  regions: null,
  line: path,
  ends: null,
  closed: true,
  box: null,
  round: null,
  oval: false,
  ...more,
  filled: (more.fill ?? path).verbs.length > 0,
})

function makeOutline(layer: Layer, before: Outline | undefined): Outline {
  const { x: w, y: h } = layer.laid.size
  const radius = layer.get('cornerRadius')
  switch (layer.get('type')) {
    case 'ELLIPSE': {
      const arc = layer.get('arcData')
      if (!arc || (isFullArc(arc) && !arc.innerRadius)) return plain(ellipsePath(w, h), { oval: true })
      const path = roundedPath(arcPath(w, h, arc), radius)
      if (arc.innerRadius !== 1) return plain(path)
      return plain(path, { fill: EMPTY_PATH, closed: isFullArc(arc) })
    }
    case 'REGULAR_POLYGON':
      return plain(roundedPath(polygonPath(w, h, layer.get('count')), radius))
    case 'STAR':
      return plain(roundedPath(polygonPath(w, h, layer.get('count'), layer.get('starInnerScale')), radius))
    case 'LINE':
      if (!layer.get('vectorData')) {
        return plain(new Pen().move(0, 0).line(w, 0).path(), { fill: EMPTY_PATH, closed: false })
      }
      return networkOutline(layer, w, h, radius)
    case 'VECTOR':
    case 'TEXT_PATH':
    case 'BRUSH':
      return networkOutline(layer, w, h, radius)
    case 'BOOLEAN_OPERATION': {
      const result = booleanPath(layer)
      // A pair of curves that the library can't sort out must not make the layer vanish.
      return result ? plain(roundedPath(result, radius)) : (before ?? plain(EMPTY_PATH))
    }
    default: {
      const corners = cornersOf(layer)
      const smoothing = layer.get('cornerSmoothing') ?? 0
      const inverted = layer.get('invertedCornerMask') ?? 0
      const simple = corners.every((c) => c <= 0) || (!smoothing && !inverted)
      const max = Math.min(w, h) / 2
      if (!simple) return plain(boxPath(w, h, corners, smoothing, inverted))
      if (corners === SQUARE) return new BoxOutline(w, h, SQUARE, null)
      const box = corners.map((c) => Math.max(0, Math.min(c, max))) as unknown as Corners
      const round = box.some((c) => c > 0) ? rrectOf(movedBox(w, h, box, [0, 0, 0, 0])) : null
      return new BoxOutline(w, h, box, round)
    }
  }
}

/** What a copy of the document says about the shape of joined areas: others would need this very library for it. */
export function joinedShape(node: DocNode): Partial<NodeChange> | null {
  if (node.type !== 'BOOLEAN_OPERATION' || !kitLoaded()) return null
  const { fill } = outline(node)
  const commandsBlob = node.doc.addBlob(encodePath(fill))
  return { fillGeometry: [{ windingRule: fill.evenOdd ? 'EVENODD' : 'NONZERO', commandsBlob, styleID: 0 }] }
}

function storedShape(layer: Layer): PathData | null {
  const [stored] = layer.node.rec.fillGeometry ?? []
  const bytes = stored?.commandsBlob === undefined ? null : layer.node.doc.blob(stored.commandsBlob)
  const path = bytes && decodePath(bytes)
  return path && { ...path, evenOdd: stored!.windingRule === 'EVENODD' }
}

const SQUARE: Corners = [0, 0, 0, 0]

export function cornersOf(layer: Layer): Corners {
  const type = layer.get('type')
  if (type === 'TEXT' || !paintsItself(layer)) return SQUARE
  const all = layer.get('cornerRadius')
  if (!layer.get('rectangleCornerRadiiIndependent')) return all ? [all, all, all, all] : SQUARE
  return [
    layer.get('rectangleTopLeftCornerRadius'),
    layer.get('rectangleTopRightCornerRadius'),
    layer.get('rectangleBottomRightCornerRadius'),
    layer.get('rectangleBottomLeftCornerRadius'),
  ]
}

/** A layer's vector network, scaled to its size; null when it has none that can be read. */
export function networkOf(layer: Layer): VectorNetwork | null {
  const data = layer.get('vectorData')
  if (data?.vectorNetworkBlob === undefined) return null
  const bytes = layer.node.doc.blob(data.vectorNetworkBlob)
  const net = bytes && decodeNetwork(bytes)
  if (!net) return null
  const { x: w, y: h } = layer.laid.size
  const sx = data.normalizedSize?.x ? w / data.normalizedSize.x : 1
  const sy = data.normalizedSize?.y ? h / data.normalizedSize.y : 1
  if (sx === 1 && sy === 1) return net
  for (const v of net.vertices) {
    v.x *= sx
    v.y *= sy
  }
  for (const s of net.segments) {
    s.ax *= sx
    s.ay *= sy
    s.bx *= sx
    s.by *= sy
  }
  return net
}

const ofNetworks = new Lately<Uint8Array, Outline>()

/** Made once for all layers that show one network in one size: hundreds of instances have the same icon. */
function networkOutline(layer: Layer, w: number, h: number, radius: number): Outline {
  const data = layer.get('vectorData')
  const bytes = data?.vectorNetworkBlob === undefined ? null : layer.node.doc.blob(data.vectorNetworkBlob)
  if (!bytes) return plain(EMPTY_PATH)
  const { x, y } = data!.normalizedSize ?? {}
  const from = [w, h, x, y, radius, data!.styleOverrideTable, kitLoaded()]
  return ofNetworks.get(bytes, from, () => makeNetworkOutline(layer, radius))
}

function makeNetworkOutline(layer: Layer, radius: number): Outline {
  const net = networkOf(layer)
  if (!net) return plain(EMPTY_PATH)
  const styles = new Map((layer.get('vectorData')?.styleOverrideTable ?? []).map((s) => [s.styleID ?? 0, s]))
  const styleOf = (vertex: number) => styles.get(net.vertices[vertex].style)
  const look = { radiusOf: (vertex: number) => styleOf(vertex)?.cornerRadius ?? radius }
  const regions = regionPaths(net, look)
  const chains = strokeChains(net)
  const ends = chains.map((c) => ({
    start: c.closed ? undefined : styleOf(c.vertices[0])?.strokeCap,
    end: c.closed ? undefined : styleOf(c.vertices[c.vertices.length - 1])?.strokeCap,
  }))
  const own = regions.some((r) => r.style && styles.get(r.style)?.fillPaints)
  return {
    fill: regions.length === 1 ? regions[0].path : joinedAreas(regions.map((r) => r.path)),
    regions: own ? regions.map((r) => ({ path: r.path, style: styles.get(r.style) ?? null })) : null,
    line: joinPaths(chains.map((c) => chainPath(net, c, look))),
    ends: ends.some((e) => e.start || e.end) ? ends : null,
    ...(net.vertices.some((_, i) => styleOf(i)?.strokeJoin) && {
      joins: chains
        .flatMap((c) => sharpCorners(net, c, look))
        .map(({ path, vertex }) => ({ path, join: styleOf(vertex)?.strokeJoin })),
    }),
    closed: chains.length > 0 && chains.every((c) => c.closed),
    box: null,
    round: null,
    oval: false,
    filled: regions.length > 0,
  }
}

/** Areas that lie side by side; their winding rules may differ, which one joined path can't say. */
function joinedAreas(paths: PathData[]): PathData {
  if (paths.length === 0) return EMPTY_PATH
  let boxes: (Bounds | null)[] | null = null
  const isAlone = (i: number) => {
    boxes ??= paths.map(pathBounds)
    return !boxes.some((box, k) => k !== i && overlaps(box, boxes![i]!))
  }
  const joined = () => joinPaths(paths.map((path, i) => turnedRight(path, () => isAlone(i))))
  return paths.some((p) => p.evenOdd) && kitLoaded() ? (united(kit(), paths) ?? joined()) : joined()
}

const overlaps = (a: Bounds | null, b: Bounds | null): boolean =>
  !!a && !!b && a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1

/**
 * Areas that run opposite ways would leave a hole where they overlap, and so would one that runs both ways itself. With
 * thousands of crossings that one takes seconds to turn, so it stays as it is where no other area overlaps it.
 */
function turnedRight(path: PathData, isAlone: () => boolean): PathData {
  const contours = contoursOf(path)
  const areas = contours.map(signedArea)
  // two that mirror each other come to nothing, and run both ways
  const way = Math.sign(areas.reduce((sum, area) => sum + area, 0)) || 1
  const [holes, others] = [true, false].map((isHole) =>
    contours.filter((_, i) => areas[i] * way < 0 === isHole),
  )
  // maps have thousands of islands and lakes
  const around = others.map((each) => ({ each, box: roughBox(each) }))
  const runsOneWay =
    contours.every(turnsOnce) &&
    holes.every((hole) => around.some(({ each, box }) => isIn(box, hole.x, hole.y) && lies(hole, each)))
  if (!runsOneWay && !path.evenOdd && isAlone()) return path
  const whole = !runsOneWay && kitLoaded() && united(kit(), [path])
  if (whole) return whole
  return way < 0 ? contourPath(contours.map(reversedContour), path.evenOdd) : path
}

/** Whether a contour lies in another one: some of its points tell. */
function lies({ curves }: Contour, around: Contour): boolean {
  const step = Math.ceil(curves.length / 8)
  return curves.every(({ x0, y0 }, i) => i % step > 0 || holds(around, x0, y0))
}

/** A path as seen from the parent. */
export const inParent = (layer: Layer, path: PathData): PathData => transformPath(path, placeWithin(layer))

/** All that a layer covers, as one area: shapes by their outline, open paths by their stroke, texts by letters. */
export function areaOf(layer: Layer): PathData {
  const type = layer.get('type')
  if (isText(type)) return textOutline(layer)
  if (type === 'SLICE') return EMPTY_PATH
  const shape = outline(layer)
  if (!paintsItself(layer)) return united(kit(), childAreas(layer)) ?? joinPaths(childAreas(layer))
  if (isDesign(shownKind(layer))) {
    const filled = layer.get('fillPaints').some((p) => p.visible !== false)
    if (filled && !layer.get('frameMaskDisabled')) return shape.fill
    const areas = filled ? [shape.fill, ...childAreas(layer)] : childAreas(layer)
    const all = united(kit(), areas) ?? joinPaths(areas)
    return clipsChildren(layer) ? (combined(kit(), all, shape.fill, 'INTERSECT') ?? all) : all
  }
  return shape.filled ? shape.fill : lineInk(layer)
}

function childAreas(layer: Layer): PathData[] {
  const areas = layer.children.filter((c) => c.get('visible')).map((c) => inParent(c, areaOf(c)))
  if (layer.get('type') !== 'TRANSFORM') return areas
  const places = repeatPlaces(contentBox(layer), layer.get('transformModifiers'))
  return places.flatMap((place) => areas.map((area) => transformPath(area, place)))
}

function booleanPath(layer: Layer): PathData | null {
  const areas = childAreas(layer)
  if (areas.length === 0) return EMPTY_PATH
  const operation = layer.get('booleanOperation') ?? 'UNION'
  const module = kit()
  if (operation === 'UNION' || areas.length === 1) return united(module, areas)
  if (operation === 'SUBTRACT') {
    const others = united(module, areas.slice(1))
    return others && combined(module, areas[0], others, 'SUBTRACT')
  }
  let result: PathData | null = areas[0]
  for (const area of areas.slice(1)) result = result && combined(module, result, area, operation)
  return result
}
