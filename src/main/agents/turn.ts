import type { GivenTool } from '../../shared/agents/turns.ts'
import type { View } from '../platform/types.ts'

/** An answer that an agent is giving in a chat. */
export interface RunningTurn {
  id: string
  chatId: string
  fileKey: string
  /** The page that asked: questions and calls of the turn go there alone. */
  view: View
  /** Where the agent's program works: the chat's folder, or one within it. */
  cwd: string
  /** Where the agent saves the pictures that it makes. */
  imageDirs: string[]
  connectors: string[]
  role?: 'manager' | 'worker'
  /** The answer that gave out this task. */
  givenBy?: RunningTurn
  /** That its page runs for a manager alone. */
  managerTools?: readonly GivenTool[]
  /** Ends with the turn: its calls and questions end too. */
  signal: AbortSignal
}
