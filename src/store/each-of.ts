/** Runs a task for each item, so many at once. The first failure is everybody's: nothing new starts after it. */
export async function eachOf<T>(
  items: Iterable<T>,
  atOnce: number,
  run: (item: T) => Promise<void>,
): Promise<void> {
  const rest = [...items].reverse()
  const work = async () => {
    try {
      while (rest.length > 0) await run(rest.pop()!)
    } catch (error) {
      rest.length = 0
      throw error
    }
  }
  await Promise.all(Array.from({ length: Math.max(1, atOnce) }, work))
}
