import { useRef, useState } from 'react'
import { FORM_DRAFT_PREFIX } from '../shared/account/drafts.ts'
import { applyFormChanges, type FormChanges, findFormChanges } from '../shared/form-changes.ts'
import { readDeviceValue, writeDeviceValue } from './device-storage.ts'

function readDraft<Of>(key: string): Of | undefined {
  try {
    return JSON.parse(readDeviceValue(key) ?? '') as Of
  } catch {
    return undefined
  }
}

/**
 * Keeps the unsaved text of a form on this device, so that it isn't lost when the form or the page is closed. `formId`
 * identifies the form. Returns three values:
 * - the text, which is `initial` until the user changes it
 * - a function that changes the text
 * - a function that deletes the stored text; call it after saving
 */
export function useDraft<Of>(formId: string, initial: Of): [Of, (draft: Of) => void, () => void] {
  const key = FORM_DRAFT_PREFIX + formId
  const [draft, setDraft] = useState(() => readDraft<Of>(key))
  const change = (next: Of) => {
    writeDeviceValue(key, next === initial ? null : JSON.stringify(next))
    setDraft(next)
  }
  return [draft ?? initial, change, () => void writeDeviceValue(key, null)]
}

export interface FormDraft<Fields> {
  /** The values to show in the form: the stored ones, with the user's changes applied. */
  fields: Fields
  edit: (patch: Partial<Fields>) => void
  /** Applies the user's changes to values that were read just before saving. */
  applyTo: (now: Fields) => Fields
  deleteDraft: () => void
}

const NO_CHANGES: FormChanges<object> = { was: {}, is: {} }

/**
 * Like `useDraft`, but for a form with several fields. Only the changed fields are kept, so that saving doesn't reset
 * fields which other users have changed in the meantime.
 */
export function useFormDraft<Fields extends object>(formId: string, storedFields: Fields): FormDraft<Fields> {
  const key = `${FORM_DRAFT_PREFIX}form.${formId}`
  const [changes, setChanges] = useState(
    () => readDraft<FormChanges<Fields>>(key) ?? (NO_CHANGES as FormChanges<Fields>),
  )
  const fields = applyFormChanges(storedFields, changes)
  // a ref, because `edit` may be called for two fields before the next render
  const latest = useRef(fields)
  latest.current = fields
  return {
    fields,
    edit(patch) {
      latest.current = { ...latest.current, ...patch }
      const next = findFormChanges(storedFields, latest.current)
      writeDeviceValue(key, Object.keys(next.is).length > 0 ? JSON.stringify(next) : null)
      setChanges(next)
    },
    applyTo: (stored) => applyFormChanges(stored, changes),
    deleteDraft: () => void writeDeviceValue(key, null),
  }
}
