import type { Engine } from '../../../../../engine/index.ts'
import type { GifFrame, GifFrames } from '../../../../shared/export/animated/gif.ts'
import { type FramePlan, frameUs } from '../../../../shared/export/animated/settings.ts'
import type { MissingContent } from '../../../../shared/export/render-export.ts'
import { createKeepWaitingCheck } from '../../../../shared/export/settings.ts'
import { nextTask } from '../../session/scheduling.ts'
import { FrameThreads } from './threads.ts'

export interface FrameOptions {
  root: string
  plan: FramePlan
  scale: number
  /**
   * The number that identifies this export. The engine draws all its frames from the document as it was at the start.
   */
  run: number
  film: boolean
  signal?: AbortSignal
}

export interface FramesOfEngine extends GifFrames {
  /** The number of images and texts that couldn't be loaded and are missing in the frames drawn so far. */
  readonly lacking: MissingContent
  /** Frees the threads that draw frames. No frame can be requested afterwards. */
  end(): void
}

/**
 * Draws the frames of an animation one by one. Waits a limited time for images and fonts that are still loading.
 * Returns null if the first frame can't be drawn.
 */
export async function createFrameSource(
  engine: Engine,
  { root, plan, scale, run, film, signal }: FrameOptions,
): Promise<FramesOfEngine | null> {
  const goesOn = () => !signal?.aborted && !engine.destroyed
  const draw = (index: number, allowPending: boolean, into?: GifFrame['pixels']) =>
    engine.motionRenderFrame(root, frameUs(plan, index), scale, { allowPending, run, film, into })
  const lacking = { images: 0, texts: 0 }
  const isKnown = ({ images, texts }: MissingContent = lacking) =>
    images <= lacking.images && texts <= lacking.texts
  const ready = async (index: number) => {
    const isWorthwhile = createKeepWaitingCheck()
    let picture = draw(index, false)
    while (!picture && engine.motionRenderAwaits && isWorthwhile(engine.motionRenderAwaits) && goesOn()) {
      await new Promise((resolve) => setTimeout(resolve, 60))
      if (goesOn()) picture = draw(index, false)
    }
    if (!goesOn()) return null
    picture ??= draw(index, true)
    lacking.images = Math.max(lacking.images, picture?.lacking?.images ?? 0)
    lacking.texts = Math.max(lacking.texts, picture?.lacking?.texts ?? 0)
    return picture
  }
  const first = await ready(0)
  if (!first) return null
  let last: { index: number; picture: GifFrame } = { index: 0, picture: first }
  const record = (index: number) => {
    const frame = goesOn() ? engine.motionRecordFrame(root, frameUs(plan, index), scale, run) : null
    return frame && isKnown(frame.lacking) ? frame : null
  }
  const threads = film ? new FrameThreads(plan.frames, record, signal) : null
  return {
    count: plan.frames,
    lacking,
    async at(index) {
      if (!goesOn()) return null
      if (last.index === index) return last.picture
      await nextTask()
      let picture: ReturnType<typeof draw> = (await threads?.getFrame(index, last.picture.pixels)) ?? null
      if (!goesOn()) return null
      picture ??= draw(index, true, last.picture.pixels)
      // more images or texts are missing than in earlier frames, so wait until they are loaded
      if (picture && !isKnown(picture.lacking)) picture = await ready(index)
      if (picture) last = { index, picture }
      return picture
    },
    end: () => threads?.end(),
  }
}
