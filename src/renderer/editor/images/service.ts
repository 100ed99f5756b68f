import { type Engine, type EngineEvent, IMAGE_DISPLAY_P3, OK } from '../../../../engine/index.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { PictureCopy } from '../../../shared/look/copies.ts'
import { imageInfo } from '../../../shared/media/image-info.ts'
import { sniffImage } from '../../../shared/media/sniff.ts'
import { failureText } from '../../../shared/store/reasons.ts'
import { showToast } from '../../design/index.ts'
import type { ImageStore } from '../source/contract.ts'
import { decodeImage } from './decode.ts'
import {
  type EncodedImage,
  type ImportedImage,
  importImage,
  importVideo,
  isMediaFile,
  isVideoFile,
  TIER_SIZE,
} from './import.ts'
import { normalizeHash, thumbHashBytes, thumbHashToPremultipliedRGBA } from './thumb-hash.ts'

/** How much of a picture is being loaded: nothing, its small copy, all of it. */
const NONE = 0
const TIER = 1
const FULL = 2
type Level = typeof NONE | typeof TIER | typeof FULL

/** Larger images count as images of this many pixels: the engine itself spreads their work over frames. */
const LARGE = 1_000_000
/** Pixels handed to the engine per frame. At least one image is. */
const PIXELS_PER_FRAME = 2 * LARGE
/** A page that nobody sees has no frames, and still has pictures to export. */
const NO_FRAME_MS = 100
/** Before a picture that couldn't be stored is tried again. */
const AGAIN_MS = 2000
/** Pixels of full images that are being decoded or wait to be handed over. */
const MOST_DECODING = 4 * LARGE
/** Of the longer side of a picture in a file's thumbnail. */
const THUMBNAIL_SIDE = 640

interface ImageState {
  /** The engine has something to show for it. */
  shown: boolean
  loading: Level
}

/** What the engine is given. */
interface Decoded {
  bitmap: ImageBitmap
  flags: number
  copies?: readonly PictureCopy[]
}

interface Upload extends Decoded {
  hash: string
  done: () => void
}

export interface MadeImage extends EncodedImage {
  /** None for a picture that is small itself. */
  small: EncodedImage | null
  thumbHash: Uint8Array
}
const countedPixels = ({ width, height }: { width: number; height: number }) =>
  Math.min(width * height, LARGE)
const sizeOf = ({ width, height }: EncodedImage) => ({ width, height })

export interface ImportResult {
  images: ImportedImage[]
  /** By file name, with the sentence to show. */
  failed: { name: string; reason: string }[]
}

/** Whoever prints wants to know that pixels are gone. */
function tellReduced(images: readonly ImportedImage[]): void {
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
 * The pictures of one open file: answers the engine's requests, first with a blur, then with as much as the
 * paint shows. Bitmaps belong to the engine once handed over; a request for one it let go loads it again.
 */
export class ImageService {
  /** Reads of the store so far: a picture that changes it wasn't complete. */
  requests = 0
  /** Rises when an address of a picture became known or may be now. */
  version = 0

  readonly #states = new Map<string, ImageState>()
  readonly #bytes = new Map<string, Promise<Uint8Array | null>>()
  readonly #absent = new Set<string>()
  /** The small copy of each picture. */
  readonly #tiers = new Map<string, string>()
  /** Put in, and not shown yet. */
  readonly #added = new Set<string>()
  readonly #failed = new Set<string>()
  readonly #urls = new Map<string, string>()
  readonly #listeners = new Set<() => void>()
  readonly #work = new Set<Promise<unknown>>()
  readonly #offs: (() => void)[] = []
  #uploads: Upload[] = []
  readonly #turns: { hash: string; pixels: number; go: () => void }[] = []
  readonly #hurried = new Set<string>()
  /** Pixels of the full images that have their turn. */
  #decoding = 0
  #frame = 0
  #timer: ReturnType<typeof setTimeout> | undefined
  #released = false
  #disposed = false

  constructor(
    private readonly engine: Engine,
    readonly store: ImageStore | null,
  ) {}

  attach(): () => void {
    if (this.store?.watch) this.#offs.push(this.store.watch((hashes) => this.arrived(hashes)))
    this.#offs.push(
      this.engine.on('REQUEST_IMAGE', (event) => {
        this.#track(this.#answer(event))
      }),
    )
    return () => this.dispose()
  }

  /** Lets bitmaps through: the first frames are drawn with blurs, before any big upload. */
  releaseUploads(): void {
    this.#released = true
    this.#schedule()
  }

  get loadingCount(): number {
    return this.#work.size
  }

  async settled(): Promise<void> {
    while (this.#work.size > 0) await Promise.allSettled(this.#work)
  }

  #track<T>(work: Promise<T>): Promise<T> {
    const done = () => void this.#work.delete(work)
    this.#work.add(work)
    work.then(done, done)
    return work
  }

  // ---------------------------------------------------------------- bytes and addresses

  /** A picture's bytes, asked of the store once. */
  bytes(hash: string): Promise<Uint8Array | null> {
    const known = this.#bytes.get(hash)
    if (known) return known
    this.requests++
    const asked = (this.store?.get(hash) ?? Promise.resolve(null)).catch(() => null)
    this.#bytes.set(hash, asked)
    void this.#track(asked).then((bytes) => {
      if (this.#bytes.get(hash) !== asked) return
      if (!bytes) this.#absent.add(hash)
      // the store keeps the bytes: holding every picture of a file here would double them
      else this.#bytes.delete(hash)
    })
    return asked
  }

  /**
   * An address for panels and swatches, or null until the picture is read. `small`: its small copy, which serves
   * wherever the store has it, since a browser decodes all of a photo for a chip of a few pixels.
   */
  urlOf(hash: string, small?: string | null): string | null {
    if (small && !this.#absent.has(small)) return this.urlOf(small)
    if (!hash) return null
    const url = this.#urls.get(hash)
    if (url) return url
    if (!this.#absent.has(hash)) {
      void this.bytes(hash).then((bytes) => {
        if (this.#urls.has(hash) || this.#disposed) return
        if (!bytes) return this.#changed()
        const type = sniffImage(bytes) ?? ''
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

  /** Pictures of a shared file that arrived after it was opened. */
  arrived(hashes: readonly string[]) {
    if (this.engine.destroyed) return
    let forgotten = false
    for (const raw of hashes) {
      const hash = raw.toLowerCase()
      if (this.#absent.delete(hash)) {
        this.#bytes.delete(hash)
        forgotten = true
      }
      for (const image of [...this.#failed]) {
        if (image !== hash && this.#tiers.get(image) !== hash) continue
        this.#failed.delete(image)
        this.#track(this.#answer({ hash: image }))
      }
    }
    if (forgotten) this.#changed()
  }

  // ---------------------------------------------------------------- answering the engine

  async #answer(event: Omit<EngineEvent<'REQUEST_IMAGE'>, 'type'>): Promise<void> {
    const { engine } = this
    const hash = normalizeHash(event.hash)
    if (!hash) return engine.imageFailed(typeof event.hash === 'string' ? event.hash : '')
    let state = this.#states.get(hash)
    if (!state) this.#states.set(hash, (state = { shown: false, loading: NONE }))
    if (!state.shown && state.loading === NONE) this.#showPlaceholder(hash, event.thumbHash, state)

    const named = normalizeHash(event.thumbnailHash)
    if (named) this.#tiers.set(hash, named)
    const tier = this.#tiers.get(hash)
    const size = event.maxDevicePx ?? 0
    const wanted = size > 0 && size <= TIER_SIZE && tier && tier !== hash ? TIER : FULL
    if (state.loading >= wanted) return
    state.loading = wanted
    try {
      if (wanted === TIER) await this.#load(hash, tier as string)
      else await this.#load(hash, hash, this.#copySides(hash, event.copySide))
    } finally {
      if (state.loading === wanted) state.loading = NONE
    }
  }

  /** What a picture is soon drawn from in memory. The file's next thumbnail shows those that were just put in. */
  #copySides(hash: string, drawn = 0): number[] {
    return [drawn, this.#added.delete(hash) ? THUMBNAIL_SIDE : 0].filter((side) => side > 0)
  }

  #showPlaceholder(hash: string, raw: unknown, state: ImageState) {
    const thumbHash = thumbHashBytes(raw)
    if (!thumbHash) return
    try {
      const { w, h, rgba } = thumbHashToPremultipliedRGBA(thumbHash)
      if (this.engine.addImageRgba(hash, w, h, rgba) === OK) state.shown = true
    } catch {
      // no blur, then
    }
  }

  async #load(hash: string, source: string, copySides: readonly number[] = []): Promise<void> {
    const bytes = await this.bytes(source)
    const isWhole = source === hash
    const shown =
      bytes && (await (isWhole ? this.#showWhole(hash, bytes, copySides) : this.#show(hash, bytes, [])))
    if (shown || this.engine.destroyed) return
    if (!isWhole) return this.#load(hash, hash, copySides)
    // one without bytes may get them later; one that can't be decoded stays as it is
    if (!bytes) this.#failed.add(hash)
    this.engine.imageFailed(hash)
  }

  /** False when the bytes are no picture. */
  async #show(hash: string, bytes: Uint8Array, copySides: readonly number[]): Promise<boolean> {
    const decoded = this.#disposed || this.engine.destroyed ? null : await this.#decode(bytes, copySides)
    if (!decoded) return this.#disposed
    if (this.#disposed || this.engine.destroyed) decoded.bitmap.close()
    else await this.#upload(hash, decoded)
    return true
  }

  /** Somebody waits for these, such as an export: they are decoded before all that the canvas shows. */
  hurry(hashes: readonly string[]): void {
    for (const hash of hashes) this.#hurried.add(hash)
  }

  async #showWhole(hash: string, bytes: Uint8Array, copySides: readonly number[]): Promise<boolean> {
    this.engine.imageDecoding(hash, true)
    try {
      // a file whose size can't be read may be a large one
      const pixels = countedPixels(imageInfo(bytes) ?? { width: LARGE, height: 1 })
      return await this.#inTurn(hash, pixels, () => this.#show(hash, bytes, copySides))
    } finally {
      this.#hurried.delete(hash)
      this.engine.imageDecoding(hash, false)
    }
  }

  /**
   * An export may ask for hundreds of full images at once, and a large one takes fifty megabytes until it is handed
   * over. Small ones are decoded many at a time: each frame that shows new images repaints the canvas.
   */
  async #inTurn<T>(hash: string, pixels: number, work: () => Promise<T>): Promise<T> {
    await new Promise<void>((go) => {
      this.#turns.push({ hash, pixels, go })
      this.#giveTurns()
    })
    try {
      return await work()
    } finally {
      this.#decoding -= pixels
      this.#giveTurns()
    }
  }

  #giveTurns() {
    while (this.#turns.length > 0) {
      const at = Math.max(
        0,
        this.#turns.findIndex(({ hash }) => this.#hurried.has(hash)),
      )
      const { pixels, go } = this.#turns[at]!
      if (this.#decoding + pixels > MOST_DECODING) return
      this.#decoding += pixels
      this.#turns.splice(at, 1)
      go()
    }
  }

  async #decode(bytes: Uint8Array, copySides: readonly number[]): Promise<Decoded | null> {
    if (this.engine.imageColorFlags() & IMAGE_DISPLAY_P3) {
      const decoded = await decodeImage(bytes, sniffImage(bytes), copySides)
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

  // ---------------------------------------------------------------- handing over

  #upload(hash: string, decoded: Decoded): Promise<void> {
    return new Promise((done) => {
      this.#uploads.push({ hash, ...decoded, done })
      this.#schedule()
    })
  }

  #schedule() {
    if (this.#timer || !this.#released || this.#uploads.length === 0) return
    const drain = () => {
      cancelAnimationFrame(this.#frame)
      clearTimeout(this.#timer)
      this.#timer = undefined
      this.#drain()
      this.#schedule()
    }
    const visible = document.visibilityState === 'visible'
    if (visible) this.#frame = requestAnimationFrame(drain)
    // it may be hidden before its next frame comes
    this.#timer = setTimeout(drain, visible ? NO_FRAME_MS : 0)
  }

  #drain() {
    let spent = 0
    for (let next = this.#uploads[0]; next; next = this.#uploads[0]) {
      const pixels = countedPixels(next.bitmap)
      if (spent > 0 && spent + pixels > PIXELS_PER_FRAME) return
      spent += pixels
      this.#uploads.shift()
      this.#handOver(next)
      next.done()
    }
  }

  #handOver({ hash, bitmap, flags, copies }: Upload) {
    if (this.engine.destroyed) return bitmap.close()
    const state = this.#states.get(hash)
    if (this.engine.addImage(hash, bitmap, flags, copies) !== OK) {
      bitmap.close()
      this.engine.imageFailed(hash)
    } else if (state) state.shown = true
  }

  // ---------------------------------------------------------------- import

  /**
   * Takes in a picture whose hash is known: the document may show it at once, so whoever asks for it meanwhile gets it
   * from memory.
   */
  async keep(hash: string, bytes: Uint8Array, type: string): Promise<void> {
    const held = Promise.resolve(bytes)
    this.#bytes.set(hash, held)
    if (this.#absent.delete(hash)) this.#changed()
    if (!this.store) return
    for (;;) {
      try {
        await this.store.put(bytes, type)
        if (this.#bytes.get(hash) === held) this.#bytes.delete(hash)
        return
      } catch (error) {
        console.warn("images: a picture isn't stored yet", error)
        await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
      }
    }
  }

  /** Takes in a picture that a worker has made, with all that shows before it: nothing is drawn here. */
  async add(picture: MadeImage, name: string): Promise<ImportedImage | null> {
    const { store } = this
    if (!store) return null
    const { bytes, mime, width, height, small, thumbHash } = picture
    const hash = await store.put(bytes, mime)
    this.#added.add(hash)
    const tier = small ? { hash: await store.put(small.bytes, small.mime), ...sizeOf(small) } : null
    if (tier) this.#tiers.set(hash, tier.hash)
    return { hash, width, height, name, mime, thumbHash, thumbnail: tier ?? { hash, width, height } }
  }

  /** Takes files into the document's store, in their order; says why one failed. */
  import(files: readonly File[]): Promise<ImportResult> {
    return this.#track(this.#import(files))
  }

  async #import(files: readonly File[]): Promise<ImportResult> {
    const result: ImportResult = { images: [], failed: [] }
    if (!this.store) return result
    const options = { maxTextureSize: this.engine.maxTextureSize() }
    for (const file of files) {
      try {
        if (!(await isMediaFile(file))) throw new Error(t("The file can't be read"))
        const image = await (isVideoFile(file) ? importVideo : importImage)(file, this.store, options)
        if (image.thumbnail) this.#tiers.set(image.hash, image.thumbnail.hash)
        this.#added.add(image.hash)
        result.images.push(image)
      } catch (error) {
        result.failed.push({ name: file.name, reason: failureText(error) ?? String(error) })
      }
    }
    tellReduced(result.images)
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
