import { maxOf, minOf } from '../min-max.ts'

/** The space that a layer occupies along one axis of its group. */
export interface Span {
  from: number
  to: number
  /** Whether the layer is rotated in the group. Resizing the group then keeps its size and only moves its centre. */
  turned: boolean
  /** Set for a nested group that contains rotated layers. These can prevent it from becoming as short as wanted. */
  content?: GroupContent
}

/** The layers of a group whose length is limited by rotated ones. */
export interface GroupContent {
  spans: readonly Span[]
  length: number
  /** The length of the group if all its layers had the same centre. It can't be shorter. */
  shortest: number
}

/** Maps old positions along the axis to new ones: `position * by + shift`. */
export interface LinearMapping {
  by: number
  shift: number
}

const scaledEnds = (spans: readonly Span[], by: number) => {
  const room = spans.map((span) => {
    const { from, to, turned, content } = span
    const scaled = (to - from) * (turned ? 1 : by)
    const half = (content ? lengthOfGroup(content, scaled) : scaled) / 2
    const middle = ((from + to) / 2) * by
    return [middle - half, middle + half] as const
  })
  return { from: minOf(room.map(([from]) => from)), to: maxOf(room.map(([, to]) => to)) }
}

const scaledLength = (spans: readonly Span[], by: number) => {
  const { from, to } = scaledEnds(spans, by)
  return to - from
}

/** Returns a group's layers for the `content` of its span, or undefined if the group can have any length. */
export function limitingContentOf(spans: readonly Span[]): GroupContent | undefined {
  if (!spans.some(hasRotatedLayers)) return
  return { spans, length: scaledLength(spans, 1), shortest: scaledLength(spans, 0) }
}

/** Returns the length that a group gets if it is resized to `wanted`. Rotated layers can keep it longer. */
export const lengthOfGroup = ({ spans, length, shortest }: GroupContent, wanted: number): number =>
  Math.max(wanted, shortest, length > MIN_LENGTH ? scaledLength(spans, (wanted / length) * LEAST_SHARE) : 0)

const hasRotatedLayers = ({ turned, content }: Span) => turned || !!content

/** If rotated layers leave too little space for the other layers, these keep at least this share of their length. */
const LEAST_SHARE = 0.5

/**
 * Crossed bars are rarely drawn around exactly the same centre. They still count as crossed if their centres are at
 * most this share of the shortest bar apart.
 */
const MAX_CROSSING_OFFSET = 0.25

/**
 * Whether layers can be made longer together by growing and by moving apart. Rotated layers with the same centre can't.
 * With `toleratesCenterOffset`, neither can rotated layers whose centres are almost the same.
 */
export function canGrowTogether(spans: readonly Span[], toleratesCenterOffset: boolean): boolean {
  const near = toleratesCenterOffset ? MAX_CROSSING_OFFSET * minOf(spans.map(({ from, to }) => to - from)) : 0
  const middle = ({ from, to }: Span) => (from + to) / 2
  const apart = (span: Span) => Math.abs(middle(span) - middle(spans[0]!)) > Math.max(near, 1e-3)
  return spans.some((span) => !span.turned || apart(span))
}

/**
 * Anything shorter counts as having no length, for example the width of a vertical line. Rotating it leaves rounding
 * errors.
 */
const MIN_LENGTH = 1e-6

/**
 * Whether a length equals the wanted one, except for rounding: records store lengths less precisely than layout
 * computes them.
 */
const hasLength = (length: number, wanted: number) => Math.abs(length - wanted) <= 1e-6 * wanted

/**
 * Scales layers so that together they have the length `wantedLength`, and keeps the position where they start. If there
 * are rotated layers, the result may be longer.
 */
export function computeResizeMapping(
  spans: readonly Span[],
  wantedLength: number,
): LinearMapping & { length: number } {
  const now = scaledEnds(spans, 1)
  // a rotated layer alone may already have this length, and then the others could grow without any visible effect
  if (hasLength(now.to - now.from, wantedLength)) return { by: 1, shift: 0, length: wantedLength }
  const share = now.to - now.from > MIN_LENGTH ? wantedLength / (now.to - now.from) : 1
  const isLimited = spans.some(hasRotatedLayers)
  const by = isLimited
    ? Math.max(
        findScaleForLength((by) => scaledLength(spans, by), wantedLength) ?? share,
        share * LEAST_SHARE,
      )
    : share
  return { by, shift: isLimited ? now.from - scaledEnds(spans, by).from : 0, length: scaledLength(spans, by) }
}

/**
 * Finds the factor for the distances between layers with which they have the wanted length together. The length grows
 * with the factor. Returns null if no factor is enough.
 */
function findScaleForLength(lengthAt: (by: number) => number, wantedLength: number): number | null {
  const shortest = lengthAt(0) + 1e-9
  let [low, high] = [0, 1]
  while (lengthAt(high) < wantedLength && high < 1e6) high *= 2
  if (lengthAt(high) < wantedLength) return null
  for (let i = 0; i < 50; i++) {
    const middle = (low + high) / 2
    if (lengthAt(middle) <= Math.max(wantedLength, shortest)) low = middle
    else high = middle
  }
  return low
}
