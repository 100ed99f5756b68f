import {
  type ArgumentShape,
  layerRefs,
  number,
  oneOf,
  optional,
} from '../../../src/shared/calls/arguments.ts'
import { CORNER_FIELDS } from '../../../src/shared/document/default-values.ts'
import { multiply, translation } from '../../../src/shared/geometry/matrix.ts'
import { EMPTY_PATH, joinPaths, type PathData } from '../../../src/shared/look/path-data.ts'
import { maxOf } from '../../../src/shared/min-max.ts'
import { defineCommand } from '../../commands/command.ts'
import type { ChromePen, InputMode, KeyInput, PointerInput } from '../../core-interfaces.ts'
import { isLibraryCopy } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import { E_BUSY, E_READONLY } from '../../engine.ts'
import {
  type Curve,
  contoursOf,
  curveLength,
  pathFromContours,
  pointOnCurve,
  unitTangentAt,
} from '../../geom/contour.ts'
import { fitCurves } from '../../geom/fit-curves.ts'
import { endVertices, removeSegments } from '../../geom/network-edits.ts'
import { pathOfChain, unbranchedLines } from '../../geom/network-lines.ts'
import { combinePaths, nestingDepthsOf, outlineOfStroke, unitePaths } from '../../geom/path-operations.ts'
import type { Point } from '../../geom/smooth-curve.ts'
import type { Hooks } from '../../hooks.ts'
import { type EngineInstance, FailedWithStatus } from '../../instance.ts'
import type { Matrix, NodeChange } from '../../layer.ts'
import { kit } from '../../look/kit.ts'
import { networkOf, outlineOf } from '../../look/outline.ts'
import { strokeWeightsOfSides } from '../../look/stroke.ts'
import type { Write } from '../../steps/write.ts'
import { CLEARED_SHAPE_FIELDS } from '../flatten.ts'
import { combineNetworks, networkFromPath, networkLayerFields } from '../network.ts'
import { StyleTable } from '../path-styles.ts'
import { isEditableAsPath, resolveTargetLayers } from '../target-layers.ts'
import { GestureUndoStep } from './gesture.ts'

type Join = 'MITER' | 'ROUND'

/** Largest angle between two adjoining curves (30°) that doesn't count as a corner. */
const CORNER = Math.PI / 6

function turnAngle(before: Curve, after: Curve): number {
  const [ax, ay] = unitTangentAt(before, 1)
  const [bx, by] = unitTangentAt(after, 0)
  return Math.acos(Math.min(1, Math.max(-1, ax * bx + ay * by)))
}

/**
 * Replaces the curves of a path with fewer ones. Corners over 30° and single straight lines between curves are kept.
 * `precision` ranges from −2, which keeps only the corners, to 3, which returns the path unchanged. The result deviates
 * by at most `longerSide` × 10^(−`precision` − 2), where `longerSide` is the longer side of the layer.
 */
function simplifyPath(path: PathData, longerSide: number, precision: number): PathData {
  if (precision >= 3) return path
  const error = longerSide * 10 ** (-precision - 2)
  const contours = contoursOf(path).map((contour) => {
    const { curves, closed } = contour
    if (curves.length < 2) return contour
    // An open path has nothing before its first curve, so its start counts as a corner.
    const turns = curves.map((c, i) => (i || closed ? turnAngle(curves.at(i - 1)!, c) : Math.PI))
    // Whether an adjoining curve is also a straight line, without a corner in between. Several such lines in a row are
    // probably part of a drawn curve, so they may be smoothed.
    const runsOn = (i: number, other: Curve) => other.straight && turns[i] <= CORNER
    const isLine = curves.map((c, i) => {
      const next = (i + 1) % curves.length
      const isAlone = !runsOn(i, curves.at(i - 1)!) && !runsOn(next, curves[next])
      return c.straight && isAlone && curveLength(c) > error
    })
    const breaks = curves.flatMap((_, i) => (turns[i] > CORNER || isLine[i] !== isLine.at(i - 1) ? [i] : []))
    if (breaks.length === 0) breaks.push(0)
    const out: Curve[] = []
    breaks.forEach((from, k) => {
      const to = k + 1 < breaks.length ? breaks[k + 1] : closed ? breaks[0] + curves.length : curves.length
      const run = Array.from({ length: to - from }, (_, i) => curves[(from + i) % curves.length])
      const points: Point[] = [[run[0].x0, run[0].y0]]
      for (const c of run) {
        const length = curveLength(c)
        // Choose the points that the new curve must follow. For short lines, their ends are enough. A long line also
        // needs its middle, or the new curve would bulge there.
        const steps = c.straight
          ? length > longerSide / 4
            ? 2
            : 1
          : Math.min(24, Math.max(4, Math.ceil(length / Math.max(error, longerSide / 200))))
        for (let i = 1; i <= steps; i++) points.push(pointOnCurve(c, i / steps))
      }
      const fitted = fitCurves(points, error, Math.PI)
      out.push(...(fitted.length < run.length && fitted.length > 0 ? fitted : run))
    })
    return { curves: out, closed, x: out[0].x0, y: out[0].y0 }
  })
  return pathFromContours(contours, path.evenOdd)
}

/**
 * Expands a closed area by a distance, or shrinks it if the distance is negative. An open path becomes a band that
 * extends this far on both sides.
 */
function offsetPath(path: PathData, distance: number, join: Join): PathData {
  if (Math.abs(distance) < 1e-3) return path
  const closed = contoursOf(path).every((c) => c.closed)
  if (!closed) {
    const band = bandAlongPath(path, distance, join)
    return unitePaths(kit(), [band]) ?? band
  }
  const contours = contoursOf(unitePaths(kit(), [path]) ?? path).filter((c) => c.curves.length > 0)
  const depths = nestingDepthsOf(contours)
  // Offset each contour separately. In a narrow area, the corners of one contour would otherwise reach into the next.
  let result: PathData | null = EMPTY_PATH
  for (let depth = 0; depth <= maxOf(depths); depth++) {
    const isHole = depth % 2 === 1
    const level = unitePaths(
      kit(),
      contours.flatMap((contour, i) =>
        depths[i] === depth
          ? [offsetArea(pathFromContours([contour]), isHole ? -distance : distance, join)]
          : [],
      ),
    )
    result = result && level && combinePaths(kit(), result, level, isHole ? 'SUBTRACT' : 'UNION')
  }
  return result ?? path
}

const bandAlongPath = (path: PathData, distance: number, join: Join): PathData =>
  outlineOfStroke(kit(), path, { width: Math.abs(distance) * 2, join, cap: 'ROUND' }, 10)

function offsetArea(area: PathData, distance: number, join: Join): PathData {
  const band = bandAlongPath(area, distance, join)
  if (distance < 0) return combinePaths(kit(), area, band, 'SUBTRACT') ?? area
  return unitePaths(kit(), [area, band]) ?? area
}

interface Part {
  path: PathData
  filled: boolean
  style: number
}

/** Returns a layer's filled areas with their style numbers, and the lines that don't border a filled area. */
function areasAndLinesOf(node: DocNode): Part[] {
  const shape = outlineOf(node)
  if (!shape.filled) return [{ path: shape.line, filled: false, style: 0 }]
  const areas = shape.regions ?? [{ path: shape.fill, style: null }]
  const parts = areas.map(({ path, style }) => ({ path, filled: true, style: style?.styleID ?? 0 }))
  const net = networkOf(node)
  if (!net) return parts
  const loose = removeSegments(net, new Set(net.regions.flatMap((region) => region.loops.flat())))
  const lines = unbranchedLines(loose).map((chain) => pathOfChain(loose, chain, { radiusOf: () => 0 }))
  return lines.length ? [...parts, { path: joinPaths(lines), filled: false, style: 0 }] : parts
}

/** Returns the open ends of a path that have their own cap, such as an arrowhead. */
function strokeCapsAtEnds(node: DocNode) {
  const net = networkOf(node)
  const styles = new StyleTable(node)
  if (!net || !styles.entries.some(({ strokeCap }) => strokeCap)) return []
  return endVertices(net).flatMap((vertex) => {
    const { x, y, style } = net.vertices[vertex]
    const strokeCap = styles.entry(style)?.strokeCap
    return strokeCap ? [{ x, y, strokeCap }] : []
  })
}

const RADII = ['cornerRadius', ...CORNER_FIELDS] as const
type RectangleGeometry = Pick<NodeChange, 'size' | (typeof RADII)[number]>

/**
 * Returns the size and corner radii of a rectangle whose sides have different stroke widths. Such a rectangle must not
 * become a path, because paths have only one stroke width. Returns null for other layers.
 */
function rectangleWithUnevenStroke(node: DocNode): RectangleGeometry | null {
  const sides = strokeWeightsOfSides(node)
  if (!sides || sides.every((weight) => weight === sides[0])) return null
  return { ...Object.fromEntries(RADII.map((field) => [field, node.get(field)])), size: node.laid.size }
}

function offsetRectangle(
  rectangle: RectangleGeometry,
  transform: Matrix,
  distance: number,
  join: Join,
): Partial<NodeChange> {
  const { x, y } = rectangle.size!
  const grown = (radius = 0) =>
    radius || (join === 'ROUND' && distance > 0) ? Math.max(0, radius + distance) : 0
  return {
    ...Object.fromEntries(RADII.map((field) => [field, grown(rectangle[field])])),
    size: { x: Math.max(0.01, x + 2 * distance), y: Math.max(0.01, y + 2 * distance) },
    transform: multiply(transform, translation(-distance, -distance)),
  }
}

type Kind = 'SIMPLIFY' | 'OFFSET'

interface PathToolValues {
  threshold: number
  offset: number
  join: Join
}

/** The original shapes of the selected layers. Each preview is computed from them, not from the previous preview. */
class OriginalShapes {
  private readonly layers: {
    node: DocNode
    parts: Part[]
    styles: StyleTable
    transform: DocNode['laid']['transform']
    /** Length of the longer side of the layer's box */
    longer: number
    ends: ReturnType<typeof strokeCapsAtEnds>
    border: RectangleGeometry | null
  }[]
  private readonly minOffset: number
  private readonly maxOffset: number

  constructor(
    nodes: readonly DocNode[],
    readonly kind: Kind,
  ) {
    this.layers = nodes.map((node) => ({
      node,
      parts: areasAndLinesOf(node),
      styles: new StyleTable(node),
      transform: node.laid.transform,
      longer: Math.max(node.laid.size.x, node.laid.size.y),
      ends: strokeCapsAtEnds(node),
      border: rectangleWithUnevenStroke(node),
    }))
    this.minOffset = -Math.min(...nodes.map(({ laid }) => Math.min(laid.size.x, laid.size.y))) / 2
    this.maxOffset = Math.max(...this.layers.map(({ longer }) => longer))
  }

  get limits() {
    return { minOffset: this.minOffset, maxOffset: this.maxOffset }
  }

  /**
   * Returns the settings in `newValues`, limited to their ranges. Missing or invalid ones are taken from
   * `currentValues`.
   */
  clampValues(newValues: Record<string, unknown>, currentValues: PathToolValues): PathToolValues {
    const number = (v: unknown, low: number, high: number, otherwise: number) =>
      typeof v === 'number' && Number.isFinite(v) ? Math.min(high, Math.max(low, v)) : otherwise
    return {
      threshold: number(newValues.threshold, -2, 3, currentValues.threshold),
      offset: number(newValues.offset, this.minOffset, this.maxOffset, currentValues.offset),
      join: newValues.join === 'MITER' || newValues.join === 'ROUND' ? newValues.join : currentValues.join,
    }
  }

  writeReshapedLayers(write: Write, { threshold, offset, join }: PathToolValues): void {
    for (const { node, parts, styles, transform, longer, ends, border } of this.layers) {
      if (border) {
        if (this.kind === 'OFFSET') write.set(node, offsetRectangle(border, transform, offset, join))
        continue
      }
      const net = combineNetworks(
        parts.map(({ path, filled, style }) => {
          const next =
            this.kind === 'SIMPLIFY' ? simplifyPath(path, longer, threshold) : offsetPath(path, offset, join)
          const area = filled || (this.kind === 'OFFSET' && next !== path)
          return {
            net: networkFromPath(next, area),
            styleOf: (_: number, region: boolean) => (region ? style : 0),
          }
        }),
      )
      // The path has shrunk to nothing. Keep its last preview, so that the user still sees a shape to adjust.
      if (net.segments.length === 0) continue
      for (const vertex of ends.length ? endVertices(net) : []) {
        const at = net.vertices[vertex]
        const end = ends.find(({ x, y }) => Math.hypot(x - at.x, y - at.y) < 0.01)
        if (end) at.style = styles.findOrAddStyle(0, { strokeCap: end.strokeCap })
      }
      write.set(node, {
        ...CLEARED_SHAPE_FIELDS,
        type: node.type === 'TEXT_PATH' ? node.type : 'VECTOR',
        ...(node.type === 'TEXT_PATH' && { textData: node.rec.textData }),
        ...networkLayerFields(write.doc, net, transform, styles.usedStyles(net)),
      })
    }
  }
}

const LABELS = { SIMPLIFY: 'Simplify', OFFSET: 'Offset' } as const
const UNCHANGED: PathToolValues = { threshold: 0, offset: 0, join: 'MITER' }

/**
 * Edit mode with a live preview for simplifying or offsetting paths. Its undo step stays open until the user applies or
 * cancels.
 */
class PathTool implements InputMode {
  readonly busy = true
  private step: GestureUndoStep | null
  private values = UNCHANGED

  constructor(
    private readonly it: EngineInstance,
    private readonly sources: OriginalShapes,
  ) {
    this.step = GestureUndoStep.begin(it, LABELS[sources.kind], () => this.close(false))
    this.preview()
  }

  get kind(): Kind {
    return this.sources.kind
  }

  state(active = true): Record<string, unknown> {
    return { active, kind: this.sources.kind, ...this.sources.limits, ...this.values }
  }

  set(given: Record<string, unknown>): void {
    this.values = this.sources.clampValues(given, this.values)
    this.preview()
  }

  private preview(): void {
    if (!this.step?.isOpen) return
    this.sources.writeReshapedLayers(this.step.write, this.values)
    this.it.emit({ type: 'PATH_TOOL', ...this.state(), active: true })
    this.it.redraw()
  }

  close(apply: boolean): void {
    const { step } = this
    this.step = null
    if (!step) return
    if (apply) step.commit()
    else step.cancel()
    this.it.emit({ type: 'PATH_TOOL', ...this.state(false), active: false })
    if (this.it.mode === this) this.it.setMode(null)
  }

  handlePointer(_e: PointerInput): boolean {
    return true
  }

  handleKey(e: KeyInput): boolean {
    if (e.phase === 'up' || (e.key !== 'Escape' && e.key !== 'Enter')) return false
    this.close(e.key === 'Enter')
    return true
  }

  draw(_pen: ChromePen): void {}

  end(): void {
    this.close(true)
  }
}

export const pathToolCalls = {
  pathTool(engine, { op, ...values }) {
    const tool = engine.mode instanceof PathTool ? engine.mode : null
    if (op === 'set') tool?.set(values)
    if (op === 'apply' || op === 'cancel') tool?.close(op === 'apply')
    return tool && engine.mode === tool ? tool.state() : { active: false }
  },
} satisfies Hooks['calls']

export function installSimplifyAndOffset(hooks: Hooks): void {
  const tool = <S extends ArgumentShape>(kind: Kind, values: S) =>
    defineCommand<ArgumentShape>(
      undefined,
      { refs: layerRefs, ...values },
      (it, args, layers) => {
        if (it.readOnly) throw new FailedWithStatus(E_READONLY)
        const given = Object.keys(values).filter((name) => args[name] !== undefined)
        if (given.length === 0 && it.mode instanceof PathTool) {
          if (it.mode.kind === kind) return
          it.mode.close(true)
        }
        const nodes = resolveTargetLayers(it, layers).filter(
          (n) => isEditableAsPath(n.type) && outlineOf(n).line.verbs.length > 0,
        )
        if (nodes.length === 0) it.refuse({ code: 'needs-path' })
        if (nodes.every(isLibraryCopy)) throw new FailedWithStatus(E_READONLY)
        if (given.length === 0 && it.steps.open === null) {
          it.setMode(new PathTool(it, new OriginalShapes(nodes, kind)))
          return
        }
        if (it.steps.open === 'gesture') throw new FailedWithStatus(E_BUSY)
        // A script has no preview in which it could set the remaining values, so it must pass all of them.
        for (const name of Object.keys(values))
          if (!given.includes(name)) it.refuse({ code: 'wrong-arguments', name: `${name} is missing` })
        const sources = new OriginalShapes(nodes, kind)
        it.write(LABELS[kind], (write) =>
          sources.writeReshapedLayers(write, sources.clampValues(args, UNCHANGED)),
        )
      },
      (_it, layers) => layers.length > 0,
    )
  Object.assign(hooks.commands, {
    VECTOR_SIMPLIFY: tool('SIMPLIFY', {
      threshold: optional(number('-2 leaves only the corners alone, 3 keeps every point')),
    }),
    VECTOR_OFFSET: tool('OFFSET', {
      offset: optional(number('in pixels, below 0 inwards')),
      join: optional(oneOf('MITER', 'ROUND')),
    }),
  })
  Object.assign(hooks.calls, pathToolCalls)
}
