/**
 * Divides a limited resource, such as storage space, between accounts. After each reservation, at least as much must be
 * free as the account uses in total, so that something is always left for a new account.
 */
export class SharedCapacity {
  readonly #usedByAccount = new Map<string, number>()
  #totalUsed = 0

  constructor(readonly most: number) {}

  /** Reserves an amount for an account. Returns a function that releases it, or null if too little is left. */
  reserve(accountId: string, amount: number): (() => void) | null {
    if (this.#usedBy(accountId) + amount > this.most - this.#totalUsed - amount) return null
    this.#changeUse(accountId, amount)
    return () => this.#changeUse(accountId, -amount)
  }

  #usedBy = (who: string) => this.#usedByAccount.get(who) ?? 0

  #changeUse(who: string, size: number) {
    this.#totalUsed += size
    const own = this.#usedBy(who) + size
    if (own > 0) this.#usedByAccount.set(who, own)
    else this.#usedByAccount.delete(who)
  }
}
