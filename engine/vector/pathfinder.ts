/*
 * Turns the visible shapes of the selected layers into new areas by path operations, then replaces
 * the layers with one frame of vector layers. A command first brings its sources, from back to
 * front, into the coordinates of the parent that will hold the frame. `applyPathfinder` cuts or
 * merges these areas, and each result keeps a link to the shape whose look it takes. The paths are
 * then simplified, stored as networks and given paints that stay in place. Array order stands for
 * stacking throughout: a later area lies in front of an earlier one.
 */
import { flag, number, optional } from '../../src/shared/calls/arguments.ts'
import { isGroup } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX, invert, multiply } from '../../src/shared/geometry/matrix.ts'
import {
  DEFAULT_PATHFINDER_OPTIONS,
  PATHFINDER_PRECISION_RANGE,
  type PathfinderOptions,
} from '../../src/shared/look/option-ranges.ts'
import { type Bounds, joinPaths, type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import { defineLayerCommand } from '../commands/command.ts'
import { insertPositionInFront } from '../commands/place-in-front.ts'
import { visibleKindOf, withAncestors, withoutDescendants } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { type Contour, contoursOf, pathFromContours, signedArea, straightCurve } from '../geom/contour.ts'
import { splitSegmentsAtCrossings } from '../geom/network-faces.ts'
import {
  combinePaths,
  contourContains,
  middleOfLongestCurve,
  type PathOperation,
  removeOverlaps,
  unitePaths,
} from '../geom/path-operations.ts'
import type { Command, Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Matrix } from '../layer.ts'
import { commonConstraintsOf } from '../layout/position-fields.ts'
import { kit } from '../look/kit.ts'
import { isVisiblePaint } from '../look/paints.ts'
import { childrenToPageMatrix, parentsOf, removeEmptiedParents } from './booleans.ts'
import { type FlattenedArea, paintedAreasOf } from './flatten.ts'
import { networkFromPath, networkLayerFields } from './network.ts'
import { keepPaintsInPlace, unitToBoxMatrix } from './paints-in-new-box.ts'
import {
  appearanceWithInheritedOpacity,
  resolveTargetLayers,
  variableModesToKeep,
  visibleLayersOrAll,
} from './target-layers.ts'

/**
 * Largest number of areas into which shapes can be divided. The command is refused if there would be more, because each
 * pair of shapes takes a third of a millisecond.
 */
const MOST_FACES = 2000

/** A shape or a part of one, in the coordinates of the parent that will contain the result. */
interface Area {
  path: PathData
  shape: Shape
  /**
   * Bounds of `path`, measured once. Areas are only made by `areaUnlessEmpty`, so both sides are
   * longer than 1e-4.
   */
  box: Bounds
}

/** The source of an area: the layer and the paints that it is painted with. */
interface Shape extends Omit<FlattenedArea, 'path'> {
  /** The selected layer that contains the shape. */
  top: DocNode
}

/**
 * Gives a list of one area or none, so that callers can drop slivers and missing paths with
 * `flatMap`. A path 50 wide and 0.00005 high is dropped, because both sides must exceed 1e-4.
 */
const areaUnlessEmpty = (path: PathData | null, shape: Shape): Area[] => {
  const box = path && pathBounds(path)
  return path && box && box.x1 - box.x0 > 1e-4 && box.y1 - box.y0 > 1e-4 ? [{ path, shape, box }] : []
}

/**
 * Boxes that merely touch count as disjoint: they share an edge but no area.
 */
const areBoundsDisjoint = (a: Bounds, b: Bounds): boolean =>
  a.x1 <= b.x0 || b.x1 <= a.x0 || a.y1 <= b.y0 || b.y1 <= a.y0

function combineAreas(a: Area, b: Area, op: PathOperation): PathData | null {
  // Boxes that don't meet need no path operation. Nothing is common to both, and subtracting `b`
  // leaves `a` whole, so `op` must be INTERSECT or SUBTRACT for this shortcut to hold.
  if (areBoundsDisjoint(a.box, b.box)) return op === 'INTERSECT' ? null : a.path
  const result = combinePaths(kit(), a.path, b.path, op)
  return result?.verbs.length ? result : null
}

/**
 * Returns the shapes that are visible in a layer, clipped by frames and masks. A stroke counts as a shape only if its
 * layer has no filled area.
 */
function visibleShapesOf(top: DocNode, transform: Matrix): Area[] {
  const parts = paintedAreasOf(top, transform)
  // A repeated layer is painted several times, each time with a new matrix object. Parts with the same matrix object
  // therefore belong to the same repetition.
  const filled = new Set(parts.flatMap((part) => (part.isLine ? [] : part.m)))
  const shapes: FlattenedArea[][] = []
  for (const part of parts) {
    // Within one repetition, a stroke is left out as soon as any part has a filled area.
    if (part.isLine && filled.has(part.m)) continue
    const [last] = shapes.at(-1) ?? []
    // Compares matrix and paints by identity, and only with the latest group. Neighbouring parts
    // painted alike thus become one shape, while equal parts separated by another paint keep their
    // place in the stacking.
    if (last?.m === part.m && last.paints === part.paints) shapes.at(-1)!.push(part)
    else shapes.push([part])
  }
  return shapes.flatMap((same) => areaUnlessEmpty(uniteAreas(same), { ...same[0], top }))
}

/**
 * Falls back to simply joining the paths if they can't be united, so the shape isn't lost.
 */
function uniteAreas(areas: readonly { path: PathData }[]): PathData {
  const paths = areas.map(({ path }) => path)
  return unitePaths(kit(), paths) ?? joinPaths(paths)
}

/**
 * Adds the shapes one at a time to a set of faces that don't overlap. With a back square from x =
 * 0 to 10 and a front one from 5 to 15, the faces become 0 to 5 with the back look, then 5 to 10
 * and 10 to 15 with the front look.
 */
function divideShapes(engine: EngineInstance, shapes: readonly Area[]): Area[] {
  let faces: Area[] = []
  for (const shape of shapes) {
    const next: Area[] = []
    // What remains of the new shape after all faces it meets have been taken out of it.
    let rest: Area[] = [shape]
    for (const face of faces) {
      if (areBoundsDisjoint(face.box, shape.box)) {
        next.push(face)
        continue
      }
      // The overlap takes the look of the new shape, because that one lies in front.
      next.push(
        ...areaUnlessEmpty(combineAreas(face, shape, 'SUBTRACT'), face.shape),
        ...areaUnlessEmpty(combineAreas(face, shape, 'INTERSECT'), shape.shape),
      )
      rest = rest.flatMap((r) => areaUnlessEmpty(combineAreas(r, face, 'SUBTRACT'), shape.shape))
    }
    faces = [...next, ...rest]
    if (faces.length > MOST_FACES) engine.refuse({ code: 'too-large' })
  }
  // A face may consist of several pieces, such as a square cut in two by a bar. Each piece becomes
  // an area of its own.
  return faces.flatMap((f) => splitIntoShapes(f.path).flatMap((path) => areaUnlessEmpty(path, f.shape)))
}

/**
 * Cuts from each shape everything that lies in front of it, so the last shape stays whole.
 */
const trimCoveredParts = (shapes: readonly Area[]): Area[] =>
  shapes.flatMap((shape, i) => {
    let left: Area[] = [shape]
    for (const front of shapes.slice(i + 1))
      left = left.flatMap((l) => areaUnlessEmpty(combineAreas(l, front, 'SUBTRACT'), l.shape))
    return left
  })

/**
 * Unites areas whose paints are equal in content. The input must already be trimmed: a group takes
 * the place of its first area, which would change the picture if areas still overlapped.
 */
function mergeAreasByPaint(areas: readonly Area[]): Area[] {
  const groups = new Map<string, Area[]>()
  for (const area of areas) {
    const key = JSON.stringify(area.shape.paints)
    groups.set(key, [...(groups.get(key) ?? []), area])
  }
  return [...groups.values()].flatMap((group) => {
    const whole = unitePaths(
      kit(),
      group.map((a) => a.path),
    )
    // United pieces take their remaining look from the frontmost area of the group. If uniting
    // fails, the areas stay separate.
    return whole
      ? splitIntoShapes(whole).flatMap((path) => areaUnlessEmpty(path, group[group.length - 1].shape))
      : group
  })
}

/** Splits a path into its separate shapes, each with its holes. */
function splitIntoShapes(path: PathData): PathData[] {
  // Overlaps are removed first, so that one point is enough to tell whether a contour lies inside
  // another. Sorting by size puts every outer contour before its holes.
  const contours = contoursOf(removeOverlaps(kit(), path) ?? path)
    .filter((c) => c.curves.length > 0)
    .map((contour) => ({ contour, area: Math.abs(signedArea(contour)) }))
    .sort((a, b) => b.area - a.area)
  const out: { outer: Contour; area: number; holes: Contour[] }[] = []
  for (const { contour, area } of contours) {
    const [x, y] = middleOfLongestCurve(contour)
    // A contour inside a hole doesn't belong to the shape around that hole. For a ring with a dot
    // in its middle, with contour areas of 100, 64 and 4, the second becomes a hole of the first
    // and the third starts a new shape.
    const around = out.filter(
      (o) => contourContains(o.outer, x, y) && !o.holes.some((h) => contourContains(h, x, y)),
    )
    const home = around[around.length - 1]
    if (home) home.holes.push(contour)
    else out.push({ outer: contour, area, holes: [] })
  }
  // The even-odd rule keeps holes empty whichever way their contours run.
  return out.map((o) => pathFromContours([o.outer, ...o.holes], true))
}

/**
 * Drops straight curves no longer than `precision` and, on request, merges straight ones that are
 * nearly in line. Contours left with fewer than two curves disappear, so the result may be empty.
 */
function removeRedundantCurves(
  path: PathData,
  { precision, removeRedundantPoints }: PathfinderOptions,
): PathData {
  const contours = contoursOf(path).map((contour) => {
    let curves = contour.curves.filter((c) => Math.hypot(c.x3 - c.x0, c.y3 - c.y0) > precision || !c.straight)
    if (removeRedundantPoints) {
      curves = curves.reduce<typeof curves>((out, c) => {
        const last = out[out.length - 1]
        const length = Math.hypot(c.x3 - (last?.x0 ?? 0), c.y3 - (last?.y0 ?? 0)) || 1
        // Distance of the point between both curves from the line that would replace them. For (0,
        // 0) to (10, 0) to (20, 1) it is 10 / 20.02, about 0.5, so the point goes if `precision`
        // is at least that.
        const off =
          last && ((last.x3 - last.x0) * (c.y3 - last.y0) - (last.y3 - last.y0) * (c.x3 - last.x0)) / length
        if (last?.straight && c.straight && Math.abs(off) <= precision) {
          out[out.length - 1] = straightCurve(last.x0, last.y0, c.x3, c.y3)
        } else out.push(c)
        return out
      }, [])
    }
    // Removed curves leave gaps, so let each curve start at the end of the previous one.
    curves = curves.map((c, i) => {
      // The first curve follows the last one, which treats each contour as closed.
      const before = curves[(i + curves.length - 1) % curves.length]
      return { ...c, x0: before.x3, y0: before.y3, ...(c.straight ? { x1: before.x3, y1: before.y3 } : {}) }
    })
    return { ...contour, curves }
  })
  return pathFromContours(
    contours.filter((c) => c.curves.length > 1),
    path.evenOdd,
  )
}

type PathfinderOperation = 'DIVIDE' | 'TRIM' | 'MERGE' | 'CROP' | 'OUTLINE' | 'MINUS_BACK'

const KEEPS_STROKES = new Set<PathfinderOperation>(['DIVIDE', 'MINUS_BACK'])

function applyPathfinder(engine: EngineInstance, kind: PathfinderOperation, shapes: readonly Area[]): Area[] {
  switch (kind) {
    case 'DIVIDE':
      return divideShapes(engine, shapes)
    case 'TRIM':
      return trimCoveredParts(shapes)
    case 'MERGE':
      return mergeAreasByPaint(trimCoveredParts(shapes))
    // The front only serves as the edge and isn't part of the result. Without a usable edge
    // nothing remains, and the command is refused.
    case 'CROP': {
      const { back, front } = separateFrontLayer(shapes)
      const [edge] = areaUnlessEmpty(uniteAreas(front), front[0].shape)
      return edge
        ? trimCoveredParts(back).flatMap((s) => areaUnlessEmpty(combineAreas(s, edge, 'INTERSECT'), s.shape))
        : []
    }
    case 'MINUS_BACK': {
      const { back, front } = separateFrontLayer(shapes)
      return back.reduce(
        (left, each) => left.flatMap((l) => areaUnlessEmpty(combineAreas(l, each, 'SUBTRACT'), l.shape)),
        [...front],
      )
    }
    // OUTLINE keeps the shapes as they are. Its lines are cut at their crossings later, when the
    // network is stored.
    default:
      return [...shapes]
  }
}

/**
 * Separates the shapes of the frontmost layer from those behind it. If all shapes belong to one layer, `front` only
 * contains the frontmost shape.
 */
function separateFrontLayer(shapes: readonly Area[]): { back: readonly Area[]; front: readonly Area[] } {
  const { top } = shapes[shapes.length - 1].shape
  // Index 0 means that one layer holds all shapes, so `||` moves the split to the last shape.
  // Layers A, B, B split after the first shape; B, B, B split after the second.
  const first = shapes.findIndex(({ shape }) => shape.top === top) || shapes.length - 1
  return { back: shapes.slice(0, first), front: shapes.slice(first) }
}

/**
 * Returns the layer whose constraints a new shape takes over. `layer` is the shape's source inside the selected layer
 * `top`. Groups are skipped, because their constraints are stored in their children.
 */
const constraintSourceOf = (layer: Layer, top: DocNode): DocNode => {
  // The list runs from the layer upwards, so the slice ends with `top` and `findLast` picks the
  // outermost candidate.
  const ups = withAncestors(layer)
  const within = ups.slice(0, ups.indexOf(top) + 1) as DocNode[]
  return within.findLast((up) => !isGroup(visibleKindOf(up))) ?? top
}

/** Returns the paints, opacity and variable modes for a new layer that is made from a part of a shape. */
function appearanceOfPart({ layer, top, paints, isLine }: Shape, parent: DocNode): Partial<NodeChange> {
  const look = {
    ...appearanceWithInheritedOpacity(layer, top),
    ...variableModesToKeep(layer, parent),
    effects: [],
    fillPaints: [...paints],
  }
  // The area of a stroke is now filled, so the stroke's style becomes the fill style and no stroke
  // is left.
  if (isLine)
    return {
      ...look,
      styleIdForFill: look.styleIdForStrokeFill,
      strokePaints: [],
      styleIdForStrokeFill: undefined,
    }
  // Text and areas with their own fills don't use the layer's fill style.
  return paints === layer.get('fillPaints') ? look : { ...look, styleIdForFill: undefined }
}

const OPTIONS = {
  precision: optional(number('px')),
  removeRedundantPoints: optional(flag()),
  removeUnpainted: optional(flag()),
}

function createPathfinderCommand(kind: PathfinderOperation, label: string): Command {
  return defineLayerCommand(label, OPTIONS, (it, args, refs) => {
    const { min, max } = PATHFINDER_PRECISION_RANGE
    const given = { ...DEFAULT_PATHFINDER_OPTIONS, ...args }
    const options: PathfinderOptions = { ...given, precision: Math.min(max, Math.max(min, given.precision)) }
    const nodes = visibleLayersOrAll(withoutDescendants(resolveTargetLayers(it, refs)))
    const { parent, index, standing } = insertPositionInFront(it, nodes)
    // From the page to the new frame's parent, so that shapes from different parents can be
    // combined.
    const space = invert(childrenToPageMatrix(it, parent))
    const shapes = nodes.flatMap((node) => visibleShapesOf(node, multiply(space, it.doc.pageMatrix(node))))
    // Counts shapes rather than layers: a single layer with two shapes inside is enough.
    if (shapes.length < 2) it.refuse({ code: 'needs-two-shapes' })
    const areas = applyPathfinder(it, kind, shapes).filter(
      (a) => !options.removeUnpainted || a.shape.paints.some(isVisiblePaint),
    )
    if (areas.length === 0) it.refuse({ code: 'no-overlap' })
    return it.write(label, (write) => {
      // The identity transform lets the areas, which are in the parent's coordinates, go into the
      // frame unchanged.
      const group = write.create(
        parent,
        {
          ...standing,
          type: 'FRAME',
          name: label,
          resizeToFit: true,
          frameMaskDisabled: true,
          size: { x: 1, y: 1 },
          transform: IDENTITY_MATRIX,
        },
        index,
      )
      for (const area of areas) {
        const path = removeRedundantCurves(area.path, options)
        if (path.verbs.length === 0) continue
        const { layer, top, size, m } = area.shape
        const own = appearanceOfPart(area.shape, parent)
        const look: Partial<NodeChange> =
          kind === 'OUTLINE'
            ? {
                fillPaints: [],
                strokePaints: own.fillPaints,
                variableModeBySetMap: own.variableModeBySetMap,
                strokeWeight: 1,
                strokeAlign: 'CENTER',
              }
            : {
                ...own,
                ...(!KEEPS_STROKES.has(kind) && { strokePaints: [], styleIdForStrokeFill: undefined }),
              }
        const net = networkFromPath(path, kind !== 'OUTLINE')
        const fields = networkLayerFields(
          it.doc,
          kind === 'OUTLINE' ? splitSegmentsAtCrossings(net) : net,
          IDENTITY_MATRIX,
        )
        const { x: width, y: height } = fields.size!
        const unit = unitToBoxMatrix({ x: 0, y: 0, width, height }, look.strokeWeight)
        // From the new layer's unit square through the parent into the source layer. If the source
        // starts at x = 100 and the part spans 120 to 130, the box spans 20 to 30, and a gradient
        // continues across the parts.
        const box = multiply(invert(m), multiply(fields.transform!, unit))
        for (const name of ['fillPaints', 'strokePaints'] as const)
          look[name] = [...keepPaintsInPlace(look[name] ?? [], size, box)]
        write.create(group, {
          ...commonConstraintsOf([constraintSourceOf(layer, top)]),
          ...look,
          type: 'VECTOR',
          name: layer.get('name') || 'Vector',
          ...fields,
        })
      }
      // Parents are noted before the sources go. The sources are removed only now, because the
      // loop above still reads their names and paints.
      const left = parentsOf(nodes)
      for (const node of nodes) write.remove(node)
      removeEmptiedParents(write, left)
      it.select([group.key])
      return [group.key]
    })
  })
}

export function installPathfinderCommands(hooks: Hooks): void {
  Object.assign(hooks.commands, {
    PATHFINDER_DIVIDE: createPathfinderCommand('DIVIDE', 'Divide'),
    PATHFINDER_TRIM: createPathfinderCommand('TRIM', 'Trim'),
    PATHFINDER_MERGE: createPathfinderCommand('MERGE', 'Merge'),
    PATHFINDER_CROP: createPathfinderCommand('CROP', 'Crop'),
    PATHFINDER_OUTLINE: createPathfinderCommand('OUTLINE', 'Outline'),
    PATHFINDER_MINUS_BACK: createPathfinderCommand('MINUS_BACK', 'Minus back'),
  } satisfies Hooks['commands'])
}
