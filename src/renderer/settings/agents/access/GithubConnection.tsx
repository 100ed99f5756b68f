/*
 * Shows the GitHub part of the agents' access settings: either the connected login with a
 * disconnect button, or the ways to connect, by a pasted token and, if `deviceFlow` is set, by a
 * device code. Whether GitHub is connected comes from `view` alone; local state holds just the
 * typed token, a busy flag and the device code. Saving a token and disconnecting run through
 * `changeAccessSettings`, which stores the state they return. Device polling gets no such state
 * back, so it ends with `reloadAccessSettings`.
 */
import { useEffect, useState } from 'react'
import type { AccessState } from '../../../../shared/agents/reach/access.ts'
import { Button, Spinner, showToast, TextInput, useT } from '../../../design/index.ts'
import { openInBrowser } from '../../../files/desktop.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { Field, Subsection } from '../rows.tsx'
import { changeAccessSettings, getAccessCalls, reloadAccessSettings } from './access-settings.ts'

/**
 * The first poll also waits this long, because `setInterval` doesn't fire at once.
 */
const POLL_MS = 3000
const NEW_TOKEN_URL = 'https://github.com/settings/personal-access-tokens/new'

interface DeviceCode {
  userCode: string
  verificationUri: string
}

export function GithubConnection({ view }: { view: AccessState }) {
  const t = useT()
  const { connected, login, deviceFlow, lost } = view.github
  // This state outlives the form: the component stays mounted while the connected view shows, so a
  // token left here would reappear in the field after a disconnect.
  const [token, setToken] = useState('')
  const [busy, setBusy] = useState(false)
  const connect = async () => {
    setBusy(true)
    // A failed call resolves to false instead of rejecting, so the busy flag is cleared on the
    // next line in both cases.
    const isConnected = await changeAccessSettings((calls) => calls.githubToken({ token: token.trim() }))
    setBusy(false)
    // keep the token after a failed connection: GitHub shows it only once, and the user can retry with it
    if (isConnected) setToken('')
  }
  if (connected)
    return (
      <Subsection title={t('Connection')}>
        <Field label={t('Status')}>
          {t('Connected as {login}', { login: login ? `@${login}` : 'GitHub' })}
        </Field>
        <div className="settings-actions">
          <Button onClick={() => void changeAccessSettings((calls) => calls.githubDisconnect())}>
            {t('Disconnect')}
          </Button>
        </div>
      </Subsection>
    )
  return (
    <Subsection title={t('Connection')}>
      <Field label={t('Status')}>
        {lost ? t('Connect again: your system’s key store no longer opens the token') : t('Not connected')}
      </Field>
      {deviceFlow && <GithubDeviceSignIn />}
      <p>
        {deviceFlow
          ? t(
              'Or use a fine-grained token, read-only: Repository access — the repositories you want; Permissions — Contents: Read-only and Metadata: Read-only.',
            )
          : t(
              'Use a fine-grained token, read-only: Repository access — the repositories you want; Permissions — Contents: Read-only and Metadata: Read-only.',
            )}
      </p>
      <form
        className="settings-line"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          if (token.trim()) void connect()
        }}
      >
        <TextInput label={t('Token')} placeholder="github_pat_…" secret value={token} onChange={setToken} />
        <Button type="submit" loading={busy} disabled={!token.trim()}>
          {t('Connect')}
        </Button>
      </form>
      <div className="settings-actions">
        <Button variant="link" onClick={() => openInBrowser(NEW_TOKEN_URL)}>
          {t('Create a token on GitHub')}
        </Button>
      </div>
    </Subsection>
  )
}

/**
 * Signs in by GitHub's device flow: the user enters a code on GitHub, and this component polls until that is
 * done.
 */
function GithubDeviceSignIn() {
  const t = useT()
  const [code, setCode] = useState<DeviceCode | null>(null)
  // Each new code starts its own polling, and the cleanup ends it when the code is cleared or the
  // component unmounts.
  useEffect(() => {
    if (!code) return undefined
    // The interval doesn't wait for responses, so a poll slower than 3000 ms overlaps the next
    // one. This flag lets the first final answer win; later ones, and those arriving after the
    // cleanup, are dropped, so the user sees one toast at most.
    let isWaiting = true
    const poll = async () => {
      // a failed poll, such as a short network outage, doesn't end the sign-in
      const { state } = await getAccessCalls()!
        .githubDevicePoll()
        .catch(() => ({ state: 'pending' as const }))
      if (!isWaiting || state === 'pending') return
      isWaiting = false
      setCode(null)
      if (state === 'connected') await reloadAccessSettings()
      else
        showToast({
          kind: 'error',
          message:
            state === 'denied' ? t('GitHub sign-in was cancelled.') : t('The code expired. Try again.'),
        })
    }
    const timer = setInterval(() => void poll(), POLL_MS)
    return () => {
      isWaiting = false
      clearInterval(timer)
    }
  }, [code, t])
  const start = async () => {
    // On failure the error is shown and `done` is falsy, so no code is set and the start button
    // stays for another try.
    const done = await runOrShowError(() => getAccessCalls()!.githubDeviceStart())
    if (done) setCode(done.value)
  }
  if (!code)
    return (
      <div className="settings-actions">
        <Button variant="primary" onClick={() => void start()}>
          {t('Connect with GitHub')}
        </Button>
      </div>
    )
  const open = async () => {
    // Copying comes first because browsers can reject a clipboard write once the page has lost
    // focus. A rejected write is ignored: GitHub still opens, and the code stays on screen to be
    // typed by hand.
    await navigator.clipboard.writeText(code.userCode).catch(() => {})
    openInBrowser(code.verificationUri)
  }
  return (
    <>
      <p>{t('Enter this code on GitHub:')}</p>
      <div className="settings-actions">
        <code className="agents-code">{code.userCode}</code>
        <Button onClick={() => void open()}>{t('Copy code and open GitHub')}</Button>
        <Spinner />
      </div>
    </>
  )
}
