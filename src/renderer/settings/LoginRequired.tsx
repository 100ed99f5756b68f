/*
 * Shows a title, a text and, where login is available, a button that starts it. The button is
 * blocked until the account state has loaded, and shows as busy while a login runs. `multi`
 * decides which of two login calls is used.
 */
import { useState } from 'react'
import { ensureLoggedIn } from '../account/log-in.tsx'
import { useAccount } from '../account/use-account.ts'
import { Button, showToast, useT } from '../design/index.ts'
import { SettingsSection } from './SettingsSection.tsx'

/** Shown instead of a settings section that needs an account, with a button to log in. */
export function LoginRequired({ title, text }: { title: string; text: string }) {
  const t = useT()
  const { state, available, multi, run } = useAccount()
  const [busy, setBusy] = useState(false)
  const logIn = async () => {
    setBusy(true)
    // Catching the error here shows it as a toast and lets the line below run, so the button
    // doesn't stay busy after a failed login.
    await (multi ? ensureLoggedIn(null) : run('log-in')).catch(({ message }: Error) =>
      showToast({ kind: 'error', message }),
    )
    setBusy(false)
  }
  return (
    <SettingsSection title={title}>
      <p>{text}</p>
      {available && (
        <div className="settings-actions">
          <Button disabled={!state || state.loading} loading={busy} onClick={() => void logIn()}>
            {t('Log in…')}
          </Button>
        </div>
      )}
    </SettingsSection>
  )
}
