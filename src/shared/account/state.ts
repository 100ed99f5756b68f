import type { AccountUser } from './session.ts'
import type { SignInError } from './sign-in.ts'

/** What pages see of who is signed in. Tokens aren't part of it. */
export interface AccountState {
  /** The kept accounts haven't been read yet. */
  loading: boolean
  user: AccountUser | null
  accounts: AccountUser[]
  signingIn: boolean
  /** The page to log in on that the browser was to open, for whoever sees none. */
  logInAddress?: string
  /** The server that people sign in to; null while this installation has none. */
  server: string | null
  /** The one that they last left. */
  lastServer?: string
  /** The server also lets people in through Google. */
  google?: boolean
  /** They were away for too long: whoever comes back reads why nobody is signed in. */
  wentIdle?: boolean
  /** The system has no key store to keep the log-in in: it ends with the application. Stays for who comes back. */
  notKept?: boolean
}

export type SignInResult =
  | { ok: true; state: AccountState }
  | { ok: false; error: SignInError['code']; message: string; state: AccountState }

/** Somebody who was away too long is logged out: in a moment, not after all, or just now. */
export type IdleNotice =
  { state: 'warning'; logoutAt: number } | { state: 'cleared' } | { state: 'logged-out' }

export interface AccountAnswer {
  /** 0 where the server couldn't be reached. */
  status: number
  body: unknown
}
