/*
 * Shows how other apps on this device connect to the MCP server: a group of rows for the settings
 * list, a page for the server and a page for one app. The group and the server page read their
 * data with `useSetup`, while the app page gets its `client` as a prop. A row passes an id such as
 * "mcp" or "client:" plus the app's id to `service.openSetting`, and `agentSettingsPage` maps such
 * ids to the two pages. Connecting and disconnecting go through `service.api`, and a refresh of
 * the service's data follows.
 */
import { useState } from 'react'
import type { ConnectableApp } from '../../../shared/agents/calls.ts'
import { tp } from '../../../shared/i18n/index.ts'
import { Banner, Button, copyTextWithToast, ignoreDoubleClick, showToast, useT } from '../../design/index.ts'
import { runOrShowError } from '../../load-and-run.ts'
import {
  DescriptionWithLink,
  Field,
  PathText,
  SettingsLink,
  SettingsLinkGroup,
  StatusDot,
  shortenHomePath,
} from './rows.tsx'
import type { AgentSettingsService } from './service.ts'
import { useSetup } from './use-setup.ts'

interface ServiceProps {
  service: AgentSettingsService
}

/**
 * The order of the checks matters: an app that is connected but has `holdsToken` set reads
 * "Connect again", not "Connected". The result is an English text, which the callers pass to `t`.
 */
function appStatusText({ connected, installed, holdsToken }: ConnectableApp): string {
  if (holdsToken) return 'Connect again'
  if (connected) return 'Connected'
  return installed ? 'Not connected' : 'Not installed'
}

/** Lists other applications on this device that can connect to the MCP server to read and edit the open file. */
export function ConnectableAppsGroup({ service }: ServiceProps) {
  const t = useT()
  const { mcp, clients } = useSetup(service)
  // Counts connections, not apps: one app with two connections adds 2. The server's row shows the
  // number only while `mcp.url` is set.
  const count = mcp.connections.length
  return (
    <SettingsLinkGroup title={t('Connect other apps')} name="mcp">
      <SettingsLink
        icon="24.link"
        label={t('MCP server')}
        item="mcp"
        onOpen={service.openSetting}
        on={count > 0}
        status={mcp.url ? tp(count, '{n} connection', '{n} connections') : t('Not running')}
      />
      {clients.map((client) => (
        <SettingsLink
          key={client.id}
          icon="24.plugin"
          agent={client.id}
          label={client.label}
          onOpen={service.openSetting}
          item={`client:${client.id}`}
          on={client.connected && !client.holdsToken}
          dimmed={!client.installed}
          status={t(appStatusText(client))}
        />
      ))}
    </SettingsLinkGroup>
  )
}

export function McpServerPage({ service }: ServiceProps) {
  const t = useT()
  // Several connections can have the same client, so the names go through a `Set` below:
  // connections of A, A and B are shown as "A, B". Without connections the joined text is empty,
  // and "None" takes its place.
  const { url, connections } = useSetup(service).mcp
  return (
    <>
      <Field label={t('Address')}>
        {url ? <code className="agents-code">{url}</code> : t('Not running')}
        {url && (
          <Button icon="24.copy.small" onClick={() => void copyTextWithToast(url)}>
            {t('Copy URL')}
          </Button>
        )}
      </Field>
      <Field label={t('Connections')}>
        {[...new Set(connections.map(({ client }) => client))].join(', ') || t('None')}
      </Field>
      <DescriptionWithLink text="Apps on this computer that have its token can read and edit the file in front. Connect them from the list." />
    </>
  )
}

export function ConnectableAppPage({ service, client }: ServiceProps & { client: ConnectableApp }) {
  const t = useT()
  const { api } = service
  const { id, label: name, installed, configPath, holdsToken = false } = client
  // An app with `holdsToken` counts as not connected here, so that the page offers "Connect
  // again". "Disconnect" is shown for it too, because the condition of that button also checks
  // `holdsToken`.
  const connected = client.connected && !holdsToken
  const [busy, setBusy] = useState(false)
  // `call` is both the name of the API method and what decides on the success message. `done` is
  // null if the call itself failed, and the user has then seen the error. Otherwise `value.ok`
  // tells whether the change was made.
  const change = async (call: 'connect' | 'disconnect') => {
    setBusy(true)
    const done = await runOrShowError(() => api![call]({ client: id }))
    // if the user cancelled, there is no error to show
    if (done && !done.value.ok && done.value.error) showToast({ kind: 'error', message: done.value.error })
    // Only a new connection gets a message, since the other app may need a restart. After a
    // disconnect, the refreshed status is the feedback.
    if (done?.value.ok && call === 'connect')
      showToast({
        message: done.value.backup
          ? t('Connected {name} (the old config was kept as a backup). Restart it if it was open.', { name })
          : t('Connected {name}. Restart it if it was open.', { name }),
      })
    // Runs after a failed or cancelled change too. A failed refresh is swallowed because
    // `setBusy(false)` still has to run; otherwise the buttons would go on loading.
    await service.refreshMcpAndClients().catch(() => {})
    setBusy(false)
  }
  const copy = async () => {
    // The config is fetched at the click and only copied, so the user has to paste it. The path in
    // the message comes with the text and is not taken from `configPath`.
    const { path, text } = await api!.clientConfig({ client: id })
    await copyTextWithToast(text, t('Copied — paste it into {path}', { path: shortenHomePath(path) }))
  }
  return (
    <>
      <Field label={t('Status')}>
        <StatusDot on={connected} />
        {t(appStatusText(client))}
      </Field>
      <Field label={t('Config')}>
        <PathText path={configPath} />
      </Field>
      {holdsToken && (
        <Banner tone="warning">
          {t(
            'This app’s address and access token stand in {name}’s config. Whoever reads them there, or listens at that address while Mirelo is closed, gets in. Connect again to end that token.',
            { name },
          )}
        </Banner>
      )}
      <div className="settings-actions">
        {!connected && (
          <Button
            variant="primary"
            loading={busy}
            disabled={!installed}
            onClick={ignoreDoubleClick(() => void change('connect'))}
          >
            {holdsToken ? t('Connect again') : t('Connect to {name}', { name })}
          </Button>
        )}
        {(connected || holdsToken) && (
          <Button loading={busy} onClick={ignoreDoubleClick(() => void change('disconnect'))}>
            {t('Disconnect')}
          </Button>
        )}
        <Button onClick={() => void copy().catch(() => {})}>{t('Copy config')}</Button>
      </div>
      <p className="agents-note">
        {t(
          'Connect adds this app’s MCP server to {name}’s config, so {name} can read and edit the file in front. Restart {name} after connecting.',
          { name },
        )}
      </p>
    </>
  )
}
