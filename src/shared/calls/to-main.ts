import { accountCalls } from '../account/calls.ts'
import { agentCalls } from '../agents/calls.ts'
import { reachCalls } from '../agents/reach/calls.ts'
import { aiCalls } from '../ai/calls.ts'
import { fontCalls } from '../fonts/calls.ts'
import type { PageRole } from '../page-messages.ts'
import { pluginCalls } from '../plugins/plugin-calls.ts'
import { shortcutCalls } from '../shortcuts/calls.ts'
import { vuzirCalls } from '../vuzir/calls.ts'
import { type CallsOf, callNamesFor } from './call-group.ts'
import { fileCalls } from './files.ts'
import { navCalls } from './nav.ts'
import { tabCalls } from './tabs.ts'
import { updateCalls } from './updates.ts'

/**
 * All groups of calls from pages to the main process. A new group also needs a handler, which is registered with
 * `registerCallHandlers` in the main process.
 */
const GROUPS = [
  accountCalls,
  agentCalls,
  aiCalls,
  fileCalls,
  fontCalls,
  navCalls,
  pluginCalls,
  reachCalls,
  shortcutCalls,
  tabCalls,
  updateCalls,
  vuzirCalls,
]

type Groups = (typeof GROUPS)[number]

/** The members that `window.quorix` gets from these groups in a page with the role `R`. */
export type CallsFrom<R extends PageRole> = {
  [G in Groups as R extends G['from'][number] ? G['name'] : never]: CallsOf<G, R>
}

export const callNamesForRole = (role: PageRole) => callNamesFor(role, GROUPS)
