import type { AgentCalls } from '../../../../shared/agents/calls.ts'
import { bridgeFor } from '../../../files/desktop.ts'

export type { ProviderInfo, UsageInfo } from '../../../../shared/agents/providers.ts'

export type AgentsApi = AgentCalls

declare global {
  interface Window {
    /** Replaces the desktop application's agents in pages that run without it, such as tests. */
    __quorixAgents?: AgentsApi
  }
}

/** Returns the interface to the agents, or null without the desktop application. */
export const getAgentsApi = (): AgentsApi | null =>
  bridgeFor.editor()?.agents ?? (typeof window === 'undefined' ? null : (window.__quorixAgents ?? null))
