import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import { intlLocale, t } from '../../../shared/i18n/index.ts'
import {
  cleanVariableName,
  joinGroupName,
  nameAfterGroupRename,
  nextFreeName,
  splitName,
} from '../../../shared/variables/names.ts'
import {
  VAR_TYPE_LABEL,
  VARIABLE_LIMITS,
  type VariableValue,
  type VarType,
  valueInMode,
} from '../../../shared/variables/values.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { createCollection } from './collections.ts'
import {
  type CommandResult,
  runEngineCommand,
  showErrorIfRefused,
  tryEngineCommand,
} from './engine-commands.ts'
import { type EditorVariable, reloadLocalAssets, variableIndexOf } from './variable-index.ts'

/** Converts a value to the form that the engine's commands take. */
export const toEngineValue = (value: VariableValue): unknown =>
  value.kind === 'alias' ? { alias: value.id } : value.value

const nameTakenText = (name: string) => () => t('A variable named “{name}” already exists', { name })

/** Returns the error message for a collection that can't have more variables. */
export const collectionFullText = () =>
  t('A collection can have up to {n} variables', {
    n: VARIABLE_LIMITS.variables.toLocaleString(intlLocale()),
  })

/** Returns the variables of a collection, including changes of an undo step that is still open. */
const variablesInCollection = (ed: EditorController, collection: string): EditorVariable[] => {
  const { variables, library } = reloadLocalAssets(ed)
  return [...variables, ...library.variables].filter((each) => each.collection === collection)
}

export function createVariable(
  ed: EditorController,
  collectionId: string,
  type: VarType,
  group = '',
  value?: VariableValue,
): string | null {
  const leaves = variablesInCollection(ed, collectionId)
    .map(({ name }) => splitName(name))
    .filter((each) => each.group === group)
    .map(({ leaf }) => leaf)
  const name = joinGroupName(group, nextFreeName(VAR_TYPE_LABEL[type], leaves))
  const ran = runEngineCommand(ed, 'CREATE_VARIABLE', {
    collection: collectionId,
    type,
    name,
    ...(value && { value: toEngineValue(value) }),
  })
  return showErrorIfRefused(ran, { limit: collectionFullText }).created[0] ?? null
}

/** Creates a variable in the file's first collection. If the file has no collection, one is created. */
export function createVariableInFirstCollection(
  ed: EditorController,
  type: VarType,
  value: VariableValue,
): string | null {
  const collection = reloadLocalAssets(ed).collections[0]?.id ?? createCollection(ed)
  const id = collection && createVariable(ed, collection, type, '', value)
  if (id) variableIndexOf(ed).invalidate()
  return id
}

/** Renames a variable. Returns whether it has the new name afterwards. */
export function renameVariable(ed: EditorController, variable: string, name: string): boolean {
  const ran = runEngineCommand(ed, 'RENAME_VARIABLE', { variable, name })
  return showErrorIfRefused(ran, { 'name-taken': nameTakenText(ran.refusal?.name ?? name) }).ok
}

/** Sets the value of a variable in a mode. The user isn't told if that is refused. */
export const writeVariableValue = (
  ed: EditorController,
  variableId: string,
  modeId: string,
  value: VariableValue,
) =>
  runEngineCommand(ed, 'SET_VARIABLE_VALUE', {
    variable: variableId,
    mode: modeId,
    value: toEngineValue(value),
  })

/**
 * Sets the value of a variable in a mode. If the engine refuses the value, shows the reason to the user. With `info`,
 * all values that the user passes during a drag become one undo step.
 */
export function setVariableValue(
  ed: EditorController,
  variableId: string,
  modeId: string,
  value: VariableValue,
  info?: Pick<ChangeInfo, 'final'>,
): boolean {
  let ran: CommandResult = { ok: false, created: [] }
  const write = () => {
    ran = writeVariableValue(ed, variableId, modeId, value)
  }
  if (info) ed.edit('Edit variable', info, write)
  else write()
  const circle = () => t('This would create a circular reference')
  const alias = value.kind === 'alias' && { 'wrong-type': circle, 'not-found': circle }
  return showErrorIfRefused(ran, { circular: circle, ...alias }).ok
}

export interface VariablePatch {
  description?: string
  scopes?: readonly string[]
  hidden?: boolean
  codeSyntax?: readonly { platform?: string; value?: string }[]
}

export function updateVariable(
  ed: EditorController,
  id: string,
  patch: VariablePatch,
  label = 'Edit variable',
): void {
  const known = reloadLocalAssets(ed).lookup.variable(id)
  if (!known) return
  ed.batch(label, () => {
    if (patch.description !== undefined)
      runEngineCommand(ed, 'SET_VARIABLE_DESCRIPTION', { variable: id, description: patch.description })
    if (patch.scopes) runEngineCommand(ed, 'SET_VARIABLE_SCOPES', { variables: [id], scopes: patch.scopes })
    if (patch.hidden !== undefined)
      runEngineCommand(ed, 'SET_VARIABLE_HIDDEN', { variables: [id], hidden: patch.hidden })
    if (!patch.codeSyntax) return
    for (const platform of ['WEB', 'ANDROID', 'iOS']) {
      const of = (list: VariablePatch['codeSyntax']) =>
        list?.find((entry) => entry.platform === platform)?.value ?? ''
      const value = of(patch.codeSyntax)
      if (value !== of(known.codeSyntax))
        runEngineCommand(ed, 'SET_VARIABLE_CODE_SYNTAX', { variable: id, platform, value })
    }
  })
}

/** Changes several variables, as one undo step. */
export function updateVariables(
  ed: EditorController,
  variableIds: readonly string[],
  { scopes, hidden }: Pick<VariablePatch, 'scopes' | 'hidden'>,
): void {
  ed.batch('Edit variables', () => {
    if (scopes) runEngineCommand(ed, 'SET_VARIABLE_SCOPES', { variables: variableIds, scopes })
    if (hidden !== undefined) runEngineCommand(ed, 'SET_VARIABLE_HIDDEN', { variables: variableIds, hidden })
  })
}

/**
 * Removes the values that an extended collection has for these variables, in all modes. Those of the original
 * collection apply again.
 */
export const resetOverride = (ed: EditorController, collection: string, variables: readonly string[]) =>
  tryEngineCommand(ed, 'RESET_VARIABLE_OVERRIDE', { collection, variables })

export const duplicateVariables = (ed: EditorController, variableIds: readonly string[]): string[] =>
  variableIds.length
    ? showErrorIfRefused(runEngineCommand(ed, 'DUPLICATE_VARIABLES', { variables: variableIds }), {
        limit: collectionFullText,
      }).created
    : []

/** Deletes variables. Variables that are still in use are only hidden, and keep their effect. */
export const deleteVariables = (ed: EditorController, variables: readonly string[]): boolean =>
  variables.length > 0 && tryEngineCommand(ed, 'DELETE_VARIABLES', { variables })

/**
 * Moves variables in front of another one (`beforeId`), or to the end if that is null. If `group` is set, they also
 * move to that group.
 */
export function moveVariables(
  ed: EditorController,
  variableIds: readonly string[],
  beforeId: string | null,
  group?: string,
): boolean {
  const first = reloadLocalAssets(ed).lookup.variable(variableIds[0] ?? '')
  if (!first) return false
  const others = variablesInCollection(ed, first.collection).filter(({ id }) => !variableIds.includes(id))
  const at = others.findIndex(({ id }) => id === beforeId)
  const ran = runEngineCommand(ed, 'MOVE_VARIABLES', {
    variables: variableIds,
    index: at < 0 ? others.length : at,
    ...(group !== undefined && { group }),
  })
  return showErrorIfRefused(ran, { 'name-taken': nameTakenText(ran.refusal?.name ?? '') }).ok
}

/** Moves variables into a new group, and returns the group's path. */
export function groupVariables(ed: EditorController, ids: readonly string[]): string | null {
  const first = reloadLocalAssets(ed).lookup.variable(ids[0] ?? '')
  if (!first) return null
  const parent = splitName(first.name).group
  const groups = variablesInCollection(ed, first.collection).map(({ name }) => splitName(name).group)
  const inside = groups.flatMap((path) =>
    !parent ? [path] : path.startsWith(`${parent}/`) ? [path.slice(parent.length + 1)] : [],
  )
  const name = nextFreeName('Group', inside)
  return tryEngineCommand(ed, 'GROUP_VARIABLES', { variables: ids, name })
    ? joinGroupName(parent, name)
    : null
}

/** Renames a group, or moves it to another one. `oldPath` and `newPath` are complete paths. */
export function renameGroup(
  ed: EditorController,
  collectionId: string,
  oldPath: string,
  newPath: string,
): boolean {
  const path = cleanVariableName(newPath)
  if (!path || path === oldPath) return false
  const all = variablesInCollection(ed, collectionId)
  if (showErrorIfPathTaken(all, path)) return false
  const { group, leaf } = splitName(path)
  if (group === splitName(oldPath).group)
    return tryEngineCommand(ed, 'RENAME_VARIABLE_GROUP', {
      collection: collectionId,
      group: oldPath,
      name: leaf,
    })
  ed.batch('Rename group', () => {
    for (const { id, name } of all) {
      const renamed = nameAfterGroupRename(name, oldPath, path)
      if (renamed) runEngineCommand(ed, 'RENAME_VARIABLE', { variable: id, name: renamed })
    }
  })
  return true
}

/** Removes a group. Its variables move to the parent group. */
export const ungroupVariables = (ed: EditorController, collection: string, group: string): boolean =>
  tryEngineCommand(ed, 'UNGROUP_VARIABLES', { collection, group })

export const duplicateGroup = (ed: EditorController, collection: string, group: string): string[] => {
  const ran = runEngineCommand(ed, 'DUPLICATE_VARIABLE_GROUP', { collection, group })
  return showErrorIfRefused(ran, { limit: collectionFullText }).created
}

export const deleteGroup = (ed: EditorController, collection: string, group: string): boolean =>
  tryEngineCommand(ed, 'DELETE_VARIABLE_GROUP', { collection, group })

const isInGroup = (name: string, path: string) => name.startsWith(`${path}/`)

/** Whether a variable or a group already has this path. If so, shows an error message. */
function showErrorIfPathTaken(variables: readonly EditorVariable[], path: string): boolean {
  if (!variables.some(({ name }) => name === path || isInGroup(name, path))) return false
  const message = t('A group named “{name}” already exists there', { name: splitName(path).leaf })
  showToast({ kind: 'error', message })
  return true
}

export function moveGroup(
  ed: EditorController,
  collectionId: string,
  groupPath: string,
  targetPath: string,
  position: 'before' | 'after' | 'into',
): boolean {
  const { group: home, leaf } = splitName(groupPath)
  const parent = position === 'into' ? targetPath : splitName(targetPath).group
  const to = joinGroupName(parent, leaf)
  if (
    targetPath === groupPath ||
    isInGroup(targetPath, groupPath) ||
    (position === 'into' && parent === home)
  )
    return false
  const all = variablesInCollection(ed, collectionId)
  if (to !== groupPath && showErrorIfPathTaken(all, to)) return false
  const moving = all.filter(({ name }) => isInGroup(name, groupPath))
  const others = all.filter((each) => !moving.includes(each))
  const own = (each: EditorVariable) => isInGroup(each.name, targetPath)
  ed.batch('Move group', () => {
    renameGroup(ed, collectionId, groupPath, to)
    if (position === 'into' || !moving.length || !others.some(own)) return
    const index = position === 'before' ? others.findIndex(own) : others.findLastIndex(own) + 1
    runEngineCommand(ed, 'MOVE_VARIABLES', { variables: moving.map(({ id }) => id), index })
  })
  return true
}

/** Copies variables into another collection. Values are copied between modes that have the same name. */
export function copyVariablesToCollection(
  ed: EditorController,
  ids: readonly string[],
  collectionId: string,
  group = '',
): string[] {
  const { lookup } = reloadLocalAssets(ed)
  const target = lookup.collection(collectionId)
  if (!target || target.parent) return []
  const names = new Set(variablesInCollection(ed, collectionId).map(({ name }) => name))
  return ed.batch('Paste variables', () =>
    ids.flatMap((id) => {
      const source = lookup.variable(id)
      const from = source && lookup.collection(source.collection)
      if (!source || !from) return []
      const name = nextFreeName(joinGroupName(group, splitName(source.name).leaf), names)
      const ran = runEngineCommand(ed, 'CREATE_VARIABLE', {
        collection: collectionId,
        type: source.type,
        name,
      })
      const [made] = showErrorIfRefused(ran, { limit: collectionFullText }).created
      if (!made) return []
      names.add(name)
      for (const mode of target.modes) {
        const same = from.modes.find((each) => each.name === mode.name)?.id ?? from.defaultMode
        const value = toEngineValue(valueInMode(source, same, from))
        runEngineCommand(ed, 'SET_VARIABLE_VALUE', { variable: made, mode: mode.id, value })
      }
      return [made]
    }),
  )
}
