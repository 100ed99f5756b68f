// Updates the caret and selection when other users edit the same text, so that what each of them types stays together.
import { alignTexts, createPositionMapper } from '../../../src/shared/text/alignment.ts'
import { findDifference } from '../../../src/shared/text/edit-text.ts'

/** The characters that a user typed without interruption, ending at the caret. */
export interface TypedRun {
  from: number
  to: number
}

/**
 * Returns the new caret position after another user's change:
 * - directly behind the characters that this user has just typed (`ownRun`)
 * - in front of text that others insert at the caret
 * - behind such text if the caret was placed at the end of their last insertion (`remoteEnd`), where they continue
 *   typing
 */
export function caretAfterRemoteEdit(
  oldText: string,
  newText: string,
  caretIndex: number,
  ownRun: TypedRun | null,
  remoteEnd: number,
): number {
  const place = createPositionMapper(oldText, newText)(caretIndex)
  const { from, to, end } = findDifference(oldText, newText)
  const added = end - from
  // If others replaced a selection by a single character, the caret stays in front of it, because they will continue
  // typing there
  const left = caretIndex === to && from < to && added === 1 ? from : place
  if (!ownRun) return from === to && from === caretIndex && caretIndex === remoteEnd ? end : left
  if (from < to) return nearestOccurrenceEnd(newText, oldText.slice(ownRun.from, caretIndex), place) ?? left
  // With repeated characters such as "SS", the difference doesn't show which one is new
  let first = from
  while (first > ownRun.from && newText[first - 1] === newText[first - 1 + added]) first--
  return from >= ownRun.from && first <= ownRun.from ? caretIndex + added : place
}

/** Returns the end of the occurrence of `searchText` that is nearest to a position, or null if there is none. */
function nearestOccurrenceEnd(text: string, searchText: string, index: number): number | null {
  let best: number | null = null
  for (let at = text.indexOf(searchText); at >= 0; at = text.indexOf(searchText, at + 1)) {
    const end = at + searchText.length
    if (best === null || Math.abs(end - index) < Math.abs(best - index)) best = end
  }
  return best
}

/**
 * Returns the selection after other users' changes, without text that they inserted at its ends. If they removed more
 * than half of the selected text, returns a caret at its start.
 */
export function selectionAfterRemoteEdit(
  oldText: string,
  newText: string,
  [anchor, focus]: [number, number],
): [number, number] {
  const [from, to] = [Math.min(anchor, focus), Math.max(anchor, focus)]
  const stayed = alignTexts(oldText, newText)
    .slice(from, to)
    .filter((place) => place >= 0)
  const isLeft = stayed.length * 2 >= to - from
  const start = isLeft ? stayed[0]! : createPositionMapper(oldText, newText)(from)
  const end = isLeft ? stayed.at(-1)! + 1 : start
  return anchor < focus ? [start, end] : [end, start]
}
