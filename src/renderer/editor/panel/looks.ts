import type { NodeRecord } from '../../../../engine/index.ts'
import { isGroup } from '../../../shared/document/kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { percentOf } from './appearance/AppearanceSection.tsx'
import { CORNERS, commonRadius, cornerOf, cornersDiffer, RADIUS_FIELDS } from './appearance/corners.ts'
import { spreadBlocker } from './effects/model.ts'
import { parentOf } from './hooks.ts'
import { lineGapOf } from './layout/AutoLayoutRows.tsx'
import { type PaddingSide, paddingAt } from './layout/padding.ts'
import { commonSize } from './layout/SizeRows.tsx'
import { spacingText } from './layout/spacing.ts'
import { commonNumber, roundPanel } from './mixed.ts'
import { degreesOf } from './position/place.ts'
import { sideWeight } from './strokes/model.ts'
import { SIDE_KEYS, weightOf } from './strokes/StrokeSection.tsx'

/** What a field shows of several layers, as a value to compare; UNKNOWN when their records don't tell. */
export type Look = (layers: readonly NodeRecord[], ed: EditorController) => unknown
export const UNKNOWN = Symbol('unknown')

const number =
  (read: (node: NodeRecord) => number): Look =>
  (layers) =>
    commonNumber(layers, read)

/** A group's own place counts for what is in it. */
const place = (read: (node: NodeRecord) => number): Look => {
  const look = number((node) => roundPanel(read(node)))
  return (layers, ed) => {
    let parent: string | undefined
    for (const node of layers) {
      if (node.parentIndex?.guid === parent) continue
      parent = node.parentIndex?.guid
      const holder = parentOf(ed, node)
      if (holder && isGroup(holder)) return UNKNOWN
    }
    return look(layers, ed)
  }
}

const size =
  (axis: 'x' | 'y'): Look =>
  (layers) =>
    commonSize(layers, axis)

const spacing: Look = (layers, ed) => spacingText(ed, layers) ?? UNKNOWN

const padding = (side: PaddingSide) => number((node) => paddingAt(node, side))
const [left, top, right, bottom] = [padding('left'), padding('top'), padding('right'), padding('bottom')]
const lineGap = number(lineGapOf)
const radii = [
  commonRadius,
  cornersDiffer,
  ...CORNERS.map((corner) => number((node) => cornerOf(node, corner))),
]
const weights = [weightOf, ...SIDE_KEYS.map((side) => (node: NodeRecord) => sideWeight(node, side))].map(
  number,
)

/**
 * By section and changed field: what the section shows of it. Most selected layers have values of their own, and "Mixed"
 * stays "Mixed" however they change. What isn't listed looks different with every change.
 */
export const LOOKS: Readonly<Record<string, Partial<Record<string, readonly Look[]>>>> = {
  // it counts the layers
  header: { fillPaints: [] },
  position: {
    transform: [
      place(({ transform }) => transform?.m02 ?? 0),
      place(({ transform }) => transform?.m12 ?? 0),
      place(({ transform }) => (transform ? degreesOf(transform) : 0)),
    ],
  },
  'layout.size': { size: [size('x'), size('y')] },
  'layout.gap': {
    stackSpacing: [number((node) => node.stackSpacing ?? 0), lineGap],
    stackCounterSpacing: [lineGap],
  },
  'layout.padding': {
    stackHorizontalPadding: [left, right],
    stackVerticalPadding: [top, bottom],
    stackPaddingRight: [right],
    stackPaddingBottom: [bottom],
  },
  'layout.spacing': { visible: [spacing], transform: [spacing], size: [spacing] },
  appearance: {
    opacity: [number(percentOf)],
    ...Object.fromEntries(RADIUS_FIELDS.map((field) => [field, radii])),
  },
  stroke: { strokeWeight: weights },
  effects: { fillPaints: [spreadBlocker] },
}
