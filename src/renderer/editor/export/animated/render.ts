/*
 * Turns one animation job into the bytes of a GIF, video or vector file, or into an error text.
 * The outer function catches whatever the inner steps throw. Those steps first check the frame,
 * plan the frames and pick the scale, then draw the first frame and hand over to the encoder for
 * the format. One list of notes is passed through the steps and added to in place, so remarks from
 * planning, drawing and sound end up together in the result. A run number ties the drawing calls
 * of one export together until the engine is told that the run has ended.
 */
import type { Engine } from '../../../../../engine/index.ts'
import { encodeGif, type GifFrames, MAX_GIF_FPS } from '../../../../shared/export/animated/gif.ts'
import {
  type AnimatedSettings,
  exactFrameRate,
  exportScaleFor,
  frameUs,
  MAX_VIDEO_SIDE,
  planFrames,
} from '../../../../shared/export/animated/settings.ts'
import { missingContentMessage } from '../../../../shared/export/loss-messages.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { TimelineModel } from '../../../../shared/motion/timeline-model.ts'
import type { EditorController } from '../../controller/controller.ts'
import { nextTask } from '../../session/scheduling.ts'
import { createFrameSource, type FrameOptions } from './frames.ts'
import { renderSoundtrack } from './sound.ts'

export interface AnimatedJob {
  /** Id of the animated frame, which has to be directly on its page. */
  root: string
  name: string
  settings: AnimatedSettings
}
export interface ProgressOptions {
  onFrame?: (done: number, all: number) => void
  signal?: AbortSignal
}
/**
 * The exported file or the reason why there is none. `notes` are messages about content that is missing in the file.
 */
export type AnimatedFile =
  | { bytes: Uint8Array; error?: undefined; notes: string[] }
  | { bytes?: undefined; error: string; notes?: undefined }

/**
 * Shared by all editors and raised before use, so the first export is run 1 and no two exports in
 * this window get the same number.
 */
let exportCount = 0

/** Joins the first three names, and adds "…" if there are more. */
export const joinFirstNames = (names: readonly string[]): string =>
  names.slice(0, 3).join(', ') + (names.length > 3 ? '…' : '')

/**
 * Exports an animation as one file. Changes made to the document during the export don't appear in the file. Errors are
 * returned, never thrown.
 */
export async function renderAnimated(
  ed: EditorController,
  job: AnimatedJob,
  progressOptions: ProgressOptions = {},
): Promise<AnimatedFile> {
  try {
    return await renderOrThrow(ed, job, progressOptions)
  } catch (error) {
    // An error with an empty message would give the user a blank text, so its string form is used
    // instead.
    return { error: error instanceof Error && error.message ? error.message : String(error) }
  }
}

async function renderOrThrow(
  ed: EditorController,
  { root, name, settings }: AnimatedJob,
  { onFrame = () => {}, signal }: ProgressOptions,
): Promise<AnimatedFile> {
  const { engine } = ed
  const { format } = settings
  const model = engine.motionTimeline(root)
  const size = engine.readNode(root, { fields: ['size'] })?.size
  // Comparing the ids also covers a missing model, because undefined never equals the root.
  if (model?.root !== root || !size) return { error: t('Select a top-level frame to export animations') }
  const rate = exactFrameRate(settings.fps, model.snappingFps)
  // The limit is applied before planning, so that the number of frames and the speed given to the
  // encoder belong to the same rate.
  const fps = format === 'GIF' ? Math.min(MAX_GIF_FPS, rate) : rate
  const plan = planFrames(model.durationUs, model.playback, fps)
  if (!plan) return { error: t('The animation is too long to export') }

  const notes: string[] = []
  const isVideo = format === 'MP4' || format === 'WEBM'
  let scale = exportScaleFor(settings.size, size.x, size.y)
  // The scale at which the longer side is exactly MAX_VIDEO_SIDE pixels. Both sides shrink by the
  // same factor, so the proportions stay.
  const most = MAX_VIDEO_SIDE / Math.max(size.x, size.y)
  if (isVideo && scale > most) {
    scale = most
    notes.push(t('Videos are at most {n} pixels wide and high: it became smaller', { n: MAX_VIDEO_SIDE }))
  }
  const run = ++exportCount
  try {
    return await encodeAnimation(
      ed,
      { root, name, settings, model, plan, scale, run, fps, isVideo, notes },
      { onFrame, signal },
    )
  } finally {
    // Runs after success, failure and cancelling alike. The engine may have been destroyed while
    // the export was waiting, and is then left alone.
    if (!engine.destroyed) engine.motionRunEnded(run)
  }
}

async function encodeAnimation(
  ed: EditorController,
  job: AnimatedJob &
    Pick<FrameOptions, 'plan' | 'scale' | 'run'> & {
      model: TimelineModel
      fps: number
      isVideo: boolean
      notes: string[]
    },
  { onFrame = () => {}, signal }: ProgressOptions,
): Promise<AnimatedFile> {
  const { engine } = ed
  const { root, name, settings, model, plan, scale, run, fps, isVideo, notes } = job
  const { format } = settings
  // A function rather than a value, so that the signal is read when drawing has stopped and a
  // cancelled export isn't reported as a drawing error.
  const failed = (): AnimatedFile => ({
    error: signal?.aborted ? t('Export cancelled') : t('Couldn’t draw the animation'),
  })
  // With `film` set, the frame source starts threads, which have to be ended. Other formats start
  // none.
  const wanted = { root, plan, scale, run, film: isVideo, signal }
  // create this for every format, because it draws the first frame and so waits until fonts and images are loaded
  const frames = await createFrameSource(engine, wanted)
  if (!frames) return failed()
  const told = (done: number) => onFrame(done, plan.frames)

  // Call this only after encoding: `frames.lacking` grows while frames are drawn, so an earlier
  // look could miss content. Null bytes mean that the encoder got no complete animation.
  const made = (bytes: Uint8Array | null): AnimatedFile => {
    const lacks = missingContentMessage(frames.lacking)
    return bytes ? { bytes, notes: lacks ? [...notes, lacks] : notes } : failed()
  }

  if (format === 'GIF') return made(await encodeGif(frames, { fps, loop: settings.loop }, told))
  if (isVideo && hasTransparency(engine, wanted)) notes.push(t('Transparent areas are white in videos'))
  // The threads are freed even if encoding throws. `fps` replaces the rate from the settings with
  // the one that the frames were planned for.
  if (isVideo)
    return made(
      await encodeVideoWithSound(ed, model, { ...settings, fps }, frames, told, notes).finally(frames.end),
    )
  const { encodeVectorAnimation, buildVectorScene } = await import('./vector.ts')
  const found = await buildVectorScene(
    engine,
    { ...wanted, format: format === 'SVG' ? 'SVG' : 'LOTTIE' },
    onFrame,
  )
  if (!found) return failed()
  const { lost } = found
  if (lost.length) {
    notes.push(t('Some of what {names} shows is only in videos and GIFs', { names: joinFirstNames(lost) }))
  }
  await nextTask()
  return made(await encodeVectorAnimation(found, format, name, scale))
}

/**
 * Whether the background of the animation is transparent. A pixel at the edge may be covered only in part, so pixels
 * count as transparent only if they are covered by less than half.
 */
function hasTransparency(engine: Engine, { root, plan, scale, run }: FrameOptions): boolean {
  // An eighth of the scale leaves about 1/64 of the pixels to check. Only the first frame is
  // examined, and content that is still loading isn't waited for.
  const picture = engine.motionRenderFrame(root, frameUs(plan, 0), scale / 8, { allowPending: true, run })
  // Each pixel takes four bytes with its opacity last, so only the indexes 3, 7, 11 and so on
  // count. An opacity of 127 is transparent, 128 is not. Without a picture the answer is false.
  return picture?.pixels.some((value, i) => i % 4 === 3 && value < 128) ?? false
}

async function encodeVideoWithSound(
  ed: EditorController,
  model: TimelineModel,
  settings: AnimatedSettings,
  frames: GifFrames,
  onFrame: (done: number) => void,
  notes: string[],
): Promise<Uint8Array | null> {
  const silent = t('The video has no sound')
  // Failing sound doesn't stop the export: the reason becomes a note and the video is made without
  // sound. The empty `lost` keeps a second note from being added below.
  const { sound, lost } = await renderSoundtrack(ed, model).catch((error: Error) => {
    notes.push(`${silent}: ${error.message}`)
    return { sound: null, lost: [] }
  })
  if (lost.length) {
    const unheard = t('{names} can’t be played', { names: lost.join(', ') })
    // If some sound remains, the note only names what is unheard; otherwise it also says that the
    // video is silent.
    notes.push(sound ? unheard : `${silent}: ${unheard}`)
  }
  const { encodeVideo, UnsupportedFormat } = await import('./video.ts')
  try {
    const made = await encodeVideo(frames, settings, sound, onFrame)
    if (made?.isMuted) notes.push(`${silent}: ${t('this device can’t write it')}`)
    else if (made?.sound === 'opus' && settings.format === 'MP4')
      notes.push(
        t('Its sound is in the Opus format, which some players can’t play. WebM plays in more of them'),
      )
    // Null is passed on, and the caller turns it into the message for a cancelled or failed
    // export.
    return made && made.bytes
  } catch (error) {
    // Replaces the encoder's error with a translated text. Both throws end up as the returned
    // error in `renderAnimated`.
    if (error instanceof UnsupportedFormat) throw new Error(t('This format isn’t supported on this device'))
    throw error
  }
}
