import { randomUUID } from 'node:crypto'
import type { McpConnection } from '../../../shared/agents/calls.ts'
import type { ToolDescription } from '../../../shared/agents/turns.ts'
import { createToken, isSameSecret } from './tokens.ts'

/** How long a client without requests is shown as connected, in ms. Its session stays valid after that. */
const SESSION_IDLE_MS = 15 * 60_000
/** Maximum number of sessions. Before another session opens, the session that `selectSessionToEnd` returns is ended. */
const MOST_SESSIONS = 1000

/**
 * What a chat's token gives access to. The object is changed in place, so that a change applies to all sessions of the
 * token.
 */
export interface ChatAccess {
  /** The only file that the chat's agent can work on. */
  fileKey: string
  /** The running turn. Null between messages, when the agent can't call tools. */
  turnId: string | null
  client: string
  connectors: string[]
  role?: 'manager' | 'worker'
  managerTools?: readonly ToolDescription[]
  /** Names of tools that the chat's agent may not call, because they are the job of other agents in the user's team. */
  denied?: string[]
}

/** Who a token belongs to: a chat, a connected program, or all other agents of the user, which share one token. */
export type TokenOwner = ChatAccess | 'external' | `app:${string}`

/** The session of one client. The client sends the session's id with each request. */
export interface Session {
  readonly id: string
  client: string
  readonly owner: TokenOwner
  /** The chat's access rights. Null for agents outside chats. */
  readonly chat: ChatAccess | null
  fileKey: string | null
  lastSeen: number
  /**
   * Whether the client has sent the session's id back. Some scripts never do, so that each of their requests opens
   * another session.
   */
  isKept: boolean
  /** Running tool calls, by the id of their request. */
  readonly running: Map<unknown, AbortController>
}

export class Sessions {
  externalToken: string
  readonly #sessions = new Map<string, Session>()
  readonly #chats = new Map<string, ChatAccess>()
  /** Access tokens of connected programs, by the program's id. */
  readonly #apps = new Map<string, string>()

  constructor(externalToken: string) {
    this.externalToken = externalToken
  }

  /** Returns the owner of the token in an Authorization header. Null if the token isn't valid. */
  findTokenOwner(authorizationHeader: string | undefined): TokenOwner | null {
    const token = /^Bearer\s+(\S+)$/i.exec(authorizationHeader ?? '')?.[1]
    if (token === undefined) return null
    let found: TokenOwner | null = isSameSecret(token, this.externalToken) ? 'external' : null
    for (const [app, own] of this.#apps) if (isSameSecret(token, own)) found ??= `app:${app}`
    for (const [own, grant] of this.#chats) if (isSameSecret(token, own)) found ??= grant
    return found
  }

  tokenOfApp(app: string): string {
    return this.#apps.get(app) ?? this.externalToken
  }

  /**
   * Replaces a program's token. Sessions that were opened with the old token end, together with their running calls.
   */
  replaceAppToken(appId: string, token: string): void {
    if (this.#apps.get(appId) === token) return
    this.#apps.set(appId, token)
    this.#endSessionsOf(`app:${appId}`)
  }

  replaceSharedToken(token: string): void {
    this.externalToken = token
    this.#endSessionsOf('external')
  }

  #endSessionsOf(endedOwner: TokenOwner): void {
    for (const [id, { owner, running }] of this.#sessions) {
      if (owner !== endedOwner) continue
      for (const call of running.values()) call.abort()
      this.#sessions.delete(id)
    }
  }

  createChatToken(grant: ChatAccess): string {
    const token = createToken()
    this.#chats.set(token, grant)
    return token
  }

  updateChatAccess(token: string, patch: Partial<ChatAccess>): void {
    Object.assign(this.#chats.get(token) ?? {}, patch)
  }

  endChatSessions(token: string): void {
    const grant = this.#chats.get(token)
    for (const [id, { chat }] of this.#sessions) if (grant && chat === grant) this.#sessions.delete(id)
  }

  revokeChatToken(token: string): void {
    this.endChatSessions(token)
    this.#chats.delete(token)
  }

  /** Opens a session. `initialFileKey` is the key of the file that the client worked on before. */
  open(owner: TokenOwner, now: number, initialFileKey: string | null = null): Session {
    const chat = typeof owner === 'string' ? null : owner
    const { client = 'MCP client', fileKey = initialFileKey } = chat ?? {}
    const session = {
      id: randomUUID(),
      owner,
      client,
      chat,
      fileKey,
      lastSeen: now,
      isKept: false,
      running: new Map(),
    }
    if (this.#sessions.size >= MOST_SESSIONS)
      this.#sessions.delete(selectSessionToEnd(this.#sessions.values()).id)
    this.#sessions.set(session.id, session)
    return session
  }

  find(id: string): Session | undefined {
    return this.#sessions.get(id)
  }

  delete(id: string): void {
    this.#sessions.delete(id)
  }

  clear(): void {
    this.#sessions.clear()
  }

  listActiveConnections(now: number): McpConnection[] {
    const live = [...this.#sessions.values()].filter(({ lastSeen }) => now - lastSeen < SESSION_IDLE_MS)
    // a script that opens a new session with each request counts as one connection
    const last = new Map(
      live.filter(({ isKept }) => !isKept).map((session) => [scriptKeyOf(session), session]),
    )
    return live
      .filter((session) => session.isKept || last.get(scriptKeyOf(session)) === session)
      .map(({ id, client, chat, fileKey }) => ({ id, client, chat: chat !== null, fileKey }))
  }
}

const scriptKeyOf = ({ client, owner, fileKey }: Session) =>
  JSON.stringify([client, typeof owner === 'string' ? owner : owner.turnId, fileKey])

/**
 * Selects the session to end when there are too many. Prefers sessions without running calls, then sessions whose
 * client never sends the session id back, then the session that hasn't been used for the longest time.
 */
function selectSessionToEnd(sessions: Iterable<Session>): Session {
  const missed = ({ isKept, running }: Session) => Number(isKept) + 2 * Number(running.size > 0)
  return [...sessions].sort((a, b) => missed(a) - missed(b) || a.lastSeen - b.lastSeen)[0]!
}
