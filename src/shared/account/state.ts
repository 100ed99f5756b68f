import type { AccountUser } from './session.ts'
import type { SignInError } from './sign-in.ts'

/** The accounts that are signed in on this device, as pages see them. Contains no tokens. */
export interface AccountState {
  /** Whether the stored accounts are still being read. */
  loading: boolean
  user: AccountUser | null
  accounts: AccountUser[]
  signingIn: boolean
  /** URL of the log-in page. Shown to the user in case the browser didn't open it. */
  logInAddress?: string
  /** URL of the connected server, or null if there is none. */
  server: string | null
  /** URL of the server that was connected before, if none is connected now. */
  lastServer?: string
  /** Whether the server offers to log in with Google. */
  google?: boolean
  /** Whether the user was logged out because of inactivity. The log-in page then says so. */
  wentIdle?: boolean
  /**
   * Whether the session couldn't be stored because the system has no key store. The user is then logged out when the
   * application quits. This is still true at the next start, to explain the log-out.
   */
  notKept?: boolean
}

export type SignInResult =
  | { ok: true; state: AccountState }
  | { ok: false; error: SignInError['code']; message: string; state: AccountState }

/** Notices about the automatic log-out of an inactive user: it is close, was cancelled or has happened. */
export type IdleNotice =
  { state: 'warning'; logoutAt: number } | { state: 'cleared' } | { state: 'logged-out' }

export interface AccountResponse {
  /** HTTP status, or 0 if the server couldn't be reached. */
  status: number
  body: unknown
}
