import { splitName } from '../../../../shared/variables/names.ts'
import type { EditorVariable } from '../../variables/index.ts'

/** Steps of variables among those of the same group. */

export type Move = 'top' | 'up' | 'down' | 'bottom'

const idOf = ({ id }: { id: string }) => id

/** `all`: the collection's variables as they are stored. */
export function siblingsOf(all: readonly EditorVariable[], clicked: EditorVariable): string[] {
  const { group } = splitName(clicked.name)
  return all.filter(({ name }) => splitName(name).group === group).map(idOf)
}

/** Whether the variables stand at the first or the last place among their siblings already. */
export function atEnds(siblings: readonly string[], moving: readonly string[]) {
  const isMoving = (id: string) => moving.includes(id)
  return {
    first: siblings.findIndex(isMoving) === 0,
    last: siblings.findLastIndex(isMoving) === siblings.length - 1,
  }
}

/** The variable that will follow another one once those that move are gone; null at the end. */
export function follower(
  all: readonly EditorVariable[],
  moving: readonly string[],
  id: string,
): string | null {
  const others = all.map(idOf).filter((each) => !moving.includes(each))
  return others[others.indexOf(id) + 1] ?? null
}

/** In front of which variable a move puts them: null is the collection's end, undefined moves nothing. */
export function moveBefore(
  all: readonly EditorVariable[],
  siblings: readonly string[],
  moving: readonly string[],
  move: Move,
): string | null | undefined {
  const isOther = (id: string | undefined) => id !== undefined && !moving.includes(id)
  const first = siblings.findIndex((id) => moving.includes(id))
  const last = siblings.findLastIndex((id) => moving.includes(id))
  if (move === 'top') return siblings.find(isOther)
  if (move === 'up') return siblings.slice(0, first).findLast(isOther)
  const after = move === 'down' ? siblings[last + 1] : siblings.findLast(isOther)
  return after === undefined ? undefined : follower(all, moving, after)
}
