/*
 * Shows the agent settings as a list of groups, or one page opened from that list. The service is
 * the shared state: it holds the open item, the components subscribe to it through a hook, and
 * opening or leaving a page means changing that item. The tab creates and starts the service,
 * while the settings component accepts one from outside.
 */
import { useEffect, useState } from 'react'
import { Button, Spinner, useT } from '../../design/index.ts'
import { runOrShowError } from '../../load-and-run.ts'
import { AccessGroup } from './access/pages.tsx'
import { ConnectorsGroup } from './connectors/ConnectorsGroup.tsx'
import { ConnectableAppsGroup } from './mcp.tsx'
import { agentSettingsPage } from './pages.tsx'
import { ProviderGroups } from './providers/ProviderGroups.tsx'
import { PageHeader } from './rows.tsx'
import { type AgentSettingsService, AgentSetupService, getSetupApi } from './service.ts'
import { SkillsGroup } from './skills/SkillsGroup.tsx'
import { ManagerGroup } from './team/ManagerPage.tsx'
import { TeamGroup } from './team/TeamSection.tsx'
import { useSetup } from './use-setup.ts'

export function AgentsTab() {
  const t = useT()
  // Created in a state initializer, so all renders of this tab share one service and the effect
  // below doesn't restart.
  const [service] = useState(() => new AgentSetupService())
  // What start returns is handed to React as the cleanup, so it has to stay the value of this
  // arrow function.
  useEffect(() => service.start(), [service])
  // Comes after the hooks because they must run in the same order on every render.
  if (!getSetupApi()) return <p className="settings-quiet">{t('Agents run in the desktop app.')}</p>
  return <AgentSettings service={service} />
}

interface ServiceProps {
  service: AgentSettingsService
}

/** Shows the list of all agent settings, or the settings page opened from it. */
export function AgentSettings({ service }: ServiceProps) {
  const { settingsItem } = useSetup(service)
  // Runs once per service, not each time a page is opened or left. A failure is only logged, and
  // the settings stay usable with the data the service already has.
  useEffect(() => {
    service.refreshMcpAndClients().catch((error) => console.warn('[agents]', error))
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
      <PageHeader
        title={t('Agent settings')}
        back={service.leave}
        action={<RefreshProvidersButton service={service} />}
      />
      <ManagerGroup service={service} />
      <TeamGroup service={service} />
      <ProviderGroups service={service} />
      <SkillsGroup service={service} />
      <ConnectorsGroup service={service} />
      <AccessGroup service={service} />
      <ConnectableAppsGroup service={service} />
      <p className="agents-note">{t('Connected agents show up in the chat’s agent menu.')}</p>
    </div>
  )
}

/**
 * Turns into a spinner while providers are loading, whoever started that, so a second refresh
 * can't be started from here meanwhile.
 */
function RefreshProvidersButton({ service }: ServiceProps) {
  const t = useT()
  const { providersLoading } = useSetup(service)
  if (providersLoading) return <Spinner />
  return (
    <Button
      variant="ghost"
      icon="24.reset.instance.small"
      onClick={() => void runOrShowError(() => service.refreshProvidersAndSettings())}
    >
      {t('Look again')}
    </Button>
  )
}

/**
 * The parent uses the item as key, so going from one page to another mounts a new one and carries
 * no local state over.
 */
function SettingsPage({ service, item: pageId }: ServiceProps & { item: string }) {
  // render again whenever the service's data changes, because the page's title and content depend on it
  useSetup(service)
  const { title, body } = agentSettingsPage(service, pageId)
  // Returns to the list at once and refreshes in the background, so the list picks up what was
  // changed on the page. Errors are dropped here, whereas the button in the list's header shows
  // them.
  const back = () => {
    service.openSetting(null)
    service.refreshProvidersAndSettings().catch(() => {})
  }
  return (
    <div className="agents-settings" data-agents-page={pageId}>
      <PageHeader title={title} back={back} />
      <div className="agents-page">{body}</div>
    </div>
  )
}
