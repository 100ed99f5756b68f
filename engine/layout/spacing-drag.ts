import { implicitPaddings } from '../../src/shared/document/index.ts'
import { invert, transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { SpacingField } from '../../src/shared/geometry/spacing.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { PointerType } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, NodeChange, Vector } from '../layer.ts'
import { distributesSpace } from './distribute.ts'
import { HandleDrag } from './handle-drag.ts'
import { paddingsOf, type Side, type SpacingBox } from './spacing.ts'

const SIDES: readonly Side[] = ['left', 'top', 'right', 'bottom']
const OPPOSITE: Record<Side, Side> = { left: 'right', right: 'left', top: 'bottom', bottom: 'top' }
const FIELD = {
  left: 'stackHorizontalPadding',
  top: 'stackVerticalPadding',
  right: 'stackPaddingRight',
  bottom: 'stackPaddingBottom',
} as const satisfies Record<Side, keyof NodeChange>

/** A drag that changes a gap or a padding on the canvas. A click without a drag opens an input field for the value. */
export class SpacingDrag extends HandleDrag {
  /** The present value of the gap or padding. */
  value: number
  /** The pointer's position on the page. */
  at: Vector
  /** The sides whose padding the drag is changing. Modifier keys add the opposite side or all four. */
  sides: readonly Side[] = []
  private readonly start: number
  private readonly before: Record<Side, number>
  /**
   * All sides whose padding this drag has changed. A modifier key can add sides to the drag. When it is released, these
   * sides get their old padding back.
   */
  private readonly written = new Set<Side>()

  constructor(
    it: EngineInstance,
    readonly frame: Layer,
    readonly area: SpacingBox,
    private readonly press: PointerInput,
  ) {
    super(it)
    this.value = this.start = area.along === 'x' ? area.box.width : area.box.height
    this.at = press.page
    this.before = paddingsOf(frame)
  }

  get busy() {
    return this.moved && !this.over
  }

  private get isGap() {
    return this.area.kind === 'gap' || this.area.kind === 'lineGap'
  }

  handlePointer(event: PointerInput): boolean {
    const { it } = this
    if (event.type === PointerType.MOVE) {
      const far = Math.hypot(event.x - this.press.x, event.y - this.press.y) > 3
      if (!this.moved && !far) return true
      if (!this.moved) it.steps.begin('gesture', this.isGap ? 'Gap' : 'Padding')
      this.moved = true
      this.follow(event)
      it.steps.write?.setVisibleFields(this.frame, this.isGap ? this.gapFields() : this.paddingFields())
      it.redraw()
    } else if (event.type === PointerType.UP) {
      if (this.moved) it.steps.commit()
      else this.requestValueInput(event)
      this.over = true
      it.setMode(null)
    } else if (event.type === PointerType.CANCEL) this.cancel()
    return true
  }

  private follow(event: PointerInput) {
    const { frame, area, it } = this
    const inverse = invert(it.doc.pageMatrix(frame))
    const [a, b] = [this.press.page, event.page].map((page) => transformPoint(inverse, page.x, page.y))
    const step = event.shift && !event.alt ? it.nudge.big : it.view.snapToPixelGrid ? 1 : 0.01
    const value = Math.round((this.start + (b[area.along] - a[area.along]) / area.pace) / step) * step
    this.value = this.isGap ? value : Math.max(0, value)
    this.at = event.page
    if (this.isGap) return
    const side = area.kind as Side
    this.sides = event.alt ? (event.shift ? SIDES : [side, OPPOSITE[side]]) : [side]
  }

  /**
   * Returns the fields that set the gap. If free space was distributed between the children before, they are now
   * aligned to the start.
   */
  private gapFields(): Partial<NodeChange> {
    const { frame, value } = this
    if (this.area.kind === 'lineGap')
      return { stackCounterSpacing: value, stackCounterAlignContent: undefined }
    const spread = distributesSpace(frame.get('stackPrimaryAlignItems') ?? 'MIN')
    return { stackSpacing: value, ...(spread && { stackPrimaryAlignItems: 'MIN' as const }) }
  }

  private paddingFields(): Partial<NodeChange> {
    for (const side of this.sides) this.written.add(side)
    const following = implicitPaddings(hooks.visibleRecordOf(this.frame))
    for (const side of ['right', 'bottom'] as const)
      if (this.written.has(OPPOSITE[side]) && FIELD[side] in following) this.written.add(side)
    const fields: Partial<NodeChange> = {}
    for (const side of this.written)
      fields[FIELD[side]] = this.sides.includes(side) ? this.value : this.before[side]
    return fields
  }

  private requestValueInput({ alt, shift }: PointerInput) {
    const { it, area, frame } = this
    // there is no input field on the canvas for the gap between lines
    if (area.kind === 'lineGap') return
    const { x, y, width, height } = area.box
    const middle = transformPoint(it.doc.pageMatrix(frame), x + width / 2, y + height / 2)
    const at = it.toScreen(middle.x, middle.y)
    const sides = !alt
      ? area.kind.toUpperCase()
      : shift
        ? 'ALL'
        : area.along === 'x'
          ? 'HORIZONTAL'
          : 'VERTICAL'
    const field = (this.isGap ? 'GAP' : `PADDING_${sides}`) as SpacingField
    const value = Math.round(this.start * 100) / 100
    it.emit({
      type: 'REQUEST_INLINE_EDIT',
      ref: frame.id,
      field,
      value,
      x: at.x - 20,
      y: at.y - 10,
      width: 40,
      height: 20,
    })
  }

  cursor() {
    return spacingCursor(this.it, this.frame, this.area)
  }
}

export function spacingCursor(engine: EngineInstance, frame: Layer, { along }: SpacingBox) {
  const { m00, m10 } = engine.doc.pageMatrix(frame)
  const turned = (Math.atan2(m10, m00) * 180) / Math.PI
  return { kind: 'SPACING', angle: turned + (along === 'x' ? 0 : 90) }
}
