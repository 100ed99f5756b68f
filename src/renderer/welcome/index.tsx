import { useEffect } from 'react'
import { TooltipManager, useApplyTheme } from '../design/index.ts'
import { bridgeFor } from '../files/desktop.ts'
import { WelcomeScreen } from './WelcomeScreen.tsx'

/** The desktop application's login page. While no user is logged in, it is shown instead of the normal windows. */
export default function WelcomeApp() {
  useApplyTheme()
  const desktop = bridgeFor.welcome()
  useEffect(() => {
    const frame = requestAnimationFrame(() => desktop?.ready())
    return () => cancelAnimationFrame(frame)
  }, [desktop])
  if (!desktop) return null
  return (
    <>
      <WelcomeScreen account={desktop.account} version={desktop.version} />
      <TooltipManager />
    </>
  )
}
