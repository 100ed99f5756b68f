import { useEffect, useState } from 'react'
import type { AccountState } from '../../shared/account/state.ts'
import { t } from '../../shared/i18n/index.ts'
import { setThemePreference, showToast } from '../design/index.ts'
import { accountBridge, isDesktopAccount } from './api.ts'
import { withLogInWindow } from './log-in-window.tsx'
import { signInFailure } from './menu.ts'

let known: AccountState | null = null

/** A page that waits for it begins with all that only signed-in people have, and nothing moves under the pointer. */
export async function readAccount(): Promise<void> {
  known = (await accountBridge()?.get()) ?? null
}

/** Who is signed in, and what carries out a choice of the account's menu. */
export function useAccount() {
  const [state, setState] = useState(known)
  useEffect(() => {
    const account = accountBridge()
    if (!account) return
    let isWanted = true
    const take = (state: AccountState) => {
      known = state
      if (isWanted) setState(state)
    }
    account.get().then(take, () => {})
    const stop = account.onChanged(take)
    return () => {
      isWanted = false
      stop()
    }
  }, [])
  const account = accountBridge()
  return { state, available: account !== undefined, multi: isDesktopAccount(account), run: chooseOfAccount }
}

/** Carries out a choice of the account's menu, and tells the person when it didn't work. */
export async function chooseOfAccount(id: string): Promise<void> {
  const failure = await carryOut(id).catch(() => t('Couldn’t log in. Try again.'))
  if (failure) showToast({ kind: 'error', message: failure })
}

async function carryOut(id: string): Promise<string | null> {
  const account = accountBridge()
  if (!account) return null
  const desktop = isDesktopAccount(account) ? account : null
  const [kind, value = ''] = id.split(/:(.*)/s)
  switch (kind) {
    case 'log-in':
    case 'add-account':
      return signInFailure(await withLogInWindow(account, () => account.signIn()))
    case 'sign-up':
      return signInFailure(await withLogInWindow(account, () => account.signIn({ isNew: true })))
    case 'cancel-log-in':
      await account.cancelSignIn()
      break
    case 'log-out':
      await account.signOut()
      break
    case 'log-out-all':
      await desktop?.signOutAll()
      break
    case 'account':
      await desktop?.switchTo({ userId: value })
      break
    case 'theme':
      if (value === 'light' || value === 'dark' || value === 'system') void setThemePreference(value)
  }
  return null
}
