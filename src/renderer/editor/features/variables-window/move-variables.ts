import { splitName } from '../../../../shared/variables/names.ts'
import type { EditorVariable } from '../../variables/index.ts'

/** Moving variables up and down within their group. */

export type MoveDirection = 'top' | 'up' | 'down' | 'bottom'

const idOf = ({ id }: { id: string }) => id

/**
 * Returns the ids of all variables in the same group as the clicked one. `all` contains the collection's variables in
 * stored order.
 */
export function variablesInSameGroup(all: readonly EditorVariable[], clicked: EditorVariable): string[] {
  const { group } = splitName(clicked.name)
  return all.filter(({ name }) => splitName(name).group === group).map(idOf)
}

/**
 * Returns whether the moving variables include the first and the last one of their group. The menu then disables moving
 * them further up or down.
 */
export function findIncludedEnds(siblingIds: readonly string[], movingIds: readonly string[]) {
  const isMoving = (id: string) => movingIds.includes(id)
  return {
    first: siblingIds.findIndex(isMoving) === 0,
    last: siblingIds.findLastIndex(isMoving) === siblingIds.length - 1,
  }
}

/** Returns the id of the first variable after `id` that isn't being moved itself. Null if there is none. */
export function nextUnmovedIdAfter(
  variables: readonly EditorVariable[],
  movingIds: readonly string[],
  id: string,
): string | null {
  const others = variables.map(idOf).filter((each) => !movingIds.includes(each))
  return others[others.indexOf(id) + 1] ?? null
}

/**
 * Returns the id of the variable before which the moved variables must be inserted. Null means the end of the
 * collection; undefined means that they can't move in this direction.
 */
export function findInsertBeforeId(
  variables: readonly EditorVariable[],
  siblingIds: readonly string[],
  movingIds: readonly string[],
  direction: MoveDirection,
): string | null | undefined {
  const isOther = (id: string | undefined) => id !== undefined && !movingIds.includes(id)
  const first = siblingIds.findIndex((id) => movingIds.includes(id))
  const last = siblingIds.findLastIndex((id) => movingIds.includes(id))
  if (direction === 'top') return siblingIds.find(isOther)
  if (direction === 'up') return siblingIds.slice(0, first).findLast(isOther)
  const after = direction === 'down' ? siblingIds[last + 1] : siblingIds.findLast(isOther)
  return after === undefined ? undefined : nextUnmovedIdAfter(variables, movingIds, after)
}
