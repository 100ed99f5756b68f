/** Groups of tools. A team member can be limited to some of them. Each tool belongs to one group. */
export const TOOL_GROUPS = [
  { id: 'layers', label: 'Layers and pictures' },
  { id: 'styles', label: 'Variables and styles' },
  { id: 'prototype', label: 'Prototype' },
  { id: 'motion', label: 'Motion' },
  { id: 'sound', label: 'Sound' },
  { id: 'social', label: 'Social posts' },
  { id: 'app', label: 'Comments, versions and files' },
] as const

export type ToolGroupId = (typeof TOOL_GROUPS)[number]['id']
export const TOOL_GROUP_IDS: readonly ToolGroupId[] = TOOL_GROUPS.map(({ id }) => id)
