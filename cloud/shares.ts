/**
 * A limited resource that accounts share. An account can take only as much as remains for the others afterwards, so
 * that a new account always gets a part.
 */
export class Shares {
  readonly #taken = new Map<string, number>()
  #all = 0

  constructor(readonly most: number) {}

  /** Reserves an amount for an account. Returns a function that releases it, or null if too little is left. */
  take(who: string, size: number): (() => void) | null {
    if (this.#of(who) + size > this.most - this.#all - size) return null
    this.#add(who, size)
    return () => this.#add(who, -size)
  }

  #of = (who: string) => this.#taken.get(who) ?? 0

  #add(who: string, size: number) {
    this.#all += size
    const own = this.#of(who) + size
    if (own > 0) this.#taken.set(who, own)
    else this.#taken.delete(who)
  }
}
