import {
  intersectBoxes,
  invert,
  transformedBounds,
  transformPoint,
} from '../../src/shared/geometry/matrix.ts'
import { SPACING_HIGHLIGHT, type SpacingArea } from '../../src/shared/geometry/spacing.ts'
import { fillWithDiagonalLines, type HatchedBox } from '../chrome/hatch.ts'
import type { CanvasPen } from '../chrome/pen.ts'
import type { ChromeLayer, ChromePen, PointerInput } from '../core-interfaces.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Vector } from '../layer.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { layoutKindOf } from './layout-cell.ts'
import { type SpacingBox, spacingBoxesOf } from './spacing.ts'
import { SpacingDrag, spacingCursor } from './spacing-drag.ts'

/** Gaps and paddings narrower than this, in CSS pixels, can't be dragged, as they are too hard to hit. */
const MIN_DRAGGABLE_WIDTH = 8
/** The handle in the middle of a gap or padding, in CSS pixels. It can be grabbed up to `reach` outside its edges. */
const HANDLE = { length: 16, width: 2, reach: 6 }

const highlightedSpacing = new WeakMap<EngineInstance, number>()
/** The gap or padding under the pointer, to notice when the pointer moves to another one. */
const hoveredSpacing = new WeakMap<EngineInstance, string>()

/**
 * Highlights gaps and paddings of the selected frames while the pointer is over the corresponding field in a panel.
 * `mask` combines bits of `SPACING_HIGHLIGHT`; 0 ends the highlight.
 */
export function highlightSpacing(engine: EngineInstance, mask: number) {
  if (mask) highlightedSpacing.set(engine, mask)
  else highlightedSpacing.delete(engine)
  engine.redraw()
}

/**
 * Returns the gap or padding under the pointer, if the selection is a single layer that arranges its children in a row
 * or column. `onBar`: whether the pointer is on the handle, which is the only part that can be dragged.
 */
function findSpacingAt(
  engine: EngineInstance,
  event: PointerInput,
): { frame: Layer; area: SpacingBox; onBar: boolean } | null {
  if (
    engine.tool !== 'MOVE' ||
    engine.readOnly ||
    engine.mode ||
    engine.steps.open ||
    engine.selection.length !== 1
  )
    return null
  // prototype connections start at the same positions, so the handles would be in the way
  if (engine.view.prototypeLinks) return null
  const [frame] = engine.selected
  if (!frame || frame.get('locked') || (layoutKindOf(frame) !== 'ROW' && layoutKindOf(frame) !== 'COLUMN'))
    return null
  const at = engine.toLayer(frame, event.x, event.y)
  const { size } = frame.laid
  if (at.x < 0 || at.y < 0 || at.x > size.x || at.y > size.y) return null
  const { zoom } = engine.camera
  for (const area of spacingBoxesOf(frame)) {
    const { x, y, width, height } = area.box
    const [dx, dy] = [Math.abs(at.x - x - width / 2), Math.abs(at.y - y - height / 2)]
    const [wide, off, aside] = area.along === 'x' ? [width, dx, dy] : [height, dy, dx]
    if (wide * zoom < MIN_DRAGGABLE_WIDTH || dx > width / 2 || dy > height / 2) continue
    // leave some space next to the handle, so that the frame's own edge can still be dragged there
    const reach = Math.min(HANDLE.reach, (wide * zoom) / 2 - 2)
    return { frame, area, onBar: off * zoom <= reach && aside * zoom <= HANDLE.length / 2 + reach }
  }
  return null
}

export const spacingHandles: ChromeLayer = {
  name: 'spacing',
  order: 55,
  draw(pen) {
    const it = pen.instance
    const mask = highlightedSpacing.get(it) ?? 0
    if (mask) {
      hatchSpacing(pen, it.userSelectedLayers, mask)
    } else if (it.mode instanceof SpacingDrag) {
      const { frame, area, sides, at, value } = it.mode
      hatchSpacing(pen, [frame], spacingMaskOf(area.kind, ...sides))
      const pointer = it.toScreen(at.x, at.y)
      const middle = {
        ...middleOfSpacing(area),
        [area.along]: it.toLayer(frame, pointer.x, pointer.y)[area.along],
      }
      drawSpacingHandle(pen, frame, area, middle)
      drawSpacingValue(pen, pointer, value)
    } else {
      const found = it.input?.last && findSpacingAt(it, it.input.last)
      if (!found) return
      hatchSpacing(pen, [found.frame], spacingMaskOf(found.area.kind))
      drawSpacingHandle(pen, found.frame, found.area, middleOfSpacing(found.area))
    }
  },
  hover(event, engine) {
    const found = findSpacingAt(engine, event)
    const key = found ? `${found.area.kind} ${found.area.box.x} ${found.area.box.y}` : ''
    if (key !== (hoveredSpacing.get(engine) ?? '')) engine.redraw()
    hoveredSpacing.set(engine, key)
    return found?.onBar ? spacingCursor(engine, found.frame, found.area) : null
  },
  press(event, engine) {
    const found = findSpacingAt(engine, event)
    if (found?.onBar) engine.setMode(new SpacingDrag(engine, found.frame, found.area, event))
    return found?.onBar ?? false
  },
}

const spacingMaskOf = (...kinds: SpacingArea[]) =>
  kinds.reduce((mask, kind) => mask | SPACING_HIGHLIGHT[kind], 0)

const middleOfSpacing = ({ box }: SpacingBox): Vector => ({
  x: box.x + box.width / 2,
  y: box.y + box.height / 2,
})

/**
 * Fills gaps and paddings with diagonal lines. Only those on screen are drawn: a long list can have a thousand gaps,
 * with hundreds of lines in each.
 */
function hatchSpacing(pen: ChromePen, frames: readonly Layer[], mask: number) {
  const it = pen.instance
  const { zoom } = it.camera
  const { x, y, width, height } = it.visibleCanvasArea
  const view = { ...it.toPage(x, y), width: width / zoom, height: height / zoom }
  const scene = it.shownPage && pageSceneOf(it, it.shownPage)
  const boxes: HatchedBox[] = []
  for (const frame of frames) {
    const { paintIndex = -1 } = frame as Partial<DocNode>
    if (scene?.layers[paintIndex] === frame && !scene.overlapsArea(paintIndex, view)) continue
    const matrix = it.doc.pageMatrix(frame)
    const seen = transformedBounds(invert(matrix), view.x, view.y, view.width, view.height)
    const { size } = frame.laid
    if (seen.x > size.x || seen.y > size.y || seen.x + seen.width < 0 || seen.y + seen.height < 0) continue
    for (const area of spacingBoxesOf(frame, mask)) {
      const box = intersectBoxes(area.box, seen)
      if (box && box.width > 0 && box.height > 0) boxes.push({ box, matrix })
    }
  }
  fillWithDiagonalLines(pen as CanvasPen, boxes, 'layoutGapFill')
}

function drawSpacingHandle(pen: ChromePen, frame: Layer, { along }: SpacingBox, middle: Vector) {
  const it = pen.instance
  const half = HANDLE.length / 2 / it.camera.zoom
  const [a, b] = [-half, half].map((by) => {
    const { x, y } = transformPoint(
      it.doc.pageMatrix(frame),
      middle.x + (along === 'y' ? by : 0),
      middle.y + (along === 'x' ? by : 0),
    )
    return it.toScreen(x, y)
  })
  pen.drawLine(a.x, a.y, b.x, b.y, 'layoutGapStroke', HANDLE.width)
}

function drawSpacingValue(pen: ChromePen, pointer: Vector, value: number) {
  const text = String(Math.round(value * 100) / 100)
  const badge = { x: pointer.x + 12, y: pointer.y - 26, width: pen.measure(text) + 8, height: 16 }
  pen.drawRect(badge, 'layoutGapStroke', null, 2)
  pen.drawText(text, badge.x + 4, badge.y + 12, 'sizeBadgeText')
}
