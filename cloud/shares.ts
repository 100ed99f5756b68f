/** Room that accounts share: none takes more than it leaves to others, so whoever comes next finds some, too. */
export class Shares {
  readonly #taken = new Map<string, number>()
  #all = 0

  constructor(readonly most: number) {}

  /** Answers what gives it back; null where there is no room. */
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
