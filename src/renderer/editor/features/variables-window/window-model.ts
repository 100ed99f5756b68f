import { createContext, type MouseEvent, type RefObject, useContext, useMemo, useRef, useState } from 'react'
import { formatShortcut, useListSelection } from '../../../design/index.ts'
import { protectSelectedLayers } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { warnUnlessExportAllowed } from '../../export/permission.ts'
import { useLocalAssets } from '../../panel/variables/pills.tsx'
import {
  copyVariablesToCollection,
  deleteVariables,
  duplicateVariables,
  type EditorCollection,
  type EditorVariable,
  type LocalAssets,
  parseCopiedVariables,
  pasteClipboardVariables,
  variablesOfCollection,
  variablesToClipboardText,
} from '../../variables/index.ts'
import { buildTableLines, sortedTableRows, type TableLines, type TableRow } from './table-lines.ts'
import { rememberedWindow } from './window-rect.ts'

/** State and actions of the variables window, which all its components share. */

export interface MenuItem {
  label: string
  run: () => void
  disabled?: boolean
  shortcut?: string
}
export type MenuItems = readonly (MenuItem | '-')[]

export interface RenameTarget {
  kind: 'collection' | 'mode' | 'group' | 'variable'
  /** The id of the collection, mode or variable, or the path of the group. */
  id: string
}

/** A value in the table, identified by its variable and mode. */
export interface CellPosition {
  variable: string
  mode: string
}

export type OpenPopover = { anchor: DOMRect } & (
  | { kind: 'variable'; id: string }
  | { kind: 'variables'; ids: readonly string[] }
  | ({ kind: 'alias' | 'color' | 'easing' } & CellPosition)
  | { kind: 'reorder' }
)

interface WindowState {
  collection: string | null
  group: string
  query: string
  menu: { x: number; y: number; choices: MenuItems } | null
  renaming: RenameTarget | null
  editing: CellPosition | null
  popover: OpenPopover | null
}

const INITIAL_STATE: WindowState = {
  collection: null,
  group: '',
  query: '',
  menu: null,
  renaming: null,
  editing: null,
  popover: null,
}

export interface WindowModel extends Omit<WindowState, 'collection'> {
  ed: EditorController
  assets: LocalAssets
  collection: EditorCollection | null
  /** The collection's variables in stored order. */
  variables: readonly EditorVariable[]
  rows: readonly TableRow[]
  table: TableLines
  selection: ReturnType<typeof useListSelection>
  /** The variable that was last clicked or reached with the keyboard. The arrow keys continue from its row. */
  focused: string | null
  /** A variable to scroll to as soon as the table contains its row. */
  reveal: { id: string } | null
  /** Whether nothing in the collection can be changed, for example because it comes from a library. */
  readOnly: boolean
  /** Whether the whole file is read-only, because Dev Mode is active or the user may only view the file. */
  viewing: boolean
  /**
   * Whether the collection is an extension: it has the same variables as another collection, and can override their
   * values.
   */
  extended: boolean
  /** Whether variables can't be added, deleted or moved. In an extension, only their values can be changed. */
  locked: boolean
  set: (patch: Partial<WindowState>) => void
  show: (collection: string | null, group?: string) => void
  /** Moves the keyboard focus back to the window. */
  focus: () => void
  /** Handles a click on a row. Shift, Ctrl and Cmd select several rows. */
  onRowClick: (id: string, event: MouseEvent) => void
  /** Selects the row that the user reached with an arrow key. With `extend`, all rows up to it are selected. */
  step: (id: string, extend: boolean) => void
  /** Selects variables that were just created, and scrolls to them. */
  selectCreated: (ids: readonly string[]) => void
  scrollTo: (id: string) => void
  copy: (ids: readonly string[]) => void
  paste: () => Promise<void>
  remove: (ids: readonly string[]) => void
  duplicate: (ids: readonly string[]) => void
}

export const SHORTCUT_LABELS = {
  copy: formatShortcut(['mod', 'c']),
  paste: formatShortcut(['mod', 'v']),
  duplicate: formatShortcut(['shift', 'enter']),
}

const WindowContext = createContext<WindowModel | null>(null)
export const WindowProvider = WindowContext

export function useVariablesWindow(): WindowModel {
  const model = useContext(WindowContext)
  if (!model) throw new Error('The variables window is closed')
  return model
}

export function useWindowModel(windowRef: RefObject<HTMLElement | null>): WindowModel {
  const ed = useEditor()
  const assets = useLocalAssets()
  const isDev = useUi((ui) => ui.mode === 'dev')
  const [state, setState] = useState(() => ({ ...INITIAL_STATE, collection: rememberedWindow.collection }))
  const set = (patch: Partial<WindowState>) => setState((now) => ({ ...now, ...patch }))

  const listed = [...assets.collections, ...assets.library.collections]
  const collection = listed.find(({ id }) => id === state.collection) ?? listed[0] ?? null
  const variables = useMemo(
    () => (collection ? variablesOfCollection(assets, collection) : []),
    [assets, collection],
  )
  // If the shown group no longer exists, show all variables.
  const group = variables.some(({ name }) => name.startsWith(`${state.group}/`)) ? state.group : ''
  const rows = useMemo(() => sortedTableRows(variables), [variables])
  const table = useMemo(() => buildTableLines(rows, group, state.query), [rows, group, state.query])
  const selection = useListSelection(table.order)
  const [focused, setFocused] = useState<string | null>(null)
  const [reveal, setReveal] = useState<WindowModel['reveal']>(null)
  const choose = (ids: readonly string[]) => {
    const last = ids.at(-1)
    if (last === undefined) return
    selection.set(ids, last)
    setFocused(last)
    setReveal({ id: last })
  }
  const lastCopy = useRef<{ ids: readonly string[]; text: string } | null>(null)

  const viewing = isDev || isViewOnly(ed)
  const readOnly = viewing || !!collection?.node.sourceLibraryKey
  const extended = !!collection?.parent
  const locked = readOnly || extended
  return {
    ...state,
    ed,
    assets,
    collection,
    variables,
    group,
    rows,
    table,
    selection,
    focused,
    reveal,
    readOnly,
    viewing,
    extended,
    locked,
    set,
    show(id, path = '') {
      rememberedWindow.collection = id
      set({ collection: id, group: path, editing: null })
      // Clear the selection when another collection is shown. An extension has the same variables as its parent
      // collection, so they would otherwise stay selected.
      if (id !== collection?.id) selection.clear()
    },
    focus: () => windowRef.current?.focus({ preventScroll: true }),
    onRowClick(id, event) {
      const { shiftKey, ctrlKey, metaKey } = event
      selection.select(
        id,
        shiftKey ? { shiftKey, ctrlKey: false, metaKey: false } : { shiftKey, ctrlKey, metaKey },
      )
      setFocused(id)
    },
    step(id, extend) {
      selection.extendTo(id, extend)
      setFocused(id)
      setReveal({ id })
    },
    selectCreated: choose,
    scrollTo: (id) => setReveal({ id }),
    copy(ids) {
      if (!warnUnlessExportAllowed(ed)) return
      const text = variablesToClipboardText(ed, ids)
      lastCopy.current = { ids, text }
      // If the browser refuses access to the clipboard, ignore the error: the user can still paste within this window.
      navigator.clipboard.writeText(text).catch(() => {})
    },
    async paste() {
      if (!collection || locked) return
      const text = await navigator.clipboard.readText().catch(() => '')
      if (!(await ed.whenFree())) return
      const last = lastCopy.current
      const other = text && text !== last?.text ? parseCopiedVariables(text) : null
      // If copied variables have been deleted since, they can only be restored from the copied text.
      const isGone = last?.ids.some((id) => !assets.lookup.variable(id))
      const copied = other ?? (isGone ? parseCopiedVariables(last!.text) : null)
      const made = copied
        ? pasteClipboardVariables(ed, copied, collection.id, group)
        : last
          ? copyVariablesToCollection(ed, last.ids, collection.id, group)
          : []
      choose(made)
    },
    remove(ids) {
      deleteVariables(ed, ids)
      selection.clear()
      protectSelectedLayers(ed)
    },
    duplicate(ids) {
      choose(duplicateVariables(ed, ids))
    },
  }
}
