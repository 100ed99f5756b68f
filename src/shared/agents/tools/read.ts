import type { AgentTool } from './tool.ts'

export const READ_TOOLS: readonly AgentTool[] = [
  {
    name: 'get_selection',
    title: 'Get selection',
    description: 'The open file, its pages, the current page and the selected layers.',
    inputSchema: { type: 'object', properties: {} },
    write: false,
  },
]
