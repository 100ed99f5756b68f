import { IDENTITY_MATRIX, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import type { VectorNetwork } from '../../../src/shared/look/network.ts'
import type { ChromePen, InputMode, KeyInput, PointerInput } from '../../core-interfaces.ts'
import { hasLeftPage } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import { OK, PointerType, VECTOR_TOOLS, type VectorTool } from '../../engine.ts'
import { removeSegments, removeVertexAndJoin, removeVerticesWithSegments } from '../../geom/network-edits.ts'
import { Snapping } from '../../input/snapping.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Vector } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import { FillAreasDrag } from './bucket.ts'
import { BuildShapeDrag } from './builder.ts'
import { CutDrag, EraseDrag } from './cut.ts'
import { drawVectorEdit } from './draw.ts'
import { EditedPath } from './edited-path.ts'
import type { Drag } from './gesture.ts'
import {
  ADD_POINT_LABEL,
  absolutePathsInAutoLayout,
  PenDrag,
  type PenPath,
  placePathsInAutoLayout,
} from './pen.ts'
import { pickPathPart } from './pick.ts'
import { BendDrag, MoveHandleDrag, MovePointsDrag, SelectPointsDrag, verticesToMove } from './point-drags.ts'
import {
  remapSelectedWidthPoint,
  removeSelectedWidthPoint,
  type SelectedWidthPoint,
  supportsVariableWidth,
  WidthDrag,
} from './stroke-width.ts'

/** Cursors for the tools that don't have one of the same name. */
const CURSORS: Partial<Record<VectorTool, string>> = {
  MOVE: 'DEFAULT',
  ERASE: 'CROSSHAIR',
  SHAPE_BUILDER: 'CROSSHAIR',
  VARIABLE_WIDTH: 'CROSSHAIR',
}

/** Edit mode for paths on the canvas: the edited layers, their selected points and the current tool. */
export class VectorEdit implements InputMode {
  tool: VectorTool = 'MOVE'
  running: PenPath | null = null
  /**
   * For each stored version of a path (its `vectorData`), the vertex from which the pen continues. When undo or redo
   * restores a version, the pen continues from its vertex.
   */
  private penEnds = new WeakMap<object, Omit<PenPath, 'path'> | null>()
  widthPoint: SelectedWidthPoint | null = null
  drag: Drag | null = null
  pointerAt: Vector | null = null
  shift = false
  readonly paths: EditedPath[]
  /** Layers created by the pen during this edit */
  readonly createdLayers = new Set<DocNode>()
  /** Snapping targets for the dragged points (guides, edges and other points), collected once per drag. */
  private snapping: Snapping | null = null
  private ended = false

  readonly commands = {
    SELECT_ALL: () => this.selectPoints(() => true),
    SELECT_NONE: () => this.selectPoints(() => false),
    SELECT_INVERSE: () => this.selectPoints((chosen) => !chosen),
    DELETE: () => this.deleteSelection(false),
  }

  constructor(
    readonly it: EngineInstance,
    nodes: readonly DocNode[],
  ) {
    this.paths = nodes.map((node) => new EditedPath(it, node))
    this.emitStateAndRedraw()
  }

  get busy(): boolean {
    return this.drag !== null
  }

  toPage(path: EditedPath, x: number, y: number): Vector {
    return transformPoint(path.matrix, x, y)
  }

  /**
   * Returns the position to which a point snaps: a guide, edge or point near the edited paths, or else a whole pixel.
   */
  snapPoint(pagePoint: Vector): Vector {
    const it = this.it
    const nodes = this.paths.map(({ node }) => node)
    this.snapping ??= new Snapping(it, nodes, nodes.length ? null : it.shownPage)
    const by = this.snapping.shift({ ...pagePoint, width: 0, height: 0 }, false, { x: [0], y: [0] }, true)
    return { x: pagePoint.x + by.x, y: pagePoint.y + by.y }
  }

  handlePointer(e: PointerInput): boolean {
    this.pointerAt = e.page
    this.shift = e.shift
    switch (e.type) {
      case PointerType.DOWN:
        if (e.button !== 0) return false
        this.snapping = null
        this.drag = this.startDrag(e)
        return true
      case PointerType.MOVE:
        if (this.drag) this.drag.move(e)
        else this.it.redraw()
        return this.drag !== null || this.tool === 'PEN'
      case PointerType.UP:
        return this.finishDrag((drag) => drag.release(e))
      case PointerType.CANCEL:
        return this.finishDrag((drag) => drag.cancel())
      default:
        return false
    }
  }

  private finishDrag(end: (drag: Drag) => void): boolean {
    const { drag } = this
    this.drag = null
    if (drag) end(drag)
    return drag !== null
  }

  private startDrag(e: PointerInput): Drag | null {
    const tool = e.primary && this.tool === 'MOVE' ? 'BEND' : this.tool
    switch (tool) {
      case 'PEN':
        return PenDrag.begin(this, e)
      case 'LASSO':
        return new SelectPointsDrag(this, e, true)
      case 'PAINT_BUCKET':
        return FillAreasDrag.begin(this, e)
      case 'CUT':
        return new CutDrag(this, e)
      case 'ERASE':
        return new EraseDrag(this, e)
      case 'SHAPE_BUILDER':
        return BuildShapeDrag.begin(this, e)
      case 'VARIABLE_WIDTH':
        return WidthDrag.begin(this, e)
      default:
        return this.startMoveDrag(e, tool === 'BEND')
    }
  }

  private startMoveDrag(e: PointerInput, bends: boolean): Drag | null {
    const hit = pickPathPart(this.paths, e.page)
    if (!hit) {
      // Double-clicking outside the paths ends the edit.
      if (e.clicks === 2) {
        this.exitEditMode()
        return null
      }
      return new SelectPointsDrag(this, e, false)
    }
    if (hit.kind === 'handle') return new MoveHandleDrag(this, hit)
    if (bends) return new BendDrag(this, e, hit)
    const set = hit.kind === 'point' ? hit.path.vertices : hit.path.segments
    const index = hit.kind === 'point' ? hit.vertex : hit.segment
    const had = set.has(index)
    if (!had && !e.shift) this.deselectPoints()
    set.add(index)
    this.emitStateAndRedraw()
    const grabbed = hit.kind === 'point' ? { path: hit.path, vertex: hit.vertex } : null
    return new MovePointsDrag(this, e, grabbed, () => {
      if (had && e.shift) set.delete(index)
      else if (!e.shift) {
        this.deselectPoints()
        set.add(index)
      }
      this.emitStateAndRedraw()
    })
  }

  handleKey(e: KeyInput): boolean {
    if (e.phase === 'up') return false
    const selected = this.paths.some((p) => p.vertices.size + p.segments.size > 0)
    switch (e.key) {
      case 'Escape':
        if (this.drag) this.finishDrag((drag) => drag.cancel())
        else if (selected || this.running) {
          // The pen selects each point that it adds. Escape both deselects the point and ends the path, so the user
          // presses it only once.
          this.endPenPath()
          this.deselectPoints()
          this.emitStateAndRedraw()
        } else this.exitEditMode()
        return true
      case 'Enter':
        if (this.running) {
          this.endPenPath()
          this.deselectPoints()
          this.emitStateAndRedraw()
        } else this.exitEditMode()
        return true
      case 'Delete':
      case 'Backspace':
        if (this.tool === 'VARIABLE_WIDTH' && removeSelectedWidthPoint(this)) return true
        this.deleteSelection(e.shift)
        return true
      case 'ArrowLeft':
      case 'ArrowRight':
      case 'ArrowUp':
      case 'ArrowDown': {
        if (!selected || e.primary || e.alt) return selected
        const { small, big } = this.it.nudge
        const step = e.shift ? big : small
        const x = e.key === 'ArrowLeft' ? -step : e.key === 'ArrowRight' ? step : 0
        const y = e.key === 'ArrowUp' ? -step : e.key === 'ArrowDown' ? step : 0
        this.moveSelection(x, y)
        return true
      }
      default:
        return false
    }
  }

  cursor(e: PointerInput): { kind: string } {
    if (this.tool === 'MOVE' && e.primary) return { kind: 'BEND' }
    if (this.tool !== 'PEN') return { kind: CURSORS[this.tool] ?? this.tool }
    const hit = pickPathPart(this.paths, e.page)
    if (hit?.kind === 'point') return { kind: e.alt ? 'PEN_REMOVE' : 'PEN_CLOSE' }
    return { kind: hit?.kind === 'segment' ? 'PEN_ADD' : 'PEN' }
  }

  draw(pen: ChromePen): void {
    drawVectorEdit(this, pen)
    if (this.drag) this.snapping?.drawSnapGuides(pen)
  }

  deselectPoints(): void {
    for (const path of this.paths) {
      path.vertices.clear()
      path.segments.clear()
    }
  }

  /** Selects the points for which `shouldSelect` returns true. Its argument says whether the point is selected now. */
  private selectPoints(shouldSelect: (chosen: boolean) => boolean): void {
    for (const path of this.paths) {
      const before = verticesToMove(path)
      path.vertices.clear()
      path.segments.clear()
      for (const i of path.net.vertices.keys()) if (shouldSelect(before.has(i))) path.vertices.add(i)
    }
    this.emitStateAndRedraw()
  }

  setTool(tool: string): void {
    this.tool = VECTOR_TOOLS.find((t) => t === tool) ?? 'MOVE'
    this.endPenPath()
    this.widthPoint = null
    this.emitStateAndRedraw()
  }

  /**
   * Changes the edited paths as one undo step. `change` returns a path's new network, or null to leave the path
   * unchanged. Returns whether any path has changed.
   */
  changePaths(label: string, change: (path: EditedPath) => EditedPath['net'] | null): boolean {
    // A running drag refers to points by their index, which this change could shift.
    if (this.drag) return false
    return this.it.write(label, (write: Write) => {
      let any = false
      for (const path of this.paths) {
        const net = change(path)
        if (!net) continue
        any = true
        path.net = net
        if (net.segments.length > 0) path.writeToLayer(write, true)
        else write.remove(path.node)
      }
      this.forgetMissingLayers()
      this.emitStateAndRedraw()
      return any
    })
  }

  deleteSelection(heal: boolean): void {
    if (!this.paths.some((p) => p.vertices.size + p.segments.size > 0)) return
    this.changePaths(heal ? 'Delete and heal' : 'Delete points', (path) => {
      if (path.vertices.size + path.segments.size === 0) return null
      this.running = null
      const vertices = [...path.vertices].sort((a, b) => b - a)
      let net: VectorNetwork
      if (path.segments.size > 0 && vertices.length === 0) {
        const rest = path.net.segments.filter((_, i) => !path.segments.has(i))
        const left = new Set(rest.flatMap(({ a, b }) => [a, b]))
        net = removeSegments(
          path.networkWithMovedCaps((v) => !left.has(v)),
          path.segments,
        )
      } else net = path.networkWithMovedCaps((v) => path.vertices.has(v))
      if (!heal) net = removeVerticesWithSegments(net, path.vertices)
      else
        for (const v of vertices)
          net = removeVertexAndJoin(net, v) ?? removeVerticesWithSegments(net, new Set([v]))
      path.vertices.clear()
      path.segments.clear()
      return net
    })
  }

  moveSelection(dx: number, dy: number): void {
    this.changePaths('Move points', (path) => {
      const moving = verticesToMove(path)
      if (moving.size === 0) return null
      const a = path.toLayer({ x: 0, y: 0 })
      const b = path.toLayer({ x: dx, y: dy })
      const net = path.snapshot()
      for (const i of moving) {
        net.vertices[i].x += b.x - a.x
        net.vertices[i].y += b.y - a.y
      }
      return net
    })
  }

  /** Removes layers from the edit that have been deleted or moved to another page. */
  forgetMissingLayers(): void {
    const left = this.paths.filter(({ node }) => !hasLeftPage(this.it.shownPage, node))
    this.paths.splice(0, this.paths.length, ...left)
  }

  /**
   * Remembers the vertex from which the pen continues. When undo or redo restores this version of the path, the pen
   * continues from the same vertex.
   */
  rememberPenEnd(path: EditedPath): void {
    const shape = path.node.get('vectorData')
    const { running } = this
    if (shape) this.penEnds.set(shape, running && { vertex: running.vertex, out: running.out })
  }

  /** Ends the path that the pen is drawing. An undo doesn't let the pen continue it. */
  endPenPath(): void {
    this.running = null
    this.penEnds = new WeakMap()
  }

  reloadPaths(): void {
    this.forgetMissingLayers()
    const { running } = this
    if (running && !this.paths.includes(running.path)) this.running = null
    this.widthPoint = remapSelectedWidthPoint(this.widthPoint)
    for (const path of this.paths) {
      const to = path.reloadAndMapVertices()
      const shape = path.node.get('vectorData')
      const way = shape && this.penEnds.get(shape)
      if (way) {
        this.running = { path, ...way }
        path.vertices.clear()
        path.vertices.add(way.vertex)
      } else if (running?.path === path) {
        const vertex = way === null ? null : to(running.vertex)
        this.running = vertex !== null && path.net.vertices[vertex] ? { ...running, vertex } : null
      }
    }
    this.emitStateAndRedraw()
  }

  outside(nodes: readonly DocNode[]): void {
    if (this.drag) return
    const own = new Set(this.paths.map((p) => p.node))
    const haveLeft = this.paths.some(({ node }) => hasLeftPage(this.it.shownPage, node))
    if (haveLeft || nodes.some((n) => own.has(n))) this.reloadPaths()
    // Undo may have removed the last edited path. The pen stays the current tool, so the user can start another path.
    if (this.paths.length === 0) this.it.setMode(null)
  }

  emitStateAndRedraw(): void {
    if (this.ended) return
    const main = this.paths.find((p) => p.vertices.size + p.segments.size > 0) ?? this.paths[0]
    const mirrorings = new Set(main ? [...main.vertices].map((v) => main.mirroringOf(v)) : [])
    const radius = main?.node.get('cornerRadius')
    const toParent = main ? main.node.laid.transform : IDENTITY_MATRIX
    this.it.emit({
      type: 'VECTOR_EDIT',
      active: true,
      ref: main?.node.key ?? null,
      tool: this.tool,
      selectedVertices: main ? [...main.vertices] : [],
      selectedSegments: main ? [...main.segments] : [],
      vertexCount: main?.net.vertices.length ?? 0,
      segmentCount: main?.net.segments.length ?? 0,
      mirroring: mirrorings.size === 0 ? null : mirrorings.size === 1 ? [...mirrorings][0] : 'MIXED',
      points: main
        ? [...main.vertices].map((index) => {
            const v = main.net.vertices[index]
            const p = transformPoint(toParent, v.x, v.y)
            return { index, x: p.x, y: p.y, cornerRadius: main.table.entry(v.style)?.cornerRadius ?? radius }
          })
        : [],
      layers: this.paths.map((p) => p.node.key),
      aboveFlow: absolutePathsInAutoLayout(this.createdLayers).map(({ key }) => key),
      variableWidth: !!main && supportsVariableWidth(main),
    })
    this.it.redraw()
  }

  withTool(tool: VectorTool): this {
    this.setTool(tool)
    return this
  }

  /** Ends the edit. Also switches from the pen to the move tool, so that the next click selects layers. */
  exitEditMode(): void {
    const it = this.it
    it.setMode(null)
    if (it.tool === 'PEN') it.setTool('MOVE')
  }

  blur(): void {
    this.finishDrag((drag) => drag.cancel())
  }

  end(): void {
    if (this.ended) return
    this.finishDrag((drag) => drag.cancel())
    this.ended = true
    this.forgetMissingLayers()
    const lone = this.paths.filter((p) => p.net.segments.length === 0)
    if (lone.length > 0 && !this.it.busy) {
      const { steps } = this.it
      // The user has placed only one point. Remove it within the undo step that added it: a separate step would let
      // undo restore an invisible path.
      const onlySet = lone.length === 1 && steps.undoState().undoLabel === ADD_POINT_LABEL
      if (onlySet && steps.txnBeginAmend(ADD_POINT_LABEL) === OK) {
        steps.write!.remove(lone[0].node)
        steps.txnCommit()
      } else
        this.it.write('Delete points', (write) => {
          for (const path of lone) write.remove(path.node)
        })
    }
    placePathsInAutoLayout(this.it, this.createdLayers)
    this.it.emit({ type: 'VECTOR_EDIT', active: false })
    this.it.redraw()
  }
}
