import type { Playback } from '../../motion/fields.ts'
import type { ExportSettings } from '../../schema/index.ts'
import type { Constraint, Setting } from '../settings.ts'

/** Exports of a timeline: their formats and settings, and the frames that they show. */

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
/** A "/" in a layer's name stands for folders. */
export const animatedFileName = (name: string, { format }: Pick<AnimatedSettings, 'format'>): string =>
  `${name}${FORMATS[format].extension}`
export const animatedMime = (extension: string): string | undefined =>
  Object.values(FORMATS).find((one) => one.extension === extension)?.mime

export const FRAME_RATES = [24, 25, 30, 50, 60]
/** On a timeline of 29.97 frames a second, 30 mean those: else each keyframe would show a frame late. */
export const filmRate = (fps: number, snappingFps: number): number =>
  Math.abs(fps - snappingFps) < fps / 500 ? snappingFps : fps

/** As documents hold them: each level up to its own number. */
const QUALITIES = { LOW: 0.25, MEDIUM: 0.5, HIGH: 1 }
export type Quality = keyof typeof QUALITIES

export interface AnimatedSettings {
  format: AnimatedFormat
  size: Constraint
  fps: number
  /** Of videos. */
  quality: Quality
  /** Of GIFs; the others follow the timeline. */
  loop: boolean
}
export const DEFAULT_ANIMATED: AnimatedSettings = {
  format: 'MP4',
  size: { type: 'CONTENT_SCALE', value: 1 },
  fps: 30,
  quality: 'HIGH',
  loop: true,
}

/** Exports of motion share a layer's list with the still ones, and come last in it. */
export const isAnimatedSetting = ({ imageType, svgAnimated }: Setting): boolean =>
  imageType === 'SVG' ? svgAnimated === true : imageType !== undefined && imageType in FORMATS

export const settingOf = ({ format, size, fps, quality, loop }: AnimatedSettings): Setting => ({
  imageType: format as ExportSettings['imageType'],
  ...(format === 'SVG' && { svgAnimated: true }),
  constraint: size,
  frameRate: fps,
  quality: QUALITIES[quality],
  loopCount: loop ? 0 : 1,
})

export function animatedOf(setting: Setting): AnimatedSettings {
  const { imageType, constraint, frameRate = 0, quality = 1, loopCount = 0 } = setting
  return {
    format: imageType as AnimatedFormat,
    size: constraint ?? DEFAULT_ANIMATED.size,
    fps: FRAME_RATES.includes(frameRate) ? frameRate : DEFAULT_ANIMATED.fps,
    quality: quality <= QUALITIES.LOW ? 'LOW' : quality <= QUALITIES.MEDIUM ? 'MEDIUM' : 'HIGH',
    loop: loopCount === 0,
  }
}

export function scaleFor({ type, value }: Constraint, width: number, height: number): number {
  if (type === 'CONTENT_SCALE') return value
  return value / Math.max(1, type === 'CONTENT_WIDTH' ? width : height)
}

const BITS: Record<Quality, number> = { LOW: 0.05, MEDIUM: 0.1, HIGH: 0.2 }

/** Of a video, in bits a second: for each pixel less when there are many, since more of them are alike. */
export function bitrateFor(width: number, height: number, fps: number, quality: Quality): number {
  const pixels = width * height
  const alike = Math.min(2, (1920 * 1080) / pixels) ** 0.25
  return Math.max(200_000, Math.round(pixels * fps * BITS[quality] * alike))
}
/** No common player takes larger ones. */
export const MOST_VIDEO_SIDE = 4096

/** Ten minutes at the highest rate. */
const MOST_FRAMES = 36_000
const MOST_US = 600_000_000

export interface FramePlan {
  fps: number
  frames: number
  /** Of the file: a timeline that runs to and fro takes twice its length. */
  rangeUs: number
  durationUs: number
  playback: Playback
}

/** Null for what is too long, and for what has no length. */
export function planFrames(durationUs: number, playback: Playback, fps: number): FramePlan | null {
  const rangeUs = playback === 'PING_PONG' ? 2 * durationUs : durationUs
  if (!(fps > 0 && durationUs > 0 && rangeUs <= MOST_US)) return null
  const frames = Math.max(1, Math.round((rangeUs * fps) / 1_000_000))
  return frames > MOST_FRAMES ? null : { fps, frames, rangeUs, durationUs, playback }
}

/** What the timeline shows at a time of the file. */
export const timelineUs = ({ durationUs }: FramePlan, timeUs: number): number =>
  timeUs > durationUs ? 2 * durationUs - timeUs : timeUs

export const frameUs = (plan: FramePlan, frame: number): number =>
  timelineUs(plan, Math.min(plan.rangeUs, Math.round((frame * 1_000_000) / plan.fps)))
