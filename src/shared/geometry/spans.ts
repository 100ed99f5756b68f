import { least, most } from '../extremes.ts'

/** The room that a layer takes along one axis of its group. */
export interface Span {
  from: number
  to: number
  /** Lies aslant in the group: it keeps its size, and only its middle moves. */
  turned: boolean
  /** For a group with turned layers in it, which may keep it from getting as short as wanted. */
  content?: GroupContent
}

export interface GroupContent {
  spans: readonly Span[]
  length: number
  /** Its length with all its layers around one middle. */
  shortest: number
}

/** From old places along the axis to new ones: `place * by + shift`. */
export interface Fit {
  by: number
  shift: number
}

const ends = (spans: readonly Span[], by: number) => {
  const room = spans.map((span) => {
    const { from, to, turned, content } = span
    const scaled = (to - from) * (turned ? 1 : by)
    const half = (content ? lengthOfGroup(content, scaled) : scaled) / 2
    const middle = ((from + to) / 2) * by
    return [middle - half, middle + half] as const
  })
  return { from: least(room.map(([from]) => from)), to: most(room.map(([, to]) => to)) }
}

const lengthAt = (spans: readonly Span[], by: number) => {
  const { from, to } = ends(spans, by)
  return to - from
}

/** The layers in a group as its `content`, or undefined when the group can take any length. */
export function groupContent(spans: readonly Span[]): GroupContent | undefined {
  if (!spans.some(resists)) return
  return { spans, length: lengthAt(spans, 1), shortest: lengthAt(spans, 0) }
}

/** Returns the length that `fitSpans` gives to a group, without searching for its factor. */
export const lengthOfGroup = ({ spans, length, shortest }: GroupContent, wanted: number): number =>
  Math.max(wanted, shortest, length > NO_ROOM ? lengthAt(spans, (wanted / length) * LEAST_SHARE) : 0)

const resists = ({ turned, content }: Span) => turned || !!content

/** Where turned layers leave the others too little room, these keep at least this share of their part of it. */
const LEAST_SHARE = 0.5

/** Crossed bars are seldom drawn around exactly one middle: this share of the shortest lies between them at most. */
const CROSSED = 0.25

/**
 * Whether moving and growing makes the spans longer together: turned ones around one middle stay as they are.
 * `together`: those that nearly share a middle don't come apart either.
 */
export function canFit(spans: readonly Span[], together: boolean): boolean {
  const near = together ? CROSSED * least(spans.map(({ from, to }) => to - from)) : 0
  const middle = ({ from, to }: Span) => (from + to) / 2
  const apart = (span: Span) => Math.abs(middle(span) - middle(spans[0]!)) > Math.max(near, 1e-3)
  return spans.some((span) => !span.turned || apart(span))
}

/** What is no longer has no room there, as a line that stands upright: turning leaves traces of rounding. */
const NO_ROOM = 1e-6

/** Records keep lengths a little less exactly than layout counts them. */
const isLong = (length: number, wanted: number) => Math.abs(length - wanted) <= 1e-6 * wanted

/** Makes all spans together `wanted` long and keeps where they begin; turned layers may be too long for that. */
export function fitSpans(spans: readonly Span[], wanted: number): Fit & { length: number } {
  const now = ends(spans, 1)
  // beside a turned layer that is as long by itself the others could grow for nothing
  if (isLong(now.to - now.from, wanted)) return { by: 1, shift: 0, length: wanted }
  const share = now.to - now.from > NO_ROOM ? wanted / (now.to - now.from) : 1
  const isLimited = spans.some(resists)
  const by = isLimited
    ? Math.max(solve((by) => lengthAt(spans, by), wanted) ?? share, share * LEAST_SHARE)
    : share
  return { by, shift: isLimited ? now.from - ends(spans, by).from : 0, length: lengthAt(spans, by) }
}

/** The further apart their places, the longer the spans are together; null where nothing makes them so long. */
function solve(lengthAt: (by: number) => number, wanted: number): number | null {
  const shortest = lengthAt(0) + 1e-9
  let [low, high] = [0, 1]
  while (lengthAt(high) < wanted && high < 1e6) high *= 2
  if (lengthAt(high) < wanted) return null
  for (let i = 0; i < 50; i++) {
    const middle = (low + high) / 2
    if (lengthAt(middle) <= Math.max(wanted, shortest)) low = middle
    else high = middle
  }
  return low
}
