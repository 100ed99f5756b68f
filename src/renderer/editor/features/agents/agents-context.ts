import { createContext, useContext, useSyncExternalStore } from 'react'
import type { ManagerPanelApi } from '../../agents/chats/manager-api.ts'
import type { AgentsState } from '../../agents/chats/state.ts'
import type { AgentsService } from '../../agents/index.ts'

/** The part of the agents service that the components of the chat panel use. */
export type ChatAgents = Pick<
  AgentsService,
  | 'get'
  | 'subscribe'
  | 'api'
  | 'send'
  | 'stop'
  | 'undoTurn'
  | 'applyTurn'
  | 'answerConsent'
  | 'attachmentPreview'
  | 'openSetting'
  | 'managerSettings'
> & { studio: ManagerPanelApi | null }

/**
 * Provides the agents service to the components of the chat panel. The component gallery provides a substitute, because
 * it shows these components without an open file.
 */
export const AgentsContext = createContext<ChatAgents | null>(null)

export function useAgents(): ChatAgents {
  const agents = useContext(AgentsContext)
  if (!agents) throw new Error('useAgents: there are no agents here')
  return agents
}

/**
 * Returns a part of the agents' state. `select` is called for each word of an answer that is being received, so it has
 * to return an existing value instead of creating a new object.
 */
export function useAgentsState<T>(select: (state: AgentsState) => T): T {
  const { subscribe, get } = useAgents()
  return useSyncExternalStore(subscribe, () => select(get()))
}
