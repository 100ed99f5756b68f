import { useEffect } from 'react'
import type { AccountState } from '../../shared/account/state.ts'
import { showToast, useT } from '../design/index.ts'
import { accountBridge } from './account-bridge.ts'

/**
 * Shows a notice after a log-in if the system can't store the session, because the user will then be logged out on
 * quitting. With `showImmediately`, also shows it if the user is already logged in when the page loads. Use this for
 * pages that open right after the log-in.
 */
export function useLogoutOnQuitNotice(showImmediately = false) {
  const t = useT()
  useEffect(() => {
    const account = accountBridge()
    if (!account) return
    let wasTold = !showImmediately
    const look = ({ user, notKept }: AccountState) => {
      const isBrief = !!user && notKept === true
      if (isBrief && !wasTold && document.visibilityState === 'visible')
        showToast({
          message: t(
            'You’ll be logged out when you quit: your system has no key store to keep you logged in.',
          ),
          duration: 10_000,
        })
      wasTold = isBrief
    }
    account.get().then(look, () => {})
    return account.onChanged(look)
  }, [t, showImmediately])
}
