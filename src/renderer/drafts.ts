import { useState } from 'react'
import { keep, kept } from './kept.ts'

function draftAt<Of>(key: string): Of | undefined {
  try {
    return JSON.parse(kept(key) ?? '') as Of
  } catch {
    return undefined
  }
}

/**
 * What somebody writes in a long form. It outlasts the form, which closes with a look at the layers or a press beside
 * it, and the page, too. Until they write, the form shows what it is about as that is now. The third forgets it: once it
 * is saved, or what it was about is gone.
 */
export function useDraft<Of>(about: string, initial: Of): [Of, (draft: Of) => void, () => void] {
  const key = `quorix.draft.${about}`
  const [draft, setDraft] = useState(() => draftAt<Of>(key))
  const change = (next: Of) => {
    keep(key, next === initial ? null : JSON.stringify(next))
    setDraft(next)
  }
  return [draft ?? initial, change, () => void keep(key, null)]
}
