/*
 * Shows one provider, which is an agent or a model server, with its status, details and the
 * actions that fit its state. Most of the page follows from `providerStatusText` and `auth`, so an
 * action doesn't patch the page itself: it calls the API and then refreshes the service's data.
 * `run` does this for signing in and out, testing and removing, and allows one of them at a time.
 * `InstallButton` has its own busy state and a dialog for confirming the command.
 */
import { useState } from 'react'
import type { ProviderInfo, ProviderTest } from '../../../../shared/agents/providers.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { Button, Dialog, ignoreDoubleClick, showToast, useT } from '../../../design/index.ts'
import { openInBrowser } from '../../../files/desktop.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { DescriptionWithLink, Field, PathText, StatusDot } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { usePolling } from '../use-polling.ts'
import { useSetup } from '../use-setup.ts'
import { ProviderModelSelect } from './ProviderModelSelect.tsx'
import { isAddedByUser, isModelServer, providerStatusText } from './status.ts'

/**
 * In milliseconds, so the state is asked for every 2 seconds during a sign-in.
 */
const SIGN_IN_POLL_MS = 2000

interface ProviderPageProps {
  service: AgentSettingsService
  provider: ProviderInfo
}

export function ProviderPage({ service, provider }: ProviderPageProps) {
  const t = useT()
  const { settings } = useSetup(service)
  // Names the action that is running, such as "test", or is null. The button with that name shows
  // the loading state, and the others made by `actionButton` are disabled.
  const [busy, setBusy] = useState<string | null>(null)
  // Result of the last test, kept only while this page is mounted. Null means that no test has
  // finished yet, and no result is shown.
  const [tested, setTested] = useState<ProviderTest | null>(null)
  const { id, label: name, auth, detail, available, install, note } = provider
  const api = service.api!
  // English text that is compared with literals such as "Key refused" below, so translate it only
  // where it is shown.
  const status = providerStatusText(provider)
  const isSigningIn = auth?.state === 'signing-in'

  // The user finishes signing in outside this page, so the page has to ask for the new state.
  // Polling depends on `isSigningIn` and ends once a refresh brings another state.
  usePolling(isSigningIn, SIGN_IN_POLL_MS, () => service.refreshProvidersAndSettings())

  // `step` has to handle its own errors, as the steps below do. If it rejected, `setBusy(null)`
  // would not run and the action buttons would stay disabled. The refresh comes before that line,
  // so the buttons stay locked until the new state is there.
  const run = async (what: string, step: () => Promise<unknown>) => {
    setBusy(what)
    await step()
    await service.refreshProvidersAndSettings().catch(() => {})
    setBusy(null)
  }
  // `what` must differ between the buttons, because it decides which of them shows the loading
  // state.
  const actionButton = (what: string, label: string, step: () => Promise<unknown>, primary = false) => (
    <Button
      variant={primary ? 'primary' : 'secondary'}
      loading={busy === what}
      disabled={busy !== null}
      // this button may disappear after the click, and "Remove" moves into its place: the second click of a double
      // click must not press it
      onClick={ignoreDoubleClick(() => void run(what, step))}
    >
      {label}
    </Button>
  )
  // Returns a step for `run` instead of calling the API at once.
  const signInOrOut = (call: 'signIn' | 'signOut') => async () => {
    const done = await runOrShowError(() => api[call]({ providerId: id }))
    // The detail of a sign-in that is still going on isn't shown as a message, because the page
    // itself shows `auth.detail` then. If the call failed, `done` is null and `told` is undefined,
    // so no second message follows the error.
    const told = done?.value.state !== 'signing-in' && done?.value.detail
    if (told) showToast({ message: told })
  }
  // A rejected call becomes a failed test result, so the error appears on the page like that of a
  // test that ran and failed.
  const test = async () =>
    setTested(
      await api.test({ providerId: id }).catch((error: Error) => ({
        ok: false,
        models: [],
        error: error.message,
      })),
    )
  // Closes the page only if the server was removed. This happens within `run`, so the refresh that
  // drops the server from the list comes afterwards.
  const remove = async () => {
    if (await runOrShowError(() => api.removeServer({ id }))) service.openSetting(null)
  }
  return (
    <>
      {note && <p className="agents-note">{note}</p>}
      <Field label={t('Status')}>
        <StatusDot on={status === 'Connected'} />
        {t(status)}
      </Field>
      {detail && (
        <Field label={isModelServer(provider) ? t('Address') : t('Program')}>
          {isModelServer(provider) ? (
            <code className="agents-code">{detail}</code>
          ) : (
            <PathText path={detail} />
          )}
        </Field>
      )}
      {status === 'Key refused' && (
        <p className="agents-note">{t('For another key, remove this server and add it again.')}</p>
      )}
      {auth?.account && <Field label={t('Account')}>{auth.account}</Field>}
      {auth?.plan && <Field label={t('Plan')}>{auth.plan}</Field>}
      {available && <ProviderModelSelect service={service} provider={provider} />}
      {auth?.detail && auth.state !== 'connected' && <p className="agents-note">{auth.detail}</p>}
      <div className="settings-actions">
        {status === 'Not installed' && <InstallButton service={service} provider={provider} />}
        {auth?.state === 'signed-out' && actionButton('sign-in', t('Sign in'), signInOrOut('signIn'), true)}
        {isSigningIn && auth.url && (
          <Button onClick={() => openInBrowser(auth.url!)}>{t('Open the sign-in page')}</Button>
        )}
        {status === 'Not running' && install && !isAddedByUser(provider) && (
          <Button onClick={() => openInBrowser(install.page)}>{t('Get {name}', { name })}</Button>
        )}
        {available && settings.providerId !== id && (
          <Button onClick={() => void runOrShowError(() => service.setDefaultProvider(id))}>
            {t('Use in new chats')}
          </Button>
        )}
        {status !== 'Not installed' && actionButton('test', t('Test'), test)}
        {auth?.state === 'connected' && actionButton('sign-out', t('Sign out'), signInOrOut('signOut'))}
        {isAddedByUser(provider) && actionButton('remove', t('Remove'), remove)}
      </div>
      {tested && (
        <p role="status" className={tested.ok ? undefined : 'settings-failure'} data-agents-test={tested.ok}>
          {testResultText(provider, tested, t)}
        </p>
      )}
      {available && settings.providerId === id && (
        <p className="agents-note">{t('New chats begin with this agent.')}</p>
      )}
      {isModelServer(provider) && (
        <p className="agents-note">
          {t(
            'Chats need a model with a context of about 64,000 tokens: the design tools alone fill a good part of a smaller one.',
          )}
        </p>
      )}
      <DescriptionWithLink page={isAddedByUser(provider) ? undefined : install?.page} label={name} />
    </>
  )
}

function testResultText(
  provider: ProviderInfo,
  { ok, error, version, models }: ProviderTest,
  t: (text: string) => string,
) {
  // A failure comes first, for both kinds of provider. An empty error text falls back to "Failed".
  if (!ok) return error || t('Failed')
  // `filter` drops a missing version along with its separator: "Ready · 1.2" with a version, just
  // "Ready" without one.
  if (!isModelServer(provider)) return [t('Ready'), version].filter(Boolean).join(' · ')
  // A model server reports how many models it has instead of a version, such as "Connected · 3
  // models".
  return `${t('Connected')} · ${tp(models.length, '{n} model', '{n} models')}`
}

/**
 * A button that installs an agent with its vendor's own installer. The user first sees the command and has to confirm
 * it.
 */
function InstallButton({ service, provider }: ProviderPageProps) {
  const t = useT()
  const [asking, setAsking] = useState(false)
  const [busy, setBusy] = useState(false)
  const { id, label: name, install } = provider
  // Called by the dialog's button, or directly if there is no command to confirm. The dialog
  // closes first, and the progress then shows on the page's own button.
  const run = async () => {
    setAsking(false)
    setBusy(true)
    const done = await runOrShowError(() => service.api!.install({ providerId: id }), {
      as: (error) => error || t("Couldn't install {name}", { name }),
    })
    // `done` is null if the call failed and its error was already shown. The defaults then give
    // `ok` as false, and the check of `done` below prevents a second message.
    const { ok = false, opened, error } = done?.value ?? {}
    if (ok)
      showToast({
        message:
          opened === 'page' ? t('Opened {name}’s download page', { name }) : t('{name} installed', { name }),
      })
    else if (done) showToast({ kind: 'error', message: error || t("Couldn't install {name}", { name }) })
    // A successful install can change the provider's status, and with it whether this button is
    // shown at all.
    if (ok) await service.refreshProvidersAndSettings().catch(() => {})
    setBusy(false)
  }
  return (
    <>
      <Button
        variant="primary"
        loading={busy}
        onClick={() => (install?.command ? setAsking(true) : void run())}
      >
        {t('Install')}
      </Button>
      <Dialog
        title={t('Install {name}?', { name })}
        size="small"
        open={asking}
        onClose={() => setAsking(false)}
        footer={
          <>
            <Button onClick={() => setAsking(false)}>{t('Cancel')}</Button>
            <Button variant="primary" data-autofocus="" onClick={() => void run()}>
              {t('Install')}
            </Button>
          </>
        }
      >
        <div className="agents-page">
          <p>{t('This runs the maker’s own installer on your computer:')}</p>
          <p className="agents-code">{install?.command}</p>
        </div>
      </Dialog>
    </>
  )
}
