import { flag, number, optional } from '../../src/shared/calls/args.ts'
import { isGroup } from '../../src/shared/document/kinds.ts'
import { IDENTITY, invert, multiply } from '../../src/shared/geometry/matrix.ts'
import {
  DEFAULT_PATHFINDER,
  PATHFINDER_PRECISION,
  type PathfinderOptions,
} from '../../src/shared/look/constants.ts'
import {
  type Bounds,
  joinPaths,
  type PathData,
  pathBounds,
  transformPath,
} from '../../src/shared/look/path.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import { layerCommand } from '../commands/command.ts'
import { placeInFront } from '../commands/in-front.ts'
import { outermost } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { type Contour, contourPath, contoursOf, signedArea, straightCurve } from '../geom/contour.ts'
import { splitCrossings } from '../geom/faces.ts'
import { combined, holds, ownPoint, type PathOperation, simplified, united } from '../geom/ops.ts'
import type { Command, Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Matrix } from '../layer.ts'
import { tiesOf } from '../layout/standing.ts'
import { kit } from '../look/kit.ts'
import { isShown } from '../look/paints.ts'
import { dropEmptied, parentsOf, spaceIn } from './booleans.ts'
import { flatParts } from './flatten.ts'
import { fromUnit, inOtherBox } from './in-other-box.ts'
import { fittedFields, networkOfPath } from './network.ts'
import { lookOf, targetsOf } from './targets.ts'

/** More areas than this are refused: each pair of shapes costs a third of a millisecond. */
const MOST_FACES = 2000

/** A shape, or a part of one, in the space of what they will lie in. */
interface Area {
  path: PathData
  /** Whose look it takes */
  node: DocNode
  box: Bounds
}

const areaOf = (path: PathData | null, node: DocNode): Area[] => {
  const box = path && pathBounds(path)
  return path && box && box.x1 - box.x0 > 1e-4 && box.y1 - box.y0 > 1e-4 ? [{ path, node, box }] : []
}

const apart = (a: Bounds, b: Bounds): boolean => a.x1 <= b.x0 || b.x1 <= a.x0 || a.y1 <= b.y0 || b.y1 <= a.y0

function cut(a: Area, b: Area, op: PathOperation): PathData | null {
  if (apart(a.box, b.box)) return op === 'INTERSECT' ? null : a.path
  const result = combined(kit(), a.path, b.path, op)
  return result?.verbs.length ? result : null
}

/** Leaves of groups count one by one: they are what people see as shapes. */
const leaves = (node: DocNode): DocNode[] =>
  !node.get('visible') ? [] : isGroup(node) ? node.nodes.flatMap(leaves) : [node]

function shapesOf(it: EngineInstance, nodes: readonly DocNode[], around: Matrix): Area[] {
  const space = invert(around)
  return nodes.flatMap(leaves).flatMap((node) => {
    const paths = flatParts(node, it.doc.pageMatrix(node), false).map((p) => transformPath(p.path, space))
    return areaOf(united(kit(), paths) ?? joinPaths(paths), node)
  })
}

function divided(it: EngineInstance, shapes: readonly Area[]): Area[] {
  let faces: Area[] = []
  for (const shape of shapes) {
    const next: Area[] = []
    let rest: Area[] = [shape]
    for (const face of faces) {
      if (apart(face.box, shape.box)) {
        next.push(face)
        continue
      }
      next.push(
        ...areaOf(cut(face, shape, 'SUBTRACT'), face.node),
        ...areaOf(cut(face, shape, 'INTERSECT'), shape.node),
      )
      rest = rest.flatMap((r) => areaOf(cut(r, face, 'SUBTRACT'), shape.node))
    }
    faces = [...next, ...rest]
    if (faces.length > MOST_FACES) it.refuse({ code: 'too-large' })
  }
  return faces.flatMap((f) => pieces(f.path).flatMap((path) => areaOf(path, f.node)))
}

const trimmed = (shapes: readonly Area[]): Area[] =>
  shapes.flatMap((shape, i) => {
    let left: Area[] = [shape]
    for (const front of shapes.slice(i + 1))
      left = left.flatMap((l) => areaOf(cut(l, front, 'SUBTRACT'), l.node))
    return left
  })

function merged(areas: readonly Area[]): Area[] {
  const groups = new Map<string, Area[]>()
  for (const area of areas) {
    const key = JSON.stringify(area.node.get('fillPaints'))
    groups.set(key, [...(groups.get(key) ?? []), area])
  }
  return [...groups.values()].flatMap((group) => {
    const whole = united(
      kit(),
      group.map((a) => a.path),
    )
    return whole ? pieces(whole).flatMap((path) => areaOf(path, group[group.length - 1].node)) : group
  })
}

/** Loops that lie apart, each with its holes. */
function pieces(path: PathData): PathData[] {
  const contours = contoursOf(simplified(kit(), path) ?? path)
    .filter((c) => c.curves.length > 0)
    .map((contour) => ({ contour, area: Math.abs(signedArea(contour)) }))
    .sort((a, b) => b.area - a.area)
  const out: { outer: Contour; area: number; holes: Contour[] }[] = []
  for (const { contour, area } of contours) {
    const [x, y] = ownPoint(contour)
    const around = out.filter((o) => holds(o.outer, x, y) && !o.holes.some((h) => holds(h, x, y)))
    const home = around[around.length - 1]
    if (home) home.holes.push(contour)
    else out.push({ outer: contour, area, holes: [] })
  }
  return out.map((o) => contourPath([o.outer, ...o.holes], true))
}

function cleaned(path: PathData, { precision, removeRedundantPoints }: PathfinderOptions): PathData {
  const contours = contoursOf(path).map((contour) => {
    let curves = contour.curves.filter((c) => Math.hypot(c.x3 - c.x0, c.y3 - c.y0) > precision || !c.straight)
    if (removeRedundantPoints) {
      curves = curves.reduce<typeof curves>((out, c) => {
        const last = out[out.length - 1]
        const length = Math.hypot(c.x3 - (last?.x0 ?? 0), c.y3 - (last?.y0 ?? 0)) || 1
        const off =
          last && ((last.x3 - last.x0) * (c.y3 - last.y0) - (last.y3 - last.y0) * (c.x3 - last.x0)) / length
        if (last?.straight && c.straight && Math.abs(off) <= precision) {
          out[out.length - 1] = straightCurve(last.x0, last.y0, c.x3, c.y3)
        } else out.push(c)
        return out
      }, [])
    }
    // What lay between two kept curves is gone: each begins where the one before it ends.
    curves = curves.map((c, i) => {
      const before = curves[(i + curves.length - 1) % curves.length]
      return { ...c, x0: before.x3, y0: before.y3, ...(c.straight ? { x1: before.x3, y1: before.y3 } : {}) }
    })
    return { ...contour, curves }
  })
  return contourPath(
    contours.filter((c) => c.curves.length > 1),
    path.evenOdd,
  )
}

type Kind = 'DIVIDE' | 'TRIM' | 'MERGE' | 'CROP' | 'OUTLINE' | 'MINUS_BACK'

const KEEPS_STROKES = new Set<Kind>(['DIVIDE', 'MINUS_BACK'])

function areasFor(it: EngineInstance, kind: Kind, shapes: readonly Area[]): Area[] {
  const front = shapes[shapes.length - 1]
  switch (kind) {
    case 'DIVIDE':
      return divided(it, shapes)
    case 'TRIM':
      return trimmed(shapes)
    case 'MERGE':
      return merged(trimmed(shapes))
    case 'CROP':
      return trimmed(shapes.slice(0, -1)).flatMap((s) => areaOf(cut(s, front, 'INTERSECT'), s.node))
    case 'MINUS_BACK':
      return shapes
        .slice(0, -1)
        .reduce((left, back) => left.flatMap((l) => areaOf(cut(l, back, 'SUBTRACT'), front.node)), [front])
    default:
      return [...shapes]
  }
}

const OPTIONS = {
  precision: optional(number('px')),
  removeRedundantPoints: optional(flag()),
  removeUnpainted: optional(flag()),
}

function pathfinder(kind: Kind, label: string): Command {
  return layerCommand(label, OPTIONS, (it, args, refs) => {
    const { min, max } = PATHFINDER_PRECISION
    const given = { ...DEFAULT_PATHFINDER, ...args }
    const options: PathfinderOptions = { ...given, precision: Math.min(max, Math.max(min, given.precision)) }
    const nodes = outermost(targetsOf(it, refs))
    const { parent, index, standing } = placeInFront(it, nodes)
    const around = spaceIn(it, parent)
    const shapes = shapesOf(it, nodes, around)
    if (shapes.length < 2) it.refuse({ code: 'needs-two-shapes' })
    const areas = areasFor(it, kind, shapes).filter(
      (a) => !options.removeUnpainted || a.node.get('fillPaints').some(isShown),
    )
    if (areas.length === 0) it.refuse({ code: 'no-overlap' })
    return it.write(label, (write) => {
      const group = write.create(
        parent,
        {
          ...standing,
          type: 'FRAME',
          name: label,
          resizeToFit: true,
          frameMaskDisabled: true,
          size: { x: 1, y: 1 },
          transform: IDENTITY,
        },
        index,
      )
      for (const area of areas) {
        const path = cleaned(area.path, options)
        if (path.verbs.length === 0) continue
        const look: Partial<NodeChange> =
          kind === 'OUTLINE'
            ? {
                fillPaints: [],
                strokePaints: [...area.node.get('fillPaints')],
                strokeWeight: 1,
                strokeAlign: 'CENTER',
              }
            : {
                ...lookOf(area.node),
                effects: [],
                ...(!KEEPS_STROKES.has(kind) && { strokePaints: [], styleIdForStrokeFill: undefined }),
              }
        const net = networkOfPath(path, kind !== 'OUTLINE')
        const fields = fittedFields(it.doc, kind === 'OUTLINE' ? splitCrossings(net) : net, IDENTITY)
        const { x: width, y: height } = fields.size!
        const box = multiply(fields.transform!, fromUnit({ x: 0, y: 0, width, height }))
        const into = multiply(invert(it.doc.pageMatrix(area.node)), around)
        for (const name of ['fillPaints', 'strokePaints'] as const)
          look[name] = [...inOtherBox(look[name] ?? [], area.node.laid.size, multiply(into, box))]
        write.create(group, {
          ...tiesOf([area.node]),
          ...look,
          type: 'VECTOR',
          name: area.node.get('name') || 'Vector',
          ...fields,
        })
      }
      const left = parentsOf(nodes)
      for (const node of nodes) write.remove(node)
      dropEmptied(write, left)
      it.select([group.key])
      return [group.key]
    })
  })
}

export function installPathfinder(hooks: Hooks): void {
  Object.assign(hooks.commands, {
    PATHFINDER_DIVIDE: pathfinder('DIVIDE', 'Divide'),
    PATHFINDER_TRIM: pathfinder('TRIM', 'Trim'),
    PATHFINDER_MERGE: pathfinder('MERGE', 'Merge'),
    PATHFINDER_CROP: pathfinder('CROP', 'Crop'),
    PATHFINDER_OUTLINE: pathfinder('OUTLINE', 'Outline'),
    PATHFINDER_MINUS_BACK: pathfinder('MINUS_BACK', 'Minus back'),
  } satisfies Hooks['commands'])
}
