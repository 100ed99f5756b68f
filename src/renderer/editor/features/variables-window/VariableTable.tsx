/*
 * Draws the variables of the current collection as a grid, with a fixed header above a virtual
 * list of rows. `VariableTable` turns each line of the model's table into a group heading or a
 * `VariableRow` with one `ValueCell` per mode. Renaming, menus and popovers are states of the
 * shared window model, so a handler here sets a state and the matching component reacts to it.
 * Only the drop marker is local: a drag started on one row sets it, and the row under the pointer
 * shows it.
 */
import { type CSSProperties, type PointerEvent, useCallback, useMemo, useRef, useState } from 'react'
import { splitName } from '../../../../shared/variables/names.ts'
import { IconButton, InlineEdit, useT, VirtualList } from '../../../design/index.ts'
import { VariableIcon } from '../../panel/variables/asset-icons.tsx'
import {
  addMode,
  type EditorVariable,
  joinGroupName,
  moveVariables,
  renameMode,
  renameVariable,
} from '../../variables/index.ts'
import { trackDrag } from './drag.ts'
import { modeMenu, variableMenu } from './menus.ts'
import { nextUnmovedIdAfter } from './move-variables.ts'
import { lineIndexOf } from './table-lines.ts'
import { editOrFocusValue, ValueCell } from './ValueCell.tsx'
import { useVariablesWindow, type WindowModel } from './window-model.ts'

/**
 * The virtual list takes this fixed height for every line, so headings and variable rows have to
 * be equally tall.
 */
const ROW_HEIGHT = 32
const NAME_WIDTH = 200
const MODE_WIDTH = 180
const ADD_MODE_WIDTH = 40

/**
 * The row that a drag points at, and the edge of it where the moved variables would land.
 */
interface VariableDrop {
  id: string
  side: 'before' | 'after'
}

/** The table of a collection's variables, with a row for each variable and a column for each mode. */
export function VariableTable() {
  const t = useT()
  const model = useVariablesWindow()
  const { collection, table, selection, renaming, editing, readOnly } = model
  const [drop, setDrop] = useState<VariableDrop | null>(null)
  const head = useRef<HTMLDivElement>(null)
  // Rows read the current model from this ref instead of a property, so they don't render each time the model changes.
  const latest = useRef(model)
  latest.current = model
  const modes = collection?.modes ?? []
  // The least width at which all columns fit, used for both header and rows so that they stay
  // aligned. Two modes give 200 + 2 × 180 + 40 = 600 pixels.
  const width = NAME_WIDTH + modes.length * MODE_WIDTH + ADD_MODE_WIDTH
  const columns = {
    '--columns': `minmax(${NAME_WIDTH}px, 1fr) repeat(${modes.length}, minmax(${MODE_WIDTH}px, 1fr)) ${ADD_MODE_WIDTH}px`,
  } as CSSProperties

  const { lines } = table
  const { isSelected } = selection
  const renamed = renaming?.kind === 'variable' ? renaming.id : null
  // Each value that changes how a row looks must be in the dependency list, because the callback
  // keeps its identity otherwise. Values that only handlers need go through `latest` instead.
  const renderRow = useCallback(
    (at: number) => {
      // The index may point past the end of the lines, in which case nothing is drawn.
      const line = lines[at]
      if (!line || !collection) return null
      if ('heading' in line)
        return (
          <div role="row" className="variables-heading">
            <span role="gridcell">{line.heading.replaceAll('/', ' / ')}</span>
          </div>
        )
      const { variable } = line
      return (
        <VariableRow
          variable={variable}
          latest={latest}
          selected={isSelected(variable.id)}
          renaming={renamed === variable.id}
          drop={drop?.id === variable.id ? drop.side : null}
          onDrop={setDrop}
          values={collection.modes.map(({ id }) => (
            <ValueCell
              key={id}
              variable={variable}
              mode={id}
              collection={collection}
              disabled={readOnly}
              editing={editing?.variable === variable.id && editing.mode === id}
              latest={latest}
            />
          ))}
        />
      )
    },
    [lines, collection, isSelected, renamed, editing, readOnly, drop],
  )
  const { reveal } = model
  // The line to reveal may not be in the table yet. When it appears, this turns true and the memo
  // below produces a target.
  const isThere = lineIndexOf(table, reveal) >= 0
  // The object is rebuilt only when `reveal` or `isThere` changes, and the index is looked up at
  // that moment. Adding the table to the dependencies would make a new target on each edit, and
  // could pull the list back after the user has scrolled away.
  const scrollTo = useMemo(
    () => (isThere ? { index: lineIndexOf(latest.current.table, reveal) } : undefined),
    [reveal, isThere],
  )
  // Gives each line an identity that survives reordering. The slash sets a heading apart from a
  // variable: the heading "colors" becomes "/colors".
  const rowId = useCallback(
    (at: number) => {
      const line = lines[at]
      return !line ? at : 'heading' in line ? `/${line.heading}` : line.variable.id
    },
    [lines],
  )
  return (
    <div
      className="variables-table"
      role="grid"
      aria-label={collection?.name}
      aria-multiselectable
      aria-rowcount={lines.length + 1}
      style={columns}
    >
      <div className="variables-head">
        <div ref={head} role="row" className="variables-columns" style={{ width }}>
          <span role="columnheader" className="variables-name">
            {t('Name')}
          </span>
          {modes.map((mode) => (
            <ModeHeader key={mode.id} id={mode.id} name={mode.name} />
          ))}
          <span role="columnheader" aria-label={t('New mode')}>
            {!model.locked && collection && (
              <IconButton
                icon="24.plus.small"
                label={t('New mode')}
                onClick={() => {
                  // If a mode was made, its id goes into `renaming`, and the `ModeHeader` with
                  // that id opens its name for editing.
                  const made = addMode(model.ed, collection.id)
                  if (made) model.set({ renaming: { kind: 'mode', id: made } })
                }}
              />
            )}
          </span>
        </div>
      </div>
      <div className="variables-rows">
        <VirtualList
          count={lines.length}
          rowHeight={ROW_HEIGHT}
          renderRow={renderRow}
          rowId={rowId}
          axis="both"
          contentWidth={width}
          scrollToIndex={scrollTo}
          role="rowgroup"
          onScroll={({ currentTarget }) => {
            // Scroll the header along with the rows. Set the CSS variable only on the header, because the browser would
            // otherwise recalculate the styles of all rows.
            head.current?.style.setProperty('--scrolled', `${currentTarget.scrollLeft}px`)
          }}
        />
      </div>
    </div>
  )
}

/**
 * The header cell of one mode, with its name and its menu. The menu opens from a right click at
 * the pointer or from the button, and a double click starts renaming unless the model is locked.
 */
function ModeHeader({ id, name }: { id: string; name: string }) {
  const t = useT()
  const model = useVariablesWindow()
  const { ed, collection, renaming, locked, set } = model
  // The kind is compared as well as the id, because `renaming` is shared with variables and
  // collections.
  const own = renaming?.kind === 'mode' && renaming.id === id
  if (!collection) return null
  const openMenu = (x: number, y: number) => set({ menu: { x, y, choices: modeMenu(model, collection, id) } })
  return (
    <span
      role="columnheader"
      className="variables-mode"
      data-mode={name}
      onContextMenu={(event) => {
        event.preventDefault()
        openMenu(event.clientX, event.clientY)
      }}
      onDoubleClick={() => !locked && set({ renaming: { kind: 'mode', id } })}
    >
      <InlineEdit
        label={t('Rename mode')}
        value={name}
        editing={own}
        onCommit={(text) => renameMode(ed, collection.id, id, text)}
        onEditingChange={(editing) => !editing && set({ renaming: null })}
        onExit={(reason) => reason !== 'blur' && model.focus()}
      />
      {!own && (
        <IconButton
          icon="24.more"
          tone="secondary"
          label={t('Options for {name}', { name })}
          tooltip={false}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect()
            // The button's menu opens 4 pixels below its lower left corner.
            openMenu(left, bottom + 4)
          }}
        />
      )}
    </span>
  )
}

interface RowProps {
  variable: EditorVariable
  selected: boolean
  renaming: boolean
  drop: VariableDrop['side'] | null
  onDrop: (drop: VariableDrop | null) => void
  values: React.ReactNode
  latest: React.RefObject<WindowModel>
}

/**
 * One variable's row. Its handlers read `modelRef.current` when an event happens, so they see the
 * current selection even if the row hasn't rendered since it changed.
 */
function VariableRow({ variable, selected, renaming, drop, onDrop, values, latest: modelRef }: RowProps) {
  const t = useT()
  const { id, name, type } = variable
  // The field shows only the leaf, and the group is joined to it again on commit. A plain new name
  // therefore leaves the variable in its group.
  const { group, leaf } = splitName(name)
  return (
    <div
      role="row"
      aria-selected={selected}
      className="variables-columns variables-row"
      data-variable-row={id}
      data-drop={drop ?? undefined}
      onClick={(event) => modelRef.current.onRowClick(id, event)}
      onPointerDown={(event) => startVariableDrag(event, variable, modelRef.current, onDrop)}
      onContextMenu={(event) => {
        event.preventDefault()
        openRowMenu(event, variable, modelRef.current)
      }}
    >
      <span
        role="gridcell"
        className="variables-name"
        data-variable-name={name}
        onKeyDownCapture={(event) => {
          // `onExit` below moves the focus from the name to the first value, so keep the browser from moving it
          // elsewhere.
          if (renaming && event.key === 'Tab' && !event.shiftKey) event.preventDefault()
        }}
      >
        <VariableIcon type={type} value={null} />
        <InlineEdit
          className="variables-entry-name"
          label={t('Rename variable')}
          value={leaf}
          editing={renaming}
          onCommit={(text) => renameVariable(modelRef.current.ed, id, joinGroupName(group, text))}
          onEditingChange={(editing) =>
            modelRef.current.set({ renaming: editing ? { kind: 'variable', id } : null })
          }
          editOnDoubleClick={!modelRef.current.locked}
          onExit={(reason) => {
            // The new name may have moved the variable to another group, so scroll to its new position.
            if (reason !== 'blur') modelRef.current.scrollTo(id)
            // Tab goes on to the value in the first mode. Other ways of leaving the field return
            // the focus to the window, except a blur, where the focus has already gone elsewhere
            // and must not be taken back.
            const first = modelRef.current.collection?.modes[0]
            if (reason === 'tab' && first) editOrFocusValue(variable, first.id, modelRef.current)
            else if (reason !== 'blur') modelRef.current.focus()
          }}
        />
        {!renaming && !modelRef.current.locked && (
          <IconButton
            icon="24.adjust.small"
            tone="secondary"
            label={t('Edit variable')}
            onClick={({ currentTarget }) => {
              const anchor = currentTarget.getBoundingClientRect()
              modelRef.current.set({ popover: { kind: 'variable', id, anchor } })
            }}
          />
        )}
      </span>
      {values}
    </div>
  )
}

/**
 * Opens the menu for a right click on a row. Inside the selection the menu covers all selected
 * variables. On another row it covers that row alone, which becomes the selection first, so that
 * the highlight matches what the menu acts on.
 */
function openRowMenu(event: React.MouseEvent, variable: EditorVariable, model: WindowModel) {
  const { selection, set } = model
  const ids = selection.isSelected(variable.id) ? selection.selected : [variable.id]
  if (ids.length === 1 && !selection.isSelected(variable.id)) selection.set(ids, variable.id)
  const cell = (event.target as Element).closest('[data-value-mode]')
  // The mode is `null` for a click outside the value cells or on a disabled one, so the menu gets
  // a mode only for an enabled cell.
  const mode = cell?.hasAttribute('data-disabled') ? null : (cell?.getAttribute('data-value-mode') ?? null)
  // Popovers opened from the menu get the clicked cell as their anchor, or the whole row if the
  // click was on no cell.
  const anchor = (cell ?? event.currentTarget).getBoundingClientRect()
  const choices = variableMenu(model, variable, ids, anchor, mode)
  set({ menu: { x: event.clientX, y: event.clientY, choices } })
}

/** Elements in a row that react to presses themselves. Pressing them doesn't start a drag of the row. */
const NOT_DRAGGABLE = 'input, textarea, button, [role=switch], [contenteditable]'

/**
 * Starts dragging the pressed row, or the whole selection if the row belongs to it. The drag works
 * with the model as it was at the press. Only the primary button drags, and a locked model doesn't
 * allow it.
 */
function startVariableDrag(
  event: PointerEvent<HTMLElement>,
  variable: EditorVariable,
  { ed, selection, locked, variables }: WindowModel,
  showDrop: (drop: VariableDrop | null) => void,
) {
  if (event.button !== 0 || locked || (event.target as Element).closest(NOT_DRAGGABLE)) return
  const moving = selection.isSelected(variable.id) ? selection.selected : [variable.id]
  // The handlers below keep their own copy of the drop, because `showDrop` only updates the
  // table's state for display and gives nothing back to read.
  let drop: VariableDrop | null = null
  trackDrag(event, {
    move(_x, y, under) {
      const row = under?.closest('[data-variable-row]')
      const id = row?.getAttribute('data-variable-row')
      // The middle of the name cell divides "before" from "after". With its top at 100 and its
      // bottom at 132, a pointer at 110 means before and one at 120 means after.
      const name = row?.querySelector('.variables-name')?.getBoundingClientRect()
      const next: VariableDrop | null =
        id && name && !moving.includes(id)
          ? { id, side: y < (name.top + name.bottom) / 2 ? 'before' : 'after' }
          : null
      // Pointer moves are frequent, so the table is told only when the row or the side changes. A
      // row that is being moved is no target, which clears the marker.
      if (next?.id !== drop?.id || next?.side !== drop?.side) showDrop(next)
      drop = next
    },
    end(dropped) {
      showDrop(null)
      // A drag that ends without a drop, or over no valid row, moves nothing.
      const target = dropped && drop && variables.find(({ id }) => id === drop?.id)
      if (!target || !drop) return
      // A position is given as the variable that follows it. A drop after the target therefore
      // needs the next variable that isn't moving itself, since a moving one can't mark the place.
      const before = drop.side === 'before' ? target.id : nextUnmovedIdAfter(variables, moving, target.id)
      // The moved variables also take the group of the target, so dropping a row under another
      // heading changes its group.
      moveVariables(ed, moving, before, splitName(target.name).group)
    },
  })
}
