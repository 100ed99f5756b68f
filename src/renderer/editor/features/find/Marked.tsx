import type { ReactNode } from 'react'
import type { FindResult } from './search.ts'

/** A match that comes later than this in a text is shown from so many characters before it. */
const LATE = 24
const BEFORE = 12
/** No panel is wide enough for more. */
const MOST = 300

/** A result's text or name with what was found in it. */
export function Marked({ label, ranges, inText }: Pick<FindResult, 'label' | 'ranges' | 'inText'>) {
  const first = ranges[0]?.[0] ?? 0
  const start = inText && first > LATE ? first - BEFORE : 0
  const end = start + MOST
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
