/**
 * How many results to keep for each object. An icon, for example, is seldom shown in more than eight sizes or stroke
 * styles.
 */
const MAX_RESULTS = 8

interface Made<Result> {
  from: readonly unknown[]
  result: Result
}

/** Caches the latest results that were computed for an object. They are freed together with the object. */
export class RecentResults<Thing extends object, Result> {
  #made = new WeakMap<Thing, Made<Result>[]>()

  /**
   * Returns the cached result for `key`, or computes it with `compute`. `dependencies` lists everything else that the
   * result depends on.
   */
  get(key: Thing, dependencies: readonly unknown[], compute: () => Result): Result {
    const made = this.#made.get(key)
    const same = made?.find((each) => sameItems(each.from, dependencies))
    if (same) return same.result
    const result = compute()
    this.#made.set(key, [{ from: dependencies, result }, ...(made?.slice(0, MAX_RESULTS - 1) ?? [])])
    return result
  }
}

export const sameItems = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, i) => item === b[i])
