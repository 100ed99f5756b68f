import type { AgentSettings, McpState, OutsideApp } from '../../../../shared/agents/calls.ts'
import type { AgentChat } from '../../../../shared/agents/chats.ts'
import type { ConsentRequest } from '../../../../shared/agents/questions.ts'
import type { Store } from '../../controller/store.ts'
import type { ProviderInfo, UsageInfo } from './api.ts'

export interface AgentsState {
  /** There is somebody who runs chats. */
  available: boolean
  view: 'list' | 'chat'
  settingsOpen: boolean
  settingsItem: string | null
  chats: readonly AgentChat[]
  /** The open chat. */
  current: string | null
  providers: ProviderInfo[]
  providersLoading: boolean
  settings: AgentSettings
  mcp: McpState
  clients: OutsideApp[]
  /** The turn that runs in each chat. */
  running: Readonly<Record<string, string>>
  usage: Readonly<Record<string, UsageInfo | null>>
  /** By agent: what its names for models stand for. */
  resolved: Readonly<Record<string, Readonly<Record<string, string>>>>
  consents: readonly ConsentRequest[]
  /** Switched on before there is a chat. */
  draftConnectors: readonly string[]
  /** In Social files: the chat talks to an agent, not to the manager. */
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

/** A "yes" to what a turn asked does nothing once it is over, and would read as if it had. */
export const dropQuestions = (state: Store<AgentsState>, turn: string): void =>
  state.set({ consents: state.get().consents.filter(({ turnId }) => turnId !== turn) })

/** Somebody waits for the owner's word: an agent with a question, or the manager with a card. */
export function isAsking(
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

/** The section of the settings that an item stands in: "provider:codex" in "agents". */
export function settingsSectionOf(item: string | null | undefined): string | null {
  const [kind = '', id = ''] = (item ?? '').split(/:(.*)/s)
  if (kind === 'section') return SECTION_IDS.includes(id) ? id : null
  return Object.hasOwn(SECTION_OF, kind) ? SECTION_OF[kind]! : null
}

/** Where "Back" leads from an item. */
export function settingsParentOf(item: string | null | undefined): string | null {
  if (!item || item === 'manager' || item.startsWith('section:')) return null
  const section = settingsSectionOf(item)
  return section && `section:${section}`
}
