/*
 * Commands for editing the points of a path, and for joining and splitting paths as whole layers.
 * The point commands need a selection in the running vector edit and hand `changePaths` a callback
 * that returns a new network, or null for a path with too few selected points. Join first looks
 * for two selected open ends in that edit and otherwise works on the target layers, connecting
 * ends the same way in both cases. Join and split of layers build their networks first and write
 * layers, removals and selection inside one `engine.write` call.
 */
import {
  type ArgumentShape,
  type ArgumentValues,
  number,
  oneOf,
  optional,
} from '../../../src/shared/calls/arguments.ts'
import { invert, multiply, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import type { VectorNetwork } from '../../../src/shared/look/network.ts'
import { HANDLE_MIRRORING_MODES } from '../../../src/shared/look/option-ranges.ts'
import { maxOf, minOf } from '../../../src/shared/min-max.ts'
import { defineCommand, defineLayerCommand } from '../../commands/command.ts'
import type { DocNode } from '../../doc/node.ts'
import { endVertices, fillClosedLoops, mergeVertices, removeSegments } from '../../geom/network-edits.ts'
import { unbranchedLines } from '../../geom/network-lines.ts'
import type { Command, Hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import { networkOf } from '../../look/outline.ts'
import { parentsOf, removeEmptiedParents } from '../booleans.ts'
import { combineNetworks, networkLayerFields, transformNetwork } from '../network.ts'
import { withPaintsKeptInPlace } from '../paints-in-new-box.ts'
import { editableNetwork, StyleTable } from '../path-styles.ts'
import { indexInParent, resolveTargetLayers } from '../target-layers.ts'
import type { EditedPath } from './edited-path.ts'
import { VectorEdit } from './vector-edit.ts'

/** Returns the current vector edit if any points are selected in it, or else null. */
function editWithSelectedPoints(engine: EngineInstance): VectorEdit | null {
  return engine.mode instanceof VectorEdit && engine.mode.paths.some((p) => p.vertices.size > 0)
    ? engine.mode
    : null
}

const requireSelectedPoints = (engine: EngineInstance): VectorEdit =>
  editWithSelectedPoints(engine) ?? engine.refuse({ code: 'nothing-selected' })

/**
 * The same check decides whether the command is available and guards the run itself, so `run` can
 * rely on at least one path having selected points. Other paths of the edit may still have none.
 */
const pointCommand = <S extends ArgumentShape>(
  label: string,
  takes: S,
  run: (edit: VectorEdit, args: ArgumentValues<S>) => void,
): Command =>
  defineCommand(
    label,
    takes,
    (it, args) => run(requireSelectedPoints(it), args),
    (it) => editWithSelectedPoints(it) !== null,
  )

/**
 * Returns a copy of the path with its selected points changed. `change` modifies their positions, which are in the
 * coordinates of the layer's parent.
 */
function movePoints(
  path: EditedPath,
  change: (points: { i: number; x: number; y: number }[]) => void,
): VectorNetwork {
  const { transform } = path.node.laid
  const net = path.snapshot()
  // Each point carries its vertex index, so `change` must edit the objects in place; replacing
  // them has no effect on the network.
  const points = [...path.vertices].map((i) => ({
    i,
    ...transformPoint(transform, net.vertices[i].x, net.vertices[i].y),
  }))
  change(points)
  const back = invert(transform)
  // Handles are stored as offsets from their vertex, so the segments need no update when a vertex
  // moves.
  for (const p of points) Object.assign(net.vertices[p.i], transformPoint(back, p.x, p.y))
  return net
}

const POINT = {
  x: optional(number('where the leftmost comes to lie, in the space around the layer')),
  y: optional(number('the same for the topmost')),
  cornerRadius: optional(number('px')),
}

const commands: Hooks['commands'] = {
  VECTOR_SET_POINTS: pointCommand('Move points', POINT, (edit, { x, y, cornerRadius }) => {
    // Null means that no radius was given, which keeps 0 usable as a real value that makes corners
    // sharp. Negative values become 0.
    const radius = cornerRadius === undefined ? null : Math.max(0, cornerRadius)
    edit.changePaths(radius === null ? 'Move points' : 'Corner radius', (path) => {
      if (path.vertices.size === 0) return null
      const net = movePoints(path, (points) => {
        const left = minOf(points.map((p) => p.x))
        const top = minOf(points.map((p) => p.y))
        // All points shift by the same amount, which keeps their arrangement. With points at x 10
        // and 30 and a requested x of 25, `left` is 10, so they move by 15 to 25 and 45.
        for (const p of points) {
          if (x !== undefined) p.x += x - left
          if (y !== undefined) p.y += y - top
        }
      })
      if (radius !== null) {
        for (const i of path.vertices) {
          // A vertex holds the number of a style in the path's table, not the radius itself.
          // Giving it another number leaves unselected points that share the old style unchanged.
          net.vertices[i].style = path.table.findOrAddStyle(net.vertices[i].style, { cornerRadius: radius })
        }
      }
      return net
    })
  }),
  VECTOR_SET_MIRRORING: pointCommand(
    'Mirroring',
    { mirroring: oneOf(...HANDLE_MIRRORING_MODES) },
    (edit, { mirroring: kind }) => {
      edit.changePaths('Mirroring', (path) => {
        if (path.vertices.size === 0) return null
        for (const vertex of path.vertices) {
          // The mode has to be set before the handle is moved below, because `moveHandle` adjusts
          // the opposite handle according to the current mode.
          path.setMirroring(vertex, kind)
          const segment = path.net.segments.findIndex((s) => s.a === vertex || s.b === vertex)
          if (segment < 0) continue
          const atEnd = path.net.segments[segment].b === vertex
          const t = path.tangent(segment, atEnd)
          // Moves the handle to where it already is, just so that the opposite one follows the new
          // mode. The first segment found at the vertex acts as the model; if its handle has no
          // length, there is nothing to mirror and both stay as they are.
          if (t.x || t.y) path.moveHandle(segment, atEnd, t.x, t.y, false)
        }
        return path.net
      })
    },
  ),
  VECTOR_ALIGN_POINTS: pointCommand(
    'Align points',
    { align: oneOf('LEFT', 'HORIZONTAL_CENTER', 'RIGHT', 'TOP', 'VERTICAL_CENTER', 'BOTTOM') },
    (edit, { align }) => {
      edit.changePaths('Align points', (path) => {
        if (path.vertices.size < 2) return null
        return movePoints(path, (points) => {
          const [xs, ys] = [points.map((p) => p.x), points.map((p) => p.y)]
          const [x0, x1] = [minOf(xs), maxOf(xs)]
          const [y0, y1] = [minOf(ys), maxOf(ys)]
          // Only one of the two lookups finds a value, the other gives undefined and leaves that
          // axis alone. For points at x 10 and 30, HORIZONTAL_CENTER gives x 20 and keeps each y.
          // The `??` matters because 0 is a valid position.
          const x = { LEFT: x0, HORIZONTAL_CENTER: (x0 + x1) / 2, RIGHT: x1 }[align as string]
          const y = { TOP: y0, VERTICAL_CENTER: (y0 + y1) / 2, BOTTOM: y1 }[align as string]
          for (const p of points) {
            p.x = x ?? p.x
            p.y = y ?? p.y
          }
        })
      })
    },
  ),
  VECTOR_DELETE_AND_HEAL: pointCommand('Delete and heal', {}, (edit) => edit.deleteSelection(true)),
  VECTOR_JOIN: defineLayerCommand('Join', {}, (it, _args, refs) => {
    const edit = it.mode instanceof VectorEdit ? it.mode : null
    // Exactly two of the selected points must be open ends of the same path. Selected points that
    // aren't ends don't count against this.
    const path = edit?.paths.find(
      (p) => [...p.vertices].filter((v) => endVertices(p.net).includes(v)).length === 2,
    )
    if (edit && path) {
      // Sorted so that `a` is the lower index, which stays valid when the merge removes a vertex.
      const [a, b] = [...path.vertices].filter((v) => endVertices(path.net).includes(v)).sort((x, y) => x - y)
      edit.changePaths('Join', (p) => {
        if (p !== path) return null
        const net = connectEnds(p.net, a, b)
        // If two points were merged into one, the indexes after the second have shifted. Select only the merged point.
        if (net.vertices.length < p.net.vertices.length) {
          p.vertices.clear()
          p.vertices.add(a)
        }
        return net
      })
      return
    }
    return joinPathLayers(it, resolveTargetLayers(it, refs))
  }),
  VECTOR_SPLIT: defineLayerCommand('Split', {}, (it, _args, refs) =>
    splitDisconnectedPaths(it, resolveTargetLayers(it, refs)),
  ),
}

/**
 * Connects two open ends. Ends less than one unit apart are merged into one point, others are connected by a straight
 * line.
 */
function connectEnds(source: VectorNetwork, a: number, b: number): VectorNetwork {
  const [p, q] = [source.vertices[a], source.vertices[b]]
  // The limit is exclusive: ends 0.8 apart become one point, while ends exactly 1 apart get a line
  // between them.
  if (Math.hypot(p.x - q.x, p.y - q.y) < 1) return withFilledLoops(mergeVertices(source, a, b))
  const segments = [...source.segments, { a, b, ax: 0, ay: 0, bx: 0, by: 0, style: 0 }]
  return withFilledLoops({ ...source, segments })
}

function withFilledLoops(net: VectorNetwork): VectorNetwork {
  // `fillClosedLoops` changes the network it is given, so it gets a new regions array and the
  // caller's network keeps its own.
  const regions = [...net.regions]
  const next = { ...net, regions }
  fillClosedLoops(next, new Set(net.segments.keys()))
  return next
}

function joinPathLayers(engine: EngineInstance, nodes: readonly DocNode[]): string[] {
  const open = nodes.filter(
    (n) =>
      endVertices(networkOf(n) ?? editableNetwork(n) ?? { vertices: [], segments: [], regions: [] }).length >
      0,
  )
  if (open.length === 0) engine.refuse({ code: 'needs-path' })
  // The last open layer in the list survives: it receives the joined path, and the other open
  // layers are removed. All networks are therefore converted to its coordinates, by way of the
  // page.
  const front = open[open.length - 1]
  const home = invert(engine.doc.pageMatrix(front))
  const styles = new StyleTable(null)
  let net = combineNetworks(
    open.map((n) => ({
      // Style numbers are only meaningful within one layer's table. Each style is entered into a
      // shared table, so that equal numbers from different layers don't get mixed up.
      styleOf: (style) => styles.findOrAddStyle(0, { ...new StyleTable(n).entry(style) }),
      net: transformNetwork(
        networkOf(n) ?? (editableNetwork(n) as VectorNetwork),
        multiply(home, engine.doc.pageMatrix(n)),
      ),
    })),
  )
  // Connect the nearest ends of different pieces first. If only one layer is selected, connect its two nearest ends.
  for (let left = Math.max(1, open.length - 1); left > 0; left--) {
    // Ends and pieces are worked out anew in each round, since a connection uses up two ends and a
    // merge also shifts vertex indexes. Three layers take two rounds, a single layer takes one.
    const ends = endVertices(net)
    const piece = new Map<number, number>()
    unbranchedLines(net).forEach((c, i) => {
      for (const v of c.vertices) piece.set(v, i)
    })
    let best: [number, number] | null = null
    let distance = Infinity
    for (const a of ends) {
      for (const b of ends) {
        // `a >= b` skips a point paired with itself and the second copy of each pair. With several
        // layers, ends of the same piece are skipped too, or a short gap would close a piece on
        // itself instead of linking it to another.
        if (a >= b || (open.length > 1 && piece.get(a) === piece.get(b))) continue
        const d = Math.hypot(net.vertices[a].x - net.vertices[b].x, net.vertices[a].y - net.vertices[b].y)
        if (d < distance) [best, distance] = [[a, b], d]
      }
    }
    if (!best) break
    net = connectEnds(net, ...best)
  }
  return engine.write('Join', (write) => {
    const fields = networkLayerFields(engine.doc, net, front.laid.transform, styles.usedStyles(net))
    // The front layer may have been another kind of shape whose network was derived, so its type
    // is set along with the new fields.
    write.set(front, { ...withPaintsKeptInPlace(front, fields), type: 'VECTOR' })
    // The parents are collected while the layers are still in place, before the loop removes them.
    const left = parentsOf(open)
    for (const node of open) if (node !== front) write.remove(node)
    removeEmptiedParents(write, left)
    engine.select([front.key])
    return [front.key]
  })
}

/** Turns each connected piece of a path into a separate layer. */
function splitDisconnectedPaths(engine: EngineInstance, nodes: readonly DocNode[]): string[] {
  const parts = nodes.map((node) => ({ node, groups: connectedSegmentGroups(networkOf(node)) }))
  if (parts.every((p) => p.groups.length < 2)) engine.refuse({ code: 'nothing-to-apply' })
  return engine.write('Split', (write) => {
    const made = parts.flatMap(({ node, groups }) => {
      // In a mixed selection, a layer in one piece is left untouched but stays in the resulting
      // selection.
      if (groups.length < 2) return [node.key]
      const table = new StyleTable(node)
      const net = networkOf(node) as VectorNetwork
      const { transform } = node.laid
      const pieces = groups.map((group) => {
        // `removeSegments` takes what to drop, so this is the complement of the group: for group
        // [0, 2] of four segments it is {1, 3}.
        const gone = new Set(net.segments.keys())
        for (const s of group) gone.delete(s)
        const piece = removeSegments(net, gone)
        return withPaintsKeptInPlace(
          node,
          networkLayerFields(engine.doc, piece, transform, table.usedStyles(piece)),
        )
      })
      // The original layer keeps the first piece, and each other piece gets a copy of the layer. Create the copies
      // before the original layer is changed.
      const copies = pieces.slice(1).map((fields, i) => {
        // Copies go directly after the original in piece order: with the original at index 4, they
        // land at 5, 6 and so on.
        const [copy] = write.copy([node], node.parent!, indexInParent(node) + i + 1)
        write.set(copy, fields)
        return copy.key
      })
      write.set(node, pieces[0])
      return [node.key, ...copies]
    })
    engine.select(made)
    return made
  })
}

/**
 * Groups segment indexes by connection, using a union-find over the vertices. Segments 0–1, 1–2
 * and 3–4 give [[0, 1], [2]]. Vertices without a segment form no group.
 */
function connectedSegmentGroups(net: VectorNetwork | null): number[][] {
  if (!net) return []
  const home = net.vertices.map((_, i) => i)
  const find = (v: number): number => {
    // Points each visited vertex at its grandparent on the way up, which keeps later searches
    // short.
    while (home[v] !== v) v = home[v] = home[home[v]]
    return v
  }
  for (const s of net.segments) home[find(s.a)] = find(s.b)
  // Keep all outlines of a region together, so that a hole stays with the shape around it.
  for (const r of net.regions) {
    // A loop lists segment indexes. One vertex of its first segment is enough, as the segments of
    // a loop are already joined to each other.
    const [first, ...others] = r.loops.map((l) => net.segments[l[0]].a)
    for (const v of others) home[find(v)] = find(first)
  }
  const pieces = new Map<number, number[]>()
  net.segments.forEach((s, i) => {
    const root = find(s.a)
    pieces.set(root, [...(pieces.get(root) ?? []), i])
  })
  // A Map keeps insertion order, so the group containing segment 0 comes first, and that is the
  // piece the original layer keeps.
  return [...pieces.values()]
}

export function installPointCommands(hooks: Hooks): void {
  Object.assign(hooks.commands, commands)
}
