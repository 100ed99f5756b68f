import { anything, flag, oneOf, optional, text } from '../calls/args.ts'
import { type CallsOf, group, type } from '../calls/group.ts'
import type { AccountAnswer, AccountState, IdleNotice, SignInResult } from './state.ts'

const state = { answers: type<AccountState>() }
const signedIn = { answers: type<SignInResult>() }

/** Who is signed in. Several accounts, and a server that people choose: only the desktop has them. */
export const accountCalls = group('account', ['editor', 'home', 'welcome'], {
  get: state,
  signIn: {
    takes: {
      /** An organisation's own single sign-on. */
      tenant: optional(text()),
      method: optional(oneOf('google', 'sso')),
      /** They have no account yet. */
      isNew: optional(flag()),
    },
    ...signedIn,
  },
  cancelSignIn: state,
  switchTo: { takes: { userId: text() }, ...state },
  signOut: state,
  signOutAll: state,
  staySignedIn: state,
  /** Signs in to another server, which counts from then on. */
  connect: { takes: { server: text() }, ...signedIn },
  /** Files open without an account again. */
  disconnect: state,
  /** Asks the account's server. */
  request: {
    takes: { method: oneOf('GET', 'POST', 'PATCH', 'DELETE'), path: text(), body: optional(anything()) },
    answers: type<AccountAnswer>(),
  },
  onChanged: { tells: type<AccountState>() },
  onIdle: { tells: type<IdleNotice>() },
})
export type DesktopAccountCalls = CallsOf<typeof accountCalls>

/** The account as pages reach it: the desktop's, or that of a page in a browser. */
export type AccountCalls = Omit<DesktopAccountCalls, 'switchTo' | 'signOutAll' | 'connect' | 'disconnect'>
