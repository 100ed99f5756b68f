import { desktopAs } from '../../../files/desktop.ts'
import { runTool } from '../../agents/calls/run-tool.ts'
import type { Feature } from '../../registry.ts'

/** Lets agents work in the open file. */
export const feature: Feature = {
  attach: (ed) => desktopAs.editor()?.agents.onToolCall((call, signal) => runTool({ ed, call, signal })),
}
