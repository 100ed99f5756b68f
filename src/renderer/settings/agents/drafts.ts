import { useState } from 'react'

const drafts = new Map<string, unknown>()

/**
 * What somebody writes in a long form. It outlasts the form, which closes with a look at the layers or a press beside the
 * settings. Until they write, the form shows what it is about as that is now. The third forgets it: once it is saved, or
 * what it was about is gone.
 */
export function useDraft<Of>(key: string, initial: Of): [Of, (draft: Of) => void, () => void] {
  const [draft, setDraft] = useState(() => drafts.get(key) as Of | undefined)
  const change = (next: Of) => {
    drafts.set(key, next)
    setDraft(next)
  }
  return [draft ?? initial, change, () => void drafts.delete(key)]
}
