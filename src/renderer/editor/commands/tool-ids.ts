import type { EngineToolName } from '../../../../engine/index.ts'
import type { ToolId } from '../../../shared/design/tools.ts'

/** The engine's tool for each tool in the toolbar. */
export const ENGINE_TOOL: Readonly<Record<ToolId, EngineToolName>> = {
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
  image: 'IMAGE',
  pen: 'PEN',
  pencil: 'PENCIL',
  brush: 'BRUSH',
  text: 'TEXT',
  'text-on-path': 'TEXT_PATH',
  comment: 'COMMENT',
  annotation: 'ANNOTATION',
  measurement: 'MEASUREMENT',
  eyedropper: 'EYEDROPPER',
}

export const TOOL_IDS = Object.keys(ENGINE_TOOL) as ToolId[]
const TOOL_BY_ENGINE_NAME = new Map(TOOL_IDS.map((id) => [ENGINE_TOOL[id], id]))

/**
 * Returns the toolbar's tool that corresponds to an engine tool. If the toolbar doesn't have the tool, it shows Move as
 * active.
 */
export const toolbarToolOf = (tool: EngineToolName): ToolId => TOOL_BY_ENGINE_NAME.get(tool) ?? 'move'
