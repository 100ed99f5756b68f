import { useEffect, useState } from 'react'
import type { AccountState } from '../../shared/account/state.ts'
import { t } from '../../shared/i18n/index.ts'
import { setThemePreference, showToast } from '../design/index.ts'
import { accountBridge, isDesktopAccount } from './account-bridge.ts'
import { signInErrorMessage } from './account-menu.ts'
import { withLogInDialog } from './log-in-dialog.tsx'

let latestState: AccountState | null = null

/**
 * Loads the state of the user's account. A page can wait for this before it first renders. Its layout then doesn't
 * change later, when the account is known.
 */
export async function loadAccount(): Promise<void> {
  latestState = (await accountBridge()?.get()) ?? null
}

/** Returns the account's state, and a function `run` that runs an entry of the account menu. */
export function useAccount() {
  const [state, setState] = useState(latestState)
  useEffect(() => {
    const account = accountBridge()
    if (!account) return
    let isWanted = true
    const take = (state: AccountState) => {
      latestState = state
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
  return { state, available: account !== undefined, multi: isDesktopAccount(account), run: runAccountEntry }
}

/** Runs an entry of the account menu, and shows an error message if that fails. */
export async function runAccountEntry(id: string): Promise<void> {
  const failure = await runMenuEntry(id).catch(() => t('Couldn’t log in. Try again.'))
  if (failure) showToast({ kind: 'error', message: failure })
}

async function runMenuEntry(entryId: string): Promise<string | null> {
  const account = accountBridge()
  if (!account) return null
  const desktop = isDesktopAccount(account) ? account : null
  const [kind, value = ''] = entryId.split(/:(.*)/s)
  switch (kind) {
    case 'log-in':
    case 'add-account':
      return signInErrorMessage(await withLogInDialog(account, () => account.signIn()))
    case 'sign-up':
      return signInErrorMessage(await withLogInDialog(account, () => account.signIn({ isNew: true })))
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
