import type { NodeRecord } from '../../../../../engine/index.ts'
import { evaluateConstantExpression } from '../../../../shared/design/expression.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { valueOrDefault } from '../../../../shared/document/default-values.ts'
import { SPACING_HIGHLIGHT } from '../../../../shared/geometry/spacing.ts'
import { formatNumber } from '../../../design/index.ts'
import { applyScrubOffset } from '../../../design/numbers/stepping.ts'
import type { EditorController } from '../../controller/controller.ts'
import { cancelScrub, editLayers, exitToCanvas, type FieldHandlers, finalChange } from '../handlers.ts'

export type PaddingSide = 'left' | 'top' | 'right' | 'bottom'
export type Padding = Record<PaddingSide, number>

const FIELD_OF_SIDE = {
  left: 'stackHorizontalPadding',
  top: 'stackVerticalPadding',
  right: 'stackPaddingRight',
  bottom: 'stackPaddingBottom',
} as const

/** Returns the padding of one side. It is faster than `paddingOf` when thousands of layers are read during a drag. */
export const paddingAt = (node: NodeRecord, side: PaddingSide): number =>
  valueOrDefault(node, FIELD_OF_SIDE[side])

export const paddingOf = (node: NodeRecord): Padding => ({
  left: paddingAt(node, 'left'),
  top: paddingAt(node, 'top'),
  right: paddingAt(node, 'right'),
  bottom: paddingAt(node, 'bottom'),
})

export function toPaddingFields(padding: Partial<Padding>): Partial<NodeRecord> {
  const fields: Partial<NodeRecord> = {}
  for (const side in padding) fields[FIELD_OF_SIDE[side as PaddingSide]] = padding[side as PaddingSide]
  return fields
}

const TOLERANCE = 0.005
const areNearlyEqual = (a: number, b: number) => Math.abs(a - b) <= TOLERANCE

export type PaddingText = { value: number } | { text: string } | { mixed: true }

/**
 * Returns the text for a field that shows the padding of several sides at once: one number if the sides are equal, a
 * list such as "19, 22" if they aren't, or `mixed` if the layers differ.
 */
export function displayedPadding(nodes: readonly NodeRecord[], sides: readonly PaddingSide[]): PaddingText {
  const [first] = nodes
  if (!first) return { mixed: true }
  const values = sides.map((side) => paddingAt(first, side))
  const alike = (node: NodeRecord) =>
    sides.every((side, at) => areNearlyEqual(paddingAt(node, side), values[at] as number))
  if (!nodes.every(alike)) return { mixed: true }
  const [value = 0] = values
  if (values.every((other) => areNearlyEqual(other, value))) return { value }
  return { text: values.map((other) => formatNumber(other)).join(', ') }
}

/**
 * Parses several typed numbers, such as "8, 16". Returns null for any other text. In a field for two sides, there is
 * one number for each side. In a field for all four sides, the numbers mean:
 * - two: the vertical and the horizontal padding
 * - three: the top, horizontal and bottom padding
 * - four: the top, right, bottom and left padding
 */
export function parsePaddingList(text: string, sides: readonly PaddingSide[]): Partial<Padding> | null {
  const parts = text.includes(',') ? text.split(',') : /\d\s+\d/.test(text) ? text.trim().split(/\s+/) : []
  const values = parts.map(evaluateConstantExpression)
  if (values.length < 2 || values.length > sides.length || values.some(Number.isNaN)) return null
  const [a = 0, b = a, c = a, d = b] = values.map((value) => Math.max(0, value))
  if (sides.length === 4) return { top: a, right: b, bottom: c, left: d }
  return Object.fromEntries(sides.map((side, at) => [side, [a, b][at] ?? b]))
}

export const paddingHighlightMask = (sides: readonly PaddingSide[]): number =>
  sides.reduce((mask, side) => mask | SPACING_HIGHLIGHT[side], 0)

/**
 * Returns the right and bottom padding if the record doesn't contain them. Missing values are equal to the left and top
 * padding. They have to be written explicitly when the left or top padding changes, otherwise they would change too.
 */
export function implicitPaddingOf(node: NodeRecord): Partial<Padding> {
  const padding: Partial<Padding> = {}
  if (node.stackPaddingRight === undefined) padding.right = paddingAt(node, 'right')
  if (node.stackPaddingBottom === undefined) padding.bottom = paddingAt(node, 'bottom')
  return padding
}

const UNDO_LABEL = 'Padding'

export function createPaddingHandlers(
  ed: EditorController,
  layerIds: readonly string[],
  sides: readonly PaddingSide[],
): FieldHandlers {
  const write = (node: NodeRecord, next: (side: PaddingSide) => number) => {
    const padding = implicitPaddingOf(node)
    for (const side of sides) padding[side] = Math.max(0, next(side))
    return toPaddingFields(padding)
  }
  const each = (info: ChangeInfo, next: (value: number) => number) =>
    void editLayers(ed, UNDO_LABEL, info, layerIds, (node) =>
      write(node, (side) => next(paddingAt(node, side))),
    )
  return {
    onChange: (value, info) =>
      void editLayers(ed, UNDO_LABEL, info, layerIds, (node) => write(node, () => value)),
    onStep: (delta) => each(finalChange('step'), (value) => value + delta),
    onExpression: (rule, info) => each(info, rule),
    onScrubBy: (offset, info) =>
      void editLayers(ed, UNDO_LABEL, info, layerIds, (node, start) =>
        write(node, (side) => applyScrubOffset(paddingAt(start, side), offset)),
      ),
    onCancel: () => cancelScrub(ed),
    onExit: exitToCanvas(ed),
  }
}
