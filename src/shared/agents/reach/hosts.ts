const MOST_TYPED = 260

/**
 * Normalises the address of a local server that agents may open, such as "localhost:5173". Returns null if it is
 * invalid.
 */
export function normalizeAllowedHost(text: string | null | undefined): string | null {
  const typed = (text ?? '').trim()
  if (!typed || typed.length > MOST_TYPED) return null
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(typed) ? typed : `http://${typed}`
  if (!URL.canParse(address)) return null
  const { protocol, username, password, hostname, port } = new URL(address)
  if (!/^https?:$/.test(protocol) || username || password || !hostname) return null
  return `${hostname.toLowerCase()}${port && `:${port}`}`
}

/** Whether a text is a valid repository name, "owner/name", according to GitHub's rules. */
export const isRepoName = (text: string): boolean =>
  /^[a-z\d](?:[a-z\d]|-(?=[a-z\d])){0,38}\/(?!\.{1,2}$)[\w.-]{1,100}$/i.test(text)
