import { encodeAndClearCanvas } from '../../../shared/export/image-encoding.ts'
import { t } from '../../../shared/i18n/index.ts'
import { prepareImageForDecoding, removeSrgbColorChunks } from '../../../shared/media/color-profile.ts'
import { detectImageType } from '../../../shared/media/detect-file-type.ts'
import { readImageInfo } from '../../../shared/media/image-info.ts'
import { SVG_TYPE } from '../../../shared/svg/detect.ts'
import { WorkerClient } from '../../models/worker-line.ts'
import type { ImageStore } from '../source/document-source.ts'
import { convertHeicOrTiffToPng, MAX_IMAGE_PIXELS } from './heic-tiff.ts'
import { drawScaled, fitSize } from './scale.ts'
import { rgbaToThumbHash, THUMBHASH_MAX_INPUT } from './thumb-hash.ts'

/** Importing images, animated GIFs and videos into a file. */

export interface ImportedImage {
  /** The hash of the stored image. For a video this is its poster, for an animated GIF its first frame. */
  hash: string
  /** The size of the stored image in px. For a video, the size of the video itself. */
  width: number
  height: number
  name: string
  mime: string
  thumbHash: Uint8Array | null
  /** A small version of the image, or the image itself if it is small. */
  thumbnail: Thumbnail | null
  /** The hash of the complete animated GIF. */
  animated?: string
  /** The hash of the video file. */
  video?: string
  /** The length of the video in seconds; 0 if it is unknown. */
  duration?: number
  /** Whether the image was scaled down because it was too large. */
  reduced?: boolean
  /** The size of the new layer. If unset, the layer is as large as the image, with one unit per pixel. */
  layerSize?: { x: number; y: number }
}

export const layerSizeForImage = ({ layerSize, width, height }: ImportedImage) =>
  layerSize ?? { x: width, y: height }

export interface Thumbnail {
  hash: string
  width: number
  height: number
}

/** An encoded image file with its type and size. */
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
/** The types of images and videos that can be imported, for file pickers. */
export const ACCEPTED_MEDIA = [...IMAGE_TYPES, ...VIDEO_TYPES].join(',')

const MAX_VIDEO_BYTES = 300_000_000
/** The longest side of a stored image, in px. */
const MAX_IMAGE_SIZE = 8192
const DEFAULT_MAX_TEXTURE_SIZE = 4096
/** The longest side of an image's small version, in px. It is used wherever the image is drawn no larger than this. */
export const SMALL_VERSION_SIDE = 512
export const SMALL_VERSION_QUALITY = 0.8
const STORED_TYPES = new Set(['image/png', 'image/jpeg', 'image/webp'])

const mediaTypeOf = async (file: Blob) =>
  file.type || (detectImageType(new Uint8Array(await file.slice(0, 12).arrayBuffer())) ?? '')

export const isVideoFile = (file: Blob): boolean => file.type.startsWith('video/')
export async function isRasterOrVideoFile(file: File): Promise<boolean> {
  if (/\.hei[cf]$/i.test(file.name)) return true
  // A dropped folder looks like a file, but reading it fails.
  const type = await mediaTypeOf(file).catch(() => '')
  return /^(?:image|video)\//.test(type) && type !== SVG_TYPE
}

/** Returns the name of an imported image's layer: the name of the file without its extension. */
export const imageLayerName = (name: string): string => name.replace(/\.[^.]*$/, '') || name

/** Returns the size at which an image is stored. Images that are too large are scaled down. */
export function storedSizeOf(width: number, height: number, maxTextureSize = 0) {
  return fitSize(width, height, Math.min(MAX_IMAGE_SIZE, maxTextureSize || DEFAULT_MAX_TEXTURE_SIZE))
}

export interface ImportOptions {
  maxTextureSize?: number
}

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer())

interface ImportRequest extends ImportOptions {
  file: Blob
  type: string
}

/** An image in the form in which it is stored, with the previews that are shown until it has loaded. */
interface PreparedImage extends EncodedImage {
  small: EncodedImage | null
  thumbHash: Uint8Array | null
  isAnimated: boolean
  isReduced: boolean
}

/**
 * Reads an image file and converts it to a form that can be stored. Returns null if it can't be decoded. Runs in a
 * worker, or in the page if there is none.
 */
export async function prepareImageForImport({
  file,
  type,
  maxTextureSize,
}: ImportRequest): Promise<PreparedImage | null> {
  const still = type === 'image/gif' ? await firstFrameOfAnimatedGif(await bytesOf(file)) : null
  if (still) {
    const read = await prepareImageForImport({ file: still, type: still.type, maxTextureSize })
    return read && { ...read, isAnimated: true }
  }
  const bytes = type === 'image/png' && (await removeSrgbColorChunks(await bytesOf(file)))
  const shown = bytes ? new Blob([bytes as Uint8Array<ArrayBuffer>]) : file
  const own = await createImageBitmap(shown).catch(() => null)
  const foreign = own ? null : await convertHeicOrTiffToPng(await bytesOf(file))
  const bitmap = own ?? (foreign && (await createImageBitmap(new Blob([foreign.png])).catch(() => null)))
  if (!bitmap) return null
  try {
    const size = storedSizeOf(bitmap.width, bitmap.height, maxTextureSize)
    const isReduced = size.width !== bitmap.width || size.height !== bitmap.height
    // Some phones save HEIC photos with the type JPEG. Browsers can't decode them, so they must be converted.
    const isKept = own !== null && STORED_TYPES.has(type)
    let [stored, mime] = [file, type]
    if (isReduced || !isKept) {
      const { profile } = await prepareImageForDecoding(foreign?.png ?? (await bytesOf(file)))
      // Photos from phones may have colours that sRGB can't represent, so keep their colour space.
      const colorSpace = profile === 'DISPLAY_P3' ? 'display-p3' : 'srgb'
      const canvas = await drawScaled(bitmap, size.width, size.height, colorSpace)
      const storedType = isKept ? type : foreign?.isPhoto ? 'image/jpeg' : 'image/png'
      stored = await encodeAndClearCanvas(canvas, { type: storedType, quality: 0.92 }, colorSpace)
      mime = stored.type
    }
    const preview = await createSmallVersionAndHash(bitmap, size, mime)
    return { ...size, bytes: await bytesOf(stored), mime, isAnimated: false, isReduced, ...preview }
  } finally {
    bitmap.close()
  }
}

const importWorker = new WorkerClient<ImportRequest, PreparedImage | null>(
  () =>
    new Worker(new URL('../../workers/import.ts', import.meta.url), { type: 'module', name: 'Image import' }),
)

/** Reads an image in a worker if possible. Scaling a photo of 90 megapixels would block the page for seconds. */
const prepareInWorker = (request: ImportRequest) =>
  typeof Worker === 'undefined'
    ? prepareImageForImport(request)
    : importWorker.ask(request).catch(() => prepareImageForImport(request))

/**
 * Returns the error message for an image that couldn't be decoded. Browsers don't decode images with too many pixels,
 * even if the file is intact.
 */
async function importFailureMessage(file: Blob): Promise<string> {
  const { width, height } = readImageInfo(await bytesOf(file)) ?? { width: 0, height: 0 }
  return width * height > MAX_IMAGE_PIXELS
    ? t('This file is too large to import')
    : t("The file can't be read")
}

export async function importImage(
  file: File,
  store: ImageStore,
  { maxTextureSize }: ImportOptions = {},
): Promise<ImportedImage> {
  const read = await prepareInWorker({ file, type: await mediaTypeOf(file), maxTextureSize })
  if (!read) throw new Error(await importFailureMessage(file))
  const { width, height, bytes, mime, small, thumbHash, isAnimated, isReduced } = read
  const hash = await store.put(bytes, mime)
  return {
    hash,
    width,
    height,
    name: imageLayerName(file.name),
    mime,
    thumbHash,
    thumbnail: await storeSmallVersion({ hash, width, height }, small, store),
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
  // This browser may be able to play other types, but colleagues who open the file might not.
  if (!VIDEO_TYPES.includes(file.type)) throw new Error(t("The video can't be read"))
  const { blob, width, height, duration } = await createVideoPoster(file)
  const poster = await importImage(new File([blob], file.name, { type: blob.type }), store, options)
  const video = await store.put(await bytesOf(file), file.type || 'video/mp4')
  return { ...poster, width, height, video, duration }
}

/**
 * Creates the previews that are shown until an image has loaded: a blurred placeholder and a small version. Each of
 * them is null if it can't be created.
 */
export async function createAndStorePreviews(
  bitmap: ImageBitmap,
  { mime, ...image }: Thumbnail & { mime: string },
  store: ImageStore,
): Promise<{ thumbHash: Uint8Array | null; thumbnail: Thumbnail | null }> {
  const { small, thumbHash } = await createSmallVersionAndHash(bitmap, image, mime)
  return { thumbHash, thumbnail: await storeSmallVersion(image, small, store) }
}

/** Stores the small version of an image. If the image itself is small enough, returns that instead. */
async function storeSmallVersion(
  { hash, width, height }: Thumbnail,
  small: EncodedImage | null,
  store: ImageStore,
): Promise<Thumbnail | null> {
  if (Math.max(width, height) <= SMALL_VERSION_SIDE) return { hash, width, height }
  const stored = small && (await store.put(small.bytes, small.mime).catch(() => null))
  return stored ? { hash: stored, width: small!.width, height: small!.height } : null
}

async function createSmallVersionAndHash(
  bitmap: ImageBitmap,
  { width, height }: { width: number; height: number },
  mime: string,
): Promise<Pick<PreparedImage, 'small' | 'thumbHash'>> {
  if (Math.max(width, height) <= SMALL_VERSION_SIDE)
    return { small: null, thumbHash: await thumbHashOf(bitmap).catch(() => null) }
  const size = fitSize(width, height, SMALL_VERSION_SIDE)
  let thumbHash: Uint8Array | null = null
  try {
    const canvas = await drawScaled(bitmap, size.width, size.height)
    // Create the placeholder from the small version, because scaling the original again would take long.
    thumbHash = await thumbHashOf(canvas).catch(() => null)
    // Small versions are only stored as JPEG if the original is a JPEG too. Other images may be transparent, which JPEG
    // doesn't support.
    const type = mime === 'image/jpeg' ? mime : 'image/webp'
    const encoded = await encodeAndClearCanvas(canvas, { type, quality: SMALL_VERSION_QUALITY })
    return { small: { bytes: await bytesOf(encoded), mime: encoded.type, ...size }, thumbHash }
  } catch {
    return { small: null, thumbHash }
  }
}

async function thumbHashOf(bitmap: ImageBitmap | OffscreenCanvas): Promise<Uint8Array> {
  const { width, height } = fitSize(bitmap.width, bitmap.height, THUMBHASH_MAX_INPUT)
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

/** Reads the frames of an animated GIF. Returns null if the browser doesn't support this. */
export async function openGifFrames(bytes: Uint8Array): Promise<GifFrames | null> {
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

/** Returns the first frame of an animated GIF as a PNG. Returns null if the GIF isn't animated. */
async function firstFrameOfAnimatedGif(gif: Uint8Array): Promise<Blob | null> {
  const frames = await openGifFrames(gif)
  if (!frames) return null
  const first = frames.count > 1 ? await frames.frame(0) : null
  frames.close()
  if (!first) return null
  const canvas = await drawScaled(first.bitmap, first.bitmap.width, first.bitmap.height)
  first.bitmap.close()
  return encodeAndClearCanvas(canvas, { type: 'image/png' })
}

async function createVideoPoster(file: File) {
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
    const blob = await encodeAndClearCanvas(canvas, { type: 'image/jpeg', quality: 0.9 })
    return { blob, width, height, duration: Number.isFinite(video.duration) ? video.duration : 0 }
  } finally {
    video.removeAttribute('src')
    video.load()
    URL.revokeObjectURL(url)
  }
}
