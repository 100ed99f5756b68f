/*
 * A bare text input that leaves the draft text to useTextDraft and turns Enter and Escape into a
 * loss of focus.
 */
import type { KeyboardEvent } from 'react'
import { selectAllOnClick } from '../fields/select-all.ts'
import { useTextDraft } from '../fields/use-text-draft.ts'

interface CommitTextProps {
  label: string
  value: string
  onCommit: (text: string) => void
  /**
   * Shows the value in capitals. Typed text is passed on as it is.
   */
  upper?: boolean
}

/** A text field without a frame, for use inside other controls. It commits the text when it loses the focus. */
export function CommitOnBlurInput({ label, value, onCommit, upper = false }: CommitTextProps) {
  const shown = upper ? value.toUpperCase() : value
  const draft = useTextDraft({ value: shown, onCommit })
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const reason = draft.key(event)
    // Both keys end in a blur, so draft.leave is the one place where editing finishes. All other
    // keys keep their normal effect in the input.
    if (reason !== 'enter' && reason !== 'escape') return
    event.preventDefault()
    event.currentTarget.blur()
  }
  return (
    <input
      className="ds-field-input"
      aria-label={label}
      spellCheck={false}
      autoComplete="off"
      data-typed={draft.typing ? '' : undefined}
      value={draft.text}
      onChange={(event) => draft.edit(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={(event) => draft.leave(event.currentTarget.value)}
      {...selectAllOnClick}
    />
  )
}
