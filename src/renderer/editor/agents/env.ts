import type { PageToolCall } from '../../../shared/agents/tool-call.ts'
import type { EditorController } from '../controller/controller.ts'

/** What a tool works with. */
export interface ToolEnv {
  ed: EditorController
  call: PageToolCall
  /** Ends when nobody waits for the answer any more. */
  signal: AbortSignal
}
