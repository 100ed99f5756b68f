import type { Box, Matrix } from '../geometry/matrix.ts'
import { isSamePoint, type Subpath } from '../look/paths-to-network.ts'
import { layerNameOf, type SvgDocument } from './document.ts'
import {
  boundsOfPaths,
  type Geometry,
  hasArea,
  parseGeometry,
  pathLengthUpperBound,
  transformPaths,
} from './geometry.ts'
import { groupItems, type ShapeItem, type SvgItem } from './items.ts'
import { BLACK, parsePaint, solidPaint } from './paints.ts'
import type { Style } from './style.ts'
import { parseLength, parseNumbers } from './values.ts'
import { parseVuzirPaint } from './vuzir-paint.ts'
import type { XmlElement } from './xml.ts'

/**
 * The largest coordinate that is imported. Documents store larger numbers so imprecisely that neighbouring pixels can't
 * be distinguished.
 */
const MAX_COORDINATE = 1e9
const MAX_BLUR_RADIUS = 1000
/**
 * A path with more dashes than this is drawn as a solid line. It looks almost the same, and computing the dashes would
 * take minutes.
 */
const MAX_DASHES_PER_PATH = 100_000

const LAYER_NAMES = { VECTOR: 'Vector', ROUNDED_RECTANGLE: 'Rectangle', ELLIPSE: 'Ellipse' } as const

/** Returns the shape that an element draws, and counts its segments towards the limits of the import. */
export function parseGeometryWithinBudget(document: SvgDocument, element: XmlElement): Geometry | null {
  const geometry = parseGeometry(element, document.viewport)
  for (const { segs } of geometry?.paths ?? []) document.budget.spend('segments', segs.length + 1)
  return geometry
}

/** Converts an element that is a shape to a layer. Returns an empty list if it draws nothing. */
export function convertShape(
  document: SvgDocument,
  element: XmlElement,
  matrix: Matrix,
  style: Style,
  opacity: number,
): SvgItem[] {
  if (style.visibility === 'hidden' || style.visibility === 'collapse') return []
  const geometry = parseGeometryWithinBudget(document, element)
  const own = geometry && boundsOfPaths(geometry.paths)
  if (!geometry || !own) return []
  const paths = transformPaths(geometry.paths, matrix)
  const box = boundsWithinLimits(paths)
  if (!box) return []
  document.budget.spend('shapes')
  // inherited values are parsed again for each shape, so their length counts towards the limit each time
  document.budget.spend(
    'work',
    style.fill.length + style.stroke.length + style.color.length + style.dash.length * 10,
  )
  const painted = { color: style.color, matrix, box: own }
  const paints = (value: string, alpha: number, extra: string) =>
    [parsePaint(document, value, alpha, painted), parseVuzirPaint(element.attrs.get(extra))].filter(
      (each) => each !== null,
    )
  const scale = Math.sqrt(Math.abs(matrix.m00 * matrix.m11 - matrix.m01 * matrix.m10))
  const blur = Math.min(MAX_BLUR_RADIUS, parseLength(element.attrs.get('data-vuzir-bg-blur-radius'), 0))
  const kind = layerTypeOf(geometry, matrix)
  return separateFillOfOpenPaths({
    kind: 'shape',
    name: layerNameOf(element) ?? LAYER_NAMES[kind.type],
    ...kind,
    opacity,
    box,
    paths,
    evenOdd: style.fillRule === 'evenodd',
    fills: paints(style.fill, style.fillOpacity, 'data-vuzir-gradient-fill'),
    strokes:
      style.strokeWidth > 0 ? paints(style.stroke, style.strokeOpacity, 'data-vuzir-gradient-stroke') : [],
    strokeWidth: Math.min(MAX_COORDINATE, style.strokeWidth * scale || 0),
    cap: style.cap === 'round' ? 'ROUND' : style.cap === 'square' ? 'SQUARE' : 'NONE',
    join: style.join === 'round' ? 'ROUND' : style.join === 'bevel' ? 'BEVEL' : 'MITER',
    miter: Math.min(MAX_COORDINATE, Math.max(1, style.miter)),
    dash: style.stroke === 'none' ? [] : dashPatternOf(document, style, scale, paths),
    ...(blur > 0 && { backgroundBlur: blur }),
  })
}

/** Returns a layer that masks others with these paths, or null if there are none. */
export function createMask(name: string, paths: Subpath[], evenOdd: boolean): ShapeItem | null {
  const box = boundsWithinLimits(paths)
  const line = { strokeWidth: 1, cap: 'NONE', join: 'MITER', miter: 4 } as const
  const look = { fills: [solidPaint(BLACK, 1)], strokes: [], dash: [], opacity: 1, ...line }
  return box && { kind: 'shape', type: 'VECTOR', name, box, paths, evenOdd, mask: true, ...look }
}

/** Returns the bounding box of paths. Null if there are none, or if their coordinates are too large for a document. */
function boundsWithinLimits(paths: readonly Subpath[]): Box | null {
  const near = (point?: { x: number; y: number }) =>
    !point || Math.abs(point.x) + Math.abs(point.y) < MAX_COORDINATE
  const sound = ({ start, segs }: Subpath) =>
    near(start) && segs.every(({ c1, c2, p }) => near(c1) && near(c2) && near(p))
  return paths.every(sound) ? boundsOfPaths(paths) : null
}

/**
 * Returns the type of the new layer. Rectangles and ellipses keep their type unless they are rotated or skewed, or the
 * corners of a rectangle become elliptical.
 */
function layerTypeOf({ radii, ellipse }: Geometry, m: Matrix): Pick<ShapeItem, 'type' | 'cornerRadius'> {
  const upright = Math.abs(m.m01) < 1e-9 && Math.abs(m.m10) < 1e-9 && m.m00 > 0 && m.m11 > 0
  if (upright && ellipse) return { type: 'ELLIPSE' }
  if (!upright || !radii || Math.abs(radii.x * m.m00 - radii.y * m.m11) >= 1e-6) return { type: 'VECTOR' }
  return { type: 'ROUNDED_RECTANGLE', ...(radii.x > 0 && { cornerRadius: radii.x * m.m00 }) }
}

function dashPatternOf(
  document: SvgDocument,
  style: Style,
  scale: number,
  paths: readonly Subpath[],
): number[] {
  const given = parseNumbers(style.dash).map((length) =>
    Math.min(MAX_COORDINATE, Math.max(0, length * scale || 0)),
  )
  const sum = given.reduce((total, length) => total + length, 0)
  if (sum === 0) return []
  const whole = pathLengthUpperBound(paths)
  const count = Math.max(1, whole / sum) * given.length
  if (count > MAX_DASHES_PER_PATH) return []
  document.budget.spend('dashes', count)
  const lengths = given.length % 2 ? [...given, ...given] : given
  const begun = shiftDashPattern(lengths, style.dashOffset * scale)
  if (begun === lengths) return lengths
  const [first = 0, gap = 0] = begun
  // If the first gap is as long as the whole line, the line is invisible until an animation draws it. Such a line is
  // imported as completely visible.
  if (first === 0 && gap >= whole) return lengths
  if (first > 0 || style.cap === 'butt') return begun
  // a dash without length would be visible as a dot if it has round ends
  document.hasSimplifiedPaint = true
  return lengths
}

/**
 * Shifts a dash pattern by an offset. The patterns of layers always begin with a dash, so a dash of length 0 is added
 * if the result begins with a gap.
 */
function shiftDashPattern(lengths: number[], offset: number): number[] {
  const sum = lengths.reduce((total, length) => total + length, 0)
  let rest = ((offset % sum) + sum) % sum
  if (!(rest > 0)) return lengths
  let at = 0
  while (at < lengths.length - 1 && rest >= lengths[at]!) rest -= lengths[at++]!
  const turned = [Math.max(0, lengths[at]! - rest), ...lengths.slice(at + 1), ...lengths.slice(0, at), rest]
  if (at % 2 === 1) return [0, ...turned]
  return rest > 0 ? [...turned, 0] : turned.slice(0, -1)
}

/**
 * In SVG, an open path is filled as if it were closed, but the closing line has no stroke. Layers only fill closed
 * paths, and stroke them completely. Such a path therefore becomes two layers: one for its fill and one for its stroke.
 */
function separateFillOfOpenPaths(item: ShapeItem): SvgItem[] {
  if (item.fills.length === 0 || item.strokes.length === 0) return [item]
  const paths = item.paths.map((path) => {
    const end = path.segs.at(-1)?.p
    return end && isSamePoint(end, path.start) && hasArea(path) ? { ...path, closed: true } : path
  })
  if (!paths.some((path) => !path.closed && hasArea(path))) return [{ ...item, paths }]
  const part = { ...item, paths, opacity: 1 }
  const both = [
    { ...part, name: 'Fill', strokes: [] },
    { ...part, name: 'Stroke', fills: [], backgroundBlur: undefined },
  ]
  return groupItems(both, item.name, item.opacity)
}
