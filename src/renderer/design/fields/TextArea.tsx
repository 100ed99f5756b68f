/*
 * Renders a text area whose draft is kept by useTextDraft while the user types. Changes, keys and
 * the loss of focus are passed to that draft, which is also given the parent's callbacks. Ending
 * the edit with a key works by removing the focus, so the text reaches the draft through the same
 * blur handler as a click elsewhere.
 */
import type { ComponentProps, KeyboardEvent } from 'react'
import type { ExitReason } from '../../../shared/design/interaction.ts'
import { cx } from '../cx.ts'
import './field.css'
import { useTextDraft } from './use-text-draft.ts'

export interface TextAreaProps extends Omit<ComponentProps<'textarea'>, 'onChange' | 'value'> {
  label: string
  value: string
  onCommit?: (text: string) => void
  onChange?: (text: string) => void
  minRows?: number
  maxRows?: number
  onExit?: (reason: ExitReason) => void
}

/**
 * A text field with several lines, which grows with its text. Enter adds a line; together with Command or Control it
 * commits the text.
 */
export function TextArea({
  label,
  value,
  onCommit,
  onChange,
  minRows = 3,
  maxRows = 8,
  onExit,
  className,
  style,
  ...rest
}: TextAreaProps) {
  const draft = useTextDraft({ value, onCommit, onChange, onExit })
  // Counts line breaks only, not wrapped lines. With the defaults, two lines still give 3 rows and
  // a height of 3 * 16 + 10 = 58 pixels.
  const rows = Math.min(maxRows, Math.max(minRows, draft.text.split('\n').length))
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // A plain Enter must not reach the draft, which could take it as the end of the edit. The
    // browser then inserts the line break.
    if (event.key === 'Enter' && !event.metaKey && !event.ctrlKey) return event.stopPropagation()
    const reason = draft.key(event)
    // For other reasons, the key keeps its normal effect in the browser.
    if (reason !== 'enter' && reason !== 'escape') return
    event.preventDefault()
    event.currentTarget.blur()
  }
  return (
    <textarea
      data-ds="TextArea"
      aria-label={label}
      className={cx('ds-text-area', className)}
      spellCheck={false}
      data-typed={draft.typing ? '' : undefined}
      value={draft.text}
      style={{ height: rows * 16 + 10, ...style }}
      onChange={(event) => draft.edit(event.target.value)}
      onKeyDown={onKeyDown}
      onKeyUp={(event) => event.stopPropagation()}
      onBlur={(event) => draft.leave(event.currentTarget.value)}
      {...rest}
    />
  )
}
