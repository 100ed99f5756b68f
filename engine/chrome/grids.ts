import { transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { LayoutGrid } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { isPageLight } from './frame-names.ts'
import type { CanvasPen } from './pen.ts'

/** The pixel grid is visible from this zoom on. */
const MIN_PIXEL_GRID_ZOOM = 3
export const isPixelGridVisible = (it: EngineInstance): boolean =>
  it.view.pixelGrid && it.camera.zoom >= MIN_PIXEL_GRID_ZOOM

/** Types of layers that can have layout guides. */
const TYPES_WITH_GUIDES = new Set(['FRAME', 'SYMBOL', 'INSTANCE'])
const TYPES_WITH_LINES = new Set([...TYPES_WITH_GUIDES, 'SLICE'])

export function drawPixelGrid(pen: CanvasPen) {
  const it = pen.instance
  const { x, y, zoom } = it.camera
  if (!isPixelGridVisible(it)) return
  const { width, height } = it.viewport
  const points: number[] = []
  for (let at = Math.ceil(-x / zoom); at * zoom + x < width; at++) {
    const px = pen.alignToPixels(at * zoom + x)
    points.push(px, 0, px, height)
  }
  for (let at = Math.ceil(-y / zoom); at * zoom + y < height; at++) {
    const py = pen.alignToPixels(at * zoom + y)
    points.push(0, py, width, py)
  }
  pen.canvas.drawPoints(
    pen.kit.PointMode.Lines,
    Float32Array.from(points),
    pen.strokePaint('pixelGrid', 1 / pen.ratio),
  )
}

export function drawRulerGuides(pen: CanvasPen) {
  const it = pen.instance
  const page = it.shownPage
  if (!it.view.rulers || !page) return
  const { width, height } = it.viewport
  for (const guide of page.rec.guides ?? []) {
    const at = it.toScreen(guide.offset ?? 0, guide.offset ?? 0)
    const chosen =
      it.guide && guide.guid?.localID === it.guide.localID && guide.guid.sessionID === it.guide.sessionID
    const color = chosen ? 'selection' : 'snapGuide'
    if (guide.axis === 'Y') pen.drawLine(0, at.y, width, at.y, color)
    else pen.drawLine(at.x, 0, at.x, height, color)
  }
}

const hasGuides = (layer: DocNode): boolean =>
  layer.type === 'SLICE' || (TYPES_WITH_GUIDES.has(layer.type) && !!layer.get('layoutGrids')?.length)

interface SearchResult {
  /** The layer's `appearanceVersion` when it was checked. */
  appearanceVersion: number
  /** Whether the layer certainly contained no guides or slices. */
  hasNone: boolean
  time: number
}
const searched = new WeakMap<DocNode, SearchResult>()
/** A layer that may contain guides is checked again after this time, as more of its children may have been decoded. */
const SEARCH_AGAIN_MS = 250

/** The result of a nested layer is only cached if it has at least this many children. */
const MIN_CACHED_CHILDREN = 8

/**
 * Whether a layer certainly contains no layout guides or slices, so that drawing can skip its children. This is true of
 * most layers.
 */
function containsNoGuides(layer: DocNode, now: number, shouldCache = true): boolean {
  // don't decode a large document only to check this
  if (layer.isUnopened) return false
  const { nodes } = layer
  if (nodes.length === 0) return true
  const isKept = shouldCache || nodes.length >= MIN_CACHED_CHILDREN
  const last = isKept ? searched.get(layer) : null
  if (
    last?.appearanceVersion === layer.appearanceVersion &&
    (last.hasNone || now - last.time < SEARCH_AGAIN_MS)
  )
    return last.hasNone
  const hasNone = nodes.every((child) => !hasGuides(child) && containsNoGuides(child, now, false))
  if (isKept) searched.set(layer, { appearanceVersion: layer.appearanceVersion, hasNone, time: now })
  return hasNone
}

/**
 * Draws the layout guides of frames (columns, rows and grids) and the outlines of slices, which are otherwise
 * invisible.
 */
export function drawLayoutGuidesAndSlices(pen: CanvasPen) {
  const it = pen.instance
  const page = it.shownPage
  const { layoutGuides, showSlices } = it.view
  if (!page || !(layoutGuides || showSlices)) return
  const scene = pageSceneOf(it, page)
  const { x, y, zoom } = it.camera
  const view = {
    x: -x / zoom,
    y: -y / zoom,
    width: it.viewport.width / zoom,
    height: it.viewport.height / zoom,
  }
  // skip the contents of layers that are too small on the screen to recognise anything
  const isReadable = ({ size }: DocNode) => Math.max(size.x, size.y) * zoom > 32
  // visiting a layer's children measures all of them, so skip layers that only contain simple shapes
  const mayShow = (layer: DocNode) => TYPES_WITH_LINES.has(layer.type) || layer.nodes.length > 0
  const now = performance.now()
  let count = 0
  scene.visitLayersIn(view, (i) => {
    if (++count > 5000) return 'stop'
    const layer = scene.layers[i]!
    const { type } = layer
    if (showSlices && type === 'SLICE') drawSlice(pen, layer)
    if (layoutGuides && TYPES_WITH_GUIDES.has(type) && layer.get('layoutGrids')?.length)
      drawLayoutGuidesOf(pen, layer)
    return isReadable(layer) && !containsNoGuides(layer, now) && layer.nodes.some(mayShow) ? 'into' : 'over'
  })
}

function drawSlice(pen: CanvasPen, layer: Layer) {
  const matrix = pen.instance.doc.pageMatrix(layer)
  const { x, y } = layer.laid.size
  const corners = [
    [0, 0],
    [x, 0],
    [x, y],
    [0, y],
  ].map(([px, py]) => {
    const at = transformPoint(matrix, px!, py!)
    return pen.instance.toScreen(at.x, at.y)
  })
  for (const [i, corner] of corners.entries())
    pen.drawDashedLine(corner, corners[(i + 1) % 4]!, isPageLight(pen.instance) ? '#00000080' : '#ffffff80')
}

function drawLayoutGuidesOf(pen: CanvasPen, layer: Layer) {
  const it = pen.instance
  const { x: width, y: height } = layer.laid.size
  const matrix = it.doc.pageMatrix(layer)
  const { canvas } = pen
  for (const grid of layer.get('layoutGrids') ?? []) {
    if (grid.visible === false) continue
    const { r, g, b, a } = grid.color ?? { r: 1, g: 0, b: 0, a: 0.1 }
    const paint = pen.fillPaint('selection')
    paint.setColor(Float32Array.of(r, g, b, a))
    canvas.save()
    const { zoom } = it.camera
    const corner = it.toScreen(matrix.m02, matrix.m12)
    canvas.concat([
      matrix.m00 * zoom,
      matrix.m01 * zoom,
      corner.x,
      matrix.m10 * zoom,
      matrix.m11 * zoom,
      corner.y,
      0,
      0,
      1,
    ])
    if (grid.pattern === 'GRID') {
      const step = grid.sectionSize ?? 8
      if (step * zoom >= 4) {
        const hair = 1 / zoom
        for (let at = step; at < width; at += step) canvas.drawRect4f(at, 0, at + hair, height, paint)
        for (let at = step; at < height; at += step) canvas.drawRect4f(0, at, width, at + hair, paint)
      }
    } else {
      const down = grid.axis === 'Y'
      for (const { from, size } of columnsOrRowsOf(grid, down ? height : width))
        if (down) canvas.drawRect4f(0, from, width, from + size, paint)
        else canvas.drawRect4f(from, 0, from + size, height, paint)
    }
    canvas.restore()
  }
}

/** Returns the position and size of a layout guide's columns or rows along one side of a frame. */
export function columnsOrRowsOf(grid: LayoutGrid, length: number): { from: number; size: number }[] {
  const count = Math.min(grid.numSections ?? 5, 1000)
  const gutter = grid.gutterSize ?? 0
  const offset = grid.offset ?? 0
  let size = grid.sectionSize ?? 0
  let start = offset
  if ((grid.type ?? 'STRETCH') === 'STRETCH') size = (length - 2 * offset - gutter * (count - 1)) / count
  else {
    const whole = count * size + (count - 1) * gutter
    if (grid.type === 'CENTER') start = (length - whole) / 2
    if (grid.type === 'MAX') start = length - whole - offset
  }
  if (!(size > 0)) return []
  return Array.from({ length: count }, (_, i) => ({ from: start + i * (size + gutter), size }))
}
