import { createContext, useContext, useSyncExternalStore } from 'react'
import type { AgentsState } from '../../agents/chats/state.ts'
import type { Studio } from '../../agents/chats/studio.ts'
import type { AgentsService } from '../../agents/index.ts'

/** What the panel's parts ask of the file's agents. */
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
> & { studio: Studio | null }

/** Around the panel's parts: the gallery shows them without an open file. */
export const AgentsContext = createContext<ChatAgents | null>(null)

export function useAgents(): ChatAgents {
  const agents = useContext(AgentsContext)
  if (!agents) throw new Error('useAgents: there are no agents here')
  return agents
}

/** `select` must answer a kept value: with every word that comes, all who use this are asked. */
export function useAgentsState<T>(select: (state: AgentsState) => T): T {
  const { subscribe, get } = useAgents()
  return useSyncExternalStore(subscribe, () => select(get()))
}
