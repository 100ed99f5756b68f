import { isAutoLayoutMode } from '../../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX } from '../../../src/shared/geometry/matrix.ts'
import { emptyNetwork } from '../../../src/shared/look/network.ts'
import { nextLayerName } from '../../commands/free-name.ts'
import type { PointerInput } from '../../core-interfaces.ts'
import { boundingBoxOnPage, isRemoved, transformInParent } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import { fillClosedLoops, removeVerticesWithSegments, splitSegment } from '../../geom/network-edits.ts'
import { segmentsByVertex } from '../../geom/network-lines.ts'
import { addToAutoLayout } from '../../input/pick-layers.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Vector } from '../../layer.ts'
import { contrastingFillAt } from '../../text/default-fill.ts'
import { networkLayerFields } from '../network.ts'
import { containerAt, EditedPath } from './edited-path.ts'
import { type Drag, GestureUndoStep, snapTo45Degrees } from './gesture.ts'
import { pickPathPart } from './pick.ts'
import type { VectorEdit } from './vector-edit.ts'

export const ADD_POINT_LABEL = 'Add point'

/**
 * The path that the pen is drawing: the vertex from which it continues, and the handle (`out`) for the next segment.
 */
export interface PenPath {
  path: EditedPath
  vertex: number
  out: Vector
}

/**
 * A drag with the pen tool, from press to release. The press adds a point, continues or closes a path, or splits a
 * segment. Dragging pulls handles out of the point.
 */
export class PenDrag implements Drag {
  private constructor(
    private readonly edit: VectorEdit,
    private readonly step: GestureUndoStep,
    private readonly path: EditedPath,
    private readonly vertex: number,
    /** Index of the segment that this press has added, or -1 */
    private readonly arriving: number,
    private readonly before: PenPath | null,
  ) {}

  static begin(edit: VectorEdit, e: PointerInput): Drag | null {
    const hit = pickPathPart(edit.paths, e.page)
    const { running } = edit
    if (hit?.kind === 'point' && e.alt) return removePoint(edit, hit.path, hit.vertex)
    if (hit?.kind === 'point' && running?.path === hit.path && running.vertex === hit.vertex) {
      // Pressing the last point again ends the path.
      edit.endPenPath()
      edit.emitStateAndRedraw()
      return null
    }
    const step = GestureUndoStep.begin(edit.it, ADD_POINT_LABEL)
    if (!step) return null
    let path = running?.path ?? (hit && hit.kind !== 'handle' ? hit.path : null) ?? edit.paths[0] ?? null
    const onto = hit && hit.kind !== 'handle' && (!running || hit.path === running.path) ? hit : null
    if (onto) path = onto.path
    path ??= createPathLayer(edit, step, e.page)
    const { net } = path
    let vertex: number
    if (onto?.kind === 'point') vertex = onto.vertex
    else if (onto?.kind === 'segment') vertex = splitSegment(net, onto.segment, onto.t)
    else {
      const last = running
        ? edit.toPage(path, net.vertices[running.vertex].x, net.vertices[running.vertex].y)
        : null
      const p = path.toLayer(e.shift && last ? snapTo45Degrees(last, e.page) : edit.snapPoint(e.page))
      vertex = net.vertices.push({ x: p.x, y: p.y, style: 0 }) - 1
      if (running && segmentsByVertex(net)[running.vertex].length === 1)
        path.moveStrokeCap(running.vertex, vertex)
    }
    let arriving = -1
    if (running && running.vertex !== vertex) {
      const { x, y } = running.out
      // If the pen connects to an open end with a smooth handle, the new segment continues the curve in the direction
      // of this handle.
      const back =
        onto?.kind === 'point' && segmentsByVertex(net)[vertex].length === 1
          ? smoothOutgoingHandle(path, vertex)
          : { x: 0, y: 0 }
      arriving =
        net.segments.push({ a: running.vertex, b: vertex, ax: x, ay: y, bx: back.x, by: back.y, style: 0 }) -
        1
      if (onto) fillClosedLoops(net, new Set([arriving]))
    }
    // Connecting to an existing point or segment ends the current path. If the pen isn't drawing, a click on an open
    // end continues the path from there.
    const ends = onto !== null && arriving >= 0
    const continues = onto?.kind === 'point' && !running && segmentsByVertex(net)[vertex].length === 1
    path.vertices.clear()
    path.vertices.add(vertex)
    path.writeToLayer(step.write, false)
    edit.running =
      ends || (onto?.kind === 'segment' && !running) ? null : { path, vertex, out: { x: 0, y: 0 } }
    if (continues) edit.running = { path, vertex, out: smoothOutgoingHandle(path, vertex) }
    edit.emitStateAndRedraw()
    return new PenDrag(edit, step, path, vertex, arriving, running)
  }

  move(e: PointerInput): void {
    const { path, vertex, arriving } = this
    const v = path.net.vertices[vertex]
    const p = path.toLayer(e.page)
    const to = e.shift ? snapTo45Degrees(v, p) : p
    const out = { x: to.x - v.x, y: to.y - v.y }
    if (Math.hypot(out.x, out.y) < 3 * path.pixelSize) return
    path.setMirroring(vertex, e.alt ? 'NONE' : 'SYMMETRIC')
    if (arriving >= 0 && !e.alt) path.moveHandle(arriving, true, -out.x, -out.y, false)
    if (this.edit.running) this.edit.running.out = out
    path.writeToLayer(this.step.write, false)
    this.edit.emitStateAndRedraw()
  }

  release(): void {
    const at = this.path.net.vertices[this.vertex]
    const { running } = this.edit
    const kept = running && { ...running }
    this.path.writeToLayer(this.step.write, true)
    this.step.commit()
    // Writing the path to the layer changes its coordinates but not its vertex indexes, so the pen can continue from
    // the same vertex.
    if (kept && at) this.edit.running = kept
    this.edit.rememberPenEnd(this.path)
    this.edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.step.cancel()
    this.edit.running = this.before
    this.edit.reloadPaths()
  }
}

/**
 * Returns the handle with which a new segment continues a curve smoothly beyond its end. Returns zero if the end is a
 * corner.
 */
function smoothOutgoingHandle(path: EditedPath, vertex: number): Vector {
  const index = path.net.segments.findIndex((s) => s.a === vertex || s.b === vertex)
  if (index < 0 || path.mirroringOf(vertex) === 'NONE') return { x: 0, y: 0 }
  const t = path.tangent(index, path.net.segments[index].b === vertex)
  return { x: -t.x, y: -t.y }
}

function createPathLayer(edit: VectorEdit, step: GestureUndoStep, pagePoint: Vector): EditedPath {
  const { it } = edit
  const parent = containerAt(it, pagePoint)
  if (!parent) throw new Error('There is no page to draw on')
  const place = transformInParent(parent, { ...IDENTITY_MATRIX, m02: pagePoint.x, m12: pagePoint.y })
  const node = step.write.create(parent, {
    type: 'VECTOR',
    name: nextLayerName(it, 'Vector'),
    ...networkLayerFields(it.doc, emptyNetwork(), place),
    fillPaints: [],
    strokePaints: contrastingFillAt(it, pagePoint),
    strokeWeight: 1,
    strokeAlign: 'CENTER',
    // Auto layout would move the path after each new point. Position it absolutely while it is being drawn.
    ...(isAutoLayoutMode(parent.get('stackMode')) && { stackPositioning: 'ABSOLUTE' }),
  })
  edit.createdLayers.add(node)
  it.updateDerivedState()
  const path = new EditedPath(it, node)
  edit.paths.push(path)
  it.select([node.key])
  return path
}

/** Returns the new paths that are still positioned absolutely although their parent uses auto layout. */
export const absolutePathsInAutoLayout = (layers: Iterable<DocNode>): DocNode[] =>
  [...layers].filter(
    (node) =>
      !isRemoved(node) &&
      node.rec.stackPositioning === 'ABSOLUTE' &&
      isAutoLayoutMode(node.parent?.get('stackMode')),
  )

/**
 * Adds paths drawn with the pen to the auto layout of their parent once they are finished. This isn't part of any undo
 * step, so a path stays in the layout when the user undoes some of its points.
 */
export function placePathsInAutoLayout(engine: EngineInstance, layers: Iterable<DocNode>): void {
  const drawn = absolutePathsInAutoLayout(layers)
  if (drawn.length === 0 || engine.busy || engine.readOnly) return
  engine.writeSystem((write) => {
    for (const node of drawn) {
      const { x, y, width, height } = boundingBoxOnPage(node)
      addToAutoLayout(engine, write, node, { x: x + width / 2, y: y + height / 2 })
    }
  })
}

function removePoint(edit: VectorEdit, path: EditedPath, vertex: number): null {
  const step = GestureUndoStep.begin(edit.it, 'Delete points')
  if (!step) return null
  path.net = removeVerticesWithSegments(
    path.networkWithMovedCaps((each) => each === vertex),
    new Set([vertex]),
  )
  edit.running = null
  // Removing a vertex shifts the indexes of the following ones, so clear the selection.
  edit.deselectPoints()
  path.writeToLayer(step.write, true)
  step.commit()
  edit.forgetMissingLayers()
  edit.emitStateAndRedraw()
  return null
}
