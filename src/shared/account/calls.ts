import { anything, flag, oneOf, optional, text } from '../calls/arguments.ts'
import { type CallsOf, defineCallGroup, typed } from '../calls/call-group.ts'
import type { AccountResponse, AccountState, IdleNotice, SignInResult } from './state.ts'

const state = { answers: typed<AccountState>() }
const signedIn = { answers: typed<SignInResult>() }

/**
 * Calls with which pages sign users in and out. Only the desktop application can keep several accounts and connect to
 * another server.
 */
export const accountCalls = defineCallGroup('account', ['editor', 'home', 'welcome'], {
  get: state,
  signIn: {
    takes: {
      /** Id of an organisation, to log in with its single sign-on. */
      tenant: optional(text()),
      method: optional(oneOf('google', 'sso')),
      /** Whether to show the sign-up page first, for users without an account. */
      isNew: optional(flag()),
    },
    ...signedIn,
  },
  cancelSignIn: state,
  switchTo: { takes: { userId: text() }, ...state },
  signOut: state,
  signOutAll: state,
  staySignedIn: state,
  /** Logs in to another server, which then replaces the current one. */
  connect: { takes: { server: text() }, ...signedIn },
  /** Logs out of all accounts and continues without a server. */
  disconnect: state,
  /** Sends a request to the account's server. Only the paths in `isAllowedAccountRequest` are allowed. */
  request: {
    takes: { method: oneOf('GET', 'POST', 'PATCH', 'DELETE'), path: text(), body: optional(anything()) },
    answers: typed<AccountResponse>(),
  },
  onChanged: { tells: typed<AccountState>() },
  onIdle: { tells: typed<IdleNotice>() },
})
export type DesktopAccountCalls = CallsOf<typeof accountCalls>

/** The account calls that also work in a plain browser. */
export type AccountCalls = Omit<DesktopAccountCalls, 'switchTo' | 'signOutAll' | 'connect' | 'disconnect'>
