import type { ReactNode } from 'react'
import { useAccount } from './use-account.ts'

/** Shows its children only to signed-in users. */
export function AccountGate({ children }: { children: ReactNode }) {
  const { state } = useAccount()
  return state?.user ? children : null
}
