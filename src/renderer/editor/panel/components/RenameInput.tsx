import { type KeyboardEvent, useEffect, useRef } from 'react'
import { useT } from '../../../design/index.ts'

interface Props {
  value: string
  /** Called once when editing ends, with the new name. Null if the user cancelled or left the field empty. */
  onDone: (name: string | null) => void
  label?: string
}

/** Text field that replaces a property's name while the user renames the property. */
export function RenameInput({ value, onDone, label }: Props) {
  const t = useT()
  const input = useRef<HTMLInputElement>(null)
  const done = useRef(false)
  useEffect(() => {
    input.current?.focus({ preventScroll: true })
    input.current?.select()
  }, [])
  const finish = (text: string | null) => {
    if (done.current) return
    done.current = true
    onDone(text?.trim() || null)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') finish(event.currentTarget.value)
    else if (event.key === 'Escape') finish(null)
  }
  return (
    <span className="ds-field property-rename" data-variant="filled">
      <input
        ref={input}
        className="ds-field-input"
        aria-label={label ?? t('Property name')}
        spellCheck={false}
        defaultValue={value}
        data-typed=""
        onClick={(event) => event.stopPropagation()}
        onDoubleClick={(event) => event.stopPropagation()}
        onKeyDown={onKeyDown}
        onKeyUp={(event) => event.stopPropagation()}
        onBlur={(event) => finish(event.currentTarget.value)}
      />
    </span>
  )
}
