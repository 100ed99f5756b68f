/*
 * Turns one string of the agents state, settingsItem, into what the panel shows. Null is the home
 * list, an item with the prefix 'section:' or the plain 'manager' is a section, and anything else
 * is a page built by agentSettingsPage. Rows and buttons move forward by opening another item, and
 * the header and Escape share one way back. Since the place lives in the shared state, other code
 * can open a certain page directly.
 */
import { type ReactNode, useEffect } from 'react'
import { IconButton, ScrollArea, Spinner, useT } from '../../../../design/index.ts'
import { agentSettingsPage } from '../../../../settings/agents/pages.tsx'
import { getSetupApi } from '../../../../settings/agents/service.ts'
import { TeamMembers } from '../../../../settings/agents/team/TeamSection.tsx'
import { parentSettingsItemOf, settingsSectionOf } from '../../../agents/chats/state.ts'
import { agentsOf } from '../../../agents/index.ts'
import { useEditor, useStoreSlice } from '../../../controller/hooks.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { PanelHeader } from '../panel/PanelHeader.tsx'
import { AccessSection } from './AccessSection.tsx'
import { AgentsSection } from './AgentsSection.tsx'
import { ConnectorsSection } from './ConnectorsSection.tsx'
import { SettingsGroup, SettingsRow } from './rows.tsx'
import { SkillsSection } from './SkillsSection.tsx'
import { SECTIONS, type SectionId } from './sections.ts'
import { agentSettingsOf } from './service.ts'
import { UsageCards, UsageSection } from './Usage.tsx'

/** The agent settings inside the agents panel: the list of sections, one section, or the page of a single item. */
export function PanelSettings() {
  const t = useT()
  const ed = useEditor()
  const agents = agentsOf(ed)
  const settings = agentSettingsOf(ed)
  // render again when these lists change, because page titles contain names from them
  useStoreSlice(agents.state, (state) => state.providers)
  // The value isn't used; the call only subscribes this component. The page below is built by a
  // plain function during render, so it changes only when this component renders again.
  useStoreSlice(agents.state, (state) => state.clients)
  useStoreSlice(agents.state, (state) => state.settings)
  // This is also the key of the scroll area. Another item therefore mounts a new page body,
  // without the scroll position or local state of the last one.
  const item = useAgentsState((state) => state.settingsItem)
  // Runs when the panel's settings open, not for each item. A failure is ignored here and leaves
  // no unhandled rejection.
  useEffect(() => void settings.refreshMcpAndClients().catch(() => {}), [settings])

  // For example, 'section:team' and 'manager' are sections, while 'provider:x' is the page of a
  // single item.
  const isSection = item !== null && (item.startsWith('section:') || item === 'manager')
  const section = isSection ? (settingsSectionOf(item) as SectionId | null) : null
  // Goes up one level: from the home list it closes the settings, from elsewhere it opens the
  // parent item. Leaving a single item's page also reloads providers and settings without waiting
  // for them, so that the list behind it can catch up with changes made there.
  const back = () => {
    if (item === null) return agents.closeSettings()
    agents.openSetting(parentSettingsItemOf(item))
    if (!isSection) void settings.refreshProvidersAndSettings().catch(() => {})
  }
  const page = item === null || isSection ? null : agentSettingsPage(settings, item)
  // A page brings its own title, a section takes it from SECTIONS, and the general title remains
  // for the home list.
  const title = page?.title ?? (section ? t(SECTIONS[section].title) : t('Agent settings'))
  return (
    <div
      className="agent-settings"
      onKeyDown={(event) => {
        // During text composition Escape belongs to the input method, and a prevented event was
        // already handled by a control inside the page. Neither may leave the page.
        if (event.key !== 'Escape' || event.nativeEvent.isComposing || event.defaultPrevented) return
        event.preventDefault()
        // Keeps handlers further out from acting on the same key press, so one press goes back one
        // level.
        event.stopPropagation()
        back()
      }}
    >
      <PanelHeader title={title} back={back}>
        {section && <SectionAction section={section} />}
      </PanelHeader>
      <ScrollArea className="agent-page" key={item}>
        <div className="agent-page-body">
          {page ? (
            <div className="agents-page">{page.body}</div>
          ) : section ? (
            <SectionPage section={section} />
          ) : (
            <SettingsHome />
          )}
        </div>
      </ScrollArea>
    </div>
  )
}

/** Returns the sections whose settings are available here. */
function useAvailableSections(): SectionId[] {
  const { studio } = useAgents()
  // Only sections with a condition are listed. Without a studio, both manager and team are false.
  const isThere: Partial<Record<SectionId, boolean>> = {
    manager: studio?.canManage === true,
    team: studio !== null,
    access: !!getSetupApi()?.reach,
  }
  // A section missing above counts as available. The ?? operator keeps an explicit false, which ||
  // would turn into true. The order of the keys in SECTIONS is the order of the rows.
  return (Object.keys(SECTIONS) as SectionId[]).filter((id) => isThere[id] ?? true)
}

/**
 * useAvailableSections is a hook although it is called within the markup, so that call must stay
 * unconditional.
 */
function SettingsHome() {
  const t = useT()
  const agents = useAgents()
  return (
    <>
      <SettingsGroup>
        {useAvailableSections().map((id) => (
          <SettingsRow
            key={id}
            icon={SECTIONS[id].icon}
            title={t(SECTIONS[id].title)}
            onOpen={() => agents.openSetting(`section:${id}`)}
          />
        ))}
      </SettingsGroup>
      <UsageCards />
    </>
  )
}

function SectionAction({ section }: { section: SectionId }): ReactNode {
  const t = useT()
  const agents = useAgents()
  const settings = agentSettingsOf(useEditor())
  const isLooking = useAgentsState((state) => state.providersLoading)
  const add = (label: string, item: string) => (
    <IconButton icon="24.plus" label={label} onClick={() => agents.openSetting(item)} />
  )
  switch (section) {
    case 'agents':
      // The spinner replaces the button during a load, so it can't be pressed for a second one.
      return isLooking ? (
        <Spinner />
      ) : (
        <IconButton
          icon="24.refresh"
          label={t('Look again')}
          onClick={() => void settings.refreshProvidersAndSettings().catch(() => {})}
        />
      )
    case 'team':
      return add(t('New team member'), 'add-member')
    case 'skills':
      return add(t('New skill'), 'add-skill')
    default:
      return null
  }
}

function SectionPage({ section }: { section: SectionId }) {
  const settings = agentSettingsOf(useEditor())
  // Looks for providers when the agents section is opened; the other sections don't need this list
  // refreshed.
  useEffect(() => {
    if (section === 'agents') void settings.refreshProvidersAndSettings().catch(() => {})
  }, [settings, section])
  switch (section) {
    case 'agents':
      return <AgentsSection />
    case 'manager':
      // Only the body is used, because the header already takes this section's title from
      // SECTIONS.
      return <div className="agents-page">{agentSettingsPage(settings, 'manager').body}</div>
    case 'team':
      return <TeamMembers service={settings} />
    case 'skills':
      return <SkillsSection />
    case 'connectors':
      return <ConnectorsSection />
    case 'access':
      return <AccessSection />
    case 'usage':
      return <UsageSection />
  }
}
