import { VuzirConnection } from './VuzirConnection.tsx'

export function AccountTab() {
  return <VuzirConnection />
}
