/*
 * Turns a model's answer into layer names, streaming them into the document batch by batch. Layers
 * are read, counted and filtered before the run starts, so a refusal or an empty result costs no
 * request. The run then prepares the groups, the images and the undo steps once and shares them
 * between the batches, which are asked in sequence. The surrounding `wholeOrNothing` call covers
 * the complete loop, not a single batch.
 */
import { intlLocale, t } from '../../../../../shared/i18n/index.ts'
import { showToast } from '../../../../design/index.ts'
import { AI_ACTION_LABEL } from '../../../ai/service.ts'
import { readNamesSoFar, readRename } from '../asking/answers.ts'
import { renamePrompt } from '../asking/prompts.ts'
import { RENAME_SCHEMA } from '../asking/schemas.ts'
import { readLayers } from '../reading/layers.ts'
import { countShown, matchGroups, renameCandidates } from '../reading/names.ts'
import { formatOutline, idsMarked, outlineBatches } from '../reading/outline.ts'
import { layerImages } from '../reading/pictures.ts'
import type { AiRunner, Started } from '../runner.ts'
import { NameStream } from '../writing/name-stream.ts'
import { unfinishedNames } from '../writing/unfinished.ts'
import { wholeOrNothing } from '../writing/whole.ts'

const RENAME_MAX_LAYERS = 500
const MAX_IMAGES = 8

/**
 * Lets a model name the layers that still have default names. Returns how many were renamed, or null if the action was
 * refused, cancelled or failed.
 */
export async function renameLayers(
  ai: AiRunner,
  {
    refs = ai.selectionOrPage(),
    anyway = false,
    fromPanel = false,
  }: Started & { refs?: readonly string[]; anyway?: boolean },
): Promise<number | null> {
  const { ed } = ai
  const roots = readLayers(ed, refs)
  const shown = countShown(roots)
  // Measured on the full trees before filtering: a count of 501 is refused even if a single layer
  // needs a name, while 500 passes.
  if (shown > RENAME_MAX_LAYERS) {
    const message = t('Too many layers selected: {count} / {max}. Select fewer layers to rename.', {
      count: shown.toLocaleString(intlLocale()),
      max: RENAME_MAX_LAYERS,
    })
    ai.fail({ action: 'rename-layers', code: 'too-large', message }, fromPanel)
    return null
  }
  const candidates = renameCandidates(roots, anyway)
  // Having nothing to rename counts as a success with 0, unlike the null of a refusal.
  if (candidates.length === 0) {
    const again = { label: t('Rename anyway'), onAction: () => void renameLayers(ai, { refs, anyway: true }) }
    showToast({ message: t('No layers need renaming'), ...(!anyway && { action: again }) })
    return 0
  }

  return ai.execute('rename-layers', fromPanel, async (signal) => {
    const groups = new Map(matchGroups(candidates).map((group) => [group[0]!.id, group]))
    const images = await layerImages(ed, roots.slice(0, MAX_IMAGES))
    const steps = ai.stepsOf(AI_ACTION_LABEL['rename-layers'])
    const stream = new NameStream(ed, steps, groups, unfinishedNames(ed.source))
    return wholeOrNothing(ai, stream, signal, async () => {
      // The roots are split, not just the candidates, so a batch can come out without a marked id.
      // It is skipped, as there would be nothing to ask.
      for (const batch of outlineBatches(roots, ({ id }) => (groups.has(id) ? 'rename' : undefined))) {
        const ids = idsMarked(batch, 'rename')
        if (ids.length === 0) continue
        const answer = await ai.ask(
          'rename-layers',
          renamePrompt(formatOutline(batch)),
          RENAME_SCHEMA,
          signal,
          {
            images,
            onText: (raw) => stream.update(readNamesSoFar(raw, ids)),
          },
        )
        signal.throwIfAborted()
        // The complete answer is read again in full, since the last partial text may have ended
        // before the final names.
        stream.update(readRename(answer, ids))
      }
    })
  })
}
