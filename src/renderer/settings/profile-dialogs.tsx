/*
 * Shows the dialogs in which users change their name, role or view history setting, learn why
 * their email is fixed, or delete their account. The three change dialogs keep a draft value in
 * local state and pass it to SaveDialog, which owns the buttons and the busy state; the caller's
 * onSave stores the value, and its result decides whether the dialog closes. Deleting an account
 * has its own flow: outside the web app, the cloud drafts are downloaded first, and a second click
 * is needed if some of them are incomplete.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { intlLocale, tx } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { requestAsUser } from '../account/account-request.ts'
import { isWebApp } from '../boot/web-version.ts'
import { Button, Dialog, RadioGroup, TextInput, useT } from '../design/index.ts'
import { runOrShowError } from '../load-and-run.ts'

interface SaveDialogProps {
  title: string
  /**
   * Whether Save can be clicked. The dialogs below keep it false while the draft equals the
   * current value, so an unchanged value is never sent.
   */
  ready: boolean
  /** Saves the value. If it returns false, saving has failed, and the dialog stays open with the user's input. */
  onSave: () => Promise<boolean>
  onClose: () => void
  children: ReactNode
}

/**
 * Frame shared by the change dialogs. The draft value lives in the calling component, so this one
 * only learns whether it can be saved.
 */
function SaveDialog({ title, ready: canSave, onSave, onClose, children }: SaveDialogProps) {
  const t = useT()
  const [busy, setBusy] = useState(false)
  const save = async () => {
    setBusy(true)
    // After a successful save, the button stays busy until the parent removes the dialog. After a
    // failure it becomes usable again for another try.
    if (await onSave()) onClose()
    else setBusy(false)
  }
  return (
    <Dialog
      open
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!canSave} loading={busy} onClick={() => void save()}>
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="settings-form">{children}</div>
    </Dialog>
  )
}

interface ChangeProps<Value> {
  value: Value
  onSave: (value: Value) => Promise<boolean>
  onClose: () => void
}

export function ChangeNameDialog({ value, onSave, onClose }: ChangeProps<string>) {
  const t = useT()
  const [name, setName] = useState(value)
  // The check and the saved value both use the trimmed name: adding a space to "Ada" leaves Save
  // disabled, and so does typing only spaces.
  const typed = name.trim()
  return (
    <SaveDialog
      title={t('Change name')}
      ready={typed !== '' && typed !== value}
      onSave={() => onSave(typed)}
      onClose={onClose}
    >
      <TextInput size="large" label={t('Name')} value={name} onChange={setName} maxLength={100} autoFocus />
    </SaveDialog>
  )
}

/** Job roles for the user's profile. They are stored in English and translated when they are shown. */
const ROLES = [
  'Design',
  'Development',
  'Product management',
  'User research',
  'Marketing',
  'Data analytics',
  'Education',
  'Student',
  'Other',
]
/**
 * For display only. The radio options keep the English role as their value, so what is saved
 * doesn't depend on the user's language.
 */
export const roleLabel = (role: string): string => tx('role', role)

export function ChangeRoleDialog({ value, onSave, onClose }: ChangeProps<string>) {
  const t = useT()
  const [role, setRole] = useState(value)
  return (
    <SaveDialog
      title={t('Change role')}
      ready={role !== '' && role !== value}
      onSave={() => onSave(role)}
      onClose={onClose}
    >
      <p>{t('What kind of work do you do?')}</p>
      <RadioGroup
        label={t('Role')}
        value={role}
        options={ROLES.map((each) => ({ value: each, label: roleLabel(each) }))}
        onChange={setRole}
      />
    </SaveDialog>
  )
}

/**
 * RadioGroup gets strings here, so the boolean is mapped to 'on' or 'off' and back again when the
 * user chooses.
 */
export function ViewHistorySettingDialog({ value, onSave, onClose }: ChangeProps<boolean>) {
  const t = useT()
  const [on, setOn] = useState(value)
  return (
    <SaveDialog title={t('View history')} ready={on !== value} onSave={() => onSave(on)} onClose={onClose}>
      <RadioGroup
        label={t('View history')}
        value={on ? 'on' : 'off'}
        options={[
          { value: 'on', label: t('On — see who viewed your files and let others see your views') },
          { value: 'off', label: t('Off — don’t show when you view files, and don’t see others’ views') },
        ]}
        onChange={(choice) => setOn(choice === 'on')}
      />
    </SaveDialog>
  )
}

interface ChangeEmailDialogProps {
  email: string
  provider: string
  onClose: () => void
}

/** Explains why the email address can't be changed here: it comes from the provider with which the user logs in. */
export function EmailChangeInfoDialog({ email, provider, onClose }: ChangeEmailDialogProps) {
  const t = useT()
  return (
    <Dialog
      open
      title={t('Change email')}
      onClose={onClose}
      footer={
        <Button variant="primary" onClick={onClose}>
          {t('Done')}
        </Button>
      }
    >
      <div className="settings-form">
        <b>{email}</b>
        <p>{emailChangeInfoText(provider, t)}</p>
      </div>
    </Dialog>
  )
}

/**
 * Chooses the explanation by login provider. A provider that isn't checked here gets the last
 * text, which names none.
 */
function emailChangeInfoText(loginProvider: string, t: ReturnType<typeof useT>): string {
  if (loginProvider === 'google')
    return t(
      'Managed by Google. You log in with your Google account, so your email can only be changed in your Google account. Log in with the other Google account to use another email.',
    )
  if (loginProvider === 'dev') return t("This is a development account; its email can't be changed.")
  return t('You log in with this address, so it can’t be changed here.')
}

interface DeleteAccountDialogProps {
  email: string
  onClose: () => void
  onDeleted: () => void
}

/**
 * Outside the web app, the first click downloads the drafts. If all are complete, the same click
 * goes on to delete the account. Otherwise the dialog lists the incomplete drafts, the button
 * changes to "Delete anyway", and the next click deletes without another download.
 */
export function DeleteAccountDialog({ email, onClose, onDeleted }: DeleteAccountDialogProps) {
  const t = useT()
  const [typed, setTyped] = useState('')
  const [busy, setBusy] = useState(false)
  /** Names of drafts that couldn't be downloaded completely and will be lost. Null until the drafts were downloaded. */
  const [missing, setMissing] = useState<string[] | null>(isWebApp() ? [] : null)
  // A ref, because `remove` has to notice after its await that the dialog was closed; state would
  // still have the value from the render in which the button was clicked.
  const isOpen = useRef(true)
  useEffect(() => {
    // Needed when React's strict mode runs the cleanup and then the effect again in development:
    // the ref would otherwise stay false, and `remove` would stop early.
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  // Sent to the service as typed, without outer spaces. The button compares it with the account's
  // email regardless of case.
  const confirm = typed.trim()
  const remove = async () => {
    setBusy(true)
    // Skipped in the web app, where `missing` starts as an empty list, and after an earlier
    // download has succeeded.
    const brought = missing === null ? await runOrShowError(() => getStoreClient().cloud.bringAll()) : null
    // the user closed the dialog while the drafts were being downloaded
    if (!isOpen.current) return
    if (brought) setMissing(brought.value.missing)
    // `missing` still has its value from before this click, so a fresh download is judged by its
    // own result. With one incomplete draft, this is false now and true on the next click. If the
    // download failed, `missing` stays null, and the next click downloads again.
    const mayGo = missing !== null || brought?.value.missing.length === 0
    if (mayGo && (await runOrShowError(() => requestAsUser('DELETE', '/me', { confirm })))) onDeleted()
    else setBusy(false)
  }
  return (
    <Dialog
      open
      size="medium"
      title={t('Delete account')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button
            variant="destructive"
            disabled={confirm.toLowerCase() !== email.toLowerCase()}
            loading={busy}
            onClick={() => void remove()}
          >
            {missing?.length ? t('Delete anyway') : t('Delete account')}
          </Button>
        </>
      }
    >
      <div className="settings-form">
        <p>
          {t(
            'Deleting your account is permanent and can’t be undone. You won’t be able to log in with it again.',
          )}
        </p>
        <p>
          {isWebApp()
            ? t(
                'Your files are deleted, and you’re removed from files others shared with you. Your comments and developer previews are deleted, too. Save local copies of the files you want to keep first.',
              )
            : t(
                'Files you shared stop being shared, and you’re removed from files others shared with you. Your comments and developer previews are deleted. The files on this computer stay yours.',
              )}
        </p>
        {!isWebApp() && (
          <p role="status">
            {missing?.length
              ? t(
                  'These drafts couldn’t be downloaded completely, and what is missing is deleted with your account: {names}',
                  { names: new Intl.ListFormat(intlLocale()).format(missing) },
                )
              : busy
                ? t('Downloading your drafts…')
                : t('Drafts that are only in the cloud are downloaded to this computer first.')}
          </p>
        )}
        <span>{t('Type {email} to confirm', { email })}</span>
        <TextInput
          size="large"
          label={t('Email')}
          placeholder={email}
          value={typed}
          onChange={setTyped}
          autoFocus
        />
      </div>
    </Dialog>
  )
}
