/*
 * Turns an animation into a scene of moving shapes and writes this scene as SVG, Lottie JSON or a
 * dotLottie archive. buildVectorScene reads the shapes from the engine, samples their motion in
 * batches and renders pictures for the parts that replaceUnsupportedEffects lists. It pauses
 * between these steps and gives up with null if the export was aborted or the engine destroyed
 * meanwhile. encodeVectorAnimation needs only the finished scene and images, no engine.
 */
import type { Engine } from '../../../../../engine/index.ts'
import { replaceUnsupportedEffects } from '../../../../shared/export/animated/effects.ts'
import type { LottieImage } from '../../../../shared/export/animated/lottie.ts'
import {
  buildScene,
  joinSamples,
  type Scene,
  sceneSampleTimes,
  toTimelineTimes,
} from '../../../../shared/export/animated/scene.ts'
import type { FramePlan } from '../../../../shared/export/animated/settings.ts'
import { encodePixels } from '../../../../shared/export/images.ts'
import type { SceneSamples } from '../../../../shared/motion/vector-scene.ts'
import { nextTask } from '../../session/scheduling.ts'

/**
 * How many points in time are sampled before other tasks get a turn. For 150 points, the batches
 * have 60, 60 and 30, and onTime receives 60, 120 and 150.
 */
const SAMPLES_PER_TASK = 60

export interface VectorScene {
  scene: Scene
  /**
   * `node` is the key under which the writers look up the picture for a part of the scene.
   */
  images: { node: string; width: number; height: number; png: Uint8Array }[]
  /** Names of layers with animations or effects that the file format can't express. */
  lost: string[]
}

/**
 * Converts an animation to vector shapes that move. Returns null if there are no shapes or the export was cancelled.
 */
export async function buildVectorScene(
  engine: Engine,
  {
    root,
    plan,
    scale,
    run,
    signal,
    format,
  }: {
    format: 'SVG' | 'LOTTIE'
    root: string
    plan: FramePlan
    scale: number
    run: number
    signal?: AbortSignal
  },
  onTime: (done: number, all: number) => void,
): Promise<VectorScene | null> {
  const shapes = engine.motionShapes(root, run)
  if (!shapes?.length) return null
  const times = sceneSampleTimes(plan, shapes)
  // The same moments in two forms: the engine is sampled at `shown`, while the scene is built with
  // `times`. Both must keep the same order, because the samples are joined by position.
  const shown = toTimelineTimes(plan, times)
  const samples: SceneSamples[] = []
  for (let from = 0; from < shown.length; from += SAMPLES_PER_TASK) {
    await nextTask()
    // Checked after every pause, because the engine may be gone by the time this task continues.
    if (signal?.aborted || engine.destroyed) return null
    const some = engine.motionSamples(root, shown.slice(from, from + SAMPLES_PER_TASK), run)
    if (!some) return null
    samples.push(some)
    onTime(Math.min(shown.length, from + SAMPLES_PER_TASK), shown.length)
  }
  const moving = joinSamples(samples)
  const scene = buildScene(plan, times, shapes, moving)
  if (!scene) return null
  const { pictures, lost } = replaceUnsupportedEffects(scene, moving, format)
  const images: VectorScene['images'] = []
  for (const { node, part } of pictures) {
    const picture = engine.motionRaster(root, node, scale, { run, part })
    // A node without a picture is skipped, and the export continues without it.
    if (picture)
      images.push({ node, ...picture, png: await encodePixels(picture, 'image/png', undefined, 'SRGB') })
    await nextTask()
    if (signal?.aborted || engine.destroyed) return null
  }
  return { scene, images, lost }
}

/**
 * Converts the bytes in chunks, because each one becomes an argument of fromCharCode and a large
 * image would exceed the limit for arguments. 20,000 bytes are passed as 8192, 8192 and 3616.
 */
const pngDataUrl = (png: Uint8Array) => {
  let text = ''
  for (let at = 0; at < png.length; at += 8192) text += String.fromCharCode(...png.subarray(at, at + 8192))
  return `data:image/png;base64,${btoa(text)}`
}

const encodeUtf8 = (text: string) => new TextEncoder().encode(text)

export async function encodeVectorAnimation(
  { scene, images }: VectorScene,
  format: string,
  name: string,
  scale: number,
): Promise<Uint8Array> {
  if (format === 'SVG') {
    const { writeAnimatedSvg } = await import('../../../../shared/export/animated/animated-svg.ts')
    const pictures = images.map(
      ({ node, width, height, png }) => [node, { width, height, href: pngDataUrl(png) }] as const,
    )
    return encodeUtf8(writeAnimatedSvg(scene, scale, new Map(pictures)))
  }
  // Every format except SVG gets here. Only DOTLOTTIE is packed into an archive; the others return
  // the plain JSON.
  const { writeLottie } = await import('../../../../shared/export/animated/lottie.ts')
  const isArchive = format === 'DOTLOTTIE'
  const assets = images.map(({ node, width, height, png }, i): [string, LottieImage] => {
    const id = `image_${i}`
    // In an archive, the document refers to a file such as /images/image_0.png. Otherwise the
    // picture is embedded as a data URL, which `e: 1` indicates.
    const where = isArchive ? { u: '/images/', p: `${id}.png`, e: 0 } : { u: '', p: pngDataUrl(png), e: 1 }
    return [node, { id, w: width, h: height, ...where }]
  })
  const document = encodeUtf8(JSON.stringify(writeLottie(scene, name, scale, new Map(assets))))
  if (!isArchive) return document
  const { createDotLottie } = await import('../../../../shared/export/animated/lottie-archive.ts')
  // The pictures are passed without names, so their order has to match the numbers in the ids
  // above.
  return createDotLottie(
    name,
    document,
    images.map(({ png }) => png),
  )
}
