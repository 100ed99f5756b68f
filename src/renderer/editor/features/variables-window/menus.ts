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
import { includesEnds, insertionPointOf, type MoveDirection, variablesInSameGroup } from './move-variables.ts'
import { type MenuItem, type MenuItems, SHORTCUT_LABELS, type WindowModel } from './window-model.ts'

/** Entries of the context menus in the variables window. */

/**
 * Returns the menu for one or more variables. `ids` are the variables that it applies to. `mode` is the column of the
 * value that was clicked; null if the click was elsewhere or the value can't be changed.
 */
export function variableMenu(
  model: WindowModel,
  variable: EditorVariable,
  ids: readonly string[],
  anchor: DOMRect,
  mode: string | null,
): MenuItems {
  const { ed, collection, variables, readOnly, extended } = model
  const copy: MenuItem = { label: t('Copy'), shortcut: SHORTCUT_LABELS.copy, run: () => model.copy(ids) }
  if (!collection || readOnly) return [copy]
  const value = mode === null ? [] : [aliasMenuItem(model, variable, mode, anchor), '-' as const]
  const several = ids.length > 1
  if (extended)
    return [
      ...value,
      copy,
      '-',
      {
        label: several ? t('Reset changes') : t('Reset change'),
        disabled: !ids.some((id) => collection.overrides.has(id)),
        run: () =>
          resetOverride(
            ed,
            collection.id,
            ids.filter((id) => collection.overrides.has(id)),
          ),
      },
    ]
  const siblings = variablesInSameGroup(variables, variable)
  const { first, last } = includesEnds(siblings, ids)
  const move = (label: string, where: MoveDirection, disabled: boolean): MenuItem => ({
    label,
    disabled,
    run() {
      const before = insertionPointOf(variables, siblings, ids, where)
      if (before !== undefined) moveVariables(ed, ids, before)
    },
  })
  return [
    ...value,
    copy,
    { label: t('Paste'), shortcut: SHORTCUT_LABELS.paste, run: () => void model.paste() },
    {
      label: t('New group with selection'),
      run() {
        const path = groupVariables(ed, ids)
        if (path) model.set({ renaming: { kind: 'group', id: path } })
      },
    },
    {
      label: several ? t('Edit variables') : t('Edit variable'),
      run: () =>
        model.set({
          popover: several
            ? { kind: 'variables', ids, anchor }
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
      run: () => model.duplicate(ids),
    },
    '-',
    {
      label: several ? t('Delete {n} variables', { n: ids.length }) : t('Delete variable'),
      run: () => model.remove(ids),
    },
  ]
}

function aliasMenuItem(
  { ed, assets, collection, set }: WindowModel,
  variable: EditorVariable,
  mode: string,
  anchor: DOMRect,
): MenuItem {
  const value = valueInMode(variable, mode, collection ?? undefined)
  if (value.kind === 'literal')
    return {
      label: t('Create alias'),
      run: () => set({ popover: { kind: 'alias', variable: variable.id, mode, anchor } }),
    }
  return {
    label: t('Clear alias'),
    run: () => replaceAliasWithValue(ed, assets, variable.id, mode, value.id),
  }
}

/** Replaces an alias with the value that it currently stands for. */
export function replaceAliasWithValue(
  ed: WindowModel['ed'],
  { lookup }: WindowModel['assets'],
  variable: string,
  mode: string,
  target: string,
): void {
  const resolvedValue = resolveVariable(target, lookup)
  if (resolvedValue !== null) setVariableValue(ed, variable, mode, { kind: 'literal', value: resolvedValue })
}

export function modeMenu(model: WindowModel, collection: EditorCollection, mode: string): MenuItems {
  const { ed, readOnly, set } = model
  const { id, modes } = collection
  const exporting: MenuItem = { label: t('Export mode'), run: () => downloadTokenFiles(ed, id, [mode]) }
  if (readOnly) return [exporting]
  const i = modes.findIndex((each) => each.id === mode)
  const inherited = collection.parent !== null
  const beyond = i >= VARIABLE_LIMITS.modes
  const full = modes.length >= VARIABLE_LIMITS.modes
  const last = i === modes.length - 1 || i + 1 >= VARIABLE_LIMITS.modes
  return [
    {
      label: t('Rename mode'),
      disabled: inherited || beyond,
      run: () => set({ renaming: { kind: 'mode', id: mode } }),
    },
    { label: t('Duplicate mode'), disabled: inherited || full, run: () => addMode(ed, id, mode) },
    {
      label: t('Set as default'),
      disabled: inherited || beyond || i === 0 || modes.length > VARIABLE_LIMITS.modes,
      run: () => setDefaultMode(ed, id, mode),
    },
    '-',
    {
      label: t('Move column left'),
      disabled: inherited || beyond || i === 0,
      run: () => moveMode(ed, id, mode, -1),
    },
    {
      label: t('Move column right'),
      disabled: inherited || beyond || last,
      run: () => moveMode(ed, id, mode, 1),
    },
    '-',
    {
      label: t('Import mode'),
      disabled: beyond,
      async run() {
        const [file] = await pickJsonFiles(false)
        if (file && (await ed.whenFree())) importTokensIntoMode(ed, id, mode, file)
      },
    },
    exporting,
    '-',
    {
      label: t('Delete mode'),
      disabled: modes.length < 2 || (inherited && !isOrphanMode(collection, mode)),
      run: () => deleteMode(ed, id, mode),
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

export function groupMenu({ ed, collection, set, show }: WindowModel, group: string): MenuItems {
  if (!collection) return []
  const { id } = collection
  return [
    { label: t('Rename group'), run: () => set({ renaming: { kind: 'group', id: group } }) },
    {
      label: t('Ungroup'),
      run() {
        ungroupVariables(ed, id, group)
        show(id)
      },
    },
    { label: t('Duplicate group'), run: () => duplicateGroup(ed, id, group) },
    '-',
    {
      label: t('Delete group'),
      run() {
        deleteGroup(ed, id, group)
        show(id)
      },
    },
  ]
}
