import type { CanvasKit } from 'canvaskit-wasm'
import type { EnginePixels } from '../../engine/engine.ts'
import type { TestEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import { replaceUnsupportedEffects } from '../../src/shared/export/animated/effects.ts'
import { writeLottie } from '../../src/shared/export/animated/lottie.ts'
import {
  buildScene,
  type Scene,
  sceneSampleTimes,
  toTimelineTimes,
} from '../../src/shared/export/animated/scene.ts'
import { type FramePlan, frameUs, planFrames } from '../../src/shared/export/animated/settings.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  HEIGHT,
  openAnimation,
  type RandomAnimation,
  ROOT,
  randomAnimation,
  WIDTH,
} from './random-animations.ts'

const FPS = 30
const RUN = 1
/** The frames to compare, as fractions of the duration. */
const MOMENTS = [0, 0.13, 0.31, 0.5, 0.66, 0.9]

export interface ExportedAnimation {
  engine: TestEngine
  plan: FramePlan
  scene: Scene
  images: { node: string; width: number; height: number; png: Uint8Array }[]
}

/**
 * Prepares an animation for export. Returns null if it can't be tested: it has no timeline, or the format reports that
 * it doesn't support one of the effects.
 */
export function exportAnimation(
  animation: RandomAnimation,
  format: 'SVG' | 'LOTTIE',
): ExportedAnimation | null {
  const engine = openAnimation(animation)
  const model = engine.motionTimeline(ROOT)
  const plan = model && planFrames(model.durationUs, model.playback, FPS)
  const shapes = plan && engine.motionShapes(ROOT, RUN)
  if (!shapes) return null
  const times = sceneSampleTimes(plan, shapes)
  const moving = engine.motionSamples(ROOT, toTimelineTimes(plan, times), RUN)!
  const scene = buildScene(plan, times, shapes, moving)!
  const { pictures, lost } = replaceUnsupportedEffects(scene, moving, format)
  if (lost.length) return null
  const images = pictures.flatMap(({ node, part }) => {
    const picture = engine.motionRaster(ROOT, node, 1, { run: RUN, part })
    return picture ? [{ node, ...picture, png: encodePng(kit(), picture) }] : []
  })
  return { engine, plan, scene, images }
}

export const imageInfo = (module: CanvasKit, width: number, height: number) => ({
  width,
  height,
  colorType: module.ColorType.RGBA_8888,
  alphaType: module.AlphaType.Unpremul,
  colorSpace: module.ColorSpace.SRGB,
})

function encodePng(module: CanvasKit, { pixels, width, height }: EnginePixels) {
  const image = module.MakeImage(imageInfo(module, width, height), Uint8Array.from(pixels), width * 4)!
  const png = image.encodeToBytes()!
  image.delete()
  return png
}

/** Compares a player's images with the canvas at a few frames. Throws at the first that differs. */
export async function compareFrames(
  { engine, plan }: Pick<ExportedAnimation, 'engine' | 'plan'>,
  shown: (frame: number) => Uint8Array | Promise<Uint8Array>,
) {
  for (const share of MOMENTS) {
    const frame = Math.floor(share * plan.frames)
    const timeUs = frameUs(plan, frame)
    const own = engine.motionRenderFrame(ROOT, timeUs, 1, { run: RUN, allowPending: true })
    const off = describePixelDifference(await shown(frame), (own as { pixels: ArrayLike<number> }).pixels)
    if (off) throw new Fault(`The file shows something else {at frame ${frame}, ${off}}`)
  }
}

const VISIBLE_DIFFERENCE = 70
/**
 * Minimum number of differing spots (3 × 3 pixels) that counts as a fault. Smaller differences come from edge
 * smoothing.
 */
const MIN_DIFFERENT_SPOTS = 12
function describePixelDifference(a: ArrayLike<number>, b: ArrayLike<number>): string | null {
  const isOther = (i: number, k: number) =>
    [0, 1, 2].some((part) => Math.abs(a[i + part]! - b[k + part]!) > VISIBLE_DIFFERENCE)
  const around = (x: number, y: number) => {
    const all: number[] = []
    for (let v = Math.max(0, y - 1); v <= Math.min(HEIGHT - 1, y + 1); v++)
      for (let u = Math.max(0, x - 1); u <= Math.min(WIDTH - 1, x + 1); u++) all.push((v * WIDTH + u) * 4)
    return all
  }
  const off = new Uint8Array(WIDTH * HEIGHT)
  for (let at = 0; at < off.length; at++) {
    const i = at * 4
    if (!isOther(i, i)) continue
    const beside = around(at % WIDTH, Math.floor(at / WIDTH))
    off[at] = Number(beside.every((k) => isOther(i, k)) || beside.every((k) => isOther(k, i)))
  }
  const spots = [...off.keys()].filter((at) =>
    [0, 1, 2].every((row) => [0, 1, 2].every((column) => off[at + row * WIDTH + column])),
  )
  if (spots.length < MIN_DIFFERENT_SPOTS) return null
  return `${spots.length} pixels from ${spots[0]! % WIDTH}, ${Math.floor(spots[0]! / WIDTH)}`
}

export const pngDataUrl = (png: Uint8Array) => `data:image/png;base64,${Buffer.from(png).toString('base64')}`

export function convertToLottie({ scene, images }: ExportedAnimation) {
  const assets = images.map(({ node, png, width, height }, i) => {
    const image = { id: `image_${i}`, w: width, h: height, u: '', p: pngDataUrl(png), e: 1 }
    return [node, image] as const
  })
  return writeLottie(scene, 'Film', 1, new Map(assets))
}

/**
 * Exports a random animation as Lottie and plays it with CanvasKit's player. It must show the same frames as the
 * canvas.
 */
export const lottieExport: PropertyTest<RandomAnimation> = {
  generateCase: randomAnimation,
  async checkCase(animation) {
    const all = exportAnimation(animation, 'LOTTIE')
    if (!all) return
    const module = kit()
    const player = module.MakeManagedAnimation(JSON.stringify(convertToLottie(all)))
    const surface = module.MakeSurface(WIDTH, HEIGHT)!
    const canvas = surface.getCanvas()
    try {
      await compareFrames(all, (frame) => {
        player.seekFrame(frame)
        canvas.clear(module.WHITE)
        player.render(canvas, module.XYWHRect(0, 0, WIDTH, HEIGHT))
        return canvas.readPixels(0, 0, imageInfo(module, WIDTH, HEIGHT)) as Uint8Array
      })
    } finally {
      player.delete()
      surface.delete()
      all.engine.motionRunEnded(RUN)
    }
  },
}
