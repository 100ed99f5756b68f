/*
 * Draws the providers as two groups of rows, one for this computer and one for servers that the
 * user added. `isAddedByUser` splits the list, so each provider lands in exactly one group. Both
 * groups build their rows with the same function, and a click opens the provider's page through
 * `service.openSetting`. The second group ends with a row for adding another server.
 */
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import { Spinner, useT } from '../../../design/index.ts'
import { SettingsLink, SettingsLinkGroup } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSetup } from '../use-setup.ts'
import { isAddedByUser, isModelServer, isUnavailableStatus, providerStatusText } from './status.ts'

/**
 * Lists everything that can run AI chats: agents and model servers found on this device, and servers that the user
 * added.
 */
export function ProviderGroups({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const { providers, providersLoading } = useSetup(service)
  const row = (provider: ProviderInfo) => {
    // Stays in English here because it is compared with "Connected" and passed to
    // `isUnavailableStatus`. Only the text on the row is translated.
    const status = providerStatusText(provider)
    return (
      <SettingsLink
        key={provider.id}
        icon={isModelServer(provider) ? '24.package' : '24.agents'}
        agent={provider.id}
        label={provider.label}
        status={t(status)}
        on={status === 'Connected'}
        dimmed={isAddedByUser(provider) ? !provider.available : isUnavailableStatus(status)}
        item={`provider:${provider.id}`}
        onOpen={service.openSetting}
      />
    )
  }
  // The spinner needs an empty list as well as `providersLoading`, so loading again doesn't put it
  // above rows that are already there.
  return (
    <>
      <SettingsLinkGroup title={t('On this computer')} name="providers">
        {providersLoading && providers.length === 0 && (
          <p className="settings-actions">
            <Spinner /> {t('Looking for agents…')}
          </p>
        )}
        {providers.filter((provider) => !isAddedByUser(provider)).map(row)}
      </SettingsLinkGroup>
      <SettingsLinkGroup title={t('Servers')} name="servers">
        {providers.filter(isAddedByUser).map(row)}
        <SettingsLink
          icon="24.plus"
          label={t('Add a server')}
          item="add-server"
          onOpen={service.openSetting}
        />
      </SettingsLinkGroup>
    </>
  )
}
