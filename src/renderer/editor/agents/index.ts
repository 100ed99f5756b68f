import type { EditorController } from '../controller/controller.ts'
import { perFile } from '../per-file.ts'
import { agentsBackend } from './chats/api.ts'
import { AgentsService } from './service.ts'

export type { AgentsService } from './service.ts'

export const agentsOf = perFile((ed: EditorController) => new AgentsService(ed))

/** Lets agents call tools in the open file. */
export const attachAgents = (ed: EditorController): (() => void) | undefined => {
  const agents = agentsOf(ed)
  return agentsBackend()?.onToolCall((call, signal) => agents.answer(call, signal))
}
