/*
 * Asks a model for names of the given layers and writes them into the document while the answer is
 * still arriving. Two checks come before the run: too many layers gives null and nothing to rename
 * gives 0, both without a request. Inside the run, batches of the outline are asked about one
 * after another, and a single NameStream takes the partial and the final names of them all. The
 * `groups` map ties both ends together: its keys decide which layers are marked in the outline,
 * and the stream receives the groups themselves.
 */
import { intlLocale, t } from '../../../../../shared/i18n/index.ts'
import { showToast } from '../../../../design/index.ts'
import { AI_ACTION_LABEL } from '../../../ai/service.ts'
import { parseLayerNames, parsePartialNames } from '../asking/answers.ts'
import { renamePrompt } from '../asking/prompts.ts'
import { RENAME_SCHEMA } from '../asking/schemas.ts'
import { renderLayerImages } from '../reading/layer-images.ts'
import { readLayers } from '../reading/layers.ts'
import { countVisibleLayers, findLayersToRename, groupCorrespondingLayers } from '../reading/names.ts'
import { formatOutline, idsWithMark, splitIntoBatches } from '../reading/outline.ts'
import type { AiRunner, StartOptions } from '../runner.ts'
import { NameStream } from '../writing/name-stream.ts'
import { createNameOriginalsStore } from '../writing/restore-after-crash.ts'
import { writeAnswerAtomically } from '../writing/whole-or-nothing.ts'

const RENAME_MAX_LAYERS = 500
const MAX_IMAGES = 8

/**
 * Lets a model name the layers that still have default names. Returns how many were renamed, or null if the action was
 * refused, cancelled or failed.
 */
export async function renameLayers(
  ai: AiRunner,
  {
    refs = ai.selectedOrTopLevelLayers(),
    anyway = false,
    fromPanel = false,
  }: StartOptions & { refs?: readonly string[]; anyway?: boolean },
): Promise<number | null> {
  const { ed } = ai
  const roots = readLayers(ed, refs)
  const shown = countVisibleLayers(roots)
  if (shown > RENAME_MAX_LAYERS) {
    const message = t('Too many layers selected: {count} / {max}. Select fewer layers to rename.', {
      count: shown.toLocaleString(intlLocale()),
      max: RENAME_MAX_LAYERS,
    })
    ai.showFailure({ action: 'rename-layers', code: 'too-large', message }, fromPanel)
    return null
  }
  const candidates = findLayersToRename(roots, anyway)
  if (candidates.length === 0) {
    // The retry passes on `refs`, so it concerns the same layers even if the selection has changed
    // since. With `anyway` set, the toast gets no button, so the offer can't repeat itself.
    const again = { label: t('Rename anyway'), onAction: () => void renameLayers(ai, { refs, anyway: true }) }
    showToast({ message: t('No layers need renaming'), ...(!anyway && { action: again }) })
    return 0
  }

  return ai.runAction('rename-layers', fromPanel, async (signal) => {
    // Keyed by the first layer of a group, because only that id is marked below: two matching
    // layers make one key and one question.
    const groups = new Map(groupCorrespondingLayers(candidates).map((group) => [group[0]!.id, group]))
    const images = await renderLayerImages(ed, roots.slice(0, MAX_IMAGES))
    const steps = ai.createUndoStepWriter(AI_ACTION_LABEL['rename-layers'])
    const stream = new NameStream(ed, steps, groups, createNameOriginalsStore(ed.source))
    return writeAnswerAtomically(ai, stream, signal, async () => {
      for (const batch of splitIntoBatches(roots, ({ id }) => (groups.has(id) ? 'rename' : undefined))) {
        const ids = idsWithMark(batch, 'rename')
        if (ids.length === 0) continue
        const answer = await ai.ask(
          'rename-layers',
          renamePrompt(formatOutline(batch)),
          RENAME_SCHEMA,
          signal,
          {
            images,
            onText: (raw) => stream.update(parsePartialNames(raw, ids)),
          },
        )
        // A cancellation may have come during the request, so this stops the final names from
        // being written.
        signal.throwIfAborted()
        stream.update(parseLayerNames(answer, ids))
      }
    })
  })
}
