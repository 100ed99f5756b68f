import {
  classifyIccProfile,
  prepareImageForDecoding,
  readJpegIccProfile,
  removeSrgbColorChunks,
} from '../media/color-profile.ts'
import { readImageInfo } from '../media/image-info.ts'
import { settleUntilStalled } from '../settle-in-time.ts'
import { encodeImageBitmap, MAX_PIXELS_IN_PROGRESS, spareBuffers } from './image-encoding.ts'
import { IMAGE_FORMATS, isImageFormat } from './image-formats.ts'
import {
  addDpiIfMissing,
  type ColorProfile,
  convertColorProfile,
  encodePixels,
  isUprightColorJpeg,
  type Pixels,
  sniffMime,
} from './images.ts'
import {
  createKeepWaitingCheck,
  exportQualityOf,
  type PendingAssets,
  READY_TIMEOUT_MS,
  type Setting,
} from './settings.ts'

/** The methods of the engine that exports need. */
export interface ExportingEngine {
  readonly destroyed: boolean
  readonly colorProfile: ColorProfile
  exportNodes(
    refs: readonly string[],
    settings: Record<string, unknown>,
    options?: { allowPending?: boolean; spare?: ArrayBuffer[] },
  ):
    | { status: 'ok'; format: 'PNG' | 'JPEG'; pixels: Pixels; lacking?: MissingContent }
    | { status: 'ok'; format: string; bytes: Uint8Array; lacking?: MissingContent }
    | ({ status: 'busy' } & PendingAssets)
    | { status: 'error'; code: number; message: string }
  exportPage(
    refs: readonly string[],
    page: number,
    settings: Record<string, unknown>,
    options?: { allowPending?: boolean; sliceMs?: number; spare?: ArrayBuffer[] },
  ):
    | { status: 'ok'; pages: number; next: number; pictures: UncompressedImage[]; bytes?: undefined }
    | { status: 'ok'; bytes: Uint8Array; lacking?: MissingContent }
    | ({ status: 'busy' } & PendingAssets)
    | { status: 'error'; code: number; message: string }
  exportInfo(refs: readonly string[], settings: Record<string, unknown>): { images: string[] } | null
  exportImage(hash: string, image: EmbeddedImage): void
  clearExportImages(): void
}

interface CompressedImage {
  jpeg: Uint8Array<ArrayBuffer>
  alpha: Uint8Array<ArrayBuffer> | null
}
/** An image in a PDF that still has to be compressed. `take` passes the compressed image to the engine. */
export interface UncompressedImage {
  pixels: Uint8ClampedArray<ArrayBuffer>
  width: number
  height: number
  quality: number
  take(compressed: CompressedImage): void
}
/** An image in the form in which the engine embeds it. `alpha` is the transparency, compressed with zlib. */
type EmbeddedImage =
  | { kind: 'file'; width: number; height: number; data: Uint8Array }
  | { kind: 'jpeg'; width: number; height: number; data: Uint8Array; alpha: Uint8Array | null }

/** Returns the file of an image by its hash, which has 40 hexadecimal digits. */
export type ImageSource = (hash: string) => Promise<Uint8Array | null | undefined>
/**
 * How many images are missing in an exported file, and how many texts are shown in another font. Users are told about
 * both.
 */
export interface MissingContent {
  images: number
  texts: number
}
export type ExportFile =
  | { bytes: Uint8Array; lacking?: MissingContent; error?: undefined }
  | { error: string; bytes?: undefined; lacking?: undefined }

const isVector = ({ imageType }: Setting): boolean =>
  isImageFormat(imageType) && IMAGE_FORMATS[imageType].isVector

/**
 * How long the engine may draw without a pause, in milliseconds. If it took longer, the user would notice the delay.
 */
const MAX_DRAWING_MS = 50

/** Options for writing a PDF one page at a time. */
export interface PageByPageOptions {
  /** Compresses an image in a worker while the next pages are drawn. */
  compress(picture: UncompressedImage): Promise<CompressedImage>
  /** Pixel buffers of images that are already compressed. They are reused for the next images. */
  spare: ArrayBuffer[]
  /**
   * Called after each page of the PDF, so that the editor can respond to the user in between. Returns false to stop the
   * export, for example because the document has changed. Without this function, the whole PDF is drawn at once.
   */
  between?(done: number, pages: number): Promise<boolean>
}

const runningExports = new WeakMap<ExportingEngine, Promise<unknown>>()

/** Exports layers to a file. Errors are returned, not thrown. */
export function renderEngineExport(
  engine: ExportingEngine,
  images: ImageSource | null,
  layerIds: readonly string[],
  settings: Setting,
  byPage?: PageByPageOptions,
): Promise<ExportFile> {
  const render = () => renderExport(engine, images, layerIds, settings, byPage)
  if (!isVector(settings)) return render()
  // the engine can hold the image files of only one export at a time, so vector exports run one after another
  const file = (runningExports.get(engine) ?? Promise.resolve()).then(render)
  runningExports.set(engine, file)
  return file
}

async function renderExport(
  engine: ExportingEngine,
  images: ImageSource | null,
  layerIds: readonly string[],
  settings: Setting,
  byPage?: PageByPageOptions,
): Promise<ExportFile> {
  try {
    await provideExportImages(engine, images, layerIds, settings)
    const answer = await (byPage && settings.imageType === 'PDF'
      ? // if there are no workers, the whole PDF is written at once
        writePdfPages(engine, layerIds, settings, byPage).catch(() =>
          exportWhenReady(engine, layerIds, settings),
        )
      : exportWhenReady(engine, layerIds, settings, spareBuffers))
    if (answer.status === 'error') return { error: answer.message || 'Nothing to export' }
    if (answer.status !== 'ok') return { error: 'Export failed' }
    const lacking = answer.lacking && { lacking: answer.lacking }
    if ('bytes' in answer) return { bytes: answer.bytes, ...lacking }
    const from = engine.colorProfile
    const to = exportProfile(settings, from)
    const pixels = { ...answer.pixels, pixels: convertColorProfile(answer.pixels.pixels, from, to) }
    if (answer.format === 'JPEG') {
      return {
        bytes: await encodePixels(pixels, 'image/jpeg', exportQualityOf(settings), to, true),
        ...lacking,
      }
    }
    const { type = 'CONTENT_SCALE', value = 1 } = settings.constraint ?? {}
    const png = await encodePixels(pixels, 'image/png', undefined, to, true)
    return { bytes: addDpiIfMissing(png, type === 'CONTENT_SCALE' ? 72 * value : 72), ...lacking }
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) }
  } finally {
    if (isVector(settings)) engine.clearExportImages()
  }
}

function exportProfile(settings: Setting, own: ColorProfile): ColorProfile {
  if (settings.colorProfile === 'SRGB') return 'SRGB'
  return settings.colorProfile === 'DISPLAY_P3_V4' ? 'DISPLAY_P3' : own
}

/**
 * Repeats a request to the engine until all fonts and images are loaded. If loading stalls, the engine continues
 * without the missing ones.
 */
async function requestWhenReady<T extends { status: string }>(
  engine: ExportingEngine,
  ask: (options?: { allowPending: boolean }) => T | ({ status: 'busy' } & PendingAssets),
) {
  const isWorthwhile = createKeepWaitingCheck()
  let answer = ask()
  while (isBusy(answer) && isWorthwhile(answer) && !engine.destroyed) {
    await new Promise((resolve) => setTimeout(resolve, 60))
    answer = ask()
  }
  return isBusy(answer) ? ask({ allowPending: true }) : answer
}

const isBusy = (answer: { status: string }): answer is { status: 'busy' } & PendingAssets =>
  answer.status === 'busy'

export const exportWhenReady = (
  engine: ExportingEngine,
  layerIds: readonly string[],
  settings: Setting,
  reusableBuffers?: ArrayBuffer[],
) =>
  requestWhenReady(engine, (options) =>
    engine.exportNodes(layerIds, settings as Record<string, unknown>, { ...options, spare: reusableBuffers }),
  )

/** Limits how many images are converted at the same time, by their number and their pixels. */
class ConversionLimit {
  readonly #running = new Set<Promise<unknown>>()
  #pixels = 0

  constructor(private readonly most = Number.POSITIVE_INFINITY) {}

  track(conversion: Promise<unknown>, { width, height }: { width: number; height: number }): void {
    this.#running.add(conversion)
    this.#pixels += width * height
    const end = () => {
      this.#running.delete(conversion)
      this.#pixels -= width * height
    }
    conversion.then(end, end)
  }

  /** Waits until another image may be converted. */
  async room(): Promise<void> {
    while (this.#pixels > MAX_PIXELS_IN_PROGRESS || this.#running.size >= this.most)
      await Promise.race(this.#running)
  }
}

/** Writes a PDF page by page, while workers compress the images of earlier pages. */
async function writePdfPages(
  engine: ExportingEngine,
  layerIds: readonly string[],
  settings: Setting,
  { compress, spare, between }: PageByPageOptions,
) {
  const sliceMs = between && MAX_DRAWING_MS
  const ask = (page: number) =>
    requestWhenReady(engine, (options) =>
      engine.exportPage(layerIds, page, settings as Record<string, unknown>, { ...options, sliceMs, spare }),
    )
  const running = new ConversionLimit()
  const begun: { picture: UncompressedImage; compressed: Promise<CompressedImage> }[] = []
  for (let page = 0; ; ) {
    const answer = await ask(page)
    if (answer.status !== 'ok' || answer.bytes) return answer
    for (const picture of answer.pictures) {
      const compressed = compress(picture)
      begun.push({ picture, compressed })
      running.track(compressed, picture)
    }
    await running.room()
    page = answer.next
    if (page < answer.pages) {
      if (!between || (await between(page, answer.pages))) continue
      return { status: 'error', code: 0, message: 'Export failed' } as const
    }
    for (const { picture, compressed } of begun) picture.take(await compressed)
  }
}

/**
 * The most images that are converted for the engine at the same time. On a busy page, a single conversion takes as long
 * as several animation frames, so converting images one by one would be slow.
 */
const MAX_PARALLEL_CONVERSIONS = 32
/** The size that is assumed for an image whose header doesn't state it. */
const UNKNOWN_SIZE = { width: 2000, height: 2000 }

/** Gives the engine the image files that a vector export embeds. */
export async function provideExportImages(
  engine: ExportingEngine,
  images: ImageSource | null,
  layerIds: readonly string[],
  settings: Setting,
): Promise<void> {
  if (!isVector(settings) || !images) return
  const needed = engine.exportInfo(layerIds, settings as Record<string, unknown>)?.images ?? []
  const files = await settleUntilStalled(needed.map(images), READY_TIMEOUT_MS)
  const running = new ConversionLimit(MAX_PARALLEL_CONVERSIONS)
  const failures: unknown[] = []
  const hand = async (hash: string, data: Uint8Array) => {
    const image = await convertForEmbedding(await removeSrgbColorChunks(data), settings, engine.colorProfile)
    if (image) engine.exportImage(hash, image)
  }
  const handed: Promise<unknown>[] = []
  for (const [i, hash] of needed.entries()) {
    const data = files[i]
    if (!data) continue
    await running.room()
    // All conversions are awaited, even if one fails. Otherwise the engine would keep images that arrive after the
    // export has ended.
    const one = hand(hash, data).catch((error) => failures.push(error))
    running.track(one, readImageInfo(data) ?? UNKNOWN_SIZE)
    handed.push(one)
  }
  await Promise.all(handed)
  if (failures.length > 0) throw failures[0]
}

/** Converts an image file to the form in which a vector export embeds it. Returns null if the file can't be read. */
async function convertForEmbedding(
  data: Uint8Array,
  settings: Setting,
  profile: ColorProfile,
): Promise<EmbeddedImage | null> {
  const isSvg = settings.imageType === 'SVG'
  const asItIs = ({ width, height }: { width: number; height: number }): EmbeddedImage =>
    isSvg ? { kind: 'file', width, height, data } : { kind: 'jpeg', width, height, data, alpha: null }
  const stays = canEmbedJpegUnchanged(data, isSvg, profile)
  const isWhole = data.at(-2) === 0xff && data.at(-1) === 0xd9
  // a complete JPEG that stays unchanged needn't be decoded, which would take a third of the export's time
  const size = stays && isWhole && readImageInfo(data)
  if (size) return asItIs(size)
  const type = sniffMime(data)
  const blob = new Blob([data as Uint8Array<ArrayBuffer>], type ? { type } : {})
  const bitmap = await createImageBitmap(blob).catch(() => null)
  if (!bitmap) return null
  const { width, height } = bitmap
  const image: EmbeddedImage | null = stays
    ? asItIs(bitmap)
    : isSvg
      ? { kind: 'file', width, height, data: await toPngOrJpeg(bitmap, data, profile) }
      : await toJpegWithAlpha(bitmap, exportQualityOf(settings), profile)
  bitmap.close()
  return image
}

/**
 * Whether a JPEG can be embedded unchanged. Many programs ignore a colour profile in it, so its colours must already be
 * in the document's profile. In an SVG, sRGB is also fine.
 */
function canEmbedJpegUnchanged(data: Uint8Array, isSvg: boolean, profile: ColorProfile): boolean {
  if (!isUprightColorJpeg(data)) return false
  const own = classifyIccProfile(readJpegIccProfile(data))
  return own === profile || (own === 'SRGB' && isSvg)
}

/** Returns the image as a PNG or an upright JPEG, the only formats that every SVG viewer supports. */
async function toPngOrJpeg(
  bitmap: ImageBitmap,
  originalFile: Uint8Array,
  profile: ColorProfile,
): Promise<Uint8Array> {
  const isPng = sniffMime(originalFile) === 'image/png'
  if (isPng) {
    const own = (await prepareImageForDecoding(originalFile)).profile
    if (own === 'SRGB' || own === profile) return originalFile
  }
  const colorSpace = profile === 'DISPLAY_P3' ? 'display-p3' : 'srgb'
  const encoded = await (isPng
    ? encodeImageBitmap(bitmap, { type: 'image/png' }, colorSpace)
    : encodeImageBitmap(bitmap, { type: 'image/jpeg', quality: 0.92 }, colorSpace, 'png')
  ).catch(() => null)
  return encoded ? new Uint8Array(await encoded.blob.arrayBuffer()) : originalFile
}

/** Returns the image as a JPEG in the document's colour profile, and its transparency separately. */
async function toJpegWithAlpha(
  bitmap: ImageBitmap,
  quality: number,
  profile: ColorProfile,
): Promise<EmbeddedImage | null> {
  const { width, height } = bitmap
  const colorSpace = profile === 'DISPLAY_P3' ? 'display-p3' : 'srgb'
  const options = { type: 'image/jpeg', quality }
  const encoded = await encodeImageBitmap(bitmap, options, colorSpace, 'apart').catch(() => null)
  if (!encoded) return null
  const { blob, alpha } = encoded
  return { kind: 'jpeg', width, height, data: new Uint8Array(await blob.arrayBuffer()), alpha }
}
