import type { ToolDescription } from '../../shared/agents/turns.ts'
import type { View } from '../platform/types.ts'

/** An agent's response to a chat message, while it is running. */
export interface RunningTurn {
  id: string
  chatId: string
  fileKey: string
  /** The page that sent the message. Permission questions and tool calls of the turn go only to this page. */
  view: View
  /** Working directory of the agent's program: the chat's folder or a subfolder. */
  cwd: string
  /** Folders in which the agent's program saves the images it generates. */
  imageDirs: string[]
  connectors: string[]
  role?: 'manager' | 'worker'
  /** For a task: the turn of the manager agent that assigned it. */
  givenBy?: RunningTurn
  /** Tools that the page provides only for a manager agent. */
  managerTools?: readonly ToolDescription[]
  /** Aborts when the turn ends, together with its tool calls and permission questions. */
  signal: AbortSignal
}
