import type { AnimatedSettings } from '../export/animated/settings.ts'
import type { Platform, VideoLimits } from './format-catalogue.ts'
import { SOCIAL_FORMATS, type SocialFormat } from './formats.ts'
import { fillTemplate } from './problems.ts'

/** Settings for exporting posts: the files that each platform accepts, and their names. */

interface Preset {
  id: string
  /** Name in the list of presets, in English. It is translated when shown. */
  name: string
  /** Ids of the post formats that the preset is made for. Empty if it suits all formats. */
  formatIds: readonly string[]
}
export interface StillPreset extends Preset {
  still: { format: 'JPEG' | 'PNG' | 'PDF'; scale: number; quality?: number }
  animated?: undefined
}
export interface AnimatedPreset extends Preset {
  still?: undefined
  animated: Pick<AnimatedSettings, 'fps' | 'size' | 'quality'> & { format: 'MP4' | 'WEBM' }
}
export type ExportPreset = StillPreset | AnimatedPreset

const SIZE = { type: 'CONTENT_SCALE', value: 1 } as const
const VIDEO = { fps: 30, size: SIZE, quality: 'MEDIUM' } as const

const ownPresets = ({ id, name, kind, video }: SocialFormat): ExportPreset[] => [
  {
    id: `${id}:still`,
    name,
    formatIds: [id],
    still: { format: kind === 'document' ? 'PDF' : 'JPEG', scale: 1 },
  },
  ...(video
    ? [{ id: `${id}:video`, name, formatIds: [id], animated: { ...VIDEO, format: 'MP4' as const } }]
    : []),
]

const ALL: readonly ExportPreset[] = [
  { id: 'png', name: 'PNG', formatIds: [], still: { format: 'PNG', scale: 1 } },
  { id: 'png-2x', name: 'PNG, twice the size', formatIds: [], still: { format: 'PNG', scale: 2 } },
  { id: 'jpeg', name: 'JPEG', formatIds: [], still: { format: 'JPEG', scale: 1 } },
  { id: 'pdf', name: 'PDF', formatIds: [], still: { format: 'PDF', scale: 1 } },
  { id: 'mp4', name: 'MP4', formatIds: [], animated: { ...VIDEO, format: 'MP4' } },
  { id: 'webm', name: 'WebM', formatIds: [], animated: { ...VIDEO, format: 'WEBM' } },
]
export const SOCIAL_EXPORT_PRESETS: readonly ExportPreset[] = [...SOCIAL_FORMATS.flatMap(ownPresets), ...ALL]

/** Id for the default preset, which depends on the post. See `defaultExportPreset`. */
export const AUTO_PRESET = 'auto'

export const exportKindOf = (preset: ExportPreset): 'still' | 'animated' =>
  preset.still ? 'still' : 'animated'
export const findExportPreset = (id: string): ExportPreset | null =>
  SOCIAL_EXPORT_PRESETS.find((preset) => preset.id === id) ?? null

export function defaultExportPreset(formatId: string, isAnimated: boolean): ExportPreset {
  const kind = isAnimated ? 'animated' : 'still'
  const own = SOCIAL_EXPORT_PRESETS.find(
    (preset) => preset.formatIds.includes(formatId) && exportKindOf(preset) === kind,
  )
  return own ?? (findExportPreset(isAnimated ? 'mp4' : 'jpeg') as ExportPreset)
}

/**
 * Returns the presets with which a post can be exported. Still posts only get still presets. Animated posts get both
 * kinds, the animated ones first. Within each kind, presets for the post's own format come first.
 */
export function listExportPresets(formatId: string, isAnimated: boolean): ExportPreset[] {
  const own = SOCIAL_EXPORT_PRESETS.filter(({ formatIds }) => formatIds.includes(formatId))
  const wanted = isAnimated ? 'animated' : 'still'
  const offered = [...own, ...ALL].filter((preset) => isAnimated || exportKindOf(preset) === 'still')
  return [
    ...offered.filter((preset) => exportKindOf(preset) === wanted),
    ...offered.filter((preset) => exportKindOf(preset) !== wanted),
  ]
}

// ---------------------------------------------------------------- limits

export const BYTES_PER_MEGABYTE = 1_048_576

interface Megabytes {
  image?: number
  pdf?: number
  video?: number
}
const BY_PLATFORM: Partial<Record<Platform, Megabytes>> = {
  instagram: { image: 8, video: 300 },
  linkedin: { image: 5, pdf: 100, video: 500 },
  facebook: { image: 10 },
  tiktok: { image: 20 },
  x: { image: 5, video: 512 },
  pinterest: { image: 20, video: 2048 },
}

/**
 * Returns the platform's limit for the size of the exported file, in megabytes. Null if the platform doesn't state one.
 */
export function maxFileSizeMB(preset: ExportPreset, format: SocialFormat | null): number | null {
  const limits = format && BY_PLATFORM[format.platform]
  if (!limits) return null
  return (preset.still ? (preset.still.format === 'PDF' ? limits.pdf : limits.image) : limits.video) ?? null
}

/**
 * JPEG qualities from high to low. The first one is the default. Lower ones are tried if a file is too large for its
 * platform.
 */
export const JPEG_STEPS = [0.92, 0.85, 0.75, 0.65, 0.5] as const

export const isVideoLengthInvalid = (seconds: number, { minSec, maxSec }: VideoLimits): boolean =>
  seconds < minSec || seconds > maxSec

/** Parses a percentage such as "85" or "85 %" into a number up to 1. Returns null for any other text. */
export function parsePercentageAsFraction(text: string): number | null {
  const [, digits] = /^\s*%?\s*(\d{1,3})\s*%?\s*$/.exec(text) ?? []
  const share = Number(digits)
  return digits && share >= 1 && share <= 100 ? share / 100 : null
}

// ---------------------------------------------------------------- file names

/** Replaces slashes in a name, because they would create folders. */
const replaceSlashes = (text: string) => text.replace(/[/\\]+/g, '-').trim()

export function postFileName(
  campaignName: string | null,
  postName: string,
  formatName: string,
  extension: string,
): string {
  const parts = [campaignName ?? '', postName, postName.includes(formatName) ? '' : formatName]
    .map(replaceSlashes)
    .filter(Boolean)
  return `${parts.join(' - ')}.${extension}`
}

/**
 * Returns the file name of a carousel's slide. The slides of a carousel are exported to a folder and numbered in order.
 */
export function slideFilePath(
  carouselFileName: string,
  slideNumber: number,
  slideName: string,
  extension: string,
): string {
  const folder = carouselFileName.replace(/\.[^.]*$/, '')
  return `${folder}/${[String(slideNumber).padStart(2, '0'), replaceSlashes(slideName)].filter(Boolean).join(' ')}.${extension}`
}

/** Returns the name for an archive of posts: their campaign if they all have the same, or else the name of the file. */
export function archiveNameOfPosts(campaigns: readonly (string | null)[], fileName: string): string {
  const [first] = campaigns
  return replaceSlashes((first && campaigns.every((each) => each === first) && first) || fileName) || 'Posts'
}

// ---------------------------------------------------------------- texts

/**
 * Formats a duration, for example as "3 s", "1.5 s" or "2 min". `seconds` and `minutes` are the translated texts, with
 * {n} for the number.
 */
export function formatDuration(
  durationSeconds: number,
  formatNumber: (value: number) => string,
  { seconds, minutes }: { seconds: string; minutes: string },
): string {
  const whole = durationSeconds >= 120 && durationSeconds % 60 === 0
  return fillTemplate(whole ? minutes : seconds, {
    n: formatNumber(whole ? durationSeconds / 60 : Math.round(durationSeconds * 10) / 10),
  })
}
