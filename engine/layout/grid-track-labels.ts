import {
  findTrackIndicesByIds,
  type GridAxis,
  type GridItem,
  MAX_GRID_TRACKS,
  removeTrackAt,
  reorderTracks,
  sessionForNewTracks,
  setTrackCount,
  setTrackSizing,
  stableTrackIds,
  type TrackChange,
  tracksOf,
} from '../../src/shared/geometry/grid-tracks.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { type EngineNodeChange, nodeToEngineForm, nodeToStoredForm } from '../../src/shared/schema/index.ts'
import type { ChromeLayer, ChromePen, PointerInput } from '../core-interfaces.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { PointerType } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box } from '../layer.ts'
import { measureGrid } from './edit-in-layout.ts'
import { HandleDrag } from './handle-drag.ts'

export interface TrackSelection {
  frame: string
  axis: 'COLUMNS' | 'ROWS'
  tracks: readonly number[]
}

const AXES = ['COLUMNS', 'ROWS'] as const
const gridAxisOf = (axis: TrackSelection['axis']): GridAxis => (axis === 'COLUMNS' ? 'columns' : 'rows')

/**
 * The grid columns or rows that are selected in each engine. They are stored by id, as other users may add and remove
 * some in the meantime.
 */
const trackSelections = new WeakMap<
  EngineInstance,
  Omit<TrackSelection, 'tracks'> & { names: readonly string[] }
>()
/**
 * The selected tracks before a click reduced the selection to one of them. If the click becomes a double click, all of
 * them are selected again and their size is edited.
 */
const selectionBeforeClick = new WeakMap<EngineInstance, TrackSelection>()

/**
 * Returns the selected columns or rows of the selected grid. The list is empty if these columns or rows were deleted
 * since they were selected. Returns null if another layer is selected.
 */
function selectedTracks(engine: EngineInstance): TrackSelection | null {
  const chosen = trackSelections.get(engine)
  const frame = chosen && engine.doc.node(chosen.frame)
  if (frame && engine.selection.length === 1 && engine.selection[0] === chosen.frame) {
    const { axis, names } = chosen
    return {
      frame: chosen.frame,
      axis,
      tracks: findTrackIndicesByIds(gridFieldsOf(frame), gridAxisOf(axis), names),
    }
  }
  // Forget the selected tracks. Otherwise, when the grid is selected again, the Delete key would remove these tracks
  // instead of the grid.
  trackSelections.delete(engine)
  return null
}

/**
 * Selects columns or rows of a grid and notifies the page. With `opensSizeInput`, the page shows an input field for
 * their size.
 */
export function selectTracks(engine: EngineInstance, trackSelection: TrackSelection, opensSizeInput = false) {
  const frame = engine.doc.node(trackSelection.frame)
  const pills = frame?.get('stackMode') === 'GRID' ? trackLabelBoxes(engine, frame, trackSelection.axis) : []
  const tracks = [...new Set(trackSelection.tracks)].filter((i) => pills[i]).sort((a, b) => a - b)
  if (frame && tracks.length) {
    if (engine.selection[0] !== trackSelection.frame || engine.selection.length !== 1)
      engine.select([trackSelection.frame])
    const { axis } = trackSelection
    trackSelections.set(engine, {
      frame: frame.key,
      axis,
      names: stableTrackIds(gridFieldsOf(frame), gridAxisOf(axis), tracks),
    })
  } else trackSelections.delete(engine)
  const box = pills[tracks[0]] ?? { x: 0, y: 0, width: 0, height: 0 }
  const event = {
    frame: tracks.length ? trackSelection.frame : '',
    axis: trackSelection.axis,
    tracks,
    ...(opensSizeInput && { edit: opensSizeInput }),
  }
  engine.emit({ type: 'GRID_TRACKS', ...event, ...box })
  engine.redraw()
}

// ---------------------------------------------------------------- changing columns and rows

/**
 * Returns the fields of a grid or its child in the form that pages use, which the shared functions for tracks expect.
 */
const gridFieldsOf = (node: DocNode): EngineNodeChange =>
  nodeToEngineForm({
    gridColumns: node.get('gridColumns'),
    gridColumnSizes: node.get('gridColumnSizes'),
    gridRows: node.get('gridRows'),
    gridRowSizes: node.get('gridRowSizes'),
    gridColumnAnchor: node.get('gridColumnAnchor'),
    gridRowAnchor: node.get('gridRowAnchor'),
  })

const gridItemsOf = (frame: DocNode): GridItem[] =>
  frame.nodes.map((node) => ({ guid: node.key, node: gridFieldsOf(node) }))

function applyTrackChange(engine: EngineInstance, frame: DocNode, label: string, change: TrackChange) {
  engine.write(label, (write) => {
    for (const { guid, fields } of change.items) {
      const node = engine.doc.node(guid)
      if (node) write.set(node, nodeToStoredForm(fields))
    }
    write.set(frame, nodeToStoredForm(change.frame))
  })
}

/**
 * Deletes the selected columns or rows. Returns false if there are none, so that the Delete key deletes the grid
 * itself.
 */
export function removeSelectedTracks(engine: EngineInstance): boolean {
  const chosen = selectedTracks(engine)
  const frame = chosen && engine.doc.node(chosen.frame)
  if (!chosen || !frame) return false
  const axis = gridAxisOf(chosen.axis)
  for (const index of [...chosen.tracks].reverse()) {
    const change = removeTrackAt(gridFieldsOf(frame), axis, index, gridItemsOf(frame))
    if (change)
      applyTrackChange(engine, frame, chosen.axis === 'COLUMNS' ? 'Delete column' : 'Delete row', change)
  }
  selectTracks(engine, { ...chosen, tracks: [] })
  return true
}

function addTrack(engine: EngineInstance, frame: DocNode, axis: TrackSelection['axis']) {
  const record = gridFieldsOf(frame)
  const count = tracksOf(record, gridAxisOf(axis)).length + 1
  if (count > MAX_GRID_TRACKS) return
  const change = setTrackCount(
    record,
    gridAxisOf(axis),
    count,
    sessionForNewTracks(frame.key),
    gridItemsOf(frame),
  )
  applyTrackChange(engine, frame, axis === 'COLUMNS' ? 'Add column' : 'Add row', change)
}

/**
 * If a grid adds rows automatically, stores the rows that its children need. They become part of the undo step that
 * made them necessary.
 */
export function storeAutoRows(doc: Doc, frame: DocNode) {
  if (frame.get('gridAutoTracks') === 'ROWS' && frame.nodes.length) storeMissingRows(doc, frame)
}

/** Adds stored tracks for all rows up to the last one with a child. */
export function storeMissingRows(doc: Doc, frame: DocNode) {
  const record = gridFieldsOf(frame)
  const stored = tracksOf(record, 'rows').length
  const needed = Math.min(MAX_GRID_TRACKS, measureGrid(frame).grid.usedRows)
  if (needed > stored)
    doc.setFields(
      frame,
      nodeToStoredForm(setTrackCount(record, 'rows', needed, sessionForNewTracks(frame.key)).frame),
    )
}

// ---------------------------------------------------------------- size labels next to the grid

const LABEL_SIZES = { thickness: 18, gap: 6, title: 16, edge: 5, plus: 18 }

/**
 * Returns the boxes of the labels ("pills") next to a grid, one for each column or row. They are in CSS pixels on the
 * canvas: above the grid for columns, to the left of it for rows.
 */
export function trackLabelBoxes(engine: EngineInstance, frame: DocNode, axis: TrackSelection['axis']): Box[] {
  const { cell, grid } = measureGrid(frame)
  const { left, top } = cell.padding
  const { m02, m12 } = engine.doc.pageMatrix(frame)
  const { zoom } = engine.camera
  const origin = engine.toScreen(m02, m12)
  const { thickness, gap, title } = LABEL_SIZES
  // the frame's name is between the grid and the labels of its columns
  const above = gap + thickness + (frame.parent?.type === 'CANVAS' ? title : 0)
  return grid.tracks(gridAxisOf(axis)).map(({ start, length }) =>
    axis === 'COLUMNS'
      ? {
          x: origin.x + (left + start) * zoom,
          y: origin.y - above,
          width: length * zoom,
          height: thickness,
        }
      : {
          x: origin.x - gap - thickness,
          y: origin.y + (top + start) * zoom,
          width: thickness,
          height: length * zoom,
        },
  )
}

function selectedGridWithLabels(engine: EngineInstance): DocNode | null {
  if (engine.tool !== 'MOVE' || engine.readOnly || engine.selection.length !== 1) return null
  const frame = engine.doc.node(engine.selection[0])
  if (frame?.get('stackMode') !== 'GRID' || frame.get('locked')) return null
  const { m01, m10 } = engine.doc.pageMatrix(frame)
  return m01 === 0 && m10 === 0 ? frame : null
}

const addTrackButtonBox = (pills: readonly Box[], axis: TrackSelection['axis']): Box | null => {
  const last = pills[pills.length - 1]
  if (!last) return null
  const side = LABEL_SIZES.plus
  return axis === 'COLUMNS'
    ? { x: last.x + last.width + LABEL_SIZES.gap, y: last.y, width: side, height: side }
    : { x: last.x, y: last.y + last.height + LABEL_SIZES.gap, width: side, height: side }
}

const isPointerInBox = ({ x, y, width, height }: Box, p: PointerInput) =>
  p.x >= x && p.y >= y && p.x <= x + width && p.y <= y + height

/** Returns a track's size as the user would type it, such as "1fr" or "120". */
function trackSizeText({ type, value }: { type: string; value: number }): string {
  const number = Math.round(value * 100) / 100
  return type === 'HUG' ? t('Hug') : type === 'FLEX' ? `${number}fr` : String(number)
}

export const trackLabels: ChromeLayer = {
  name: 'grid tracks',
  order: 57,
  draw(pen) {
    const it = pen.instance
    const frame = it.mode && !(it.mode instanceof TrackDrag) ? null : selectedGridWithLabels(it)
    const chosen = selectedTracks(it)
    if (!frame) return
    const record = gridFieldsOf(frame)
    for (const axis of AXES) {
      const tracks = tracksOf(record, gridAxisOf(axis))
      const pills = trackLabelBoxes(it, frame, axis)
      pills.forEach((box, i) => {
        const on = chosen?.axis === axis && chosen.tracks.includes(i)
        drawTrackLabel(pen, box, tracks[i] ? trackSizeText(tracks[i].sizing) : t('Auto'), axis, on)
      })
      const plus = addTrackButtonBox(pills, axis)
      if (plus) drawTrackLabel(pen, plus, '+', axis, false)
    }
    if (it.mode instanceof TrackDrag) it.mode.drawInsertionMark(pen)
  },
  hover(event, engine) {
    const frame = engine.mode ? null : selectedGridWithLabels(engine)
    const axis =
      frame && AXES.find((each) => trackEdgeAt(trackLabelBoxes(engine, frame, each), each, event) >= 0)
    return axis ? { kind: 'RESIZE', angle: axis === 'COLUMNS' ? 0 : 90 } : null
  },
  press(event, engine) {
    const frame = engine.steps.open ? null : selectedGridWithLabels(engine)
    if (!frame) return false
    for (const axis of AXES) {
      const pills = trackLabelBoxes(engine, frame, axis)
      const plus = addTrackButtonBox(pills, axis)
      if (plus && isPointerInBox(plus, event)) {
        addTrack(engine, frame, axis)
        return true
      }
      const edge = trackEdgeAt(pills, axis, event)
      const index = pills.findIndex((pill) => isPointerInBox(pill, event))
      if (edge < 0 && index < 0) continue
      if (edge < 0) selectTrackByClick(engine, frame, axis, index, event)
      engine.setMode(new TrackDrag(engine, frame, axis, edge < 0 ? index : edge, edge >= 0, event))
      return true
    }
    return false
  },
}

/** Returns the index of the track whose right or bottom edge is under the pointer, or −1 if there is none. */
function trackEdgeAt(labelBoxes: readonly Box[], axis: TrackSelection['axis'], p: PointerInput): number {
  return labelBoxes.findIndex(({ x, y, width, height }) =>
    axis === 'COLUMNS'
      ? p.y >= y && p.y <= y + height && Math.abs(p.x - x - width) <= LABEL_SIZES.edge
      : p.x >= x && p.x <= x + width && Math.abs(p.y - y - height) <= LABEL_SIZES.edge,
  )
}

function selectTrackByClick(
  engine: EngineInstance,
  frame: DocNode,
  axis: TrackSelection['axis'],
  index: number,
  p: PointerInput,
) {
  const now = (p.clicks >= 2 && selectionBeforeClick.get(engine)) || selectedTracks(engine)
  selectionBeforeClick.delete(engine)
  const same = now?.axis === axis && now.frame === frame.key ? now.tracks : []
  const isChosen = same.includes(index)
  // if several tracks are selected, pressing one of them keeps the selection, as it may start a drag of all of them
  const alone = isChosen ? same : [index]
  const toggled = isChosen ? same.filter((i) => i !== index) : [...same, index]
  const tracks = p.shift || p.primary ? toggled : alone
  selectTracks(engine, { frame: frame.key, axis, tracks }, p.clicks >= 2)
}

function drawTrackLabel(
  pen: ChromePen,
  box: Box,
  label: string,
  axis: TrackSelection['axis'],
  isSelected: boolean,
) {
  pen.drawRect(box, isSelected ? 'selection' : 'rulerSelectionBand', null, 5)
  const width = pen.measure(label, 11)
  const room = axis === 'COLUMNS' ? box.width : box.height
  if (room < width + 4) return
  const color = isSelected ? 'sizeBadgeText' : 'rulerSelectionText'
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  if (axis === 'COLUMNS' || label === '+') {
    pen.drawText(label, x - width / 2, y + 4, color, 11)
    return
  }
  // Labels of rows are read from bottom to top, like the numbers of a vertical ruler
  pen.canvas.save()
  pen.canvas.rotate(-90, x, y)
  pen.drawText(label, x - width / 2, y + 4, color, 11)
  pen.canvas.restore()
}

/**
 * A drag on one of the labels next to a grid. It moves the column or row to another position or, if it starts at the
 * label's edge, resizes it.
 */
class TrackDrag extends HandleDrag {
  private to: number
  private readonly pills: readonly Box[]
  private readonly start: number

  constructor(
    it: EngineInstance,
    private readonly frame: DocNode,
    private readonly axis: TrackSelection['axis'],
    private readonly index: number,
    private readonly sizes: boolean,
    private readonly press: PointerInput,
  ) {
    super(it)
    this.to = index
    this.pills = trackLabelBoxes(it, frame, axis)
    this.start = (axis === 'COLUMNS' ? this.pills[index].width : this.pills[index].height) / it.camera.zoom
  }

  get busy() {
    return this.moved && this.sizes && !this.over
  }

  private get along() {
    return this.axis === 'COLUMNS' ? ('x' as const) : ('y' as const)
  }

  handlePointer(event: PointerInput): boolean {
    const { it, frame, axis, index, along } = this
    if (event.type === PointerType.MOVE) {
      const drag = event[along] - this.press[along]
      if (!this.moved && Math.abs(drag) <= 3) return true
      if (this.sizes) {
        if (!this.moved) it.steps.begin('gesture', axis === 'COLUMNS' ? 'Column size' : 'Row size')
        const value = Math.max(0, Math.round(this.start + drag / it.camera.zoom))
        const fields = setTrackSizing(gridFieldsOf(frame), gridAxisOf(axis), [index], {
          type: 'FIXED',
          value,
        })
        it.steps.write?.set(frame, nodeToStoredForm(fields))
      } else {
        const side = along === 'x' ? 'width' : 'height'
        const place = this.pills.findIndex((pill) => event[along] < pill[along] + pill[side] / 2)
        this.to = place < 0 ? this.pills.length : place
      }
      this.moved = true
      it.redraw()
    } else if (event.type === PointerType.UP) {
      this.over = true
      if (this.moved && this.sizes) it.steps.commit()
      else if (this.moved) this.reorderDraggedTracks()
      else if (!this.sizes && !event.shift && !event.primary && this.press.clicks < 2) {
        const chosen = selectedTracks(it)
        if (chosen && chosen.tracks.length > 1) {
          selectionBeforeClick.set(it, chosen)
          selectTracks(it, { frame: frame.key, axis, tracks: [index] })
        }
      }
      it.setMode(null)
    } else if (event.type === PointerType.CANCEL) this.cancel()
    return true
  }

  private reorderDraggedTracks() {
    const { it, frame, axis, index, to } = this
    const chosen = selectedTracks(it)
    const moving = chosen?.axis === axis && chosen.tracks.includes(index) ? chosen.tracks : [index]
    const fields = reorderTracks(gridFieldsOf(frame), gridAxisOf(axis), moving, to)
    applyTrackChange(it, frame, axis === 'COLUMNS' ? 'Move column' : 'Move row', { frame: fields, items: [] })
    const first = to - moving.filter((i) => i < to).length
    selectTracks(it, { frame: frame.key, axis, tracks: moving.map((_, i) => first + i) })
  }

  /** Draws a line at the position to which the column or row would be moved. */
  drawInsertionMark(pen: ChromePen) {
    if (!this.moved || this.sizes) return
    const next = this.pills[this.to]
    const last = this.pills[this.pills.length - 1]
    const { x, y, width, height } = next ?? last
    if (this.axis === 'COLUMNS') {
      const at = next ? x - 2 : x + width + 2
      pen.drawLine(at, y, at, y + height, 'selection', 2)
    } else {
      const at = next ? y - 2 : y + height + 2
      pen.drawLine(x, at, x + width, at, 'selection', 2)
    }
  }

  cursor() {
    return this.sizes ? { kind: 'RESIZE', angle: this.axis === 'COLUMNS' ? 0 : 90 } : { kind: 'DEFAULT' }
  }
}
