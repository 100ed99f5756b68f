import type { AccountUser } from './session.ts'
import type { SignInError, SignInOptions } from './sign-in.ts'

/** What pages see of who is signed in. Tokens aren't part of it. */
export interface AccountState {
  /** The kept accounts haven't been read yet. */
  loading: boolean
  user: AccountUser | null
  accounts: AccountUser[]
  signingIn: boolean
  /** The server that people sign in to; null while this installation has none. */
  server: string | null
  /** They were away for too long: whoever comes back reads why nobody is signed in. */
  wentIdle?: boolean
}

export type SignInResult =
  | { ok: true; state: AccountState }
  | { ok: false; error: SignInError['code']; message: string; state: AccountState }

/** Somebody who was away too long is logged out: in a moment, not after all, or just now. */
export type IdleNotice =
  { state: 'warning'; logoutAt: number } | { state: 'cleared' } | { state: 'logged-out' }

export interface AccountRequest {
  method: 'GET' | 'POST' | 'PATCH' | 'DELETE'
  path: string
  body?: unknown
}

export interface AccountAnswer {
  /** 0 where the server couldn't be reached. */
  status: number
  body: unknown
}

/** The account as pages reach it: the desktop's, or that of a page in a browser. */
export interface AccountCalls {
  get(): Promise<AccountState>
  signIn(options?: SignInOptions): Promise<SignInResult>
  cancelSignIn(): Promise<AccountState>
  signOut(): Promise<AccountState>
  onChanged(listener: (state: AccountState) => void): () => void
  staySignedIn(): Promise<AccountState>
  onIdle(listener: (notice: IdleNotice) => void): () => void
  request(request: AccountRequest): Promise<AccountAnswer>
}

/** Several accounts, and a server that people choose: only the desktop has them. */
export interface DesktopAccountCalls extends AccountCalls {
  switchTo(userId: string): Promise<AccountState>
  signOutAll(): Promise<AccountState>
  /** Signs in to another server, which counts from then on. */
  connect(server: string): Promise<SignInResult>
  /** Files open without an account again. */
  disconnect(): Promise<AccountState>
}
