/**
 * Waits for promises, and gives up when none of them has settled for `ms`. Returns their values, with null for those
 * that failed or were too late. The time starts again with each result, so many slow results aren't cut off, and
 * several lost ones take no longer than one.
 */
export function inTime<T>(asked: readonly Promise<T>[], ms: number): Promise<(T | null)[]> {
  const found: (T | null)[] = asked.map(() => null)
  return new Promise((done) => {
    let left = asked.length
    let isOver = false
    const end = () => {
      isOver = true
      done([...found])
    }
    if (left === 0) return end()
    let timer = setTimeout(end, ms)
    const settled = () => {
      left--
      if (isOver) return
      clearTimeout(timer)
      if (left === 0) end()
      else timer = setTimeout(end, ms)
    }
    for (const [i, each] of asked.entries())
      each.then((value) => {
        found[i] = value
        settled()
      }, settled)
  })
}
