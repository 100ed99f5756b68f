import type { TimelineModel } from '../../../../shared/motion/model.ts'
import { SR } from '../../../../shared/sound/pcm.ts'
import type { EditorController } from '../../controller/controller.ts'
import { clipSpans, isAudible, scheduleSpans } from '../../timeline/audio/spans.ts'
import { audioLibraryOf } from '../../timeline/host.ts'

/** A timeline's sounds as one; null for a silent one. */
export async function mixSound(ed: EditorController, model: TimelineModel): Promise<AudioBuffer | null> {
  if (!isAudible(model)) return null
  const library = audioLibraryOf(ed)
  await library.loadAll(model)
  const output = new OfflineAudioContext(2, Math.ceil((model.durationUs / 1_000_000) * SR), SR)
  const spans = clipSpans(model, 0, model.durationUs)
  const lost = spans.find(({ clip }) => !library.buffer(clip.mediaHash))
  if (lost) throw new Error(`${lost.clip.name} can’t be played`)
  scheduleSpans(output, output.destination, spans, model, library.buffer, 0)
  return output.startRendering()
}
