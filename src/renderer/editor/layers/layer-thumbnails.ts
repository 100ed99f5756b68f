import type { DocumentChange, EnginePixels } from '../../../../engine/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFileService } from '../file-services.ts'
import { whenIdle } from '../session/scheduling.ts'

/** The longer side of a thumbnail in device pixels. The list of layers shows it at half this size. */
const MAX_THUMBNAIL_SIDE = 64
/** The number of thumbnails that are kept in memory. */
const MAX_CACHED_THUMBNAILS = 400
/** The number of thumbnails to draw before the page gets time for other work. */
const THUMBNAILS_PER_TURN = 4
const IDLE_MS = 200
const MAX_ANCESTORS = 1000

interface CachedThumbnail {
  version: number
  /** Null for a layer that has nothing to show. */
  pixels: EnginePixels | null
}

interface Options {
  render: (id: string, maxSize: number) => EnginePixels | null
  schedule: (run: () => void) => void
  limit?: number
  perFrame?: number
}

/** The thumbnails of layers whose rows are visible. They are drawn a few at a time, while the page is idle. */
export class LayerThumbnails {
  /** The number of thumbnails drawn so far. */
  renderedCount = 0
  /** The drawn thumbnails by layer id. The least recently used one comes first, and is the first to be removed. */
  readonly #cache = new Map<string, CachedThumbnail>()
  readonly #versions = new Map<string, number>()
  readonly #listeners = new Map<string, Set<() => void>>()
  readonly #queue = new Set<string>()
  readonly #options: Required<Options>
  #scheduled = false

  constructor(options: Options) {
    this.#options = { limit: MAX_CACHED_THUMBNAILS, perFrame: THUMBNAILS_PER_TURN, ...options }
  }

  get size(): number {
    return this.#cache.size
  }

  version(id: string): number {
    return this.#versions.get(id) ?? 0
  }

  /**
   * Returns a layer's thumbnail, or undefined if none has been drawn yet. After a change to the layer, the old
   * thumbnail is returned until the new one has been drawn.
   */
  get(id: string): EnginePixels | null | undefined {
    const kept = this.#cache.get(id)
    if (kept) {
      this.#cache.delete(id)
      this.#cache.set(id, kept)
    }
    if (kept?.version !== this.version(id)) this.#enqueue(id)
    return kept?.pixels
  }

  subscribe(id: string, listener: () => void): () => void {
    let set = this.#listeners.get(id)
    if (!set) this.#listeners.set(id, (set = new Set()))
    set.add(listener)
    if (this.#cache.get(id)?.version !== this.version(id)) this.#enqueue(id)
    return () => {
      set.delete(listener)
      if (set.size > 0 || this.#listeners.get(id) !== set) return
      this.#listeners.delete(id)
      this.#queue.delete(id)
    }
  }

  /**
   * Marks the thumbnails of changed layers as outdated. This includes the thumbnails of their ancestors, because they
   * show the changed layers too.
   */
  invalidate(
    changed: readonly string[],
    parentOf: (id: string) => string | null,
    removed: readonly string[] = [],
  ): void {
    const raised = new Set<string>()
    for (const id of changed) {
      let at: string | null = id
      for (let steps = 0; at && !raised.has(at) && steps <= MAX_ANCESTORS; steps++) {
        raised.add(at)
        at = parentOf(at)
      }
    }
    for (const id of raised) this.#versions.set(id, this.version(id) + 1)
    for (const id of removed) {
      this.#cache.delete(id)
      this.#versions.delete(id)
    }
    for (const id of raised) if (this.#listeners.has(id)) this.#enqueue(id)
  }

  /** Discards all thumbnails. Those of visible rows are drawn again. */
  clear(): void {
    this.#cache.clear()
    for (const id of this.#listeners.keys()) this.#enqueue(id)
  }

  #enqueue(id: string) {
    this.#queue.add(id)
    this.#schedule()
  }

  #schedule() {
    if (this.#scheduled) return
    this.#scheduled = true
    this.#options.schedule(() => this.#drawNextThumbnails())
  }

  #drawNextThumbnails() {
    this.#scheduled = false
    const { perFrame, limit, render } = this.#options
    let drawn = 0
    for (const id of [...this.#queue]) {
      if (drawn >= perFrame) break
      this.#queue.delete(id)
      const version = this.version(id)
      if (!this.#listeners.has(id) || this.#cache.get(id)?.version === version) continue
      let pixels: EnginePixels | null = null
      try {
        pixels = render(id, MAX_THUMBNAIL_SIDE)
      } catch {
        // If a thumbnail can't be drawn, the row keeps its icon.
      }
      drawn++
      this.renderedCount++
      this.#cache.delete(id)
      this.#cache.set(id, { version, pixels: pixels?.width && pixels.height ? pixels : null })
      for (const oldest of this.#cache.keys()) {
        if (this.#cache.size <= limit) break
        this.#cache.delete(oldest)
      }
      for (const listener of [...(this.#listeners.get(id) ?? [])]) listener()
    }
    if (this.#queue.size > 0) this.#schedule()
  }
}

export const layerThumbnailsOf = perFileService((ed: EditorController) => {
  const { engine } = ed
  const later = (run: () => void): void =>
    void whenIdle(() => (ed.isUserDragging ? setTimeout(later, IDLE_MS, run) : run()), IDLE_MS)
  const thumbs = new LayerThumbnails({
    render: (node, maxSize) =>
      engine.destroyed ? null : engine.renderNodeThumbnailPixels({ node, maxSize }),
    schedule: later,
  })
  const follow = ({ refs }: Pick<DocumentChange, 'refs'>) => {
    const { nodes } = ed.getTree()
    nodes.prefetch(refs)
    thumbs.invalidate(
      refs.filter((id) => nodes.get(id)),
      (id) => nodes.get(id)?.parent ?? null,
      refs.filter((id) => !nodes.get(id)),
    )
  }
  const offs = [
    engine.on('DOCUMENT_CHANGED', follow),
    engine.on('PEER_CHANGED', follow),
    // When an image has loaded, the layers that show it need a new thumbnail, although none of their fields has
    // changed.
    engine.on('NODES_CHANGED', ({ refs, fieldGroupMask }) => {
      const redrawn = refs.filter((_, index) => fieldGroupMask[index] === 0)
      if (redrawn.length) follow({ refs: redrawn })
    }),
    // If a layer was removed from a frame, the frame isn't listed among the changed layers, but needs a new thumbnail
    // too.
    engine.on('STRUCTURE_CHANGED', ({ parents }) => {
      if (!parents) return thumbs.clear()
      const { nodes } = ed.getTree()
      thumbs.invalidate(parents, (id) => nodes.get(id)?.parent ?? null)
    }),
  ]
  return Object.assign(thumbs, { dispose: () => offs.forEach((off) => void off()) })
})
