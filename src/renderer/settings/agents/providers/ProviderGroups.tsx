import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import { Spinner, useT } from '../../../design/index.ts'
import { Group, Row2 } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSetup } from '../use-setup.ts'
import { isAbsent, isCustom, isServer, stateText } from './status.ts'

/**
 * Lists everything that can run AI chats: agents and model servers found on this device, and servers that the user
 * added.
 */
export function ProviderGroups({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const { providers, providersLoading } = useSetup(service)
  const row = (provider: ProviderInfo) => {
    const status = stateText(provider)
    return (
      <Row2
        key={provider.id}
        icon={isServer(provider) ? '24.package' : '24.agents'}
        agent={provider.id}
        label={provider.label}
        status={t(status)}
        on={status === 'Connected'}
        dimmed={isCustom(provider) ? !provider.available : isAbsent(status)}
        item={`provider:${provider.id}`}
        onOpen={service.openSetting}
      />
    )
  }
  return (
    <>
      <Group title={t('On this computer')} name="providers">
        {providersLoading && providers.length === 0 && (
          <p className="settings-actions">
            <Spinner /> {t('Looking for agents…')}
          </p>
        )}
        {providers.filter((provider) => !isCustom(provider)).map(row)}
      </Group>
      <Group title={t('Servers')} name="servers">
        {providers.filter(isCustom).map(row)}
        <Row2 icon="24.plus" label={t('Add a server')} item="add-server" onOpen={service.openSetting} />
      </Group>
    </>
  )
}
