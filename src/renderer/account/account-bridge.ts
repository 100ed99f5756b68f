import type { AccountCalls, DesktopAccountCalls } from '../../shared/account/calls.ts'
import { getBridge } from '../files/desktop.ts'
import { webAccount } from './web-account.ts'
import { webServer } from './web-session.ts'

/**
 * Returns the functions that manage the user's account, for the desktop application or for a browser. Returns undefined
 * in a browser without a cloud service.
 */
export function accountBridge(): AccountCalls | DesktopAccountCalls | undefined {
  if (typeof window === 'undefined') return undefined
  const hasServer = webServer() !== '' && globalThis.crypto?.subtle !== undefined
  const desktop = getBridge()
  return desktop && 'account' in desktop ? desktop.account : hasServer ? webAccount : undefined
}

/**
 * Whether these are the account functions of the desktop application. Only they can keep several accounts and connect
 * to other servers.
 */
export const isDesktopAccount = (account: AccountCalls | undefined): account is DesktopAccountCalls =>
  account !== undefined && 'switchTo' in account
