import { type KeyboardEvent, useRef, useState } from 'react'
import { type ExitReason, exitKey } from '../../../shared/design/interaction.ts'
import { isInDialog } from '../overlay/focus.tsx'

interface DraftOptions {
  value: string
  /** A mixed field: any typed text is a change. */
  mixed?: boolean
  onCommit?: (text: string) => void
  onChange?: (text: string) => void
  onExit?: (reason: ExitReason) => void
}

/**
 * What is typed stays in the field until it is left. Enter, Tab and a click elsewhere commit it once,
 * Escape drops it; where nothing was typed, that key is left to the dialog around the field.
 */
export function useTextDraft({ value, mixed = false, onCommit, onChange, onExit }: DraftOptions) {
  const [draft, setDraft] = useState<string | null>(null)
  const exit = useRef<ExitReason>('blur')
  const cancelled = useRef(false)
  /** What the field said before it was typed in. */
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
    /** Notes how a key leaves the field; returns the reason, or null when it stays. */
    key(event: KeyboardEvent): ExitReason | null {
      const { isComposing } = event.nativeEvent
      const reason = exitKey(event)
      const isUntouched = before.current === null || before.current === shown
      if (reason === 'escape' && !isComposing && isUntouched && !onExit && isInDialog(event.currentTarget))
        return null
      event.stopPropagation()
      // an input method's own Enter only ends the composition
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
