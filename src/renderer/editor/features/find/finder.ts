import { type EngineEvent, FieldGroup, OK } from '../../../../../engine/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isViewOnly, modeOf } from '../../controller/modes.ts'
import type { FindState } from '../../controller/ui-state.ts'
import { revealLayer } from '../../controller/zoom.ts'
import { perFileService } from '../../file-services.ts'
import { createYielder } from '../../session/scheduling.ts'
import { type ReplaceResult, replaceInLayers } from './replace.ts'
import { type FindResult, searchLayers } from './search.ts'
import { readPageInParts, type SearchableLayer } from './searchable-layers.ts'

export interface SearchResults {
  results: readonly FindResult[]
  /** Whether all pages have been searched. */
  done: boolean
}

const NO_RESULTS: SearchResults = { results: [], done: true }
const NOTHING_REPLACED: ReplaceResult = { changed: 0, driven: 0 }
/** Number of layers to search before the page may handle user input again. */
const LAYERS_PER_PART = 1000
/** How often a long search shows its results so far, in ms. */
const PROGRESS_MS = 150
/** For how long the document must stay unchanged, in ms, before the search is repeated. */
const SEARCH_DELAY_MS = 250

/** The layers of a page, cached for searching. */
interface PageRows {
  rows: Promise<SearchableLayer[]>
  /** The complete list, or undefined while it is being read. */
  read?: SearchableLayer[]
}

const CLOSED: FindState = {
  query: '',
  replaceWith: '',
  replace: false,
  types: [],
  at: -1,
  matchCase: false,
  wholeWords: false,
  scope: 'page',
}

/** Searches the document for the Find panel. Updates the results when the query or the document changes. */
export class Finder {
  #searchResults = NO_RESULTS
  /** Number of the latest search. A running search stops when a newer one has started. */
  #search = 0
  #searchKey = ''
  #lastState = CLOSED
  /**
   * The layers in which the user has already replaced matches by `word`, with their new texts. "Replace" skips these
   * layers, because a new text may contain the query again.
   */
  #replaced = { word: '', texts: new Map<string, string>() }
  readonly #pages = new Map<string, PageRows>()
  /** Ids of layers that have changed since the pages were read. Null if all may have changed. */
  #changedLayers: Set<string> | null = new Set()
  #searchTimer: ReturnType<typeof setTimeout> | undefined
  readonly #listeners = new Set<() => void>()
  readonly #offs: (() => void)[]

  constructor(private readonly ed: EditorController) {
    this.#offs = [
      ed.ui.subscribe(() => this.#follow()),
      ed.store.subscribe('page', () => this.#follow()),
      ed.store.subscribe('pages', () => this.#changed()),
      ed.engine.onAny((event) => this.#onEngineEvent(event)),
    ]
    this.#follow()
  }

  dispose(): void {
    this.#search++
    clearTimeout(this.#searchTimer)
    for (const off of this.#offs) off()
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
  readonly get = (): SearchResults => this.#searchResults

  get state(): FindState | null {
    return this.ed.ui.get().find ?? null
  }

  set(patch: Partial<FindState>): void {
    const { state } = this
    if (state) this.ed.ui.set({ find: { ...state, ...patch } })
  }

  /** Increases whenever the user chooses "Find", even if the panel is already open. */
  openCount = 0

  /** Opens the panel with the last search. */
  open(): void {
    const find = { ...(this.state ?? this.#lastState), at: -1 }
    this.ed.ui.set({ railTab: 'file', variablesOpen: false, uiHidden: false, uiMinimized: false, find })
    this.openCount++
    this.#notify()
  }

  close(): void {
    this.ed.ui.set({ find: null })
    this.ed.focusCanvas()
  }

  /** Goes to the next result (1) or the previous one (-1). After the last one follows the first. */
  step(direction: 1 | -1): void {
    const { length } = this.#searchResults.results
    const at = this.state?.at ?? -1
    if (length > 0)
      this.showResult(at < 0 ? (direction > 0 ? 0 : length - 1) : (at + direction + length) % length)
  }

  /** Selects a result and brings it into view. */
  showResult(index: number): void {
    const result = this.#searchResults.results[index]
    if (!result) return
    this.set({ at: index })
    if (this.openPage(result.page)) {
      this.ed.engine.setSelection([result.id])
      revealLayer(this.ed, result.id)
    }
  }

  openPage(page: string): boolean {
    return this.ed.store.page === page || this.ed.engine.setCurrentPage(page) === OK
  }

  get canReplace(): boolean {
    return !isViewOnly(this.ed) && modeOf(this.ed) !== 'dev'
  }

  /**
   * Replaces the matches in the current result's text, and goes to the next one. If no result is current yet, only goes
   * to the first.
   */
  replaceAndShowNext(): ReplaceResult {
    const { state } = this
    if (!state) return NOTHING_REPLACED
    if (state.replaceWith !== this.#replaced.word)
      this.#replaced = { word: state.replaceWith, texts: new Map() }
    const { texts } = this.#replaced
    const result = this.#searchResults.results[state.at]
    const replaced = result?.inText ? replaceInLayers(this.ed, state, [result]) : NOTHING_REPLACED
    const { changed } = replaced
    let from = state.at + 1
    if (result && changed > 0) {
      const text = this.#textOf(result.id)
      texts.set(result.id, text)
      // Replacing text in a component also changes its instances, so mark their texts as replaced, too.
      for (const { id, label, inText } of this.#searchResults.results)
        if (inText && label === result.label && this.#textOf(id) === text) texts.set(id, text)
      const isOpen = ({ id }: FindResult) => !texts.has(id)
      // Replaced texts are removed from the list, so the next result moves to this position.
      from = this.#searchResults.results.slice(0, state.at).filter(isOpen).length
      this.#setResults({ ...this.#searchResults, results: this.#searchResults.results.filter(isOpen) })
    }
    const { results } = this.#searchResults
    const isLeft = ({ id, inText }: FindResult) =>
      inText && (!texts.has(id) || texts.get(id) !== this.#textOf(id))
    const next = results.findIndex((each, i) => i >= from && isLeft(each))
    this.showResult(next < 0 ? results.findIndex(isLeft) : next)
    return replaced
  }

  #textOf(id: string): string {
    return this.ed.engine.readNode(id, { fields: ['textData'] })?.textData?.characters ?? ''
  }

  replaceAll(): ReplaceResult {
    return this.state ? replaceInLayers(this.ed, this.state, this.#searchResults.results) : NOTHING_REPLACED
  }

  /** Returns the layers of a page for searching. They are cached until some of them change. */
  #readPage(page: string): Promise<SearchableLayer[]> {
    const known = this.#pages.get(page)
    if (known) return known.rows
    const read = async () => {
      const pause = createYielder()
      const rows: SearchableLayer[] = []
      for (const part of readPageInParts(this.ed, page)) {
        for (const row of part) rows.push(row)
        await pause()
        if (this.ed.engine.destroyed) break
      }
      kept.read = rows
      return rows
    }
    const kept: PageRows = { rows: Promise.resolve([]) }
    this.#pages.set(page, kept)
    kept.rows = read()
    return kept.rows
  }

  #onEngineEvent(event: EngineEvent): void {
    if (event.type === 'DOCUMENT_CHANGED' || event.type === 'PEER_CHANGED') return this.#changed()
    if (this.#pages.size === 0) return
    if (event.type === 'STRUCTURE_CHANGED') {
      if (event.parents) for (const id of event.parents) this.#changedLayers?.add(id)
      else this.#changedLayers = null
    } else if (event.type === 'NODES_CHANGED') {
      const { refs, fieldGroupMask } = event
      // Ignore layers that were only moved. Their position isn't searched, and a drag reports it in every frame.
      refs.forEach(
        (id, i) => void (fieldGroupMask[i]! & ~FieldGroup.GEOMETRY && this.#changedLayers?.add(id)),
      )
    }
  }

  /** Removes pages from the cache if something on them has changed. */
  #discardChangedPages(): void {
    const changes = this.#changedLayers
    this.#changedLayers = new Set()
    const there = new Set(this.ed.store.pages.map(({ guid }) => guid))
    for (const [page, { read }] of this.#pages)
      if (
        !there.has(page) ||
        !changes ||
        !read ||
        changes.has(page) ||
        read.some(({ id }) => changes.has(id))
      )
        this.#pages.delete(page)
  }

  #follow(): void {
    const { state } = this
    if (state) this.#lastState = state
    const asked = state
      ? JSON.stringify([
          state.query,
          state.matchCase,
          state.wholeWords,
          state.types,
          state.scope === 'page' ? this.ed.store.page : '',
        ])
      : ''
    if (asked === this.#searchKey) return
    this.#searchKey = asked
    this.#replaced.texts.clear()
    if (!asked) this.#pages.clear()
    void this.#run(true)
  }

  #changed(): void {
    if (!this.#searchKey) return
    clearTimeout(this.#searchTimer)
    this.#searchTimer = setTimeout(() => {
      this.#discardChangedPages()
      void this.#run(false)
    }, SEARCH_DELAY_MS)
  }

  /**
   * Runs the search. If `fresh` is true, results are shown as they are found. Otherwise, the old ones stay visible
   * until the search is complete.
   */
  async #run(fresh: boolean): Promise<void> {
    const search = ++this.#search
    const { state, ed } = this
    if (!state?.query) return this.#setResults(NO_RESULTS)
    const pages = state.scope === 'page' ? [ed.store.page] : ed.store.pages.map(({ guid }) => guid)
    // Clear the old results, because they belong to another query.
    if (fresh) this.#setResults({ results: [], done: false })
    const results: FindResult[] = []
    let told = performance.now()
    const pause = createYielder()
    for (const page of pages) {
      const rows = await this.#readPage(page)
      for (let at = 0; at < rows.length; at += LAYERS_PER_PART) {
        await pause()
        if (search !== this.#search) return
        results.push(...searchLayers(rows.slice(at, at + LAYERS_PER_PART), state.query, state))
        if (!fresh || performance.now() - told < PROGRESS_MS) continue
        this.#setResults({ results: [...results], done: false })
        told = performance.now()
      }
    }
    if (search !== this.#search) return
    this.#setResults({ results, done: true })
  }

  #setResults(found: SearchResults): void {
    if (found === this.#searchResults) return
    const at = this.state?.at ?? -1
    const current = this.#searchResults.results[at]?.id
    this.#searchResults = found
    if (current) this.set({ at: found.results.findIndex(({ id }) => id === current) })
    this.#notify()
  }

  #notify() {
    for (const listener of [...this.#listeners]) listener()
  }
}

export const finderOf = perFileService((ed: EditorController) => new Finder(ed))
