/*
 * Lists the connectors as links in the agents' settings, with a last link for adding one. Items
 * such as "connector:" plus the id tell `service.openSetting` which page to open.
 */
import { useT } from '../../../design/index.ts'
import { SettingsLink, SettingsLinkGroup } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { connectorStatusText, useConnectors } from './connectors.ts'

export function ConnectorsGroup({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const { list, error } = useConnectors()
  // Without an `api` the whole group is hidden; the check comes after the hooks so that their
  // order stays fixed.
  if (!service.api) return null
  return (
    <SettingsLinkGroup title={t('Connectors')} name="connectors">
      {error && <p className="settings-failure">{error}</p>}
      {list.map((connector) => {
        // A connector that is turned off is dimmed and never marked as on, even if its state is
        // still 'connected'.
        const { id, name, enabled, state } = connector
        return (
          <SettingsLink
            key={id}
            icon="24.link"
            label={name}
            status={connectorStatusText(connector)}
            dimmed={!enabled}
            on={enabled && state === 'connected'}
            item={`connector:${id}`}
            onOpen={service.openSetting}
          />
        )
      })}
      <SettingsLink
        icon="24.plus"
        label={t('Add connector')}
        item="add-connector"
        onOpen={service.openSetting}
      />
    </SettingsLinkGroup>
  )
}
