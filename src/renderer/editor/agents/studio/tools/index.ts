/*
 * Dispatches the manager's tool calls by name. Library tools go to the environment; other names
 * are looked up in a map of functions with one shared signature, environment and arguments in and
 * a tool result out. Whatever a tool throws becomes an error result, so the caller handles one
 * kind of answer. The tool definitions and the rerun function are re-exported here, but rerunning
 * isn't a tool in the map.
 */
import {
  createErrorResult,
  createTextResult,
  type ToolResult,
} from '../../../../../shared/agents/tool-call.ts'
import { LIBRARY_TOOL_NAMES } from '../../../../../shared/agents/tools/library.ts'
import type { ManagerEnv } from '../manager-env.ts'
import { makePosts } from '../posts/make-posts.ts'
import { presentReviewAndFix } from '../review/report-review.ts'
import { captureFramesForReview } from '../review/show-frames.ts'
import { askChoice, showForm } from './cards.ts'
import { delegateTask, stopTask, waitForTasks } from './tasks.ts'

export { MANAGER_TOOLS } from './definitions.ts'
export { runAgain } from './run-again.ts'

type Args = Record<string, unknown>
type ManagerTool = (env: ManagerEnv, args: Args) => ToolResult | Promise<ToolResult>

const TOOL_FUNCTIONS: ReadonlyMap<string, ManagerTool> = new Map<string, ManagerTool>([
  ['delegate_task', delegateTask],
  ['wait_tasks', waitForTasks],
  ['stop_task', stopTask],
  ['ask_choice', askChoice],
  ['show_form', showForm],
  ['make_posts', makePosts],
  ['review', captureFramesForReview],
  ['report_review', presentReviewAndFix],
  [
    'make_brand_library',
    async (env) =>
      createTextResult({
        ...(await env.brandLibrary()),
        note: 'The owner publishes it himself (the Publish dialog).',
      }),
  ],
])

/** Runs a tool of the manager. Never throws; errors are returned as results. */
export async function runManagerTool(env: ManagerEnv, name: string, args: Args = {}): Promise<ToolResult> {
  try {
    // The `await` is needed although the value is returned at once: a bare promise would reject
    // outside this `try`.
    if (LIBRARY_TOOL_NAMES.has(name)) return await env.library(name, args)
    const run = TOOL_FUNCTIONS.get(name)
    return run ? await run(env, args) : createErrorResult(`Unknown tool ${name}`)
  } catch (error) {
    return createErrorResult(error)
  }
}
