import type { Engine, PresentMedia } from '../../../engine/index.ts'
import { detectVideoType } from '../../shared/media/detect-file-type.ts'
import { type GifFrames, openGifFrames } from '../editor/images/import-media.ts'

type Load = (hash: string) => Promise<Uint8Array | null>

/** How often to look for videos while none is visible, in ms. */
const IDLE_MS = 200

interface Video {
  element: HTMLVideoElement
  hash: string
  seekSerial: number
  /** The position to jump to as soon as the video's length is known, in seconds. */
  pendingSeek: number | null
  lastTime: number
  told: boolean
  /** Whether the engine knows that the video has reached its end. */
  endTold: boolean
  /** Whether there is a new frame that the engine hasn't received yet. */
  fresh: boolean
  callback: number
  /** Whether the browser can't play the video. */
  broken: boolean
  /** Whether the browser plays the video only without sound, because the viewer hasn't clicked anything yet. */
  silenced: boolean
}

interface Gif {
  canvas: HTMLCanvasElement
  hash: string
  frames: GifFrames | null
  /** Index of the current frame, or -1 before the first one. */
  index: number
  dueAt: number
  time: number
  busy: boolean
}

/**
 * Returns how long to show a frame of an animated image, in ms. Browsers show frames with a duration of up to 10 ms for
 * 100 ms, so this does the same.
 */
const gifFrameDuration = (ms: number) => (ms <= 10 ? 100 : ms)

/**
 * Plays the videos and animated images of a prototype. They are decoded in invisible elements of the page, and each new
 * frame is passed to the engine, which draws it. The engine also decides which of them play.
 */
export class PresentationVideos {
  readonly #videos = new Map<string, Video>()
  readonly #gifs = new Map<string, Gif>()
  readonly #videoUrls = new Map<string, Promise<string | null>>()
  /**
   * The window that contains the player, which isn't always the editor's window. Use the timers of this window, because
   * they continue while the editor's window is hidden.
   */
  readonly #window: Window
  #frame = 0
  #timer = 0
  #isOver = false

  constructor(
    readonly engine: Engine,
    readonly load: Load | null | undefined,
    readonly host: HTMLElement,
  ) {
    this.#window = host.ownerDocument.defaultView ?? window
    this.#step()
  }

  dispose() {
    this.#isOver = true
    this.#window.cancelAnimationFrame(this.#frame)
    this.#window.clearTimeout(this.#timer)
    for (const id of [...this.#videos.keys()]) this.#removeVideo(id)
    for (const id of [...this.#gifs.keys()]) this.#removeGif(id)
    for (const address of this.#videoUrls.values())
      void address.then((url) => url && URL.revokeObjectURL(url))
    this.#videoUrls.clear()
  }

  readonly #step = () => {
    if (this.#isOver || this.engine.destroyed) return
    const media = this.engine.presentMedia()
    const shown = new Set(media.map(({ id }) => id))
    for (const entry of media) entry.gif ? this.#playGif(entry) : this.#playVideo(entry)
    for (const [id, { element }] of this.#videos) if (!shown.has(id) && !element.paused) element.pause()
    if (media.length) this.#frame = this.#window.requestAnimationFrame(this.#step)
    else this.#timer = this.#window.setTimeout(this.#step, IDLE_MS)
  }

  /** Adds an element to the page almost invisibly. Browsers stop decoding a video that isn't part of the page. */
  #addInvisibly<T extends HTMLElement>(element: T): T {
    element.ariaHidden = 'true'
    element.style.cssText =
      'position:absolute;left:0;top:0;width:2px;height:2px;opacity:0.01;pointer-events:none'
    this.host.append(element)
    return element
  }

  // videos

  #playVideo({ id, hash, loop, muted, playing, seek, seekSerial, ended }: PresentMedia) {
    if (this.#videos.get(id)?.hash !== hash) this.#removeVideo(id)
    const video = this.#videos.get(id) ?? this.#newVideo(id, hash, muted, loop)
    const { element } = video
    if (element.loop !== loop) element.loop = loop
    if (video.silenced && navigator.userActivation?.isActive) video.silenced = false
    const silent = muted || video.silenced
    if (element.muted !== silent) element.muted = silent
    if (seekSerial > video.seekSerial) {
      video.seekSerial = seekSerial
      if (seek !== null) {
        if (element.readyState >= element.HAVE_METADATA) element.currentTime = seek
        else video.pendingSeek = seek
        video.fresh = true
      }
    }
    // don't call `play` on a finished video, which would start it again: the engine must first learn that the video has
    // ended, and then decides what happens next
    const atEnd = element.ended && !loop && (ended || !video.endTold)
    if (playing && element.paused && !video.broken && !atEnd)
      element.play().catch((error: Error) => {
        if (error.name === 'NotAllowedError') video.silenced = true
        else if (error.name === 'NotSupportedError') video.broken = true
      })
    else if (!playing && !element.paused) element.pause()

    const { currentTime: time, duration } = element
    if (element.readyState < element.HAVE_CURRENT_DATA || !element.videoWidth) return
    const moved = time !== video.lastTime
    const isNew = video.fresh || (moved && !('requestVideoFrameCallback' in element))
    if (!isNew && !moved && element.ended === ended) return
    this.engine.presentMediaFrame(id, {
      ...((isNew || !video.told) && { element }),
      time,
      duration: Number.isFinite(duration) ? duration : 0,
      ended: element.ended,
      seekSerial: video.seekSerial - (video.pendingSeek === null ? 0 : 1),
    })
    Object.assign(video, { fresh: false, told: true, lastTime: time, endTold: element.ended })
  }

  #newVideo(id: string, hash: string, muted: boolean, loop: boolean): Video {
    const element = this.#addInvisibly(document.createElement('video'))
    Object.assign(element, { playsInline: true, preload: 'auto', muted, loop })
    element.dataset.video = id
    const video: Video = {
      element,
      hash,
      seekSerial: 0,
      pendingSeek: null,
      lastTime: -1,
      told: false,
      endTold: false,
      fresh: true,
      callback: 0,
      broken: false,
      silenced: false,
    }
    const refresh = () => {
      video.fresh = true
    }
    const onFrame = () => {
      refresh()
      if (!this.#isOver) video.callback = element.requestVideoFrameCallback(onFrame)
    }
    if ('requestVideoFrameCallback' in element) video.callback = element.requestVideoFrameCallback(onFrame)
    element.addEventListener('loadeddata', refresh)
    element.addEventListener('seeked', refresh)
    element.addEventListener('loadedmetadata', () => {
      if (video.pendingSeek !== null) element.currentTime = video.pendingSeek
      video.pendingSeek = null
    })
    this.#videos.set(id, video)
    void this.#videoUrlOf(hash).then((url) => {
      if (url && this.#videos.get(id) === video) element.src = url
    })
    return video
  }

  #videoUrlOf(hash: string): Promise<string | null> {
    let address = this.#videoUrls.get(hash)
    if (!address) {
      address = Promise.resolve(this.load?.(hash) ?? null)
        .then((bytes) => {
          const type = bytes && (detectVideoType(bytes) || 'video/mp4')
          return type ? URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type })) : null
        })
        .catch(() => null)
      this.#videoUrls.set(hash, address)
    }
    return address
  }

  #removeVideo(id: string) {
    const video = this.#videos.get(id)
    if (!video) return
    this.#videos.delete(id)
    const { element, callback } = video
    if (callback) element.cancelVideoFrameCallback(callback)
    element.pause()
    // without a source, `load` frees the video's memory
    element.removeAttribute('src')
    element.load()
    element.remove()
    this.engine.forgetVideo(element)
  }

  // animated images

  #playGif({ id, hash, playing, seekSerial }: PresentMedia) {
    if (this.#gifs.get(id)?.hash !== hash) this.#removeGif(id)
    const gif = this.#gifs.get(id) ?? this.#newGif(id, hash)
    const { frames, canvas } = gif
    const now = performance.now()
    if (!frames?.count || gif.busy || (gif.index >= 0 && (!playing || now < gif.dueAt))) return
    const first = gif.index < 0
    const next = (gif.index + 1) % frames.count
    gif.busy = true
    const show = (frame: Awaited<ReturnType<GifFrames['frame']>>) => {
      gif.busy = false
      if (!frame) return
      const { bitmap, durationMs } = frame
      if (this.#gifs.get(id) === gif && !this.engine.destroyed) {
        if (canvas.width !== bitmap.width || canvas.height !== bitmap.height)
          Object.assign(canvas, { width: bitmap.width, height: bitmap.height })
        const context = canvas.getContext('2d')!
        context.clearRect(0, 0, canvas.width, canvas.height)
        context.drawImage(bitmap, 0, 0)
        const ms = gifFrameDuration(durationMs)
        if (!first) gif.time += ms / 1000
        Object.assign(gif, { index: next, dueAt: performance.now() + ms })
        this.engine.presentMediaFrame(id, {
          element: canvas,
          time: gif.time,
          duration: 0,
          ended: false,
          seekSerial,
        })
      }
      bitmap.close()
    }
    // if a frame can't be decoded, the previous one stays visible
    frames.frame(next).then(show, () => {})
  }

  #newGif(id: string, hash: string): Gif {
    const canvas = this.#addInvisibly(document.createElement('canvas'))
    canvas.dataset.gif = id
    const gif: Gif = { canvas, hash, frames: null, index: -1, dueAt: 0, time: 0, busy: false }
    this.#gifs.set(id, gif)
    const read = async () => {
      const bytes = await this.load?.(hash)
      const frames = bytes ? await openGifFrames(bytes) : null
      if (this.#gifs.get(id) === gif) gif.frames = frames
      else frames?.close()
    }
    // if the image can't be loaded, its still image stays visible
    read().catch(() => {})
    return gif
  }

  #removeGif(id: string) {
    const gif = this.#gifs.get(id)
    if (!gif) return
    this.#gifs.delete(id)
    gif.frames?.close()
    gif.canvas.remove()
    this.engine.forgetVideo(gif.canvas)
  }
}
