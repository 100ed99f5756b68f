import { useState } from 'react'
import { Button, TextInput, useT } from '../../../design/index.ts'

interface AddEntryFieldProps {
  label: string
  placeholder: string
  /** Parses the typed text into the entry to add. Returns null if it is invalid. */
  read: (text: string) => string | null
  onAdd: (entry: string) => void
}

/** A text field with a button that adds one entry to a list. */
export function AddEntryField({ label, placeholder, read: parseEntry, onAdd }: AddEntryFieldProps) {
  const t = useT()
  const [text, setText] = useState('')
  const entry = parseEntry(text)
  return (
    <form
      className="settings-line"
      onSubmit={(event) => {
        event.preventDefault()
        if (!entry) return
        onAdd(entry)
        setText('')
      }}
    >
      <TextInput label={label} placeholder={placeholder} value={text} onChange={setText} />
      <Button type="submit" disabled={!entry}>
        {t('Add')}
      </Button>
    </form>
  )
}
