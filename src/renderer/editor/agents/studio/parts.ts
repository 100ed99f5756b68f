import type { StudioTask } from '../../../../shared/agents/chats.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { GivenTool } from '../../../../shared/agents/turns.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import type { PostProblem } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { ManagerContext, ManagerEnv, StudioImage, StudioImageRequest } from './env.ts'

type Args = Record<string, unknown>

/** What the manager can do, each part a module that is loaded when it is first asked for. */
export interface StudioParts {
  /** What it is told: all of it, or a reminder where the conversation holds the rest already. */
  prompts(): Promise<{
    managerPrompt(context: ManagerContext): string
    managerReminder(context: ManagerContext): string
  }>
  /** Tools that nobody else may call, and the way to do one of its tasks again. */
  tools(): Promise<{
    MANAGER_TOOLS: readonly GivenTool[]
    runManagerTool(env: ManagerEnv, name: string, args: Args): Promise<ToolResult>
    /** Throws why it can't. */
    runAgain(env: ManagerEnv, task: StudioTask, prompt: string): Promise<StudioTask>
  }>
  /** The brands' library, for agents. */
  library(): Promise<{ runLibraryTool(ed: EditorController, name: string, args: Args): Promise<ToolResult> }>
  pictures(): Promise<{
    runStudioImage(
      ed: EditorController,
      request: StudioImageRequest,
      signal: AbortSignal,
    ): Promise<StudioImage>
  }>
  fixes(): Promise<{
    relayoutTask(
      env: ManagerEnv,
      nodeId: string,
      name: string,
      problems: readonly Pick<PostProblem, 'detail' | 'box'>[],
      brand: Brand | null,
    ): StudioTask
  }>
}

/** One that is missing is offered nowhere. There is a manager once it has its prompts and its tools. */
export const STUDIO_PARTS: Partial<StudioParts> = {
  prompts: () => import('./prompts.ts'),
  library: () => import('./library.ts'),
  tools: () => import('./tools/index.ts'),
  pictures: () => import('./pictures/run.ts'),
  fixes: () => import('./review/fixes.ts'),
}
