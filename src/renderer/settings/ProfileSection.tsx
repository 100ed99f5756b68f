/*
 * Shows the user's profile and lets them change it, with a login prompt when nobody is logged in
 * and a loading state until the profile arrives. Each row's button sets `asking`, which decides
 * which dialog is open. The name, role and view history dialogs hand their new value to `save` as
 * a patch with one field. The photo takes another path: a hidden file input, cropping, then the
 * same `save`.
 */
import { type ChangeEvent, useRef, useState } from 'react'
import { tx } from '../../shared/i18n/index.ts'
import { Avatar, Button, showToast, useT } from '../design/index.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { LoginRequired } from './LoginRequired.tsx'
import { cropProfilePhoto } from './photo.ts'
import {
  ChangeNameDialog,
  ChangeRoleDialog,
  DeleteAccountDialog,
  EmailChangeInfoDialog,
  roleLabel,
  ViewHistorySettingDialog,
} from './profile-dialogs.tsx'
import { SettingsRow } from './SettingsRow.tsx'
import { SettingsSection } from './SettingsSection.tsx'
import { closeSettings } from './state.ts'
import { useProfile } from './use-profile.ts'

/**
 * Names the dialog to show. One value instead of a flag for each dialog means that two can't be
 * open at once.
 */
type Asking = 'name' | 'email' | 'role' | 'history' | 'delete'

export function ProfileSection() {
  const t = useT()
  const { account, profile, error, load, save } = useProfile()
  const [asking, setAsking] = useState<Asking | null>(null)
  const [sending, setSending] = useState(false)
  // The hidden file input. The visible button clicks it through this ref, as the browser's own
  // file control isn't shown.
  const chooser = useRef<HTMLInputElement>(null)
  const user = account.state?.user
  // Two separate waits: without a user there is no profile to ask for, while a user without a
  // profile means it is still loading or has failed to load.
  if (!user)
    return (
      <LoginRequired
        title={t('Profile')}
        text={t('Log in to set the name and the picture that others see beside your work.')}
      />
    )
  if (!profile)
    return (
      <SettingsSection title={t('Profile')}>
        <LoadingOrError error={error} onRetry={load} />
      </SettingsSection>
    )

  const choosePhoto = async ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    // Take the file before the reset below, which also empties the input's file list. The `File`
    // object stays usable after that.
    const file = currentTarget.files?.[0]
    // reset the input, or choosing the same file again would fire no change event
    currentTarget.value = ''
    // The list is empty when no file was chosen, and then there is nothing to send.
    if (!file) return
    setSending(true)
    // A file that can't be cropped gives null here, so it gets its own message and never reaches
    // `save`. The button shows as busy during both cropping and saving.
    const picture = await cropProfilePhoto(file).catch(() => null)
    if (picture === null) showToast({ kind: 'error', message: t('Couldn’t read that image') })
    else await save({ picture })
    setSending(false)
  }
  const close = () => setAsking(null)
  // Makes the button of a row. The visible text is the same in each row, so the label tells screen
  // reader users what the button changes.
  const change = (which: Asking, label: string) => (
    <Button aria-label={label} onClick={() => setAsking(which)}>
      {tx('do', 'Change')}
    </Button>
  )
  // If the photo isn't a data URL, it is on another server, from which this page may not load images. Use the copy in
  // the account's data instead.
  const picture = profile.picture.startsWith('data:') ? profile.picture : user.picture
  // The name falls back to the email address for the avatar, so a profile with an empty name still
  // has something to show.
  return (
    <SettingsSection title={t('Profile')}>
      <div className="settings-person">
        <Avatar name={profile.name || profile.email} src={picture} size={64} />
        <Button loading={sending} onClick={() => chooser.current?.click()}>
          {t('Change photo')}
        </Button>
        <input
          ref={chooser}
          type="file"
          accept="image/*"
          hidden
          data-settings-photo=""
          onChange={(event) => void choosePhoto(event)}
        />
      </div>
      <SettingsRow label={t('Name')} value={profile.name}>
        {change('name', t('Change name'))}
      </SettingsRow>
      <SettingsRow label={t('Email')} value={profile.email}>
        {change('email', t('Change email'))}
      </SettingsRow>
      <SettingsRow label={t('Role')} value={profile.role ? roleLabel(profile.role) : t('Not chosen')}>
        {change('role', t('Change role'))}
      </SettingsRow>
      <SettingsRow label={t('View history')} value={profile.viewHistory ? t('On') : t('Off')}>
        {change('history', t('View history'))}
      </SettingsRow>
      <div className="settings-actions">
        <Button variant="destructive-secondary" onClick={() => setAsking('delete')}>
          {t('Delete account…')}
        </Button>
      </div>
      {asking === 'name' && (
        <ChangeNameDialog value={profile.name} onSave={(name) => save({ name })} onClose={close} />
      )}
      {asking === 'email' && (
        <EmailChangeInfoDialog email={profile.email} provider={profile.provider} onClose={close} />
      )}
      {asking === 'role' && (
        <ChangeRoleDialog value={profile.role} onSave={(role) => save({ role })} onClose={close} />
      )}
      {asking === 'history' && (
        <ViewHistorySettingDialog
          value={profile.viewHistory}
          onSave={(viewHistory) => save({ viewHistory })}
          onClose={close}
        />
      )}
      {asking === 'delete' && (
        <DeleteAccountDialog email={profile.email} onClose={close} onDeleted={closeSettings} />
      )}
    </SettingsSection>
  )
}
