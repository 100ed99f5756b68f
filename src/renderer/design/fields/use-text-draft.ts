import { type KeyboardEvent, useRef, useState } from 'react'
import { type ExitReason, exitReasonForKey } from '../../../shared/design/interaction.ts'
import { isInModalDialog } from '../overlay/focus.tsx'

interface DraftOptions {
  value: string
  /** Whether the field is for several objects with different values. Any typed text then counts as a change. */
  mixed?: boolean
  onCommit?: (text: string) => void
  onChange?: (text: string) => void
  onExit?: (reason: ExitReason) => void
}

/**
 * Keeps typed text in a field until the user leaves the field. Enter, Tab and a click elsewhere commit the text; Escape
 * discards it. If nothing was typed, Escape closes the dialog that contains the field.
 */
export function useTextDraft({ value, mixed = false, onCommit, onChange, onExit }: DraftOptions) {
  const [draft, setDraft] = useState<string | null>(null)
  const exit = useRef<ExitReason>('blur')
  const cancelled = useRef(false)
  /** The field's text before the user started typing. */
  const before = useRef<string | null>(null)
  const shown = draft ?? value
  return {
    text: shown,
    typing: draft !== null,
    edit(text: string) {
      before.current ??= shown
      if (onCommit || mixed) setDraft(text)
      onChange?.(text)
    },
    cancel() {
      cancelled.current = true
    },
    /**
     * Handles a key press. If the key leaves the field, returns the reason, such as "enter" or "escape". Returns null
     * if the field stays focused.
     */
    key(event: KeyboardEvent): ExitReason | null {
      const { isComposing } = event.nativeEvent
      const reason = exitReasonForKey(event)
      const isUntouched = before.current === null || before.current === shown
      if (
        reason === 'escape' &&
        !isComposing &&
        isUntouched &&
        !onExit &&
        isInModalDialog(event.currentTarget)
      )
        return null
      event.stopPropagation()
      // keys that are pressed while an input method composes a character belong to the input method
      if (isComposing) return null
      if (reason) exit.current = reason
      if (reason === 'escape') cancelled.current = true
      return reason
    },
    leave(typed: string) {
      if (draft !== null && !cancelled.current && (mixed || typed !== value)) onCommit?.(typed)
      setDraft(null)
      before.current = null
      const reason = exit.current
      exit.current = 'blur'
      cancelled.current = false
      onExit?.(reason)
    },
  }
}
