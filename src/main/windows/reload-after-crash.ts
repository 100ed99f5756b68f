import type { View } from '../platform/types.ts'

const MINUTE_MS = 60_000
/** After this many crashes within a minute, the page is no longer reloaded without asking the user. */
const MAX_SILENT_RELOADS = 3

/**
 * Reloads a page whenever its process crashes: first immediately, then after growing delays. If it keeps
 * crashing, `askToReload` decides whether to try again.
 */
export function installCrashReload(view: View, askToReload: () => Promise<boolean>) {
  let crashes: number[] = []
  const reload = () => view.destroyed || view.reload()
  view.on('gone', async () => {
    const now = Date.now()
    crashes = [...crashes.filter((at) => now - at < MINUTE_MS), now]
    if (crashes.length <= MAX_SILENT_RELOADS)
      return void setTimeout(reload, crashes.length > 1 ? 2 ** crashes.length * 100 : 0)
    if (!(await askToReload())) return
    crashes = []
    reload()
  })
}
