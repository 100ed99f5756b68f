/*
 * Shows the gaps and paddings of a row or column as hatched areas and lets the user drag the bar
 * in the middle of one to resize it. Drawing and hit testing both derive the areas anew from the
 * current layout, so they follow each change. A press on a bar hands the pointer to a drag mode,
 * which writes the spacing while the pointer moves and commits it on release. A highlight mask, if
 * set, replaces what hovering or dragging would draw.
 */
import { SPACING_HIGHLIGHT, type SpacingArea, type SpacingField } from '../../src/shared/geometry/spacing.ts'
import { apply, boundsOf, invert } from '../doc/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import { PointerType } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, ChromeLayer, ChromePen, NodeChange, PointerInput } from '../kernel.ts'
import { kindOf } from './cell.ts'
import { HandleDrag } from './drag.ts'
import { isSpread } from './flow.ts'
import { standsInFlow } from './slots.ts'

type Side = 'left' | 'top' | 'right' | 'bottom'
const SIDES: readonly Side[] = ['left', 'top', 'right', 'bottom']
const OPPOSITE: Record<Side, Side> = { left: 'right', right: 'left', top: 'bottom', bottom: 'top' }
const FIELD = {
  left: 'stackHorizontalPadding',
  top: 'stackVerticalPadding',
  right: 'stackPaddingRight',
  bottom: 'stackPaddingBottom',
} as const satisfies Record<Side, keyof NodeChange>

/**
 * The box is in the frame's own units, before its page matrix and the zoom are applied.
 */
export interface Area {
  kind: SpacingArea
  box: Box
  /** The bar in its middle lies across this direction. */
  along: 'x' | 'y'
}

/** Narrower areas can't be aimed at, and smaller frames are there to be grabbed. */
const LEAST_SHOWN = 8
/**
 * Both limits are screen pixels, so they are compared with sizes at the current zoom: a frame
 * whose shorter side is 40 gets handles from zoom 1.6 on.
 */
const LEAST_FRAME = 64
const BAR = { length: 16, width: 2 }

const highlights = new WeakMap<EngineInstance, number>()

/** Shows areas of the selected frames while a panel's field is pointed at. */
export function setHighlight(it: EngineInstance, mask: number) {
  if (mask) highlights.set(it, mask)
  else highlights.delete(it)
  it.redraw()
}

/**
 * An absent right or bottom padding takes the value of left or top. A stored 0 stays 0, as ??
 * replaces just null and undefined.
 */
export function paddings(frame: DocNode): Record<Side, number> {
  const left = frame.get('stackHorizontalPadding') ?? 0
  const top = frame.get('stackVerticalPadding') ?? 0
  return {
    left,
    top,
    right: frame.get('stackPaddingRight') ?? left,
    bottom: frame.get('stackPaddingBottom') ?? top,
  }
}

/** Gaps and paddings of a row or column, in its own space. */
export function areasOf(frame: DocNode): Area[] {
  const kind = kindOf(frame)
  if (kind !== 'ROW' && kind !== 'COLUMN') return []
  const { x: width, y: height } = frame.laid.size
  const { left, top, right, bottom } = paddings(frame)
  // The corners belong to the top and bottom areas. In a frame of 200 by 100 with paddings of 10,
  // the left area is 10 by 80 and the top one 200 by 10. Paddings come before gaps, so areaAt
  // prefers them where the two overlap.
  const areas: Area[] = [
    { kind: 'left', box: { x: 0, y: top, width: left, height: height - top - bottom }, along: 'x' },
    {
      kind: 'right',
      box: { x: width - right, y: top, width: right, height: height - top - bottom },
      along: 'x',
    },
    { kind: 'top', box: { x: 0, y: 0, width, height: top }, along: 'y' },
    { kind: 'bottom', box: { x: 0, y: height - bottom, width, height: bottom }, along: 'y' },
  ]
  const boxes = frame.nodes
    .filter(standsInFlow)
    .map(({ laid }) => boundsOf(laid.transform, 0, 0, laid.size.x, laid.size.y))
  // Each pair of neighbours gives at most one gap, so fewer than two children in the flow give
  // none.
  for (let i = 1; i < boxes.length; i++) {
    const [a, b] = [boxes[i - 1], boxes[i]]
    if (kind === 'COLUMN') {
      // Spans the whole width between the paddings, however narrow the children are. Overlapping
      // children give a negative height, which is neither drawn nor hit.
      const box = { x: left, y: a.y + a.height, width: width - left - right, height: b.y - a.y - a.height }
      areas.push({ kind: 'gap', box, along: 'y' })
    } else if (b.x >= a.x) {
      // A child that starts left of its predecessor, as after a line wrap, gets no gap. Otherwise
      // the gap covers both neighbours: children from 10 to 50 and from 20 to 80 give one from 10
      // to 80.
      const y = Math.min(a.y, b.y)
      const end = Math.max(a.y + a.height, b.y + b.height)
      areas.push({
        kind: 'gap',
        box: { x: a.x + a.width, y, width: b.x - a.x - a.width, height: end - y },
        along: 'x',
      })
    }
  }
  return areas
}

/** The one selected frame whose spacing can be dragged now. */
function handled(it: EngineInstance): DocNode | null {
  if (it.tool !== 'MOVE' || it.readOnly || it.selection.length !== 1) return null
  const node = it.doc.node(it.selection[0])
  if (!node || node.get('locked')) return null
  const { x, y } = node.laid.size
  return Math.min(x, y) * it.camera.zoom >= LEAST_FRAME ? node : null
}

function areaAt(it: EngineInstance, frame: DocNode, event: PointerInput): Area | null {
  // In the frame's own space the areas are upright rectangles, so the test below also works for a
  // rotated frame.
  const at = apply(invert(it.doc.pageMatrix(frame)), event.page.x, event.page.y)
  const least = LEAST_SHOWN / it.camera.zoom
  return (
    areasOf(frame).find(({ box, along }) => {
      const wide = along === 'x' ? box.width : box.height
      return (
        wide >= least &&
        at.x >= box.x &&
        at.y >= box.y &&
        at.x <= box.x + box.width &&
        at.y <= box.y + box.height
      )
    }) ?? null
  )
}

/** Only the bar takes a press: the rest of the area still selects and moves the frame. */
function barAt(it: EngineInstance, frame: DocNode, event: PointerInput): Area | null {
  const area = areaAt(it, frame, event)
  if (!area) return null
  const at = apply(invert(it.doc.pageMatrix(frame)), event.page.x, event.page.y)
  const { x, y, width, height } = area.box
  // Adds 6 screen pixels on each side of the bar's middle line and beyond its ends, so the target
  // is 12 by 28 pixels at any zoom.
  const reach = 6 / it.camera.zoom
  const long = BAR.length / 2 / it.camera.zoom + reach
  const [dx, dy] = [Math.abs(at.x - x - width / 2), Math.abs(at.y - y - height / 2)]
  return (area.along === 'x' ? dx <= reach && dy <= long : dy <= reach && dx <= long) ? area : null
}

export const spacingHandles: ChromeLayer = {
  name: 'spacing',
  order: 55,
  draw(pen) {
    const it = pen.instance as EngineInstance
    const mask = highlights.get(it) ?? 0
    if (mask) {
      for (const ref of it.selection) {
        const node = it.doc.node(ref)
        if (!node) continue
        for (const area of areasOf(node))
          if (mask & SPACING_HIGHLIGHT[area.kind]) drawArea(pen, node, area, false)
      }
      return
    }
    if (it.mode instanceof SpacingDrag) {
      const { frame, kind } = it.mode
      // All gaps share one spacing value, so dragging one shows them all, each with its bar.
      for (const area of areasOf(frame)) if (area.kind === kind) drawArea(pen, frame, area, true)
      return
    }
    const frame = it.mode || it.steps.open ? null : handled(it)
    const last = it.input?.last
    const area = frame && last && areaAt(it, frame, last)
    if (!frame || !area) return
    // Hovering over a gap hatches every gap, but the bar appears just in the one under the
    // pointer, where a press can take it.
    for (const each of areasOf(frame))
      if (each.kind === area.kind)
        drawArea(pen, frame, each, each.kind !== 'gap' || sameBox(each.box, area.box))
  },
  press(event, instance) {
    const it = instance as EngineInstance
    const frame = it.steps.open ? null : handled(it)
    const area = frame && barAt(it, frame, event)
    if (!frame || !area) return false
    it.setMode(new SpacingDrag(it, frame, area, event))
    return true
  },
}

/**
 * Compares positions because areasOf creates new objects on each call, so the same area is never
 * the same object twice.
 */
const sameBox = (a: Box, b: Box) => a.x === b.x && a.y === b.y

function drawArea(pen: ChromePen, frame: DocNode, { box, along }: Area, bar: boolean) {
  const { kit, canvas, instance } = pen
  const { zoom, x, y } = instance.camera
  // Sizes of zero or less occur when children touch or overlap, or when paddings exceed the frame.
  if ((along === 'x' ? box.width : box.height) <= 0 || box.width <= 0 || box.height <= 0) return
  const m = instance.doc.pageMatrix(frame)
  canvas.save()
  // Combines the page matrix with the camera, row by row. From here on, coordinates are in the
  // frame's units, and dividing by the zoom keeps strokes and the bar at a constant size on
  // screen.
  canvas.concat([
    m.m00 * zoom,
    m.m01 * zoom,
    m.m02 * zoom + x,
    m.m10 * zoom,
    m.m11 * zoom,
    m.m12 * zoom + y,
    0,
    0,
    1,
  ])
  const rect = kit.XYWHRect(box.x, box.y, box.width, box.height)
  canvas.clipRect(rect, kit.ClipOp.Intersect, true)
  const paint = new kit.Paint()
  paint.setAntiAlias(true)
  paint.setColor(pen.color('layoutGapFill'))
  paint.setStrokeWidth(1 / zoom)
  const step = 5 / zoom
  // The lines rise to the right at 45 degrees. They start one box height before the left edge, or
  // the upper left corner would stay empty; the clip cuts off what sticks out.
  for (let at = -box.height; at < box.width; at += step)
    canvas.drawLine(box.x + at, box.y + box.height, box.x + at + box.height, box.y, paint)
  if (bar) {
    paint.setColor(pen.color('layoutGapStroke'))
    const [long, wide] = [BAR.length / zoom, BAR.width / zoom]
    const [w, h] = along === 'x' ? [wide, long] : [long, wide]
    const middle = kit.XYWHRect(box.x + (box.width - w) / 2, box.y + (box.height - h) / 2, w, h)
    canvas.drawRRect(kit.RRectXY(middle, wide / 2, wide / 2), paint)
  }
  // CanvasKit objects live in WebAssembly memory, which garbage collection doesn't free.
  paint.delete()
  canvas.restore()
}

/** Drags a gap or a padding; a press that doesn't move asks for a field to type it. */
export class SpacingDrag extends HandleDrag {
  readonly kind: SpacingArea
  private readonly start: number

  constructor(
    it: EngineInstance,
    readonly frame: DocNode,
    private readonly area: Area,
    private readonly press: PointerInput,
  ) {
    super(it)
    this.kind = area.kind
    // A gap starts from its measured size instead of the stored spacing, as the two can differ
    // when the alignment spreads the children.
    this.start =
      area.kind === 'gap'
        ? area.along === 'x'
          ? area.box.width
          : area.box.height
        : paddings(frame)[area.kind as Side]
  }

  /**
   * True from the first real movement until release, the time in which this drag has a step open.
   */
  get busy() {
    return this.moved && !this.over
  }

  pointer(event: PointerInput): boolean {
    const { it } = this
    if (event.type === PointerType.MOVE) {
      // The 3 pixel threshold applies until it is first crossed. After that, moving back to the
      // press point still writes, so the old value can be restored.
      const far = Math.hypot(event.x - this.press.x, event.y - this.press.y) > 3
      if (!this.moved && !far) return true
      if (!this.moved) it.steps.begin('gesture', this.kind === 'gap' ? 'Gap' : 'Padding')
      this.moved = true
      it.steps.write?.set(this.frame, this.fields(event))
      it.redraw()
    } else if (event.type === PointerType.UP) {
      if (this.moved) it.steps.commit()
      else this.askForValue()
      this.over = true
      it.setMode(null)
    } else if (event.type === PointerType.CANCEL) this.cancel()
    return true
  }

  private fields(event: PointerInput): Partial<NodeChange> {
    const { frame, area, it } = this
    const inverse = invert(it.doc.pageMatrix(frame))
    // Both points go through the same current matrix, so a frame that shifts while it is resized
    // doesn't distort the distance.
    const [a, b] = [this.press.page, event.page].map((page) => apply(inverse, page.x, page.y))
    const drag = (b[area.along] - a[area.along]) * this.direction()
    const step = event.shift ? it.nudge.big : it.view.snapToPixelGrid ? 1 : 0.01
    // Rounds the result, not the distance, to a multiple of the step: from 12, a drag of 5.4 gives
    // 17 with step 1 and 20 with step 10.
    const value = Math.round((this.start + drag) / step) * step
    if (this.kind === 'gap') {
      const justify = frame.get('stackPrimaryAlignItems') ?? 'MIN'
      // A gap may become negative, unlike a padding. A spreading alignment is replaced in the same
      // write.
      return { stackSpacing: value, ...(isSpread(justify) && { stackPrimaryAlignItems: 'MIN' as const }) }
    }
    const side = this.kind as Side
    // Alt adds the opposite side, and Alt with Shift all four. Shift alone changes just the step.
    const sides = event.alt ? (event.shift ? SIDES : [side, OPPOSITE[side]]) : [side]
    const now = paddings(frame)
    // An absent right or bottom side follows its opposite until it has a value of its own
    const fields: Partial<NodeChange> = { stackPaddingRight: now.right, stackPaddingBottom: now.bottom }
    // Every affected side gets the dragged side's value: with Alt, dragging left from 10 to 16
    // also sets a right padding of 30 to 16.
    for (const each of sides) fields[FIELD[each]] = Math.max(0, value)
    return fields
  }

  /** So that the bar stays under the pointer: what is centred grows to both sides at once. */
  private direction(): number {
    const { frame, area } = this
    const row = kindOf(frame) === 'ROW'
    const isAlong = row === (area.along === 'x')
    const sizing = frame.get(isAlong ? 'stackPrimarySizing' : 'stackCounterSizing')
    // An absent sizing means hugging along the layout's direction but fixed across it.
    const hugs = isAlong ? sizing !== 'FIXED' : (sizing ?? 'FIXED') !== 'FIXED'
    // In a fixed, centred frame, a drag of 5 widens the gap by 10.
    if (this.kind === 'gap') return !hugs && frame.get('stackPrimaryAlignItems') === 'CENTER' ? 2 : 1
    // A fixed frame's right and bottom edges stay put, so their paddings grow when dragged
    // inwards, against the axis. If the frame hugs its content, the edge moves outwards instead
    // and the sign stays positive.
    return (this.kind === 'right' || this.kind === 'bottom') && !hugs ? -1 : 1
  }

  private askForValue() {
    const { it, area, frame, kind } = this
    const m = it.doc.pageMatrix(frame)
    // The middle goes from frame to page to screen, and the offsets below centre the 40 by 20
    // field on it.
    const middle = apply(m, area.box.x + area.box.width / 2, area.box.y + area.box.height / 2)
    const at = it.toScreen(middle.x, middle.y)
    const field: SpacingField = kind === 'gap' ? 'GAP' : (`PADDING_${kind.toUpperCase()}` as SpacingField)
    const value = Math.round(this.start * 100) / 100
    it.raise({
      type: 'REQUEST_INLINE_EDIT',
      ref: frame.key,
      field,
      value,
      x: at.x - 20,
      y: at.y - 10,
      width: 40,
      height: 20,
    })
  }

  cursor() {
    return { kind: 'RESIZE', angle: this.area.along === 'x' ? 0 : 90 }
  }
}
