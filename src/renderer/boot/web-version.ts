/**
 * Settings of the web version. It consists of the same pages as the desktop application, but runs in a plain browser.
 */

/**
 * URL of the server, which the cloud service writes into the page it sends. It is empty if the page comes from that
 * server itself.
 */
const servedUrl = typeof document === 'undefined' ? undefined : document.documentElement?.dataset.server

/** URL of the server that the web version uses. Empty if none is set. */
export const DEFAULT_SERVER: string = import.meta.env.VITE_SERVER ?? servedUrl ?? ''
/** Earlier URLs of the default server. Sessions that were stored for them stay valid. */
const FORMER_SERVERS: readonly string[] = (import.meta.env.VITE_FORMER_SERVERS ?? '')
  .split(' ')
  .filter(Boolean)

export const isWebApp = (): boolean => import.meta.env.VITE_WEB_APP === '1' || servedUrl !== undefined

export function webPageFor(search: string): 'present' | 'editor' | 'files' {
  const query = new URLSearchParams(search)
  if (!query.get('file')) return 'files'
  return query.has('present') ? 'present' : query.has('editor') ? 'editor' : 'files'
}

export function isSameServer(stored: unknown, current: string): boolean {
  if (typeof stored !== 'string') return false
  const plain = (address: string) => address.replace(/\/+$/, '')
  if (plain(stored) === plain(current)) return true
  return plain(current) === plain(DEFAULT_SERVER) && FORMER_SERVERS.map(plain).includes(plain(stored))
}
