/*
 * Lets the user drag the two ends of a progressive blur over a layer. Offsets are stored as shares
 * of the layer's box, so drawing and hit testing convert them to screen points, and a drag
 * converts page points back. A press on a handle opens an undo step, moves write to it, and
 * release commits it. That open step is also what marks the mode as busy.
 */
import { mapOldToNewEntryIndices } from '../../../src/shared/document/index.ts'
import { invert, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import type { Effect } from '../../../src/shared/schema/index.ts'
import type { ChromePen, InputMode, KeyInput, PointerInput } from '../../core-interfaces.ts'
import { hasLeftPage } from '../../doc/layer-tree.ts'
import { PointerType } from '../../engine.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer, Vector } from '../../layer.ts'
import { GestureUndoStep } from './gesture.ts'

export type BlurHandle = 'START' | 'END'

/**
 * Compared with distances in screen coordinates, so zooming doesn't change how close a press must
 * be.
 */
const REACH = 8

/**
 * Edit mode for a progressive blur, with two draggable handles for where the blur starts and ends in the layer's box.
 */
export class ProgressiveBlurEdit implements InputMode {
  private step: GestureUndoStep | null = null
  private held: BlurHandle | null = null
  /**
   * The effects list that `index` refers to. When another client changes the effects, comparing with this list finds
   * the blur again.
   */
  private lastEffects: readonly Effect[]

  constructor(
    private readonly it: EngineInstance,
    private readonly layer: Layer,
    private index: number,
    private chosen: BlurHandle = 'END',
  ) {
    this.lastEffects = layer.get('effects')
    it.redraw()
  }

  static canEdit(layer: Layer, index: number): boolean {
    return layer.get('effects')[index]?.blurOpType === 'PROGRESSIVE'
  }

  get busy(): boolean {
    return this.step !== null
  }

  selectHandle(handle: BlurHandle): void {
    this.chosen = handle
    this.it.redraw()
  }

  private place(handle: BlurHandle): Vector {
    const effect = this.layer.get('effects')[this.index]
    // Without a stored offset, the handles sit at the middle of the top and bottom edges: in a 200
    // by 100 box, START is at (100, 0) and END at (100, 100).
    const at = (handle === 'START' ? effect?.startOffset : effect?.endOffset) ?? {
      x: 0.5,
      y: handle === 'START' ? 0 : 1,
    }
    const { x, y } = this.layer.laid.size
    const page = transformPoint(this.it.doc.pageMatrix(this.layer), at.x * x, at.y * y)
    return this.it.toScreen(page.x, page.y)
  }

  handlePointer(e: PointerInput): boolean {
    if (e.type === PointerType.DOWN && e.button === 0) {
      // END is tested first, so it wins when both handles are within reach, such as when they
      // coincide.
      const near = (['END', 'START'] as const).find((h) => {
        const p = this.place(h)
        return Math.hypot(p.x - e.x, p.y - e.y) <= REACH
      })
      if (!near) return false
      this.step = GestureUndoStep.begin(this.it, 'Effect')
      this.held = near
      this.selectHandle(near)
      return true
    }
    if (!this.step) return false
    if (e.type === PointerType.CANCEL) this.blur()
    else if (e.type === PointerType.UP) {
      this.step.commit()
      this.step = null
    } else this.move(e)
    return true
  }

  private move(e: PointerInput): void {
    const { x: w, y: h } = this.layer.laid.size
    const p = transformPoint(invert(this.it.doc.pageMatrix(this.layer)), e.page.x, e.page.y)
    // Keeps handles inside the box: with a width of 200, x = 50 gives 0.25 and x = 250 gives 1. A
    // side of zero gives 0 instead of dividing by zero.
    const share = (v: number, side: number) => Math.min(1, Math.max(0, side ? v / side : 0))
    const offset = { x: share(p.x, w), y: share(p.y, h) }
    const change: Partial<Effect> = this.held === 'START' ? { startOffset: offset } : { endOffset: offset }
    const effects = this.layer.get('effects').map((f, i) => (i === this.index ? { ...f, ...change } : f))
    this.step?.write.setVisibleFields(this.layer, { effects })
    this.it.redraw()
  }

  handleKey(e: KeyInput): boolean {
    if (e.phase === 'up' || (e.key !== 'Escape' && e.key !== 'Enter')) return false
    // During a drag, either key only cancels the drag. The mode ends on the next press.
    if (this.step) this.blur()
    else this.it.setMode(null)
    return true
  }

  draw(pen: ChromePen): void {
    const [a, b] = [this.place('START'), this.place('END')]
    pen.drawLine(a.x, a.y, b.x, b.y, 'selection')
    for (const [handle, p] of [
      ['START', a],
      ['END', b],
    ] as const) {
      pen.drawCircle(p.x, p.y, 5, handle === this.chosen ? 'selection' : 'handleFill', 'handleStroke')
    }
  }

  outside(): void {
    if (this.step) return
    // A layer that has left the page counts as having no effects, so the blur isn't found and the
    // mode ends.
    const effects = hasLeftPage(this.it.shownPage, this.layer) ? [] : this.layer.get('effects')
    const at = mapOldToNewEntryIndices(this.lastEffects, effects)[this.index]
    if (at == null || !ProgressiveBlurEdit.canEdit(this.layer, at)) return this.it.setMode(null)
    // Update both together, because the index is only meaningful within this list.
    this.index = at
    this.lastEffects = effects
  }

  /**
   * Drops an unfinished drag. Committed drags stay, since release has already cleared the step.
   */
  blur(): void {
    this.step?.cancel()
    this.step = null
  }

  end(): void {
    this.blur()
    this.it.redraw()
  }
}
