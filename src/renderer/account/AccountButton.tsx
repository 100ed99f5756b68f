/*
 * Draws the account button from what `useAccount` returns and renders nothing while that is
 * missing or unavailable. `createAccountMenu` builds the entries, and the id of the chosen one
 * comes back to `choose`. Settings and profile go to the caller, `connect` opens `ServerDialog`
 * through local state, and other ids, such as `log-out`, go on to `run`.
 */
import { useState } from 'react'
import { Avatar, Icon, MenuButton, useT, useTheme } from '../design/index.ts'
import './account.css'
import { createAccountMenu } from './account-menu.ts'
import { ServerDialog } from './ServerDialog.tsx'
import { useAccount } from './use-account.ts'

/** Shows who is signed in, and opens the account menu. Without `onSettings`, the menu has no entry for the settings. */
export function AccountButton({ onSettings }: { onSettings?: () => void }) {
  const t = useT()
  const { preference } = useTheme()
  const { state, available, multi, run } = useAccount()
  const [connects, setConnects] = useState(false)
  if (!available || !state) return null
  const { user } = state
  const choose = async (id: string) => {
    // The profile entry is in the menu even without `onSettings`; choosing it then does nothing.
    if (id === 'settings' || id === 'profile') return onSettings?.()
    if (id === 'connect') return setConnects(true)
    await run(id)
  }
  return (
    <>
      <MenuButton
        className="account-button"
        label={t('Account')}
        tooltip={user ? (user.name ?? user.email) : t('Account')}
        align="end"
        entries={() =>
          createAccountMenu(state, { theme: preference, multi, settings: onSettings !== undefined })
        }
        onSelect={(id) => void choose(id)}
      >
        {user ? (
          <Avatar name={user.name ?? user.email} src={user.picture} size={24} />
        ) : (
          <Icon name="24.person" />
        )}
      </MenuButton>
      {connects && (
        <ServerDialog server={state.server ?? state.lastServer} onClose={() => setConnects(false)} />
      )}
    </>
  )
}
