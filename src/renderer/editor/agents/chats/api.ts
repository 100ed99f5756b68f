import type { AgentCalls } from '../../../../shared/agents/calls.ts'
import { desktopAs } from '../../../files/desktop.ts'

export type { ProviderInfo, UsageInfo } from '../../../../shared/agents/providers.ts'

export type AgentsApi = AgentCalls

declare global {
  interface Window {
    /** In place of the application's, for pages without one. */
    __quorixAgents?: AgentsApi
  }
}

/** Null without the desktop. */
export const agentsBackend = (): AgentsApi | null =>
  desktopAs.editor()?.agents ?? (typeof window === 'undefined' ? null : (window.__quorixAgents ?? null))
