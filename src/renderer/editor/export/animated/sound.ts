import type { TimelineModel } from '../../../../shared/motion/timeline-model.ts'
import { SAMPLE_RATE } from '../../../../shared/sound/samples.ts'
import type { EditorController } from '../../controller/controller.ts'
import { findAudibleSpans, isAudible, scheduleSpans } from '../../timeline/audio/audible-spans.ts'
import { audioLibraryOf } from '../../timeline/motion-host.ts'

/**
 * Mixes all sounds of a timeline into one. `sound` is null if there is nothing to hear, and `lost` contains the names
 * of sounds that can't be played.
 */
export async function renderSoundtrack(
  ed: EditorController,
  model: TimelineModel,
): Promise<{ sound: AudioBuffer | null; lost: string[] }> {
  if (!isAudible(model)) return { sound: null, lost: [] }
  const library = audioLibraryOf(ed)
  await library.loadAll(model)
  const output = new OfflineAudioContext(
    2,
    Math.ceil((model.durationUs / 1_000_000) * SAMPLE_RATE),
    SAMPLE_RATE,
  )
  const spans = findAudibleSpans(model, 0, model.durationUs)
  const isLost = ({ clip }: (typeof spans)[number]) => !library.buffer(clip.mediaHash)
  const lost = [...new Set(spans.filter(isLost).map(({ clip }) => clip.name))]
  if (spans.every(isLost)) return { sound: null, lost }
  scheduleSpans(output, output.destination, spans, model, library.buffer, 0)
  return { sound: await output.startRendering(), lost }
}
