/**
 * Runs a task for each item, at most `maxConcurrent` at the same time. After the first failure no further tasks start,
 * and the returned promise rejects.
 */
export async function forEachLimited<T>(
  items: Iterable<T>,
  maxConcurrent: number,
  task: (item: T) => Promise<void>,
): Promise<void> {
  const rest = [...items].reverse()
  const work = async () => {
    try {
      while (rest.length > 0) await task(rest.pop()!)
    } catch (error) {
      rest.length = 0
      throw error
    }
  }
  await Promise.all(Array.from({ length: Math.max(1, maxConcurrent) }, work))
}
