import { type CaptureBox, isAbsolutelyPositioned, type Sides } from './box.ts'

type Align = 'MIN' | 'CENTER' | 'MAX'

export interface FlexLayout {
  mode: 'HORIZONTAL' | 'VERTICAL'
  /** Padding, including the width of the borders, which also take up space on a web page. */
  pad: Sides
  gap: number
  pAlign: Align | 'SPACE_BETWEEN'
  cAlign: Align
  flow: CaptureBox[]
  /**
   * For each box in `flow`, whether it fills the frame across the layout's direction, such as the full height of a row.
   */
  fill: boolean[]
  /** For each box in `flow`, whether it grows along the layout's direction. */
  grows: boolean[]
  /** Whether the frame's size along the layout's direction adapts to its content. */
  hugP: boolean
  /** Whether the frame's size across the layout's direction adapts to its content. */
  hugC: boolean
}

/** How far a box may be from the position that auto layout would give it, in px. Otherwise auto layout isn't used. */
const TOLERANCE = 1
const NO_SIDES: Sides = [0, 0, 0, 0]

const ALIGN_BY_JUSTIFY_CONTENT: Readonly<Record<string, FlexLayout['pAlign']>> = {
  normal: 'MIN',
  start: 'MIN',
  'flex-start': 'MIN',
  left: 'MIN',
  center: 'CENTER',
  end: 'MAX',
  'flex-end': 'MAX',
  right: 'MAX',
  'space-between': 'SPACE_BETWEEN',
}
const ALIGN_BY_ALIGN_ITEMS: Readonly<Record<string, Align | 'STRETCH'>> = {
  normal: 'STRETCH',
  stretch: 'STRETCH',
  start: 'MIN',
  'flex-start': 'MIN',
  'self-start': 'MIN',
  center: 'CENTER',
  end: 'MAX',
  'flex-end': 'MAX',
  'self-end': 'MAX',
}

const isNear = (a: number, b: number, tolerance = TOLERANCE) => Math.abs(a - b) <= tolerance

/** Returns the auto layout that reproduces the positions of a flex box's children. Returns null if there is none. */
export function inferAutoLayout(box: CaptureBox): FlexLayout | null {
  const { d = '', fw = 'nowrap', fd = 'row', children = [] } = box
  const flow = children.filter((child) => !isAbsolutelyPositioned(child))
  if (!/(?:^|-)flex$/.test(d) || fw !== 'nowrap' || flow.length === 0) return null
  if (fd !== 'row' && fd !== 'column') return null
  // a web page lays out rotated boxes as if they were upright, but auto layout uses the space that they cover
  if (flow.some(({ turn }) => turn)) return null
  if (flow.some(({ mar = NO_SIDES }) => mar.some((side) => Math.abs(side) > 0.1))) return null

  const isRow = fd === 'row'
  const { pad = NO_SIDES, bw = NO_SIDES, gap = [0, 0] } = box
  const insets = pad.map((side, at) => side + bw[at]!) as Sides
  const [top, right, bottom, left] = insets
  const [innerWidth, innerHeight] = [box.w - left - right, box.h - top - bottom]
  const [inner, cross] = isRow ? [innerWidth, innerHeight] : [innerHeight, innerWidth]
  const along = ({ x, y, w, h }: CaptureBox) =>
    (isRow ? [x - box.x - left, w] : [y - box.y - top, h]) as [number, number]
  const across = ({ x, y, w, h }: CaptureBox) =>
    (isRow ? [y - box.y - top, h] : [x - box.x - left, w]) as [number, number]

  const wanted = ALIGN_BY_JUSTIFY_CONTENT[box.jc ?? 'normal']
  if (!wanted) return null
  const pAlign = wanted === 'SPACE_BETWEEN' && flow.length === 1 ? 'MIN' : wanted
  const between = gap[isRow ? 1 : 0]
  const sum = flow.reduce((all, child) => all + along(child)[1], 0)
  const total = sum + between * (flow.length - 1)
  const step = pAlign === 'SPACE_BETWEEN' ? (inner - sum) / (flow.length - 1) : between
  let expected = pAlign === 'CENTER' ? (inner - total) / 2 : pAlign === 'MAX' ? inner - total : 0
  for (const child of flow) {
    const [at, length] = along(child)
    if (!isNear(at, expected)) return null
    expected += length + step
  }

  const counter = inferCrossAlignment(flow, box.ai, across, cross)
  if (!counter) return null
  const grows = flow.map((child) => (child.fg ?? 0) > 0 && along(child)[1] !== 0)
  const widest = Math.max(...flow.map((child) => across(child)[1]))
  return {
    mode: isRow ? 'HORIZONTAL' : 'VERTICAL',
    pad: insets,
    pAlign,
    flow,
    grows,
    ...counter,
    gap: pAlign === 'SPACE_BETWEEN' ? 0 : Math.max(0, between),
    hugP: pAlign !== 'SPACE_BETWEEN' && isNear(total, inner, 1) && !grows.includes(true),
    hugC: isNear(cross, widest, 1),
  }
}

/**
 * Returns the children's common alignment across the layout's direction. Returns null if they differ, because a frame
 * has only one.
 */
function inferCrossAlignment(
  flowChildren: readonly CaptureBox[],
  alignItems: string | undefined,
  crossOffsetAndSize: (child: CaptureBox) => [number, number],
  crossSize: number,
): Pick<FlexLayout, 'cAlign' | 'fill'> | null {
  let decided: Align | null = null
  const fill: boolean[] = []
  for (const child of flowChildren) {
    const [at, length] = crossOffsetAndSize(child)
    const own = child.as && child.as !== 'auto' ? child.as : (alignItems ?? 'normal')
    const wanted = ALIGN_BY_ALIGN_ITEMS[own] ?? 'MIN'
    const spans = isNear(length, crossSize)
    fill.push(wanted === 'STRETCH' && spans && isNear(at, 0))
    if (spans && isNear(at, 0)) continue
    const offsets = { MIN: 0, CENTER: (crossSize - length) / 2, MAX: crossSize - length }
    const order: Align[] = [wanted === 'STRETCH' ? 'MIN' : wanted, 'MIN', 'CENTER', 'MAX']
    const found = order.find((align) => isNear(at, offsets[align]))
    if (!found || (decided && decided !== found)) return null
    decided = found
  }
  return { cAlign: decided ?? 'MIN', fill }
}
