import { anything, flag, list, number, optional, text, valuesByName } from '../calls/arguments.ts'
import { type CallsOf, defineCallGroup, typed } from '../calls/call-group.ts'
import type { AttachResult } from './attachments.ts'
import type { ConnectorView } from './connectors.ts'
import type { ManagerSettings } from './manager-settings.ts'
import type { AuthState, InstallResult, ProviderInfo, ProviderTest, UsageInfo } from './providers.ts'
import type { ConsentRequest } from './questions.ts'
import type { Team } from './team.ts'
import type { PageToolCall, ToolResult } from './tool-call.ts'
import type { TurnEvent } from './turns.ts'

/** A program that is connected to the application's MCP server. */
export interface McpConnection {
  id: string
  client: string
  /** Whether one of the application's own chats started the program. */
  chat: boolean
  fileKey: string | null
}
export interface McpState {
  running: boolean
  url: string | null
  connections: McpConnection[]
}

/** Another program on this device that can be connected to the MCP server. */
export interface ConnectableApp {
  id: string
  label: string
  installed: boolean
  configPath: string
  connected: boolean
  /**
   * Whether the program's settings file contains an access token, which other programs might read. Connecting the
   * program again makes this token invalid.
   */
  holdsToken?: true
}
export interface ConnectResult {
  ok: boolean
  path: string
  /** Path of a copy of the program's settings file, from before it was changed. */
  backup?: string
  error?: string
}

export interface AgentSettings {
  providerId: string | null
  /** The chosen model of each provider, by provider id. */
  models: Record<string, string>
  custom: { id: string; label: string; baseUrl: string }[]
  manager?: ManagerSettings
  team?: Team
}

const optionalAnything = (about: string) => optional(anything(about))
const provider = { providerId: text() }
const connector = { id: text() }
const client = { client: text() }
const chat = { chatId: text('1 to 80 letters, digits, "-" and "_"') }

/**
 * Calls that Home and editors make to the main process about agents. Calls with `from: ['editor']` concern chats, which
 * only exist in editors.
 */
export const agentCalls = defineCallGroup('agents', ['editor', 'home'], {
  mcp: { result: typed<McpState>() },
  onMcpState: { event: typed<McpState>() },
  clients: { result: typed<ConnectableApp[]>() },
  /**
   * Returns the settings with which users can connect a program by hand: the text to add, and the path of the program's
   * settings file.
   */
  clientConfig: { args: client, result: typed<{ path: string; text: string }>() },
  /** Connects a program to the MCP server, after asking the user for permission. */
  connect: { args: client, result: typed<ConnectResult>() },
  disconnect: { args: client, result: typed<ConnectResult>() },
  settings: { result: typed<AgentSettings>() },
  /** Changes the given settings. `models` is merged with the stored models, while `team` replaces the stored team. */
  setSettings: {
    args: {
      providerId: optionalAnything('a text or null'),
      models: optional(valuesByName(text())),
      manager: optionalAnything('what changes of the manager'),
      team: optionalAnything('the whole one'),
    },
    result: typed<AgentSettings>(),
  },
  /** Sends the new settings after every change, also to the page that made it. */
  onSettings: { event: typed<AgentSettings>() },

  // providers: agent programs and model servers that respond in chats
  providers: { args: { fresh: optional(flag()) }, result: typed<ProviderInfo[]>() },
  /** Sends the providers found so far, while `providers` still waits for the others. */
  onProviders: { event: typed<ProviderInfo[]>() },
  test: { args: provider, result: typed<ProviderTest>() },
  addServer: {
    args: { label: text(), baseUrl: text(), apiKey: optional(text()) },
    result: typed<AgentSettings>(),
  },
  removeServer: { args: { id: text() }, result: typed<AgentSettings>() },
  auth: { args: provider, result: typed<AuthState>() },
  signIn: { args: provider, result: typed<AuthState>() },
  signOut: { args: provider, result: typed<AuthState>() },
  /** Runs the provider's own installer. The page has to ask the user for permission first. */
  install: { args: provider, result: typed<InstallResult>() },

  // connectors: external MCP servers whose tools agents may use in chats
  connectors: { result: typed<ConnectorView[]>() },
  /** Sent after every change of the connectors. Pages then request the list again. */
  onConnectors: { event: typed<null>() },
  addConnector: {
    args: {
      name: text(),
      transport: anything('{kind: "http", url, key?} or {kind: "stdio", command, args}'),
    },
    result: typed<ConnectorView[]>(),
  },
  updateConnector: {
    args: {
      id: text(),
      enabled: optional(flag()),
      policies: optionalAnything('"allow", "ask" or "off" by tool'),
    },
    result: typed<ConnectorView[]>(),
  },
  removeConnector: { args: connector, result: typed<ConnectorView[]>() },
  testConnector: { args: connector, result: typed<ConnectorView>() },
  /** Opens the browser so that the user can log in to the connector. Returns when they have finished. */
  signInConnector: { args: connector, result: typed<ConnectorView>() },
  signOutConnector: { args: connector, result: typed<ConnectorView[]>() },

  /**
   * Returns how much of the user's plan with this provider is used. Figures from the last minute are reused unless
   * `fresh` is set.
   */
  usage: {
    args: { ...provider, fresh: optional(flag()) },
    result: typed<UsageInfo | null>(),
    from: ['editor'],
  },

  /**
   * Starts an agent's response in a chat. The arguments are those of an `AgentTurnRequest`. The id is returned before
   * any event, tool call or question of the response arrives.
   */
  turn: {
    args: {
      ...chat,
      providerId: text(),
      prompt: text(),
      model: optional(text()),
      effort: optional(text()),
      resume: optional(text()),
      history: optionalAnything('messages'),
      context: optionalAnything('where the person is'),
      attachments: optionalAnything('files'),
      skills: optionalAnything('offered'),
      skill: optionalAnything('that the person ran'),
      connectors: optionalAnything('ids'),
      instructions: optional(text('before the conversation')),
      role: optionalAnything('manager or worker'),
      managerTools: optionalAnything('its own'),
      member: optionalAnything('of the team'),
    },
    result: typed<{ turnId: string }>(),
    from: ['editor'],
  },
  stop: { args: { turnId: text() }, from: ['editor'] },
  onEvent: { event: typed<TurnEvent>(), from: ['editor'] },
  onConsent: { event: typed<ConsentRequest>(), from: ['editor'] },
  answerConsent: {
    args: { reqId: number(), allow: flag(), remember: optional(flag()), windowId: optional(text()) },
    note: true,
    from: ['editor'],
  },
  /**
   * Saves the files that a tool call has created, while the call is still running. Some tools may only continue once
   * their files are safe. Returns a text for the agent with the files' paths.
   */
  saveFiles: {
    args: { reqId: number(), files: list(anything('{name, data}')) },
    result: typed<string>(),
    from: ['editor'],
  },
  attach: {
    args: { ...chat, files: list(anything('{name, bytes}')) },
    result: typed<AttachResult>(),
    from: ['editor'],
  },
  pickAttachments: { args: chat, result: typed<AttachResult>(), from: ['editor'] },
  attachClipboard: { args: chat, result: typed<AttachResult>(), from: ['editor'] },
  /** Returns the URL of a PNG preview, or null if the file isn't an image in a chat's folder. */
  attachmentPreview: { args: { path: text() }, result: typed<string | null>(), from: ['editor'] },
  /** Deletes a file that the user removed from a message before sending it. */
  detach: { args: { path: text() }, from: ['editor'] },
  /** Deletes a chat's folder. Files that were exported to it are moved to the user's downloads. */
  forgetChat: { args: chat, from: ['editor'] },
})

/** Tool calls that the main process sends to an editor page, which runs them. */
export interface AgentToolCalls {
  /**
   * Registers the function that runs tool calls. Calls that arrive earlier wait for it. The signal aborts when the
   * agent no longer waits for the result. From then on, nothing may be changed for the call.
   */
  onToolCall(run: (call: PageToolCall, signal: AbortSignal) => ToolResult | Promise<ToolResult>): () => void
}

export type AgentSetupCalls = CallsOf<typeof agentCalls, 'home'>
export type AgentCalls = CallsOf<typeof agentCalls, 'editor'> & AgentToolCalls
