import { attachAgents } from '../../agents/index.ts'
import { startAgentPresence } from '../../agents/presence/start.ts'
import { endAll } from '../../ends.ts'
import type { Feature } from '../../registry.ts'

/** Agents at work in the open file. */
export const feature: Feature = {
  attach(ed) {
    const offs = [startAgentPresence(ed), attachAgents(ed)].filter((off) => off !== undefined)
    return () => endAll(offs)
  },
}
