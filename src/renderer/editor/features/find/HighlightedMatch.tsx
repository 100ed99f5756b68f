import type { ReactNode } from 'react'
import type { FindResult } from './search.ts'

/** If the first match starts after this many characters, the beginning of the text is left out. */
const MAX_MATCH_START = 24
/** Number of characters to show before the first match if the beginning is left out. */
const CONTEXT_LENGTH = 12
/** Maximum number of characters to show. No panel is wide enough for more. */
const MAX_LENGTH = 300

/** Shows the name or text of a result, with the matches highlighted. */
export function HighlightedMatch({ label, ranges, inText }: Pick<FindResult, 'label' | 'ranges' | 'inText'>) {
  const first = ranges[0]?.[0] ?? 0
  const start = inText && first > MAX_MATCH_START ? first - CONTEXT_LENGTH : 0
  const end = start + MAX_LENGTH
  const parts: ReactNode[] = []
  let at = start
  for (const [from, to] of ranges) {
    if (to <= at) continue
    if (from >= end) break
    parts.push(label.slice(at, from), <mark key={from}>{label.slice(Math.max(at, from), to)}</mark>)
    at = to
  }
  return (
    <>
      {start > 0 && '…'}
      {parts}
      {label.slice(at, end)}
    </>
  )
}
