import type { Playback } from '../../motion/keyframe-fields.ts'
import type { ExportSettings } from '../../schema/index.ts'
import type { Constraint, Setting } from '../settings.ts'

/** The formats and settings for exporting a timeline, and the times of the exported frames. */

const FORMATS = {
  MP4: { label: 'MP4', extension: '.mp4', mime: 'video/mp4' },
  WEBM: { label: 'WebM', extension: '.webm', mime: 'video/webm' },
  GIF: { label: 'GIF', extension: '.gif', mime: 'image/gif' },
  SVG: { label: 'SVG', extension: '.svg', mime: 'image/svg+xml' },
  LOTTIE: { label: 'Lottie', extension: '.json', mime: 'application/json' },
  DOTLOTTIE: { label: 'dotLottie', extension: '.lottie', mime: 'application/zip' },
}
export type AnimatedFormat = keyof typeof FORMATS
export const ANIMATED_FORMATS = Object.keys(FORMATS) as AnimatedFormat[]
export const animatedLabel = (format: AnimatedFormat): string => FORMATS[format].label
/** Returns the file name for an exported layer. A "/" in the layer's name creates folders. */
export const animatedFileName = (name: string, { format }: Pick<AnimatedSettings, 'format'>): string =>
  `${name}${FORMATS[format].extension}`
export const animatedMimeOf = (extension: string): string | undefined =>
  Object.values(FORMATS).find((one) => one.extension === extension)?.mime

export const FRAME_RATES = [24, 25, 30, 50, 60]
/**
 * Returns the exact frame rate of an export. If the timeline has 29.97 frames per second, choosing 30 means the same
 * rate. Otherwise each keyframe would appear one frame late.
 */
export const exactFrameRate = (fps: number, timelineFps: number): number =>
  Math.abs(fps - timelineFps) < fps / 500 ? timelineFps : fps

/** The number that documents store for each quality. Numbers between two of these count as the higher quality. */
const QUALITIES = { LOW: 0.25, MEDIUM: 0.5, HIGH: 1 }
export type Quality = keyof typeof QUALITIES

export interface AnimatedSettings {
  format: AnimatedFormat
  size: Constraint
  fps: number
  /** Only for videos. */
  quality: Quality
  /** Only for GIFs. Other formats repeat if the timeline does. */
  loop: boolean
}
export const DEFAULT_ANIMATED: AnimatedSettings = {
  format: 'MP4',
  size: { type: 'CONTENT_SCALE', value: 1 },
  fps: 30,
  quality: 'HIGH',
  loop: true,
}

/**
 * Whether an export setting is for an animation. A layer's list of export settings contains those for images first,
 * then those for animations.
 */
export const isAnimatedSetting = ({ imageType, svgAnimated }: Setting): boolean =>
  imageType === 'SVG' ? svgAnimated === true : imageType !== undefined && imageType in FORMATS

/** Converts settings to the form in which documents store them. */
export const toStoredSetting = ({ format, size, fps, quality, loop }: AnimatedSettings): Setting => ({
  imageType: format as ExportSettings['imageType'],
  ...(format === 'SVG' && { svgAnimated: true }),
  constraint: size,
  frameRate: fps,
  quality: QUALITIES[quality],
  loopCount: loop ? 0 : 1,
})

/** Reads settings that `toStoredSetting` has stored. Invalid values are replaced by defaults. */
export function parseAnimatedSetting(setting: Setting): AnimatedSettings {
  const { imageType, constraint, frameRate = 0, quality = 1, loopCount = 0 } = setting
  return {
    format: imageType as AnimatedFormat,
    size: constraint ?? DEFAULT_ANIMATED.size,
    fps: FRAME_RATES.includes(frameRate) ? frameRate : DEFAULT_ANIMATED.fps,
    quality: quality <= QUALITIES.LOW ? 'LOW' : quality <= QUALITIES.MEDIUM ? 'MEDIUM' : 'HIGH',
    loop: loopCount === 0,
  }
}

/** Returns the factor by which a design of this size must be scaled to fit the size setting. */
export function exportScaleFor({ type, value }: Constraint, width: number, height: number): number {
  if (type === 'CONTENT_SCALE') return value
  return value / Math.max(1, type === 'CONTENT_WIDTH' ? width : height)
}

const BITS_PER_PIXEL: Record<Quality, number> = { LOW: 0.05, MEDIUM: 0.1, HIGH: 0.2 }

/**
 * Returns the bit rate of a video, in bits per second. Large videos need fewer bits for each pixel, since more of their
 * pixels are alike.
 */
export function bitrateFor(width: number, height: number, fps: number, quality: Quality): number {
  const pixels = width * height
  const alike = Math.min(2, (1920 * 1080) / pixels) ** 0.25
  return Math.max(200_000, Math.round(pixels * fps * BITS_PER_PIXEL[quality] * alike))
}
/** The largest width or height of a video, in pixels. Common players don't support more. */
export const MAX_VIDEO_SIDE = 4096

/** The most frames of an export: ten minutes at 60 frames per second. */
const MAX_FRAMES = 36_000
/** The maximum duration of an export: ten minutes, in microseconds. */
const MAX_DURATION_US = 600_000_000

export interface FramePlan {
  fps: number
  frames: number
  /** The duration of the exported animation. If the timeline plays forwards and backwards, it is twice `durationUs`. */
  rangeUs: number
  durationUs: number
  playback: Playback
}

/**
 * Computes the number of frames of an export. The result also contains what `frameUs` needs to find the time of each
 * frame. Returns null if the timeline is too long or has no duration.
 */
export function planFrames(durationUs: number, playback: Playback, fps: number): FramePlan | null {
  const rangeUs = playback === 'PING_PONG' ? 2 * durationUs : durationUs
  if (!(fps > 0 && durationUs > 0 && rangeUs <= MAX_DURATION_US)) return null
  const frames = Math.max(1, Math.round((rangeUs * fps) / 1_000_000))
  return frames > MAX_FRAMES ? null : { fps, frames, rangeUs, durationUs, playback }
}

/**
 * Converts a time in the exported animation to a time on the timeline. The two differ when the timeline plays
 * backwards.
 */
export const timelineUs = ({ durationUs }: FramePlan, timeUs: number): number =>
  timeUs > durationUs ? 2 * durationUs - timeUs : timeUs

/** Returns the time of the timeline that a frame shows, in microseconds. */
export const frameUs = (plan: FramePlan, frame: number): number =>
  timelineUs(plan, Math.min(plan.rangeUs, Math.round((frame * 1_000_000) / plan.fps)))
