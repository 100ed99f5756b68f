import { APP_TOOLS } from './app.ts'
import { COMMAND_TOOLS } from './commands.ts'
import { FILE_TOOLS } from './files.ts'
import { LAYER_TOOLS } from './layers.ts'
import { LIBRARY_TOOLS } from './library.ts'
import { MOTION_TOOLS } from './motion.ts'
import { PROTOTYPE_TOOLS } from './prototype.ts'
import { READ_TOOLS } from './read.ts'
import { SOCIAL_TOOLS } from './social.ts'
import { STYLE_TOOLS } from './styles.ts'
import type { AgentTool } from './tool.ts'
import { WORKSPACE_TOOLS } from './workspace.ts'

export type { AgentTool } from './tool.ts'

/**
 * All tools with which agents work in an open file. The main process offers them to agents, and the editor page runs
 * them.
 */
export const TOOLS: readonly AgentTool[] = [
  ...READ_TOOLS,
  ...LAYER_TOOLS,
  ...COMMAND_TOOLS,
  ...STYLE_TOOLS,
  ...PROTOTYPE_TOOLS,
  ...MOTION_TOOLS,
  ...SOCIAL_TOOLS,
  ...APP_TOOLS,
  ...WORKSPACE_TOOLS,
  ...FILE_TOOLS,
  ...LIBRARY_TOOLS,
]

export const TOOL_BY_NAME: ReadonlyMap<string, AgentTool> = new Map(TOOLS.map((tool) => [tool.name, tool]))
