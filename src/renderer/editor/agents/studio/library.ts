import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { LIBRARY_TOOL_NAMES } from '../../../../shared/agents/tools/library.ts'
import type { EditorController } from '../../controller/controller.ts'
import { findFeatureTool } from '../../registry.ts'

/**
 * Runs one of the tools for the library of brands. It can be called at any time, not only during an agent's response.
 * Never throws.
 */
export async function runLibraryTool(
  ed: EditorController,
  name: string,
  args: Record<string, unknown> = {},
): Promise<ToolResult> {
  try {
    const run = LIBRARY_TOOL_NAMES.has(name) ? await findFeatureTool(name) : undefined
    if (!run) return createErrorResult(`${name} isn't a library tool`)
    return await run({ ed, write: (_label, change) => change() }, args)
  } catch (error) {
    return createErrorResult(error)
  }
}
