import type { McpServer } from '../server/server.ts'
import type { Turn } from './turn.ts'

interface Held {
  token: string
  chatId: string
  /** The turn that uses it; null between messages. */
  turnId: string | null
}

/** The tokens with which chats' agents reach the server. A chat keeps its own, a task's ends with it. */
export class ChatTokens {
  readonly #server: () => McpServer | null
  readonly #chats = new Map<string, Held>()
  readonly #byTurn = new Map<string, Held>()

  constructor(server: () => McpServer | null) {
    this.#server = server
  }

  grantFor(turn: Turn, client: string): string {
    const server = this.#server()
    if (!server) throw new Error('agents: the server has ended')
    const { id, chatId, fileKey, connectors, role, managerTools, denied } = turn
    const grant = { fileKey, turnId: id, client, connectors, role, managerTools, denied }
    const key = `${fileKey}/${chatId}`
    const known = role === 'worker' ? undefined : this.#chats.get(key)
    // an agent that is still ending must not get the rights of the next one
    if (known && known.turnId === null) {
      known.turnId = id
      this.#byTurn.set(id, known)
      server.updateChat(known.token, grant)
      return known.token
    }
    const held = { token: server.grantChat(grant), chatId, turnId: id }
    this.#byTurn.set(id, held)
    if (role !== 'worker') this.#chats.set(key, held)
    return held.token
  }

  /** The token is good for nothing until the turn has ended, and still nobody else's. */
  silence(turnId: string): void {
    const held = this.#byTurn.get(turnId)
    if (held) this.#server()?.updateChat(held.token, { turnId: null })
  }

  end(turnId: string): void {
    const held = this.#byTurn.get(turnId)
    const server = this.#server()
    this.#byTurn.delete(turnId)
    if (!held || !server) return
    held.turnId = null
    if (![...this.#chats.values()].includes(held)) return server.revokeChat(held.token)
    server.updateChat(held.token, { turnId: null })
    server.endChatSessions(held.token)
  }

  forget(chatId: string): void {
    for (const [key, held] of this.#chats) {
      if (held.chatId !== chatId) continue
      this.#chats.delete(key)
      this.#server()?.revokeChat(held.token)
    }
  }
}
