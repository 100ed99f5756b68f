import { canvasChromeMetrics } from '../../src/shared/design/chrome.ts'
import { isInstance, isInstantiable } from '../../src/shared/document/layer-kinds.ts'
import { distanceLines } from '../../src/shared/geometry/distance-lines.ts'
import { isDegenerate, unionBoxes } from '../../src/shared/geometry/matrix.ts'
import type { ChromeLayer } from '../core-interfaces.ts'
import { boundingBoxOnPage } from '../doc/layer-tree.ts'
import type { Hooks } from '../hooks.ts'
import { PanView } from '../input/gestures/pan.ts'
import { radiusHandles } from '../input/radius-handles.ts'
import {
  cornerOnScreen,
  isSingleLineText,
  MIN_SIDE_WITH_HANDLE,
  type SelectionBox,
  selectionBox,
  sizeOnScreen,
} from '../input/selection-box.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { outlineOf } from '../look/outline.ts'
import { annotationPressHandlers, drawAnnotations } from './annotations.ts'
import { formatLength } from './format-length.ts'
import { drawFrameNames, statusPressHandlers } from './frame-names.ts'
import { drawLayoutGuidesAndSlices, drawPixelGrid, drawRulerGuides } from './grids.ts'
import { drawMeasurements, measurementPressHandlers } from './measurements.ts'
import { drawOtherUsers } from './other-users.ts'
import type { CanvasPen } from './pen.ts'
import { cursorOverLinks, drawPrototypeLinks, linkPressHandlers, linksNextFrame } from './prototype-arrows.ts'
import { shadeOutsideSafeAreas } from './safe-areas.ts'
import { drawScrollbars, scrollbarsNextFrame } from './scrollbars.ts'

const { sizeBadge, handle: HANDLE, radiusHandle } = canvasChromeMetrics
/** Size in CSS pixels of the handles next to a text that is only a few pixels high. */
const TEXT_HANDLE = 6

/** Installs everything that is drawn over the document, sorted from back to front. */
export function installChrome(hooks: Hooks) {
  const layers: [string, number, (pen: CanvasPen) => void][] = [
    ['layout guides', 10, drawLayoutGuidesAndSlices],
    ['pixel grid', 20, drawPixelGrid],
    ['ruler guides', 30, drawRulerGuides],
    ['titles', 40, drawFrameNames],
    ['hover', 50, drawHoverOutlines],
    ['selection', 60, drawSelection],
    ['distances', 70, drawDistancesToHovered],
    ['safe areas', 75, shadeOutsideSafeAreas],
    ['gesture', 80, (pen) => pen.instance.input?.drawGesture(pen)],
    ['people', 90, drawOtherUsers],
  ]
  for (const [name, order, draw] of layers)
    hooks.chrome.push({ name, order, draw: draw as ChromeLayer['draw'] })
  hooks.chrome.push(
    { name: 'statuses', order: 45, draw() {}, press: statusPressHandlers },
    {
      name: 'links',
      order: 65,
      draw: drawPrototypeLinks as ChromeLayer['draw'],
      press: linkPressHandlers as ChromeLayer['press'],
      hover: cursorOverLinks as ChromeLayer['hover'],
      nextFrame: linksNextFrame,
    },
    {
      name: 'annotations',
      order: 84,
      draw: drawAnnotations as ChromeLayer['draw'],
      press: annotationPressHandlers as ChromeLayer['press'],
    },
    {
      name: 'measurements',
      order: 85,
      draw: drawMeasurements as ChromeLayer['draw'],
      press: measurementPressHandlers as ChromeLayer['press'],
    },
  )
  hooks.chrome.push({
    name: 'scrollbars',
    order: 100,
    draw: drawScrollbars as ChromeLayer['draw'],
    nextFrame: scrollbarsNextFrame as ChromeLayer['nextFrame'],
  })
  hooks.chrome.sort((a, b) => a.order - b.order)
}

function outlineColorNameOf(layer: Layer): string {
  for (let up: Layer | null = layer; up; up = up.parent)
    if (up.containingInstance || isInstantiable(up.node) || isInstance(up.node)) return 'component'
  return 'selection'
}

function drawHoverOutlines(pen: CanvasPen) {
  const it = pen.instance
  if (!it.view.highlightOnHover || it.input?.gesture || it.mode || !it.hover || hoveredDistanceTarget(it))
    return
  for (const ref of [it.hover, ...it.moreHighlighted]) {
    const layer = it.shownSelection.includes(ref) ? null : it.doc.layer(ref)
    if (layer) drawHoverOutline(pen, layer)
  }
}

function drawHoverOutline(pen: CanvasPen, layer: Layer) {
  const color = outlineColorNameOf(layer) === 'component' ? 'component' : 'hover'
  const shape = SHAPE_TYPES.has(layer.get('type')) ? outlineOf(layer).line : null
  const matrix = pen.instance.doc.pageMatrix(layer)
  if (shape && shape.verbs.length > 0 && shape.verbs.length <= MAX_PATH_SEGMENTS)
    pen.strokePath(matrix, shape, color, canvasChromeMetrics.hoverStroke)
  else pen.drawBoxOutline(matrix, layer.laid.size, color, canvasChromeMetrics.hoverStroke)
}

/** Types of layers that are highlighted along their shape instead of their box. */
const SHAPE_TYPES = new Set<string | undefined>([
  'ELLIPSE',
  'REGULAR_POLYGON',
  'STAR',
  'LINE',
  'VECTOR',
  'TEXT_PATH',
  'BOOLEAN_OPERATION',
])
/** Paths with more segments than this are highlighted with their box, as the highlight is drawn in every frame. */
const MAX_PATH_SEGMENTS = 2000

/** For larger selections, only the common bounding box is drawn. */
const MAX_OUTLINED_LAYERS = 500

function drawSelection(pen: CanvasPen) {
  const it = pen.instance
  const box = selectionBox(it)
  if (!box || it.mode) return
  const gesture = it.input?.gesture
  const dragging = gesture != null && !(gesture instanceof PanView)
  const color = box.layers.every((layer) => outlineColorNameOf(layer) === 'component')
    ? 'component'
    : 'selection'
  if (box.layers.length > 1 && box.layers.length <= MAX_OUTLINED_LAYERS)
    for (const layer of box.layers) pen.drawBoxOutline(it.doc.pageMatrix(layer), layer.laid.size, color)
  pen.drawBoxOutline(box.matrix, box.size, color)
  if (it.view.hideCanvasUI && dragging && !gesture.sizes) return
  if (isDegenerate(box.matrix)) {
    // the box has no area, so it has no handles; a dot shows where it is
    const at = cornerOnScreen(it, box, 0, 0)
    pen.drawCircle(at.x, at.y, 2, color, color)
  } else if (
    !it.readOnly &&
    !dragging &&
    !box.layers.some((layer) => layer.get('locked') || layer.containingInstance)
  ) {
    const { angle, height } = sizeOnScreen(it, box)
    if (isSingleLineText(box, height)) drawTextHandles(pen, box, angle, color)
    else
      for (const x of [-1, 1])
        for (const y of [-1, 1]) {
          const at = cornerOnScreen(it, box, x, y)
          drawHandle(pen, at.x, at.y, angle, color)
        }
    if (it.hover === box.layers[0]!.id)
      for (const { at } of radiusHandles(it, box))
        pen.drawCircle(at.x, at.y, radiusHandle.size / 2, 'radiusHandleFill', 'radiusHandleStroke')
  }
  if (it.turningPoint) {
    const { x, y } = it.toScreen(it.turningPoint.x, it.turningPoint.y)
    pen.drawCircle(x, y, 4, 'handleFill', 'handleStroke')
    pen.drawLine(x - 8, y, x + 8, y, 'handleStroke')
    pen.drawLine(x, y - 8, x, y + 8, 'handleStroke')
  }
  // hide the size label while distances are shown, as both need the space
  if (it.view.showDimensions && !hoveredDistanceTarget(it) && !pageShowsDistances(it))
    drawSizeLabel(pen, box, color)
}

/**
 * Draws the handles of a text that is very low on the canvas to the left and right of it. On its edges, they would
 * cover the first and last characters.
 */
function drawTextHandles(pen: CanvasPen, box: SelectionBox, angle: number, color: string) {
  const turn = (angle * Math.PI) / 180
  for (const x of [-1, 1]) {
    const at = cornerOnScreen(pen.instance, box, x, 0)
    const out = (x * TEXT_HANDLE) / 2
    drawHandle(pen, at.x + out * Math.cos(turn), at.y + out * Math.sin(turn), angle, color, TEXT_HANDLE)
  }
}

function drawHandle(
  pen: CanvasPen,
  x: number,
  y: number,
  angle: number,
  color: string,
  size: number = HANDLE,
) {
  const box = { x: x - size / 2, y: y - size / 2, width: size, height: size }
  if (Math.abs(angle % 90) < 0.01)
    return pen.drawRect(box, 'handleFill', color === 'component' ? color : 'handleStroke')
  pen.canvas.save()
  pen.canvas.rotate(angle, x, y)
  pen.drawRect(box, 'handleFill', color === 'component' ? color : 'handleStroke')
  pen.canvas.restore()
}

function drawSizeLabel(pen: CanvasPen, box: SelectionBox, color: string) {
  const it = pen.instance
  const { width, height } = sizeOnScreen(it, box)
  if (Math.max(width, height) < MIN_SIDE_WITH_HANDLE / 2) return
  const text = `${formatLength(box.size.x)} × ${formatLength(box.size.y)}`
  const corners = [
    cornerOnScreen(it, box, -1, -1),
    cornerOnScreen(it, box, 1, -1),
    cornerOnScreen(it, box, 1, 1),
    cornerOnScreen(it, box, -1, 1),
  ]
  // place the label below the lowest corner
  const bottom = Math.max(...corners.map(({ y }) => y))
  const left = Math.min(...corners.map(({ x }) => x))
  const right = Math.max(...corners.map(({ x }) => x))
  // don't draw labels outside the view: while a value is dragged, each frame would have to shape a new text
  if (bottom > it.viewport.height || bottom + sizeBadge.gap + sizeBadge.height < 0) return
  const wide = pen.measure(text) + 2 * sizeBadge.padX
  const badge = {
    x: (left + right - wide) / 2,
    y: bottom + sizeBadge.gap,
    width: wide,
    height: sizeBadge.height,
  }
  pen.drawRect(badge, color === 'component' ? 'component' : 'sizeBadgeFill', null, sizeBadge.radius)
  pen.drawText(text, badge.x + sizeBadge.padX, Math.round(badge.y) + 13, 'sizeBadgeText')
}

/**
 * Whether the user interface shows the distances between the selection and the layer under the pointer, which it does
 * in Dev Mode.
 */
const pageShowsDistances = ({ viewer, hover, shownSelection }: EngineInstance): boolean =>
  !!viewer?.inspect && hover !== null && !shownSelection.includes(hover)

/**
 * Returns the layer under the pointer if its distance to the selection must be shown. That is the case while the user
 * holds Alt.
 */
function hoveredDistanceTarget(engine: EngineInstance): Layer | null {
  const { hover, input, shownSelection, viewer } = engine
  // in Dev Mode, the user interface shows these distances itself, even without Alt
  if (viewer?.inspect || !input?.last?.alt || input.gesture || !shownSelection.length || !hover) return null
  return shownSelection.includes(hover) ? null : engine.doc.layer(hover)
}

function drawDistancesToHovered(pen: CanvasPen) {
  const it = pen.instance
  const target = hoveredDistanceTarget(it)
  const box = target && selectionBox(it)
  if (!box) return
  const a = unionBoxes(box.layers.map(boundingBoxOnPage))!
  const b = boundingBoxOnPage(target)
  pen.drawBoxOutline(it.doc.pageMatrix(target), target.laid.size, 'measure')
  for (const { x1, y1, x2, y2, guide } of distanceLines(a, b)) {
    if (guide) pen.drawDashedLine(it.toScreen(x1, y1), it.toScreen(x2, y2), 'measure')
    else drawDistanceLine(pen, x1, y1, x2, y2)
  }
}

function drawDistanceLine(pen: CanvasPen, x1: number, y1: number, x2: number, y2: number) {
  const length = Math.hypot(x2 - x1, y2 - y1)
  if (length < 0.01) return
  const a = pen.instance.toScreen(x1, y1)
  const b = pen.instance.toScreen(x2, y2)
  pen.drawLine(a.x, a.y, b.x, b.y, 'measure')
  const text = formatLength(length)
  const width = pen.measure(text) + 8
  const box = { x: (a.x + b.x - width) / 2, y: (a.y + b.y) / 2 - 8, width, height: 16 }
  pen.drawRect(box, 'measure', null, 3)
  pen.drawText(text, box.x + 4, Math.round(box.y) + 12, 'measureText')
}
