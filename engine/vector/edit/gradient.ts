import { colorAt } from '../../../src/shared/design/mix.ts'
import { ordered } from '../../../src/shared/design/paint.ts'
import { mapOldToNewEntryIndices } from '../../../src/shared/document/index.ts'
import { invert, multiply, transformPoint, unitSquareToBox } from '../../../src/shared/geometry/matrix.ts'
import { isGradient, layerToGradientTransform, type Stop } from '../../../src/shared/look/gradient.ts'
import type { Matrix, Paint } from '../../../src/shared/schema/index.ts'
import type { ChromePen, InputMode, KeyInput, PointerInput } from '../../core-interfaces.ts'
import { hasLeftPage } from '../../doc/layer-tree.ts'
import { PointerType } from '../../engine.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Box, Layer, Vector } from '../../layer.ts'
import { gradientBoxOf } from '../../look/paints.ts'
import { GestureUndoStep, snapTo45Degrees } from './gesture.ts'

const UNIT: Box = { x: 0, y: 0, width: 1, height: 1 }

type Field = 'fillPaints' | 'strokePaints'

/** The start and end of a gradient's line, and the handle that sets its width, in layer coordinates. */
export type Handles = [start: Vector, end: Vector, side: Vector]

export function gradientHandles(transform: Matrix | undefined, box: Box): Handles {
  const back = invert(layerToGradientTransform(transform, box) ?? invert(unitSquareToBox(box)))
  return [transformPoint(back, 0, 0.5), transformPoint(back, 1, 0.5), transformPoint(back, 0.5, 1)]
}

/** Returns the gradient transform for given handle positions. */
function gradientTransformFromHandles([a, b, side]: Handles, box: Box): Matrix {
  const middle = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
  const down = { x: (side.x - middle.x) * 2, y: (side.y - middle.y) * 2 }
  const toLayer: Matrix = {
    m00: b.x - a.x,
    m01: down.x,
    m02: a.x - down.x / 2,
    m10: b.y - a.y,
    m11: down.y,
    m12: a.y - down.y / 2,
  }
  return multiply(invert(toLayer), unitSquareToBox(box))
}

const middleOf = ([a, b]: Handles): Vector => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 })

/**
 * Moves one handle of a gradient:
 * - An end of the line: the width handle turns and scales with the line.
 * - The width handle: it only moves at a right angle to the line.
 * - The first handle if `hasCenter` is set (for all gradients but linear ones): it is the centre and moves the whole
 *   gradient. The second handle then sets the radius.
 */
function moveGradientHandle(handles: Handles, index: number, to: Vector, hasCenter = false): Handles {
  if (hasCenter && index === 0) {
    const { x, y } = middleOf(handles)
    return handles.map((p) => ({ x: p.x + to.x - x, y: p.y + to.y - y })) as Handles
  }
  const next: Handles = [{ ...handles[0] }, { ...handles[1] }, { ...handles[2] }]
  const line = (h: Handles) => ({ x: h[1].x - h[0].x, y: h[1].y - h[0].y })
  const old = line(handles)
  const length = Math.hypot(old.x, old.y) || 1
  const m = middleOf(handles)
  const across = { x: -old.y / length, y: old.x / length }
  if (index === 2) {
    const far = (to.x - m.x) * across.x + (to.y - m.y) * across.y
    const reach = Math.abs(far) < 0.5 ? 0.5 : far
    next[2] = { x: m.x + across.x * reach, y: m.y + across.y * reach }
    return next
  }
  next[index] = to
  if (hasCenter) next[0] = { x: 2 * m.x - to.x, y: 2 * m.y - to.y }
  const now = line(next)
  // Ignore a move that would shrink the line to a point, because the colours would have no direction.
  if (Math.hypot(now.x, now.y) < 0.5) return handles
  const ratio = ((handles[2].x - m.x) * across.x + (handles[2].y - m.y) * across.y) / length
  const n = middleOf(next)
  next[2] = { x: n.x - now.y * ratio, y: n.y + now.x * ratio }
  return next
}

const REACH = 8
/** Number of straight segments in the ring that shows an angular gradient's colour stops. */
const RING = 72

/** Edit mode in which the user drags the ends, the width and the colour stops of a gradient on the canvas. */
export class GradientEdit implements InputMode {
  private step: GestureUndoStep | null = null
  private held: { kind: 'handle' | 'stop'; index: number } | null = null
  private ended = false
  /**
   * The lists that `index` and `stop` refer to. When another client changes the paints, comparing with these lists
   * finds the edited paint and stop again.
   */
  private lastLists: { paints: readonly Paint[]; stops: readonly Stop[] } = { paints: [], stops: [] }

  constructor(
    private readonly it: EngineInstance,
    private readonly layer: Layer,
    private readonly field: Field,
    private index: number,
    /** Index of the selected colour stop; -1 if none is selected. */
    private stop = 0,
  ) {
    this.notifyState()
  }

  static canEdit(layer: Layer, field: Field, index: number): boolean {
    const paint = layer.get(field)[index]
    return !!paint && isGradient(paint)
  }

  get busy(): boolean {
    return this.step !== null
  }

  private get paint(): Paint | undefined {
    return this.layer.get(this.field)[this.index]
  }

  private get handles(): Handles {
    return gradientHandles(this.paint?.transform, gradientBoxOf(this.layer))
  }

  /** Whether the gradient spreads from a centre. All types except linear do. */
  private get hasCenter(): boolean {
    return this.paint?.type !== 'GRADIENT_LINEAR'
  }

  /**
   * The handles as drawn on the canvas. Gradients that spread from a centre show the centre instead of the line's
   * start.
   */
  private get visibleHandles(): Handles {
    const { handles } = this
    return this.hasCenter ? [middleOf(handles), handles[1], handles[2]] : handles
  }

  private toScreen(p: Vector): Vector {
    const page = transformPoint(this.it.doc.pageMatrix(this.layer), p.x, p.y)
    return this.it.toScreen(page.x, page.y)
  }

  private toLayer(e: PointerInput): Vector {
    return transformPoint(invert(this.it.doc.pageMatrix(this.layer)), e.page.x, e.page.y)
  }

  /**
   * Returns where to draw the colour stop at a position from 0 to 1, in layer coordinates. Radial and diamond gradients
   * start at the centre of the line; angular ones run around it.
   */
  private pointOfStop(position: number): Vector {
    const [a, b, side] = this.handles
    const type = this.paint?.type
    const turn = position * 2 * Math.PI
    const [along, across] =
      type === 'GRADIENT_ANGULAR'
        ? [Math.cos(turn), Math.sin(turn)]
        : [type === 'GRADIENT_LINEAR' ? 2 * position - 1 : position, 0]
    const { x, y } = middleOf([a, b, side])
    return {
      x: x + (b.x - x) * along + (side.x - x) * across,
      y: y + (b.y - y) * along + (side.y - y) * across,
    }
  }

  private positionOf(p: Vector): number {
    const { x, y } = transformPoint(gradientTransformFromHandles(this.handles, UNIT), p.x, p.y)
    const type = this.paint?.type
    if (type === 'GRADIENT_ANGULAR') return (Math.atan2(y - 0.5, x - 0.5) / (2 * Math.PI) + 1) % 1
    return Math.min(1, Math.max(0, type === 'GRADIENT_LINEAR' ? x : 2 * x - 1))
  }

  private write(changes: Partial<Paint>): void {
    const paints = this.layer.get(this.field).map((p, i) => (i === this.index ? { ...p, ...changes } : p))
    this.step?.write.setVisibleFields(this.layer, { [this.field]: paints })
    this.notifyState()
  }

  setStop(stop: number): void {
    this.stop = Math.min((this.paint?.stops?.length ?? 1) - 1, Math.max(-1, Math.round(stop)))
    this.notifyState()
  }

  private notifyState(): void {
    if (this.ended) return
    const { layer, field, index, stop } = this
    this.lastLists = { paints: layer.get(field), stops: this.paint?.stops ?? [] }
    this.it.emit({ type: 'PAINT_EDIT', active: true, ref: layer.id, paints: field, index, stop })
    this.it.redraw()
  }

  handlePointer(e: PointerInput): boolean {
    if (e.type === PointerType.DOWN) return e.button === 0 && this.startDrag(e)
    if (!this.step || !this.held) return false
    if (e.type === PointerType.CANCEL) this.blur()
    else if (e.type === PointerType.UP) {
      this.step.commit()
      this.step = null
    } else this.move(e)
    return true
  }

  private startDrag(e: PointerInput): boolean {
    const near = (p: Vector) => {
      const s = this.toScreen(p)
      return Math.hypot(s.x - e.x, s.y - e.y) <= REACH
    }
    const stops = this.paint?.stops ?? []
    const handle = this.visibleHandles.findIndex(near)
    const under = stops.findIndex((s) => near(this.pointOfStop(s.position)))
    // If a colour stop is at an end of the gradient's line, drag this end of the line instead of the stop.
    const stop = handle >= 0 && stops[under]?.position % 1 === 0 ? -1 : under
    const onLine = near(this.pointOfStop(this.positionOf(this.toLayer(e))))
    if (stop < 0 && handle < 0 && !onLine) return false
    this.step = GestureUndoStep.begin(this.it, 'Gradient')
    if (!this.step) return true
    if (stop >= 0) this.held = { kind: 'stop', index: stop }
    else if (handle >= 0) {
      this.held = { kind: 'handle', index: handle }
      if (under >= 0) this.stop = under
    } else {
      const position = this.positionOf(this.toLayer(e))
      const { interpolationColorSpace: space, interpolationHueMethod: hue } = this.paint ?? {}
      this.holdStop([...stops, { position, color: colorAt(stops, position, space, hue) }], stops.length)
    }
    if (this.held?.kind === 'stop') this.stop = this.held.index
    this.notifyState()
    return true
  }

  /** Writes the colour stops sorted by position. The one at `index` becomes the selected and dragged stop. */
  private holdStop(stops: readonly Stop[], index: number): void {
    const placed = ordered(stops, index)
    this.held = { kind: 'stop', index: placed.index }
    this.stop = placed.index
    this.write({ stops: placed.stops })
  }

  private move(e: PointerInput): void {
    const { held, layer } = this
    const to = this.toLayer(e)
    if (held?.kind === 'stop') {
      const position = this.positionOf(to)
      const stops = (this.paint?.stops ?? []).map((s, i) => (i === held.index ? { ...s, position } : s))
      this.holdStop(stops, held.index)
    } else if (held) {
      const { handles, visibleHandles, hasCenter } = this
      const turns = held.index === 1 || (held.index === 0 && !hasCenter)
      const target = e.shift && turns ? snapTo45Degrees(visibleHandles[1 - held.index], to) : to
      const moved = moveGradientHandle(handles, held.index, target, hasCenter)
      this.write({ transform: gradientTransformFromHandles(moved, gradientBoxOf(layer)) })
    }
  }

  handleKey(e: KeyInput): boolean {
    if (e.phase === 'up') return false
    if (e.key === 'Escape' || e.key === 'Enter') {
      if (this.step) this.blur()
      else this.it.setMode(null)
      return true
    }
    if (e.key !== 'Delete' && e.key !== 'Backspace') return false
    const stops = this.paint?.stops ?? []
    if (stops.length > 2 && stops[this.stop] && !this.step) {
      this.step = GestureUndoStep.begin(this.it, 'Gradient')
      this.write({ stops: stops.filter((_, i) => i !== this.stop) })
      this.step?.commit()
      this.step = null
      this.setStop(Math.max(0, this.stop - 1))
    }
    return true
  }

  cursor() {
    return { kind: 'DEFAULT' }
  }

  draw(pen: ChromePen): void {
    const [a, b, side] = this.visibleHandles.map((p) => this.toScreen(p))
    const middle = this.toScreen(middleOf(this.handles))
    pen.drawLine(a.x, a.y, b.x, b.y, 'handleFill', 3)
    pen.drawLine(a.x, a.y, b.x, b.y, 'selection', 1)
    pen.drawLine(middle.x, middle.y, side.x, side.y, 'selection', 1)
    if (this.paint?.type === 'GRADIENT_ANGULAR') {
      const ring = Array.from({ length: RING + 1 }, (_, i) => this.toScreen(this.pointOfStop(i / RING)))
      for (const [i, p] of ring.slice(1).entries())
        pen.drawLine(ring[i].x, ring[i].y, p.x, p.y, 'selection', 1)
    }
    for (const { x, y } of [a, b, side]) pen.drawCircle(x, y, 4, 'handleFill', 'handleStroke')
    const paint = new pen.kit.Paint()
    paint.setAntiAlias(true)
    this.paint?.stops?.forEach((s, i) => {
      const p = this.toScreen(this.pointOfStop(s.position))
      pen.drawCircle(p.x, p.y, i === this.stop ? 7 : 6, 'handleFill', 'handleStroke')
      paint.setColorComponents(s.color.r, s.color.g, s.color.b, 1)
      pen.canvas.drawCircle(p.x, p.y, 4, paint)
    })
    paint.delete()
  }

  outside(): void {
    const { layer, field, lastLists } = this
    if (this.step) return
    const at = hasLeftPage(this.it.shownPage, layer)
      ? null
      : mapOldToNewEntryIndices(lastLists.paints, layer.get(field))[this.index]
    if (at == null || !GradientEdit.canEdit(layer, field, at)) return this.it.setMode(null)
    this.index = at
    const stops = this.paint?.stops ?? []
    const stop = mapOldToNewEntryIndices(lastLists.stops, stops)[this.stop] ?? -1
    const isMoved = stop !== this.stop
    this.stop = stop
    if (isMoved) this.notifyState()
    else this.lastLists = { paints: layer.get(field), stops }
  }

  blur(): void {
    this.step?.cancel()
    this.step = null
  }

  end(): void {
    if (this.ended) return
    this.blur()
    this.ended = true
    this.it.emit({ type: 'PAINT_EDIT', active: false })
    this.it.redraw()
  }
}
