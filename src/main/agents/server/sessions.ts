import { randomUUID } from 'node:crypto'
import type { McpConnection } from '../../../shared/agents/calls.ts'
import type { GivenTool } from '../../../shared/agents/turns.ts'
import { newToken, sameSecret } from './tokens.ts'

/** After this long without a word a client isn't shown as connected; it may come back. */
const SESSION_IDLE_MS = 15 * 60_000
/** Then one goes: see `leastMissed`. */
const MOST_SESSIONS = 1000

/** What a chat's token allows. It changes in place, so that all sessions of the token see it. */
export interface ChatGrant {
  /** The only file that its sessions work on. */
  fileKey: string
  /** The answer that is being given; null between messages. */
  turnId: string | null
  client: string
  connectors: string[]
  role?: 'manager' | 'worker'
  managerTools?: readonly GivenTool[]
  /** Tools that the chat's team member may not use. */
  denied?: string[]
}

/** Whose token it is: a chat's, a connected program's, or the one that all other agents of the person share. */
export type Owner = ChatGrant | 'external' | `app:${string}`

/** One client's requests belong together by its session's id. */
export interface Session {
  readonly id: string
  client: string
  readonly owner: Owner
  /** Null for somebody's own agent. */
  readonly chat: ChatGrant | null
  fileKey: string | null
  lastSeen: number
  /** Its client has sent the id back. Some scripts never do, and each of their requests opens another session. */
  isKept: boolean
  /** Its calls that run, by their requests' ids. */
  readonly running: Map<unknown, AbortController>
}

export class Sessions {
  externalToken: string
  readonly #sessions = new Map<string, Session>()
  readonly #chats = new Map<string, ChatGrant>()
  /** Tokens of programs. */
  readonly #apps = new Map<string, string>()

  constructor(externalToken: string) {
    this.externalToken = externalToken
  }

  /** Null when it is nobody's token. */
  authorize(header: string | undefined): Owner | null {
    const token = /^Bearer\s+(\S+)$/i.exec(header ?? '')?.[1]
    if (token === undefined) return null
    let found: Owner | null = sameSecret(token, this.externalToken) ? 'external' : null
    for (const [app, own] of this.#apps) if (sameSecret(token, own)) found ??= `app:${app}`
    for (const [own, grant] of this.#chats) if (sameSecret(token, own)) found ??= grant
    return found
  }

  tokenOfApp(app: string): string {
    return this.#apps.get(app) ?? this.externalToken
  }

  /** With this token alone: who came with another one is out, and so is what they asked for. */
  admitApp(app: string, token: string): void {
    if (this.#apps.get(app) === token) return
    this.#apps.set(app, token)
    this.#endSessionsOf(`app:${app}`)
  }

  renewToken(token: string): void {
    this.externalToken = token
    this.#endSessionsOf('external')
  }

  #endSessionsOf(left: Owner): void {
    for (const [id, { owner, running }] of this.#sessions) {
      if (owner !== left) continue
      for (const call of running.values()) call.abort()
      this.#sessions.delete(id)
    }
  }

  grantChat(grant: ChatGrant): string {
    const token = newToken()
    this.#chats.set(token, grant)
    return token
  }

  updateChat(token: string, patch: Partial<ChatGrant>): void {
    Object.assign(this.#chats.get(token) ?? {}, patch)
  }

  endChatSessions(token: string): void {
    const grant = this.#chats.get(token)
    for (const [id, { chat }] of this.#sessions) if (grant && chat === grant) this.#sessions.delete(id)
  }

  revokeChat(token: string): void {
    this.endChatSessions(token)
    this.#chats.delete(token)
  }

  /** `file`: the one that somebody's own agent worked on before. */
  open(owner: Owner, now: number, file: string | null = null): Session {
    const chat = typeof owner === 'string' ? null : owner
    const { client = 'MCP client', fileKey = file } = chat ?? {}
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
    if (this.#sessions.size >= MOST_SESSIONS) this.#sessions.delete(leastMissed(this.#sessions.values()).id)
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

  connections(now: number): McpConnection[] {
    const live = [...this.#sessions.values()].filter(({ lastSeen }) => now - lastSeen < SESSION_IDLE_MS)
    // a script that opens a session with each request is one connection
    const last = new Map(live.filter(({ isKept }) => !isKept).map((session) => [scriptOf(session), session]))
    return live
      .filter((session) => session.isKept || last.get(scriptOf(session)) === session)
      .map(({ id, client, chat, fileKey }) => ({ id, client, chat: chat !== null, fileKey }))
  }
}

const scriptOf = ({ client, owner, fileKey }: Session) =>
  JSON.stringify([client, typeof owner === 'string' ? owner : owner.turnId, fileKey])

/** Nobody comes back to a session whose id was never sent back; among the rest the longest silent one has to go. */
function leastMissed(sessions: Iterable<Session>): Session {
  const missed = ({ isKept, running }: Session) => Number(isKept) + 2 * Number(running.size > 0)
  return [...sessions].sort((a, b) => missed(a) - missed(b) || a.lastSeen - b.lastSeen)[0]!
}
