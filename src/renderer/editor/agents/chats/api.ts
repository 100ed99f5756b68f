import type { AgentCalls } from '../../../../shared/agents/calls.ts'
import type { AgentTurnRequest, TurnEvent, UsageWindow } from '../../../../shared/agents/turns.ts'
import { desktopAs } from '../../../files/desktop.ts'

/** An agent on this computer or a model server, as main finds it. */
export interface ProviderInfo {
  id: string
  kind: string
  label: string
  available: boolean
  /** The program's path, or the server's address. */
  detail?: string
  models: string[]
  modelLabels?: Record<string, string>
  efforts?: string[]
  problem?: string
  [more: string]: unknown
}

/** How much of a plan is used, as the agent said last. */
export interface UsageInfo {
  providerId: string
  windows: UsageWindow[]
  at: number
}

/** What chats ask of main. */
export interface TurnCalls {
  /** Answers before any event, call or question of the turn. */
  turn(request: AgentTurnRequest): Promise<{ turnId: string }>
  stop(of: { turnId: string }): unknown
  onEvent(listener: (event: TurnEvent) => void): () => void
  providers(how?: { fresh?: boolean }): Promise<ProviderInfo[]>
  usage(of: { providerId: string; fresh?: boolean }): Promise<UsageInfo | null>
}

/** A member exists once main answers it: what isn't there isn't offered. */
export type AgentsApi = Partial<AgentCalls & TurnCalls>

declare global {
  interface Window {
    /** In place of the application's, for pages without one. */
    __quorixAgents?: AgentsApi
  }
}

export const agentsBackend = (): AgentsApi | null =>
  (desktopAs.editor()?.agents as AgentsApi | undefined) ??
  (typeof window === 'undefined' ? null : (window.__quorixAgents ?? null))
