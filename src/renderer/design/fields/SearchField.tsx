import { type ComponentProps, type KeyboardEvent, useEffect, useRef } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { IconButton } from '../basic/Button.tsx'
import { cx } from '../cx.ts'
import { isInModalDialog } from '../overlay/focus.tsx'
import { moveFocusOutOfField } from '../overlay/keep-focus.ts'
import { FieldPrefix } from './FieldPrefix.tsx'
import './field.css'

export interface SearchFieldProps
  extends Omit<ComponentProps<'div'>, 'onChange' | 'onSubmit' | 'children' | 'prefix'> {
  value: string
  onChange: (text: string) => void
  placeholder?: string
  label?: string
  size?: 'default' | 'large'
  autoFocus?: boolean
  onSubmit?: () => void
  /**
   * Called when the user leaves the field with a key. With the reason `tab`, the search results should get the focus.
   */
  onExit?: (reason: 'escape' | 'tab') => void
  selectOnFocus?: boolean
  /** Whether a list of search results is open. */
  expanded?: boolean
  /** For screen readers: the id of the list of search results, and the id of the result that Enter would choose. */
  list?: { id: string; active?: string }
}

export function SearchField({
  value,
  onChange,
  placeholder,
  label,
  size = 'default',
  autoFocus = false,
  onSubmit,
  onExit,
  selectOnFocus = false,
  list,
  expanded = list && true,
  className,
  ...rest
}: SearchFieldProps) {
  const t = useT()
  const input = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (autoFocus) input.current?.focus({ preventScroll: true })
  }, [autoFocus])

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const { isComposing } = event.nativeEvent
    // if there is nothing to clear, Escape closes the dialog that contains the field
    const isFree = event.key === 'Escape' && !isComposing && !value && !onExit
    if (isFree && isInModalDialog(event.currentTarget)) return
    event.stopPropagation()
    if (isComposing) return
    if (event.key === 'Escape') {
      event.preventDefault()
      if (value) return onChange('')
      moveFocusOutOfField(event.currentTarget)
      onExit?.('escape')
    } else if (event.key === 'Enter') {
      // prevent Enter from also submitting a form that contains the field
      event.preventDefault()
      onSubmit?.()
    } else if (event.key === 'ArrowDown') {
      event.preventDefault()
      onExit?.('tab')
    }
  }
  return (
    <div data-ds="SearchField" data-size={size} role="search" className={cx('ds-field', className)} {...rest}>
      <FieldPrefix prefix="24.search.small" />
      <input
        ref={input}
        type="search"
        className="ds-field-input"
        aria-label={label ?? t(STRINGS.search)}
        placeholder={placeholder ?? t(STRINGS.search)}
        spellCheck={false}
        autoComplete="off"
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onFocus={selectOnFocus ? (event) => event.currentTarget.select() : undefined}
        onKeyDown={onKeyDown}
        {...(expanded !== undefined && {
          role: 'combobox',
          'aria-expanded': expanded,
          'aria-autocomplete': 'list' as const,
          'aria-controls': list?.id,
          'aria-activedescendant': list?.active,
        })}
      />
      {value && (
        <IconButton
          icon="24.close.small"
          label={t(STRINGS.clear)}
          tone="secondary"
          tooltip={false}
          onClick={() => {
            onChange('')
            input.current?.focus()
          }}
        />
      )}
    </div>
  )
}
