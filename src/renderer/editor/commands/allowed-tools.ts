import type { EditorModeId } from '../../../shared/design/tool-groups.ts'
import type { ToolId } from '../../../shared/design/tools.ts'

const VIEW_TOOLS: readonly ToolId[] = ['move', 'hand', 'comment']
const DEV_TOOLS: readonly ToolId[] = ['move', 'hand', 'comment', 'annotation', 'measurement', 'eyedropper']

/** Whether a mode lets one use a tool, and whoever may only look. */
export function allowedTool(tool: ToolId, mode: EditorModeId, viewOnly: boolean): boolean {
  if (viewOnly && mode !== 'dev') return VIEW_TOOLS.includes(tool)
  if (mode === 'dev') return DEV_TOOLS.includes(tool)
  return tool === 'brush' ? mode === 'draw' : tool !== 'eyedropper'
}
