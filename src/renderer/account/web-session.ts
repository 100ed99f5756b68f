import { switchDraftsToUser } from '../../shared/account/drafts.ts'
import { type AccountSession, parseAccountUser } from '../../shared/account/session.ts'
import { DEFAULT_SERVER, isSameServer, isWebApp } from '../boot/web-version.ts'
import { writeDeviceValue } from '../device-storage.ts'

const SESSION_KEY = 'mirelo-session'
const IDLE_KEY = 'mirelo-went-idle'
const GUEST_KEY = 'mirelo-guest'
/** How long a guest session is used, in ms. The server accepts it for one day longer. */
const GUEST_SESSION_MS = 6 * 24 * 60 * 60_000

/** URL of the server where users of this page log in, or an empty string if there is none. */
export const webServer = (): string => DEFAULT_SERVER || (isWebApp() ? location.origin : '')

const listeners = new Set<() => void>()
/** Calls the listener whenever a session begins, changes or ends, also if another page of this browser caused it. */
export function onWebSession(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
const notifyListeners = () => {
  for (const listener of [...listeners]) listener()
}
if (typeof window !== 'undefined')
  window.addEventListener?.('storage', ({ key }) => key === SESSION_KEY && notifyListeners())

function readStoredSession(storageKey: string): AccountSession | null {
  try {
    const { server, token, expiresAt, user } = JSON.parse(localStorage.getItem(storageKey) ?? '{}')
    const person = parseAccountUser(user)
    const isLive = typeof token === 'string' && token !== '' && Number(expiresAt) > Date.now()
    return person && isLive && isSameServer(server, webServer())
      ? { server, token, expiresAt, user: person }
      : null
  } catch {
    return null
  }
}

export const currentWebSession = (): AccountSession | null => readStoredSession(SESSION_KEY)
export const webGuest = (): AccountSession | null => readStoredSession(GUEST_KEY)

/** Whether the user is visiting the web version without being logged in. */
export const isWebVisitor = (): boolean => isWebApp() && currentWebSession() === null

/** Whether the last session ended because the user was inactive. False again after the next log-in. */
export const endedByInactivity = (): boolean => localStorage.getItem(IDLE_KEY) !== null

export function saveWebSession(session: AccountSession): void {
  localStorage.removeItem(IDLE_KEY)
  localStorage.setItem(SESSION_KEY, JSON.stringify(session))
  switchDraftsToUser({ items: () => ({ ...localStorage }), write: writeDeviceValue }, session.user.id)
  notifyListeners()
}

/** Ends the session in this browser. `wasInactive` says that it ended because the user was inactive. */
export function endWebSession(wasInactive = false): void {
  // remember the reason even if another request has already removed the session
  if (wasInactive) localStorage.setItem(IDLE_KEY, '1')
  if (localStorage.getItem(SESSION_KEY) === null) return
  localStorage.removeItem(SESSION_KEY)
  notifyListeners()
}

/**
 * Starts a guest session. It lets users without an account view files whose link is open to everyone. Returns false if
 * the server doesn't allow guests.
 */
export async function ensureGuestSession(): Promise<boolean> {
  if (webGuest()) return true
  const server = webServer()
  try {
    const answer = await fetch(new URL('/auth/guest', server), { method: 'POST' })
    if (!answer.ok) return false
    const { token, user } = await answer.json()
    localStorage.setItem(
      GUEST_KEY,
      JSON.stringify({ server, token, user, expiresAt: Date.now() + GUEST_SESSION_MS }),
    )
    return webGuest() !== null
  } catch {
    return false
  }
}
