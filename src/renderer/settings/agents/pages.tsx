/*
 * Turns the id of a settings page into its title and body. The id is split into a kind and the
 * rest, and the kinds that need a provider or an app look it up in the service's current data.
 * Other kinds are offered in turn to the skill and connector pages, the team pages and the access
 * pages, each of which answers with null or undefined for a kind that it doesn't know.
 */
import { t } from '../../../shared/i18n/index.ts'
import { accessSettingsPage } from './access/pages.tsx'
import { AddConnectorForm } from './connectors/AddConnectorForm.tsx'
import { ConnectorPage } from './connectors/ConnectorPage.tsx'
import { ConnectableAppPage, McpServerPage } from './mcp.tsx'
import { AddServerForm } from './providers/AddServerForm.tsx'
import { ProviderPage } from './providers/ProviderPage.tsx'
import type { SettingsPageContent } from './rows.tsx'
import type { AgentSettingsService } from './service.ts'
import { SkillPage } from './skills/SkillPage.tsx'
import { ManagerPage } from './team/ManagerPage.tsx'
import { teamSettingsPage } from './team/pages.tsx'

/**
 * Returns the settings page for an item such as "provider:ollama". The part before the first colon is the kind of page,
 * the rest an id, which may contain more colons.
 */
export function agentSettingsPage(service: AgentSettingsService, pageId: string): SettingsPageContent {
  const at = pageId.indexOf(':')
  // For "provider:custom:x", `at` is 8, which gives the kind "provider" and the id "custom:x".
  // Splitting at the last colon would break such ids. "mcp" has no colon and gets an empty id.
  const [kind, id] = at < 0 ? [pageId, ''] : [pageId.slice(0, at), pageId.slice(at + 1)]
  const { providers, clients } = service.get()
  switch (kind) {
    case 'provider': {
      // The provider may have gone since its row was drawn, for example because the user removed
      // it. The page then says so instead of failing.
      const provider = providers.find((each) => each.id === id)
      return {
        title: provider?.label ?? t('Agent'),
        body: provider ? (
          <ProviderPage service={service} provider={provider} />
        ) : (
          <p>{t('This agent isn’t listed any more.')}</p>
        ),
      }
    }
    case 'client': {
      // If the app is no longer in the list, the body is undefined and only the title "App" is
      // left.
      const client = clients.find((each) => each.id === id)
      return {
        title: client?.label ?? t('App'),
        body: client && <ConnectableAppPage service={service} client={client} />,
      }
    }
    case 'add-server':
      return { title: t('Add a server'), body: <AddServerForm service={service} /> }
    case 'manager':
      return { title: t('Manager'), body: <ManagerPage service={service} /> }
    case 'mcp':
      return { title: t('MCP server'), body: <McpServerPage service={service} /> }
  }
  // The first page found wins, so a kind should belong to just one of these functions. An unknown
  // kind ends as an empty page.
  return (
    skillOrConnectorPage(kind, id, service) ??
    teamSettingsPage(kind, id, service) ??
    accessSettingsPage(kind, id, service) ?? { title: '', body: null }
  )
}

function skillOrConnectorPage(
  kind: string,
  id: string,
  service: AgentSettingsService,
): SettingsPageContent | null {
  // Skills and connectors aren't looked up here: their pages get the id as it is. `SkillPage`
  // without an id serves for adding a skill.
  switch (kind) {
    case 'add-skill':
      return { title: t('Add skill'), body: <SkillPage service={service} /> }
    case 'skill':
      return { title: t('Skill'), body: <SkillPage service={service} id={id} /> }
    case 'add-connector':
      return { title: t('Add connector'), body: <AddConnectorForm service={service} /> }
    case 'connector':
      return { title: t('Connector'), body: <ConnectorPage service={service} id={id} /> }
  }
  return null
}
