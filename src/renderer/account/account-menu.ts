/*
 * Builds the account menu as plain data and words the errors of a failed log-in.
 * `createAccountMenu` puts the theme and settings entries in each variant and adds the rest
 * according to the state: nothing more without a state, the log-in entries without a user, or the
 * profile, accounts and log-out for a signed-in user. The entry ids are the contract with the code
 * that handles a selection, so renaming one here requires the same change there.
 */
import { isSignInErrorMessage } from '../../shared/account/sign-in.ts'
import type { AccountState, SignInResult } from '../../shared/account/state.ts'
import { t } from '../../shared/i18n/index.ts'
import type { MenuEntry } from '../design/index.ts'

interface MenuOptions {
  theme?: 'light' | 'dark' | 'system'
  /** Whether several accounts can be signed in at the same time. */
  multi?: boolean
  /** Whether the page can open the settings. */
  settings?: boolean
}

export function createAccountMenu(state: AccountState | null, options: MenuOptions = {}): MenuEntry[] {
  const { theme = 'system', multi = false, settings = true } = options
  // The prefix keeps theme ids apart from the other entries: `dark` becomes `theme:dark`.
  const choice = (id: string, label: string) => ({ id: `theme:${id}`, label, checked: theme === id })
  const common: MenuEntry[] = [
    {
      id: 'theme',
      label: t('Change theme'),
      icon: '24.window.layout',
      items: [
        choice('light', t('Light')),
        choice('dark', t('Dark')),
        choice('system', t('Use system setting')),
      ],
    },
    ...(settings ? [{ id: 'settings', label: t('Settings'), icon: '24.sliders' } as const] : []),
  ]
  if (!state) return common
  const { user, accounts } = state
  if (!user) return [...createSignedOutEntries(state), '-', ...common]
  // Falls back to the current user if the state lists no accounts, so the list has at least one
  // entry.
  const list = accounts.length > 0 ? accounts : [user]
  // With two accounts and `multi`, both are listed and the user can log out of all. With one
  // account, or without `multi`, neither appears.
  const isSeveral = multi && list.length > 1
  return [
    {
      id: 'profile',
      label: user.name ?? user.email,
      profile: { email: user.email, ...(user.picture && { picture: user.picture }) },
    },
    '-',
    ...common,
    '-',
    ...(isSeveral ? list : []).map((each) => ({
      id: `account:${each.id}`,
      label: each.name ?? each.email,
      ...(each.name && { hint: each.email }),
      avatar: { name: each.name ?? each.email, ...(each.picture && { picture: each.picture }) },
      checked: each.id === user.id,
      checkEnd: true,
    })),
    ...(multi ? [{ id: 'add-account', label: t('Add account'), icon: '24.plus' } as const] : []),
    { id: 'log-out', label: t('Log out'), icon: '24.log-out' },
    ...(isSeveral ? [{ id: 'log-out-all', label: t('Log out of all accounts') }] : []),
  ]
}

function createSignedOutEntries({ signingIn, server, google }: AccountState): MenuEntry[] {
  // A running log-in comes first: whatever the server is, the user can then only cancel it.
  if (signingIn)
    return [
      { id: 'waiting', label: t('Waiting for the browser…'), disabled: true },
      { id: 'cancel-log-in', label: t('Cancel') },
    ]
  // Without a server there is nowhere to log in yet, so the entry leads to choosing one.
  if (server === null) return [{ id: 'connect', label: t('Work with others…') }]
  return [{ id: 'log-in', label: google ? t('Log in with Google…') : t('Log in…') }]
}

/** Returns the message for a user whose log-in failed. Returns null if it succeeded, or if the user cancelled it. */
export function signInErrorMessage(result: SignInResult): string | null {
  if (result.ok || result.error === 'cancelled') return null
  if (result.error === 'timeout') return t('Log in timed out. Try again.')
  // A message is passed on only if `isSignInErrorMessage` recognises it; otherwise the user reads
  // the general sentence.
  return isSignInErrorMessage(result.message) ? result.message : t('Couldn’t log in. Try again.')
}
