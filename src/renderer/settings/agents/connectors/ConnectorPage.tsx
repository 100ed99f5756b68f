/*
 * Shows one connector: its status, address or command, the actions for it and a policy for each of
 * its tools. `ConnectorPage` finds the connector in the shared list by id, and `ConnectorDetails`
 * draws it and keeps only the name of the running action as state. Changes go through the
 * `runAndStore…` helpers and `testConnector`, and the page follows the list from `useConnectors`.
 */
import { useState } from 'react'
import type { ConnectorView, ToolPolicy } from '../../../../shared/agents/connectors.ts'
import { Button, ignoreDoubleClick, Select, Spinner, Switch, useT } from '../../../design/index.ts'
import { Field, StatusDot, Subsection } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import {
  connectorStatusText,
  runAndStoreConnector,
  runAndStoreConnectors,
  testConnector,
  useConnectors,
} from './connectors.ts'

interface ConnectorPageProps {
  service: AgentSettingsService
  id: string
}

export function ConnectorPage({ service, id }: ConnectorPageProps) {
  const t = useT()
  const { list, loading } = useConnectors()
  // Looked up on each render, so the page follows changes to the list, including a removal made
  // elsewhere.
  const connector = list.find((each) => each.id === id)
  // An id that isn't found may just mean that the list hasn't loaded yet, so `loading` decides
  // between the spinner and the message.
  if (!connector) return loading ? <Spinner /> : <p>{t('This connector isn’t listed any more.')}</p>
  return <ConnectorDetails service={service} connector={connector} />
}

/**
 * For display only. The command "npx" with the arguments "-y" and "server" reads "npx -y server";
 * arguments containing spaces get no quotes, so this text can't be split back reliably.
 */
const connectorTarget = ({ transport }: ConnectorView): string =>
  transport.kind === 'http' ? transport.url : [transport.command, ...transport.args].join(' ')

/**
 * The switch and the tool policies save directly, without `run`, so they don't block the buttons.
 * A policy change sends just the entry of the tool concerned.
 */
function ConnectorDetails({
  service,
  connector,
}: {
  service: AgentSettingsService
  connector: ConnectorView
}) {
  const t = useT()
  // Holds the name of the running action, not a boolean: that button shows the progress while all
  // the action buttons are disabled.
  const [busy, setBusy] = useState<string | null>(null)
  const { id, name, enabled, state, error, tools, transport } = connector
  const api = service.api!
  // Steps report failure by resolving to false. One that rejected would skip the last line and
  // leave the buttons disabled.
  const run = async (what: string, step: () => Promise<boolean>) => {
    setBusy(what)
    await step()
    setBusy(null)
  }
  // A plain function, not a component: a component type created here would be new on each render,
  // and React would remount the buttons each time.
  const actionButton = (what: string, label: string, step: () => Promise<boolean>, primary = false) => (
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
  // Leaves the page only after a successful removal; otherwise the connector stays open.
  const remove = async () => {
    const done = await runAndStoreConnectors(() => api.removeConnector({ id }))
    if (done) service.openSetting(null)
    return done
  }
  // Sign-in applies to HTTP connectors only, and the `kind` check comes first so that TypeScript
  // allows reading `signedIn`.
  const isSignedIn = transport.kind === 'http' && transport.signedIn === true
  return (
    <>
      <Field label={t('Name')}>{name}</Field>
      <Field label={t('Status')}>
        <StatusDot on={enabled && state === 'connected'} />
        {connectorStatusText(connector)}
      </Field>
      <Field label={transport.kind === 'http' ? t('Address') : t('Command')}>
        <code className="agents-code">{connectorTarget(connector)}</code>
      </Field>
      <Field label={t('Chats may use it')}>
        <Switch
          label={t('Chats may use it')}
          checked={enabled}
          onChange={(on) => void runAndStoreConnectors(() => api.updateConnector({ id, enabled: on }))}
        />
      </Field>
      {error && <p className="settings-failure">{error}</p>}
      <div className="settings-actions">
        {state === 'sign-in' &&
          actionButton(
            'sign-in',
            t('Sign in'),
            () => runAndStoreConnector(() => api.signInConnector({ id })),
            true,
          )}
        {actionButton('test', t('Test'), () => testConnector(id))}
        {isSignedIn &&
          actionButton('sign-out', t('Sign out'), () =>
            runAndStoreConnectors(() => api.signOutConnector({ id })),
          )}
        {actionButton('remove', t('Remove'), remove)}
      </div>
      {tools.length > 0 && (
        <Subsection
          title={t('Tools')}
          note={t('“Always allow” lets agents use a tool without asking, whatever they send with it.')}
        >
          {tools.map((tool) => (
            <div key={tool.name} className="agents-line" title={tool.description}>
              <span>{tool.name}</span>
              <Select<ToolPolicy>
                label={tool.name}
                width={130}
                value={tool.policy}
                options={[
                  { value: 'ask', label: t('Ask each time') },
                  { value: 'allow', label: t('Always allow') },
                  { value: 'off', label: t('Off') },
                ]}
                onChange={(policy) =>
                  void runAndStoreConnectors(() =>
                    api.updateConnector({ id, policies: { [tool.name]: policy } }),
                  )
                }
              />
            </div>
          ))}
        </Subsection>
      )}
    </>
  )
}
