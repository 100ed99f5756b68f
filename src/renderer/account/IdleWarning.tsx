/*
 * Listens for idle notices from the account bridge and shows a countdown dialog while a log-out
 * time is set. The dialog only displays the remaining time: reaching zero does nothing here, and a
 * further notice reports the log-out. Both buttons clear the time, which closes the dialog and
 * stops the timer, and then tell the bridge what was chosen.
 */
import { useEffect, useState } from 'react'
import { Button, Dialog, showToast, useT } from '../design/index.ts'
import { accountBridge } from './account-bridge.ts'

/** How often the countdown is updated, in ms. */
const COUNTDOWN_INTERVAL_MS = 250

/** Warns an inactive user with a countdown before they are logged out automatically. */
export function IdleWarning() {
  const t = useT()
  const [logoutAt, setLogoutAt] = useState<number | null>(null)
  const [now, setNow] = useState(0)
  useEffect(
    () =>
      accountBridge()?.onIdle((notice) => {
        // Set together with `logoutAt`, because the timer first ticks after 250 ms. With the
        // initial 0, the first countdown would be counted from 1970.
        setNow(Date.now())
        setLogoutAt(notice.state === 'warning' ? notice.logoutAt : null)
        if (notice.state === 'logged-out')
          showToast({ message: t('You were logged out because you were inactive.') })
      }),
    [t],
  )
  useEffect(() => {
    if (logoutAt === null) return
    const timer = setInterval(() => setNow(Date.now()), COUNTDOWN_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [logoutAt])
  if (logoutAt === null) return null
  const stay = () => {
    setLogoutAt(null)
    void accountBridge()?.staySignedIn()
  }
  const leave = () => {
    setLogoutAt(null)
    void accountBridge()?.signOut()
  }
  // Rounds up, so 4200 ms left shows 5 seconds, and stops at 0 once the time has passed.
  const seconds = Math.max(0, Math.ceil((logoutAt - now) / 1000))
  return (
    <Dialog
      open
      title={t('Are you still there?')}
      onClose={stay}
      footer={
        <>
          <Button onClick={leave}>{t('Log out')}</Button>
          <Button variant="primary" data-autofocus="" onClick={stay}>
            {t('Stay logged in')}
          </Button>
        </>
      }
    >
      <span data-idle-warning="">
        {t('For your security, you’ll be logged out in {n} seconds because you’ve been inactive.', {
          n: seconds,
        })}
      </span>
    </Dialog>
  )
}
