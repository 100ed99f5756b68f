import type { AccountState } from '../../shared/account/state.ts'
import { LogInAddress } from '../account/LogInAddress.tsx'
import { welcomeScreenFor } from '../boot/welcome-state.ts'
import { Banner, Button, Icon, Spinner, useT } from '../design/index.ts'
import './welcome.css'

export type LoginMethod = 'google' | 'sso'

const WELCOME_TEXT = {
  title: 'Welcome to Mirelo',
  line: 'Log in to open your files and start designing.',
  google: 'Log in with Google',
  any: 'Log in',
  sso: 'Log in with SSO',
  waitingGoogle: 'Waiting for Google…',
  waitingAny: 'Waiting for the browser…',
  waitingSso: 'Waiting for single sign-on…',
  waitingNote: 'Finish logging in in the window that opened.',
  cancel: 'Cancel',
} as const

interface WelcomeProps {
  state: AccountState | null
  method: LoginMethod | null
  error: string | null
  version?: string
  onSignIn: (method: LoginMethod) => void
  onCancel: () => void
  /** Lets the user choose another server, for example because the current one no longer exists. */
  onServer?: () => void
  /** Continues without an account. Files on this device can be opened without one. */
  onWithout?: () => void
}

export function Welcome({ state, method, error, version, onSignIn, onCancel, ...ways }: WelcomeProps) {
  const t = useT()
  const screen = welcomeScreenFor(state)
  const waiting = state?.google ? WELCOME_TEXT.waitingGoogle : WELCOME_TEXT.waitingAny
  const reason = state?.wentIdle
    ? t('You were logged out because you were inactive.')
    : state?.notKept &&
      t('You were logged out when Mirelo quit: your system has no key store to keep you logged in.')
  return (
    <main className="welcome" data-welcome={screen}>
      <div className="welcome-column">
        <span className="welcome-logo">
          <Icon name="24.mirelo" size={48} label="Mirelo" />
        </span>
        {screen !== 'splash' && (
          <>
            <p className="welcome-wordmark">Mirelo</p>
            <h1>{t(WELCOME_TEXT.title)}</h1>
          </>
        )}
        {screen === 'welcome' && (
          <>
            <p className="welcome-quiet">{t(WELCOME_TEXT.line)}</p>
            <Button
              variant="primary"
              size="large"
              fullWidth
              data-welcome-google=""
              onClick={() => onSignIn('google')}
            >
              {t(state?.google ? WELCOME_TEXT.google : WELCOME_TEXT.any)}
            </Button>
            <Button variant="link" data-welcome-sso="" onClick={() => onSignIn('sso')}>
              {t(WELCOME_TEXT.sso)}
            </Button>
            {reason && error === null && <Banner tone="warning">{reason}</Banner>}
            {error !== null && (
              <Banner tone="danger" data-welcome-error="">
                {error}
              </Banner>
            )}
          </>
        )}
        {screen === 'signing-in' && (
          <div className="welcome-waiting" data-welcome-waiting="" role="status">
            <Spinner size={24} />
            <p>{t(method === 'sso' ? WELCOME_TEXT.waitingSso : waiting)}</p>
            <p className="welcome-quiet">{t(WELCOME_TEXT.waitingNote)}</p>
            <LogInAddress address={state?.logInAddress} />
            <Button size="large" data-welcome-cancel="" onClick={onCancel}>
              {t(WELCOME_TEXT.cancel)}
            </Button>
          </div>
        )}
      </div>
      {screen !== 'splash' && (
        <footer>
          {screen === 'welcome' && ways.onServer && (
            <Button variant="ghost" data-welcome-server="" onClick={ways.onServer}>
              {t('Use another server…')}
            </Button>
          )}
          {screen === 'welcome' && ways.onWithout && (
            <Button variant="ghost" data-welcome-without="" onClick={ways.onWithout}>
              {t('Continue without an account')}
            </Button>
          )}
          <span>{version ? `Mirelo ${version}` : 'Mirelo'}</span>
        </footer>
      )}
    </main>
  )
}
