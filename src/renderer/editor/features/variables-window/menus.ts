import { t } from '../../../../shared/i18n/index.ts'
import { resolveVariable, VARIABLE_LIMITS } from '../../../../shared/variables/values.ts'
import {
  addMode,
  canExtend,
  deleteCollection,
  deleteGroup,
  deleteMode,
  downloadTokenFiles,
  duplicateCollection,
  duplicateGroup,
  type EditorCollection,
  type EditorVariable,
  extendCollection,
  groupVariables,
  importTokensIntoMode,
  isOrphanMode,
  moveMode,
  moveVariables,
  pickJsonFiles,
  resetOverride,
  setDefaultMode,
  setVariableValue,
  ungroupVariables,
  valueInMode,
} from '../../variables/index.ts'
import {
  findIncludedEnds,
  findInsertBeforeId,
  type MoveDirection,
  variablesInSameGroup,
} from './move-variables.ts'
import { type MenuItem, type MenuItems, SHORTCUT_LABELS, type WindowModel } from './window-model.ts'

/** Entries of the context menus in the variables window. */

/**
 * Returns the context menu of a clicked variable. Its commands apply to all `selectedIds`. `modeId` is the column of
 * the clicked value, or null if the click wasn't on a value that can be changed.
 */
export function variableMenu(
  model: WindowModel,
  variable: EditorVariable,
  selectedIds: readonly string[],
  anchor: DOMRect,
  modeId: string | null,
): MenuItems {
  const { ed, collection, variables, readOnly, extended } = model
  const copy: MenuItem = {
    label: t('Copy'),
    shortcut: SHORTCUT_LABELS.copy,
    run: () => model.copy(selectedIds),
  }
  if (!collection || readOnly) return [copy]
  const value = modeId === null ? [] : [aliasMenuItem(model, variable, modeId, anchor), '-' as const]
  const several = selectedIds.length > 1
  if (extended)
    return [
      ...value,
      copy,
      '-',
      {
        label: several ? t('Reset changes') : t('Reset change'),
        disabled: !selectedIds.some((id) => collection.overrides.has(id)),
        run: () =>
          resetOverride(
            ed,
            collection.id,
            selectedIds.filter((id) => collection.overrides.has(id)),
          ),
      },
    ]
  const siblings = variablesInSameGroup(variables, variable)
  const { first, last } = findIncludedEnds(siblings, selectedIds)
  const move = (label: string, where: MoveDirection, disabled: boolean): MenuItem => ({
    label,
    disabled,
    run() {
      const before = findInsertBeforeId(variables, siblings, selectedIds, where)
      if (before !== undefined) moveVariables(ed, selectedIds, before)
    },
  })
  return [
    ...value,
    copy,
    { label: t('Paste'), shortcut: SHORTCUT_LABELS.paste, run: () => void model.paste() },
    {
      label: t('New group with selection'),
      run() {
        const path = groupVariables(ed, selectedIds)
        if (path) model.set({ renaming: { kind: 'group', id: path } })
      },
    },
    {
      label: several ? t('Edit variables') : t('Edit variable'),
      run: () =>
        model.set({
          popover: several
            ? { kind: 'variables', ids: selectedIds, anchor }
            : { kind: 'variable', id: variable.id, anchor },
        }),
    },
    '-',
    move(t('Move to top'), 'top', first),
    move(t('Move up'), 'up', first),
    move(t('Move down'), 'down', last),
    move(t('Move to bottom'), 'bottom', last),
    {
      label: several ? t('Duplicate variables') : t('Duplicate'),
      shortcut: SHORTCUT_LABELS.duplicate,
      run: () => model.duplicate(selectedIds),
    },
    '-',
    {
      label: several ? t('Delete {n} variables', { n: selectedIds.length }) : t('Delete variable'),
      run: () => model.remove(selectedIds),
    },
  ]
}

function aliasMenuItem(
  { ed, assets, collection, set }: WindowModel,
  variable: EditorVariable,
  modeId: string,
  anchor: DOMRect,
): MenuItem {
  const value = valueInMode(variable, modeId, collection ?? undefined)
  if (value.kind === 'literal')
    return {
      label: t('Create alias'),
      run: () => set({ popover: { kind: 'alias', variable: variable.id, mode: modeId, anchor } }),
    }
  return {
    label: t('Clear alias'),
    run: () => replaceAliasWithValue(ed, assets, variable.id, modeId, value.id),
  }
}

/** Replaces an alias with the current value of the variable that it refers to. */
export function replaceAliasWithValue(
  ed: WindowModel['ed'],
  { lookup }: WindowModel['assets'],
  variableId: string,
  modeId: string,
  aliasedVariableId: string,
): void {
  const resolvedValue = resolveVariable(aliasedVariableId, lookup)
  if (resolvedValue !== null)
    setVariableValue(ed, variableId, modeId, { kind: 'literal', value: resolvedValue })
}

export function modeMenu(model: WindowModel, collection: EditorCollection, modeId: string): MenuItems {
  const { ed, readOnly, set } = model
  const { id, modes } = collection
  const exporting: MenuItem = { label: t('Export mode'), run: () => downloadTokenFiles(ed, id, [modeId]) }
  if (readOnly) return [exporting]
  const i = modes.findIndex((each) => each.id === modeId)
  const inherited = collection.parent !== null
  const beyond = i >= VARIABLE_LIMITS.modes
  const full = modes.length >= VARIABLE_LIMITS.modes
  const last = i === modes.length - 1 || i + 1 >= VARIABLE_LIMITS.modes
  return [
    {
      label: t('Rename mode'),
      disabled: inherited || beyond,
      run: () => set({ renaming: { kind: 'mode', id: modeId } }),
    },
    { label: t('Duplicate mode'), disabled: inherited || full, run: () => addMode(ed, id, modeId) },
    {
      label: t('Set as default'),
      disabled: inherited || beyond || i === 0 || modes.length > VARIABLE_LIMITS.modes,
      run: () => setDefaultMode(ed, id, modeId),
    },
    '-',
    {
      label: t('Move column left'),
      disabled: inherited || beyond || i === 0,
      run: () => moveMode(ed, id, modeId, -1),
    },
    {
      label: t('Move column right'),
      disabled: inherited || beyond || last,
      run: () => moveMode(ed, id, modeId, 1),
    },
    '-',
    {
      label: t('Import mode'),
      disabled: beyond,
      async run() {
        const [file] = await pickJsonFiles(false)
        if (file && (await ed.whenFree())) importTokensIntoMode(ed, id, modeId, file)
      },
    },
    exporting,
    '-',
    {
      label: t('Delete mode'),
      disabled: modes.length < 2 || (inherited && !isOrphanMode(collection, modeId)),
      run: () => deleteMode(ed, id, modeId),
    },
  ]
}

export function collectionMenu(model: WindowModel, collection: EditorCollection, anchor: DOMRect): MenuItems {
  const { ed, assets, viewing, set, show } = model
  const { id } = collection
  const library = !!collection.node.sourceLibraryKey
  const exporting = { label: t('Export modes'), run: () => downloadTokenFiles(ed, id) }
  if (viewing) return [exporting]
  return [
    {
      label: t('Rename collection'),
      disabled: library,
      run: () => set({ renaming: { kind: 'collection', id } }),
    },
    {
      label: t('Duplicate collection'),
      disabled: library || collection.parent !== null,
      run() {
        const copy = duplicateCollection(ed, id)
        if (copy) show(copy)
      },
    },
    {
      label: t('Extend collection'),
      disabled: !canExtend(collection),
      run() {
        const extension = extendCollection(ed, id)
        if (!extension) return
        show(extension)
        set({ renaming: { kind: 'collection', id: extension } })
      },
    },
    {
      label: t('Reorder collections'),
      disabled: library || assets.collections.length < 2,
      run: () => set({ popover: { kind: 'reorder', anchor } }),
    },
    '-',
    exporting,
    '-',
    {
      label: t('Delete collection'),
      disabled: library,
      run() {
        deleteCollection(ed, id)
        show(null)
      },
    },
  ]
}

export function groupMenu({ ed, collection, set, show }: WindowModel, groupPath: string): MenuItems {
  if (!collection) return []
  const { id } = collection
  return [
    { label: t('Rename group'), run: () => set({ renaming: { kind: 'group', id: groupPath } }) },
    {
      label: t('Ungroup'),
      run() {
        ungroupVariables(ed, id, groupPath)
        show(id)
      },
    },
    { label: t('Duplicate group'), run: () => duplicateGroup(ed, id, groupPath) },
    '-',
    {
      label: t('Delete group'),
      run() {
        deleteGroup(ed, id, groupPath)
        show(id)
      },
    },
  ]
}
