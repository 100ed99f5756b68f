import type { ReactNode } from 'react'
import { useAccount } from './use-account.ts'

/** Shows what only signed-in people can use. */
export function AccountGate({ children }: { children: ReactNode }) {
  const { state } = useAccount()
  return state?.user ? children : null
}
