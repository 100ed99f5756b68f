import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import type { ToolEnv } from '../../calls/tool-env.ts'
import { summarizeLayer } from '../summaries.ts'

/**
 * Runs the tool `get_selection`, which returns the user's current page and selection. If the agent works on another
 * page, the result also contains that page.
 */
export function getSelection({ ed, page }: Pick<ToolEnv, 'ed' | 'page'>): ToolResult {
  const pages = ed.engine.pages().map(({ guid, name }) => ({ id: guid, name }))
  const own = page?.() ?? ed.store.page
  return createTextResult({
    file: ed.ui.get().fileName,
    page: pages.find(({ id }) => id === ed.store.page) ?? null,
    ...(own !== ed.store.page && { yourPage: pages.find(({ id }) => id === own) }),
    pages,
    selection: ed.selectedNodes().map((node) => summarizeLayer(node, ed.engine)),
  })
}
