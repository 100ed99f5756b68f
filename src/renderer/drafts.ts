import { useRef, useState } from 'react'
import { DRAFTS } from '../shared/account/unsent.ts'
import { type FormChanges, formChanges, withChanges } from '../shared/form-changes.ts'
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
  const key = DRAFTS + about
  const [draft, setDraft] = useState(() => draftAt<Of>(key))
  const change = (next: Of) => {
    keep(key, next === initial ? null : JSON.stringify(next))
    setDraft(next)
  }
  return [draft ?? initial, change, () => void keep(key, null)]
}

export interface FormDraft<Fields> {
  /** What the form shows: all as it is now, but for what was changed in it. */
  fields: Fields
  edit: (patch: Partial<Fields>) => void
  /** The same over what was read just now, before it is saved. */
  over: (now: Fields) => Fields
  forget: () => void
}

const NOTHING: FormChanges<object> = { was: {}, is: {} }

/** The same for a form of several fields. Of what others change meanwhile nothing comes back as it was. */
export function useFormDraft<Fields extends object>(about: string, now: Fields): FormDraft<Fields> {
  const key = `${DRAFTS}form.${about}`
  const [changes, setChanges] = useState(
    () => draftAt<FormChanges<Fields>>(key) ?? (NOTHING as FormChanges<Fields>),
  )
  const fields = withChanges(now, changes)
  // two fields may change at once
  const latest = useRef(fields)
  latest.current = fields
  return {
    fields,
    edit(patch) {
      latest.current = { ...latest.current, ...patch }
      const next = formChanges(now, latest.current)
      keep(key, Object.keys(next.is).length > 0 ? JSON.stringify(next) : null)
      setChanges(next)
    },
    over: (stored) => withChanges(stored, changes),
    forget: () => void keep(key, null),
  }
}
