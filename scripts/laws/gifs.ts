/*
 * Checks GIF export by a round trip: the engine renders the planned frames, encodeGif turns them
 * into bytes, CanvasKit decodes the bytes, and compareFrames receives the decoded pixels. One plan
 * sets the frame times, the expected frame count and the comparison. The run is ended and the
 * decoded image freed even when a comparison throws.
 */
import type { EnginePixels } from '../../engine/engine.ts'
import { kit } from '../../engine/look/kit.ts'
import { encodeGif, type GifFrames } from '../../src/shared/export/animated/gif.ts'
import { frameUs, planFrames } from '../../src/shared/export/animated/settings.ts'
import { compareFrames, imageInfo } from './films.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  HEIGHT,
  openAnimation,
  type RandomAnimation,
  ROOT,
  randomAnimation,
  WIDTH,
} from './random-animations.ts'

/** Frames per second: enough to see each change, but few enough to encode quickly. */
const FPS = 10
const RUN = 1

/** Exports a random animation as GIF and decodes it with CanvasKit. It must show the same frames as the canvas. */
export const gifExport: PropertyTest<RandomAnimation> = {
  generateCase: randomAnimation,
  async checkCase(animation) {
    const engine = openAnimation(animation)
    const model = engine.motionTimeline(ROOT)
    const plan = model && planFrames(model.durationUs, model.playback, FPS)
    // Without a timeline or a plan there is nothing to export, so the case passes.
    if (!plan) return
    const frames: GifFrames = {
      count: plan.frames,
      async at(i) {
        const options = { run: RUN, allowPending: true }
        const { width, height, pixels } = engine.motionRenderFrame(
          ROOT,
          frameUs(plan, i),
          1,
          options,
        ) as EnginePixels
        return { width, height, pixels: Uint8ClampedArray.from(pixels) }
      },
    }
    const bytes = await encodeGif(frames, { fps: FPS, loop: true })
    const read = bytes && kit().MakeAnimatedImageFromEncoded(bytes)
    if (!read) throw new Fault('The file can’t be read')
    try {
      if (read.getFrameCount() !== plan.frames)
        throw new Fault(`The file has other frames {${read.getFrameCount()} for ${plan.frames}`)
      let at = 0
      await compareFrames({ engine, plan }, (frame) => {
        // The decoder only steps forward, so `at` is kept between calls and frames must be
        // requested in ascending order. A request for frame 3 after frame 1 decodes two more
        // frames.
        for (; at < frame; at++) read.decodeNextFrame()
        const image = read.makeImageAtCurrentFrame()!
        const pixels = image.readPixels(0, 0, imageInfo(kit(), WIDTH, HEIGHT)) as Uint8Array
        image.delete()
        return pixels
      })
    } finally {
      read.delete()
      engine.motionRunEnded(RUN)
    }
  },
}
