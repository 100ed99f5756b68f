import { useEffect } from 'react'
import type { AccountState } from '../../shared/account/state.ts'
import { showToast, useT } from '../design/index.ts'
import { accountBridge } from './account-bridge.ts'

/**
 * Tells users who have just logged in that they will be logged out when they quit, if their system can't store the
 * session. Set `showImmediately` on a page that may have been opened by the log-in itself.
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
