/** The room that a layer takes along one axis of its group. */
export interface Span {
  from: number
  to: number
  /** Lies aslant in the group: it keeps its size, and only its middle moves. */
  turned: boolean
}

/** From old places along the axis to new ones: `place * by + shift`. */
export interface Fit {
  by: number
  shift: number
}

const ends = (spans: readonly Span[], by: number) => {
  const room = spans.map(({ from, to, turned }) => {
    const half = ((to - from) / 2) * (turned ? 1 : by)
    const middle = ((from + to) / 2) * by
    return [middle - half, middle + half] as const
  })
  return { from: Math.min(...room.map(([from]) => from)), to: Math.max(...room.map(([, to]) => to)) }
}

/** Makes all spans together `wanted` long and keeps where they begin; turned layers may be too long for that. */
export function fitSpans(spans: readonly Span[], wanted: number): Fit {
  const now = ends(spans, 1)
  const length = now.to - now.from
  const plain = { by: length > 0 ? wanted / length : 1, shift: 0 }
  if (!spans.some(({ turned }) => turned)) return plain
  const lengthAt = (by: number) => {
    const { from, to } = ends(spans, by)
    return to - from
  }
  // the further apart their places, the longer they are together
  let [low, high] = [0, 1]
  while (lengthAt(high) < wanted && high < 1e6) high *= 2
  if (lengthAt(low) > wanted || lengthAt(high) < wanted) return plain
  for (let i = 0; i < 50; i++) {
    const middle = (low + high) / 2
    if (lengthAt(middle) < wanted) low = middle
    else high = middle
  }
  return { by: high, shift: now.from - ends(spans, high).from }
}
