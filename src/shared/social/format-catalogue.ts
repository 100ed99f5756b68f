/**
 * The post formats of social media platforms and their limits, taken from the platforms' public documentation.
 * `unverified` lists the values that aren't documented there.
 */

export const PLATFORMS = ['instagram', 'linkedin', 'facebook', 'tiktok', 'x', 'pinterest', 'youtube'] as const
/**
 * The union is derived from the array, so a platform is added in one place. Each value must equal
 * the prefix before the dot in its formats' ids, because createFormatEntry takes the platform from
 * there.
 */
export type Platform = (typeof PLATFORMS)[number]
/**
 * Record requires a name for every platform, so adding one to PLATFORMS without a name here fails
 * to compile.
 */
export const PLATFORM_NAMES: Readonly<Record<Platform, string>> = {
  instagram: 'Instagram',
  linkedin: 'LinkedIn',
  facebook: 'Facebook',
  tiktok: 'TikTok',
  x: 'X',
  pinterest: 'Pinterest',
  youtube: 'YouTube',
}
/** Platforms that are listed before all others. */
export const PREFERRED_PLATFORMS: readonly Platform[] = ['instagram', 'linkedin']
/** The formats of new posts if none are requested. */
export const SOCIAL_DEFAULT_FORMATS: readonly string[] = ['instagram.post', 'instagram.story']

export interface Insets {
  top: number
  right: number
  bottom: number
  left: number
}

export interface CaptionLimits {
  /** Maximum length of the caption including hashtags, or 0 if there is no limit. */
  max: number
  /**
   * Decides how the length is counted. A thumbs-up emoji is one grapheme but two UTF-16 code
   * units, so the same text can use up more of a "utf16" limit.
   */
  unit: 'grapheme' | 'utf16'
  /** Number of characters that are visible before readers have to click "more". */
  fold?: number
  hashtags?: number
  mentions?: number
}

/**
 * The presence of these limits, not the format's kind, makes export-presets.ts offer an MP4 preset
 * for the format. An image format such as x.post therefore gets one too.
 */
export interface VideoLimits {
  /**
   * Both ends are allowed: isVideoLengthInvalid only rejects lengths below minSec or above maxSec.
   */
  minSec: number
  maxSec: number
  fps: readonly [lowest: number, highest: number]
  maxMbps?: number
  containers: readonly string[]
  codecs: readonly string[]
}

export interface FormatEntry {
  /**
   * Has the form "platform.format" and must be unique, since formats.ts uses it as the key of its
   * maps. It must not match "brand:…:…", which resolveFormat treats as the id of a brand's own
   * format.
   */
  id: string
  name: string
  width: number
  height: number
  platform: Platform
  /**
   * "document" makes the still export a PDF instead of a JPEG. "story" marks the formats that can
   * lend their safe area to a brand format of the same size.
   */
  kind: 'image' | 'carousel' | 'story' | 'video' | 'document'
  aspect: string
  /** Width of the strip on each side that the platform covers with buttons and texts, in pixels of the format. */
  safeArea: Insets
  caption: CaptionLimits
  image?: { types: readonly string[] }
  video?: VideoLimits
  /** Allowed number of slides in a carousel, or of pages in a document. */
  items?: { min: number; max: number }
  unverified: readonly string[]
}

/**
 * All rows without a safe area share this one object, so changing it in place would change every
 * one of them.
 */
export const NO_INSETS: Insets = { top: 0, right: 0, bottom: 0, left: 0 }
const STORY: Insets = { ...NO_INSETS, top: 270, bottom: 380 }
/**
 * In a format of 1080 × 1920 this leaves 1080 - 65 - 65 = 950 by 1920 - 270 - 670 = 980 pixels
 * uncovered.
 */
const REEL: Insets = { top: 270, right: 65, bottom: 670, left: 65 }

const INSTAGRAM: CaptionLimits = { max: 2200, unit: 'grapheme', fold: 125, hashtags: 30, mentions: 20 }
const LINKEDIN: CaptionLimits = { max: 3000, unit: 'grapheme', fold: 210 }
const FACEBOOK: CaptionLimits = { max: 63_206, unit: 'grapheme', fold: 480 }
const TIKTOK: CaptionLimits = { max: 2200, unit: 'utf16' }
const PINTEREST: CaptionLimits = { max: 500, unit: 'grapheme' }
const NO_CAPTION: CaptionLimits = { max: 0, unit: 'grapheme' }

const JPEG = { types: ['jpeg'] }
const JPEG_PNG = { types: ['jpeg', 'png'] }

/**
 * Values in `more` replace the defaults whole, and arrays aren't merged. With { fps: [10, 60] },
 * the containers and codecs stay MP4 and H.264.
 */
const video = (minSec: number, maxSec: number, more: Partial<VideoLimits> = {}): VideoLimits => ({
  minSec,
  maxSec,
  fps: [23, 60],
  containers: ['mp4'],
  codecs: ['h264'],
  ...more,
})
/**
 * Repeats "mp4" and "h264" because these arrays replace the defaults of `video` instead of
 * extending them.
 */
const MOBILE = { containers: ['mp4', 'mov'], codecs: ['h264', 'hevc'] }

/**
 * What a row must state. Everything else is optional and, if given, takes precedence over the
 * derived or default value.
 */
type Row = Pick<FormatEntry, 'id' | 'name' | 'width' | 'height' | 'kind' | 'caption'> & Partial<FormatEntry>

/**
 * Euclid's algorithm for the greatest common divisor. For 1080 and 1350, the first call just swaps
 * them, then the remainders 270 and 0 follow, so the result is 270.
 */
const divisor = (a: number, b: number): number => (b === 0 ? a : divisor(b, a % b))

/** Returns the aspect ratio as text, such as "4:5". Ratios without small whole numbers are written as "1.91:1". */
function formatAspectRatio(width: number, height: number): string {
  const by = divisor(width, height)
  const [x, y] = [width / by, height / by]
  // 1080 × 1350 divided by 270 gives "4:5". 1080 × 566 only reduces to 540:283, which is above 20,
  // so it becomes "1.91:1". Trailing zeros are dropped: 1200 × 630 gives "1.9:1".
  return Math.max(x, y) <= 20 ? `${x}:${y}` : `${Math.round((width / height) * 100) / 100}:1`
}

function createFormatEntry(row: Row): FormatEntry {
  // The cast isn't checked, so the id must contain a dot and start with a value of PLATFORMS.
  const platform = row.id.slice(0, row.id.indexOf('.')) as Platform
  const aspect = formatAspectRatio(row.width, row.height)
  // The row is spread last so that its own values win over these defaults.
  return { platform, aspect, safeArea: NO_INSETS, unverified: [], ...row }
}

/**
 * `unverified` comes after the row so that the row's list is extended, not replaced:
 * instagram.tall ends up with "hashtags" and "size". The story format calls createFormatEntry
 * directly and so gets neither this entry nor the caption limits.
 */
const createInstagramFormat = (row: Omit<Row, 'caption'>): FormatEntry =>
  createFormatEntry({
    caption: INSTAGRAM,
    image: JPEG,
    ...row,
    unverified: ['hashtags', ...(row.unverified ?? [])],
  })
/**
 * Works like createInstagramFormat, but Partial<Row> makes the caption optional again, so a row
 * may replace the default one.
 */
const createFacebookFormat = (row: Omit<Row, 'caption'> & Partial<Row>): FormatEntry =>
  createFormatEntry({
    caption: FACEBOOK,
    image: JPEG_PNG,
    ...row,
    unverified: ['caption', ...(row.unverified ?? [])],
  })

/**
 * The order matters. formatSortIndex sorts by it, and searches by size return the first match:
 * without a platform, nearestFormat gives instagram.post for 1080 × 1350, not the carousel of the
 * same size. Moving rows changes these results.
 */
export const FORMAT_ENTRIES: readonly FormatEntry[] = [
  createInstagramFormat({
    id: 'instagram.post',
    name: 'Instagram post',
    width: 1080,
    height: 1350,
    kind: 'image',
  }),
  createInstagramFormat({
    id: 'instagram.square',
    name: 'Instagram square post',
    width: 1080,
    height: 1080,
    kind: 'image',
  }),
  createInstagramFormat({
    id: 'instagram.tall',
    name: 'Instagram tall post',
    width: 1080,
    height: 1440,
    kind: 'image',
    unverified: ['size'],
  }),
  createInstagramFormat({
    id: 'instagram.landscape',
    name: 'Instagram landscape post',
    width: 1080,
    height: 566,
    kind: 'image',
  }),
  createInstagramFormat({
    id: 'instagram.carousel',
    name: 'Instagram carousel',
    width: 1080,
    height: 1350,
    kind: 'carousel',
    items: { min: 2, max: 10 },
    unverified: ['items'],
  }),
  createFormatEntry({
    id: 'instagram.story',
    name: 'Instagram story',
    width: 1080,
    height: 1920,
    kind: 'story',
    caption: NO_CAPTION,
    safeArea: STORY,
    image: JPEG,
    video: video(3, 60, MOBILE),
  }),
  createInstagramFormat({
    id: 'instagram.reel',
    name: 'Instagram reel',
    width: 1080,
    height: 1920,
    kind: 'video',
    safeArea: REEL,
    video: video(3, 900, { ...MOBILE, maxMbps: 25 }),
  }),
  createFormatEntry({
    id: 'linkedin.landscape',
    name: 'LinkedIn post',
    width: 1200,
    height: 627,
    kind: 'image',
    caption: LINKEDIN,
    image: JPEG_PNG,
  }),
  createFormatEntry({
    id: 'linkedin.square',
    name: 'LinkedIn square post',
    width: 1200,
    height: 1200,
    kind: 'image',
    caption: LINKEDIN,
    image: JPEG_PNG,
  }),
  createFormatEntry({
    id: 'linkedin.portrait',
    name: 'LinkedIn portrait post',
    width: 1080,
    height: 1350,
    kind: 'image',
    caption: LINKEDIN,
    image: JPEG_PNG,
  }),
  createFormatEntry({
    id: 'linkedin.document',
    name: 'LinkedIn document',
    width: 1080,
    height: 1350,
    kind: 'document',
    caption: LINKEDIN,
    items: { min: 1, max: 300 },
  }),
  createFormatEntry({
    id: 'linkedin.video',
    name: 'LinkedIn video',
    width: 1920,
    height: 1080,
    kind: 'video',
    caption: LINKEDIN,
    video: video(3, 1800, { fps: [10, 60] }),
    unverified: ['video length'],
  }),
  createFacebookFormat({
    id: 'facebook.post',
    name: 'Facebook post',
    width: 1080,
    height: 1350,
    kind: 'image',
  }),
  createFacebookFormat({
    id: 'facebook.landscape',
    name: 'Facebook landscape post',
    width: 1200,
    height: 630,
    kind: 'image',
  }),
  createFormatEntry({
    id: 'facebook.story',
    name: 'Facebook story',
    width: 1080,
    height: 1920,
    kind: 'story',
    caption: NO_CAPTION,
    safeArea: STORY,
    image: JPEG_PNG,
    video: video(0, 60, MOBILE),
    unverified: ['safe area'],
  }),
  createFacebookFormat({
    id: 'facebook.reel',
    name: 'Facebook reel',
    width: 1080,
    height: 1920,
    kind: 'video',
    safeArea: REEL,
    video: video(3, 90, { ...MOBILE, fps: [24, 60] }),
    unverified: ['safe area'],
  }),
  createFormatEntry({
    id: 'tiktok.video',
    name: 'TikTok video',
    width: 1080,
    height: 1920,
    kind: 'video',
    caption: TIKTOK,
    safeArea: { top: 150, right: 150, bottom: 440, left: 0 },
    video: video(3, 600),
    unverified: ['safe area', 'caption'],
  }),
  createFormatEntry({
    id: 'tiktok.photo',
    name: 'TikTok photo',
    width: 1080,
    height: 1920,
    kind: 'carousel',
    caption: { ...TIKTOK, max: 4000 },
    image: { types: ['jpeg', 'webp'] },
    items: { min: 1, max: 35 },
  }),
  createFormatEntry({
    id: 'x.post',
    name: 'X post',
    width: 1200,
    height: 675,
    kind: 'image',
    caption: { max: 280, unit: 'grapheme' },
    image: JPEG_PNG,
    video: video(0.5, 140, { fps: [1, 60], maxMbps: 25 }),
    unverified: ['caption: links and emoji count otherwise'],
  }),
  createFormatEntry({
    id: 'pinterest.pin',
    name: 'Pinterest pin',
    width: 1000,
    height: 1500,
    kind: 'image',
    caption: PINTEREST,
    image: JPEG_PNG,
  }),
  createFormatEntry({
    id: 'pinterest.video',
    name: 'Pinterest video pin',
    width: 1000,
    height: 1500,
    kind: 'video',
    caption: PINTEREST,
    video: video(4, 900, { ...MOBILE, fps: [1, 60] }),
  }),
  createFormatEntry({
    id: 'youtube.short',
    name: 'YouTube short',
    width: 1080,
    height: 1920,
    kind: 'video',
    caption: { max: 5000, unit: 'grapheme' },
    video: video(0, 180, {
      fps: [1, 60],
      containers: ['mp4', 'mov', 'webm'],
      codecs: ['h264', 'hevc', 'vp9', 'av1'],
    }),
  }),
]
