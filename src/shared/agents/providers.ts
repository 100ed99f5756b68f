import type { UsageWindow } from './turns.ts'

/** Who can answer in chats: agents' programs on this computer, and model servers. */

export interface AuthState {
  state: 'connected' | 'signed-out' | 'not-installed' | 'signing-in'
  /** A reason, or what to do. */
  detail?: string
  /** An e-mail address or a name. */
  account?: string
  plan?: string
  /** Where the sign-in that runs goes on. */
  url?: string
}

export interface Install {
  /** A command of a shell. */
  command?: string
  page: string
}

export interface ProviderInfo {
  id: string
  /** Of an agent its id; "openai-compatible" of a server. */
  kind: string
  label: string
  note?: string
  available: boolean
  /** The program's path, or the server's address. */
  detail?: string
  models: string[]
  modelLabels?: Record<string, string>
  /** The first is what it takes by itself. */
  efforts?: string[]
  problem?: string
  auth?: AuthState
  hasKey?: boolean
  install?: Install
}

/** How much of a plan is used, as the agent said last. */
export interface UsageInfo {
  providerId: string
  windows: UsageWindow[]
  /** In ms. */
  at: number
}

export interface InstallAnswer {
  ok: boolean
  opened?: 'page' | 'installed'
  error?: string
}

export interface ProviderTest {
  ok: boolean
  models: string[]
  error?: string
  version?: string
}
