import { useAccount } from '../account/use-account.ts'
import { Button, useT } from '../design/index.ts'
import { getBridge, openInBrowser } from '../files/desktop.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { SettingsSection } from './SettingsSection.tsx'
import { TwoFactorSettings } from './TwoFactorSettings.tsx'
import { useProfile } from './use-profile.ts'

const GOOGLE_PASSWORD_URL = 'https://myaccount.google.com/signinoptions/password'

/**
 * Returns the URL of the cloud service's page for forgotten passwords, which emails the user a link. The page is part
 * of the login flow and requires a challenge. No login follows here, so the challenge is a dummy.
 */
function forgotPasswordUrl(server: string): string {
  const page = new URL('/auth/login', server)
  const back: Record<string, string> = getBridge() ? { callback: 'quorix' } : { return: location.href }
  const flow = { ...back, state: 'settings', challenge: '0'.repeat(43), show: 'forgot' }
  page.search = new URLSearchParams(flow).toString()
  return page.href
}

export function PasswordSection() {
  const t = useT()
  const { state } = useAccount()
  const { profile, error, load } = useProfile()
  // wait for the profile: it says which provider manages the password
  if (!profile)
    return (
      <SettingsSection title={t('Password')} name="password">
        <LoadingOrError error={error} onRetry={load} />
      </SettingsSection>
    )
  const { provider } = profile
  const server = state?.server
  const page = provider === 'password' && server ? forgotPasswordUrl(server) : GOOGLE_PASSWORD_URL
  const note = {
    google: t('Managed by Google. You log in with your Google account, so its password is changed there.'),
    dev: t('A development account has no password.'),
    saml: t('Managed by your organization. You log in through its own sign-in page.'),
    password: t('Opens a page that emails you a link to choose a new password.'),
  }[provider]
  return (
    <SettingsSection title={t('Password')} name="password">
      {(provider === 'google' || provider === 'password') && (
        <div className="settings-actions">
          <Button onClick={() => openInBrowser(page)}>{t('Change password')}</Button>
        </div>
      )}
      <p>{note}</p>
      <TwoFactorSettings />
    </SettingsSection>
  )
}
