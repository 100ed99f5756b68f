import { isDesign, isText } from '../../src/shared/document/layer-kinds.ts'
import { decodeNetwork, type VectorNetwork } from '../../src/shared/look/network.ts'
import {
  type Bounds,
  decodePath,
  EMPTY_PATH,
  encodePath,
  joinPaths,
  PathBuilder,
  type PathData,
  pathBounds,
  transformPath,
} from '../../src/shared/look/path-data.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import { clipsChildren, hasOwnPaints, visibleKindOf, visibleTransformInParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import {
  type Contour,
  contoursOf,
  pathFromContours,
  reversedContour,
  signedArea,
  windsOnce,
} from '../geom/contour.ts'
import { pathOfChain, regionPaths, unbranchedLines, unroundedCorners } from '../geom/network-lines.ts'
import {
  combinePaths,
  contourContains,
  controlPointBounds,
  isInBox,
  unitePaths,
} from '../geom/path-operations.ts'
import { insetRoundedBox, nativeRoundedBox } from '../geom/rounded-box.ts'
import {
  arcPath,
  boxPath,
  type Corners,
  ellipsePath,
  isFullArc,
  polygonOrStarPath,
  roundedPath,
} from '../geom/shapes.ts'
import type { Layer } from '../layer.ts'
import { fontsVersion } from '../text/texts.ts'
import { kit, kitLoaded } from './kit.ts'
import { RecentResults, sameItems } from './recent-results.ts'
import { childrenBoxOf, computeCopyTransforms } from './repeat-transforms.ts'
import { strokeAreaOf } from './stroke.ts'
import { textOutline } from './text.ts'

/** The shape of a layer, in the layer's coordinates. */
export interface Outline {
  /** Whether the shape has an area that fills can cover. */
  readonly filled: boolean
  /** The area that fills cover. */
  readonly fill: PathData
  /** The separate areas of a vector path if some of them have their own fills, otherwise null. */
  readonly regions: readonly Region[] | null
  /** The path that strokes follow. */
  readonly line: PathData
  /** The caps at the start and end of each contour of `line`, if some points set their own. Otherwise null. */
  readonly ends: readonly Ends[] | null
  /** The sharp corners of `line`, if some points set their own join. */
  readonly joins?: readonly { path: PathData; join: NodeChange['strokeJoin'] }[]
  /** Whether all contours of `line` are closed. Only then can a stroke be inside or outside the shape. */
  readonly closed: boolean
  /**
   * The corner radii if the shape is a plain box, which is drawn and measured much faster than a path. Otherwise null.
   */
  readonly box: Corners | null
  /** The box with its rounded corners in the drawing module's format. Null if all corners are square. */
  readonly round: Float32Array | null
  /** Whether the shape is a complete ellipse. */
  readonly oval: boolean
}

/**
 * The outline of a box. Most layers are boxes and are drawn without a path, so the path is created only when it is
 * needed.
 */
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
  /** The area's own style. Null if it uses the layer's fills. */
  readonly style: NodeChange | null
}

export interface Ends {
  readonly start: string | undefined
  readonly end: string | undefined
}

interface Cached {
  rev: number
  /** The version of the fonts that texts in a boolean operation had. Null for other layers. */
  fontsVersion: number | null
  outline: Outline
  /**
   * The values from which the outline was created. Null for boxes, because creating a box is faster than comparing
   * these values.
   */
  from: readonly unknown[] | null
}
const cache = new WeakMap<Layer, Cached>()

let made = 0

/** Returns the number of paths created so far. Boxes aren't counted. */
export const countCreatedOutlines = (): number => made

/**
 * Returns a layer's outline. The outline is cached as long as the shape is the same, so changing a colour or position
 * doesn't compute a boolean operation again.
 */
export function outlineOf(layer: Layer): Outline {
  const known = cache.get(layer)
  const hasCurrentFonts = !known || known.fontsVersion === null || known.fontsVersion === fontsVersion()
  if (known && known.rev === layer.rev && hasCurrentFonts) return known.outline
  if (known?.from && sameItems(known.from, outlineDependencies(layer))) {
    known.rev = layer.rev
    if (!hasCurrentFonts) known.fontsVersion = fontsVersion()
    return known.outline
  }
  // Boolean operations need the drawing module. Until it has loaded, returns the stored shape or, if there is none, the
  // layer's box. Neither is cached.
  if (!kitLoaded() && layer.get('type') === 'BOOLEAN_OPERATION') {
    const came = storedBooleanShape(layer)
    if (came) return outlineFromPath(came)
    return new BoxOutline(layer.laid.size.x, layer.laid.size.y, SQUARE, null)
  }
  const shape = makeOutline(layer, known?.outline)
  if (!shape.box) made++
  cache.set(layer, {
    rev: layer.rev,
    fontsVersion: layer.get('type') === 'BOOLEAN_OPERATION' ? fontsVersion() : null,
    outline: shape,
    from: shape.box ? null : outlineDependencies(layer),
  })
  return shape
}

/**
 * Returns all values that `makeOutline` reads. Values in records are never changed in place, so comparing object
 * identities is enough to find out whether the outline is outdated.
 */
function outlineDependencies(layer: Layer): unknown[] {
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
      return [
        ...common,
        layer.get('booleanOperation'),
        ...layer.children.flatMap((c) => [c, c.rev]),
        ...textOutlinesIn(layer),
      ]
    default:
      return [
        ...common,
        ...cornerRadiiOf(layer),
        layer.get('cornerSmoothing'),
        layer.get('invertedCornerMask'),
      ]
  }
}

const textOutlinesIn = (layer: Layer): PathData[] =>
  layer.children.flatMap((child) => (isText(child.get('type')) ? textOutline(child) : textOutlinesIn(child)))

const outlineFromPath = (path: PathData, more: Partial<Outline> = {}): Outline => ({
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

function makeOutline(layer: Layer, lastOutline: Outline | undefined): Outline {
  const { x: w, y: h } = layer.laid.size
  const radius = layer.get('cornerRadius')
  switch (layer.get('type')) {
    case 'ELLIPSE': {
      const arc = layer.get('arcData')
      if (!arc || (isFullArc(arc) && !arc.innerRadius))
        return outlineFromPath(ellipsePath(w, h), { oval: true })
      const path = roundedPath(arcPath(w, h, arc), radius)
      if (arc.innerRadius !== 1) return outlineFromPath(path)
      return outlineFromPath(path, { fill: EMPTY_PATH, closed: isFullArc(arc) })
    }
    case 'REGULAR_POLYGON':
      return outlineFromPath(roundedPath(polygonOrStarPath(w, h, layer.get('count')), radius))
    case 'STAR':
      return outlineFromPath(
        roundedPath(polygonOrStarPath(w, h, layer.get('count'), layer.get('starInnerScale')), radius),
      )
    case 'LINE':
      if (!layer.get('vectorData')) {
        return outlineFromPath(new PathBuilder().moveTo(0, 0).lineTo(w, 0).path(), {
          fill: EMPTY_PATH,
          closed: false,
        })
      }
      return cachedNetworkOutline(layer, w, h, radius)
    case 'VECTOR':
    case 'TEXT_PATH':
    case 'BRUSH':
      return cachedNetworkOutline(layer, w, h, radius)
    case 'BOOLEAN_OPERATION': {
      const result = computeBooleanShape(layer)
      // Some unusual curves can't be combined. The layer then keeps its last shape instead of disappearing.
      return result
        ? outlineFromPath(roundedPath(result, radius))
        : (lastOutline ?? outlineFromPath(EMPTY_PATH))
    }
    default: {
      const corners = cornerRadiiOf(layer)
      const smoothing = layer.get('cornerSmoothing') ?? 0
      const inverted = layer.get('invertedCornerMask') ?? 0
      const simple = corners.every((c) => c <= 0) || (!smoothing && !inverted)
      const max = Math.min(w, h) / 2
      if (!simple) return outlineFromPath(boxPath(w, h, corners, smoothing, inverted))
      if (corners === SQUARE) return new BoxOutline(w, h, SQUARE, null)
      const box = corners.map((c) => Math.max(0, Math.min(c, max))) as unknown as Corners
      const round = box.some((c) => c > 0) ? nativeRoundedBox(insetRoundedBox(w, h, box, [0, 0, 0, 0])) : null
      return new BoxOutline(w, h, box, round)
    }
  }
}

/**
 * Returns the computed shape of a boolean operation as fields to store. Other programs that read the document then
 * needn't compute the shape.
 */
export function booleanShapeFields(node: DocNode): Partial<NodeChange> | null {
  if (node.type !== 'BOOLEAN_OPERATION' || !kitLoaded()) return null
  const { fill } = outlineOf(node)
  const commandsBlob = node.doc.addBlob(encodePath(fill))
  return { fillGeometry: [{ windingRule: fill.evenOdd ? 'EVENODD' : 'NONZERO', commandsBlob, styleID: 0 }] }
}

function storedBooleanShape(layer: Layer): PathData | null {
  const [stored] = layer.node.rec.fillGeometry ?? []
  const bytes = stored?.commandsBlob === undefined ? null : layer.node.doc.blob(stored.commandsBlob)
  const path = bytes && decodePath(bytes)
  return path && { ...path, evenOdd: stored!.windingRule === 'EVENODD' }
}

const SQUARE: Corners = [0, 0, 0, 0]

export function cornerRadiiOf(layer: Layer): Corners {
  const type = layer.get('type')
  if (type === 'TEXT' || !hasOwnPaints(layer)) return SQUARE
  const all = layer.get('cornerRadius')
  if (!layer.get('rectangleCornerRadiiIndependent')) return all ? [all, all, all, all] : SQUARE
  return [
    layer.get('rectangleTopLeftCornerRadius'),
    layer.get('rectangleTopRightCornerRadius'),
    layer.get('rectangleBottomRightCornerRadius'),
    layer.get('rectangleBottomLeftCornerRadius'),
  ]
}

/**
 * Returns a layer's vector network (its points, segments and areas), scaled to the layer's size. Null if there is none
 * or it is damaged.
 */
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

const outlinesByNetwork = new RecentResults<Uint8Array, Outline>()

/**
 * Returns the outline of a vector layer. Layers with the same network and size share one, as hundreds of instances may
 * contain the same icon.
 */
function cachedNetworkOutline(layer: Layer, w: number, h: number, radius: number): Outline {
  const data = layer.get('vectorData')
  const bytes = data?.vectorNetworkBlob === undefined ? null : layer.node.doc.blob(data.vectorNetworkBlob)
  if (!bytes) return outlineFromPath(EMPTY_PATH)
  const { x, y } = data!.normalizedSize ?? {}
  const from = [w, h, x, y, radius, data!.styleOverrideTable, kitLoaded()]
  return outlinesByNetwork.get(bytes, from, () => makeNetworkOutline(layer, radius))
}

function makeNetworkOutline(layer: Layer, radius: number): Outline {
  const net = networkOf(layer)
  if (!net) return outlineFromPath(EMPTY_PATH)
  const styles = new Map((layer.get('vectorData')?.styleOverrideTable ?? []).map((s) => [s.styleID ?? 0, s]))
  const styleOf = (vertex: number) => styles.get(net.vertices[vertex].style)
  const look = { radiusOf: (vertex: number) => styleOf(vertex)?.cornerRadius ?? radius }
  const regions = regionPaths(net, look)
  const chains = unbranchedLines(net)
  const ends = chains.map((c) => ({
    start: c.closed ? undefined : styleOf(c.vertices[0])?.strokeCap,
    end: c.closed ? undefined : styleOf(c.vertices[c.vertices.length - 1])?.strokeCap,
  }))
  const own = regions.some((r) => r.style && styles.get(r.style)?.fillPaints)
  return {
    fill: regions.length === 1 ? regions[0].path : joinAreas(regions.map((r) => r.path)),
    regions: own ? regions.map((r) => ({ path: r.path, style: styles.get(r.style) ?? null })) : null,
    line: joinPaths(chains.map((c) => pathOfChain(net, c, look))),
    ends: ends.some((e) => e.start || e.end) ? ends : null,
    ...(net.vertices.some((_, i) => styleOf(i)?.strokeJoin) && {
      joins: chains
        .flatMap((c) => unroundedCorners(net, c, look))
        .map(({ path, vertex }) => ({ path, join: styleOf(vertex)?.strokeJoin })),
    }),
    closed: chains.length > 0 && chains.every((c) => c.closed),
    box: null,
    round: null,
    oval: false,
    filled: regions.length > 0,
  }
}

/**
 * Joins several areas into one path. A path can have only one winding rule, so if an area uses the even-odd rule, the
 * areas are merged geometrically instead.
 */
function joinAreas(paths: PathData[]): PathData {
  if (paths.length === 0) return EMPTY_PATH
  let boxes: (Bounds | null)[] | null = null
  const isAlone = (i: number) => {
    boxes ??= paths.map(pathBounds)
    return !boxes.some((box, k) => k !== i && overlaps(box, boxes![i]!))
  }
  const joined = () => joinPaths(paths.map((path, i) => withConsistentDirections(path, () => isAlone(i))))
  return paths.some((p) => p.evenOdd) && kitLoaded() ? (unitePaths(kit(), paths) ?? joined()) : joined()
}

const overlaps = (a: Bounds | null, b: Bounds | null): boolean =>
  !!a && !!b && a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1

/**
 * Returns a path whose outer contours all run in one direction, and its holes in the other. If overlapping areas had
 * different directions, a hole would appear where they overlap. For an area that crosses itself thousands of times this
 * takes seconds, so it is skipped if the area overlaps no other (`isAlone`).
 */
function withConsistentDirections(path: PathData, isAlone: () => boolean): PathData {
  const contours = contoursOf(path)
  const areas = contours.map(signedArea)
  // the areas of two mirrored contours cancel each other out; then either direction will do
  const way = Math.sign(areas.reduce((sum, area) => sum + area, 0)) || 1
  const [holes, others] = [true, false].map((isHole) =>
    contours.filter((_, i) => areas[i] * way < 0 === isHole),
  )
  // computes each bounding box only once, as maps have thousands of islands and lakes
  const around = others.map((each) => ({ each, box: controlPointBounds(each) }))
  const runsOneWay =
    contours.every(windsOnce) &&
    holes.every((hole) =>
      around.some(({ each, box }) => isInBox(box, hole.x, hole.y) && isInsideContour(hole, each)),
    )
  if (!runsOneWay && !path.evenOdd && isAlone()) return path
  const whole = !runsOneWay && kitLoaded() && unitePaths(kit(), [path])
  if (whole) return whole
  return way < 0 ? pathFromContours(contours.map(reversedContour), path.evenOdd) : path
}

/** Whether a contour is inside another one. For speed, only some of its points are tested. */
function isInsideContour({ curves }: Contour, around: Contour): boolean {
  const step = Math.ceil(curves.length / 8)
  return curves.every(({ x0, y0 }, i) => i % step > 0 || contourContains(around, x0, y0))
}

export const toParentCoordinates = (layer: Layer, path: PathData): PathData =>
  transformPath(path, visibleTransformInParent(layer))

/**
 * Returns everything that a layer covers, as one area: the inside of closed shapes, the stroke of open paths and the
 * characters of texts.
 */
export function coveredAreaOf(layer: Layer): PathData {
  const type = layer.get('type')
  if (isText(type)) return textOutline(layer)
  if (type === 'SLICE') return EMPTY_PATH
  const shape = outlineOf(layer)
  if (!hasOwnPaints(layer)) return unitePaths(kit(), childAreas(layer)) ?? joinPaths(childAreas(layer))
  if (isDesign(visibleKindOf(layer))) {
    const filled = layer.get('fillPaints').some((p) => p.visible !== false)
    if (filled && !layer.get('frameMaskDisabled')) return shape.fill
    const areas = filled ? [shape.fill, ...childAreas(layer)] : childAreas(layer)
    const all = unitePaths(kit(), areas) ?? joinPaths(areas)
    return clipsChildren(layer) ? (combinePaths(kit(), all, shape.fill, 'INTERSECT') ?? all) : all
  }
  return shape.filled ? shape.fill : strokeAreaOf(layer)
}

function childAreas(layer: Layer): PathData[] {
  const areas = layer.children
    .filter((c) => c.get('visible'))
    .map((c) => toParentCoordinates(c, coveredAreaOf(c)))
  if (layer.get('type') !== 'TRANSFORM') return areas
  const places = computeCopyTransforms(childrenBoxOf(layer), layer.get('transformModifiers'))
  return places.flatMap((place) => areas.map((area) => transformPath(area, place)))
}

function computeBooleanShape(layer: Layer): PathData | null {
  const areas = childAreas(layer)
  if (areas.length === 0) return EMPTY_PATH
  const operation = layer.get('booleanOperation') ?? 'UNION'
  const module = kit()
  if (operation === 'UNION' || areas.length === 1) return unitePaths(module, areas)
  if (operation === 'SUBTRACT') {
    const others = unitePaths(module, areas.slice(1))
    return others && combinePaths(module, areas[0], others, 'SUBTRACT')
  }
  let result: PathData | null = areas[0]
  for (const area of areas.slice(1)) result = result && combinePaths(module, result, area, operation)
  return result
}
