/**
 * Waits for promises, and gives up when none of them has settled for `stallTimeoutMs`. Returns their values, with null
 * for each promise that failed or didn't settle.
 * Each result restarts the time limit. Many slow promises can therefore all finish, and several that never settle take
 * no longer than one.
 */
export function settleUntilStalled<T>(
  promises: readonly Promise<T>[],
  stallTimeoutMs: number,
): Promise<(T | null)[]> {
  const found: (T | null)[] = promises.map(() => null)
  return new Promise((done) => {
    let left = promises.length
    let isOver = false
    const end = () => {
      isOver = true
      done([...found])
    }
    if (left === 0) return end()
    let timer = setTimeout(end, stallTimeoutMs)
    const settled = () => {
      left--
      if (isOver) return
      clearTimeout(timer)
      if (left === 0) end()
      else timer = setTimeout(end, stallTimeoutMs)
    }
    for (const [i, each] of promises.entries())
      each.then((value) => {
        found[i] = value
        settled()
      }, settled)
  })
}
