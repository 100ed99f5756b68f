/*
 * Shows the notification preferences of the logged-in user, or a login prompt when there is none.
 * Each control passes a small patch to `save`, which shows the merged result at once and queues
 * the write. The queued step merges the same patch into freshly read preferences, stores them and
 * then shows what was stored. A ref keeps the last stored preferences, so that a failed write can
 * be undone on screen.
 */
import { useRef, useState } from 'react'
import type { NotificationPrefs } from '../../shared/notifications/notification-types.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { useAccount } from '../account/use-account.ts'
import { Select, Switch, useT } from '../design/index.ts'
import { runOrShowError, useLoadedData } from '../load-and-run.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { LoginRequired } from './LoginRequired.tsx'
import { SettingsRow } from './SettingsRow.tsx'
import { SettingsSection } from './SettingsSection.tsx'

export function NotificationsTab() {
  const t = useT()
  const { state } = useAccount()
  const user = state?.user
  // The key remounts the component when another user logs in, so the loaded preferences and the
  // queue of one account aren't carried over to the next.
  return user ? (
    <NotificationPreferences key={user.id} email={user.email} />
  ) : (
    <LoginRequired title={t('Notifications')} text={t('Log in to choose what you’re told about.')} />
  )
}

/**
 * The two groups are partial as well, so a patch can name a single nested field, such as only
 * `invites` within `email`.
 */
interface PrefsPatch extends Partial<Omit<NotificationPrefs, 'desktop' | 'email'>> {
  desktop?: Partial<NotificationPrefs['desktop']>
  email?: Partial<NotificationPrefs['email']>
}
/**
 * The groups are merged one by one, because `...patch` alone would replace a whole group with its
 * partial version. For example, a patch with only `email.invites` set to none keeps
 * `email.enabled` and `email.comments`. A group missing from the patch spreads as nothing and
 * stays as it was.
 */
const mergePrefs = (now: NotificationPrefs, patch: PrefsPatch): NotificationPrefs => ({
  ...now,
  ...patch,
  desktop: { ...now.desktop, ...patch.desktop },
  email: { ...now.email, ...patch.email },
})

/**
 * Sets which notifications are also shown by the operating system and sent by email. The list under the bell always has
 * all of them.
 */
function NotificationPreferences({ email }: { email: string }) {
  const t = useT()
  const [{ notifications }] = useState(getStoreClient)
  // The preferences as last read or stored, without changes still waiting to be sent. The view
  // goes back to them when a write fails.
  const saved = useRef<NotificationPrefs>(undefined)
  // The end of the queue of writes. It is a ref because it must outlast renders and changing it
  // needs no new one.
  const saving = useRef(Promise.resolve())
  const { data, error, setData, load } = useLoadedData(async () => {
    saved.current = await notifications.prefs()
    return saved.current
  })
  // All hooks are called above this return, so their order is the same with and without data.
  // Below it `data` is set, which `save` and the controls rely on.
  if (!data)
    return (
      <SettingsSection title={t('Notifications')}>
        <LoadingOrError error={error} onRetry={load} />
      </SettingsSection>
    )

  const save = (patch: PrefsPatch) => {
    // Show the change before it is stored, so the control responds at once.
    setData(mergePrefs(data, patch))
    const send = async () => {
      // read the saved preferences again before writing, so that changes made on another device aren't
      // overwritten
      const done = await runOrShowError(async () =>
        notifications.setPrefs(mergePrefs(await notifications.prefs(), patch)),
      )
      // After a failure the ref keeps its earlier value, so the next line takes the change back on
      // screen. After a success it shows what the store returned, including changes from another
      // device.
      if (done) saved.current = done.value
      setData(saved.current)
    }
    // send changes one after another, so that the last one wins
    saving.current = saving.current.then(send)
  }
  // Renamed because `email` is already the address from the props, which the email section shows.
  const { desktop, email: emailPrefs } = data
  // These two wrap a change in its group, so a control names just its own field.
  const saveDesktopPrefs = (more: Partial<typeof desktop>) => save({ desktop: more })
  const saveEmailPrefs = (more: Partial<typeof emailPrefs>) => save({ email: more })
  // `as const` keeps the values as literal types, so the choice passed to `onChange` fits the type
  // of the preference and isn't just a string.
  const comments = [
    { value: 'all', label: t('All comments') },
    { value: 'mentions', label: t('Replies and mentions') },
    { value: 'none', label: t('None') },
  ] as const
  return (
    <>
      <SettingsSection title={t('On this computer')}>
        <SettingsRow
          label={t('Desktop notifications')}
          value={t('Shown while you’re working in another application')}
        >
          <Switch
            label={t('Desktop notifications')}
            checked={desktop.enabled}
            onChange={(enabled) => saveDesktopPrefs({ enabled })}
          />
        </SettingsRow>
        <SettingsRow label={t('Comments')} value={t('In files that you own or were invited to')}>
          <Select
            label={t('Comments on this computer')}
            width={180}
            disabled={!desktop.enabled}
            value={desktop.comments}
            options={comments}
            onChange={(choice) => saveDesktopPrefs({ comments: choice })}
          />
        </SettingsRow>
      </SettingsSection>
      <SettingsSection title={t('Email')}>
        <SettingsRow label={t('Email notifications')} value={t('Sent to {email}', { email })}>
          <Switch
            label={t('Email notifications')}
            checked={emailPrefs.enabled}
            onChange={(enabled) => saveEmailPrefs({ enabled })}
          />
        </SettingsRow>
        <SettingsRow label={t('Comments')} value={t('In files that you own or were invited to')}>
          <Select
            label={t('Comments by email')}
            width={180}
            disabled={!emailPrefs.enabled}
            value={emailPrefs.comments}
            options={comments}
            onChange={(choice) => saveEmailPrefs({ comments: choice })}
          />
        </SettingsRow>
        <SettingsRow label={t('Invitations')} value={t('To files, folders, teams and organizations')}>
          <Select
            label={t('Invitations')}
            width={180}
            disabled={!emailPrefs.enabled}
            value={emailPrefs.invites}
            options={[
              { value: 'all', label: t('Invitations and answers') },
              { value: 'response', label: t('Answers to my requests') },
              { value: 'none', label: t('None') },
            ]}
            onChange={(invites) => saveEmailPrefs({ invites })}
          />
        </SettingsRow>
        <SettingsRow label={t('Organizations')} value={t('Requests and changes that concern you')}>
          <Switch
            label={t('Organizations')}
            disabled={!emailPrefs.enabled}
            checked={emailPrefs.workspace === 'all'}
            onChange={(on) => saveEmailPrefs({ workspace: on ? 'all' : 'none' })}
          />
        </SettingsRow>
      </SettingsSection>
      <SettingsSection title={t('Dev Mode')}>
        <SettingsRow
          label={t('Design status')}
          value={t('When designs are ready for development, completed or changed')}
        >
          <Switch
            label={t('Design status')}
            checked={data.devMode === 'status'}
            onChange={(on) => save({ devMode: on ? 'status' : 'none' })}
          />
        </SettingsRow>
      </SettingsSection>
    </>
  )
}
