import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useT } from '../../../design/index.ts'

interface Props {
  value: string
  onCommit: (name: string) => void
  /** Called with each change while the user types. */
  onChange?: (name: string) => void
  /** Called when the user presses Enter. Without it, Enter leaves the field. */
  onEnter?: () => void
}

/** Name field of a popover that has just opened. Its text is selected, so typing replaces it. */
export function NameField({ value, onCommit, onChange, onEnter }: Props) {
  const t = useT()
  const input = useRef<HTMLInputElement>(null)
  const [draft, setDraft] = useState(value)
  useEffect(() => setDraft(value), [value])
  useEffect(() => input.current?.select(), [])
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // without typed changes to revert, Escape closes the popover
    if (event.key === 'Escape' && draft === value) return
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') setDraft(value)
    else if (event.key === 'Enter') {
      if (onEnter) onEnter()
      else event.currentTarget.blur()
    }
  }
  return (
    <span className="ds-field" data-ds="TextInput" data-variant="filled">
      <input
        ref={input}
        data-autofocus=""
        className="ds-field-input"
        aria-label={t('Name')}
        spellCheck={false}
        data-typed={draft === value || onChange ? undefined : ''}
        value={draft}
        onChange={(event) => {
          setDraft(event.target.value)
          onChange?.(event.target.value)
        }}
        onKeyDown={onKeyDown}
        onKeyUp={(event) => event.stopPropagation()}
        onBlur={() => draft !== value && onCommit(draft)}
      />
    </span>
  )
}
