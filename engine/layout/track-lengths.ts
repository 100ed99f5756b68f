import type { GridTrackSizingType } from '../../src/shared/schema/index.ts'

export interface TrackSize {
  type: GridTrackSizingType
  value: number
}

/** How much space an item needs on one axis, and which tracks (columns or rows) it occupies. */
export interface TrackNeed {
  start: number
  span: number
  room: number
  /**
   * Whether the item fills its cells and gets its size from the tracks. It then only determines the size of tracks that
   * contain no other items.
   */
  fills?: boolean
}

/**
 * Returns the lengths of a grid's columns or rows. `availableLength` is the length between the paddings, or null if the
 * grid's size results from its tracks. The lengths aren't rounded, so that three equal columns end exactly at the edge.
 */
export function computeTrackLengths(
  tracks: readonly TrackSize[],
  gap: number,
  needs: readonly TrackNeed[],
  availableLength: number | null,
): number[] {
  const types = tracks.map(({ type }) => (type === 'FLEX' && availableLength === null ? 'HUG' : type))
  const lengths = tracks.map(({ value }, i) => (types[i] === 'FIXED' ? Math.max(0, value) : 0))
  const held = new Set<number>()
  for (const { start, span, fills } of needs)
    if (!fills) for (let i = start; i < start + span; i++) held.add(i)
  // Columns or rows whose items all fill their cells share the remaining space. If there is none to share, they keep
  // the size of these items
  const shares = availableLength !== null && !types.includes('FLEX')
  const asks = ({ start, span, fills }: TrackNeed) => {
    if (!fills) return true
    if (shares) return false
    for (let i = start; i < start + span; i++) if (held.has(i)) return false
    return true
  }
  const asking = needs.filter(asks)
  for (const { start, span, room } of asking)
    if (span === 1 && types[start] === 'HUG') lengths[start] = Math.max(lengths[start], room)
  for (const { start, span, room } of asking) {
    // an item that spans a flexible track needs no more space from the other tracks, as the flexible one grows
    if (span < 2 || types.slice(start, start + span).includes('FLEX')) continue
    let lack = room - gap * (span - 1)
    const hugging: number[] = []
    for (let i = start; i < start + span && i < tracks.length; i++) {
      lack -= lengths[i]
      if (types[i] === 'HUG') hugging.push(i)
    }
    if (lack > 0) for (const i of hugging) lengths[i] += lack / hugging.length
  }
  if (availableLength === null) return lengths
  const free = availableLength - gap * (tracks.length - 1) - lengths.reduce((sum, length) => sum + length, 0)
  const fractions = tracks.reduce((sum, { value }, i) => sum + (types[i] === 'FLEX' ? value : 0), 0)
  if (fractions > 0) {
    for (let i = 0; i < tracks.length; i++)
      if (types[i] === 'FLEX') lengths[i] = (Math.max(0, free) * tracks[i].value) / fractions
  } else if (free > 0 && shares) {
    // Empty tracks share the free space, so that a new grid shows its cells before it has any children
    const empty = types.flatMap((type, i) => (type === 'HUG' && !held.has(i) ? [i] : []))
    for (const i of empty) lengths[i] += free / empty.length
  }
  return lengths
}
