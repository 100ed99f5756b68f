import type { UsageWindow } from './turns.ts'

/** Types of providers, which respond in chats: agent programs on this device and model servers. */

export interface AuthState {
  state: 'connected' | 'signed-out' | 'not-installed' | 'signing-in'
  /** Why the provider is in this state, or what the user can do about it. */
  detail?: string
  /** The account's email address or name. */
  account?: string
  plan?: string
  /** URL of the page where the user finishes the current log-in. */
  url?: string
}

export interface Install {
  /** Shell command that installs the program. */
  command?: string
  page: string
}

export interface ProviderInfo {
  id: string
  /** Id of the agent program, or "openai-compatible" for a model server. */
  kind: string
  label: string
  note?: string
  available: boolean
  /** Path of the program, or URL of the server. */
  detail?: string
  models: string[]
  modelLabels?: Record<string, string>
  /** Levels of reasoning effort that the provider supports, with its default first. */
  efforts?: string[]
  problem?: string
  auth?: AuthState
  hasKey?: boolean
  install?: Install
}

/** How much of a plan is used, as last reported by the provider. */
export interface UsageInfo {
  providerId: string
  windows: UsageWindow[]
  /** Time of the report, in ms since 1970. */
  at: number
}

export interface InstallResult {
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
