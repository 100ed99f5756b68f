import type { Shell } from './shell.ts'

const KEY = /^[A-Za-z0-9_-]{6,64}$/

/** The shared file's key: after "/f/", in "key=", or the whole text. */
export function keyFromLink(link: string): string | null {
  const text = link.trim()
  const found = /\/f\/([A-Za-z0-9_-]+)/.exec(text)?.[1] ?? /[?&]key=([A-Za-z0-9_-]+)/.exec(text)?.[1] ?? text
  return KEY.test(found) ? found : null
}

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
