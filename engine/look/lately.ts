/** So many results of one thing are kept: one icon is seldom seen in more sizes, or with more strokes. */
const MOST = 8

interface Made<Result> {
  from: readonly unknown[]
  result: Result
}

/** What was made of some things lately, for whoever asks the same again. It goes with those things. */
export class Lately<Thing extends object, Result> {
  #made = new WeakMap<Thing, Made<Result>[]>()

  /** `from` holds all else that the result is made from. */
  get(thing: Thing, from: readonly unknown[], make: () => Result): Result {
    const made = this.#made.get(thing)
    const same = made?.find((each) => sameItems(each.from, from))
    if (same) return same.result
    const result = make()
    this.#made.set(thing, [{ from, result }, ...(made?.slice(0, MOST - 1) ?? [])])
    return result
  }
}

export const sameItems = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, i) => item === b[i])
