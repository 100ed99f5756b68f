import { anything, flag, list, number, optional, text, valuesByName } from '../calls/args.ts'
import { type CallsOf, group, type } from '../calls/group.ts'
import type { ConnectorView } from './connectors.ts'
import type { AttachAnswer } from './files.ts'
import type { ManagerSettings } from './manager.ts'
import type { AuthState, InstallAnswer, ProviderInfo, ProviderTest, UsageInfo } from './providers.ts'
import type { ConsentRequest } from './questions.ts'
import type { Team } from './team.ts'
import type { PageToolCall, ToolResult } from './tool-call.ts'
import type { TurnEvent } from './turns.ts'

/** A client of the agents' server. */
export interface McpConnection {
  id: string
  client: string
  /** Whether a chat of ours started it. */
  chat: boolean
  fileKey: string | null
}
export interface McpState {
  running: boolean
  url: string | null
  connections: McpConnection[]
}

/** A program that can be told of the agents' server. */
export interface OutsideApp {
  id: string
  label: string
  installed: boolean
  configPath: string
  connected: boolean
  /** An address and a token stand in its file, where others may find them. */
  holdsToken?: true
}
export interface ConnectAnswer {
  ok: boolean
  path: string
  /** The file as it was before our first entry. */
  backup?: string
  error?: string
}

export interface AgentSettings {
  providerId: string | null
  /** Of each provider, the one that was chosen. */
  models: Record<string, string>
  custom: { id: string; label: string; baseUrl: string }[]
  manager?: ManagerSettings
  team?: Team
}

const given = (about: string) => optional(anything(about))
const provider = { providerId: text() }
const connector = { id: text() }
const client = { client: text() }
const chat = { chatId: text('1 to 80 letters, digits, "-" and "_"') }

/** What Home and editors ask about agents, and the editors' chats besides. Pages hide what isn't there. */
export const agentCalls = group('agents', ['editor', 'home'], {
  mcp: { answers: type<McpState>() },
  onMcpState: { tells: type<McpState>() },
  clients: { answers: type<OutsideApp[]>() },
  /** What to paste by hand, and where. */
  clientConfig: { takes: client, answers: type<{ path: string; text: string }>() },
  /** Asks the owner first. */
  connect: { takes: client, answers: type<ConnectAnswer>() },
  disconnect: { takes: client, answers: type<ConnectAnswer>() },
  settings: { answers: type<AgentSettings>() },
  /** `models` adds to those that are there. */
  setSettings: {
    takes: {
      providerId: given('a text or null'),
      models: optional(valuesByName(text())),
      manager: given('what changes of the manager'),
      team: given('the whole one'),
    },
    answers: type<AgentSettings>(),
  },
  /** Whatever changed them: a page writes from what it was told last. */
  onSettings: { tells: type<AgentSettings>() },

  // who can answer
  providers: { takes: { fresh: optional(flag()) }, answers: type<ProviderInfo[]>() },
  /** Those that have answered already, while the others are still asked. */
  onProviders: { tells: type<ProviderInfo[]>() },
  test: { takes: provider, answers: type<ProviderTest>() },
  addServer: {
    takes: { label: text(), baseUrl: text(), apiKey: optional(text()) },
    answers: type<AgentSettings>(),
  },
  removeServer: { takes: { id: text() }, answers: type<AgentSettings>() },
  auth: { takes: provider, answers: type<AuthState>() },
  signIn: { takes: provider, answers: type<AuthState>() },
  signOut: { takes: provider, answers: type<AuthState>() },
  /** Runs the maker's installer: ask first. */
  install: { takes: provider, answers: type<InstallAnswer>() },

  // outside servers whose tools chats may use
  connectors: { answers: type<ConnectorView[]>() },
  /** Something of the list is another, whoever changed it. */
  onConnectors: { tells: type<null>() },
  addConnector: {
    takes: {
      name: text(),
      transport: anything('{kind: "http", url, key?} or {kind: "stdio", command, args}'),
    },
    answers: type<ConnectorView[]>(),
  },
  updateConnector: {
    takes: { id: text(), enabled: optional(flag()), policies: given('"allow", "ask" or "off" by tool') },
    answers: type<ConnectorView[]>(),
  },
  removeConnector: { takes: connector, answers: type<ConnectorView[]>() },
  testConnector: { takes: connector, answers: type<ConnectorView>() },
  /** Answers when the person has come back from their browser. */
  signInConnector: { takes: connector, answers: type<ConnectorView>() },
  signOutConnector: { takes: connector, answers: type<ConnectorView[]>() },

  /** Of the plan. A reading of the last minute counts unless it has to be fresh. */
  usage: {
    takes: { ...provider, fresh: optional(flag()) },
    answers: type<UsageInfo | null>(),
    from: ['editor'],
  },

  /** An `AgentTurnRequest`. Its answer comes before any event, call or question of the turn. */
  turn: {
    takes: {
      ...chat,
      providerId: text(),
      prompt: text(),
      model: optional(text()),
      effort: optional(text()),
      resume: optional(text()),
      history: given('messages'),
      context: given('where the person is'),
      attachments: given('files'),
      skills: given('offered'),
      skill: given('that the person ran'),
      connectors: given('ids'),
      instructions: optional(text('before the conversation')),
      role: given('manager or worker'),
      managerTools: given('its own'),
      member: given('of the team'),
    },
    answers: type<{ turnId: string }>(),
    from: ['editor'],
  },
  stop: { takes: { turnId: text() }, from: ['editor'] },
  onEvent: { tells: type<TurnEvent>(), from: ['editor'] },
  onConsent: { tells: type<ConsentRequest>(), from: ['editor'] },
  answerConsent: {
    takes: { reqId: number(), allow: flag(), remember: optional(flag()), windowId: optional(text()) },
    note: true,
    from: ['editor'],
  },
  /**
   * Files of a call that is still being answered go to their owner's folder: what has to be true before the page says
   * so in the file. Answers where they lie, in words for the agent.
   */
  saveFiles: {
    takes: { reqId: number(), files: list(anything('{name, data}')) },
    answers: type<string>(),
    from: ['editor'],
  },
  attach: {
    takes: { ...chat, files: list(anything('{name, bytes}')) },
    answers: type<AttachAnswer>(),
    from: ['editor'],
  },
  pickAttachments: { takes: chat, answers: type<AttachAnswer>(), from: ['editor'] },
  attachClipboard: { takes: chat, answers: type<AttachAnswer>(), from: ['editor'] },
  /** The address of a larger PNG; null for what is no picture of a chat. */
  attachmentPreview: { takes: { path: text() }, answers: type<string | null>(), from: ['editor'] },
  /** A file was taken out of its message before that was sent. */
  detach: { takes: { path: text() }, from: ['editor'] },
  /** The chat was deleted: its folder goes, and what was exported moves to the person's downloads. */
  forgetChat: { takes: chat, from: ['editor'] },
})

/** Main's calls in a page, which answers each. */
export interface AgentToolCalls {
  /**
   * Calls that came before somebody listened come then. The signal ends when nobody waits for the answer any
   * more: nothing may be written for the call from then on.
   */
  onToolCall(run: (call: PageToolCall, signal: AbortSignal) => ToolResult | Promise<ToolResult>): () => void
}

export type AgentSetupCalls = CallsOf<typeof agentCalls, 'home'>
export type AgentCalls = CallsOf<typeof agentCalls, 'editor'> & AgentToolCalls
