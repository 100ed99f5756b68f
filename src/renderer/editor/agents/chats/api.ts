import type { AgentCalls } from '../../../../shared/agents/calls.ts'
import { desktopAs } from '../../../files/desktop.ts'

export type { ProviderInfo, UsageInfo } from '../../../../shared/agents/providers.ts'

/** A member exists once main answers it: what isn't there isn't offered. */
export type AgentsApi = Partial<AgentCalls>

declare global {
  interface Window {
    /** In place of the application's, for pages without one. */
    __quorixAgents?: AgentsApi
  }
}

export const agentsBackend = (): AgentsApi | null =>
  (desktopAs.editor()?.agents as AgentsApi | undefined) ??
  (typeof window === 'undefined' ? null : (window.__quorixAgents ?? null))
