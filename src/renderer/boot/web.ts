/** What only the web build does: the same pages, opened in a browser and signed in to a server. */

/** Written into the page by whoever serves it to people with accounts; empty for the page's own server. */
const served = typeof document === 'undefined' ? undefined : document.documentElement?.dataset.server

/** The server a web build talks to when nothing else is set; empty where there is none. */
export const DEFAULT_SERVER: string = import.meta.env.VITE_SERVER ?? served ?? ''
/** Addresses the default server had before; a session stored for one of them still counts. */
const FORMER_SERVERS: readonly string[] = (import.meta.env.VITE_FORMER_SERVERS ?? '')
  .split(' ')
  .filter(Boolean)

export const isWebApp = (): boolean => import.meta.env.VITE_WEB_APP === '1' || served !== undefined

export function webRoute(search: string): 'present' | 'editor' | 'files' {
  const query = new URLSearchParams(search)
  if (!query.get('file')) return 'files'
  return query.has('present') ? 'present' : query.has('editor') ? 'editor' : 'files'
}

export function sameServer(stored: unknown, current: string): boolean {
  if (typeof stored !== 'string') return false
  const plain = (address: string) => address.replace(/\/+$/, '')
  if (plain(stored) === plain(current)) return true
  return plain(current) === plain(DEFAULT_SERVER) && FORMER_SERVERS.map(plain).includes(plain(stored))
}
