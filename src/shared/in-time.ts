/**
 * Waits for all of these as long as one of them comes every so many ms: three that are lost cost no more than one, and
 * nothing that is on its way is cut off by its number. What is late, or fails, is null.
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
