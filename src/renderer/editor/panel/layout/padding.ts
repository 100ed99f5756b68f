import type { NodeRecord } from '../../../../../engine/index.ts'
import { evaluate } from '../../../../shared/design/expression.ts'
import { SPACING_HIGHLIGHT } from '../../../../shared/geometry/spacing.ts'
import { formatNumber } from '../../../design/index.ts'
import { scrubFrom } from '../../../design/numbers/stepping.ts'
import type { EditorController } from '../../controller/controller.ts'
import { cancelScrub, editEach, exitToCanvas, FINAL, type FieldHandlers, scrubEach } from '../handlers.ts'

export type PaddingSide = 'left' | 'top' | 'right' | 'bottom'
export type Padding = Record<PaddingSide, number>

export function paddingOf(node: NodeRecord): Padding {
  const { stackHorizontalPadding: left = 0, stackVerticalPadding: top = 0 } = node
  return { left, top, right: node.stackPaddingRight ?? left, bottom: node.stackPaddingBottom ?? top }
}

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
export function paddingDisplay(pads: readonly Padding[], sides: readonly PaddingSide[]): PaddingShown {
  const [first] = pads
  const [side] = sides
  if (!first || !side) return { mixed: true }
  if (pads.some((pad) => sides.some((one) => !near(pad[one], first[one])))) return { mixed: true }
  if (sides.every((one) => near(first[one], first[side]))) return { value: first[side] }
  return { text: sides.map((one) => formatNumber(first[one])).join(', ') }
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
