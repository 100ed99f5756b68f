import { type ReactNode, useEffect, useRef } from 'react'
import { Button, TextInput } from '../../design/index.ts'
import { Field } from './rows.tsx'

interface TextFieldProps {
  label: string
  value: string
  onChange: (text: string) => void
  placeholder?: string
  secret?: boolean
}

export const TextField = (props: TextFieldProps) => (
  <Field label={props.label}>
    <TextInput {...props} />
  </Field>
)

interface AddFormProps {
  /** Text of the submit button. */
  label: string
  note: string
  busy: boolean
  /** Whether the form is still incomplete, so that it can't be submitted. */
  disabled: boolean
  onAdd: () => Promise<void>
  children: ReactNode
}

/** A form that adds an entry to a list in the settings, such as a server. Its first field gets the focus. */
export function AddForm({ label, note, busy, disabled, onAdd, children }: AddFormProps) {
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => form.current?.querySelector('input')?.focus(), [])
  return (
    <form
      ref={form}
      className="agents-page"
      onSubmit={(event) => {
        event.preventDefault()
        void onAdd()
      }}
    >
      {children}
      <div className="settings-actions">
        <Button variant="primary" type="submit" loading={busy} disabled={disabled}>
          {label}
        </Button>
      </div>
      <p className="agents-note">{note}</p>
    </form>
  )
}
