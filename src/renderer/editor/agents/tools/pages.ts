/*
 * Lets an agent choose the page it works on and which layers get selected for the user. Both tools
 * resolve their arguments first, so a rejected call changes nothing. If the environment offers a
 * callback, the change goes through it; otherwise the engine or the editor is changed directly.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { isEditingContent, selectOnTheirPage } from '../../controller/select.ts'
import { normalizeLayerId, rejectCall, requireNamedLayerIds, type ToolEnv } from '../calls/tool-env.ts'
import { pageIdOfLayer } from '../presence/page-of-layer.ts'

type Args = Readonly<Record<string, unknown>>

export function setAgentPageTool(env: ToolEnv, { pageId }: Args): ToolResult {
  const { engine } = env.ed
  const pages = engine.pages()
  // Matches an id or an exact name; the first match in the engine's page order wins.
  const page = pages.find(({ guid, name }) => guid === normalizeLayerId(pageId) || name === pageId)
  if (!page)
    return rejectCall(
      `No page ${String(pageId ?? '(none given)')} (has ${pages.map(({ guid, name }) => `${name} (${guid})`).join(', ')}).`,
    )
  if (env.setPage) env.setPage(page.guid)
  else engine.setCurrentPage(page.guid)
  return createTextResult({
    page: { id: page.guid, name: page.name },
    note: "Your page for this turn; the user's view stays on their page.",
  })
}

export function setSelectionTool(env: ToolEnv, { nodeIds }: Args): ToolResult {
  const ids = [...new Set(requireNamedLayerIds(env, { nodeIds }, 'set_selection'))]
  const page = pageIdOfLayer(env.ed.engine, ids[0]!)
  // The first layer decides the page: for A on page 1, B on page 2 and C on page 1, only A and C
  // stay.
  const selected = ids.filter((id) => pageIdOfLayer(env.ed.engine, id) === page)
  if (env.requestSelection) {
    env.requestSelection(selected)
    const note = 'Selected for the user when this turn ends, unless they changed their selection meanwhile.'
    return createTextResult({ selected, note })
  }
  // Only an immediate change is refused during editing, since a deferred request has already
  // returned above.
  if (isEditingContent(env.ed))
    return rejectCall(
      'The user is editing a layer, so their selection stays. Tell them which layers you mean.',
    )
  selectOnTheirPage(env.ed, selected, true)
  return createTextResult({ selected: env.ed.selection })
}
