import { type ReactNode, useEffect, useState } from 'react'
import type { SignInResult } from '../../shared/account/state.ts'
import { signInFailure } from '../account/menu.ts'
import { useAccount } from '../account/use-account.ts'
import { completeWebSignIn, webAccount } from '../account/web-account.ts'
import { Welcome } from './Welcome.tsx'
import { WelcomeScreen } from './WelcomeScreen.tsx'

/** In a browser people log in before they see their files. */
export default function WebGate({ children }: { children: ReactNode }) {
  const { state } = useAccount()
  const [back, setBack] = useState<{ result: SignInResult | null } | null>(null)
  useEffect(() => {
    void completeWebSignIn().then((result) => setBack({ result }))
  }, [])
  if (!state || !back)
    return <Welcome state={null} method={null} error={null} onSignIn={() => {}} onCancel={() => {}} />
  if (state.user) return children
  return <WelcomeScreen account={webAccount} initialError={back.result && signInFailure(back.result)} />
}
