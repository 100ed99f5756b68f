import { keyFromLink } from '../shared/sharedLink.ts'
import type { Shell } from './shell.ts'

/** Opens what a link of the application names. Sign-in links belong to the sign-in. */
export function openLink(shell: Shell, url: string) {
  if (!url.startsWith('quorix:') || url.startsWith('quorix://auth/')) return
  const key = keyFromLink(url)
  if (!key) return
  shell.gate.whenOpen(`link:${key}`, () => {
    shell.windows.front?.win.focus()
    shell.windows.front?.tabs.openSharedLink(key, url)
  })
}
