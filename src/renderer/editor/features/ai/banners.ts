import type { EngineEvents } from '../../../../../engine/index.ts'
import { selectDefaultProvider } from '../../../../shared/ai/default-provider.ts'
import { agentsOf } from '../../agents/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { AiRunner } from './runner.ts'

type Change = EngineEvents['DOCUMENT_CHANGED']

/**
 * Whether a change was made by the user and not by an AI. If the user undoes an AI's change, this counts as a change by
 * the user.
 */
const isUserChange = ({ kind, actor }: Pick<Change, 'kind' | 'actor'>): boolean =>
  kind !== 'SYSTEM' && (!actor || kind !== 'USER')

/** Calls `listener` whenever the user changes the document. Returns a function that removes the listener. */
export const onUserChange = (
  { engine }: Pick<EditorController, 'engine'>,
  listener: () => void,
): (() => void) => engine.on('DOCUMENT_CHANGED', (change) => void (isUserChange(change) && listener()))

/**
 * Returns the layers that the user has just duplicated, if there are texts among them. Otherwise returns an empty list.
 */
function duplicatedLayersWithText(
  ed: EditorController,
  change: Change & { type: 'DOCUMENT_CHANGED' },
): string[] {
  if (change.kind !== 'USER' || change.actor || !change.label?.startsWith('Duplicate')) return []
  const { refs, message } = change
  // read the engine's message without converting it, because this would be slow with thousands of layers
  const changes: readonly { phase?: string; type?: string }[] = message.nodeChanges ?? []
  const isMade = (i: number) => changes[i]?.phase === 'CREATED'
  if (!changes.some(({ type }, i) => type === 'TEXT' && isMade(i))) return []
  const made = new Set(refs.filter((_, i) => isMade(i)))
  return ed.selection.filter((ref) => made.has(ref))
}

/**
 * Offers to replace the texts in layers that were just duplicated, and closes banners that no longer apply. The offer
 * only appears if an AI service is already known to be available. No search for a service is started.
 */
export function attachBannerUpdates(ai: AiRunner & { offersContent: boolean }): () => void {
  const { ed } = ai
  const isThere = (ref: string) => ed.engine.readNode(ref, { fields: [] }) !== null
  return ed.engine.on('DOCUMENT_CHANGED', (change) => {
    const { banner, enabled, run } = ai.get()
    if (banner?.kind === 'interactions' && banner.isNewest && isUserChange(change))
      // if the user undoes the links, close the banner that reports them
      ai.state.set({ banner: change.kind === 'UNDO' ? null : { ...banner, isNewest: false } })
    if (run || !enabled || !ai.offersContent) return
    const refs = duplicatedLayersWithText(ed, change)
    if (refs.length > 0 && selectDefaultProvider(agentsOf(ed).get().providers))
      ai.state.set({ banner: { kind: 'replace-content', refs } })
    else if (banner?.kind === 'replace-content' && !banner.refs.some(isThere)) ai.state.set({ banner: null })
  })
}
