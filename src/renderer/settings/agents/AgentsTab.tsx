import { useEffect, useState } from 'react'
import { Button, Spinner, useT } from '../../design/index.ts'
import { attempt } from '../../reads.ts'
import { AccessGroup } from './access/pages.tsx'
import { ConnectorsGroup } from './connectors/ConnectorsGroup.tsx'
import { McpGroup } from './mcp.tsx'
import { settingsPageOf } from './pages.tsx'
import { ProviderGroups } from './providers/ProviderGroups.tsx'
import { Bar } from './rows.tsx'
import { type AgentSettingsService, AgentSetupService, setupApi } from './service.ts'
import { SkillsGroup } from './skills/SkillsGroup.tsx'
import { StudioGroup } from './team/ManagerPage.tsx'
import { TeamGroup } from './team/TeamSection.tsx'
import { useSetup } from './use-setup.ts'

export function AgentsTab() {
  const t = useT()
  const [service] = useState(() => new AgentSetupService())
  useEffect(() => service.start(), [service])
  if (!setupApi()) return <p className="settings-quiet">{t('Agents run in the desktop app.')}</p>
  return <AgentSettings service={service} />
}

interface ServiceProps {
  service: AgentSettingsService
}

/** Shows the list of all agent settings, or the settings page opened from it. */
export function AgentSettings({ service }: ServiceProps) {
  const { settingsItem } = useSetup(service)
  useEffect(() => {
    service.refreshSetup().catch((error) => console.warn('[agents]', error))
  }, [service])
  return settingsItem === null ? (
    <SettingsList service={service} />
  ) : (
    <SettingsPage key={settingsItem} service={service} item={settingsItem} />
  )
}

function SettingsList({ service }: ServiceProps) {
  const t = useT()
  return (
    <div className="agents-settings">
      <Bar
        title={t('Agent settings')}
        back={service.leave}
        action={<RefreshProvidersButton service={service} />}
      />
      <StudioGroup service={service} />
      <TeamGroup service={service} />
      <ProviderGroups service={service} />
      <SkillsGroup service={service} />
      <ConnectorsGroup service={service} />
      <AccessGroup service={service} />
      <McpGroup service={service} />
      <p className="agents-note">{t('Connected agents show up in the chat’s agent menu.')}</p>
    </div>
  )
}

function RefreshProvidersButton({ service }: ServiceProps) {
  const t = useT()
  const { providersLoading } = useSetup(service)
  if (providersLoading) return <Spinner />
  return (
    <Button
      variant="ghost"
      icon="24.reset.instance.small"
      onClick={() => void attempt(() => service.refreshProviders())}
    >
      {t('Look again')}
    </Button>
  )
}

function SettingsPage({ service, item }: ServiceProps & { item: string }) {
  // render again whenever the service's data changes, because the page's title and content depend on it
  useSetup(service)
  const { title, body } = settingsPageOf(service, item)
  const back = () => {
    service.openSetting(null)
    service.refreshProviders().catch(() => {})
  }
  return (
    <div className="agents-settings" data-agents-page={item}>
      <Bar title={title} back={back} />
      <div className="agents-page">{body}</div>
    </div>
  )
}
