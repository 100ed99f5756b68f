import { formatShortcut } from './keys.ts'
import type { ToolId } from './tools.ts'

export type EditorModeId = 'design' | 'dev' | 'draw' | 'motion' | 'social'

export interface ModeEntry {
  id: EditorModeId
  /** English name, which is also the key of its translation. */
  label: string
  icon: string
  shortcut?: string
  badge?: string
}

export const EDITOR_MODES: readonly ModeEntry[] = [
  { id: 'draw', label: 'Draw', icon: '24.brush' },
  { id: 'design', label: 'Design', icon: '24.mode.design' },
  { id: 'motion', label: 'Motion', icon: '24.motion' },
  { id: 'social', label: 'Social', icon: '24.social' },
  { id: 'dev', label: 'Dev Mode', icon: '24.mode.dev', shortcut: formatShortcut(['shift', 'd']) },
]

export interface ToolGroup {
  id: string
  /** Name of the menu with the group's tools. */
  label: string
  /** The tools in the group. The first one is the default. */
  tools: readonly [ToolId, ...ToolId[]]
  /** Width of the group's menu in pixels. */
  menuWidth?: number
}

const group = (id: string, label: string, ...tools: ToolGroup['tools']): ToolGroup => ({
  id,
  label,
  tools,
  ...(tools.length > 1 && { menuWidth: 240 }),
})

const MOVE = group('move', 'Move tools', 'move', 'hand', 'scale')
const REGION = group('region', 'Region tools', 'frame', 'section', 'slice')
const SHAPE = group(
  'shape',
  'Shape tools',
  'rectangle',
  'line',
  'arrow',
  'ellipse',
  'polygon',
  'star',
  'image',
)
const TEXT = group('text', 'Text tools', 'text', 'text-on-path')
const COMMENT = group('comment', 'Comment tools', 'comment', 'annotation', 'measurement')

export const TOOL_GROUPS: readonly ToolGroup[] = [
  MOVE,
  REGION,
  SHAPE,
  group('creation', 'Creation tools', 'pen', 'pencil'),
  TEXT,
  COMMENT,
]
const DRAW_TOOL_GROUPS: readonly ToolGroup[] = [
  MOVE,
  group('pen', 'Pen', 'pen'),
  group('pencil', 'Pencil', 'pencil'),
  group('brush', 'Brush', 'brush'),
  SHAPE,
  TEXT,
]
const DEV_TOOL_GROUPS: readonly ToolGroup[] = [
  group('move', 'Move tools', 'move', 'hand'),
  group('eyedropper', 'Pick color', 'eyedropper'),
  group('measurement', 'Measurement', 'measurement'),
  group('annotation', 'Annotation', 'annotation'),
  group('comment', 'Comment', 'comment'),
]

export const toolGroups = (mode: EditorModeId): readonly ToolGroup[] =>
  mode === 'dev' ? DEV_TOOL_GROUPS : mode === 'draw' ? DRAW_TOOL_GROUPS : TOOL_GROUPS

/** Returns the id of the group that contains a tool in this mode, or undefined if the mode doesn't have the tool. */
export const toolGroupOf = (tool: ToolId, mode: EditorModeId): string | undefined =>
  toolGroups(mode).find(({ tools }) => tools.includes(tool))?.id
