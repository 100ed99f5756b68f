import { type KeyboardEvent, useRef, useState } from 'react'
import { evaluateConstantExpression, formatNumber } from '../../../../shared/design/expression.ts'
import { selectAllOnClick, TextInput } from '../../../design/index.ts'

interface TextProps {
  value: string
  label: string
  onCommit: (text: string) => void
  /** Called when the user presses Enter. Without it, Enter leaves the field. */
  onEnter?: (text: string) => void
}

/**
 * Text field for the value of a component property. The field grows with its text. Enter finishes editing, and
 * Shift+Enter inserts a line break.
 */
export function PropertyTextField({ value, label, onCommit, onEnter }: TextProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const cancelled = useRef(false)
  const text = typed ?? value
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') cancelled.current = true
    else if (event.key !== 'Enter' || event.shiftKey) return
    event.preventDefault()
    if (event.key === 'Enter' && onEnter) onEnter(text)
    else event.currentTarget.blur()
  }
  return (
    <textarea
      className="property-text"
      aria-label={label}
      rows={1}
      spellCheck={false}
      value={text}
      data-typed={typed === null ? undefined : ''}
      onChange={(event) => setTyped(event.target.value)}
      onKeyDown={onKeyDown}
      onKeyUp={(event) => event.stopPropagation()}
      onBlur={() => {
        if (typed !== null && !cancelled.current && typed !== value) onCommit(typed)
        cancelled.current = false
        setTyped(null)
      }}
      {...selectAllOnClick}
    />
  )
}

export const formatPropertyNumber = (value: number | undefined): string =>
  value === undefined ? '' : formatNumber(value, 4)

/**
 * Parses a number or an arithmetic expression, with a point or a comma as decimal separator. Returns null if it is
 * invalid.
 */
function parsePropertyNumber(text: string): number | null {
  const value = evaluateConstantExpression(text.replace(',', '.'))
  return Number.isNaN(value) ? null : value
}

interface NumberProps {
  value: number | undefined
  label: string
  onCommit: (value: number) => void
  onEnter?: (value: number | undefined) => void
}

export function PropertyNumberField({ value, label, onCommit, onEnter }: NumberProps) {
  const entered = useRef(value)
  return (
    <TextInput
      label={label}
      value={formatPropertyNumber(value)}
      onCommit={(text) => {
        const next = parsePropertyNumber(text)
        if (next === null || next === value) return
        entered.current = next
        onCommit(next)
      }}
      onExit={(reason) => reason === 'enter' && onEnter?.(entered.current)}
    />
  )
}
