import type { EditorModeId } from '../../../shared/design/tool-groups.ts'
import type { ToolId } from '../../../shared/design/tools.ts'

const VIEW_TOOLS: readonly ToolId[] = ['move', 'hand', 'comment']
const DEV_VIEW_TOOLS: readonly ToolId[] = [...VIEW_TOOLS, 'eyedropper']
const DEV_TOOLS: readonly ToolId[] = [...DEV_VIEW_TOOLS, 'annotation', 'measurement']

/** Whether a tool is available in a mode. Users who may only view the file have fewer tools. */
export function isToolAllowed(tool: ToolId, mode: EditorModeId, viewOnly: boolean): boolean {
  if (mode === 'dev') return (viewOnly ? DEV_VIEW_TOOLS : DEV_TOOLS).includes(tool)
  if (viewOnly) return VIEW_TOOLS.includes(tool)
  return tool === 'brush' ? mode === 'draw' : tool !== 'eyedropper'
}
