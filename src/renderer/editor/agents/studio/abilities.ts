import type { StudioTask } from '../../../../shared/agents/chats.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { ToolDescription } from '../../../../shared/agents/turns.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import type { PostProblem } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import * as library from './library.ts'
import type { ManagerContext, ManagerEnv, StudioImage, StudioImageRequest } from './manager-env.ts'

type Args = Record<string, unknown>

/** The abilities of the manager agent. Each is a module, and large ones are loaded when they are first needed. */
export interface ManagerAbilities {
  /**
   * Loads the functions that write the manager's instructions. `managerPrompt` writes all of them, and
   * `managerReminder` a short version for conversations that already contain them.
   */
  loadPrompts(): Promise<{
    managerPrompt(context: ManagerContext): string
    managerReminder(context: ManagerContext): string
  }>
  /** Loads the tools that only the manager may use, and the functions that run them. */
  tools(): Promise<{
    MANAGER_TOOLS: readonly ToolDescription[]
    runManagerTool(env: ManagerEnv, name: string, args: Args): Promise<ToolResult>
    /** Runs one of the manager's tasks again. Throws an error with the reason if that isn't possible. */
    runAgain(env: ManagerEnv, task: StudioTask, prompt: string): Promise<StudioTask>
  }>
  /** Runs the tools for the library of brands. */
  library(): Promise<{ runLibraryTool(ed: EditorController, name: string, args: Args): Promise<ToolResult> }>
  pictures(): Promise<{
    runStudioImage(
      ed: EditorController,
      request: StudioImageRequest,
      signal: AbortSignal,
    ): Promise<StudioImage>
  }>
  loadFixes(): Promise<{
    relayoutTask(
      env: ManagerEnv,
      nodeId: string,
      name: string,
      problems: readonly Pick<PostProblem, 'detail' | 'box'>[],
      brand: Brand | null,
    ): StudioTask
  }>
}

/**
 * The abilities that are available. The user isn't offered any others. Without `loadPrompts` and `tools`, there is no
 * manager at all.
 */
export const MANAGER_ABILITIES: Partial<ManagerAbilities> = {
  loadPrompts: () => import('./prompts.ts'),
  library: async () => library,
  tools: () => import('./tools/index.ts'),
  pictures: () => import('./pictures/generate.ts'),
  loadFixes: () => import('./review/fixes.ts'),
}
