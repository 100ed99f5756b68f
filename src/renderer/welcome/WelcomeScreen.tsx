import { useEffect, useState } from 'react'
import type { AccountCalls } from '../../shared/account/calls.ts'
import type { AccountState } from '../../shared/account/state.ts'
import { t } from '../../shared/i18n/index.ts'
import { isDesktopAccount } from '../account/account-bridge.ts'
import { signInErrorMessage } from '../account/account-menu.ts'
import { ServerDialog } from '../account/ServerDialog.tsx'
import { type LoginMethod, Welcome } from './Welcome.tsx'

interface WelcomeScreenProps {
  account: AccountCalls
  version?: string
  /** The error message if the user tried to log in on the service's own page and was sent back here after a failure. */
  initialError?: string | null
}

/** The login page. `account` logs the user in, either in the desktop application or in a browser. */
export function WelcomeScreen({ account, version, initialError = null }: WelcomeScreenProps) {
  const [state, setState] = useState<AccountState | null>(null)
  const [method, setMethod] = useState<LoginMethod | null>(null)
  const [error, setError] = useState(initialError)
  const [choosesServer, setChoosesServer] = useState(false)
  useEffect(() => {
    let isWanted = true
    account.get().then(
      (state) => isWanted && setState(state),
      () => {},
    )
    const stop = account.onChanged(setState)
    return () => {
      isWanted = false
      stop()
    }
  }, [account])

  async function signIn(method: LoginMethod) {
    setMethod(method)
    setError(null)
    const before = state
    if (state) setState({ ...state, signingIn: true })
    try {
      const result = await account.signIn({ method })
      setState(result.state)
      setError(signInErrorMessage(result))
    } catch {
      // go back to the previous state: this page would otherwise show that it is still waiting for the login
      setState(before)
      setError(t('Couldn’t log in. Try again.'))
    }
  }
  const cancel = async () => setState(await account.cancelSignIn())
  const desktop = isDesktopAccount(account) ? account : null

  return (
    <>
      <Welcome
        state={state}
        method={method}
        error={error}
        version={version}
        onSignIn={signIn}
        onCancel={cancel}
        onServer={desktop ? () => setChoosesServer(true) : undefined}
        onWithout={desktop ? () => void desktop.disconnect() : undefined}
      />
      {choosesServer && <ServerDialog server={state?.server} onClose={() => setChoosesServer(false)} />}
    </>
  )
}
