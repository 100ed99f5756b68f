import type { AccountCalls, DesktopAccountCalls } from '../../shared/account/calls.ts'
import { bridge } from '../files/desktop.ts'
import { webAccount } from './web-account.ts'
import { webServer } from './web-session.ts'

/** The account as this page reaches it; none in a plain browser without a server. */
export function accountBridge(): AccountCalls | DesktopAccountCalls | undefined {
  if (typeof window === 'undefined') return undefined
  const hasServer = webServer() !== '' && globalThis.crypto?.subtle !== undefined
  const desktop = bridge()
  return desktop && 'account' in desktop ? desktop.account : hasServer ? webAccount : undefined
}

/** Whether the account is the desktop's, which keeps several and lets people choose their server. */
export const isDesktopAccount = (account: AccountCalls | undefined): account is DesktopAccountCalls =>
  account !== undefined && 'switchTo' in account
