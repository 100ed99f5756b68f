import type { AgentEvent, ToolDescription } from '../../../shared/agents/turns.ts'
import type { ModelServer } from '../../ai/servers/models.ts'
import type { View } from '../../platform/types.ts'
import type { PrivateFile } from '../private-file.ts'
import type { RunningTurn } from '../running-turn.ts'
import type { McpServer } from '../server/mcp-server.ts'

/** A running turn with what is needed to run it. */
export interface Turn extends RunningTurn {
  managerTools: readonly ToolDescription[]
  /** Names of tools that the team member may not use, because they are the job of others. */
  denied?: string[]
  emit(event: AgentEvent): void
  /** Ends the turn, with an error message if it has failed. Only the first call has an effect. */
  finish(error?: string): void
  /** Asks the agent to end. If it is missing, a stopped turn ends at once. */
  interrupt?(): void
}

/** What running a turn needs from the agents' service. */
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
