import type { AgentEvent, ToolDescription } from '../../../shared/agents/turns.ts'
import type { ModelServer } from '../../ai/servers/models.ts'
import type { View } from '../../platform/types.ts'
import type { PrivateFile } from '../private-file.ts'
import type { RunningTurn } from '../running-turn.ts'
import type { McpServer } from '../server/mcp-server.ts'

/** A running turn, with the functions that report its events and end it. */
export interface Turn extends RunningTurn {
  managerTools: readonly ToolDescription[]
  /** Names of tools that the agent may not call, because they are the job of other agents in the user's team. */
  denied?: string[]
  emit(event: AgentEvent): void
  /** Ends the turn, with an error message if it has failed. Only the first call has an effect. */
  finish(error?: string): void
  /** Asks the agent to end. If this isn't set, a stopped turn ends at once. */
  interrupt?(): void
}

/** The parts of the agents' service that are needed to run a turn. */
export interface TurnsHost {
  readonly turns: Map<string, RunningTurn>
  readonly managerNames: Set<string>
  readonly settings: PrivateFile
  readonly server: McpServer | null
  readonly connectors: { filterEnabledIds(ids: readonly string[]): Promise<string[]> }
  readonly providers: { serverRoute(id: string): Promise<(ModelServer & { apiKey?: string }) | null> }
  readonly needs: { fileOf(view: View): string | null; reportPrompt(fileKey: string, prompt: string): void }
  chatFolder(chatId: string): string
}
