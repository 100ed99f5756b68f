export interface AccountUser {
  id: string
  email: string
  name: string | null
  /** An address, or null. */
  picture: string | null
}

export interface AccountSession {
  server: string
  /** In clear: it lives in memory alone. */
  token: string
  /** ms since 1970. */
  expiresAt: number
  user: AccountUser
}

/** A person as a server or a file tells of them; null for what tells of nobody. */
export function accountUser(value: unknown): AccountUser | null {
  const { id, email, name, picture } = (value ?? {}) as Record<string, unknown>
  if (typeof id !== 'string' || !id || typeof email !== 'string') return null
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null)
  return { id, email, name: text(name), picture: text(picture) }
}
