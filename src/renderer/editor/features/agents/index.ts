/*
 * Plugs the agents feature into the editor by mapping named places and a panel section to
 * components. Attaching it to an editor starts presence first and then the agents, and returns one
 * function that ends both.
 */
import { attachAgents } from '../../agents/index.ts'
import { startAgentPresence } from '../../agents/presence/start.ts'
import type { Feature } from '../../registry.ts'
import { runCleanups } from '../../run-cleanups.ts'
import { AgentAvatars, FollowedAgentFrame } from './AgentAvatars.tsx'
import { AgentImagePlaceholders } from './AgentImagePlaceholders.tsx'
import { McpSection } from './McpSection.tsx'
import { AgentsPanel } from './panel/AgentsPanel.tsx'

/** Chats with AI agents, and the display of their work in the open file. */
export const feature: Feature = {
  places: {
    'tab.agents': AgentsPanel,
    'header.agents': AgentAvatars,
    'view.agents': FollowedAgentFrame,
    'canvas.agent-placeholders': AgentImagePlaceholders,
  },
  panel: { 'page.mcp': McpSection },
  attach(ed) {
    // Either call may return undefined when it has nothing to undo, so such results are dropped
    // before the cleanup.
    const offs = [startAgentPresence(ed), attachAgents(ed)].filter((off) => off !== undefined)
    return () => runCleanups(offs)
  },
}
