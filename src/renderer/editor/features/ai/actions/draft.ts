import { createNodes } from '../../../agents/tools/create-nodes.ts'
import { loadFontsForSpecs } from '../../../agents/tools/fonts.ts'
import { selectOnTheirPage } from '../../../controller/select.ts'
import { buildDraft, firstCreatedId } from '../draft/build.ts'
import { type BlockKit, chooseKit, DEFAULT_STYLE, kitById } from '../draft/kits.ts'
import {
  type DraftPlan,
  type DraftRestyle,
  type DraftSession,
  draftPlanSchema,
  firstDraftPrompt,
  parseDraftPlan,
} from '../draft/plan.ts'
import { toAiFailure } from '../failures.ts'
import type { AiRunner } from '../runner.ts'
import { zoomToFrameBesideMenu } from './show-next-to-menu.ts'

const UNDO_LABEL = 'First Draft'

async function requestPlan(
  ai: AiRunner,
  prompt: string,
  kit: BlockKit,
  signal: AbortSignal,
  previous?: DraftPlan,
): Promise<DraftPlan> {
  const ids = kit.blocks.map(({ id }) => id)
  const answer = await ai.ask(
    'first-draft',
    firstDraftPrompt(prompt, kit, previous),
    draftPlanSchema(ids),
    signal,
  )
  signal.throwIfAborted()
  return parseDraftPlan(answer, ids)
}

/**
 * Creates a screen from a description and moves the view to it. Returns the id of its frame, or null if that failed or
 * was cancelled.
 */
export const createFirstDraft = (ai: AiRunner, prompt: string, kitIdOrAuto: string): Promise<string | null> =>
  ai.runAction('first-draft', true, async (signal) => {
    const { ed } = ai
    const kit = chooseKit(kitIdOrAuto, prompt)
    const theme = kit.themes[0]!
    const plan = await requestPlan(ai, prompt, kit, signal)
    const spec = buildDraft(plan, kit, theme, DEFAULT_STYLE)
    await loadFontsForSpecs([spec])
    await ed.whenFree()
    signal.throwIfAborted()
    const frame = ai.writeAsUser(UNDO_LABEL, (env) => firstCreatedId(createNodes(env, { nodes: [spec] })))
    selectOnTheirPage(ed, [frame])
    const session = { prompt, plan, kit: kit.id, theme: theme.id, style: DEFAULT_STYLE, frame }
    ai.state.set({ draft: { ...session, before: [] } })
    zoomToFrameBesideMenu(ed, frame)
    return frame
  })

/** Changes the plan of the current draft as described in `prompt`, and builds the screen again. */
export async function changeDraft(ai: AiRunner, prompt: string): Promise<string | null> {
  const session = ai.get().draft
  if (!session) return null
  return ai.runAction('first-draft', true, async (signal) => {
    const plan = await requestPlan(ai, prompt, kitById(session.kit), signal, session.plan)
    await ai.ed.whenFree()
    signal.throwIfAborted()
    const draft = rebuildDraft(ai, { ...session, plan })
    ai.typedTexts.delete('change')
    ai.state.set({ draft })
    return draft.frame
  })
}

/**
 * Builds the current draft again with the same texts, but in another theme or with other colours, corners, spacing and
 * fonts.
 */
export function restyleDraft(ai: AiRunner, { theme, style }: DraftRestyle): string | null {
  const { draft, run } = ai.get()
  if (!draft || run) return null
  const next = { ...draft, theme: theme ?? draft.theme, style: { ...draft.style, ...style } }
  try {
    const rebuilt = rebuildDraft(ai, next)
    ai.state.set({ draft: rebuilt, error: null })
    return rebuilt.frame
  } catch (error) {
    ai.state.set({ error: toAiFailure('first-draft', error) })
    return null
  }
}

/**
 * Replaces the old frame of a draft with a new one at the same position, as one undo step. If the old frame no longer
 * exists, a free position is used.
 */
function rebuildDraft(ai: AiRunner, session: DraftSession): DraftSession {
  const { ed } = ai
  const { plan, theme, style } = session
  const kit = kitById(session.kit)
  const own = [session.frame, ...session.before]
  const old = own.flatMap((id) => ed.engine.readNode(id, { fields: ['transform', 'parentIndex'] }) ?? [])[0]
  const { m02 = 0, m12 = 0 } = old?.transform ?? {}
  const at = old && { x: Math.round(m02), y: Math.round(m12) }
  const spec = buildDraft(plan, kit, kit.themes.find(({ id }) => id === theme) ?? kit.themes[0]!, style, at)
  const frame = ai.writeAsUser(
    UNDO_LABEL,
    (env) => {
      if (old) ed.engine.command('DELETE', { refs: [old.guid] })
      return firstCreatedId(createNodes(env, { nodes: [spec], parentId: old?.parentIndex?.guid }))
    },
    old ? [old.guid] : [],
  )
  selectOnTheirPage(ed, [frame])
  return { ...session, frame, before: own }
}
