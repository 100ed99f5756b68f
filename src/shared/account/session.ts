export interface AccountUser {
  id: string
  email: string
  name: string | null
  /** URL of the profile image, or null. */
  picture: string | null
}

export interface AccountSession {
  server: string
  /** Token that gives access to the account. It isn't encrypted, so it must only be kept in memory. */
  token: string
  /** In ms since 1970. */
  expiresAt: number
  user: AccountUser
}

/** Parses a user's data from a server's response or a stored file. Returns null if it is invalid. */
export function parseAccountUser(value: unknown): AccountUser | null {
  const { id, email, name, picture } = (value ?? {}) as Record<string, unknown>
  if (typeof id !== 'string' || !id || typeof email !== 'string') return null
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null)
  return { id, email, name: text(name), picture: text(picture) }
}
