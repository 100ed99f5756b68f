import { mapOldToNewEntryIndices } from '../../../../../shared/document/index.ts'
import {
  type ActionKind,
  actionKind,
  createActionOfKind,
  isElseBranch,
} from '../../../../../shared/prototype/actions.ts'
import type { EnginePrototypeAction } from '../../../../../shared/schema/index.ts'

type Action = EnginePrototypeAction
type Actions = readonly Action[]

/**
 * Identifies an action of an interaction. `top` is an index in the interaction's list of actions. If that action is a
 * conditional, `branch` and `index` can identify an action inside it: `branch` is the index of the branch, and `index`
 * the index of the action in this branch.
 */
export interface ActionPath {
  top: number
  branch?: number
  index?: number
}

export const samePath = (a: ActionPath, b: ActionPath): boolean =>
  a.top === b.top && a.branch === b.branch && a.index === b.index

/** Returns the action at a path. Null if there is none, for example because another user has removed it. */
export function actionAt(actions: Actions, { top, branch, index = 0 }: ActionPath): Action | null {
  const action = actions[top]
  if (branch === undefined) return action ?? null
  return action?.conditionalActions?.[branch]?.actions?.[index] ?? null
}

/** Returns the path of an action after the list has changed, or null if the action was removed. */
export function remapActionPath(
  { top, branch, index }: ActionPath,
  oldActions: Actions,
  newActions: Actions,
): ActionPath | null {
  const at = mapOldToNewEntryIndices(oldActions, newActions)[top] ?? null
  if (at === null || branch === undefined) return at === null ? null : { top: at }
  const [old, now] = [oldActions[top]?.conditionalActions ?? [], newActions[at]?.conditionalActions ?? []]
  const inside = mapOldToNewEntryIndices(old, now)[branch] ?? null
  if (inside === null || index === undefined) return inside === null ? null : { top: at, branch: inside }
  const place = mapOldToNewEntryIndices(old[branch]?.actions ?? [], now[inside]?.actions ?? [])[index] ?? null
  return place === null ? null : { top: at, branch: inside, index: place }
}

function updateBranchActions(
  actions: Actions,
  actionIndex: number,
  branchIndex: number,
  updateList: (list: Actions) => Action[],
) {
  const conditional = actions[actionIndex]
  const branches = conditional?.conditionalActions ?? []
  const next = branches.map((each, i) =>
    i === branchIndex ? { ...each, actions: updateList(each.actions ?? []) } : each,
  )
  return actions.with(actionIndex, { ...conditional, conditionalActions: next })
}

export function replaceAction(actions: Actions, path: ActionPath, action: Action): Action[] {
  const { top, branch, index = 0 } = path
  if (!actionAt(actions, path)) return [...actions]
  if (branch === undefined) return actions.with(top, action)
  return updateBranchActions(actions, top, branch, (list) => list.with(index, action))
}

interface ActionsChange {
  actions: Action[]
  /** Path of the action to select after the change. */
  path: ActionPath
}

/** Adds an action after the one at `path`, in the same branch. */
export function insertActionAfter(actions: Actions, path: ActionPath, kind: ActionKind): ActionsChange {
  const { top, branch, index } = path
  const added = createActionOfKind(kind)
  if (branch === undefined || !actions[top]) {
    const at = Math.min(top + 1, actions.length)
    return { actions: actions.toSpliced(at, 0, added), path: { top: at } }
  }
  const at = index === undefined ? 0 : index + 1
  return {
    actions: updateBranchActions(actions, top, branch, (list) => list.toSpliced(at, 0, added)),
    path: { top, branch, index: at },
  }
}

export function removeAction(actions: Actions, { top, branch, index = 0 }: ActionPath): ActionsChange {
  if (branch === undefined) return { actions: actions.toSpliced(top, 1), path: { top: Math.max(0, top - 1) } }
  const next = updateBranchActions(actions, top, branch, (list) => list.toSpliced(index, 1))
  const left = next[top]?.conditionalActions?.[branch]?.actions?.length ?? 0
  return { actions: next, path: left > 0 ? { top, branch, index: Math.max(0, index - 1) } : { top } }
}

/**
 * Adds an `else` branch to each conditional without one. The panel always shows this branch, but plugins and agents may
 * leave it out.
 */
export const addMissingElseBranches = (actions: Actions = []): Action[] =>
  actions.map((action) => {
    if (actionKind(action) !== 'CONDITIONAL') return action
    const branches = (action.conditionalActions ?? []).map((branch) => ({
      ...branch,
      actions: addMissingElseBranches(branch.actions),
    }))
    if (branches.length === 0) branches.push({ actions: [] })
    if (!isElseBranch(branches, branches.length - 1)) branches.push({ actions: [] })
    return { ...action, conditionalActions: branches }
  })

/**
 * Whether the panel must list the actions, so that the user can select one. This isn't necessary for a single action,
 * unless it's a conditional.
 */
export const needsActionList = (actions: Actions): boolean =>
  actions.length > 1 || actions.some((action) => actionKind(action) === 'CONDITIONAL')
