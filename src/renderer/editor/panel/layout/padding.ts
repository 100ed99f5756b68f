import type { NodeRecord } from '../../../../../engine/index.ts'
import { evaluate } from '../../../../shared/design/expression.ts'
import { SPACING_HIGHLIGHT } from '../../../../shared/geometry/spacing.ts'
import { formatNumber } from '../../../design/index.ts'
import { scrubFrom } from '../../../design/numbers/stepping.ts'
import type { EditorController } from '../../controller/controller.ts'
import { cancelScrub, editEach, exitToCanvas, FINAL, type FieldHandlers, scrubEach } from '../handlers.ts'
import { commonNumber } from '../mixed.ts'

export type PaddingSide = 'left' | 'top' | 'right' | 'bottom'
export type Padding = Record<PaddingSide, number>

/** One side of `paddingOf`, for whoever goes through thousands of layers at every step. */
export function paddingAt(node: NodeRecord, side: PaddingSide): number {
  const { stackHorizontalPadding: left = 0, stackVerticalPadding: top = 0 } = node
  if (side === 'left') return left
  if (side === 'top') return top
  return side === 'right' ? (node.stackPaddingRight ?? left) : (node.stackPaddingBottom ?? top)
}

export const paddingOf = (node: NodeRecord): Padding => ({
  left: paddingAt(node, 'left'),
  top: paddingAt(node, 'top'),
  right: paddingAt(node, 'right'),
  bottom: paddingAt(node, 'bottom'),
})

const FIELD = {
  left: 'stackHorizontalPadding',
  top: 'stackVerticalPadding',
  right: 'stackPaddingRight',
  bottom: 'stackPaddingBottom',
} as const

export function paddingFields(padding: Partial<Padding>): Partial<NodeRecord> {
  const fields: Partial<NodeRecord> = {}
  for (const side in padding) fields[FIELD[side as PaddingSide]] = padding[side as PaddingSide]
  return fields
}

const NEAR = 0.005
const near = (a: number, b: number) => Math.abs(a - b) <= NEAR

export type PaddingShown = { value: number } | { text: string } | { mixed: true }

/** One field for several sides: their value, their list ("19, 22"), or that the layers differ. */
export function paddingDisplay(nodes: readonly NodeRecord[], sides: readonly PaddingSide[]): PaddingShown {
  const values: number[] = []
  for (const side of sides) {
    const value = commonNumber(nodes, (node) => paddingAt(node, side))
    if (typeof value !== 'number') return { mixed: true }
    values.push(value)
  }
  const [first = 0] = values
  if (values.every((value) => near(value, first))) return { value: first }
  return { text: values.map((value) => formatNumber(value)).join(', ') }
}

/**
 * A typed list: one number for each side of the field in its order, or one for every side. Of all four, two mean
 * top and bottom, then left and right; three leave left as right.
 */
export function paddingFromText(text: string, sides: readonly PaddingSide[]): Partial<Padding> | null {
  const parts = text.includes(',') ? text.split(',') : /\d\s+\d/.test(text) ? text.trim().split(/\s+/) : []
  const values = parts.map(evaluate)
  if (values.length < 2 || values.length > sides.length || values.some(Number.isNaN)) return null
  const [a = 0, b = a, c = a, d = b] = values.map((value) => Math.max(0, value))
  if (sides.length === 4) return { top: a, right: b, bottom: c, left: d }
  return Object.fromEntries(sides.map((side, at) => [side, [a, b][at] ?? b]))
}

export const paddingHighlight = (sides: readonly PaddingSide[]): number =>
  sides.reduce((mask, side) => mask | SPACING_HIGHLIGHT[side], 0)

/** Sides that follow the opposite one in the file: written along, or they would follow this change too. */
export function unstored(node: NodeRecord): Partial<Padding> {
  const { right, bottom } = paddingOf(node)
  const padding: Partial<Padding> = {}
  if (node.stackPaddingRight === undefined) padding.right = right
  if (node.stackPaddingBottom === undefined) padding.bottom = bottom
  return padding
}

const STEP = 'Padding'

export function paddingHandlers(
  ed: EditorController,
  refs: readonly string[],
  sides: readonly PaddingSide[],
): FieldHandlers {
  const write = (node: NodeRecord, from: Padding, next: (value: number) => number) => {
    const padding = unstored(node)
    for (const side of sides) padding[side] = Math.max(0, next(from[side]))
    return paddingFields(padding)
  }
  return {
    onChange: (value, info) =>
      void editEach(ed, STEP, info, refs, (node) => write(node, paddingOf(node), () => value)),
    onStep: (delta) =>
      void editEach(ed, STEP, FINAL('step'), refs, (node) =>
        write(node, paddingOf(node), (value) => value + delta),
      ),
    onExpression: (rule, info) =>
      void editEach(ed, STEP, info, refs, (node) => write(node, paddingOf(node), rule)),
    onScrubBy: (offset, info) =>
      void scrubEach(ed, STEP, info, refs, paddingOf, (node, start) =>
        write(node, start, (value) => scrubFrom(value, offset)),
      ),
    onCancel: () => cancelScrub(ed),
    onExit: exitToCanvas(ed),
  }
}
