import type { McpServer } from '../server/mcp-server.ts'
import type { Turn } from './turn.ts'

interface ChatToken {
  token: string
  chatId: string
  /** The turn that uses the token. Null between messages. */
  turnId: string | null
}

/**
 * The access tokens with which the agents in chats connect to the tools' server. Each chat has one token for all its
 * turns. Each task has a separate token, which becomes invalid when the task ends.
 */
export class ChatTokens {
  readonly #server: () => McpServer | null
  readonly #chats = new Map<string, ChatToken>()
  readonly #byTurn = new Map<string, ChatToken>()

  constructor(server: () => McpServer | null) {
    this.#server = server
  }

  issueTurnToken(turn: Turn, clientName: string): string {
    const server = this.#server()
    if (!server) throw new Error('agents: the server has ended')
    const { id, chatId, fileKey, connectors, role, managerTools, denied } = turn
    const grant = { fileKey, turnId: id, client: clientName, connectors, role, managerTools, denied }
    const key = `${fileKey}/${chatId}`
    const known = role === 'worker' ? undefined : this.#chats.get(key)
    // use the chat's token again only if its last turn has ended: an agent that is still running must not get the new
    // turn's access
    if (known && known.turnId === null) {
      known.turnId = id
      this.#byTurn.set(id, known)
      server.updateChatAccess(known.token, grant)
      return known.token
    }
    const held = { token: server.createChatToken(grant), chatId, turnId: id }
    this.#byTurn.set(id, held)
    if (role !== 'worker') this.#chats.set(key, held)
    return held.token
  }

  /**
   * Takes away the access of a turn's agent, which may still be running. The token isn't given to another turn until
   * this one has ended.
   */
  blockToken(turnId: string): void {
    const held = this.#byTurn.get(turnId)
    if (held) this.#server()?.updateChatAccess(held.token, { turnId: null })
  }

  endTurnAccess(turnId: string): void {
    const held = this.#byTurn.get(turnId)
    const server = this.#server()
    this.#byTurn.delete(turnId)
    if (!held || !server) return
    held.turnId = null
    if (![...this.#chats.values()].includes(held)) return server.revokeChatToken(held.token)
    server.updateChatAccess(held.token, { turnId: null })
    server.endChatSessions(held.token)
  }

  revokeChatToken(chatId: string): void {
    for (const [key, held] of this.#chats) {
      if (held.chatId !== chatId) continue
      this.#chats.delete(key)
      this.#server()?.revokeChatToken(held.token)
    }
  }
}
