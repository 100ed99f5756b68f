import { maxOf, minOf } from '../min-max.ts'

/** The space that a layer occupies along one axis of its group. */
export interface Span {
  from: number
  to: number
  /**
   * Whether the layer is rotated in the group. A rotated layer keeps its size when the group is resized, and only its
   * centre moves.
   */
  turned: boolean
  /**
   * Set for a nested group that contains rotated layers. Rotated layers keep their size, so they can prevent the group
   * from becoming as short as wanted.
   */
  content?: GroupContent
}

/** The layers of a group whose length is limited, because some of its layers are rotated. */
export interface GroupContent {
  spans: readonly Span[]
  length: number
  /** The minimum length of the group. It has this length if all its layers have the same centre. */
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

/**
 * Returns the value for the `content` of a group's span. Returns undefined if the group contains no rotated layers,
 * since it can then have any length.
 */
export function limitingContentOf(spans: readonly Span[]): GroupContent | undefined {
  if (!spans.some(hasRotatedLayers)) return
  return { spans, length: scaledLength(spans, 1), shortest: scaledLength(spans, 0) }
}

/**
 * Returns the length that a group really gets when it is resized to `wanted`. Rotated layers can make it longer than
 * that.
 */
export const lengthOfGroup = ({ spans, length, shortest }: GroupContent, wanted: number): number =>
  Math.max(wanted, shortest, length > MIN_LENGTH ? scaledLength(spans, (wanted / length) * LEAST_SHARE) : 0)

const hasRotatedLayers = ({ turned, content }: Span) => turned || !!content

/** If rotated layers leave too little space for the other layers, these keep at least this share of their length. */
const LEAST_SHARE = 0.5

/**
 * Layers count as crossing each other if their centres are at most this share of the shortest layer apart. The bars of
 * a drawn cross rarely have exactly the same centre.
 */
const MAX_CROSSING_OFFSET = 0.25

/**
 * Whether a group can become longer, either because its layers grow or because they move apart. Rotated layers with the
 * same centre can do neither. With `toleratesCenterOffset`, the centres may also be slightly apart.
 */
export function canGrowTogether(spans: readonly Span[], toleratesCenterOffset: boolean): boolean {
  const near = toleratesCenterOffset ? MAX_CROSSING_OFFSET * minOf(spans.map(({ from, to }) => to - from)) : 0
  const middle = ({ from, to }: Span) => (from + to) / 2
  const apart = (span: Span) => Math.abs(middle(span) - middle(spans[0]!)) > Math.max(near, 1e-3)
  return spans.some((span) => !span.turned || apart(span))
}

/**
 * Lengths below this count as zero, for example the width of a vertical line. Rotating the line leaves rounding errors.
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
  // Nothing changes if the layers already have this length. A rotated layer alone may determine it, and the other
  // layers would then grow without changing the total.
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
 * Finds the scale at which the layers together have the wanted length. `lengthAt` returns their length at a scale and
 * grows with it. Returns null if no scale is large enough.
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
