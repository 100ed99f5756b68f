/*
 * Renders the agents panel and decides which of its views is shown. The root component reads the
 * service's state, shows only a note when agents aren't available, and otherwise passes the
 * service down, both as a prop and through a context. Changes go the other way: the views call the
 * service, whose state then selects the next view. The panel also fetches settings and agents
 * again when the app's settings are closed or the tab becomes visible. Search and renaming are
 * kept as local state of the views.
 */
import { useEffect, useRef, useState } from 'react'
import {
  EmptyState,
  Icon,
  IconButton,
  MenuButton,
  type MenuEntry,
  RenameField,
  SearchField,
  useT,
} from '../../../../design/index.ts'
import { bridgeFor } from '../../../../files/desktop.ts'
import { useSettingsState } from '../../../../settings/state.ts'
import { type AgentsService, agentsOf } from '../../../agents/index.ts'
import { useEditor, useStoreSlice, useUi } from '../../../controller/hooks.ts'
import { AgentsContext } from '../agents-context.ts'
import { ChatView } from '../chat/ChatView.tsx'
import { draftsOf } from '../composer/drafts.ts'
import { PanelSettings } from '../settings/PanelSettings.tsx'
import { ChatList } from './ChatList.tsx'
import { PanelHeader } from './PanelHeader.tsx'
import { NO_FILTER } from './search-chats.ts'
import './panel.css'

/**
 * Loads the agent settings and the available agents again, after they may have been changed in the settings or in
 * another tab.
 */
async function reloadAgents(service: AgentsService): Promise<void> {
  // Without an api the result is undefined, and after a failed request it is null. In both cases
  // the settings already in the state stay, and the agents are still refreshed below.
  const settings = await service.api?.settings().catch(() => null)
  if (settings) service.state.set({ settings })
  // Asks for a quiet refresh only if there are already agents in the state.
  await service.refreshProviders({ quietly: service.get().providers.length > 0 })
}

/** The "Agents" tab. It shows the list of chats, a single chat, or the settings. */
export function AgentsPanel() {
  const t = useT()
  const ed = useEditor()
  const service = agentsOf(ed)
  const isThere = useStoreSlice(service.state, ({ available }) => available)
  // Open settings take precedence over the stored view without replacing it, so closing them leads
  // back to the list or chat that was shown before.
  const view = useStoreSlice(service.state, (state) => (state.settingsOpen ? 'settings' : state.view))
  // if another feature has provided text for the message field, close the settings to show the field
  const hasDraft = useUi((ui) => typeof ui.socialDraft === 'string')
  useEffect(() => {
    if (hasDraft) service.closeSettings()
  }, [service, hasDraft])
  // The agents are fetched here only if the state has none yet, so opening the tab again doesn't
  // repeat the request. Whatever onVisibility returns becomes the cleanup of the effect; without a
  // bridge that is undefined, and there is nothing to clean up.
  useEffect(() => {
    if (service.get().providers.length === 0) void service.refreshProviders()
    return bridgeFor.editor()?.tab.onVisibility(({ visible }) => {
      if (visible) void reloadAgents(service)
    })
  }, [service])
  const { open: isSettingsOpen } = useSettingsState()
  // Remembers the value of the previous run. It starts with the current value, so the first run
  // never reloads; only a change from open to closed does.
  const wasOpen = useRef(isSettingsOpen)
  useEffect(() => {
    if (wasOpen.current && !isSettingsOpen) void reloadAgents(service)
    wasOpen.current = isSettingsOpen
  }, [service, isSettingsOpen])
  const panel = useRef<HTMLElement>(null)
  const isSetting = view === 'settings'
  // Starts with the current value too, so a panel that is mounted with its settings already open
  // doesn't take the focus.
  const wasSetting = useRef(isSetting)
  useEffect(() => {
    // if the settings were opened from a chat, the focus is still on the canvas, so move it to the panel
    if (isSetting && !wasSetting.current && !panel.current?.contains(document.activeElement))
      panel.current?.focus({ preventScroll: true })
    // This has to come after the check above, which needs the value from before the change.
    wasSetting.current = isSetting
  }, [isSetting])
  if (!isThere)
    return (
      <div className="agents-panel">
        <EmptyState icon="24.agents" title={t('Agents')} body={t('Agents run in the desktop app.')} />
      </div>
    )
  // The tabIndex of -1 lets the effect above focus the section from code without making it a stop
  // for the Tab key. Stopping keyup here keeps the React handlers of surrounding components from
  // receiving it.
  return (
    <AgentsContext value={service}>
      <section
        ref={panel}
        tabIndex={-1}
        className="agents-panel"
        data-holds-focus=""
        aria-label={t('Agents')}
        onKeyUp={(event) => event.stopPropagation()}
      >
        {isSetting ? (
          <PanelSettings />
        ) : view === 'list' ? (
          <ChatsView service={service} />
        ) : (
          <CurrentChatView service={service} />
        )}
      </section>
    </AgentsContext>
  )
}

const HeaderButtons = ({ service, isNew = false }: { service: AgentsService; isNew?: boolean }) => {
  const t = useT()
  const drafts = draftsOf(useEditor())
  // The flag is set before the chat starts, so it is already there when the new message field
  // appears.
  const begin = () => {
    drafts.focusNextField = true
    service.startChat()
  }
  return (
    <>
      <IconButton icon="24.plus" label={t('New chat')} disabled={isNew} onClick={begin} />
      <IconButton icon="24.settings" label={t('Agent settings')} onClick={() => service.openSetting(null)} />
    </>
  )
}

/**
 * The filter belongs to this component, so the search text, agent and order are reset when the
 * user opens a chat and comes back to the list.
 */
function ChatsView({ service }: { service: AgentsService }) {
  const t = useT()
  const chats = useStoreSlice(service.state, (state) => state.chats)
  const providers = useStoreSlice(service.state, (state) => state.providers)
  const [filter, setFilter] = useState(NO_FILTER)
  // The menu offers only agents that have at least one chat in this file, since choosing another
  // one would leave the list empty.
  const used = new Set(chats.map(({ providerId }) => providerId))
  const order = (id: typeof filter.sort, label: string): MenuEntry => ({
    id: `sort:${id}`,
    label,
    radio: true,
    checked: filter.sort === id,
  })
  const entries: MenuEntry[] = [
    order('newest', t('Newest first')),
    order('oldest', t('Oldest first')),
    '-',
    { id: 'agent:', label: t('All agents'), radio: true, checked: filter.agent === null },
    ...providers
      .filter(({ id }) => used.has(id))
      .map(({ id, label }) => ({ id: `agent:${id}`, label, radio: true, checked: filter.agent === id })),
  ]
  const choose = (picked: string) => {
    // Splits at the first colon only, so an id may itself contain colons. For example,
    // "sort:oldest" gives "sort" and "oldest", while "agent:" gives "agent" and an empty value,
    // which becomes null below and stands for all agents.
    const [kind, value] = picked.split(/:(.*)/s)
    setFilter(
      kind === 'sort'
        ? { ...filter, sort: value === 'oldest' ? 'oldest' : 'newest' }
        : { ...filter, agent: value || null },
    )
  }
  // The search text is left out, because this only marks the menu button, and the menu sets just
  // the agent and the order.
  const isFiltered = filter.agent !== null || filter.sort !== 'newest'
  return (
    <>
      <PanelHeader title={t('Agents')}>
        <HeaderButtons service={service} />
      </PanelHeader>
      <div className="agent-search">
        <SearchField
          label={t('Search chats')}
          placeholder={t('Search chats')}
          value={filter.query}
          onChange={(query) => setFilter({ ...filter, query })}
        />
        <MenuButton
          label={t('Agent and order')}
          tooltip
          align="end"
          entries={entries}
          onSelect={choose}
          data-on={isFiltered ? '' : undefined}
        >
          <Icon name="24.filter" />
        </MenuButton>
      </div>
      <ChatList service={service} chats={chats} filter={filter} />
    </>
  )
}

function CurrentChatView({ service }: { service: AgentsService }) {
  const t = useT()
  // select single values instead of the chat object, because the chat object is replaced with every word that arrives
  const id = useStoreSlice(service.state, ({ current }) => current)
  // The selector ignores its argument and asks the service for the current chat. The result is
  // undefined for a chat that doesn't exist yet.
  const name = useStoreSlice(service.state, () => service.currentChat()?.title)
  // In a new chat the id is null, so a single existing chat is enough for the back button. In an
  // existing chat there must be a second one, otherwise the list would offer nothing else to open.
  const hasOthers = useStoreSlice(service.state, ({ chats }) => chats.some((each) => each.id !== id))
  const [isRenaming, setRenaming] = useState(false)
  // An empty title counts as missing too, so the heading always has some text to double-click.
  const title = name || t('New chat')
  const back = hasOthers ? () => service.setView('list') : undefined
  return (
    <>
      <PanelHeader
        back={back}
        title={
          id !== null && isRenaming ? (
            <RenameField
              className="agent-title-field"
              label={t('Chat name')}
              value={name ?? ''}
              onDone={(next) => {
                // The field closes in any case, but an empty result leaves the old name in place.
                setRenaming(false)
                if (next) service.renameChat(id, next)
              }}
            />
          ) : (
            <h2 title={title} onDoubleClick={() => id !== null && setRenaming(true)}>
              {title}
            </h2>
          )
        }
      >
        <HeaderButtons service={service} isNew={id === null} />
      </PanelHeader>
      <ChatView chatId={id} />
    </>
  )
}
