import type { AccountSession } from '../../shared/account/session.ts'

export const MAX_ACCOUNTS = 10

/** The accounts that are signed in on this device, and which of them is current. */
export class AccountList {
  #sessions: AccountSession[] = []
  #currentId: string | null = null

  constructor(sessions: readonly AccountSession[] = [], currentId: string | null = null) {
    for (const session of sessions)
      if (!this.has(session.user.id) && !this.isFull) this.#sessions.push(session)
    this.#currentId = this.#sessions[0]?.user.id ?? null
    if (currentId !== null) this.select(currentId)
  }

  get current(): AccountSession | null {
    return this.#sessions.find(({ user }) => user.id === this.#currentId) ?? null
  }

  all(): AccountSession[] {
    return [...this.#sessions]
  }

  has(userId: string): boolean {
    return this.#sessions.some(({ user }) => user.id === userId)
  }

  get isFull(): boolean {
    return this.#sessions.length >= MAX_ACCOUNTS
  }

  /** Adds a user's session, or replaces the user's earlier one. Returns false if the list is full. */
  addOrReplace(session: AccountSession): boolean {
    const { id } = session.user
    if (this.has(id)) this.#sessions = this.#sessions.map((each) => (each.user.id === id ? session : each))
    else if (this.isFull) return false
    else this.#sessions.push(session)
    this.#currentId ??= id
    return true
  }

  select(userId: string): boolean {
    if (!this.has(userId)) return false
    this.#currentId = userId
    return true
  }

  /**
   * Removes an account. If it was the current one, the next account in the list becomes current, or else the previous
   * one.
   */
  remove(userId: string): void {
    const at = this.#sessions.findIndex(({ user }) => user.id === userId)
    if (at < 0) return
    this.#sessions.splice(at, 1)
    if (this.#currentId === userId)
      this.#currentId = (this.#sessions[at] ?? this.#sessions[at - 1])?.user.id ?? null
  }

  clear(): void {
    this.#sessions = []
    this.#currentId = null
  }
}
