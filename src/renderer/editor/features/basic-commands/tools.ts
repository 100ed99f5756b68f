import type { EngineToolName } from '../../../../../engine/index.ts'
import { TOOLS, type ToolId } from '../../../../shared/design/tools.ts'
import type { EditorCommand } from '../../commands/types.ts'
import { choosePictures } from './place-images.ts'

/** Comments, annotations and measurements bring their tools with them. */
const ENGINE_TOOL = {
  move: 'MOVE',
  hand: 'HAND',
  scale: 'SCALE',
  frame: 'FRAME',
  section: 'SECTION',
  slice: 'SLICE',
  rectangle: 'RECTANGLE',
  line: 'LINE',
  arrow: 'ARROW',
  ellipse: 'ELLIPSE',
  polygon: 'POLYGON',
  star: 'STAR',
  pen: 'PEN',
  pencil: 'PENCIL',
  text: 'TEXT',
  'text-on-path': 'TEXT_PATH',
} as const satisfies Partial<Record<ToolId, EngineToolName>>

export const toolCommands: readonly EditorCommand[] = [
  ...Object.entries(ENGINE_TOOL).map(
    ([id, tool]): EditorCommand => ({
      id: `tool.${id}`,
      label: TOOLS[id as ToolId].label,
      run: (ed) => {
        ed.setTool(tool)
        ed.focusCanvas()
      },
    }),
  ),
  { id: 'tool.image', label: TOOLS.image.label, run: (ed) => void choosePictures(ed) },
]
