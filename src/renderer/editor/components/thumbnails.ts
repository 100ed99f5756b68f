import { useEffect, useRef } from 'react'
import type { EnginePixels } from '../../../../engine/index.ts'
import { isLayer } from '../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFileService } from '../file-services.ts'
import { whenIdle } from '../session/scheduling.ts'

/** Maximum size of all cached thumbnails together, in bytes. */
const MAX_CACHE_BYTES = 64 * 2 ** 20
/** How long thumbnails may be drawn in one animation frame, in ms. The remaining ones wait for the next frame. */
const DRAWING_MS_PER_FRAME = 6
/** How many changed layers are remembered. If there are more, all thumbnails count as outdated. */
const MAX_REMEMBERED_CHANGES = 2000
const IDLE_DEADLINE_MS = 300
const MAX_DEPTH = 64

interface CachedThumbnail {
  image: EnginePixels
  /**
   * Whether the component has changed since the thumbnail was drawn. The outdated thumbnail is shown until a new one is
   * ready.
   */
  stale: boolean
}
interface Request {
  node: string
  maxSize: number
  done: (image: EnginePixels | null) => void
}

const cacheKey = (node: string, maxSize: number) => `${node}|${maxSize}`
const byteSizeOf = ({ width, height }: EnginePixels) => width * height * 4

type WithEngine = Pick<EditorController, 'engine'>

/** Draws and caches thumbnails of components. A thumbnail is drawn when a list item that shows it comes into view. */
export class AssetThumbnails {
  /** How many thumbnails the engine has drawn. */
  renderCount = 0
  /** The cached thumbnails, least recently used first. */
  readonly #cache = new Map<string, CachedThumbnail>()
  #bytes = 0
  readonly #sizes = new Map<string, Set<number>>()
  #queue: Request[] = []
  #frame = 0
  #isDrawing = false
  /** Layers that have changed since the last check for outdated thumbnails. Null if there were too many to remember. */
  #changedLayers: Set<string> | null = new Set()
  /**
   * Components and instances that were reported as changed. The next check only looks for thumbnails of components
   * around them, because changes inside them are in `#changedLayers`, too.
   */
  #changedComponents = new Set<string>()
  #cancelResolving: (() => void) | null = null
  readonly #watchers = new Map<string, Set<() => void>>()
  readonly #offs: (() => void)[]

  constructor(private readonly ed: WithEngine) {
    const { engine } = ed
    this.#offs = [
      engine.on('NODES_CHANGED', ({ refs }) => this.#rememberChanges(refs, false)),
      engine.on('COMPONENTS_CHANGED', ({ refs }) => this.#rememberChanges(refs, true)),
    ]
  }

  get available(): boolean {
    return !this.ed.engine.destroyed
  }

  getCached(nodeId: string, maxSize: number): CachedThumbnail | null {
    const key = cacheKey(nodeId, maxSize)
    const kept = this.#cache.get(key)
    if (!kept) return null
    this.#cache.delete(key)
    this.#cache.set(key, kept)
    return kept
  }

  /**
   * Requests a thumbnail. `done` is called in a later animation frame, with null if there is nothing to show. Returns a
   * function that cancels the request.
   */
  request(nodeId: string, maxSize: number, done: Request['done']): () => void {
    const request = { node: nodeId, maxSize, done }
    this.#queue.push(request)
    this.#schedule()
    return () => {
      this.#queue = this.#queue.filter((each) => each !== request)
    }
  }

  renderNow(nodeId: string, maxSize: number): EnginePixels | null {
    const { engine } = this.ed
    if (engine.destroyed) return null
    let image: EnginePixels | null = null
    this.#isDrawing = true
    try {
      image = engine.renderNodeThumbnailPixels({ node: nodeId, maxSize })
    } catch (error) {
      console.error('editor: no picture of a component', error)
    }
    this.#isDrawing = false
    this.renderCount++
    if (!image?.width || !image.height) return null
    this.#store(nodeId, maxSize, image)
    return image
  }

  /** Calls `listener` when the thumbnails of a component are outdated. Returns a function that removes the listener. */
  watch(nodeId: string, listener: () => void): () => void {
    const own = this.#watchers.get(nodeId) ?? new Set()
    this.#watchers.set(nodeId, own.add(listener))
    return () => {
      own.delete(listener)
      if (!own.size && this.#watchers.get(nodeId) === own) this.#watchers.delete(nodeId)
    }
  }

  dispose(): void {
    for (const off of this.#offs.splice(0)) off()
    if (this.#frame) cancelAnimationFrame(this.#frame)
    this.#frame = 0
    this.#cancelResolving?.()
    this.#queue = []
    this.#cache.clear()
    this.#sizes.clear()
    this.#bytes = 0
  }

  #store(node: string, maxSize: number, image: EnginePixels) {
    this.#removeCached(cacheKey(node, maxSize))
    this.#cache.set(cacheKey(node, maxSize), { image, stale: false })
    this.#bytes += byteSizeOf(image)
    this.#sizes.set(node, (this.#sizes.get(node) ?? new Set()).add(maxSize))
    for (const key of this.#cache.keys()) {
      if (this.#bytes <= MAX_CACHE_BYTES) break
      this.#removeCached(key)
    }
  }

  #removeCached(key: string) {
    const kept = this.#cache.get(key)
    if (!kept) return
    this.#cache.delete(key)
    this.#bytes -= byteSizeOf(kept.image)
    const [node, size] = key.split('|') as [string, string]
    const sizes = this.#sizes.get(node)
    sizes?.delete(Number(size))
    if (!sizes?.size) this.#sizes.delete(node)
  }

  #schedule() {
    if (this.#frame || !this.#queue.length) return
    this.#frame = requestAnimationFrame(() => {
      this.#frame = 0
      this.#drawQueued()
      this.#schedule()
    })
  }

  #drawQueued() {
    const start = performance.now()
    do {
      const request = this.#queue.shift()
      if (!request) return
      const kept = this.#cache.get(cacheKey(request.node, request.maxSize))
      request.done(kept && !kept.stale ? kept.image : this.renderNow(request.node, request.maxSize))
    } while (performance.now() - start < DRAWING_MS_PER_FRAME)
  }

  #rememberChanges(refs: readonly string[], areComponents: boolean) {
    // the cache is still empty while the first thumbnail is being drawn, but remember changes even then: an image that
    // is missing in the thumbnail may arrive during this time
    if (!this.#cache.size && !this.#isDrawing) return
    const target = areComponents ? this.#changedComponents : this.#changedLayers
    if (target && target.size + refs.length <= MAX_REMEMBERED_CHANGES) for (const ref of refs) target.add(ref)
    else this.#changedLayers = null
    this.#cancelResolving ??= whenIdle(() => {
      this.#cancelResolving = null
      this.#markOutdated()
    }, IDLE_DEADLINE_MS)
  }

  /** Marks the thumbnails of every component that contains a changed layer as outdated. */
  #markOutdated() {
    const [dirty, above] = [this.#changedLayers, this.#changedComponents]
    this.#changedLayers = new Set()
    this.#changedComponents = new Set()
    const { engine } = this.ed
    if (!dirty) {
      for (const kept of this.#cache.values()) kept.stale = true
      for (const node of [...this.#watchers.keys()]) this.#callWatchers(node)
      return
    }
    if (engine.destroyed || !this.#cache.size) return
    const parentsOf = (ids: Iterable<string>) =>
      engine
        .readNodes([...ids], { fields: ['parentIndex'] })
        .flatMap(({ type, parentIndex }) => (!isLayer(type) || !parentIndex?.guid ? [] : [parentIndex.guid]))
    const seen = new Set<string>()
    let level = new Set([...dirty, ...parentsOf(above)])
    for (let depth = 0; level.size && depth < MAX_DEPTH; depth++) {
      for (const id of level) {
        seen.add(id)
        for (const size of this.#sizes.get(id) ?? []) this.#cache.get(cacheKey(id, size))!.stale = true
        if (this.#sizes.has(id)) this.#callWatchers(id)
      }
      level = new Set(parentsOf(level).filter((id) => !seen.has(id)))
    }
  }

  #callWatchers(node: string) {
    for (const listener of [...(this.#watchers.get(node) ?? [])]) listener()
  }
}

export const thumbnailsOf = perFileService((ed: WithEngine) => new AssetThumbnails(ed))

/**
 * Thumbnails are drawn when they are within this distance of the visible area, so that they are ready when the user
 * scrolls to them.
 */
const MARGIN = '200px'
const visibilityListeners = new WeakMap<Element, (visible: boolean) => void>()
let observer: IntersectionObserver | null = null

export function observeVisibility(element: Element, listener: (visible: boolean) => void): () => void {
  if (typeof IntersectionObserver === 'undefined') {
    listener(true)
    return () => {}
  }
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) visibilityListeners.get(target)?.(isIntersecting)
    },
    { rootMargin: MARGIN },
  )
  visibilityListeners.set(element, listener)
  observer.observe(element)
  return () => {
    visibilityListeners.delete(element)
    observer?.unobserve(element)
  }
}

/**
 * Returns `light` or `dark` if all visible pixels of an image are light or dark. Such an image may need another
 * background to be visible.
 */
export function imageTone({ pixels }: Pick<EnginePixels, 'pixels'>): 'light' | 'dark' | 'mixed' {
  let [lightest, darkest] = [0, 255]
  for (let at = 0; at < pixels.length; at += 4) {
    if (pixels[at + 3]! < 128) continue
    const light = pixels[at]! * 0.3 + pixels[at + 1]! * 0.59 + pixels[at + 2]! * 0.11
    lightest = Math.max(lightest, light)
    darkest = Math.min(darkest, light)
    if (lightest > 70 && darkest < 210) return 'mixed'
  }
  // no pixel is visible
  if (lightest < darkest) return 'mixed'
  return darkest >= 210 ? 'light' : 'dark'
}

/**
 * Draws a component's thumbnail on a canvas element and keeps it up to date while the element is in view. `maxSize` is
 * the length of the longer side in device pixels.
 */
export function useAssetThumbnail(
  ed: WithEngine,
  canvas: HTMLCanvasElement | null,
  nodeId: string | null,
  maxSize: number,
): void {
  const shown = useRef<EnginePixels | null>(null)
  useEffect(() => {
    const thumbnails = thumbnailsOf(ed)
    if (!canvas || !nodeId || !thumbnails.available || maxSize <= 0) return
    shown.current = null
    let cancel: (() => void) | null = null
    let unwatch: (() => void) | null = null
    const paint = (image: EnginePixels | null) => {
      if (!image || image === shown.current) return
      shown.current = image
      canvas.width = image.width
      canvas.height = image.height
      canvas.getContext('2d')?.putImageData(new ImageData(image.pixels, image.width), 0, 0)
      canvas.dataset.drawn = ''
      canvas.dataset.tone = imageTone(image)
    }
    const show = () => {
      cancel?.()
      const kept = thumbnails.getCached(nodeId, maxSize)
      if (kept) paint(kept.image)
      cancel = !kept || kept.stale ? thumbnails.request(nodeId, maxSize, paint) : null
    }
    const stop = () => {
      unwatch?.()
      cancel?.()
      unwatch = cancel = null
    }
    const hidden = observeVisibility(canvas.parentElement ?? canvas, (isVisible) => {
      stop()
      if (!isVisible) return
      unwatch = thumbnails.watch(nodeId, show)
      show()
    })
    return () => {
      hidden()
      stop()
    }
  }, [ed, canvas, nodeId, maxSize])
}
