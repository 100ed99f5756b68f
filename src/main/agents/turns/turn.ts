import type { AgentEvent, GivenTool } from '../../../shared/agents/turns.ts'
import type { ModelServer } from '../../ai/servers/models.ts'
import type { View } from '../../platform/types.ts'
import type { PrivateFile } from '../private-file.ts'
import type { McpServer } from '../server/server.ts'
import type { RunningTurn } from '../turn.ts'

/** What only the running of a turn needs to know of it. */
export interface Turn extends RunningTurn {
  managerTools: readonly GivenTool[]
  /** Names of tools that are other members' job. */
  denied?: string[]
  emit(event: AgentEvent): void
  /** The first call counts. */
  finish(error?: string): void
  /** Asks the agent to end. Without it the turn ends at once when it is stopped. */
  interrupt?(): void
}

/** Where turns run. */
export interface TurnsHost {
  readonly turns: Map<string, RunningTurn>
  readonly managerNames: Set<string>
  readonly settings: PrivateFile
  readonly server: McpServer | null
  readonly connectors: { enabled(ids: readonly string[]): Promise<string[]> }
  readonly providers: { serverRoute(id: string): Promise<(ModelServer & { apiKey?: string }) | null> }
  readonly needs: { fileOf(view: View): string | null; reportPrompt(fileKey: string, prompt: string): void }
  chatFolder(chatId: string): string
}
