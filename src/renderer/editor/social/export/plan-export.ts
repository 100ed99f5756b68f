import type { VideoCodec } from 'mediabunny'
import {
  type AnimatedSettings,
  bitrateFor,
  exportScaleFor,
  MAX_VIDEO_SIDE,
  planFrames,
  type Quality,
} from '../../../../shared/export/animated/settings.ts'
import { safePathParts } from '../../../../shared/export/file-names.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import { t, tp } from '../../../../shared/i18n/index.ts'
import {
  type AnimatedPreset,
  AUTO_PRESET,
  BYTES_PER_MEGABYTE,
  defaultExportPreset,
  type ExportPreset,
  findExportPreset,
  findFormat,
  isVideoLengthInvalid,
  JPEG_STEPS,
  maxFileSizeMB,
  type PostData,
  postFileName,
  type SocialFormat,
  type StillPreset,
  slideFilePath,
} from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { boardOfPost, isAnimated, layerBounds, pageOfPost } from '../board.ts'
import { hasSlides, slideCorrections } from '../carousels.ts'
import { readCampaigns, readPost } from '../post-data.ts'
import { formatLabel, secLabel, videoLimitsLabel } from './labels.ts'

/** Plans the files for an export of posts: their types, sizes, names and warnings. Nothing is drawn yet. */

/** Settings that the user has changed for one post. */
export interface ExportOverrides {
  jpegQuality?: number
  videoQuality?: Quality
  fps?: number
}
export interface PostExportPlan {
  post: string
  /** Ids of all posts that the file contains. */
  slides: string[]
  name: string
  formatId: string
  format: SocialFormat | null
  preset: ExportPreset
  auto: boolean
  width: number
  height: number
  maxBytes: number | null
  warnings: string[]
  still?: Setting
  animated?: AnimatedSettings
  fps?: number
  codec?: string
  bitrate?: number
  durationSec?: number
  file: string
}

const CODECS: Partial<Record<VideoCodec, { label: string; codec: string }>> = {
  avc: { label: 'H.264', codec: 'h264' },
  hevc: { label: 'HEVC', codec: 'hevc' },
  vp9: { label: 'VP9', codec: 'vp9' },
  vp8: { label: 'VP8', codec: 'vp8' },
  av1: { label: 'AV1', codec: 'av1' },
}
const CONTAINER = { MP4: 'mp4', WEBM: 'webm' } as const
/**
 * The codecs that nearly every device supports. `updateDetectedCodecs` finds out which ones this device really uses.
 */
const USUAL_CODECS: Record<keyof typeof CONTAINER, VideoCodec> = { MP4: 'avc', WEBM: 'vp9' }
const detectedCodecs = new Map<string, VideoCodec | null>()

const codecKey = ({ format, quality, fps }: AnimatedSettings, width: number, height: number) =>
  [format, quality, fps, width, height].join()

/**
 * Finds out which codecs this device uses for the planned videos. Returns true if any of them differs from the usual
 * one. The export must then be planned again.
 */
export async function updateDetectedCodecs(plans: readonly PostExportPlan[]): Promise<boolean> {
  const { findVideoCodec } = await import('../../export/animated/video.ts')
  let isNews = false
  for (const { animated, width, height } of plans) {
    const key = animated && codecKey(animated, width, height)
    if (!key || detectedCodecs.has(key)) continue
    const codec = await findVideoCodec(animated.format, { ...animated, width, height })
    detectedCodecs.set(key, codec)
    if (codec !== USUAL_CODECS[animated.format as keyof typeof CONTAINER]) isNews = true
  }
  return isNews
}

/** Returns the slides of a post's carousel in order, or only the post itself. */
export function carouselSlideIds(ed: EditorController, postId: string, post: PostData): string[] {
  if (!post.group || !hasSlides(post.formatId)) return [postId]
  const board = boardOfPost(ed, postId)
  // In a design file, the stored slide numbers aren't kept up to date. A copied carousel may still have the id of the
  // original, so use the corrected data.
  const numbers = slideCorrections(board)
  const own = numbers.get(postId) ?? post.group
  const slides = board.posts
    .flatMap((slide) => {
      const group = numbers.get(slide.id) ?? slide.data.group
      return group?.id === own.id && slide.data.formatId === post.formatId
        ? [{ id: slide.id, index: group.index }]
        : []
    })
    .sort((a, b) => a.index - b.index)
    .map((slide) => slide.id)
  return slides.includes(postId) ? slides : [postId]
}

const exceededSlideLimits = (count: number, format: SocialFormat | null) =>
  format?.items && (count < format.items.min || count > format.items.max) ? format.items : null

/** Plans the file for one post. Returns null if the layer isn't a post. */
function planPostExport(
  ed: EditorController,
  postId: string,
  presetId: string = AUTO_PRESET,
  overrides: ExportOverrides = {},
): PostExportPlan | null {
  const post = readPost(ed, postId)
  if (!post) return null
  const node = ed.engine.readNode(postId, { fields: ['name', 'size', 'transform'] })
  const name = node?.name ?? ''
  const format = findFormat(post.formatId)
  const chosen = findExportPreset(presetId)
  const preset = chosen ?? defaultExportPreset(post.formatId, isAnimated(ed, postId))
  const limit = maxFileSizeMB(preset, format)
  // an image shows a rotated post as it is on the page, a video shows it without rotation
  const { width, height } =
    node && preset.still ? layerBounds(node) : { width: node?.size?.x ?? 0, height: node?.size?.y ?? 0 }
  const campaign = readCampaigns(ed, pageOfPost(ed, postId)).find((each) => each.id === post.campaignId)
  const label = formatLabel(post.formatId)
  const plan = {
    post: postId,
    slides: [postId],
    name,
    formatId: post.formatId,
    format,
    preset,
    auto: !chosen,
    width,
    height,
    maxBytes: limit && limit * BYTES_PER_MEGABYTE,
    warnings: [] as string[],
  }
  const fileFor = (extension: string) =>
    postFileName(campaign?.name ?? null, name === format?.name ? label : name, label, extension)
  return preset.still
    ? planImageExport(plan, preset, overrides, fileFor, () => carouselSlideIds(ed, postId, post))
    : planVideoExport(ed, plan, preset, overrides, fileFor)
}

type UnnamedPlan = Omit<PostExportPlan, 'file'>

function planImageExport(
  plan: UnnamedPlan,
  { still }: StillPreset,
  { jpegQuality }: ExportOverrides,
  fileNameFor: (extension: string) => string,
  getSlideIds: () => string[],
): PostExportPlan {
  const { format: imageType, scale, quality } = still
  const slides = imageType === 'PDF' ? getSlideIds() : plan.slides
  const items = imageType === 'PDF' ? exceededSlideLimits(slides.length, plan.format) : null
  const warnings = items
    ? [
        tp(slides.length, '{n} page: {format} takes {min}–{max}', '{n} pages: {format} takes {min}–{max}', {
          format: formatLabel(plan.formatId),
          min: items.min,
          max: items.max,
        }),
      ]
    : []
  if (plan.format?.kind === 'video' && !plan.format.image)
    warnings.push(t('{format} takes videos: this is a still picture', { format: formatLabel(plan.formatId) }))
  return {
    ...plan,
    slides,
    warnings,
    width: Math.round(plan.width * scale),
    height: Math.round(plan.height * scale),
    still: {
      imageType,
      constraint: { type: 'CONTENT_SCALE', value: scale },
      colorProfile: 'SRGB',
      // leave out shadows and everything else outside the post, which would make the image larger than the format
      useAbsoluteBounds: true,
      ...(imageType === 'JPEG' && { quality: jpegQuality ?? quality ?? JPEG_STEPS[0] }),
      ...(imageType === 'PDF' && { contentsOnly: true }),
    },
    file: fileNameFor(imageType === 'JPEG' ? 'jpg' : imageType.toLowerCase()),
  }
}

function planVideoExport(
  ed: EditorController,
  plan: UnnamedPlan,
  preset: AnimatedPreset,
  overrides: ExportOverrides,
  fileNameFor: (extension: string) => string,
): PostExportPlan {
  const { format: container, size } = preset.animated
  const fps = overrides.fps ?? preset.animated.fps
  const quality = overrides.videoQuality ?? preset.animated.quality
  const animated: AnimatedSettings = { format: container, size, fps, quality, loop: true }
  const scale = exportScaleFor(size, plan.width, plan.height)
  const even = (side: number) => Math.ceil(Math.round(side * scale) / 2) * 2
  const [width, height] = [even(plan.width), even(plan.height)]
  const bitrate = bitrateFor(width, height, fps, quality)
  const timeline = ed.engine.motionTimeline(plan.post)
  const frames = timeline && planFrames(timeline.durationUs, timeline.playback, fps)
  const durationSec = frames ? frames.rangeUs / 1_000_000 : undefined
  const used = detectedCodecs.get(codecKey(animated, width, height)) ?? USUAL_CODECS[container]
  const codec = CODECS[used]!
  const warnings: string[] = []
  if (!isAnimated(ed, plan.post))
    warnings.push(t('Nothing on its timeline moves: the video shows one still picture'))
  if (Math.max(width, height) > MAX_VIDEO_SIDE)
    warnings.push(
      t('{w} × {h} is larger than video export’s {max} px', { w: width, h: height, max: MAX_VIDEO_SIDE }),
    )
  const video = plan.format?.video
  if (video) {
    const format = formatLabel(plan.formatId)
    const [least, most] = video.fps
    if (durationSec !== undefined && isVideoLengthInvalid(durationSec, video))
      warnings.push(
        t('{length} is outside {format}’s {min} – {max}', {
          length: secLabel(durationSec),
          format,
          min: secLabel(video.minSec),
          max: secLabel(video.maxSec),
        }),
      )
    if (fps < least || fps > most)
      warnings.push(
        t('{fps} fps is outside {format}’s {min}–{max} fps', { fps, format, min: least, max: most }),
      )
    if (video.maxMbps && bitrate > video.maxMbps * 1_000_000)
      warnings.push(
        t('{rate} Mbps is over {format}’s {max} Mbps', {
          rate: (bitrate / 1_000_000).toFixed(1),
          format,
          max: video.maxMbps,
        }),
      )
    if (!video.containers.includes(CONTAINER[container]) || !video.codecs.includes(codec.codec))
      warnings.push(
        t('{format} doesn’t take {codec} in {container}', {
          format,
          codec: codec.label,
          container: CONTAINER[container].toUpperCase(),
        }),
      )
  }
  return {
    ...plan,
    width,
    height,
    warnings,
    animated,
    fps,
    bitrate,
    codec: codec.label,
    ...(durationSec !== undefined && { durationSec }),
    file: fileNameFor(CONTAINER[container]),
  }
}

type PresetOfPost = (post: string) => string
type OverridesOfPost = (post: string) => ExportOverrides | undefined

/**
 * Plans one file for each slide of a carousel. Several files get a folder of their own. Returns null if the post isn't
 * a slide.
 */
function planCarouselExport(
  ed: EditorController,
  postId: string,
  presetOf: PresetOfPost,
  overridesOf: OverridesOfPost,
): PostExportPlan[] | null {
  const post = readPost(ed, postId)
  const format = post && findFormat(post.formatId)
  if (!post?.group || format?.kind !== 'carousel') return null
  const plans = carouselSlideIds(ed, postId, post).flatMap(
    (slide) => planPostExport(ed, slide, presetOf(slide), overridesOf(slide)) ?? [],
  )
  const [first] = plans
  if (!first) return null
  const items = exceededSlideLimits(plans.length, format)
  if (items)
    first.warnings.push(
      tp(plans.length, '{n} slide: {format} takes {min}–{max}', '{n} slides: {format} takes {min}–{max}', {
        format: formatLabel(post.formatId),
        min: items.min,
        max: items.max,
      }),
    )
  if (plans.length === 1) return plans
  const cover = first.file
  return plans.map((plan, i) => ({
    ...plan,
    // this file contains a single slide, whereas a PDF usually contains the whole carousel
    slides: [plan.post],
    file: slideFilePath(
      cover,
      i + 1,
      plan.name === format.name ? '' : plan.name,
      plan.file.slice(plan.file.lastIndexOf('.') + 1),
    ),
  }))
}

/** Renames the folder of a carousel if another one already uses its name. Otherwise their slides would get mixed up. */
function withUniqueFolder(
  slides: readonly PostExportPlan[],
  takenFolders: Set<string>,
): readonly PostExportPlan[] {
  const [first] = slides
  const end = first?.file.lastIndexOf('/') ?? -1
  if (!first || end < 0) return slides
  const name = first.file.slice(0, end)
  // compare the names as they will be on disk, where upper and lower case may be the same
  const keyOf = (folder: string) => safePathParts(folder).join('/').toLowerCase()
  let folder = name
  for (let number = 2; takenFolders.has(keyOf(folder)); number++) folder = `${name} ${number}`
  takenFolders.add(keyOf(folder))
  return slides.map((slide) => ({ ...slide, file: folder + slide.file.slice(end) }))
}

export type PresetChoice = string | Readonly<Record<string, string>>

export function planExports(
  ed: EditorController,
  ids: readonly string[],
  preset: PresetChoice = AUTO_PRESET,
  overrides: Readonly<Record<string, ExportOverrides>> = {},
): PostExportPlan[] {
  const presetOf: PresetOfPost = (id) => (typeof preset === 'string' ? preset : (preset[id] ?? AUTO_PRESET))
  const overOf: OverridesOfPost = (id) => overrides[id]
  const covered = new Set<string>()
  const folders = new Set<string>()
  const plans: PostExportPlan[] = []
  for (const id of ids) {
    if (covered.has(id)) continue
    const slides = planCarouselExport(ed, id, presetOf, overOf)
    // if all slides are exported as PDF, put them into one file
    const isPdf = slides?.every(({ still }) => still?.imageType === 'PDF') ?? false
    if (slides && !isPdf) {
      for (const { post } of slides) covered.add(post)
      plans.push(...withUniqueFolder(slides, folders))
      continue
    }
    let plan = planPostExport(ed, id, presetOf(id), overOf(id))
    const [first] = plan?.slides ?? []
    // a PDF starts with the first slide, whichever slide was selected
    if (plan && first && first !== id)
      plan = planPostExport(ed, first, plan.auto ? AUTO_PRESET : plan.preset.id, overOf(first))
    if (!plan) continue
    for (const slide of plan.slides) covered.add(slide)
    plans.push(plan)
  }
  return plans
}

/**
 * Returns the heading above a post's timeline and the allowed length of its video. Null for frames that aren't posts.
 */
export function videoLimitsOfPost(
  ed: EditorController,
  postId: string,
): { text: string; minUs?: number; maxUs?: number } | null {
  const post = readPost(ed, postId)
  const format = post && findFormat(post.formatId)
  if (!format) return null
  const text = videoLimitsLabel(format.id, defaultExportPreset(format.id, true).animated?.fps)
  const { video } = format
  return { text, ...(video && { minUs: video.minSec * 1_000_000, maxUs: video.maxSec * 1_000_000 }) }
}
