/*
 * Covers both directions of MCP: servers whose tools agents can use, and apps that connect to the
 * editor's own server. The first list comes from the connectors hook and is changed through the
 * agents' api, so it is left out where there is no api. The second reads the server's state and
 * the known client apps from the agents state. Adding an entry and seeing its details happen on
 * other pages, opened by item name.
 */
import { tp } from '../../../../../shared/i18n/index.ts'
import { copyTextWithToast, IconButton, Switch, useT } from '../../../../design/index.ts'
import {
  connectorStatusText,
  runAndStoreConnectors,
  useConnectors,
} from '../../../../settings/agents/connectors/connectors.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { SettingsGroup, SettingsRow } from './rows.tsx'

/**
 * Settings for MCP servers whose tools agents can use, and for other applications that use this editor's own MCP
 * server.
 */
export function ConnectorsSection() {
  // McpServers is mounted only when the api exists. It relies on this check, because it reads the
  // api without one of its own.
  const { api } = useAgents()
  return (
    <>
      {api && <McpServers />}
      <ExternalAppConnections />
    </>
  )
}

function McpServers() {
  const t = useT()
  const agents = useAgents()
  // The note about an empty list needs both the end of loading and no error, so it can't be
  // mistaken for either state. Rows that are already known stay visible below an error.
  const { list, error, loading } = useConnectors()
  // The assertion holds because of the check in ConnectorsSection; mounting this component
  // elsewhere needs the same check.
  const update = agents.api!.updateConnector
  return (
    <SettingsGroup
      title={t('MCP servers')}
      action={
        <IconButton icon="24.plus" label={t('Add')} onClick={() => agents.openSetting('add-connector')} />
      }
    >
      {error && <p className="agent-note">{error}</p>}
      {!error && !loading && list.length === 0 && <p className="agent-note">{t('No connectors yet.')}</p>}
      {list.map((connector) => (
        <SettingsRow
          key={connector.id}
          icon="24.link"
          title={connector.name}
          about={connectorStatusText(connector)}
          dimmed={!connector.enabled}
          chevron={false}
          onOpen={() => agents.openSetting(`connector:${connector.id}`)}
        >
          <Switch
            label={t('{name} on', { name: connector.name })}
            checked={connector.enabled}
            onChange={(enabled) => void runAndStoreConnectors(() => update({ id: connector.id, enabled }))}
          />
        </SettingsRow>
      ))}
    </SettingsGroup>
  )
}

function ExternalAppConnections() {
  const t = useT()
  const agents = useAgents()
  // The url also tells whether the server runs. Without it the row says "Not running", whatever
  // the number of connections, and has no copy button.
  const { url, connections } = useAgentsState((state) => state.mcp)
  // The three states of a client are tested in order: connected wins over installed, so "Not
  // installed" needs both to be false. Only clients that aren't installed are dimmed.
  const clients = useAgentsState((state) => state.clients)
  return (
    <SettingsGroup
      title={t('Connect other apps')}
      note={t('Apps on this computer that have its token can read and edit the file in front.')}
    >
      <SettingsRow
        icon="24.link"
        title={t('MCP server')}
        about={url ? tp(connections.length, '{n} connection', '{n} connections') : t('Not running')}
        onOpen={() => agents.openSetting('mcp')}
      >
        {url && (
          <IconButton icon="24.copy" label={t('Copy URL')} onClick={() => void copyTextWithToast(url)} />
        )}
      </SettingsRow>
      {clients.map(({ id, label, connected, installed }) => (
        <SettingsRow
          key={id}
          icon="24.plugin"
          title={label}
          about={connected ? t('Connected') : installed ? t('Not connected') : t('Not installed')}
          dimmed={!installed}
          onOpen={() => agents.openSetting(`client:${id}`)}
        />
      ))}
    </SettingsGroup>
  )
}
