import type { StudioTask } from '../../../../shared/agents/chats.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { ToolDescription } from '../../../../shared/agents/turns.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import type { PostProblem } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { ManagerContext, ManagerEnv, StudioImage, StudioImageRequest } from './manager-env.ts'

type Args = Record<string, unknown>

/** The abilities of the manager agent. Each is a module that is loaded when it is first needed. */
export interface ManagerAbilities {
  /** Write the manager's instructions: all of them, or a reminder if the conversation already contains the rest. */
  loadPrompts(): Promise<{
    managerPrompt(context: ManagerContext): string
    managerReminder(context: ManagerContext): string
  }>
  /** The tools that only the manager may use, and a function that runs one of its tasks again. */
  tools(): Promise<{
    MANAGER_TOOLS: readonly ToolDescription[]
    runManagerTool(env: ManagerEnv, name: string, args: Args): Promise<ToolResult>
    /** Throws with the reason if the task can't run again. */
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
 * The abilities that exist. A missing one isn't offered to the user; without `prompts` and `tools` there is no manager.
 */
export const MANAGER_ABILITIES: Partial<ManagerAbilities> = {
  loadPrompts: () => import('./prompts.ts'),
  library: () => import('./library.ts'),
  tools: () => import('./tools/index.ts'),
  pictures: () => import('./pictures/generate.ts'),
  loadFixes: () => import('./review/fixes.ts'),
}
