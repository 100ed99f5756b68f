import { anything, flag, oneOf, optional, text } from '../calls/arguments.ts'
import { type CallsOf, defineCallGroup, typed } from '../calls/call-group.ts'
import type { AccountResponse, AccountState, IdleNotice, SignInResult } from './state.ts'

const state = { result: typed<AccountState>() }
const signedIn = { result: typed<SignInResult>() }

/**
 * Calls with which pages sign users in and out. Only the desktop application can keep several accounts and connect to
 * another server.
 */
export const accountCalls = defineCallGroup('account', ['editor', 'home', 'welcome'], {
  get: state,
  signIn: {
    args: {
      /** Id of an organisation, to log in with its single sign-on. */
      tenant: optional(text()),
      method: optional(oneOf('google', 'sso')),
      /** Whether to show the sign-up page first, for users without an account. */
      isNew: optional(flag()),
    },
    ...signedIn,
  },
  cancelSignIn: state,
  switchTo: { args: { userId: text() }, ...state },
  signOut: state,
  signOutAll: state,
  staySignedIn: state,
  /** Logs in to another server, which then replaces the current one. */
  connect: { args: { server: text() }, ...signedIn },
  /** Logs out of all accounts and continues without a server. */
  disconnect: state,
  /** Sends a request to the account's server. Only the paths in `isAllowedAccountRequest` are allowed. */
  request: {
    args: { method: oneOf('GET', 'POST', 'PATCH', 'DELETE'), path: text(), body: optional(anything()) },
    result: typed<AccountResponse>(),
  },
  onChanged: { event: typed<AccountState>() },
  onIdle: { event: typed<IdleNotice>() },
})
export type DesktopAccountCalls = CallsOf<typeof accountCalls>

/** The account calls that also work in a plain browser. */
export type AccountCalls = Omit<DesktopAccountCalls, 'switchTo' | 'signOutAll' | 'connect' | 'disconnect'>
