import type { EngineEvents } from '../../../../../engine/index.ts'
import { firstProvider } from '../../../../shared/ai/automatic.ts'
import { agentsOf } from '../../agents/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { AiRunner } from './runner.ts'

type Change = EngineEvents['DOCUMENT_CHANGED']

/** Whether a change is the person's own work: also when they take back what AI wrote. */
const isPersons = ({ kind, actor }: Pick<Change, 'kind' | 'actor'>): boolean =>
  kind !== 'SYSTEM' && (!actor || kind !== 'USER')

/** Tells when the person changes something; answers what ends that. */
export const onPersonsChange = (
  { engine }: Pick<EditorController, 'engine'>,
  listener: () => void,
): (() => void) => engine.on('DOCUMENT_CHANGED', (change) => void (isPersons(change) && listener()))

/** The selected copies that a change made, when there are texts in them. */
function copiesOf(ed: EditorController, change: Change & { type: 'DOCUMENT_CHANGED' }): string[] {
  if (change.kind !== 'USER' || change.actor || !change.label?.startsWith('Duplicate')) return []
  const { refs, message } = change
  // in the form that it has: making another of thousands of layers takes its time
  const changes: readonly { phase?: string; type?: string }[] = message.nodeChanges ?? []
  const isMade = (i: number) => changes[i]?.phase === 'CREATED'
  if (!changes.some(({ type }, i) => type === 'TEXT' && isMade(i))) return []
  const made = new Set(refs.filter((_, i) => isMade(i)))
  return ed.selection.filter((ref) => made.has(ref))
}

/**
 * Offers other words for fresh copies, and takes banners away once they speak of what isn't there any more. Offers only
 * where somebody is known to answer: duplicating asks no program whether it is there.
 */
export function followBanners(ai: AiRunner & { offersContent: boolean }): () => void {
  const { ed } = ai
  const isThere = (ref: string) => ed.engine.readNode(ref, { fields: [] }) !== null
  return ed.engine.on('DOCUMENT_CHANGED', (change) => {
    const { banner, enabled, run } = ai.get()
    if (banner?.kind === 'interactions' && banner.isNewest && isPersons(change))
      // taken back by keys: there is nothing left to tell
      ai.state.set({ banner: change.kind === 'UNDO' ? null : { ...banner, isNewest: false } })
    if (run || !enabled || !ai.offersContent) return
    const refs = copiesOf(ed, change)
    if (refs.length > 0 && firstProvider(agentsOf(ed).get().providers))
      ai.state.set({ banner: { kind: 'replace-content', refs } })
    else if (banner?.kind === 'replace-content' && !banner.refs.some(isThere)) ai.state.set({ banner: null })
  })
}
