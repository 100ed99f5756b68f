/*
 * Runs a tool call by its name, and returns an error result for an unknown name or a destroyed
 * engine.
 */
import { errorResult, type ToolResult } from '../../../shared/agents/tool-call.ts'
import type { ToolEnv } from './env.ts'
import { getSelection } from './tools/selection.ts'

type Tool = (env: ToolEnv) => ToolResult | Promise<ToolResult>

/**
 * A Map finds only its own entries, not inherited names.
 */
const RUNS: ReadonlyMap<string, Tool> = new Map([['get_selection', getSelection]])

export async function runTool(env: ToolEnv): Promise<ToolResult> {
  const run = RUNS.get(env.call.name)
  if (!run) return errorResult(`Unknown tool ${env.call.name}`)
  if (env.ed.engine.destroyed) return errorResult('The file is closing.')
  return run(env)
}
