/*
 * Connects a page to the engine module. `createEngine` loads the module, picks a drawing backend,
 * creates an engine there and returns a wrapper around its numeric handle. Calls go through
 * `call`, and `after` then fetches the resulting events, schedules a frame if the module needs one
 * and notifies the listeners. A frame is a tick, followed by a render if the tick asks for it; the
 * module's answer about the next delay then decides between another frame, a timer and idling.
 * Once `destroy` has set the handle to 0, `call` returns empty results without reaching the
 * module.
 */
import type { PendingAssets } from '../../src/shared/export/settings.ts'
import { removeSrgbColorChunks } from '../../src/shared/media/color-profile.ts'
import {
  type EngineMessage,
  type EngineNodeChange,
  messageToEngineForm,
} from '../../src/shared/schema/index.ts'
import { CALL_NAMES, emptyResultOf } from '../calls/empty-results.ts'
import type { Engine } from '../calls/engine-type.ts'
import { decodeFacet, FACETS } from '../calls/field-rows.ts'
import {
  type DocumentChange,
  E_HANDLE,
  E_INVALID,
  type EngineCalls,
  type EngineEvent,
  type EngineEventType,
  type EngineOptions,
  type FacetName,
  type NodeRecord,
  type Refusal,
  type Status,
  TICK_NEEDS_RENDER,
} from '../engine.ts'
import { SMALL_COPY_SIDE } from '../look/images.ts'
import { mediaSize } from '../paint/media-frames.ts'
import { type EngineExports, loadEngine } from './exports.ts'
import { backendFor, selectBackend } from './gfx.ts'
import { Telemetry } from './telemetry.ts'

/** The page's font loader. It adds font files to the engine module, and the module requests missing fonts from it. */
export interface FontProvider {
  /**
   * Engines of the same module pass the same sink object, so a provider can recognise a sink that
   * it has already received.
   */
  attach(sink: {
    setFallbackFonts(families: readonly string[]): void
    fontAdd(bytes: Uint8Array, collectionIndex: number): number
    fontBind(family: string, style: string, handle: number): void
    fontMissing(family: string, style: string): void
  }): void
  /**
   * Runs when a `REQUEST_FONT` event is delivered, and nothing waits for a result. The provider
   * can answer through the sink: `fontAdd` returns the handle that `fontBind` takes, and
   * `fontMissing` reports a font that it can't supply.
   */
  request(family: string, style: string): void
}

export interface CreateOptions extends EngineOptions {
  fonts?: FontProvider
}

type Handler = (event: EngineEvent) => void

/**
 * One sink per loaded module. The sink's functions refer to the exports that are its key, which a
 * `WeakMap` allows: the entry can still be collected together with its key.
 */
const fontSinks = new WeakMap<EngineExports, Parameters<FontProvider['attach']>[0]>()

/** Creates an engine that draws on a canvas, or a headless one without a canvas. */
export async function createEngine(
  canvas: HTMLCanvasElement | null,
  { sessionID = 1, theme = 'DARK', wire = 'json', gfx = 'auto', fonts }: CreateOptions = {},
): Promise<Engine> {
  const loading = loadEngine()
  // Checks for a graphics card while the module is loading, to save time.
  if (canvas) setTimeout(backendFor, 0, gfx)
  const exports = await loading
  // Headless engines keep this default. It doesn't affect drawing, because the module creates a
  // painter only if it gets a canvas.
  let backend: 'webgl2' | 'software' = 'webgl2'
  if (canvas) {
    if (!canvas.id) canvas.id = 'engine-canvas'
    backend = await selectBackend(exports.module, gfx)
  }
  const handle = exports.call('create', canvas, { sessionID, theme, wire, gfx: backend })
  // Handles count up from 1. If `create` throws inside the module, a status comes back instead of
  // a handle, and the reason is in the module's last error.
  if (typeof handle !== 'number' || handle <= 0)
    throw new Error(`engine: ${exports.lastError() || 'could not start'}`)
  if (fonts) {
    let sink = fontSinks.get(exports)
    if (!sink) {
      sink = {
        setFallbackFonts: (families) => void exports.call('setFallbackFonts', families),
        fontAdd: (bytes, index) => exports.call('fontAddTake', bytes, index) as number,
        fontBind: (family, style, face) => void exports.call('fontBind', family, style, face),
        fontMissing: (family, style) => void exports.call('fontMissing', family, style),
      }
      fontSinks.set(exports, sink)
    }
    fonts.attach(sink)
  }
  // The cast is needed because most engine calls are added to the prototype in a loop below the
  // class, where the compiler can't see them.
  return new EngineWrapper(exports, handle, canvas, wire, fonts ?? null, backend) as unknown as Engine
}

/**
 * The engine's public interface for pages. Each call runs in the module and then delivers the events that it caused, so
 * all listeners have been notified when the call returns. If a listener makes a call itself, the new events wait in the
 * queue until the present event has been delivered.
 */
class EngineWrapper {
  handle: number
  canvas: HTMLCanvasElement | null
  readonly headless: boolean
  gfxError: string | null = null
  readonly frameTelemetry = new Telemetry()
  onRender: (() => void) | null = null
  /**
   * The latest event of an editing mode that is still active, or null. `#follow` updates it before
   * the listeners run, so they read the new state.
   */
  textEdit: EngineEvent | null = null
  vectorEdit: EngineEvent | null = null
  paintEdit: EngineEvent | null = null
  returnToInstance: string | null = null
  refusal: Refusal | null = null
  motionRenderAwaits: PendingAssets | null = null
  #queue: EngineEvent[] = []
  /**
   * True while `#dispatch` is emptying the queue. Calls made by listeners then only append their
   * events, and the running loop delivers them in order.
   */
  #dispatching = false
  #together = false
  #handlers = new Map<EngineEventType | '*', Set<Handler>>()
  #canvasListeners = new Set<(canvas: HTMLCanvasElement) => void>()
  #gfxListeners = new Set<(message: string) => void>()
  /**
   * Id of the requested animation frame, or 0 if none is requested.
   */
  #frame = 0
  #timer: number | null = null
  /**
   * The window that issued the present frame or timer id. Such ids are valid only in their own
   * window, so cancelling has to use it.
   */
  #window: Window = globalThis.window
  #paused = false
  /** Whether a blurred image preview has arrived since the last frame was drawn. */
  #hasNewPreview = false
  #imageSource: ((hash: string) => Promise<Uint8Array | null>) | null = null
  /**
   * Image loads in progress, keyed by the image's hash and the hash of the file being loaded for
   * it.
   */
  #images = new Map<string, Promise<unknown>>()
  #changes = new WeakMap<object, EngineNodeChange[]>()

  constructor(
    readonly exports: EngineExports,
    handle: number,
    canvas: HTMLCanvasElement | null,
    readonly wire: 'json' | 'kiwi',
    readonly fonts: FontProvider | null,
    readonly gfxBackend: 'webgl2' | 'software',
  ) {
    this.handle = handle
    this.canvas = canvas
    this.headless = !canvas
  }

  get destroyed(): boolean {
    return this.handle === 0
  }

  /** Runs one function of the module, then delivers the events that it caused. */
  call(name: keyof EngineCalls, args: readonly unknown[]): unknown {
    if (!this.handle) return emptyResultOf(name, E_HANDLE)
    return this.after(this.exports.call(name, this.handle, ...args))
  }

  /**
   * Returns `value` unchanged, so that a module call can be wrapped in it. While `together` runs
   * it returns at once, and the events stay in the module until `together` ends.
   */
  after<T>(value: T): T {
    if (!this.handle || this.#together) return value
    const events = this.exports.call('takeEvents', this.handle) as EngineEvent[]
    for (const event of events) this.#queue.push(event)
    if (this.canvas && this.exports.call('needsFrame', this.handle)) this.#scheduleFrame()
    if (!this.#dispatching) this.#dispatch()
    return value
  }

  /**
   * Runs several calls and delivers their events at the end. A nested `together` leaves the
   * delivery to the outermost one. `run` must be synchronous: anything after an `await` in it is
   * no longer covered.
   */
  together<T>(run: () => T): T {
    if (this.#together) return run()
    this.#together = true
    try {
      return run()
    } finally {
      // Has to be cleared before `after`, which would otherwise return early. In `finally`, the
      // events of the calls made so far are delivered even if `run` throws.
      this.#together = false
      this.after(null)
    }
  }

  #dispatch() {
    this.#dispatching = true
    try {
      for (let event = this.#queue.shift(); event; event = this.#queue.shift()) {
        this.#follow(event)
        // The listeners are copied first, so adding or removing one during delivery takes effect
        // from the next event. Listeners for the event's type run before those for `*`.
        for (const handler of [
          ...(this.#handlers.get(event.type) ?? []),
          ...(this.#handlers.get('*') ?? []),
        ]) {
          try {
            handler(event)
          } catch (error) {
            // A failing listener must not keep the others from being notified: one of them sends edits to the store.
            console.error(`[engine] a handler of ${event.type} failed`, error)
          }
        }
      }
    } finally {
      this.#dispatching = false
    }
  }

  #follow(event: EngineEvent) {
    switch (event.type) {
      case 'REQUEST_FONT':
        this.fonts?.request(event.family, event.style)
        break
      case 'TEXT_EDIT':
        this.textEdit = event.active ? event : null
        break
      case 'VECTOR_EDIT':
        this.vectorEdit = event.active ? event : null
        break
      case 'PAINT_EDIT':
        this.paintEdit = event.active ? event : null
        break
      case 'INSTANCE_NAVIGATION':
        this.returnToInstance = event.returnTo ?? null
        break
      case 'REQUEST_IMAGE':
        if (this.#imageSource) this.#loadRequestedImage(event)
    }
  }

  destroy() {
    if (!this.handle) return
    this.#cancelFrame()
    this.exports.call('destroy', this.handle)
    this.handle = 0
    // Also ends a `#dispatch` loop that is running, since the loop reads this field anew for each
    // event.
    this.#queue = []
    this.#handlers.clear()
    this.#canvasListeners.clear()
    this.#gfxListeners.clear()
  }

  /**
   * The listeners form a set: a function that is added twice for the same type runs once per
   * event, and either returned function removes it.
   */
  on(type: EngineEventType | '*', handler: Handler): () => void {
    let handlers = this.#handlers.get(type)
    if (!handlers) this.#handlers.set(type, (handlers = new Set()))
    handlers.add(handler)
    return () => handlers.delete(handler)
  }

  onAny(handler: Handler): () => void {
    return this.on('*', handler)
  }

  onDocumentChanged(handler: (changes: EngineNodeChange[], event: EngineEvent) => void): () => void {
    const hear: Handler = (event) => handler(this.changesOf(event), event)
    const ends = [this.on('DOCUMENT_CHANGED', hear), this.on('PEER_CHANGED', hear)]
    return () => {
      for (const end of ends) end()
    }
  }

  onCursor(handler: (kind: string, angle: number) => void): () => void {
    return this.on('CURSOR', (event) => event.type === 'CURSOR' && handler(event.kind, event.angle))
  }

  onCanvasChange(handler: (canvas: HTMLCanvasElement) => void): () => void {
    this.#canvasListeners.add(handler)
    return () => this.#canvasListeners.delete(handler)
  }

  onGfxError(handler: (message: string) => void): () => void {
    this.#gfxListeners.add(handler)
    return () => this.#gfxListeners.delete(handler)
  }

  /**
   * Returns the node changes of an event, or an empty array if it carries no message. JSON
   * messages already have the engine's form; others are converted. The result is kept per event,
   * so several listeners share one array and must not modify it.
   */
  changesOf(event: EngineEvent): EngineNodeChange[] {
    const known = this.#changes.get(event)
    if (known) return known
    const message = (event as Partial<DocumentChange>).message
    const changes = !message
      ? []
      : this.wire === 'json'
        ? (message as EngineMessage).nodeChanges
        : messageToEngineForm(message as never).nodeChanges
    this.#changes.set(event, changes)
    return changes
  }

  /**
   * Fetches events that arose outside this wrapper's calls. The font sink, for example, calls the
   * module directly, without `after`.
   */
  pump() {
    this.after(null)
  }

  #scheduleFrame() {
    if (this.#frame || this.#paused || !this.canvas) return
    // Clears a waiting timer: the new frame asks the module for a new delay anyway.
    this.#cancelFrame()
    // The canvas may be in another window, which can be visible while the page's main window is hidden. Only a visible
    // window runs animation frames.
    this.#window = this.canvas.ownerDocument.defaultView ?? window
    this.#frame = this.#window.requestAnimationFrame((time) => {
      // Reset before drawing, because `#scheduleFrame` does nothing while an id is set, and the
      // drawing may need to schedule the next frame.
      this.#frame = 0
      this.#drawFrame(time)
    })
  }

  /** Cancels the scheduled frame and timer, in the window in which they were requested. */
  #cancelFrame() {
    if (this.#frame) this.#window.cancelAnimationFrame(this.#frame)
    if (this.#timer !== null) this.#window.clearTimeout(this.#timer)
    this.#frame = 0
    this.#timer = null
  }

  #drawFrame(time: number) {
    this.#hasNewPreview = false
    // Ends with `after`, which delivers image requests. A listener that answers at once with
    // `addImageRgba` sets the flag that is tested below.
    this.#tickAndRender(time)
    // The first drawing requested images, and their blurred previews arrived at once. Drawing again shows them in the
    // same frame.
    if (this.#hasNewPreview) this.#tickAndRender(time, true)
  }

  #tickAndRender(time: number, again = false) {
    const { exports, handle } = this
    // Checked in each pass, because a listener may have destroyed the engine during the first one.
    if (!handle || !this.canvas) return
    const start = performance.now()
    if ((exports.call('tick', handle, time) as number) & TICK_NEEDS_RENDER) {
      exports.call('render', handle, again)
      const end = performance.now()
      // The time includes the tick. Passes that rendered nothing aren't recorded, and a second
      // pass counts as a frame of its own.
      this.frameTelemetry.recordFrame(end - start, end)
      this.onRender?.()
    }
    // 0 asks for the next animation frame and -1 for nothing. If two animations want frames in 80
    // and 500 ms, the module returns 80 and a timer waits that long. A timer that the first pass
    // has set is kept in the second.
    const delay = exports.call('nextFrameDelay', handle) as number
    if (delay === 0) this.#scheduleFrame()
    else if (delay > 0 && this.#timer === null && !this.#paused)
      this.#timer = (this.#window = this.canvas.ownerDocument.defaultView ?? window).setTimeout(() => {
        this.#timer = null
        // A positive delay means that nothing was waiting to be drawn, so the redraw is requested
        // explicitly before the frame.
        if (this.handle) this.exports.call('redraw', this.handle)
        this.#scheduleFrame()
      }, delay)
    this.after(null)
  }

  /**
   * Draws synchronously, even while paused, since the pause only stops scheduling. The pending
   * frame is cancelled because this one replaces it.
   */
  frameNow() {
    if (!this.handle || !this.canvas) return
    this.#cancelFrame()
    this.exports.call('redraw', this.handle)
    this.#drawFrame(performance.now())
  }

  /**
   * Pausing stops scheduled frames only. Calls still run and deliver their events.
   */
  setPaused(isPaused: boolean) {
    this.#paused = isPaused
    if (isPaused) {
      this.#cancelFrame()
      if (this.handle) this.exports.call('pause', this.handle)
    } else if (this.handle) {
      // Draws what changed while the engine was paused.
      this.#scheduleFrame()
      this.after(null)
    }
  }

  moveTo(canvas: HTMLCanvasElement) {
    if (!this.handle || !this.canvas || canvas === this.canvas) return
    if (!canvas.id) canvas.id = 'engine-canvas'
    // The pending frame belongs to the old canvas's window, so it is cancelled before the canvas
    // changes and requested again at the end. Listeners hear of the new canvas once the module has
    // switched to it.
    this.#cancelFrame()
    this.canvas = canvas
    this.exports.call('gfxSwitch', this.handle, canvas)
    for (const listener of [...this.#canvasListeners]) listener(canvas)
    this.#scheduleFrame()
  }

  reportGfxError(message: string) {
    this.gfxError = message
    for (const listener of [...this.#gfxListeners]) listener(message)
  }

  contextLost() {
    if (this.handle) this.exports.call('contextLost', this.handle)
  }

  contextRestored() {
    if (this.handle) this.after(this.exports.call('contextRestored', this.handle))
  }

  purgeMemory() {
    if (this.handle) this.after(this.exports.call('purgeMemory', this.handle))
  }

  // Calls that convert their arguments or results. All others are added to the prototype below the class.

  readFacets(layerIds: readonly string[], facets: readonly FacetName[]): (Partial<NodeRecord> | null)[] {
    if (!layerIds.length || !facets.length) return layerIds.map(() => null)
    const answer = this.call('readFacets', [layerIds, facets]) as unknown as
      | { rows: Float64Array; width: number; asked: FacetName[] }
      | undefined
    if (!answer?.rows) return layerIds.map(() => null)
    // Each layer takes `width` numbers: first a flag, which is 1 if the layer has a record, then
    // the slots of each facet in the order of `asked`. With a width of 4, the third layer's flag
    // is at index 8 and its facets start at 9.
    const { rows, width, asked } = answer
    return layerIds.map((_, i) => {
      let at = i * width
      if (rows[at++] !== 1) return null
      const record = {} as NodeRecord
      for (const name of asked) {
        decodeFacet(name, rows, at, record)
        at += FACETS[name].slots.length
      }
      return record
    })
  }

  /**
   * `refusal` describes the latest command only: any command that isn't refused as invalid resets
   * it to null.
   */
  runCommand(name: string, args?: Record<string, unknown>) {
    const answer = this.call('runCommand', [name, args]) as ReturnType<Engine['runCommand']>
    this.refusal = answer.status === E_INVALID ? (answer.error ?? null) : null
    return answer
  }

  command(name: string, args?: Record<string, unknown>): Status {
    return this.runCommand(name, args).status
  }

  loadPageOf(other: EngineWrapper, page: string): Status {
    return this.call('loadPageOf', [other.handle, page]) as Status
  }

  /**
   * The module answers with a frame or, while assets are still loading, with an object that has
   * `coming`. Callers get null in the second case, and `motionRenderBusy` distinguishes it from a
   * null answer of the module.
   */
  motionRenderFrame(...args: unknown[]) {
    const answer = this.call('motionRenderFrame', args) as
      | ReturnType<Engine['motionRenderFrame']>
      | PendingAssets
    const isBusy = answer !== null && 'coming' in answer
    this.motionRenderAwaits = isBusy ? answer : null
    return isBusy ? null : answer
  }

  get motionRenderBusy(): boolean {
    return this.motionRenderAwaits !== null
  }

  async renderThumbnail({ type = 'image/png', ...options }: Parameters<Engine['renderThumbnail']>[0]) {
    const picture = this.call('renderThumbnailPixels', [options]) as ReturnType<
      Engine['renderThumbnailPixels']
    >
    if (!picture || typeof OffscreenCanvas === 'undefined') return null
    const canvas = new OffscreenCanvas(picture.width, picture.height)
    // The image data and the canvas get the same colour space, so the pixel values aren't
    // converted between them.
    const colorSpace = this.colorProfile === 'DISPLAY_P3' ? 'display-p3' : 'srgb'
    const data = new ImageData(picture.pixels, picture.width, picture.height, { colorSpace })
    canvas.getContext('2d', { colorSpace })?.putImageData(data, 0, 0)
    return canvas.convertToBlob({ type })
  }

  /**
   * The document's colour profile. It is read from the document each time, since loading, undo and other users can
   * change it.
   */
  get colorProfile(): 'DISPLAY_P3' | 'SRGB' {
    const root = this.call('readNode', ['0:0', { fields: ['documentColorProfile'] }]) as NodeRecord | null
    return root?.documentColorProfile === 'DISPLAY_P3' ? 'DISPLAY_P3' : 'SRGB'
  }

  refreshColorProfile() {
    if (!this.handle) return
    this.exports.module.engineColorSpace = this.colorProfile === 'DISPLAY_P3' ? 'display-p3' : 'srgb'
    this.exports.call('redraw', this.handle)
    this.after(null)
  }

  addImageRgba(...args: unknown[]) {
    this.#hasNewPreview = true
    return this.call('addImageRgba', args)
  }

  setImageSource(source: ((hash: string) => Promise<Uint8Array | null>) | null) {
    this.#imageSource = source
  }

  /**
   * Loads a requested image. The thumbnail arrives much earlier than a photo, and is enough where the image is
   * displayed small.
   */
  #loadRequestedImage({ hash, thumbnailHash = hash, maxDevicePx = 0 }: EngineEvent<'REQUEST_IMAGE'>) {
    // A size of 0 counts as unknown and requires the full image. If the event names no thumbnail,
    // both fetches below have the same key and the second does nothing.
    const isEnough = maxDevicePx > 0 && maxDevicePx <= SMALL_COPY_SIDE
    // Headless engines skip the thumbnail when they need the full image: an export would take the thumbnail for the
    // final one.
    if (isEnough || !this.headless) this.#fetchImage(hash, thumbnailHash)
    if (!isEnough) this.#fetchImage(hash, hash)
  }

  /**
   * Loads the file `source` and adds it as the image `hash`. If a thumbnail can't be loaded, the
   * full image is tried; if that can't be loaded either, the module is told that the image failed.
   */
  #fetchImage(hash: string, source: string) {
    const name = `${hash} ${source}`
    if (this.#images.has(name)) return
    const load = this.#imageSource!(source)
      .catch(() => null)
      .then((bytes) => {
        if (bytes) return this.addImageBytes(hash, bytes)
        if (source === hash) this.call('imageFailed', [hash])
        else this.#fetchImage(hash, hash)
      })
      .finally(() => this.#images.delete(name))
    // Promise callbacks run after the present code, so `finally` can't remove the entry before it
    // is set here.
    this.#images.set(name, load)
  }

  async imagesSettled() {
    // Repeats because a load can start another while this waits, such as the full image after a
    // failed thumbnail.
    while (this.#images.size) await Promise.all(this.#images.values())
  }

  async addImageBytes(hash: string, bytes: Uint8Array): Promise<Status> {
    let bitmap: ImageBitmap
    try {
      const file = new Blob([(await removeSrgbColorChunks(bytes)).slice()])
      bitmap = await createImageBitmap(file, { premultiplyAlpha: 'premultiply' })
    } catch {
      this.call('imageFailed', [hash])
      return E_INVALID
    }
    // The engine may have been destroyed during decoding. Nothing takes over the bitmap then, so
    // it is closed here to free its memory.
    if (!this.handle) {
      bitmap.close()
      return E_HANDLE
    }
    return this.call('addImage', [hash, bitmap]) as Status
  }

  /**
   * The numbers under which this wrapper has registered media elements with the module. Elements
   * stay referenced here until `forgetVideo`.
   */
  #videos = new Map<object, number>()

  presentMediaFrame(layerId: string, report: Parameters<Engine['presentMediaFrame']>[1]): Status {
    if (!this.handle) return E_HANDLE
    const { element } = report
    // 0 is never assigned to an element, so the module finds none under it and treats the report
    // as a new playback time only. This also covers elements that have no size yet.
    let bitmap = 0
    if (element && mediaSize(element).every((side) => side > 0)) {
      bitmap = this.#videos.get(element) ?? nextBitmap++
      this.#videos.set(element, bitmap)
      this.exports.module.engineBitmaps.set(bitmap, element)
    }
    return this.call('presentMediaFrame' as never, [layerId, { ...report, bitmap }]) as Status
  }

  /**
   * Also works after `destroy`: the element is still unregistered, and only the module call is
   * skipped.
   */
  forgetVideo(element: HTMLVideoElement | HTMLCanvasElement) {
    const bitmap = this.#videos.get(element)
    if (bitmap === undefined) return
    this.#videos.delete(element)
    this.exports.module.engineBitmaps.delete(bitmap)
    if (this.handle) this.after(this.exports.call('forgetVideo', this.handle, element))
  }
}

/**
 * Shared by all wrappers, because engines of one module register their elements in the same map
 * and separate counters would produce equal numbers.
 */
let nextBitmap = 1

// Adds all other calls to the wrapper, with arguments and results passed on unchanged.
for (const name of CALL_NAMES) {
  const prototype = EngineWrapper.prototype as unknown as Record<string, unknown>
  // Keeps the methods that the class defines. Otherwise the plain version of `runCommand`, for
  // example, would replace the one that sets `refusal`.
  if (name in prototype) continue
  // A `function` rather than an arrow function, so that `this` is the wrapper on which the method
  // is called.
  prototype[name] = function (this: EngineWrapper, ...args: unknown[]) {
    return this.call(name, args)
  }
}
