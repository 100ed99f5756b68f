import { type Engine, type EngineEvent, IMAGE_DISPLAY_P3, OK } from '../../../../engine/index.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { ScaledImage } from '../../../shared/look/scaled-images.ts'
import { detectImageType } from '../../../shared/media/detect-file-type.ts'
import { readImageInfo } from '../../../shared/media/image-info.ts'
import { errorMessageForUsers } from '../../../shared/store/error-messages.ts'
import { showToast } from '../../design/index.ts'
import type { ImageStore } from '../source/document-source.ts'
import { decodeImage } from './decode.ts'
import {
  type EncodedImage,
  type ImportedImage,
  importImage,
  importVideo,
  isRasterOrVideoFile,
  isVideoFile,
  SMALL_VERSION_SIDE,
} from './import-media.ts'
import { normalizeImageHash, thumbHashToPremultipliedRGBA, toThumbHashBytes } from './thumb-hash.ts'

/** How much of an image is being loaded: nothing, its small version, or the full image. */
const NONE = 0
const SMALL = 1
const FULL = 2
type LoadingLevel = typeof NONE | typeof SMALL | typeof FULL

/**
 * Larger images count as having only this many pixels in the limits below. The engine spreads its work on them over
 * several frames anyway.
 */
const MAX_COUNTED_PIXELS = 1_000_000
/** The maximum number of image pixels that are passed to the engine per frame. A single image may exceed it. */
const PIXELS_PER_FRAME = 2 * MAX_COUNTED_PIXELS
/**
 * How long to wait for an animation frame before passing images to the engine, in ms. Hidden pages get no frames, but
 * an export may still need images.
 */
const MAX_FRAME_WAIT_MS = 100
/** How long to wait after an error before trying to store an image again, in ms. */
const STORE_RETRY_MS = 2000
/** The maximum number of pixels in full images that are being decoded or waiting for the engine. */
const MAX_DECODING_PIXELS = 4 * MAX_COUNTED_PIXELS
/** The longest side, in px, at which images are drawn in the file's thumbnail. */
const THUMBNAIL_SIDE = 640

interface ImageState {
  /** Whether the engine can draw the image, at least as a blurred placeholder. */
  shown: boolean
  loading: LoadingLevel
}

/** A decoded image with the data that the engine needs to draw it. */
interface DecodedForEngine {
  bitmap: ImageBitmap
  flags: number
  copies?: readonly ScaledImage[]
}

interface Upload extends DecodedForEngine {
  hash: string
  done: () => void
}

export interface ImageWithPreviews extends EncodedImage {
  /** A small version of the image. Null if the image itself is small. */
  small: EncodedImage | null
  thumbHash: Uint8Array
}
const countedPixels = ({ width, height }: { width: number; height: number }) =>
  Math.min(width * height, MAX_COUNTED_PIXELS)
const sizeOf = ({ width, height }: EncodedImage) => ({ width, height })

export interface ImportResult {
  images: ImportedImage[]
  /** The files that couldn't be imported, each with an explanation for the user. */
  failed: { name: string; reason: string }[]
}

/** Tells the user if images were scaled down, because this matters for printing. */
function showReducedImagesToast(images: readonly ImportedImage[]): void {
  const reduced = images.filter((image) => image.reduced)
  if (reduced.length === 0) return
  const side = Math.max(...reduced.flatMap(({ width, height }) => [width, height]))
  const message = tp(
    reduced.length,
    '{n} image was made smaller: {side} pixels a side is the most',
    '{n} images were made smaller: {side} pixels a side is the most',
    { side },
  )
  showToast({ message })
}

/**
 * Loads the images of an open file when the engine requests them: first a blurred placeholder, then as much detail as
 * the canvas shows. The engine owns the bitmaps that it receives. If it has discarded one, it requests the image again.
 */
export class ImageService {
  /**
   * How many images have been read from the store so far. If this number changes while the file's thumbnail is being
   * drawn, the thumbnail is incomplete.
   */
  storeReads = 0
  /** Increases when `getOrLoadUrl` may return a new URL, so that components render again. */
  version = 0

  readonly #states = new Map<string, ImageState>()
  readonly #bytes = new Map<string, Promise<Uint8Array | null>>()
  readonly #missingHashes = new Set<string>()
  /** The hash of each image's small version, by the hash of the image. */
  readonly #smallVersions = new Map<string, string>()
  /** The hashes of new images that the canvas hasn't shown yet. */
  readonly #unseenImages = new Set<string>()
  readonly #failed = new Set<string>()
  readonly #urls = new Map<string, string>()
  readonly #listeners = new Set<() => void>()
  readonly #work = new Set<Promise<unknown>>()
  readonly #offs: (() => void)[] = []
  #uploads: Upload[] = []
  readonly #queue: { hash: string; pixels: number; go: () => void }[] = []
  readonly #urgentHashes = new Set<string>()
  /** The number of pixels of all full images that are being decoded. */
  #decodingPixels = 0
  #frame = 0
  #timer: ReturnType<typeof setTimeout> | undefined
  #released = false
  #disposed = false

  constructor(
    private readonly engine: Engine,
    readonly store: ImageStore | null,
  ) {}

  attach(): () => void {
    if (this.store?.watch) this.#offs.push(this.store.watch((hashes) => this.handleArrivedImages(hashes)))
    this.#offs.push(
      this.engine.on('REQUEST_IMAGE', (event) => {
        this.#track(this.#answer(event))
      }),
    )
    return () => this.dispose()
  }

  /**
   * Starts to pass bitmaps to the engine. Until this is called, the engine only receives placeholders, so that large
   * images don't delay the first frames.
   */
  releaseUploads(): void {
    this.#released = true
    this.#scheduleUploads()
  }

  get loadingCount(): number {
    return this.#work.size
  }

  async whenSettled(): Promise<void> {
    while (this.#work.size > 0) await Promise.allSettled(this.#work)
  }

  #track<T>(work: Promise<T>): Promise<T> {
    const done = () => void this.#work.delete(work)
    this.#work.add(work)
    work.then(done, done)
    return work
  }

  // ---------------------------------------------------------------- reading images from the store

  /** Returns an image's bytes, or null if the store doesn't have them. Simultaneous calls share one request. */
  bytes(hash: string): Promise<Uint8Array | null> {
    const known = this.#bytes.get(hash)
    if (known) return known
    this.storeReads++
    const asked = (this.store?.get(hash) ?? Promise.resolve(null)).catch(() => null)
    this.#bytes.set(hash, asked)
    void this.#track(asked).then((bytes) => {
      if (this.#bytes.get(hash) !== asked) return
      if (!bytes) this.#missingHashes.add(hash)
      // Don't keep the bytes here, because images need a lot of memory and the store can return the bytes again.
      else this.#bytes.delete(hash)
    })
    return asked
  }

  /**
   * Returns an object URL with which panels can show an image, or null until the image has been read. If the store has
   * the small version with the hash `smallVersionHash`, its URL is returned: a browser would decode a whole photo just
   * to draw a few pixels.
   */
  getOrLoadUrl(hash: string, smallVersionHash?: string | null): string | null {
    if (smallVersionHash && !this.#missingHashes.has(smallVersionHash))
      return this.getOrLoadUrl(smallVersionHash)
    if (!hash) return null
    const url = this.#urls.get(hash)
    if (url) return url
    if (!this.#missingHashes.has(hash)) {
      void this.bytes(hash).then((bytes) => {
        if (this.#urls.has(hash) || this.#disposed) return
        if (!bytes) return this.#changed()
        const type = detectImageType(bytes) ?? ''
        this.#urls.set(hash, URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type })))
        this.#changed()
      })
    }
    return null
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #changed() {
    this.version++
    for (const listener of [...this.#listeners]) listener()
  }

  /**
   * Loads images that were missing before and are now available, for example because a colleague has added them to a
   * shared file.
   */
  handleArrivedImages(hashes: readonly string[]) {
    if (this.engine.destroyed) return
    let forgotten = false
    for (const raw of hashes) {
      const hash = raw.toLowerCase()
      if (this.#missingHashes.delete(hash)) {
        this.#bytes.delete(hash)
        forgotten = true
      }
      for (const image of [...this.#failed]) {
        if (image !== hash && this.#smallVersions.get(image) !== hash) continue
        this.#failed.delete(image)
        this.#track(this.#answer({ hash: image }))
      }
    }
    if (forgotten) this.#changed()
  }

  // ---------------------------------------------------------------- loading images for the engine

  async #answer(event: Omit<EngineEvent<'REQUEST_IMAGE'>, 'type'>): Promise<void> {
    const { engine } = this
    const hash = normalizeImageHash(event.hash)
    if (!hash) return engine.imageFailed(typeof event.hash === 'string' ? event.hash : '')
    let state = this.#states.get(hash)
    if (!state) this.#states.set(hash, (state = { shown: false, loading: NONE }))
    if (!state.shown && state.loading === NONE) this.#showPlaceholder(hash, event.thumbHash, state)

    const named = normalizeImageHash(event.thumbnailHash)
    if (named) this.#smallVersions.set(hash, named)
    const tier = this.#smallVersions.get(hash)
    const size = event.maxDevicePx ?? 0
    const wanted = size > 0 && size <= SMALL_VERSION_SIDE && tier && tier !== hash ? SMALL : FULL
    if (state.loading >= wanted) return
    state.loading = wanted
    try {
      if (wanted === SMALL) await this.#load(hash, tier as string)
      else await this.#load(hash, hash, this.#copySides(hash, event.copySide))
    } finally {
      if (state.loading === wanted) state.loading = NONE
    }
  }

  /**
   * Returns the sizes, in px, at which reduced versions of an image will soon be drawn. A new image is also drawn in
   * the file's next thumbnail.
   */
  #copySides(hash: string, drawn = 0): number[] {
    return [drawn, this.#unseenImages.delete(hash) ? THUMBNAIL_SIDE : 0].filter((side) => side > 0)
  }

  #showPlaceholder(hash: string, raw: unknown, state: ImageState) {
    const thumbHash = toThumbHashBytes(raw)
    if (!thumbHash) return
    try {
      const { w, h, rgba } = thumbHashToPremultipliedRGBA(thumbHash)
      if (this.engine.addImageRgba(hash, w, h, rgba) === OK) state.shown = true
    } catch {
      // The placeholder can't be decoded. The image then appears without one.
    }
  }

  async #load(hash: string, source: string, copySides: readonly number[] = []): Promise<void> {
    const bytes = await this.bytes(source)
    const isWhole = source === hash
    const shown =
      bytes && (await (isWhole ? this.#showFullImage(hash, bytes, copySides) : this.#show(hash, bytes, [])))
    if (shown || this.engine.destroyed) return
    if (!isWhole) return this.#load(hash, hash, copySides)
    // Missing bytes may still arrive, so remember the image. If it can't be decoded, trying again wouldn't help.
    if (!bytes) this.#failed.add(hash)
    this.engine.imageFailed(hash)
  }

  /** Decodes an image and passes it to the engine. Resolves to false if the bytes aren't an image. */
  async #show(hash: string, bytes: Uint8Array, copySides: readonly number[]): Promise<boolean> {
    const decoded = this.#disposed || this.engine.destroyed ? null : await this.#decode(bytes, copySides)
    if (!decoded) return this.#disposed
    if (this.#disposed || this.engine.destroyed) decoded.bitmap.close()
    else await this.#upload(hash, decoded)
    return true
  }

  /** Decodes these images before all others, because an export or another task is waiting for them. */
  hurry(hashes: readonly string[]): void {
    for (const hash of hashes) this.#urgentHashes.add(hash)
  }

  async #showFullImage(hash: string, bytes: Uint8Array, copySides: readonly number[]): Promise<boolean> {
    this.engine.imageDecoding(hash, true)
    try {
      // If the image's size can't be read, assume that it is large.
      const pixels = countedPixels(readImageInfo(bytes) ?? { width: MAX_COUNTED_PIXELS, height: 1 })
      return await this.#waitForTurn(hash, pixels, () => this.#show(hash, bytes, copySides))
    } finally {
      this.#urgentHashes.delete(hash)
      this.engine.imageDecoding(hash, false)
    }
  }

  /**
   * Waits until few enough other images are being decoded, then runs `work`, which decodes this one. An export may
   * request hundreds of full images at once, and a large one takes 50 MB until the engine has received it. Small images
   * are decoded many at a time, because each frame with new images repaints the canvas.
   */
  async #waitForTurn<T>(hash: string, pixels: number, work: () => Promise<T>): Promise<T> {
    await new Promise<void>((go) => {
      this.#queue.push({ hash, pixels, go })
      this.#startQueued()
    })
    try {
      return await work()
    } finally {
      this.#decodingPixels -= pixels
      this.#startQueued()
    }
  }

  #startQueued() {
    while (this.#queue.length > 0) {
      const at = Math.max(
        0,
        this.#queue.findIndex(({ hash }) => this.#urgentHashes.has(hash)),
      )
      const { pixels, go } = this.#queue[at]!
      if (this.#decodingPixels + pixels > MAX_DECODING_PIXELS) return
      this.#decodingPixels += pixels
      this.#queue.splice(at, 1)
      go()
    }
  }

  async #decode(bytes: Uint8Array, copySides: readonly number[]): Promise<DecodedForEngine | null> {
    if (this.engine.imageColorFlags() & IMAGE_DISPLAY_P3) {
      const decoded = await decodeImage(bytes, detectImageType(bytes), copySides)
      if (decoded) {
        const { bitmap, profile, copies } = decoded
        return { bitmap, flags: profile === 'DISPLAY_P3' ? IMAGE_DISPLAY_P3 : 0, copies }
      }
    }
    try {
      return { bitmap: await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>])), flags: 0 }
    } catch {
      return null
    }
  }

  // ---------------------------------------------------------------- passing bitmaps to the engine

  #upload(hash: string, decoded: DecodedForEngine): Promise<void> {
    return new Promise((done) => {
      this.#uploads.push({ hash, ...decoded, done })
      this.#scheduleUploads()
    })
  }

  #scheduleUploads() {
    if (this.#timer || !this.#released || this.#uploads.length === 0) return
    const drain = () => {
      cancelAnimationFrame(this.#frame)
      clearTimeout(this.#timer)
      this.#timer = undefined
      this.#uploadFrame()
      this.#scheduleUploads()
    }
    const visible = document.visibilityState === 'visible'
    if (visible) this.#frame = requestAnimationFrame(drain)
    // Also set a timer: if the page is hidden before its next frame, this frame never comes.
    this.#timer = setTimeout(drain, visible ? MAX_FRAME_WAIT_MS : 0)
  }

  #uploadFrame() {
    let spent = 0
    for (let next = this.#uploads[0]; next; next = this.#uploads[0]) {
      const pixels = countedPixels(next.bitmap)
      if (spent > 0 && spent + pixels > PIXELS_PER_FRAME) return
      spent += pixels
      this.#uploads.shift()
      this.#passToEngine(next)
      next.done()
    }
  }

  #passToEngine({ hash, bitmap, flags, copies }: Upload) {
    if (this.engine.destroyed) return bitmap.close()
    const state = this.#states.get(hash)
    if (this.engine.addImage(hash, bitmap, flags, copies) !== OK) {
      bitmap.close()
      this.engine.imageFailed(hash)
    } else if (state) state.shown = true
  }

  // ---------------------------------------------------------------- adding images

  /**
   * Stores an image whose hash is already known. If that fails, tries again until it succeeds. In the meantime, the
   * image is kept in memory, so that the document can show it at once.
   */
  async storeImageWithRetries(hash: string, bytes: Uint8Array, mime: string): Promise<void> {
    const held = Promise.resolve(bytes)
    this.#bytes.set(hash, held)
    if (this.#missingHashes.delete(hash)) this.#changed()
    if (!this.store) return
    for (;;) {
      try {
        await this.store.put(bytes, mime)
        if (this.#bytes.get(hash) === held) this.#bytes.delete(hash)
        return
      } catch (error) {
        console.warn("images: a picture isn't stored yet", error)
        await new Promise((resolve) => setTimeout(resolve, STORE_RETRY_MS))
      }
    }
  }

  /**
   * Stores an image that was created in a worker, together with its small version and placeholder. These are created in
   * the worker too, so the page has nothing to draw.
   */
  async addGeneratedImage(picture: ImageWithPreviews, name: string): Promise<ImportedImage | null> {
    const { store } = this
    if (!store) return null
    const { bytes, mime, width, height, small, thumbHash } = picture
    const hash = await store.put(bytes, mime)
    this.#unseenImages.add(hash)
    const tier = small ? { hash: await store.put(small.bytes, small.mime), ...sizeOf(small) } : null
    if (tier) this.#smallVersions.set(hash, tier.hash)
    return { hash, width, height, name, mime, thumbHash, thumbnail: tier ?? { hash, width, height } }
  }

  /** Imports image and video files in their order. For files that can't be imported, the result contains the reason. */
  importFiles(files: readonly File[]): Promise<ImportResult> {
    return this.#track(this.#import(files))
  }

  async #import(files: readonly File[]): Promise<ImportResult> {
    const result: ImportResult = { images: [], failed: [] }
    if (!this.store) return result
    const options = { maxTextureSize: this.engine.maxTextureSize() }
    for (const file of files) {
      try {
        if (!(await isRasterOrVideoFile(file))) throw new Error(t("The file can't be read"))
        const image = await (isVideoFile(file) ? importVideo : importImage)(file, this.store, options)
        if (image.thumbnail) this.#smallVersions.set(image.hash, image.thumbnail.hash)
        this.#unseenImages.add(image.hash)
        result.images.push(image)
      } catch (error) {
        result.failed.push({ name: file.name, reason: errorMessageForUsers(error) ?? String(error) })
      }
    }
    showReducedImagesToast(result.images)
    return result
  }

  dispose(): void {
    this.#disposed = true
    for (const off of this.#offs.splice(0)) off()
    cancelAnimationFrame(this.#frame)
    clearTimeout(this.#timer)
    for (const url of this.#urls.values()) URL.revokeObjectURL(url)
    this.#urls.clear()
    this.#listeners.clear()
    for (const { bitmap, done } of this.#uploads.splice(0)) {
      bitmap.close()
      done()
    }
  }
}
