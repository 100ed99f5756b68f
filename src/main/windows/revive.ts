import type { View } from '../platform/types.ts'

const MINUTE_MS = 60_000
/** So often in a minute a page comes back without a word. */
const MOST_QUIET_RELOADS = 3

/**
 * Keeps a page alive that its window can't do without. It comes back at once, then ever more slowly; when
 * it still dies, `ask` decides whether it is tried again.
 */
export function keepAlive(view: View, ask: () => Promise<boolean>) {
  let crashes: number[] = []
  const reload = () => view.destroyed || view.reload()
  view.on('gone', async () => {
    const now = Date.now()
    crashes = [...crashes.filter((at) => now - at < MINUTE_MS), now]
    if (crashes.length <= MOST_QUIET_RELOADS)
      return void setTimeout(reload, crashes.length > 1 ? 2 ** crashes.length * 100 : 0)
    if (!(await ask())) return
    crashes = []
    reload()
  })
}
