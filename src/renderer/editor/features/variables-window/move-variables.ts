import { splitName } from '../../../../shared/variables/names.ts'
import type { EditorVariable } from '../../variables/index.ts'

/** Moving variables up and down within their group. */

export type MoveDirection = 'top' | 'up' | 'down' | 'bottom'

const idOf = ({ id }: { id: string }) => id

/**
 * Returns the ids of all variables in the same group as the clicked one. `all` are the collection's variables in stored
 * order.
 */
export function variablesInSameGroup(all: readonly EditorVariable[], clicked: EditorVariable): string[] {
  const { group } = splitName(clicked.name)
  return all.filter(({ name }) => splitName(name).group === group).map(idOf)
}

/** Whether the moving variables include the first and the last variable of their group. */
export function includesEnds(siblings: readonly string[], moving: readonly string[]) {
  const isMoving = (id: string) => moving.includes(id)
  return {
    first: siblings.findIndex(isMoving) === 0,
    last: siblings.findLastIndex(isMoving) === siblings.length - 1,
  }
}

/** Returns the variable that comes after `id` once the moving variables are taken out. Null if there is none. */
export function nextVariableAfter(
  all: readonly EditorVariable[],
  moving: readonly string[],
  id: string,
): string | null {
  const others = all.map(idOf).filter((each) => !moving.includes(each))
  return others[others.indexOf(id) + 1] ?? null
}

/**
 * Returns the variable before which the moving variables must be inserted. Null stands for the end of the collection.
 * Undefined means that nothing can move.
 */
export function insertionPointOf(
  all: readonly EditorVariable[],
  siblings: readonly string[],
  moving: readonly string[],
  move: MoveDirection,
): string | null | undefined {
  const isOther = (id: string | undefined) => id !== undefined && !moving.includes(id)
  const first = siblings.findIndex((id) => moving.includes(id))
  const last = siblings.findLastIndex((id) => moving.includes(id))
  if (move === 'top') return siblings.find(isOther)
  if (move === 'up') return siblings.slice(0, first).findLast(isOther)
  const after = move === 'down' ? siblings[last + 1] : siblings.findLast(isOther)
  return after === undefined ? undefined : nextVariableAfter(all, moving, after)
}
