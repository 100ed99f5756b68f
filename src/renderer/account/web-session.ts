import { type AccountSession, accountUser } from '../../shared/account/session.ts'
import { giveBackUnsent } from '../../shared/account/unsent.ts'
import { DEFAULT_SERVER, isWebApp, sameServer } from '../boot/web.ts'
import { keep } from '../kept.ts'

const SESSION_KEY = 'mirelo-session'
const IDLE_KEY = 'mirelo-went-idle'
const GUEST_KEY = 'mirelo-guest'
/** A guest's token lasts a day longer, in ms. */
const GUEST_LIFE = 6 * 24 * 60 * 60_000

/** The server that this page's people sign in to; empty where there is none. */
export const webServer = (): string => DEFAULT_SERVER || (isWebApp() ? location.origin : '')

const listeners = new Set<() => void>()
/** Hears of each other session, also of one that another page of this browser began or ended. */
export function onWebSession(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
const tell = () => {
  for (const listener of [...listeners]) listener()
}
if (typeof window !== 'undefined')
  window.addEventListener?.('storage', ({ key }) => key === SESSION_KEY && tell())

function read(key: string): AccountSession | null {
  try {
    const { server, token, expiresAt, user } = JSON.parse(localStorage.getItem(key) ?? '{}')
    const person = accountUser(user)
    const isLive = typeof token === 'string' && token !== '' && Number(expiresAt) > Date.now()
    return person && isLive && sameServer(server, webServer())
      ? { server, token, expiresAt, user: person }
      : null
  } catch {
    return null
  }
}

export const currentWebSession = (): AccountSession | null => read(SESSION_KEY)
export const webGuest = (): AccountSession | null => read(GUEST_KEY)

/** Whoever looks at a page of the service without an account, also before their guest's token is there. */
export const isWebVisitor = (): boolean => isWebApp() && currentWebSession() === null

/** Whether the last session ended by itself; until somebody logs in or out. */
export const wentIdle = (): boolean => localStorage.getItem(IDLE_KEY) !== null

export function keepWebSession(session: AccountSession): void {
  localStorage.removeItem(IDLE_KEY)
  localStorage.setItem(SESSION_KEY, JSON.stringify(session))
  giveBackUnsent({ items: () => ({ ...localStorage }), write: keep }, session.user.id)
  tell()
}

/** `idle`: it ended because nobody was there. */
export function dropWebSession(idle = false): void {
  // another call may have heard of its end before
  if (idle) localStorage.setItem(IDLE_KEY, '1')
  if (localStorage.getItem(SESSION_KEY) === null) return
  localStorage.removeItem(SESSION_KEY)
  tell()
}

/** Lets somebody without an account look at a file whose link is open. False where the server doesn't. */
export async function ensureWebGuest(): Promise<boolean> {
  if (webGuest()) return true
  const server = webServer()
  try {
    const answer = await fetch(new URL('/auth/guest', server), { method: 'POST' })
    if (!answer.ok) return false
    const { token, user } = await answer.json()
    localStorage.setItem(
      GUEST_KEY,
      JSON.stringify({ server, token, user, expiresAt: Date.now() + GUEST_LIFE }),
    )
    return webGuest() !== null
  } catch {
    return false
  }
}
