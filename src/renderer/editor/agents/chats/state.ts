import type { AgentSettings, ConnectableApp, McpState } from '../../../../shared/agents/calls.ts'
import type { AgentChat } from '../../../../shared/agents/chats.ts'
import type { ConsentRequest } from '../../../../shared/agents/questions.ts'
import type { Store } from '../../controller/store.ts'
import type { ProviderInfo, UsageInfo } from './api.ts'

export interface AgentsState {
  /** Whether the application can run chats with agents. */
  available: boolean
  view: 'list' | 'chat'
  settingsOpen: boolean
  settingsItem: string | null
  chats: readonly AgentChat[]
  /** Id of the open chat. */
  current: string | null
  providers: ProviderInfo[]
  providersLoading: boolean
  settings: AgentSettings
  mcp: McpState
  clients: ConnectableApp[]
  /**
   * Id of the response that is running in each chat, by the chat's id. An empty text means that the id of the response
   * isn't known yet.
   */
  running: Readonly<Record<string, string>>
  usage: Readonly<Record<string, UsageInfo | null>>
  /** For each agent, the actual models behind short names such as "sonnet". */
  resolved: Readonly<Record<string, Readonly<Record<string, string>>>>
  consents: readonly ConsentRequest[]
  /** Connectors that the user has turned on before sending the first message of a chat. */
  draftConnectors: readonly string[]
  /** Whether the user talks directly to an agent in Social files, instead of the manager. */
  socialDirect: boolean
}

const EMPTY_SETTINGS: AgentSettings = { providerId: null, models: {}, custom: [] }
export const INITIAL: AgentsState = {
  available: false,
  view: 'chat',
  settingsOpen: false,
  settingsItem: null,
  chats: [],
  current: null,
  providers: [],
  providersLoading: false,
  settings: EMPTY_SETTINGS,
  mcp: { running: false, url: null, connections: [] },
  clients: [],
  running: {},
  usage: {},
  resolved: {},
  consents: [],
  draftConnectors: [],
  socialDirect: false,
}

/**
 * Removes an agent's questions when its response has ended. Answering "yes" would have no effect, but seem to have
 * worked.
 */
export const removeQuestionsOfTurn = (state: Store<AgentsState>, endedTurnId: string): void =>
  state.set({ consents: state.get().consents.filter(({ turnId }) => turnId !== endedTurnId) })

/** Whether something waits for the user's decision: a question from an agent, or a card from the manager. */
export function isWaitingForUser(
  { consents, running, chats }: Pick<AgentsState, 'consents' | 'running' | 'chats'>,
  cardOpen: (cardId: string) => boolean,
): boolean {
  if (consents.length > 0) return true
  return chats.some(({ id, messages }) => {
    const last = running[id] === undefined ? undefined : messages.at(-1)
    return last?.role === 'assistant' && !!last.cards?.some((card) => cardOpen(card.id))
  })
}

const SECTION_IDS: readonly string[] = [
  'agents',
  'manager',
  'team',
  'skills',
  'connectors',
  'access',
  'usage',
]
const SECTION_OF: Readonly<Record<string, string>> = {
  provider: 'agents',
  'add-server': 'agents',
  manager: 'manager',
  skill: 'skills',
  'add-skill': 'skills',
  member: 'team',
  'add-member': 'team',
  connector: 'connectors',
  'add-connector': 'connectors',
  mcp: 'connectors',
  client: 'connectors',
  access: 'access',
}

/** Returns the settings section that contains an item: "agents" for "provider:codex". */
export function settingsSectionOf(settingsItem: string | null | undefined): string | null {
  const [kind = '', id = ''] = (settingsItem ?? '').split(/:(.*)/s)
  if (kind === 'section') return SECTION_IDS.includes(id) ? id : null
  return Object.hasOwn(SECTION_OF, kind) ? SECTION_OF[kind]! : null
}

/** Returns the settings page to which the Back button leads from an item. */
export function parentSettingsItemOf(item: string | null | undefined): string | null {
  if (!item || item === 'manager' || item.startsWith('section:')) return null
  const section = settingsSectionOf(item)
  return section && `section:${section}`
}
