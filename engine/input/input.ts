import { canvasChromeMetrics } from '../../src/shared/design/chrome.ts'
import { boxContains, expandBox } from '../../src/shared/geometry/matrix.ts'
import { layerWithNameAt } from '../chrome/frame-names.ts'
import { isNearRightOrBottomEdge, ScrollbarDrag, scrollbarAt } from '../chrome/scrollbars.ts'
import { runCommand } from '../commands/run.ts'
import type {
  Press as Begun,
  CanvasInputHandler,
  ChromePen,
  Gesture,
  KeyInput,
  PointerInput,
} from '../core-interfaces.ts'
import { boundingBoxOnPage, isPositionedByComponent, isRemoved, withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import {
  KEY_HANDLED,
  MOD_ALT,
  MOD_CTRL,
  MOD_PRIMARY,
  MOD_SHIFT,
  OK,
  POINTER_CAPTURE,
  POINTER_HANDLED,
  PointerType,
} from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { hugOrFillSide } from '../layout/edit-in-layout.ts'
import { isEditableAsPath } from '../vector/target-layers.ts'
import { endViewResize, uncoveredCanvasBox } from './camera.ts'
import { DragCornerRadius } from './gestures/corner-radius.ts'
import { DRAWN_LAYERS, DrawLayer } from './gestures/draw.ts'
import { DrawMeasurement, highlightSide, nearestSideAt } from './gestures/draw-measurement.ts'
import { GuideDrag, guideAt } from './gestures/guide.ts'
import { DragLineEnd, selectedStraightLine } from './gestures/line-end.ts'
import { SelectWithMarquee } from './gestures/marquee.ts'
import { MoveLayers } from './gestures/move.ts'
import { PanView } from './gestures/pan.ts'
import { ResizeLayers, resizeDirection } from './gestures/resize.ts'
import { MoveRotationCentre, RotateLayers, rotateSelection, rotationCursorAngle } from './gestures/rotate.ts'
import {
  isClickThroughContainer,
  layerForClick,
  layerForDoubleClick,
  pickThroughGroups,
  pickTopmostLayer,
  visibleLayersAt,
} from './pick-layers.ts'
import { radiusHandleAt } from './radius-handles.ts'
import {
  isInsideSelectionBox,
  resizeHandleAt,
  rotationCornerAt,
  type SelectionBox,
  selectionBox,
} from './selection-box.ts'

/** Distance after which a press becomes a drag, in CSS pixels. */
const DRAG_DISTANCE = 3
/** Distance after which a press with a finger becomes a drag, in CSS pixels. */
const TOUCH_DRAG_DISTANCE = 8

/** A ruler's thickness in CSS pixels. */
const RULER_THICKNESS = canvasChromeMetrics.ruler.thickness

interface Press extends Begun {
  at: PointerInput
  drag(p: PointerInput): Gesture | null
}

const isPointerOnSelection = (
  it: EngineInstance,
  p: PointerInput,
  box: SelectionBox,
  picked = pickTopmostLayer(it, p.page),
) => isInsideSelectionBox(it, box, p.x, p.y) && box.layers.some((layer) => picked?.chain.includes(layer))

/**
 * Whether a selected layer is completely behind another one, as a mask is behind its photo. Such a layer can't be
 * grabbed anywhere else, so a drag on the layer in front moves the selected one.
 */
function isSelectionHiddenBehind(
  engine: EngineInstance,
  p: PointerInput,
  { layers }: SelectionBox,
  front: Layer,
): boolean {
  if (layers.some((layer) => withAncestors(front).includes(layer) || withAncestors(layer).includes(front)))
    return false
  const under = visibleLayersAt(engine, p.page, 0)
  return layers.some(
    (layer) =>
      under.includes(layer) &&
      // A copy that covers its original can be smaller by a rounding error. The layer still counts as hidden.
      boxContains(expandBox(boundingBoxOnPage(front), 0.001), boundingBoxOnPage(layer)) &&
      !layer.get('locked') &&
      !isPositionedByComponent(layer),
  )
}

/** Handles pointer and keyboard input on the canvas, and starts drags. */
export class CanvasInput implements CanvasInputHandler {
  /**
   * Whether the space bar is held. Drags then pan the view; a layer that is already being moved stays in its parent.
   */
  space = false
  #press: Press | null = null
  #gesture: Gesture | null = null
  #last: PointerInput | null = null
  /** A pointer move that is only processed in the next frame, or before the next other event. */
  #delayedMove: PointerInput | null = null
  coalesce = false
  #cursor = ''
  /** Whether the pointer is near the edge of the canvas. The scrollbars are visible then. */
  #isNearEdge = false
  /** Whether an arrow key is held and moves layers. All its repetitions belong to one open undo step. */
  #isNudging = false

  constructor(readonly it: EngineInstance) {}

  get last(): PointerInput | null {
    return this.#last
  }
  get gesture(): Gesture | null {
    return this.#gesture
  }

  // ---------------------------------------------------------------- pointer

  handlePointer(p: PointerInput): number {
    return this.#cancelOnError(() => this.#handlePointer(p))
  }

  /**
   * Cancels the drag if an error occurs in it. Its undo step would otherwise stay open, and the file would accept neither
   * further edits nor changes of other users.
   */
  #cancelOnError<T>(handle: () => T): T {
    try {
      return handle()
    } catch (error) {
      this.cancel()
      throw error
    }
  }

  #handlePointer(p: PointerInput): number {
    const { it } = this
    if (p.type === PointerType.MOVE && this.coalesce && this.#needsOnlyLastMove) {
      this.#delayedMove = p
      it.redraw()
      return 0
    }
    this.flush()
    this.#last = p
    switch (p.type) {
      case PointerType.DOWN:
        return this.#pointerDown(p)
      case PointerType.MOVE:
        this.#move(p)
        return 0
      case PointerType.UP:
        return this.#pointerUp(p)
      case PointerType.CANCEL:
        this.cancel()
        return 0
      default:
        return 0
    }
  }

  /** Whether only the last pointer move of each frame is needed. Freehand tools need all of them. */
  get #needsOnlyLastMove() {
    return !this.it.mode || (this.it.tool !== 'PENCIL' && this.it.tool !== 'BRUSH')
  }

  flush() {
    const move = this.#delayedMove
    if (!move) return
    this.#delayedMove = null
    this.#last = move
    this.#cancelOnError(() => this.#move(move))
  }

  /** Runs once per frame. Scrolls the view while something is dragged near the canvas's edge. */
  scrollAtCanvasEdge() {
    this.flush()
    const p = this.#last
    const gesture = this.#gesture
    const { camera, mode, viewport } = this.it
    if (!p || !(gesture || mode?.dragging) || gesture instanceof PanView || gesture instanceof ScrollbarDrag)
      return
    const dx = edgeScrollSpeed(p.x, viewport.width)
    const dy = edgeScrollSpeed(p.y, viewport.height)
    if (!dx && !dy) return
    this.it.setCamera({ x: camera.x - dx, y: camera.y - dy, zoom: camera.zoom })
    this.#last = { ...p, page: this.it.toPage(p.x, p.y) }
    const last = this.#last
    this.#cancelOnError(() => {
      if (gesture) gesture.move(last)
      else mode?.handlePointer({ ...last, type: PointerType.MOVE })
    })
  }

  #pointerDown(p: PointerInput): number {
    const { it } = this
    endViewResize(it)
    const panning = p.button === 1 || it.tool === 'HAND' || (this.space && !it.mode)
    if (panning) {
      it.glide = null
      this.#gesture = new PanView(it, p)
      this.#showCursor(p)
      return POINTER_CAPTURE | POINTER_HANDLED
    }
    if (p.button === 2 || (p.button === 0 && p.ctrl && it.view.ctrlClickMenus)) {
      this.#press = {
        at: p,
        drag: () => (it.view.rightDragPan ? new PanView(it, p) : null),
        click: () => this.#openContextMenu(p),
      }
      return POINTER_CAPTURE | POINTER_HANDLED
    }
    if (p.button !== 0) return 0
    const bar = scrollbarAt(it, p.x, p.y)
    if (bar) {
      this.#gesture = new ScrollbarDrag(it, p, bar)
      it.redraw()
      return POINTER_CAPTURE | POINTER_HANDLED
    }
    if (it.mode) {
      if (it.mode.handlePointer(p)) return POINTER_CAPTURE | POINTER_HANDLED
      // a press outside the edited text or path ends the editing mode, and then has its usual effect
      it.setMode(null)
    }
    this.#endNudge()
    const press = this.#findPress(p)
    if (!press) return 0
    this.#press = press
    it.redraw()
    return POINTER_CAPTURE | POINTER_HANDLED
  }

  /**
   * Finds out what a press does, in this order: the current tool, handles of the selection, names of frames, guides,
   * layers, and the page itself.
   */
  #findPress(p: PointerInput): Press | null {
    const { it } = this
    const page = it.shownPage
    if (!page) return null
    const { tool } = it
    if (tool === 'EYEDROPPER') {
      it.emit({ type: 'COLOR_PICK', x: p.x, y: p.y })
      it.setTool('MOVE')
      return null
    }
    if (tool === 'COMMENT' || tool === 'IMAGE') return null
    if (tool === 'ANNOTATION') return this.#annotationPress(p)
    if (tool === 'MEASUREMENT') return this.#measurementPress(p)
    const busy = it.steps.open !== null
    const modeOf = hooks.tools[tool]
    if (modeOf && !it.readOnly && !busy) {
      const mode = modeOf(it)
      if (mode) {
        it.setMode(mode)
        mode.handlePointer(p)
        return { at: p, drag: () => null }
      }
    }
    if (DRAWN_LAYERS[tool]) {
      if (it.readOnly || busy) return null
      return {
        at: p,
        drag: () => new DrawLayer(it, p, tool),
        click: () => {
          this.#gesture = new DrawLayer(it, p, tool)
          ;(this.#gesture as DrawLayer).drawAtDefaultSize()
          this.#finishGesture()
        },
      }
    }
    return this.#findPressBelow(p, page, hooks.chrome)
  }

  /**
   * Handles a press with the annotation tool. A click on a layer makes the page show a text field for the annotation.
   */
  #annotationPress(p: PointerInput): Press {
    const { it } = this
    return {
      at: p,
      drag: () => null,
      click: () => {
        const layer = it.canWriteAnnotations && pickTopmostLayer(it, p.page)?.chain.at(-1)
        if (!layer) return
        const { x, y, width, height } = boundingBoxOnPage(layer)
        const { zoom } = it.camera
        const box = { ...it.toScreen(x, y), width: width * zoom, height: height * zoom }
        it.emit({ type: 'ANNOTATION_OPEN', ref: layer.id, index: -1, dot: false, ...box })
        if (!it.view.keepToolSelected) it.setTool('MOVE')
      },
    }
  }

  #measurementPress(p: PointerInput): Press {
    const { it } = this
    const from = it.canWriteAnnotations && it.steps.open === null && nearestSideAt(it, p)
    if (!from) return { at: p, drag: () => null }
    const measuring = new DrawMeasurement(it, p, from)
    return { at: p, drag: () => measuring, click: () => measuring.click() }
  }

  /**
   * Finds out what a press does: overlays such as handles can take it first, then the layers under them. `chrome`: the
   * overlays that haven't declined the press yet.
   */
  #findPressBelow(p: PointerInput, page: DocNode, chrome: typeof hooks.chrome): Press {
    const { it } = this
    it.measurement = null
    for (const [i, layer] of chrome.entries()) {
      const taken = layer.press?.(p, it)
      if (taken === true) return { at: p, drag: () => null }
      const under = (to: PointerInput) => this.#findPressBelow(p, page, chrome.slice(i + 1)).drag(to)
      if (taken) return { at: p, drag: under, ...taken }
    }
    const mayWrite = !it.readOnly && it.steps.open === null
    const title = layerWithNameAt(it, p.x, p.y)
    const box = mayWrite ? selectionBox(it) : null
    if (box && !box.layers.some((layer) => layer.get('locked') || isPositionedByComponent(layer))) {
      // another user can delete the layers after the press, before the pointer has moved far enough for a drag
      const unlessRemoved = (start: () => Gesture) => () => (box.layers.some(isRemoved) ? null : start())
      const round = radiusHandleAt(it, box, p.x, p.y)
      if (round) return { at: p, drag: unlessRemoved(() => new DragCornerRadius(it, box.layers[0]!, round)) }
      const point = it.turningPoint && it.toScreen(it.turningPoint.x, it.turningPoint.y)
      if (point && Math.hypot(point.x - p.x, point.y - p.y) <= 8)
        return { at: p, drag: () => new MoveRotationCentre(it) }
      const handle = resizeHandleAt(it, box, p.x, p.y)
      const [only] = box.layers
      const side = handle && !(handle.x && handle.y) ? (handle.x ? 'x' : 'y') : null
      if (side && p.clicks === 2 && box.layers.length === 1 && hugOrFillSide(it, only!, side, p.alt))
        return { at: p, drag: () => null }
      const line = handle && it.tool !== 'SCALE' && selectedStraightLine(it, box)
      if (line) return { at: p, drag: unlessRemoved(() => new DragLineEnd(it, p, line, box, handle)) }
      if (handle)
        return {
          at: p,
          drag: unlessRemoved(() => new ResizeLayers(it, p, box, handle, it.tool === 'SCALE')),
        }
      // the name of a selected frame overlaps the area for rotating it, and has priority there
      const turn = title ? null : rotationCornerAt(it, box, p.x, p.y)
      if (turn)
        return {
          at: p,
          drag: unlessRemoved(() => new RotateLayers(it, p, box, turn)),
          // a press without a drag has the same effect as a click on the layer under the pointer
          click: (to) => this.#pressOnPage(p, page, box, mayWrite).click?.(to),
        }
    }
    if (title && box && !p.shift && !box.layers.includes(title) && isPointerOnSelection(it, p, box))
      // The name of another frame covers the selection here. A drag moves the selection, and a click selects that
      // frame.
      return {
        at: p,
        drag: (to) => this.#startMove(p, to, mayWrite),
        click: (to) => this.#pressOnLayer(p, title, mayWrite, true).click?.(to),
      }
    if (title) return this.#pressOnLayer(p, title, mayWrite, true)
    const guide = guideAt(it, p.x, p.y)
    if (guide && mayWrite) {
      // the rulers are at the edges of the area that no panel covers
      const free = uncoveredCanvasBox(it)
      const [axis, edge] = guide.axis === 'Y' ? (['Y', free.y] as const) : (['X', free.x] as const)
      return {
        at: p,
        drag: () => new GuideDrag(it, page, axis, edge + RULER_THICKNESS, guide.guid ?? null),
        click: () => {
          it.guide = guide.guid ?? null
          it.select([])
        },
      }
    }
    it.guide = null
    return this.#pressOnPage(p, page, box, mayWrite)
  }

  #pressOnPage(p: PointerInput, page: DocNode, box: SelectionBox | null, mayWrite: boolean): Press {
    const { it } = this
    const picked = p.primary ? pickThroughGroups(it, p.page) : pickTopmostLayer(it, p.page)
    const deepest = picked?.chain.at(-1) ?? null
    // set if the pointer is on the empty background of a container, such as a top-level frame, in which clicks select
    // single children
    const ground = deepest && isClickThroughContainer(it, deepest) ? deepest : null
    if (p.primary && deepest && !ground) return this.#pressOnLayer(p, deepest, mayWrite, false)
    const layer = picked && layerForClick(it, picked)
    if (p.clicks >= 2 && picked && !p.shift) {
      const inside = layerForDoubleClick(it, picked)
      if (inside) return this.#pressOnLayer(p, inside, mayWrite, false)
      if (layer && it.selection.includes(layer.id) && mayWrite) {
        // text editing begins with the second press, so that a double click selects a word
        if (layer.get('type') === 'TEXT' && this.startEditing(layer, p)) return { at: p, drag: () => null }
        // Path editing only begins when the button is released. If the pointer moves before, the layer is dragged.
        const press = this.#pressOnLayer(p, layer, mayWrite, false)
        return { ...press, click: (to) => this.startEditing(layer, p) || press.click?.(to) }
      }
    }
    // a selected frame can be dragged by its empty background
    if (!layer && !p.primary && box && isPointerOnSelection(it, p, box, picked))
      return { at: p, drag: (to) => this.#startMove(p, to, mayWrite) }
    if (layer && !p.shift && box && isSelectionHiddenBehind(it, p, box, layer))
      return {
        at: p,
        drag: (to) => this.#startMove(p, to, mayWrite),
        click: (to) => this.#pressOnLayer(p, layer, mayWrite, false).click?.(to),
      }
    if (layer) return this.#pressOnLayer(p, layer, mayWrite, false)
    return {
      at: p,
      drag: () => {
        if (!p.shift) it.select([])
        return new SelectWithMarquee(it, p, ground ?? it.focused ?? page)
      },
      click: () => {
        if (ground) {
          if (!p.shift) it.select([ground.id])
          else this.#toggleSelected(ground)
        } else if (!p.shift) it.select([])
      },
    }
  }

  #pressOnLayer(p: PointerInput, layer: Layer, mayWrite: boolean, title: boolean): Press {
    const { it } = this
    const selected = withAncestors(layer).some((up) => it.selection.includes(up.id))
    if (!selected && !p.shift) it.select([layer.id])
    if (title && p.clicks >= 2 && mayWrite) {
      const box = boundingBoxOnPage(layer)
      const at = it.toScreen(box.x, box.y)
      it.emit({ type: 'REQUEST_RENAME', ref: layer.id, x: at.x, y: at.y - 20, width: 160, height: 20 })
    }
    return {
      at: p,
      drag: (to) => {
        if (!selected && p.shift) it.select([...it.selection, layer.id])
        return this.#startMove(p, to, mayWrite)
      },
      // the selection only changes when the button is released, so that several selected layers can be dragged together
      click: () => {
        if (p.shift) this.#toggleSelected(layer)
        else if (selected) it.select([layer.id])
      },
    }
  }

  #startMove(p: PointerInput, to: PointerInput, mayWrite: boolean): Gesture | null {
    const { it } = this
    if (!mayWrite) return null
    const refs = it.selection
    const layers = it.layers(refs)
    const pinned = layers.some(isPositionedByComponent)
    if (
      (pinned && to.alt) ||
      layers.some((layer) => !isPositionedByComponent(layer) && !layer.get('locked'))
    ) {
      const moving = new MoveLayers(it, p, refs, to.alt)
      if (moving.carried.length) return moving
      it.steps.cancel()
    }
    if (pinned) it.emit({ type: 'REFUSED', code: 'inside-instance' })
    return null
  }

  #toggleSelected(layer: Layer) {
    const { it } = this
    const refs = it.selection
    it.select(refs.includes(layer.id) ? refs.filter((ref) => ref !== layer.id) : [...refs, layer.id])
  }

  #move(p: PointerInput) {
    const { it } = this
    const press = this.#press
    const near = isNearRightOrBottomEdge(it, p.x, p.y)
    if (near || this.#isNearEdge) it.redraw()
    this.#isNearEdge = near
    if (press && !this.#gesture) {
      const far = p.kind === 2 ? TOUCH_DRAG_DISTANCE : DRAG_DISTANCE
      if (it.mode && press.at.button === 0) {
        it.mode.handlePointer(p)
        return
      }
      if (Math.hypot(p.x - press.at.x, p.y - press.at.y) <= far) return
      this.#press = null
      this.#gesture = press.drag(p)
    }
    if (this.#gesture) {
      this.#gesture.move(p)
      this.#showCursor(p)
      return
    }
    if (it.mode) {
      if (it.mode.handlePointer(p)) return this.#showCursor(p)
    }
    this.#updateHover(p)
    this.#showCursor(p)
  }

  #pointerUp(p: PointerInput): number {
    const press = this.#press
    this.#press = null
    if (this.#gesture) {
      this.#gesture.move(p)
      this.#gesture.finish(p)
      this.#finishGesture()
    } else if (this.it.mode?.handlePointer(p)) return POINTER_HANDLED
    else press?.click?.(p)
    this.#updateHover(p)
    this.#showCursor(p)
    return POINTER_HANDLED
  }

  #finishGesture() {
    const gesture = this.#gesture
    this.#gesture = null
    if (gesture?.label && this.it.steps.isDragWriting) this.it.steps.commit()
    this.it.redraw()
  }

  cancel() {
    this.#delayedMove = null
    this.#press = null
    const gesture = this.#gesture
    this.#gesture = null
    this.#isNudging = false
    // the mode must end its drag, because it would otherwise continue to write to a cancelled undo step
    try {
      if (this.#last) this.it.mode?.handlePointer({ ...this.#last, type: PointerType.CANCEL })
    } finally {
      if (this.it.steps.isDragWriting) this.it.steps.cancel()
    }
    gesture?.cancel?.()
    this.it.redraw()
  }

  #updateHover(p: PointerInput) {
    const { it } = this
    // the measurement tool highlights the side under the pointer
    if (it.tool === 'MEASUREMENT') it.redraw()
    if (it.tool === 'ANNOTATION') return it.setHover(pickTopmostLayer(it, p.page)?.chain.at(-1)?.id ?? null)
    if (it.tool !== 'MOVE' && it.tool !== 'SCALE') return it.setHover(null)
    const title = layerWithNameAt(it, p.x, p.y)
    if (title) return it.setHover(title.id)
    const picked =
      p.x < -1000 ? null : p.primary ? pickThroughGroups(it, p.page) : pickTopmostLayer(it, p.page)
    const deepest = picked?.chain.at(-1) ?? null
    // on the empty background of a frame, the frame is highlighted, since a click there selects it
    const ground = deepest && isClickThroughContainer(it, deepest) ? deepest : null
    const layer = p.primary ? deepest : picked && (layerForClick(it, picked) ?? ground)
    it.setHover(layer?.id ?? null)
  }

  #openContextMenu(p: PointerInput) {
    const { it } = this
    const about = it.mode?.menu?.(p)
    if (about) {
      it.emit({ type: 'CONTEXT_MENU', x: p.x, y: p.y, refs: [...it.selection], guide: null, ...about })
      return
    }
    const guide = guideAt(it, p.x, p.y)
    if (guide?.guid) {
      it.guide = guide.guid
      it.select([])
    } else {
      const picked = pickTopmostLayer(it, p.page)
      // the name above a frame counts as part of the frame
      const layer =
        layerWithNameAt(it, p.x, p.y) ?? (picked && (layerForClick(it, picked) ?? picked.chain.at(-1)!))
      if (layer && !withAncestors(layer).some((up) => it.selection.includes(up.id))) it.select([layer.id])
      if (!layer) it.select([])
    }
    it.emit({
      type: 'CONTEXT_MENU',
      x: p.x,
      y: p.y,
      refs: [...it.selection],
      guide: guide?.guid ? `${guide.guid.sessionID}:${guide.guid.localID}` : null,
    })
  }

  startGuideDrag(axis: 'X' | 'Y', rulerThickness: number) {
    const page = this.it.shownPage
    if (!page) return
    this.#press = null
    this.#gesture = new GuideDrag(this.it, page, axis, rulerThickness, null)
  }

  startEditing(layer: Layer, p: PointerInput | null) {
    const mode = hooks.edit(this.it, layer, p && this.it.toLayer(layer, p.x, p.y))
    if (!mode) return false
    this.it.setMode(mode)
    return true
  }

  // ---------------------------------------------------------------- cursor

  #showCursor(p: PointerInput) {
    const cursor = this.#cursorAt(p)
    const key = `${cursor.kind} ${Math.round(cursor.angle ?? 0)}`
    if (key === this.#cursor) return
    this.#cursor = key
    this.it.emit({ type: 'CURSOR', kind: cursor.kind, angle: cursor.angle ?? 0 })
  }

  #cursorAt(p: PointerInput): { kind: string; angle?: number } {
    const { it } = this
    if (this.#gesture) return this.#gesture.cursor ?? { kind: 'DEFAULT' }
    if (scrollbarAt(it, p.x, p.y)) return { kind: 'DEFAULT' }
    if (this.space || it.tool === 'HAND') return { kind: 'HAND' }
    const own = it.mode?.cursor?.(p)
    if (own) return own
    if (DRAWN_LAYERS[it.tool]) return { kind: 'CROSSHAIR' }
    const byTool = TOOL_CURSORS[it.tool]
    if (byTool) return { kind: byTool }
    for (const layer of hooks.chrome) {
      const handle = layer.hover?.(p, it)
      if (handle) return handle
    }
    const box = it.readOnly ? null : selectionBox(it)
    if (box && !box.layers.some((layer) => layer.get('locked') || isPositionedByComponent(layer))) {
      if (radiusHandleAt(it, box, p.x, p.y)) return { kind: 'DEFAULT' }
      const handle = resizeHandleAt(it, box, p.x, p.y)
      if (handle) return { kind: 'RESIZE', angle: resizeDirection(it, box, handle) }
      const turn = layerWithNameAt(it, p.x, p.y) ? null : rotationCornerAt(it, box, p.x, p.y)
      if (turn) return { kind: 'ROTATE', angle: rotationCursorAngle(it, box, turn) }
    }
    const guide = guideAt(it, p.x, p.y)
    if (guide) return { kind: 'RESIZE', angle: guide.axis === 'Y' ? 90 : 0 }
    return { kind: 'DEFAULT' }
  }

  // ---------------------------------------------------------------- keys

  handleKey(k: KeyInput): number {
    this.flush()
    const { it } = this
    const down = k.phase === 'down'
    if (k.code === 'Space' && it.mode?.typing) return 0
    // Shift + Space is a shortcut of the page, unless a drag is in progress
    if (k.code === 'Space' && k.shift && down && !this.space && !this.#press && !this.#gesture) return 0
    if (k.code === 'Space' && !it.mode?.handleKey(k)) {
      if (this.space !== down) {
        this.space = down
        this.#applyModifiers(k)
      }
      return KEY_HANDLED
    }
    if (k.code === 'Space') return KEY_HANDLED
    if (/^(Shift|Alt|Control|Meta)/.test(k.code)) {
      this.#applyModifiers(k)
      return 0
    }
    // Control + Tab is a shortcut of the window, which switches to the next tab
    if (k.code === 'Tab' && k.ctrl && !this.#gesture) return 0
    if (it.mode?.handleKey(k)) {
      if (!it.mode) this.#updateCursor()
      return KEY_HANDLED
    }
    if (!down) {
      if (k.code.startsWith('Arrow')) this.#endNudge()
      return 0
    }
    if (k.code === 'Escape') return this.#handleEscape()
    // during a drag, Tab must not move the keyboard focus away from the canvas, as this would end the drag
    if (this.#gesture) return k.code === 'Tab' ? KEY_HANDLED : 0
    if (k.code.startsWith('Arrow')) return this.#handleArrowKey(k)
    // undo and delete must include what a held arrow key has moved so far, so commit its undo step first
    this.#endNudge()
    const selected = it.selection.length > 0
    const run = (name: Parameters<typeof runCommand>[1]) => (runCommand(it, name), KEY_HANDLED)
    if (!selected || k.primary || k.alt) return 0
    if (k.code === 'Enter' || k.code === 'NumpadEnter') {
      if (k.shift) return run('SELECT_PARENT')
      const [layer] = it.selected
      // if several paths are selected, they can be edited together
      const editable =
        it.selection.length === 1
          ? !layer!.children.length
          : it.selected.every(({ node }) => isEditableAsPath(node.type))
      if (editable && !it.readOnly && this.startEditing(layer!, null)) return KEY_HANDLED
      return run('SELECT_CHILDREN')
    }
    // while text is edited, this key types a character, for example a comma on a Turkish keyboard and "#" on a German
    // one
    if (k.code === 'Backslash' && !k.shift && !it.mode?.typing) return run('SELECT_PARENT')
    if (k.code === 'Tab') return run(k.shift ? 'SELECT_PREV_SIBLING' : 'SELECT_NEXT_SIBLING')
    return 0
  }

  #handleEscape(): number {
    const { it } = this
    if (this.#gesture || this.#press) this.cancel()
    else if (it.mode) it.setMode(null)
    else if (it.tool !== 'MOVE') it.setTool('MOVE')
    else if (it.selection.length) it.select([])
    else return 0
    this.#updateCursor()
    return KEY_HANDLED
  }

  /**
   * Updates the cursor after something has disappeared under a pointer that doesn't move, such as a handle or an edited
   * text.
   */
  #updateCursor() {
    if (this.#last) this.#showCursor(this.#last)
  }

  #handleArrowKey(k: KeyInput): number {
    const { it } = this
    const turns = it.view.rotateWithArrows && k.primary && /Up|Down/.test(k.code)
    if (!it.selection.length || it.readOnly || (k.alt && !turns)) return 0
    const step = k.shift ? it.nudge.big : it.nudge.small
    const dx = k.code === 'ArrowLeft' ? -step : k.code === 'ArrowRight' ? step : 0
    const dy = k.code === 'ArrowUp' ? -step : k.code === 'ArrowDown' ? step : 0
    // all repetitions of a held key belong to one undo step
    if (!this.#isNudging && !it.steps.open) {
      it.steps.begin('step', k.alt ? 'Rotate' : k.primary ? 'Resize' : 'Move')
      this.#isNudging = true
    }
    if (k.alt) {
      rotateSelection(it, (k.shift ? 15 : 1) * Math.sign(dy))
      return KEY_HANDLED
    }
    if (runCommand(it, 'NUDGE', { dx, dy, resize: k.primary }).status !== OK && this.#isNudging)
      this.#endNudge()
    return KEY_HANDLED
  }

  #endNudge() {
    if (!this.#isNudging) return
    this.#isNudging = false
    if (this.it.steps.open === 'step') this.it.steps.commit()
  }

  /**
   * Updates the current drag or the highlighted layer when a modifier key is pressed or released while the pointer
   * doesn't move.
   */
  #applyModifiers(k: KeyInput) {
    const p = this.#last
    if (!p) return
    this.#last = { ...p, shift: k.shift, alt: k.alt, primary: k.primary, ctrl: k.ctrl }
    // distances to other layers are shown while Alt is held, so draw the canvas again
    if (k.alt !== p.alt) this.it.redraw()
    if (this.#gesture) this.#gesture.move(this.#last)
    else if (!this.#press) this.#updateHover(this.#last)
    this.#showCursor(this.#last)
  }

  handleBlur() {
    this.space = false
    this.#endNudge()
    // let an editing mode finish its drag first, as a freehand line would otherwise be lost
    this.it.mode?.blur?.()
    if (this.#gesture || this.#press) this.cancel()
    // the release of Alt will go to whatever has the keyboard focus then, so assume that it was released
    if (this.#last?.alt) {
      this.#last = { ...this.#last, alt: false }
      this.it.redraw()
    }
  }

  drawGesture(pen: ChromePen) {
    this.#gesture?.draw?.(pen)
    const edge =
      this.it.tool === 'MEASUREMENT' && !this.#gesture && this.#last && nearestSideAt(this.it, this.#last)
    if (edge) highlightSide(pen, edge)
  }
}

/** Distance from the canvas's edge at which a drag begins to scroll the view, in CSS pixels. */
const SCROLL_EDGE = 12
/** Maximum speed at which a drag near the canvas's edge scrolls the view, in CSS pixels per frame. */
const MAX_EDGE_SCROLL = 14

function edgeScrollSpeed(at: number, size: number): number {
  const beyond = at < SCROLL_EDGE ? at - SCROLL_EDGE : at > size - SCROLL_EDGE ? at - size + SCROLL_EDGE : 0
  return Math.max(-MAX_EDGE_SCROLL, Math.min(MAX_EDGE_SCROLL, beyond))
}

const TOOL_CURSORS: Partial<Record<string, string>> = {
  PEN: 'PEN',
  PENCIL: 'PENCIL',
  BRUSH: 'BRUSH',
  TEXT: 'CROSSHAIR',
  TEXT_PATH: 'TEXT_PATH',
  EYEDROPPER: 'EYEDROPPER',
  COMMENT: 'COMMENT',
  ANNOTATION: 'COMMENT',
  MEASUREMENT: 'CROSSHAIR',
}

export function decodeModifiers(modifiers: number) {
  return {
    shift: (modifiers & MOD_SHIFT) !== 0,
    alt: (modifiers & MOD_ALT) !== 0,
    ctrl: (modifiers & MOD_CTRL) !== 0,
    primary: (modifiers & MOD_PRIMARY) !== 0,
  }
}
