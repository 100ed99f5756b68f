import { canvasChromeMetrics } from '../../src/shared/design/chrome.ts'
import { pageColorToShow } from '../../src/shared/design/page-color.ts'
import { DEFAULT_PAGE_COLOR } from '../../src/shared/document/index.ts'
import { canHaveStatus, isInstance, isInstantiable } from '../../src/shared/document/layer-kinds.ts'
import { truncateText } from '../../src/shared/text/truncate.ts'
import type { PointerInput, Press } from '../core-interfaces.ts'
import { boundingBoxOnPage } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import type { CanvasPen, PositionedText } from './pen.ts'
import { drawStatus, type PositionedStatus, positionStatusAfterName, statusLabelOf } from './status-marks.ts'

/** Minimum width that a layer must have on the canvas for its name to be shown, in CSS pixels. */
const MIN_WIDTH = 16
/** How far below the visible area a layer may start while its name is still visible. In CSS pixels. */
const NAME_MARGIN = 40
/** Time per frame for drawing names for the first time, in milliseconds. A thousand of them take 200 ms. */
const NEW_NAMES_MS = 8
/** Number of new names that each frame draws even if the time is up. */
const MIN_NEW_NAMES = 32

/**
 * Maximum number of characters that are drawn of a name. No screen shows more, and laying out a name of a million
 * characters, which an agent might create by mistake, takes minutes.
 */
const MAX_NAME_LENGTH = 2000
const clippedNameOf = (layer: DocNode): string => truncateText(layer.get('name'), MAX_NAME_LENGTH)

interface FrameName {
  layer: DocNode
  /** The name's box on the canvas, which is as wide as the layer. */
  box: Box
  section: boolean
}

/** Whether a layer and the sections that contain it are visible. */
const isVisibleInSections = (layer: DocNode): boolean =>
  layer.get('visible') && (layer.parent?.type !== 'SECTION' || isVisibleInSections(layer.parent))

/**
 * Returns the names above top-level frames and on sections that may be visible in a part of the canvas, from back to
 * front.
 */
function visibleFrameNames(engine: EngineInstance, screenArea: Box = engine.visibleCanvasArea): FrameName[] {
  const page = engine.shownPage
  if (!page || engine.focused) return []
  const found: FrameName[] = []
  const { zoom } = engine.camera
  const { width, height } = engine.viewport
  const seen = {
    ...engine.toPage(screenArea.x, screenArea.y),
    width: screenArea.width / zoom,
    height: (screenArea.height + NAME_MARGIN) / zoom,
  }
  const scene = pageSceneOf(engine, page)
  // posts on a board have no names, as the names of the board's grids are in the same place
  const { postIds } = engine
  for (const layer of scene.titledLayers) {
    if (postIds.has(layer.key)) continue
    // skip layers outside the visible area, because a large page has many of them
    if (layer.parent !== page) scene.ensureMeasured(layer.paintIndex)
    if (!scene.overlapsArea(layer.paintIndex, seen) || !isVisibleInSections(layer)) continue
    const section = layer.type === 'SECTION'
    const box = boundingBoxOnPage(layer)
    const at = engine.toScreen(box.x, box.y)
    const wide = box.width * zoom
    const high = section ? canvasChromeMetrics.sectionPill.height : 18
    if (wide < MIN_WIDTH || at.x > width || at.x + wide < 0 || at.y > height + high + 8 || at.y < 0) continue
    found.push({
      layer,
      section,
      box: { x: at.x, y: at.y - high - (section ? 8 : 2), width: wide, height: high },
    })
  }
  return found
}

export function layerWithNameAt(engine: EngineInstance, x: number, y: number): Layer | null {
  if (!engine.canvas) return null
  const pen = engine.canvas.pen
  const list = visibleFrameNames(engine, { x, y, width: 0, height: 0 })
  for (let i = list.length - 1; i >= 0; i--) {
    const { layer, box } = list[i]!
    if (y < box.y || y > box.y + box.height || x < box.x || x > box.x + box.width) continue
    if (x <= box.x + pen.measure(clippedNameOf(layer)) + 8) return layer
  }
  return null
}

/**
 * Caches the ids of each selection as a set. Changing the selection creates a new array, so a cached set never becomes
 * outdated.
 */
const selectionSets = new WeakMap<readonly string[], ReadonlySet<string>>()

function cachedSelectionSet(layerIds: readonly string[]): ReadonlySet<string> {
  const known = selectionSets.get(layerIds) ?? new Set(layerIds)
  selectionSets.set(layerIds, known)
  return known
}

const ON_LIGHT = {
  other: 'frameTitleOnLight',
  selected: 'frameTitleSelectedOnLight',
  component: 'frameTitleComponentOnLight',
}
const ON_DARK = {
  other: 'frameTitleOnDark',
  selected: 'frameTitleSelectedOnDark',
  component: 'frameTitleComponentOnDark',
}

/**
 * Size of the button that gives the selected design its first development status, in CSS pixels. It appears above the
 * design's upper right corner.
 */
const STATUS_BUTTON_SIZE = 20
/** Minimum width of a design on the canvas for the button to fit next to its name, in CSS pixels. */
const MIN_WIDTH_FOR_BUTTON = 80

function statusButtonBox(engine: EngineInstance, { layer, box, section }: FrameName): Box | null {
  const refs = engine.shownSelection
  if (
    section ||
    refs.length !== 1 ||
    refs[0] !== layer.key ||
    engine.tool !== 'MOVE' ||
    engine.input?.gesture
  )
    return null
  if (
    !engine.canWriteAnnotations ||
    box.width < MIN_WIDTH_FOR_BUTTON ||
    !canHaveStatus(layer.type) ||
    statusLabelOf(layer.rec)
  )
    return null
  return {
    x: box.x + box.width - STATUS_BUTTON_SIZE,
    y: box.y + box.height - STATUS_BUTTON_SIZE,
    width: STATUS_BUTTON_SIZE,
    height: STATUS_BUTTON_SIZE,
  }
}

function drawStatusButtonIcon(pen: CanvasPen, box: Box, color: string) {
  const middle = box.y + STATUS_BUTTON_SIZE / 2
  for (const side of [-1, 1]) {
    const x = box.x + STATUS_BUTTON_SIZE / 2 + side * 3
    pen.drawLine(x, middle - 4, x + side * 4, middle, color, 1.25)
    pen.drawLine(x, middle + 4, x + side * 4, middle, color, 1.25)
  }
}

/** Returns the position of a design's status mark, and the width that remains for its name. */
function positionStatusOfFrame(
  pen: CanvasPen,
  { layer, box, section }: FrameName,
): { placed: PositionedStatus; room: number } | null {
  const mark = statusLabelOf(layer.rec)
  if (!mark) return null
  const { sectionPill, titleSize } = canvasChromeMetrics
  const [size, pad] = section ? [sectionPill.fontSize, sectionPill.padX] : [titleSize, 0]
  const within = { ...box, x: box.x + pad, width: box.width - 2 * pad }
  const placed = positionStatusAfterName(pen, mark, pen.measure(clippedNameOf(layer), size), within)
  return { placed, room: placed.status.x - within.x - 6 }
}

/**
 * Handles clicks on a design's development status, on the mark that shows changes since then, and on the button that
 * adds a first status.
 */
export function statusPressHandlers({ x, y }: PointerInput, engine: EngineInstance): Press | null {
  const pen = engine.canvas?.pen as CanvasPen | undefined
  if (!pen || engine.tool !== 'MOVE') return null
  const isIn = (box: Box | null | undefined) =>
    !!box && x >= box.x && y >= box.y && x <= box.x + box.width && y <= box.y + box.height
  for (const title of visibleFrameNames(engine, { x, y, width: 0, height: 0 }).reverse()) {
    const ref = title.layer.key
    const press = (action: 'status' | 'changed' | 'mark', box: Box): Press => ({
      drag: () => null,
      click: () => engine.emit({ type: 'DEV_STATUS', ref, action, ...box }),
    })
    const placed = positionStatusOfFrame(pen, title)?.placed
    if (placed && isIn(placed.status)) return press('status', placed.status)
    if (placed?.changed && isIn(placed.changed)) return press('changed', placed.changed)
    const button = statusButtonBox(engine, title)
    if (button && isIn(button)) return press('mark', button)
  }
  return null
}

export function drawFrameNames(pen: CanvasPen) {
  const it = pen.instance
  const selected = cachedSelectionSet(it.shownSelection)
  const page = isPageLight(it)
  const { visibleCanvasArea } = it
  const { sectionPill, titleSize, titleBaseline } = canvasChromeMetrics
  const fresh: UndrawnName[] = []
  for (const title of visibleFrameNames(it)) {
    const { layer, box, section } = title
    const mark = positionStatusOfFrame(pen, title)
    if (section) {
      const room = mark?.room ?? box.width - 2 * sectionPill.padX
      const text = pen.truncateToWidth(clippedNameOf(layer), room, sectionPill.fontSize)
      if (!text) continue
      const last = mark?.placed.changed ?? mark?.placed.status
      const end = last
        ? last.x + last.width - box.x
        : pen.measure(text, sectionPill.fontSize) + sectionPill.padX
      const width = end + sectionPill.padX
      const isSelected = selected.has(layer.key)
      pen.drawRect({ ...box, width }, isSelected ? 'selection' : 'sizeBadgeText', null, 5)
      pen.drawText(
        text,
        box.x + sectionPill.padX,
        box.y + 16,
        isSelected ? 'sizeBadgeText' : '#1e1e1e',
        sectionPill.fontSize,
      )
      if (mark) drawStatus(pen, mark.placed, box.y + 16, isSelected ? 'sizeBadgeText' : undefined)
      continue
    }
    const text = clippedNameOf(layer)
    // skip a name that a panel on the left covers completely
    if (box.x < visibleCanvasArea.x && box.x + pen.measure(text, titleSize) + titleSize < visibleCanvasArea.x)
      continue
    const colors = (isParentSectionLight(layer) ?? page) ? ON_LIGHT : ON_DARK
    const component = isInstantiable(layer) || isInstance(layer)
    const marked = selected.has(layer.key) || it.hover === layer.key
    const color = component ? colors.component : marked ? colors.selected : colors.other
    const place = { text, x: box.x, y: box.y + box.height + 2 - titleBaseline }
    const button = statusButtonBox(it, title)
    const width = mark?.room ?? box.width - (button ? STATUS_BUTTON_SIZE + 4 : 0)
    if (mark) drawStatus(pen, mark.placed, place.y)
    if (button) drawStatusButtonIcon(pen, button, color)
    if (!pen.drawTruncatedTextIfFast(place, width, color, titleSize)) fresh.push({ place, width, color })
  }
  if (fresh.length) drawNamesWithinTimeBudget(pen, fresh)
}

interface UndrawnName {
  place: PositionedText
  width: number
  color: string
}

/**
 * Draws names for the first time, starting in the middle of the view. If the time runs out, the rest follows in the
 * next frames.
 */
function drawNamesWithinTimeBudget(pen: CanvasPen, names: UndrawnName[]) {
  const { visibleCanvasArea, canvas } = pen.instance
  const until = performance.now() + NEW_NAMES_MS
  const [x, y] = [
    visibleCanvasArea.x + visibleCanvasArea.width / 2,
    visibleCanvasArea.y + visibleCanvasArea.height / 2,
  ]
  const far = ({ place }: UndrawnName) => Math.hypot(place.x - x, place.y - y)
  names.sort((a, b) => far(a) - far(b))
  for (const [i, { place, width, color }] of names.entries()) {
    if (i >= MIN_NEW_NAMES && performance.now() > until) {
      if (canvas) canvas.unfinished = true
      return
    }
    pen.drawTruncatedText(place, width, color, canvasChromeMetrics.titleSize)
  }
}

/** Whether the page's background is light, so that dark text is readable on it. */
export function isPageLight(it: EngineInstance): boolean {
  const stored = it.shownPage?.get('backgroundColor') ?? DEFAULT_PAGE_COLOR
  return isBright(pageColorToShow(stored, it.theme === 'DARK' ? 'dark' : 'light'))
}

/**
 * Whether the section that contains a frame has a light background. Null if there is no section, or if the page shows
 * through its background.
 */
function isParentSectionLight({ parent }: DocNode): boolean | null {
  if (parent?.type !== 'SECTION') return null
  const paint = parent.get('fillPaints').findLast(({ visible }) => visible !== false)
  return paint?.color && (paint.opacity ?? 1) > 0.5 ? isBright(paint.color) : null
}

export const isBright = ({ r, g, b }: { r: number; g: number; b: number }) =>
  0.2126 * r + 0.7152 * g + 0.0722 * b > 0.5
