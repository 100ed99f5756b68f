import { type ComponentProps, type KeyboardEvent, useEffect, useRef } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { type ExitReason, isMixed, type Mixed } from '../../../shared/design/interaction.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { createFocusRestorer, SUBMIT_BUTTON } from '../overlay/focus.tsx'
import { FieldPrefix } from './FieldPrefix.tsx'
import './field.css'
import { selectAllOnClick } from './select-all.ts'
import { useTextDraft } from './use-text-draft.ts'

type RootProps = Omit<ComponentProps<'div'>, 'onChange' | 'prefix' | 'children'>

export interface TextInputProps extends RootProps {
  label: string
  value: string | Mixed
  /** Called once with the typed text when the field is left. */
  onCommit?: (text: string) => void
  onChange?: (text: string) => void
  placeholder?: string
  /** The name of an icon, or a short text, at the beginning of the field. */
  prefix?: string
  suffix?: string
  variant?: 'filled' | 'outlined' | 'ghost'
  size?: 'default' | 'large'
  autoFocus?: boolean
  selectAllOnFocus?: boolean
  maxLength?: number
  /** Whether the text is a password or key. It is hidden, and the browser doesn't suggest it later. */
  secret?: boolean
  disabled?: boolean
  invalid?: boolean
  onExit?: (reason: ExitReason) => void
}

export function TextInput({
  label,
  value,
  onCommit,
  onChange,
  placeholder,
  prefix,
  suffix,
  variant = 'filled',
  size = 'default',
  autoFocus = false,
  selectAllOnFocus = true,
  maxLength,
  secret = false,
  disabled,
  invalid,
  onExit,
  className,
  ...rest
}: TextInputProps) {
  const t = useT()
  const input = useRef<HTMLInputElement>(null)
  const mixed = isMixed(value)
  const draft = useTextDraft({ value: mixed ? '' : value, mixed, onCommit, onChange, onExit })

  useEffect(() => {
    if (autoFocus) input.current?.focus({ preventScroll: true })
  }, [autoFocus])

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const reason = draft.key(event)
    if (reason === 'enter' || reason === 'escape') {
      const submit = event.currentTarget.form?.querySelector<HTMLButtonElement>(SUBMIT_BUTTON)
      const back = createFocusRestorer(event.currentTarget)
      event.preventDefault()
      event.currentTarget.blur()
      // Enter usually submits the form: do this only after the form has received the field's text, then focus the field
      // again for the next entry
      if (reason === 'enter' && submit)
        setTimeout(() => {
          submit.click()
          back()
        })
    }
  }
  return (
    <div
      data-ds="TextInput"
      data-variant={variant}
      data-size={size}
      data-disabled={disabled ? '' : undefined}
      data-invalid={invalid ? '' : undefined}
      data-mixed={mixed && !draft.typing ? '' : undefined}
      className={cx('ds-field', className)}
      {...rest}
    >
      {prefix && <FieldPrefix prefix={prefix} />}
      <input
        ref={input}
        className="ds-field-input"
        aria-label={label}
        aria-invalid={invalid || undefined}
        type={secret ? 'password' : 'text'}
        autoComplete={secret ? 'off' : undefined}
        spellCheck={false}
        maxLength={maxLength}
        disabled={disabled}
        placeholder={mixed ? t(STRINGS.mixed) : placeholder}
        data-typed={draft.typing ? '' : undefined}
        value={draft.text}
        onChange={(event) => draft.edit(event.target.value)}
        onKeyDown={onKeyDown}
        onKeyUp={(event) => event.stopPropagation()}
        onBlur={(event) => draft.leave(event.currentTarget.value)}
        {...(selectAllOnFocus && selectAllOnClick)}
      />
      {suffix && <span className="ds-field-suffix">{suffix}</span>}
    </div>
  )
}
