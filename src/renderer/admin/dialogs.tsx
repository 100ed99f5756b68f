/**
 * Dialogs that several areas of the console use. If saving fails, a dialog stays open and keeps what the user has
 * typed.
 */

import { type ComponentProps, type ReactNode, useContext, useEffect, useState } from 'react'
import { t, tx } from '../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../shared/store/browse.ts'
import {
  Button,
  Checkbox,
  copyTextWithToast,
  Dialog,
  IconButton,
  ignoreDoubleClick,
  RadioGroup,
  SearchField,
  TextInput,
} from '../design/index.ts'
import { AdminContext } from './admin-state.ts'
import { nameOf } from './labels.ts'
import { PersonCell } from './Table.tsx'

/**
 * Result of the action that a dialog's button runs. Null means that the action has failed, and keeps the dialog open.
 */
export type ActionResult = Promise<unknown> | unknown

type WithAction<Props> = Omit<Props, 'onClick' | 'loading'> & { onClick: () => ActionResult }

/**
 * Returns a click handler that runs a button's action, and `busy`, which is true until the action has finished. Disable
 * the button during that time, because a second click would only cause an error.
 */
function useBusyAction(action: () => ActionResult) {
  const [busy, setBusy] = useState(false)
  const send = async () => {
    setBusy(true)
    await action()
    setBusy(false)
  }
  return { busy, onClick: ignoreDoubleClick(() => void send()) }
}

/** A button that can't be clicked again until its change has finished. */
export function BusyButton({ onClick: write, ...props }: WithAction<ComponentProps<typeof Button>>) {
  const { busy, onClick } = useBusyAction(write)
  return <Button {...props} loading={busy} onClick={onClick} />
}
export function BusyIconButton({ onClick: write, ...props }: WithAction<ComponentProps<typeof IconButton>>) {
  const { busy, onClick } = useBusyAction(write)
  return <IconButton {...props} disabled={busy || props.disabled} onClick={onClick} />
}

interface FormDialogProps {
  title: string
  size?: 'small' | 'medium' | 'large'
  confirm: string
  destructive?: boolean
  /** Whether the user's input is valid, so that it can be saved. */
  ok?: boolean
  onConfirm: () => ActionResult
  onClose: () => void
  /** More buttons, at the start of the footer. */
  more?: ReactNode
  children?: ReactNode
}

/** A dialog with "Cancel" and a button that saves or runs something. */
export function FormDialog(props: FormDialogProps) {
  const {
    title,
    size = 'medium',
    confirm,
    destructive,
    ok = true,
    onConfirm,
    onClose,
    more,
    children,
  } = props
  const [busy, setBusy] = useState(false)
  const forget = useContext(AdminContext)?.forget
  useEffect(() => forget, [forget])
  const send = async () => {
    setBusy(true)
    const done = await onConfirm()
    setBusy(false)
    if (done !== null) onClose()
  }
  return (
    <Dialog
      open
      title={title}
      size={size}
      onClose={onClose}
      footer={
        <>
          {more && <span className="admin-footer-more">{more}</span>}
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button
            variant={destructive ? 'destructive' : 'primary'}
            disabled={!ok}
            loading={busy}
            onClick={send}
          >
            {confirm}
          </Button>
        </>
      }
    >
      <div className="admin-form">{children}</div>
    </Dialog>
  )
}

interface DoneDialogProps {
  title: string
  size?: 'medium' | 'large'
  onClose: () => void
  more?: ReactNode
  children?: ReactNode
  /**
   * Whether the dialog shows a secret that can't be shown again. It then closes only with its button, not by a click
   * outside.
   */
  secret?: boolean
}

/** A dialog without a "Cancel" button, for changes that are saved immediately. */
export function InfoDialog({ title, size = 'medium', onClose, more, children, secret }: DoneDialogProps) {
  return (
    <Dialog
      open
      title={title}
      size={size}
      onClose={secret ? undefined : onClose}
      footer={
        <>
          {more && <span className="admin-footer-more">{more}</span>}
          <Button variant="primary" onClick={onClose}>
            {t('Done')}
          </Button>
        </>
      }
    >
      <div className="admin-form">{children}</div>
    </Dialog>
  )
}

interface ConfirmDialogProps {
  title: string
  body: ReactNode
  confirm: string
  destructive?: boolean
  onConfirm: () => ActionResult
  onClose: () => void
}

export const ConfirmDialog = ({ body, ...rest }: ConfirmDialogProps) => (
  <FormDialog size="small" {...rest}>
    {typeof body === 'string' ? <p>{body}</p> : body}
  </FormDialog>
)

export interface ChoiceOption<Value extends string> {
  value: Value
  label: string
  disabled?: boolean
  description?: string
}

interface ChoiceDialogProps<Value extends string> {
  title: string
  label: string
  intro?: ReactNode
  choices: readonly ChoiceOption<Value>[]
  value: Value | null
  confirm?: string
  onSave: (value: Value) => ActionResult
  onClose: () => void
}

export function ChoiceDialog<Value extends string>(props: ChoiceDialogProps<Value>) {
  const { title, label, intro, choices, confirm = t('Save'), onSave, onClose } = props
  const [value, setValue] = useState(props.value)
  const [opened] = useState(props.value)
  const description = choices.find((choice) => choice.value === value)?.description
  // save only a changed choice, because another admin may have changed the setting while this dialog was open
  const save = () => value !== null && value !== opened && onSave(value)
  return (
    <FormDialog title={title} confirm={confirm} onClose={onClose} ok={value !== null} onConfirm={save}>
      {intro && <p className="admin-note">{intro}</p>}
      <RadioGroup label={label} value={value} options={choices} onChange={setValue} />
      {description && <p className="admin-note">{description}</p>}
    </FormDialog>
  )
}

interface NameDialogProps {
  title: string
  label: string
  value?: string
  confirm: string
  onSave: (name: string) => ActionResult
  onClose: () => void
}

export function NameDialog({ title, label, value = '', confirm, onSave, onClose }: NameDialogProps) {
  const [name, setName] = useState(value)
  const [opened] = useState(value)
  return (
    <FormDialog
      size="small"
      title={title}
      confirm={confirm}
      onClose={onClose}
      ok={name.trim() !== ''}
      onConfirm={() => name !== opened && onSave(name.trim())}
    >
      <TextInput
        label={label}
        placeholder={label}
        value={name}
        onChange={setName}
        variant="outlined"
        autoFocus
      />
    </FormDialog>
  )
}

export interface PickItem {
  id: string
  label: string
  sub?: string
  person?: { name: string | null; email: string; picture: string | null }
}

export const toPickItem = (person: NonNullable<PickItem['person']> & { id: string }): PickItem => ({
  id: person.id,
  label: nameOf(person),
  sub: person.name ? person.email : undefined,
  person,
})

interface PickDialogProps {
  title: string
  items: readonly PickItem[]
  initial?: readonly string[]
  confirm: string
  /** Minimum number of items that must be selected. */
  min?: number
  /** Saves the selection. `before` contains the ids that were selected when the dialog opened. */
  onSave: (ids: string[], before: readonly string[]) => ActionResult
  onClose: () => void
}

/** Maximum number of items that the list shows. The user finds the others by searching. */
const MAX_PICK_ITEMS = 200

export function PickDialog({
  title,
  items,
  initial = [],
  confirm,
  min = 0,
  onSave,
  onClose,
}: PickDialogProps) {
  const [text, setText] = useState('')
  const [before] = useState(initial)
  const [chosen, setChosen] = useState<readonly string[]>(before)
  const wanted = normalizeForSearch(text.trim())
  const shown = items.filter(({ label, sub }) =>
    normalizeForSearch(`${label}\n${sub ?? ''}`).includes(wanted),
  )
  const toggle = (id: string) =>
    setChosen(chosen.includes(id) ? chosen.filter((one) => one !== id) : [...chosen, id])
  return (
    <FormDialog
      title={title}
      confirm={confirm}
      onClose={onClose}
      ok={chosen.length >= min}
      onConfirm={() => onSave([...chosen], before)}
    >
      <SearchField value={text} onChange={setText} autoFocus />
      <ul className="admin-pick">
        {shown.slice(0, MAX_PICK_ITEMS).map((item) => (
          <li key={item.id}>
            <label>
              <Checkbox
                label={item.label}
                hideLabel
                checked={chosen.includes(item.id)}
                onChange={() => toggle(item.id)}
              />
              {item.person ? (
                <PersonCell person={item.person} />
              ) : (
                <span>
                  {item.label}
                  {item.sub && <span className="admin-quiet"> · {item.sub}</span>}
                </span>
              )}
            </label>
          </li>
        ))}
        {shown.length === 0 && <li className="admin-quiet">{t('No results')}</li>}
      </ul>
    </FormDialog>
  )
}

interface AddFormProps {
  label: string
  placeholder: string
  add: string
  /** Adds what the user has typed. Returns null if it was rejected; the text then stays in the field. */
  onAdd: (typed: string) => ActionResult
}

/** A text field with a button that adds the text to a list. */
export function AddForm({ label, placeholder, add, onAdd }: AddFormProps) {
  const [typed, setTyped] = useState('')
  const [busy, setBusy] = useState(false)
  const send = async () => {
    if (busy || typed.trim() === '') return
    setBusy(true)
    const done = await onAdd(typed)
    setBusy(false)
    if (done !== null) setTyped('')
  }
  return (
    <form
      className="admin-add"
      onSubmit={(event) => {
        event.preventDefault()
        void send()
      }}
    >
      <TextInput
        label={label}
        placeholder={placeholder}
        variant="outlined"
        value={typed}
        onChange={setTyped}
        autoFocus
      />
      <Button type="submit" disabled={typed.trim() === ''} loading={busy}>
        {add}
      </Button>
    </form>
  )
}

interface CopyRowProps {
  label: string
  value: ReactNode
  /** The text to copy, if it isn't the value itself. False hides the copy button. */
  copy?: boolean | string
}

export function CopyRow({ label, value, copy = true }: CopyRowProps) {
  const text = typeof copy === 'string' ? copy : copy && typeof value === 'string' ? value : null
  return (
    <div className="admin-copy-row">
      <span>{label}</span>
      <span>{value}</span>
      {text === null ? (
        <span />
      ) : (
        <IconButton
          icon="24.copy.small"
          label={t('Copy {name}', { name: label })}
          onClick={() => void copyTextWithToast(text)}
        />
      )}
    </div>
  )
}

export const Field = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="admin-field">
    <span>{title}</span>
    {children}
  </div>
)

interface PeopleFieldProps {
  label: string
  add: string
  people: readonly PickItem[]
  value: readonly string[]
  onPick: () => void
}

/** Shows the selected people, with a button that changes the selection. */
export const PeopleField = ({ label, add, people, value, onPick }: PeopleFieldProps) => (
  <Field title={label}>
    <div className="admin-chips">
      {value.map((id) => (
        <span key={id} className="admin-chip">
          {people.find((person) => person.id === id)?.label ?? id}
        </span>
      ))}
      <Button icon="24.plus.small" onClick={onPick}>
        {value.length === 0 ? add : tx('do', 'Change')}
      </Button>
    </div>
  </Field>
)
