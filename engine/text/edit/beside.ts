// Where caret and selection go when others write in the same text: what each of them types stays in one piece.
import { matches, placesIn } from '../../../src/shared/text/letters-stayed.ts'
import { difference } from '../../../src/shared/text/text-data.ts'

/** Letters that somebody typed in one go, up to the caret. */
export interface Run {
  from: number
  to: number
}

/**
 * Who begins where another writes stands in front of them. So a caret stays behind its own `run`, and in front of theirs; one
 * that was put behind `theirs`, which end there, goes along with them.
 */
export function caretBeside(old: string, now: string, at: number, run: Run | null, theirs: number): number {
  const place = placesIn(old, now)(at)
  const { from, to, end } = difference(old, now)
  const added = end - from
  // a letter that was typed over others is where its writer goes on
  const left = at === to && from < to && added === 1 ? from : place
  if (!run) return from === to && from === at && at === theirs ? end : left
  if (from < to) return nearest(now, old.slice(run.from, at), place) ?? left
  // of "SS" nobody can tell which is new
  let first = from
  while (first > run.from && now[first - 1] === now[first - 1 + added]) first--
  return from >= run.from && first <= run.from ? at + added : place
}

/** The end of the words nearest to a place; null where they are no more. */
function nearest(text: string, words: string, place: number): number | null {
  let best: number | null = null
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) {
    const end = at + words.length
    if (best === null || Math.abs(end - place) < Math.abs(best - place)) best = end
  }
  return best
}

/** A selection without what others wrote around it; where they took most of it away, the place in front of their words. */
export function leftOf(old: string, now: string, [anchor, focus]: [number, number]): [number, number] {
  const [from, to] = [Math.min(anchor, focus), Math.max(anchor, focus)]
  const stayed = matches(old, now)
    .slice(from, to)
    .filter((place) => place >= 0)
  const isLeft = stayed.length * 2 >= to - from
  const start = isLeft ? stayed[0]! : placesIn(old, now)(from)
  const end = isLeft ? stayed.at(-1)! + 1 : start
  return anchor < focus ? [start, end] : [end, start]
}
