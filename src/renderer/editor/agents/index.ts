/*
 * Connects the agents service of an open file with the tool calls that arrive through the agents
 * API.
 */
import type { EditorController } from '../controller/controller.ts'
import { perFileService } from '../file-services.ts'
import { getAgentsApi } from './chats/api.ts'
import { AgentsService } from './service.ts'

export type { AgentsService } from './service.ts'

export const agentsOf = perFileService((ed: EditorController) => new AgentsService(ed))

/** Lets agents call tools in the open file. */
export const attachAgents = (ed: EditorController): (() => void) | undefined => {
  const agents = agentsOf(ed)
  // Without an agents API this is undefined, so callers must check before calling the result.
  return getAgentsApi()?.onToolCall((call, signal) => agents.runToolCall(call, signal))
}
