import { readDevStatus, statusAppearance, statusIn, statusOf } from '../../src/shared/dev/statuses.ts'
import { t } from '../../src/shared/i18n/index.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { Box } from '../layer.ts'
import type { CanvasPen } from './pen.ts'

/** The development status that is shown after a design's name, and whether the design has changed since. */
export interface StatusLabel {
  label: string
  color: string
  changed: boolean
}

const marks = new WeakMap<Readonly<NodeChange>, StatusLabel | null>()

export function statusLabelOf(rec: Readonly<NodeChange>): StatusLabel | null {
  if (!rec.sectionStatusInfo && !rec.pluginData) return null
  let mark = marks.get(rec)
  if (mark === undefined) {
    const status = statusIn(rec.pluginData, readDevStatus(rec.sectionStatusInfo?.status))
    mark = status ? statusAppearance(status, statusOf(rec)) : null
    marks.set(rec, mark)
  }
  return mark
}

const DOT = 8
const CHANGED = 12
const GAP = 6

export interface PositionedStatus {
  mark: StatusLabel
  /** The box of the status dot. It includes the label if there is room for it (`labelled`). */
  status: Box
  labelled: boolean
  changed: Box | null
}

/**
 * Finds the position of a status mark after a name with the width `nameWidth`, within the box above the design. If
 * there isn't enough room, the mark's label is left out first, then the name is shortened.
 */
export function positionStatusAfterName(
  pen: Pick<CanvasPen, 'measure'>,
  mark: StatusLabel,
  nameWidth: number,
  { x, y, width, height }: Box,
): PositionedStatus {
  const end = mark.changed ? GAP + CHANGED : 0
  const label = DOT + 4 + pen.measure(t(mark.label))
  const labelled = nameWidth + GAP + label + end <= width
  const own = labelled ? label : DOT
  const start = x + Math.max(0, Math.min(nameWidth, width - GAP - own - end)) + GAP
  return {
    mark,
    labelled,
    status: { x: start, y, width: own, height },
    changed: mark.changed
      ? { x: start + own + GAP, y: y + (height - CHANGED) / 2, width: CHANGED, height: CHANGED }
      : null,
  }
}

/** Draws a status mark. Pass a different `color` if the mark's default colour isn't readable on the background. */
export function drawStatus(
  pen: CanvasPen,
  { mark, status, labelled, changed }: PositionedStatus,
  baseline: number,
  color = mark.color,
) {
  const middle = status.y + status.height / 2
  pen.drawRect({ x: status.x, y: middle - DOT / 2, width: DOT, height: DOT }, color, null, 2)
  if (labelled) pen.drawText(t(mark.label), status.x + DOT + 4, baseline, color)
  if (!changed) return
  pen.drawRect(changed, '#ffa629', null, 3)
  pen.drawLine(changed.x + 6, changed.y + 3, changed.x + 6, changed.y + 7, '#ffffff', 1.5)
  pen.drawCircle(changed.x + 6, changed.y + 9.5, 0.9, '#ffffff')
}
