/*
 * Shows and edits one cell of the variables table. A cell holds either an alias, drawn as a button
 * with the other variable's name, or a literal, drawn as a switch, text or field depending on the
 * type. Which cell is being edited and which popover is open is stored in the window model, so a
 * click only changes the model, and the cell then renders with `editing` set. Values are written
 * with `setVariableValue`, and on Tab the field passes the editing on to the neighbouring mode.
 */
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { rgbToHex } from '../../../../shared/design/color.ts'
import { parseColorInput } from '../../../../shared/tokens/index.ts'
import {
  type ChangeInfo,
  type ExitReason,
  IconButton,
  NumericInput,
  Swatch,
  Switch,
  TextInput,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { isColor, VariableIcon } from '../../panel/variables/asset-icons.tsx'
import {
  type EditorCollection,
  type EditorVariable,
  formatVariableValue,
  type Literal,
  resolveVariable,
  setVariableValue,
  splitName,
  valueInMode,
} from '../../variables/index.ts'
import { replaceAliasWithValue } from './menus.ts'
import type { WindowModel } from './window-model.ts'

interface ValueCellProps {
  variable: EditorVariable
  mode: string
  /**
   * The collection that the table shows. This may be an extension that overrides values of the variable's own
   * collection.
   */
  collection: EditorCollection
  disabled: boolean
  editing: boolean
  latest: RefObject<WindowModel>
}

/** Shows a variable's value in one mode. A click opens a field or a picker to change it. */
export function ValueCell(props: ValueCellProps) {
  const { variable, mode, collection, disabled } = props
  const value = valueInMode(variable, mode, collection)
  // True only if the shown collection overrides this variable in this very mode. Without an entry
  // for the variable, the result is undefined and the cell isn't marked.
  const changed = collection.overrides.get(variable.id)?.has(mode)
  return (
    <span
      role="gridcell"
      className="variables-value"
      data-value-mode={mode}
      data-disabled={disabled ? '' : undefined}
      data-changed={changed ? '' : undefined}
    >
      {value.kind === 'alias' ? (
        <AliasValue {...props} target={value.id} />
      ) : (
        <LiteralValue {...props} value={value.value} />
      )}
    </span>
  )
}

function AliasValue({
  variable,
  mode,
  disabled,
  latest: modelRef,
  target: aliasedVariableId,
}: ValueCellProps & { target: string }) {
  const t = useT()
  const { lookup } = modelRef.current.assets
  // The variable that an alias points to may not exist. The cell then shows "Missing variable" and
  // has no button to clear the alias, as there is no value to put in its place. It can still be
  // clicked to choose another variable.
  const found = lookup.variable(aliasedVariableId)
  const name = found?.name ?? t('Missing variable')
  return (
    <span className="variables-alias" data-missing={found ? undefined : ''}>
      <button
        type="button"
        disabled={disabled}
        data-alias={found?.name ?? ''}
        onClick={({ currentTarget }) => {
          const anchor = currentTarget.getBoundingClientRect()
          modelRef.current.set({ popover: { kind: 'alias', variable: variable.id, mode, anchor } })
        }}
        {...tooltipProps(found?.name)}
      >
        <VariableIcon type={variable.type} value={resolveVariable(aliasedVariableId, lookup)} />
        <span>{name}</span>
      </button>
      {!disabled && found && (
        <IconButton
          icon="24.detach.small"
          tone="secondary"
          label={t('Clear alias')}
          onClick={() => {
            // Reads the model at the time of the click, so the replacement is based on the current
            // assets and not on those of the last render.
            const { ed, assets } = modelRef.current
            replaceAliasWithValue(ed, assets, variable.id, mode, aliasedVariableId)
          }}
        />
      )}
    </span>
  )
}

function LiteralValue({ value, ...props }: ValueCellProps & { value: Literal }) {
  const t = useT()
  const { variable, mode, disabled, editing, latest } = props
  const { id, type } = variable
  // Colours and easings are picked in a popover, which is anchored to the element that was
  // clicked: the swatch or the text.
  const open = (kind: 'color' | 'easing', element: Element) =>
    latest.current.set({
      popover: { kind, variable: id, mode, anchor: element.getBoundingClientRect() },
    })
  const text = formatVariableValue(type, value)
  // Booleans have no text field: the switch writes its new value directly, and `editing` plays no
  // part.
  if (type === 'BOOLEAN')
    return (
      <span className="variables-boolean">
        <Switch
          label={`${splitName(variable.name).leaf}: ${t(text)}`}
          checked={value === true}
          disabled={disabled}
          onChange={(next) => setVariableValue(latest.current.ed, id, mode, { kind: 'literal', value: next })}
        />
        <span>{t(text)}</span>
      </span>
    )
  // A colour has two controls: the swatch opens the picker, and the text opens the field. Colours
  // without alpha count as opaque: a missing `a` gives an opacity of 100, and 0.5 gives 50. A
  // disabled cell shows its text even if the model says that it's being edited.
  return (
    <>
      {type === 'COLOR' && isColor(value) && (
        <button
          type="button"
          className="variables-swatch"
          aria-label={t('{label}: pick colour', { label: variable.name })}
          disabled={disabled}
          onClick={({ currentTarget }) => open('color', currentTarget)}
        >
          <Swatch size={16} color={rgbToHex(value)} opacity={(value.a ?? 1) * 100} />
        </button>
      )}
      {editing && !disabled ? (
        <ValueField {...props} value={value} text={text} />
      ) : (
        <button
          type="button"
          className="variables-text"
          disabled={disabled}
          aria-label={`${variable.name}: ${text}`}
          onClick={({ currentTarget }) =>
            type === 'EASING'
              ? open('easing', currentTarget)
              : latest.current.set({ editing: { variable: id, mode } })
          }
        >
          {text}
        </button>
      )}
    </>
  )
}

/**
 * Lets the user edit a variable's value with the keyboard: opens its text field or, for booleans and easings, focuses
 * its control.
 */
export function editOrFocusValue({ id, type }: EditorVariable, modeId: string, { set }: WindowModel) {
  // These types open a field through the model. Booleans and easings have none, so their control
  // in the page gets the focus instead.
  if (type !== 'BOOLEAN' && type !== 'EASING') return set({ editing: { variable: id, mode: modeId } })
  const cell = `[data-variable-row="${id}"] [data-value-mode="${modeId}"]`
  // Focuses the first matching control in the cell. If the row isn't in the page at the moment,
  // nothing happens.
  document.querySelector<HTMLElement>(`${cell} :is(button, [role=switch], input)`)?.focus()
}

function ValueField({
  variable,
  mode,
  collection,
  latest,
  value,
  text,
}: ValueCellProps & { value: Literal; text: string }) {
  const box = useRef<HTMLSpanElement>(null)
  // Runs once on mount and before the browser paints, so the field appears with its text already
  // selected and typing replaces the old value. `preventScroll` keeps the table from jumping.
  useLayoutEffect(() => {
    const input = box.current?.querySelector('input')
    input?.focus({ preventScroll: true })
    input?.select()
  }, [])
  const { id, name, type } = variable
  // The number field calls this with details about the change, which are passed on. The text field
  // calls it once per commit, without them.
  const write = (next: Literal, info?: ChangeInfo) =>
    setVariableValue(latest.current.ed, id, mode, { kind: 'literal', value: next }, info)
  const leave = (reason: ExitReason) => {
    const { set, focus } = latest.current
    // Must come before the step to the next cell, which sets `editing` again. In the other order,
    // the new field would be closed at once.
    set({ editing: null })
    if (reason === 'enter' || reason === 'escape') focus()
    // Gives 1 or -1 for the two Tab reasons and undefined for the rest, so a blur moves nowhere.
    // With three modes and the second one edited, Tab goes to index 2 and Shift+Tab to index 0.
    // Past either end there is no mode, and editing just stops.
    const by = { tab: 1, 'shift-tab': -1 }[reason as string]
    const { modes } = collection
    const next = by && modes[modes.findIndex(({ id }) => id === mode) + by]
    if (next) editOrFocusValue(variable, next.id, latest.current)
  }
  // Both types hold numbers. Timings are additionally limited to whole milliseconds from 0 up.
  const isNumber = type === 'FLOAT' || type === 'TIMING'
  return (
    <span ref={box} className="variables-field">
      {isNumber ? (
        <NumericInput
          label={name}
          value={value as number}
          {...(type === 'TIMING' && { unit: 'ms', min: 0, precision: 0, step: 10, bigStep: 100 })}
          onChange={write}
          onCancel={() => latest.current.ed.cancelEdit()}
          onExit={leave}
        />
      ) : (
        <TextInput
          label={name}
          value={type === 'STRING' ? String(value) : text}
          onCommit={(typed) => {
            // A typed colour is parsed together with the current alpha. If the parser returns
            // null, nothing is written and the old colour stays. Other types take the typed text
            // as it is, and an empty text is written too, since only null is held back.
            const next = type === 'COLOR' && isColor(value) ? parseColorInput(typed, value.a) : typed
            if (next !== null) write(next)
          }}
          onExit={leave}
        />
      )}
    </span>
  )
}
