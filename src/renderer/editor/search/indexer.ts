/** Keeps the designs of an open file in the search index, while nobody needs the page. */
import type { EnginePixels } from '../../../../engine/index.ts'
import { CLIP_DIM, type SearchEntry, type SearchRepository, TEXT_DIM } from '../../../shared/store/index.ts'
import type { Embedder } from './embedder.ts'
import { squareOnWhite } from './pictures.ts'
import { DRAWING_SIZE, type SearchSource, type SearchTarget } from './source.ts'

/** Without changes, before a pass begins. */
const QUIET_MS = 30_000
/** Between the passes of a file with much to do. */
const CONTINUE_MS = 2000
const LAYERS_A_PASS = 20
/** After so many answers that something is still on its way, a layer is drawn as it is. */
const BUSY_PASSES = 5
/** What fails so often is left alone until it changes. */
const MOST_FAILURES = 3
/** More changed layers than this, and everything is looked at again. */
const MOST_TOUCHED = 5000
/** Changed layers whose designs are looked for in one go: more of them would hold up the page. */
const TOUCHED_AT_ONCE = 500

/** Behind the version of a layer whose vectors are missing, for want of the models. */
const UNEMBEDDED = '-'

export interface IndexPassResult {
  indexed: number
  removed: number
  left: number
  skipped?: 'disabled' | 'busy'
}

export interface IndexerParts {
  source: SearchSource
  repo: Pick<SearchRepository, 'versions' | 'upsert' | 'remove'>
  /** Null without the models: names are searched then. */
  embedder(): Promise<Embedder | null>
  enabled(): Promise<boolean>
  encodePng(image: EnginePixels): Promise<Uint8Array>
  now(): number
  /** Resolves when nobody's hands are busy in the page. */
  rest(): Promise<void>
  log(message: string, error: unknown): void
}

export class SearchIndexer {
  readonly #parts: IndexerParts
  /** The versions that were found or stored since the file was opened. */
  readonly #checked = new Map<string, string | undefined>()
  readonly #dirty = new Set<string>()
  readonly #touched = new Set<string>()
  /** Nobody knows what changed. */
  #allTouched = false
  readonly #busy = new Map<string, number>()
  readonly #failures = new Map<string, number>()
  /** There is nothing to see of them. */
  readonly #empty = new Set<string>()
  #timer: ReturnType<typeof setTimeout> | undefined
  #running: Promise<IndexPassResult> | null = null
  #failedPasses = 0
  #stopped = false

  constructor(parts: IndexerParts) {
    this.#parts = parts
  }

  start(): void {
    this.#schedule(QUIET_MS)
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
  }

  /** These layers changed; null when nobody knows which. */
  touch(refs: readonly string[] | null): void {
    if (!refs || this.#touched.size + refs.length > MOST_TOUCHED) this.#allTouched = true
    else for (const ref of refs) this.#touched.add(ref)
    this.#failedPasses = 0
    this.#schedule(QUIET_MS)
  }

  /** At most one pass runs at a time; whoever asks meanwhile gets that one. */
  runNow(): Promise<IndexPassResult> {
    if (this.#running) return this.#running
    clearTimeout(this.#timer)
    this.#running = this.#pass().finally(() => {
      this.#running = null
    })
    return this.#running
  }

  /** A pass that begins from now on: one under way may not know of what is new, such as the models. */
  async runAnew(): Promise<IndexPassResult> {
    await this.#running?.catch(() => {})
    return this.runNow()
  }

  #schedule(ms: number) {
    clearTimeout(this.#timer)
    if (this.#stopped) return
    this.#timer = setTimeout(() => {
      // what changed during a pass needs one of its own
      this.runAnew().catch((error) => {
        this.#parts.log('visual search: indexing failed', error)
        // such as a store that started again
        if (++this.#failedPasses < MOST_FAILURES) this.#schedule(QUIET_MS)
      })
    }, ms)
  }

  /** What changed lies in designs that have to be looked at again. */
  async #followTouched() {
    if (this.#allTouched) {
      for (const known of [this.#checked, this.#empty, this.#failures]) known.clear()
      this.#touched.clear()
      this.#allTouched = false
    }
    while (this.#touched.size > 0 && !this.#stopped && !this.#parts.source.closed) {
      const some = [...this.#touched].slice(0, TOUCHED_AT_ONCE)
      for (const id of this.#parts.source.chain(some)) {
        this.#dirty.add(id)
        this.#empty.delete(id)
        this.#failures.delete(id)
      }
      for (const id of some) this.#touched.delete(id)
      await this.#parts.rest()
    }
  }

  async #pass(): Promise<IndexPassResult> {
    const { source, repo, embedder, enabled, rest } = this.#parts
    const result: IndexPassResult = { indexed: 0, removed: 0, left: 0 }
    if (!(await enabled())) return this.#off(result)
    const models = await embedder()
    const stored = await repo.versions(source.fileKey)
    await rest()
    if (this.#stopped || source.closed) return result
    await this.#followTouched()
    const targets = await source.targets()
    // nothing was found in a file that closes, which says nothing about what it holds
    if (this.#stopped || source.closed) return result
    const offered = new Set(targets.map(({ nodeId }) => nodeId))
    const gone = Object.keys(stored).filter((nodeId) => !offered.has(nodeId))
    if (gone.length > 0) await repo.remove(source.fileKey, gone)
    result.removed = gone.length

    const work = targets.filter(({ nodeId }) => {
      if (this.#empty.has(nodeId)) return false
      const version = stored[nodeId]
      const lacksVectors = models && version?.endsWith(UNEMBEDDED) && !this.#gaveUp(nodeId)
      // a store that ended before it had written knows less than it was told
      const isLost = version !== this.#checked.get(nodeId) && !this.#gaveUp(nodeId)
      return isLost || lacksVectors || !this.#checked.has(nodeId) || this.#dirty.has(nodeId)
    })
    const entries: SearchEntry[] = []
    let waiting = 0
    for (const [at, target] of work.entries()) {
      // those that wait for their pictures count too: what is ready is stored before all of them were asked
      if (this.#stopped || entries.length + waiting >= LAYERS_A_PASS) {
        result.left = work.length - at
        break
      }
      await rest()
      const made = await this.#entryFor(target, stored[target.nodeId], models)
      if (made === 'busy') waiting++
      else if (made) entries.push(made)
    }
    // somebody may have turned it off meanwhile, which empties the index
    if (entries.length > 0 && !(await enabled())) return this.#off(result)
    if (entries.length > 0) await repo.upsert(entries)
    // not before: what the store refused would never be found
    for (const { doc } of entries) this.#settled(doc.nodeId, doc.version)
    result.indexed = entries.length
    if (waiting > 0) result.left++
    this.#failedPasses = 0
    // a change meanwhile wants its quiet first
    if (this.#touched.size === 0 && !this.#allTouched) {
      if (result.left > 0) this.#schedule(CONTINUE_MS)
      // whether it was kept
      else if (result.indexed > 0) this.#schedule(QUIET_MS)
    }
    return waiting > 0 && entries.length === 0 ? { ...result, skipped: 'busy' } : result
  }

  /** No page hears of the switch: it is looked at again. */
  #off(result: IndexPassResult): IndexPassResult {
    this.#schedule(QUIET_MS)
    return { ...result, skipped: 'disabled' }
  }

  #settled(nodeId: string, version: string | undefined) {
    this.#checked.set(nodeId, version)
    this.#dirty.delete(nodeId)
  }

  #gaveUp(nodeId: string): boolean {
    return (this.#failures.get(nodeId) ?? 0) >= MOST_FAILURES
  }

  #failed(nodeId: string, error: unknown) {
    this.#failures.set(nodeId, (this.#failures.get(nodeId) ?? 0) + 1)
    this.#parts.log(`visual search: ${nodeId} couldn't be indexed`, error)
  }

  /** Null for a layer that is stored as it is, or can't be. */
  async #entryFor(
    target: SearchTarget,
    stored: string | undefined,
    models: Embedder | null,
  ): Promise<SearchEntry | 'busy' | null> {
    const { source, now, encodePng } = this.#parts
    const { nodeId } = target
    try {
      const version = await source.version(nodeId)
      if (source.closed) return null
      const lacksVectors = models && !this.#gaveUp(nodeId)
      if (stored === version || (!lacksVectors && stored === version + UNEMBEDDED)) {
        this.#settled(nodeId, stored)
        return null
      }
      const busy = this.#busy.get(nodeId) ?? 0
      const drawing = await source.pixels(nodeId, DRAWING_SIZE, busy >= BUSY_PASSES)
      if (source.closed) return null
      if (drawing === 'busy') {
        this.#busy.set(nodeId, busy + 1)
        return 'busy'
      }
      this.#busy.delete(nodeId)
      if (!drawing) {
        this.#empty.add(nodeId)
        this.#settled(nodeId, stored)
        return null
      }
      const text = await source.text(nodeId)
      // the rest of it can't be read any more
      if (source.closed) return null
      const [vectors, thumb] = await Promise.all([
        models && this.#embed(models, nodeId, drawing, text || target.name),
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
          version: vectors ? version : version + UNEMBEDDED,
        },
        vectors: vectors ?? { clip: new Float32Array(CLIP_DIM), text: new Float32Array(TEXT_DIM) },
        thumb,
      }
    } catch (error) {
      this.#failed(nodeId, error)
      if (this.#gaveUp(nodeId)) this.#settled(nodeId, stored)
      return null
    }
  }

  /** Null when the models fail: the layer is found by its name meanwhile. */
  async #embed(models: Embedder, nodeId: string, drawing: EnginePixels, text: string) {
    try {
      const [clip, words] = await Promise.all([models.image(squareOnWhite(drawing)), models.text(text)])
      return { clip, text: words }
    } catch (error) {
      this.#failed(nodeId, error)
      return null
    }
  }
}
