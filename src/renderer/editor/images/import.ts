import { encodeCanvas } from '../../../shared/export/encode.ts'
import { t } from '../../../shared/i18n/index.ts'
import { prepareImage, withPlainColors } from '../../../shared/media/color-profile.ts'
import { imageInfo } from '../../../shared/media/image-info.ts'
import { sniffImage } from '../../../shared/media/sniff.ts'
import { SVG_TYPE } from '../../../shared/svg/sniff.ts'
import { WorkerLine } from '../../models/line.ts'
import type { ImageStore } from '../source/contract.ts'
import { foreignPicture, MOST_PIXELS } from './foreign.ts'
import { drawScaled, fitted } from './scale.ts'
import { rgbaToThumbHash, THUMBHASH_MAX_INPUT } from './thumb-hash.ts'

/** Takes pictures, animated GIFs and videos into a file. */

export interface ImportedImage {
  /** Of the stored picture; a video's poster, an animated GIF's first frame. */
  hash: string
  /** As stored; a video's own size. */
  width: number
  height: number
  name: string
  mime: string
  thumbHash: Uint8Array | null
  /** The small copy, or the picture itself when it is small. */
  thumbnail: Thumbnail | null
  /** The whole GIF. */
  animated?: string
  video?: string
  /** Seconds; 0 when unknown. */
  duration?: number
  /** It was larger than pictures may be. */
  reduced?: boolean
  /** That of its layer, where it isn't one unit for each pixel. */
  layerSize?: { x: number; y: number }
}

export const layerSizeOf = ({ layerSize, width, height }: ImportedImage) =>
  layerSize ?? { x: width, y: height }

export interface Thumbnail {
  hash: string
  width: number
  height: number
}

/** A picture as a file. */
export interface EncodedImage {
  bytes: Uint8Array<ArrayBuffer>
  mime: string
  width: number
  height: number
}

const IMAGE_TYPES = [
  ...['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif', 'image/tiff', 'image/bmp'],
  ...['image/heic', 'image/heif', '.heic', '.heif'],
]
const VIDEO_TYPES = ['video/mp4', 'video/quicktime', 'video/webm']
/** For file pickers. */
export const ACCEPTED_MEDIA = [...IMAGE_TYPES, ...VIDEO_TYPES].join(',')

const MAX_VIDEO_BYTES = 300_000_000
/** On their longer side, in pixels. */
const MAX_IMAGE_SIZE = 8192
const DEFAULT_MAX_TEXTURE_SIZE = 4096
/** Serves paints of up to this many device pixels. */
export const TIER_SIZE = 512
export const TIER_QUALITY = 0.8
const STORED_TYPES = new Set(['image/png', 'image/jpeg', 'image/webp'])

const typeOf = async (file: Blob) =>
  file.type || (sniffImage(new Uint8Array(await file.slice(0, 12).arrayBuffer())) ?? '')

export const isVideoFile = (file: Blob): boolean => file.type.startsWith('video/')
export async function isMediaFile(file: File): Promise<boolean> {
  if (/\.hei[cf]$/i.test(file.name)) return true
  // a folder looks like a file that can't be read
  const type = await typeOf(file).catch(() => '')
  return /^(?:image|video)\//.test(type) && type !== SVG_TYPE
}

/** The layer's name: the file's without its extension. */
export const imageLayerName = (name: string): string => name.replace(/\.[^.]*$/, '') || name

/** The size at which a picture is stored. */
export function importSize(width: number, height: number, maxTextureSize = 0) {
  return fitted(width, height, Math.min(MAX_IMAGE_SIZE, maxTextureSize || DEFAULT_MAX_TEXTURE_SIZE))
}

export interface ImportOptions {
  maxTextureSize?: number
}

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer())

interface ReadRequest extends ImportOptions {
  file: Blob
  type: string
}

/** A picture as the file is to keep it, with what shows before it is there. */
interface ReadPicture extends EncodedImage {
  small: EncodedImage | null
  thumbHash: Uint8Array | null
  isAnimated: boolean
  isReduced: boolean
}

/** Null for what can't be decoded. The worker and, where there is none, the page run it. */
export async function readPicture({ file, type, maxTextureSize }: ReadRequest): Promise<ReadPicture | null> {
  const still = type === 'image/gif' ? await firstFrame(await bytesOf(file)) : null
  if (still) {
    const read = await readPicture({ file: still, type: still.type, maxTextureSize })
    return read && { ...read, isAnimated: true }
  }
  const bytes = type === 'image/png' && (await withPlainColors(await bytesOf(file)))
  const shown = bytes ? new Blob([bytes as Uint8Array<ArrayBuffer>]) : file
  const own = await createImageBitmap(shown).catch(() => null)
  const foreign = own ? null : await foreignPicture(await bytesOf(file))
  const bitmap = own ?? (foreign && (await createImageBitmap(new Blob([foreign.png])).catch(() => null)))
  if (!bitmap) return null
  try {
    const size = importSize(bitmap.width, bitmap.height, maxTextureSize)
    const isReduced = size.width !== bitmap.width || size.height !== bitmap.height
    // a phone's photo may be called a JPEG, and no browser would read it
    const isKept = own !== null && STORED_TYPES.has(type)
    let [stored, mime] = [file, type]
    if (isReduced || !isKept) {
      const { profile } = await prepareImage(foreign?.png ?? (await bytesOf(file)))
      // photos of phones have colours that others can't hold
      const colorSpace = profile === 'DISPLAY_P3' ? 'display-p3' : 'srgb'
      const canvas = await drawScaled(bitmap, size.width, size.height, colorSpace)
      const storedType = isKept ? type : foreign?.isPhoto ? 'image/jpeg' : 'image/png'
      stored = await encodeCanvas(canvas, { type: storedType, quality: 0.92 }, colorSpace)
      mime = stored.type
    }
    const preview = await previewOf(bitmap, size, mime)
    return { ...size, bytes: await bytesOf(stored), mime, isAnimated: false, isReduced, ...preview }
  } finally {
    bitmap.close()
  }
}

const line = new WorkerLine<ReadRequest, ReadPicture | null>(
  () =>
    new Worker(new URL('../../workers/import.ts', import.meta.url), { type: 'module', name: 'Image import' }),
)

/** Scaling a photo of 90 megapixels would hold up the page for seconds. */
const readBeside = (request: ReadRequest) =>
  typeof Worker === 'undefined' ? readPicture(request) : line.ask(request).catch(() => readPicture(request))

/** No browser decodes a picture of 600 megapixels, whole as it is. */
async function whyUnread(file: Blob): Promise<string> {
  const { width, height } = imageInfo(await bytesOf(file)) ?? { width: 0, height: 0 }
  return width * height > MOST_PIXELS ? t('This file is too large to import') : t("The file can't be read")
}

export async function importImage(
  file: File,
  store: ImageStore,
  { maxTextureSize }: ImportOptions = {},
): Promise<ImportedImage> {
  const read = await readBeside({ file, type: await typeOf(file), maxTextureSize })
  if (!read) throw new Error(await whyUnread(file))
  const { width, height, bytes, mime, small, thumbHash, isAnimated, isReduced } = read
  const hash = await store.put(bytes, mime)
  return {
    hash,
    width,
    height,
    name: imageLayerName(file.name),
    mime,
    thumbHash,
    thumbnail: await thumbnailOf({ hash, width, height }, small, store),
    ...(isAnimated && { animated: await store.put(await bytesOf(file), 'image/gif') }),
    ...(isReduced && { reduced: true }),
  }
}

export async function importVideo(
  file: File,
  store: ImageStore,
  options: ImportOptions = {},
): Promise<ImportedImage> {
  if (file.size > MAX_VIDEO_BYTES) throw new Error(t('Videos can be up to 300 MB'))
  // one that plays here alone is none for a file that others open
  if (!VIDEO_TYPES.includes(file.type)) throw new Error(t("The video can't be read"))
  const { blob, width, height, duration } = await videoPoster(file)
  const poster = await importImage(new File([blob], file.name, { type: blob.type }), store, options)
  const video = await store.put(await bytesOf(file), file.type || 'video/mp4')
  return { ...poster, width, height, video, duration }
}

/** What lets a picture show before it is there: a blur, and a small copy. Either is null when it fails. */
export async function deriveProgressive(
  bitmap: ImageBitmap,
  { mime, ...image }: Thumbnail & { mime: string },
  store: ImageStore,
): Promise<{ thumbHash: Uint8Array | null; thumbnail: Thumbnail | null }> {
  const { small, thumbHash } = await previewOf(bitmap, image, mime)
  return { thumbHash, thumbnail: await thumbnailOf(image, small, store) }
}

/** A picture that is small itself needs no copy. */
async function thumbnailOf(
  { hash, width, height }: Thumbnail,
  small: EncodedImage | null,
  store: ImageStore,
): Promise<Thumbnail | null> {
  if (Math.max(width, height) <= TIER_SIZE) return { hash, width, height }
  const stored = small && (await store.put(small.bytes, small.mime).catch(() => null))
  return stored ? { hash: stored, width: small!.width, height: small!.height } : null
}

async function previewOf(
  bitmap: ImageBitmap,
  { width, height }: { width: number; height: number },
  mime: string,
): Promise<Pick<ReadPicture, 'small' | 'thumbHash'>> {
  if (Math.max(width, height) <= TIER_SIZE)
    return { small: null, thumbHash: await thumbHashOf(bitmap).catch(() => null) }
  const size = fitted(width, height, TIER_SIZE)
  let thumbHash: Uint8Array | null = null
  try {
    const canvas = await drawScaled(bitmap, size.width, size.height)
    // scaling a photo takes long: once is enough
    thumbHash = await thumbHashOf(canvas).catch(() => null)
    // only JPEG pictures are sure to have no transparency
    const type = mime === 'image/jpeg' ? mime : 'image/webp'
    const encoded = await encodeCanvas(canvas, { type, quality: TIER_QUALITY })
    return { small: { bytes: await bytesOf(encoded), mime: encoded.type, ...size }, thumbHash }
  } catch {
    return { small: null, thumbHash }
  }
}

async function thumbHashOf(bitmap: ImageBitmap | OffscreenCanvas): Promise<Uint8Array> {
  const { width, height } = fitted(bitmap.width, bitmap.height, THUMBHASH_MAX_INPUT)
  const context = (await drawScaled(bitmap, width, height)).getContext('2d')
  if (!context) throw new Error('no 2d context')
  return rgbaToThumbHash(width, height, context.getImageData(0, 0, width, height).data)
}

export interface GifFrames {
  count: number
  frame(i: number): Promise<{ bitmap: ImageBitmap; durationMs: number } | null>
  close(): void
}

interface ImageDecoderLike {
  tracks: { ready: Promise<void>; selectedTrack: { frameCount: number } | null }
  completed: Promise<void>
  decode(options: { frameIndex: number }): Promise<{ image: VideoFrame }>
  close(): void
}

/** Reads the frames of an animated GIF; null where the browser can't. */
export async function gifFrames(bytes: Uint8Array): Promise<GifFrames | null> {
  const Decoder = (globalThis as { ImageDecoder?: new (init: object) => ImageDecoderLike }).ImageDecoder
  if (!Decoder) return null
  try {
    const decoder = new Decoder({ data: bytes, type: 'image/gif' })
    await Promise.all([decoder.tracks.ready, decoder.completed])
    const count = decoder.tracks.selectedTrack?.frameCount ?? 0
    return {
      count,
      async frame(i) {
        try {
          const { image } = await decoder.decode({ frameIndex: Math.max(0, Math.min(count - 1, i)) })
          const durationMs = (image.duration ?? 100_000) / 1000
          const bitmap = await createImageBitmap(image)
          image.close()
          return { bitmap, durationMs }
        } catch {
          return null
        }
      },
      close: () => decoder.close(),
    }
  } catch {
    return null
  }
}

/** The first frame of a GIF that moves, as a picture of its own. */
async function firstFrame(gif: Uint8Array): Promise<Blob | null> {
  const frames = await gifFrames(gif)
  if (!frames) return null
  const first = frames.count > 1 ? await frames.frame(0) : null
  frames.close()
  if (!first) return null
  const canvas = await drawScaled(first.bitmap, first.bitmap.width, first.bitmap.height)
  first.bitmap.close()
  return encodeCanvas(canvas, { type: 'image/png' })
}

async function videoPoster(file: File) {
  const url = URL.createObjectURL(file)
  const video = Object.assign(document.createElement('video'), {
    muted: true,
    playsInline: true,
    preload: 'auto',
  })
  const until = (event: string) =>
    new Promise<void>((resolve, reject) => {
      video.addEventListener(event, () => resolve(), { once: true })
      video.addEventListener('error', () => reject(new Error(t("The video can't be read"))), { once: true })
    })
  try {
    const loaded = until('loadeddata')
    video.src = url
    await loaded
    if (video.currentTime !== 0) {
      const sought = until('seeked')
      video.currentTime = 0
      await sought
    }
    const { videoWidth: width, videoHeight: height } = video
    if (!width || !height) throw new Error(t('The video has no picture'))
    const canvas = new OffscreenCanvas(width, height)
    canvas.getContext('2d')?.drawImage(video, 0, 0)
    const blob = await encodeCanvas(canvas, { type: 'image/jpeg', quality: 0.9 })
    return { blob, width, height, duration: Number.isFinite(video.duration) ? video.duration : 0 }
  } finally {
    video.removeAttribute('src')
    video.load()
    URL.revokeObjectURL(url)
  }
}
