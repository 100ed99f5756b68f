/*
 * Shows a text that can be edited in place. While `editing` is true, InlineEdit renders
 * InlineEditInput, which holds the draft and calls onDone once with the new text, or with null if
 * nothing should change. InlineEdit passes this result to the parent's callbacks, and the parent
 * must then set `editing` to false to remove the field.
 */
import {
  type ComponentProps,
  type KeyboardEvent,
  type SyntheticEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { type ExitReason, exitReasonForKey } from '../../../shared/design/interaction.ts'
import { cx } from '../cx.ts'
import './InlineEdit.css'

/**
 * Returns the part of a name that is selected when the user starts to rename it. If `select` is 'name', the file
 * extension isn't selected.
 */
export function renameSelection(text: string, select: 'all' | 'name'): { start: number; end: number } {
  // "photo.jpg" selects 0 to 5, and "a.tar.gz" selects "a.tar". A dot at index 0, as in ".env",
  // doesn't start an extension, so the whole name is selected, as it is without a dot.
  const dot = select === 'name' ? text.lastIndexOf('.') : -1
  return { start: 0, end: dot > 0 ? dot : text.length }
}

interface FieldProps {
  label: string
  value: string
  select?: 'all' | 'name'
  placeholder?: string
  maxLength?: number
  allowEmpty?: boolean
}

export interface InlineEditProps extends FieldProps, Omit<ComponentProps<'span'>, 'onSelect' | 'children'> {
  editing: boolean
  onEditingChange?: (editing: boolean) => void
  onCommit?: (text: string) => void
  onExit?: (reason: ExitReason) => void
  onCancel?: () => void
  editOnDoubleClick?: boolean
}

/** A text that becomes a text field while the user edits it. The parent component controls this with `editing`. */
export function InlineEdit({
  label,
  value,
  select,
  placeholder,
  maxLength,
  allowEmpty,
  editing,
  onEditingChange,
  onCommit,
  onExit,
  onCancel,
  editOnDoubleClick = false,
  className,
  ...rest
}: InlineEditProps) {
  // Null stands for Escape, but also for an unchanged or rejected empty text, so onCancel runs in
  // these cases too. The order is fixed: first the result, then the end of editing, then the
  // reason.
  const done = (text: string | null, reason: ExitReason) => {
    if (text === null) onCancel?.()
    else onCommit?.(text)
    onEditingChange?.(false)
    onExit?.(reason)
  }
  return (
    <span
      data-ds="InlineEdit"
      data-editing={editing ? '' : undefined}
      className={cx('ds-inline', className)}
      onDoubleClick={
        editOnDoubleClick && !editing
          ? (event) => {
              event.stopPropagation()
              onEditingChange?.(true)
            }
          : undefined
      }
      {...rest}
    >
      {editing ? (
        <InlineEditInput
          label={label}
          value={value}
          select={select}
          placeholder={placeholder}
          maxLength={maxLength}
          allowEmpty={allowEmpty}
          onDone={done}
        />
      ) : (
        value || placeholder
      )}
    </span>
  )
}

const keepEventInField = (event: SyntheticEvent) => event.stopPropagation()

function InlineEditInput({
  label,
  value,
  select = 'all',
  placeholder,
  maxLength,
  allowEmpty = false,
  onDone,
}: FieldProps & { onDone: (text: string | null, reason: ExitReason) => void }) {
  const [text, setText] = useState(value)
  // Stays the value from the start of the edit, even if `value` changes meanwhile. The draft isn't
  // replaced either.
  const [initial] = useState(value)
  const input = useRef<HTMLInputElement>(null)
  // Stays 'blur' unless a key ends the edit; the key handler must set it before it calls finish.
  const exit = useRef<ExitReason>('blur')
  const finished = useRef(false)

  // Computed from the first value and applied once, before the browser paints, so that typing
  // doesn't select the text again.
  const range = useRef(renameSelection(value, select))
  useLayoutEffect(() => {
    input.current?.focus({ preventScroll: true })
    input.current?.setSelectionRange(range.current.start, range.current.end)
  }, [])

  const finish = (keep: boolean) => {
    // run only once: Enter removes the field, which then also loses the focus and would finish the edit again
    if (finished.current) return
    finished.current = true
    const trimmed = text.trim()
    // Spaces at the ends don't count: typing " a " over "a" reports null. An empty text is only
    // accepted with allowEmpty.
    const changed = keep && (trimmed !== '' || allowEmpty) && trimmed !== initial
    onDone(changed ? trimmed : null, exit.current)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    // During the input of composed characters, Enter or Escape belongs to the input method and
    // must not end the edit.
    const reason = event.nativeEvent.isComposing ? null : exitReasonForKey(event)
    if (!reason) return
    exit.current = reason
    if (reason === 'enter' || reason === 'escape') event.preventDefault()
    finish(reason !== 'escape')
  }
  // Deleting characters never makes the hidden text shorter than the original one. The placeholder
  // is used only if both are empty.
  const longest = text.length > initial.length ? text : initial
  return (
    <span className="ds-inline-field">
      <span aria-hidden>{longest || placeholder || ' '}</span>
      <input
        ref={input}
        size={1}
        aria-label={label}
        spellCheck={false}
        maxLength={maxLength}
        placeholder={placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => finish(true)}
        onPointerDown={keepEventInField}
        onClick={keepEventInField}
        onDoubleClick={keepEventInField}
      />
    </span>
  )
}
