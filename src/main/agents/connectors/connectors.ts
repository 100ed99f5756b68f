/*
 * Keeps the user's connectors in a file, connects to their servers on demand and offers their
 * tools to chats. `#ask` copies a server's tools into the file, and `listToolsOf`, `has` and
 * `call` read them from there, so tools stay known while a server can't be reached. Connections,
 * states, sign-in challenges and tool requests live only in memory, in maps by connector id.
 * `call` looks the tool up, asks the user if its policy says so, and then uses the same shared
 * connection as `#ask`.
 */
import type { ConnectorView } from '../../../shared/agents/connectors.ts'
import type { ConsentAnswer, ConsentQuestion } from '../../../shared/agents/questions.ts'
import { createErrorResult, type ToolResult } from '../../../shared/agents/tool-call.ts'
import type { ToolDescription } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import type { EncryptedKeys } from '../encrypted-keys.ts'
import { PrivateFile } from '../private-file.ts'
import { findProgram } from '../programs/find-program.ts'
import { endGroup, spawnInOwnGroup } from '../programs/process-groups.ts'
import { createProgramEnvironment } from '../programs/spawn.ts'
import { initializeMessage, McpConnection } from './connection.ts'
import { HttpMcpClient } from './http-client.ts'
import { SignInNeeded } from './mcp-client.ts'
import { signInToServer } from './oauth/sign-in.ts'
import {
  type ConnectorRecord,
  createConnector,
  MAX_TOOLS,
  parseTools,
  policyOf,
  type ServerTool,
  withPolicies,
} from './records.ts'
import { StdioMcpClient } from './stdio-client.ts'
import { apiKeyName, ConnectorTokens } from './tokens.ts'
import { listExposedTools } from './tool-names.ts'
import { toErrorResult, toToolResult } from './tool-result.ts'

const CALL_MS = 120_000
/**
 * Limits the test request that looks for a sign-in challenge. When it runs out, signing in goes on
 * without one.
 */
const PROBE_MS = 20_000
/**
 * How long to wait for a connector's server to list its tools, in ms. After that its last known tools are used, because
 * agents don't wait for long.
 */
const LIST_TIMEOUT_MS = 3000
/** How long to wait before a server that has failed is asked for its tools again, in ms. */
const RETRY_AFTER_MS = 30_000
/**
 * Ends the listing for a server that keeps sending new cursors.
 */
const MOST_PAGES = 50

type State = Pick<ConnectorView, 'state' | 'error'>

export interface ConnectorsNeeds {
  file: string
  keys: EncryptedKeys
  /** Working directory for servers that run as a local process. */
  work: string
  /**
   * `call` treats a rejection like a refusal by the user.
   */
  ask(turnId: string, question: ConsentQuestion, signal: AbortSignal): Promise<ConsentAnswer>
  /**
   * Passed on without its object when signing in, so an implementation can't rely on `this`.
   */
  openBrowser(url: string): void
  /** Called whenever the list of connectors or the state of a connector changes. */
  changed(): void
}

/**
 * One request for a server's tools. `at` is the time of its start while it runs and of its end
 * once `over` is set: the wait for an answer counts from the start, the pause before a retry from
 * the end.
 */
interface Asking {
  at: number
  done: Promise<void>
  over: boolean
}

/** The connectors that the user has added (external servers with tools for agents), and the connections to them. */
export class Connectors {
  readonly #needs: ConnectorsNeeds
  readonly #file: PrivateFile<ConnectorRecord[]>
  readonly #tokens: ConnectorTokens
  /**
   * Holds promises rather than finished connections, so that callers who arrive while one is being
   * made share it.
   */
  readonly #connections = new Map<string, Promise<McpConnection>>()
  /**
   * A connector without an entry is shown as `unknown`.
   */
  readonly #states = new Map<string, State>()
  readonly #challenges = new Map<string, string>()
  /**
   * Entries stay after their request has ended, because `#waitForTools` needs to know when that
   * was.
   */
  readonly #toolRequests = new Map<string, Asking>()

  constructor(needs: ConnectorsNeeds) {
    this.#needs = needs
    this.#file = new PrivateFile(needs.file, { isValid: Array.isArray, empty: '[]', indent: 1 })
    this.#tokens = new ConnectorTokens(needs.keys)
    this.#file.changed.on(needs.changed)
  }

  // ---------------------------------------------------------------- adding and changing connectors

  async list(): Promise<ConnectorView[]> {
    return Promise.all((await this.#file.read()).map((record) => this.#toView(record)))
  }

  /**
   * For an HTTP server, the view is built from the URL and from whether a key is stored, so the
   * key itself isn't part of it.
   */
  async #toView(record: ConnectorRecord): Promise<ConnectorView> {
    const { id, name, transport, enabled, tools } = record
    const signedIn = transport.kind === 'http' && (await this.#tokens.get(id)) !== null
    return {
      id,
      name,
      enabled,
      transport:
        transport.kind === 'http'
          ? {
              kind: 'http',
              url: transport.url,
              hasKey: await this.#needs.keys.has(apiKeyName(id)),
              ...(signedIn && { signedIn }),
            }
          : transport,
      tools: tools.map((tool) => ({
        name: tool.name,
        policy: policyOf(record, tool.name),
        ...(tool.description && { description: tool.description }),
      })),
      ...(this.#states.get(id) ?? { state: 'unknown' }),
    }
  }

  async #view(id: string): Promise<ConnectorView> {
    return this.#toView(await this.#record(id))
  }

  async #record(id: string): Promise<ConnectorRecord> {
    const found = (await this.#file.read()).find((record) => record.id === id)
    if (!found) throw new Error(t('No such connector.'))
    return found
  }

  async add({ name, transport }: { name: string; transport: unknown }): Promise<ConnectorView[]> {
    // Throws on invalid input before anything is stored.
    const record = createConnector({ name, transport })
    const key = record.transport.kind === 'http' && isObject(transport) ? transport.key : undefined
    // store the key first: if that fails, no connector without a key is added
    if (key) await this.#needs.keys.set(apiKeyName(record.id), String(key))
    await this.#file.change((records) => [...records, record])
    return this.list()
  }

  async update({ id, enabled, policies }: { id: string; enabled?: boolean; policies?: unknown }) {
    // Throws if the connector doesn't exist; `#changeRecord` alone would leave the list unchanged
    // without an error.
    await this.#record(id)
    await this.#changeRecord(id, (record) => ({
      ...withPolicies(record, policies),
      enabled: enabled ?? record.enabled,
    }))
    if (enabled === false) this.#disconnect(id)
    return this.list()
  }

  /**
   * Works on the list as it is at the time of the change. An update that comes after `remove`
   * finds no record with this id and can't bring the connector back.
   */
  #changeRecord(id: string, update: (record: ConnectorRecord) => ConnectorRecord): Promise<unknown> {
    return this.#file.change((records) =>
      records.map((record) => (record.id === id ? update(record) : record)),
    )
  }

  async remove(id: string): Promise<ConnectorView[]> {
    this.#disconnectAndReset(id)
    await this.#file.change((records) => records.filter((record) => record.id !== id))
    if (await this.#needs.keys.has(apiKeyName(id))) await this.#needs.keys.set(apiKeyName(id), null)
    await this.#tokens.store(id, null)
    return this.list()
  }

  /**
   * Disconnects first, so that a new connection with a new handshake is tested and no running
   * request is shared. A server that fails doesn't make this throw: its error is in the state of
   * the returned view.
   */
  async test(id: string): Promise<ConnectorView> {
    await this.#record(id)
    this.#disconnect(id)
    await this.#refreshTools(id)
    return this.#view(id)
  }

  async signIn(id: string): Promise<ConnectorView> {
    const { transport } = await this.#record(id)
    if (transport.kind !== 'http') throw new Error(t('No such connector.'))
    const { url } = transport
    // Uses the challenge from the last refused request, if there was one, and otherwise provokes
    // one with a test request.
    const wwwAuthenticate = this.#challenges.get(id) ?? (await fetchSignInChallenge(url))
    const { openBrowser } = this.#needs
    const tokens = await signInToServer({
      serverUrl: url,
      openBrowser,
      ...(wwwAuthenticate && { wwwAuthenticate }),
    })
    // throws if the user has removed the connector while signing in
    await this.#record(id)
    // The tokens must be stored before `test`, which replaces the old connection: the new client
    // gets its token source when it is created.
    await this.#tokens.store(id, tokens)
    this.#challenges.delete(id)
    return this.test(id)
  }

  async signOut(id: string): Promise<ConnectorView[]> {
    this.#disconnectAndReset(id)
    await this.#tokens.store(id, null)
    // The connectors' file isn't written here, so its own change event doesn't announce this.
    this.#needs.changed()
    return this.list()
  }

  /**
   * Unlike `#disconnect`, this also forgets the last state and challenge, so the connector is
   * shown as `unknown` again.
   */
  #disconnectAndReset(id: string): void {
    this.#disconnect(id)
    this.#states.delete(id)
    this.#challenges.delete(id)
  }

  // ---------------------------------------------------------------- connecting to servers

  #connect(connector: ConnectorRecord): Promise<McpConnection> {
    const { id } = connector
    const known = this.#connections.get(id)
    if (known) return known
    const made = this.#createClient(connector).then((client) => new McpConnection(client))
    // Stored without waiting in between, so a second caller can't create another client for the
    // same connector.
    this.#connections.set(id, made)
    // A client that couldn't be created is forgotten, so the next caller tries again. The
    // comparison protects a newer connection that has taken its place. Failed handshakes don't end
    // up here: `McpConnection` resets those itself.
    made.catch(() => this.#connections.get(id) === made && this.#connections.delete(id))
    return made
  }

  async #createClient({ id, name, transport }: ConnectorRecord) {
    const { keys, work } = this.#needs
    if (transport.kind === 'http') {
      const [key, auth] = await Promise.all([keys.get(apiKeyName(id)), this.#tokens.createTokenSource(id)])
      return new HttpMcpClient({ name, url: transport.url, key, ...(auth && { auth }) })
    }
    const { command, args } = transport
    // also search the folders that are only in the PATH of the user's shell, not in the application's own
    const program = (await findProgram(command)) ?? command
    return new StdioMcpClient({
      command,
      program,
      args,
      spawn: spawnInOwnGroup,
      env: createProgramEnvironment(),
      cwd: work,
      end: (child) => endGroup(child, 'SIGTERM'),
    })
  }

  #disconnect(id: string): void {
    const live = this.#connections.get(id)
    this.#connections.delete(id)
    // A tool request that is still running becomes outdated by this, and `#setStateIfCurrent` then
    // ignores its outcome.
    this.#toolRequests.delete(id)
    // The client may still be in the making, so closing waits for it. If making it failed, there
    // is nothing to close.
    live?.then((connection) => connection.close()).catch(() => {})
  }

  /**
   * Requests a server's list of tools. Concurrent callers share one request. If it fails, the last known tools are
   * kept.
   */
  #refreshTools(id: string): Promise<void> {
    const known = this.#toolRequests.get(id)
    if (known && !known.over) return known.done
    // `done` is only a placeholder until the request has started. The object has to exist and be
    // in the map before that, because `#setStateIfCurrent` recognises the current request by its
    // identity.
    const asking: Asking = { at: Date.now(), over: false, done: Promise.resolve() }
    this.#toolRequests.set(id, asking)
    // Success and failure both become a state, so callers can wait for `done` without handling a
    // server's error.
    asking.done = this.#ask(id)
      .then(
        () => this.#setStateIfCurrent(asking, id, { state: 'connected' }),
        (error) => this.#setStateIfCurrent(asking, id, this.#failed(id, error)),
      )
      .finally(() => {
        asking.over = true
        asking.at = Date.now()
      })
    return asking.done
  }

  /** Sets a connector's state, unless a newer request has started or the connector was disconnected. */
  #setStateIfCurrent(asking: Asking, id: string, state: State): void {
    if (this.#toolRequests.get(id) === asking) this.#setState(id, state)
  }

  #setState(id: string, state: State): void {
    const known = this.#states.get(id)
    this.#states.set(id, state)
    // Repeated successes, such as one tool call after another, don't notify anybody; a different
    // error text does.
    if (known?.state !== state.state || known.error !== state.error) this.#needs.changed()
  }

  async #ask(id: string): Promise<void> {
    const connection = await this.#connect(await this.#record(id))
    // Keyed by name: a tool that is listed twice counts once, and the later entry replaces the
    // earlier one.
    const tools = new Map<string, ServerTool>()
    let cursor: unknown
    for (let page = 0; page < MOST_PAGES && tools.size < MAX_TOOLS; page++) {
      const answer = await connection.request('tools/list', cursor === undefined ? {} : { cursor })
      const { tools: listed, nextCursor } = isObject(answer) ? answer : {}
      // The limit is checked for each tool too, because a single page can exceed it.
      for (const tool of parseTools(listed)) if (tools.size < MAX_TOOLS) tools.set(tool.name, tool)
      // The last page has no cursor. A server that repeats the same cursor would send the same
      // page for ever.
      if (typeof nextCursor !== 'string' || nextCursor === cursor) break
      cursor = nextCursor
    }
    const list = [...tools.values()]
    const asked = Object.fromEntries(list.map(({ name }) => [name, 'ask' as const]))
    // Stored policies are spread last and win over the default: with `a` stored as `allow` and `a`
    // and `b` listed, the result is `a: allow, b: ask`. Policies of tools that are no longer
    // listed are kept, and apply again if the tools return.
    await this.#changeRecord(id, (record) => ({
      ...record,
      tools: list,
      policies: { ...asked, ...record.policies },
    }))
  }

  /**
   * Besides choosing the state, this stores the server's challenge, which `signIn` uses later.
   */
  #failed(id: string, error: Error): State {
    if (!(error instanceof SignInNeeded)) return { state: 'error', error: error.message }
    this.#challenges.set(id, error.challenge)
    return { state: 'sign-in' }
  }

  // ---------------------------------------------------------------- tools in chats

  async filterEnabledIds(connectorIds: readonly string[]): Promise<string[]> {
    if (connectorIds.length === 0) return []
    // The result follows the order of the file, not that of the given ids, and ids of removed
    // connectors drop out.
    return (await this.#file.read())
      .filter(({ id, enabled }) => enabled && connectorIds.includes(id))
      .map(({ id }) => id)
  }

  async listToolsOf(connectorIds: readonly string[]): Promise<ToolDescription[]> {
    const wanted = await this.filterEnabledIds(connectorIds)
    if (wanted.length === 0) return []
    await Promise.all(wanted.map((id) => this.#waitForTools(id)))
    // The file is read again here, because the requests above may just have written new tools to
    // it.
    return [...listExposedTools(await this.#file.read(), wanted).values()].map(
      ({ name, connector, tool }) => ({
        name,
        description: `${connector.name}: ${tool.description ?? tool.name}`,
        inputSchema: tool.inputSchema ?? { type: 'object', properties: {} },
      }),
    )
  }

  /** Requests a connector's tools if it isn't connected yet, and waits up to `LIST_TIMEOUT_MS` for the response. */
  async #waitForTools(id: string): Promise<void> {
    if (this.#states.get(id)?.state === 'connected') return
    const asked = this.#toolRequests.get(id)
    // After a failure at 10 s, a chat at 25 s uses the last known tools at once, and one at 41 s
    // asks the server again. `#disconnect` removes the entry, so the pause doesn't apply after it.
    const isTired = asked?.over && this.#states.has(id) && Date.now() - asked.at < RETRY_AFTER_MS
    if (isTired) return
    const done = this.#refreshTools(id)
    // Counts from the start of the request, which another caller may have made: if it has been
    // running for 2000 ms, 1000 ms are left, and after 3000 ms nobody waits. The entry exists
    // because `#refreshTools` sets it before it returns.
    const left = this.#toolRequests.get(id)!.at + LIST_TIMEOUT_MS - Date.now()
    if (left > 0) await Promise.race([done, new Promise((late) => setTimeout(late, left).unref())])
  }

  async has(ids: readonly string[], name: string): Promise<boolean> {
    return ids.length > 0 && listExposedTools(await this.#file.read(), ids).has(name)
  }

  async call(
    ids: readonly string[],
    name: string,
    args: Record<string, unknown>,
    { turnId, signal }: { turnId: string; signal: AbortSignal },
  ): Promise<ToolResult> {
    // Read from the file for every call, so changed policies apply at once. Nothing is found for
    // an unknown name, a tool that is off or a disabled connector.
    const found = listExposedTools(await this.#file.read(), ids).get(name)
    const isOff = () =>
      createErrorResult(`${name} isn't one of this chat's connectors' tools (or it is turned off).`)
    if (!found) return isOff()
    const { connector, tool } = found
    const { id, name: label } = connector
    if (policyOf(connector, tool.name) === 'ask') {
      const question = { connectorId: id, connector: label, tool: tool.name, args }
      // If the question itself fails, that counts as a no, so the tool doesn't run without
      // consent.
      const { allow, remember } = await this.#needs
        .ask(turnId, question, signal)
        .catch(() => ({ allow: false, remember: false }))
      if (!allow)
        return createErrorResult(
          `The user didn't allow ${tool.name} of ${label}. Don't call it again for this request.`,
        )
      // the user may have removed the connector or turned off the tool while the question was open
      if (!(await this.has(ids, name))) return isOff()
      // If the answer can't be saved, the call still goes ahead, as the user has allowed it; the
      // question just comes again next time.
      if (remember) await this.update({ id, policies: { [tool.name]: 'allow' } }).catch(() => {})
    }
    try {
      const connection = await this.#connect(connector)
      const given = { name: tool.name, arguments: args }
      const answer = await connection.request('tools/call', given, { timeoutMs: CALL_MS, signal })
      // A successful call proves that the server works, so it also clears an earlier error.
      this.#setState(id, { state: 'connected' })
      return toToolResult(label, answer)
    } catch (error) {
      // An abort comes from our side and says nothing about the server, so its state stays as it
      // was.
      if (!signal.aborted) this.#setState(id, this.#failed(id, error as Error))
      // Returned as a result instead of thrown, so that the agent can read what went wrong. The
      // text may come from the server and is therefore marked as untrusted by `toErrorResult`.
      return toErrorResult(label, (error as Error).message)
    }
  }

  close(): void {
    // Goes through a copy of the ids, as `#disconnect` removes entries from the map.
    for (const id of [...this.#connections.keys()]) this.#disconnect(id)
  }
}

/**
 * Sends a test request without credentials. Returns the header with which the server asks for a sign-in, or null if the
 * response has none.
 */
async function fetchSignInChallenge(url: string): Promise<string | null> {
  const headers = { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' }
  // Redirects aren't followed, so the header comes from this very address. A network error or
  // timeout counts as no challenge.
  const response = await fetch(url, {
    method: 'POST',
    headers,
    body: JSON.stringify(initializeMessage),
    redirect: 'manual',
    signal: AbortSignal.timeout(PROBE_MS),
  }).catch(() => null)
  // Only the headers matter. Cancelling the body frees the connection, even if the server answers
  // with a stream that stays open.
  void response?.body?.cancel().catch(() => {})
  return response?.headers.get('www-authenticate') ?? null
}
