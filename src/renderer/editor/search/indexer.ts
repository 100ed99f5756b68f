/** Keeps the search index up to date with the designs of the open file, while the user isn't active. */
import type { EnginePixels } from '../../../../engine/index.ts'
import { CLIP_DIM, type SearchEntry, type SearchRepository, TEXT_DIM } from '../../../shared/store/index.ts'
import type { Embedder } from './embedder.ts'
import { padToWhiteSquare } from './search-images.ts'
import { DRAWING_SIZE, type SearchSource, type SearchTarget } from './search-source.ts'

/** How long the file must be unchanged before indexing starts, in ms. */
const QUIET_MS = 30_000
/** Pause before the next pass if there are more designs to index, in ms. */
const CONTINUE_MS = 2000
/** Maximum number of designs that one pass draws. Their entries are stored at its end. */
const DESIGNS_PER_PASS = 20
/**
 * If some of a design's images are still loading, the design is tried again later. After this number of attempts it is
 * drawn without them.
 */
const MAX_BUSY_ATTEMPTS = 5
/** Number of failures after which a design isn't tried again until it changes. */
const MAX_FAILURES = 3
/** Maximum number of changed layers to remember. If there are more, all designs are checked again. */
const MAX_CHANGED_LAYERS = 5000
/** Number of changed layers whose designs are looked up at once. With more, the page would stop responding. */
const CHANGED_LAYERS_PER_STEP = 500

/** Suffix of the stored version of a design that was indexed without vectors, because the models were missing. */
const WITHOUT_VECTORS = '-'

/** What one pass of the indexer has done. `left` is the number of designs that remain. */
export interface IndexPassResult {
  indexed: number
  removed: number
  left: number
  skipped?: 'disabled' | 'busy'
}

/** What the indexer needs from the editor, the store and the browser. */
export interface IndexerDependencies {
  source: SearchSource
  repo: Pick<SearchRepository, 'versions' | 'upsert' | 'remove'>
  /** Returns null while the models aren't downloaded. Designs can then only be found by their text. */
  embedder(): Promise<Embedder | null>
  enabled(): Promise<boolean>
  encodePng(image: EnginePixels): Promise<Uint8Array>
  now(): number
  /** Resolves when the user isn't active and the page is idle. */
  whenInactive(): Promise<void>
  log(message: string, error: unknown): void
}

export class SearchIndexer {
  readonly #parts: IndexerDependencies
  /** The versions of designs that were read from or written to the index since the file was opened, by layer id. */
  readonly #checked = new Map<string, string | undefined>()
  readonly #changedDesigns = new Set<string>()
  readonly #changedLayers = new Set<string>()
  /** Whether all designs must be checked again, because it is unknown which have changed. */
  #checksAll = false
  readonly #busy = new Map<string, number>()
  readonly #failures = new Map<string, number>()
  /** Ids of designs that can't be drawn because they have no size. */
  readonly #empty = new Set<string>()
  #timer: ReturnType<typeof setTimeout> | undefined
  #running: Promise<IndexPassResult> | null = null
  #failedPasses = 0
  #stopped = false

  constructor(parts: IndexerDependencies) {
    this.#parts = parts
  }

  start(): void {
    this.#schedule(QUIET_MS)
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
  }

  /** Notes which layers have changed, and schedules a pass. Null means that any layer may have changed. */
  queueChangedLayers(layerIds: readonly string[] | null): void {
    if (!layerIds || this.#changedLayers.size + layerIds.length > MAX_CHANGED_LAYERS) this.#checksAll = true
    else for (const ref of layerIds) this.#changedLayers.add(ref)
    this.#failedPasses = 0
    this.#schedule(QUIET_MS)
  }

  /** Starts a pass, or returns the promise of the pass that is already running. */
  runPass(): Promise<IndexPassResult> {
    if (this.#running) return this.#running
    clearTimeout(this.#timer)
    this.#running = this.#pass().finally(() => {
      this.#running = null
    })
    return this.#running
  }

  /** Starts a new pass after the running one, which may not know about recent changes such as downloaded models. */
  async runNewPass(): Promise<IndexPassResult> {
    await this.#running?.catch(() => {})
    return this.runPass()
  }

  #schedule(ms: number) {
    clearTimeout(this.#timer)
    if (this.#stopped) return
    this.#timer = setTimeout(() => {
      // wait for the pass that is running and start another one, because the running one may have missed the latest
      // changes
      this.runNewPass().catch((error) => {
        this.#parts.log('visual search: indexing failed', error)
        // try again, because the store may have been restarting
        if (++this.#failedPasses < MAX_FAILURES) this.#schedule(QUIET_MS)
      })
    }, ms)
  }

  /** Finds the designs that contain changed layers, so that they are checked again. */
  async #markChangedDesigns() {
    if (this.#checksAll) {
      for (const known of [this.#checked, this.#empty, this.#failures]) known.clear()
      this.#changedLayers.clear()
      this.#checksAll = false
    }
    while (this.#changedLayers.size > 0 && !this.#stopped && !this.#parts.source.closed) {
      const some = [...this.#changedLayers].slice(0, CHANGED_LAYERS_PER_STEP)
      for (const id of this.#parts.source.withAncestors(some)) {
        this.#changedDesigns.add(id)
        this.#empty.delete(id)
        this.#failures.delete(id)
      }
      for (const id of some) this.#changedLayers.delete(id)
      await this.#parts.whenInactive()
    }
  }

  async #pass(): Promise<IndexPassResult> {
    const { source, repo, embedder, enabled, whenInactive } = this.#parts
    const result: IndexPassResult = { indexed: 0, removed: 0, left: 0 }
    if (!(await enabled())) return this.#off(result)
    const models = await embedder()
    const stored = await repo.versions(source.fileKey)
    await whenInactive()
    if (this.#stopped || source.closed) return result
    await this.#markChangedDesigns()
    const targets = await source.listTargets()
    // if the file was closed in the meantime, an empty list doesn't mean that the designs were deleted
    if (this.#stopped || source.closed) return result
    const offered = new Set(targets.map(({ nodeId }) => nodeId))
    const gone = Object.keys(stored).filter((nodeId) => !offered.has(nodeId))
    if (gone.length > 0) await repo.remove(source.fileKey, gone)
    result.removed = gone.length

    const work = targets.filter(({ nodeId }) => {
      if (this.#empty.has(nodeId)) return false
      const version = stored[nodeId]
      const lacksVectors = models && version?.endsWith(WITHOUT_VECTORS) && !this.#hasGivenUp(nodeId)
      // index a design again if its entry in the store isn't the expected one, because a store that crashed may have
      // lost entries
      const isLost = version !== this.#checked.get(nodeId) && !this.#hasGivenUp(nodeId)
      return isLost || lacksVectors || !this.#checked.has(nodeId) || this.#changedDesigns.has(nodeId)
    })
    const entries: SearchEntry[] = []
    let waiting = 0
    for (const [at, target] of work.entries()) {
      // also count designs whose images are still loading, so that the finished ones are stored soon
      if (this.#stopped || entries.length + waiting >= DESIGNS_PER_PASS) {
        result.left = work.length - at
        break
      }
      await whenInactive()
      const made = await this.#createEntry(target, stored[target.nodeId], models)
      if (made === 'busy') waiting++
      else if (made) entries.push(made)
    }
    // store nothing if the user has turned indexing off in the meantime, because this empties the index
    if (entries.length > 0 && !(await enabled())) return this.#off(result)
    if (entries.length > 0) await repo.upsert(entries)
    // Mark the designs as checked only after the store has accepted their entries. Otherwise designs whose entries were
    // refused would never be indexed.
    for (const { doc } of entries) this.#markChecked(doc.nodeId, doc.version)
    result.indexed = entries.length
    if (waiting > 0) result.left++
    this.#failedPasses = 0
    // If something has changed during this pass, `queueChangedLayers` has already scheduled the next one.
    if (this.#changedLayers.size === 0 && !this.#checksAll) {
      if (result.left > 0) this.#schedule(CONTINUE_MS)
      // check again later whether the store still has the entries
      else if (result.indexed > 0) this.#schedule(QUIET_MS)
    }
    return waiting > 0 && entries.length === 0 ? { ...result, skipped: 'busy' } : result
  }

  /**
   * Ends a pass because indexing is turned off. Schedules another one, because pages aren't notified when it is turned
   * on.
   */
  #off(result: IndexPassResult): IndexPassResult {
    this.#schedule(QUIET_MS)
    return { ...result, skipped: 'disabled' }
  }

  #markChecked(nodeId: string, version: string | undefined) {
    this.#checked.set(nodeId, version)
    this.#changedDesigns.delete(nodeId)
  }

  #hasGivenUp(nodeId: string): boolean {
    return (this.#failures.get(nodeId) ?? 0) >= MAX_FAILURES
  }

  #failed(nodeId: string, error: unknown) {
    this.#failures.set(nodeId, (this.#failures.get(nodeId) ?? 0) + 1)
    this.#parts.log(`visual search: ${nodeId} couldn't be indexed`, error)
  }

  /**
   * Creates the index entry of a design. Returns null if the index is up to date or the design can't be drawn, and
   * "busy" if its images are still loading.
   */
  async #createEntry(
    target: SearchTarget,
    stored: string | undefined,
    models: Embedder | null,
  ): Promise<SearchEntry | 'busy' | null> {
    const { source, now, encodePng } = this.#parts
    const { nodeId } = target
    try {
      const version = await source.contentHash(nodeId)
      if (source.closed) return null
      const lacksVectors = models && !this.#hasGivenUp(nodeId)
      if (stored === version || (!lacksVectors && stored === version + WITHOUT_VECTORS)) {
        this.#markChecked(nodeId, stored)
        return null
      }
      const busy = this.#busy.get(nodeId) ?? 0
      const drawing = await source.pixels(nodeId, DRAWING_SIZE, busy >= MAX_BUSY_ATTEMPTS)
      if (source.closed) return null
      if (drawing === 'busy') {
        this.#busy.set(nodeId, busy + 1)
        return 'busy'
      }
      this.#busy.delete(nodeId)
      if (!drawing) {
        this.#empty.add(nodeId)
        this.#markChecked(nodeId, stored)
        return null
      }
      const text = await source.text(nodeId)
      // if the file was closed in the meantime, the text is incomplete
      if (source.closed) return null
      const [vectors, thumb] = await Promise.all([
        models && this.#computeVectors(models, nodeId, drawing, text || target.name),
        encodePng(drawing),
      ])
      const { fileKey, fileName } = source
      return {
        doc: {
          fileKey,
          fileName,
          ...target,
          text,
          modifiedAt: now(),
          version: vectors ? version : version + WITHOUT_VECTORS,
        },
        vectors: vectors ?? { clip: new Float32Array(CLIP_DIM), text: new Float32Array(TEXT_DIM) },
        thumb,
      }
    } catch (error) {
      this.#failed(nodeId, error)
      if (this.#hasGivenUp(nodeId)) this.#markChecked(nodeId, stored)
      return null
    }
  }

  /** Computes the vectors of a design. Returns null if that fails; the design can then only be found by its text. */
  async #computeVectors(models: Embedder, nodeId: string, drawing: EnginePixels, text: string) {
    try {
      const [clip, words] = await Promise.all([models.image(padToWhiteSquare(drawing)), models.text(text)])
      return { clip, text: words }
    } catch (error) {
      this.#failed(nodeId, error)
      return null
    }
  }
}
