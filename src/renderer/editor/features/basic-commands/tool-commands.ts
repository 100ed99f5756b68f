import { TOOLS, type ToolId } from '../../../../shared/design/tools.ts'
import { isToolAllowed } from '../../commands/allowed-tools.ts'
import { ENGINE_TOOL } from '../../commands/tool-ids.ts'
import type { EditorCommand } from '../../commands/types.ts'
import { isViewOnly } from '../../controller/modes.ts'

/**
 * The tools whose commands are defined here. Other tools, such as comments and measurements, belong to their own
 * features.
 */
const BASIC_TOOLS: readonly ToolId[] = [
  'move',
  'hand',
  'scale',
  'frame',
  'section',
  'slice',
  'rectangle',
  'line',
  'arrow',
  'ellipse',
  'polygon',
  'star',
  'pen',
  'pencil',
  'text',
  'text-on-path',
  'eyedropper',
]

export const toolCommands: readonly EditorCommand[] = [
  ...BASIC_TOOLS.map(
    (id): EditorCommand => ({
      id: `tool.${id}`,
      label: TOOLS[id].label,
      enabled: (ed) => isToolAllowed(id, ed.ui.get().mode ?? 'design', isViewOnly(ed)),
      run: (ed) => {
        ed.setTool(ENGINE_TOOL[id])
        ed.focusCanvas()
      },
    }),
  ),
]
