/**
 * Calls the cleanup functions in reverse order and empties the list. If one throws, the error is logged and the rest
 * still run.
 */
export function runCleanups(cleanups: (() => void)[]): void {
  for (const end of cleanups.splice(0).reverse()) {
    try {
      end()
    } catch (error) {
      console.error('editor: a part failed to stop', error)
    }
  }
}
