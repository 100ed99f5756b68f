import type { FileFontScope, FontFaceEntry } from '../../../shared/fonts/face.ts'
import { characterOfFallbackFamily } from '../../../shared/fonts/fallback-family.ts'
import {
  type FontFamilyGroup,
  fontKey,
  groupFacesByFamily,
  matchFace,
  normalizeStyleName,
} from '../../../shared/fonts/match.ts'
import { BUNDLED_FACES, FALLBACK_FAMILIES } from './bundled.ts'

/** Lists the available fonts and reads their files. */
export interface FontSource {
  list(scope: FileFontScope | null): Promise<FontFaceEntry[]>
  read(face: FontFaceEntry): Promise<Uint8Array>
  /** Finds any installed font that contains a character. */
  withSign?(codePoint: number): Promise<FontFaceEntry | null>
  /**
   * Calls the listener whenever the list of available fonts has changed. Returns a function that removes the listener.
   */
  onChanged?(listener: () => void): () => void
}

/** The engine module's functions for fonts. All engines of a page share the module, and therefore its fonts. */
export interface EngineFonts {
  setFallbackFonts(families: readonly string[]): void
  /** Returns a handle for the font, or a negative number if the bytes aren't a font. */
  fontAdd(bytes: Uint8Array, collectionIndex: number): number
  fontBind(family: string, style: string, handle: number): void
  fontMissing(family: string, style: string): void
}

export interface FontName {
  family: string
  style: string
}

/** How long to wait before requesting the font list again if it couldn't be loaded, in ms. */
const RETRY_MS = 5000

/** Returns a key for a font file. The key changes when the file is replaced, so that the new file is loaded. */
const fontFileKey = ({ id, collectionIndex, written = 0 }: FontFaceEntry) =>
  `${id}#${collectionIndex}#${written}`

const requestKey = (family: string, style: string) => `${family}\n${normalizeStyleName(style)}`

/**
 * Provides the engine with the fonts that documents use, and reports which ones are missing. A page has one font
 * manager.
 */
export class FontManager {
  /** Whether the engine uses fonts that other devices may not have. */
  usesNonBundledFonts = false
  #engineFonts: EngineFonts | null = null
  #scope: FileFontScope | null = null
  /** Increases whenever the font list becomes outdated. Responses to earlier requests are then ignored. */
  #listVersion = 0
  #list: Promise<FontFaceEntry[]> | undefined
  #families: Promise<FontFamilyGroup[]> | undefined
  #following: (() => void) | undefined
  readonly #loadsByFile = new Map<string, Promise<number>>()
  /** All fonts requested so far, by `requestKey`. */
  readonly #requested = new Map<string, FontName>()
  readonly #missing = new Map<string, FontName>()
  /** The faces that the engine draws with, by `requestKey`. */
  readonly #bound = new Map<string, FontFaceEntry>()
  #pending = 0
  #settledListeners: (() => void)[] = []
  readonly #changeListeners = new Set<() => void>()
  readonly #listListeners = new Set<() => void>()
  readonly #missingListeners = new Set<() => void>()

  constructor(private source: FontSource) {}

  /** Connects the engine module. This is called for every new engine, but only the first call has an effect. */
  attach(engine: EngineFonts): void {
    if (this.#engineFonts === engine) return
    this.#engineFonts = engine
    engine.setFallbackFonts(FALLBACK_FAMILIES)
    this.request('Inter', 'Regular')
    this.request('Inter', 'Medium')
  }

  /** Loads a font for the engine, unless it was requested before. If the font doesn't exist, the engine is notified. */
  request(family: string, style: string): void {
    const sink = this.#engineFonts
    const key = requestKey(family, style)
    if (!sink || this.#requested.has(key)) return
    this.#requested.set(key, { family, style })
    this.#pending++
    this.#findAndBind(sink, family, style)
      .catch(() => this.#markMissing(sink, family, style))
      .finally(() => {
        this.#pending--
        for (const listener of [...this.#changeListeners]) listener()
        if (this.#pending === 0) for (const resolve of this.#settledListeners.splice(0)) resolve()
      })
  }

  async #findAndBind(sink: EngineFonts, family: string, style: string): Promise<void> {
    const sign = characterOfFallbackFamily(family)
    const face =
      sign === null ? matchFace(await this.list(), family, style) : await this.source.withSign?.(sign)
    if (!face) return this.#markMissing(sink, family, style)
    const handle = await this.#load(sink, face)
    sink.fontBind(family, style, handle)
    this.#bound.set(requestKey(family, style), face)
    this.usesNonBundledFonts ||= face.source !== 'bundled'
    if (this.#missing.delete(requestKey(family, style))) this.#notifyMissing()
  }

  /** Loads a font file into the engine. If several faces are in the same file, it is loaded only once. */
  #load(sink: EngineFonts, face: FontFaceEntry): Promise<number> {
    const key = fontFileKey(face)
    const known = this.#loadsByFile.get(key)
    if (known) return known
    const load = this.source.read(face).then((bytes) => {
      const handle = sink.fontAdd(bytes, face.collectionIndex)
      if (handle < 0) throw new Error(`not a font: ${face.family} ${face.style}`)
      return handle
    })
    this.#loadsByFile.set(key, load)
    load.catch(() => this.#loadsByFile.delete(key))
    return load
  }

  #markMissing(sink: EngineFonts, family: string, style: string) {
    sink.fontMissing(family, style)
    this.#missing.set(requestKey(family, style), { family, style })
    this.#notifyMissing()
  }

  #notifyMissing() {
    for (const listener of [...this.#missingListeners]) listener()
  }

  /**
   * Returns the fonts that were requested but not found. This leaves out the engine's requests for any font that has a
   * certain character.
   */
  missing(): FontName[] {
    return [...this.#missing.values()].filter(({ family }) => characterOfFallbackFamily(family) === null)
  }

  /**
   * Returns the fonts that the open file may use. If the list can't be loaded, only returns the fonts that ship with
   * the application.
   */
  list(): Promise<FontFaceEntry[]> {
    this.#following ??= this.source.onChanged?.(() => this.refresh()) ?? (() => {})
    if (this.#list) return this.#list
    const version = this.#listVersion
    const asked = this.source.list(this.#scope).then(
      // If the list became outdated in the meantime, for example because another file was opened, load it again.
      (faces) => (version === this.#listVersion ? faces : this.list()),
      () => {
        // Forget the failed request, so that the next call tries again. After a while, `refresh` also loads the list
        // again and requests missing fonts.
        if (version === this.#listVersion) {
          this.#list = undefined
          this.#families = undefined
          setTimeout(() => version === this.#listVersion && this.refresh(), RETRY_MS)
        }
        return [...BUNDLED_FACES]
      },
    )
    this.#list = asked
    return asked
  }

  listFamilies(): Promise<FontFamilyGroup[]> {
    this.#families ??= this.list().then(groupFacesByFamily)
    return this.#families
  }

  scope(): FileFontScope | null {
    return this.#scope
  }

  /** Sets the organisation and team of the open file. The list then includes the fonts that are shared there. */
  setScope(scope: FileFontScope | null): void {
    const before = this.#scope
    this.#scope = scope && { ...scope }
    if (before?.orgId !== scope?.orgId || before?.teamId !== scope?.teamId) this.refresh()
    else if (before?.orgName !== scope?.orgName) for (const listener of [...this.#listListeners]) listener()
  }

  setSource(source: FontSource): void {
    this.#following?.()
    this.#following = undefined
    this.source = source
    this.#loadsByFile.clear()
    this.#bound.clear()
    for (const [key, name] of this.#requested) this.#missing.set(key, name)
    this.refresh()
  }

  /**
   * Reloads the list of fonts after it has changed. Missing fonts are requested again, and fonts whose files were
   * replaced are updated.
   */
  refresh(): void {
    this.#listVersion++
    this.#list = undefined
    this.#families = undefined
    const again = [...this.#missing]
    this.#missing.clear()
    for (const [key, { family, style }] of again) {
      this.#requested.delete(key)
      this.request(family, style)
    }
    void this.#rebindReplacedFonts()
    for (const listener of [...this.#listListeners]) listener()
    this.#notifyMissing()
  }

  /**
   * Loads fonts again if their files were replaced. If a file is missing, its font stays in use, because the file may
   * be in the middle of being replaced.
   */
  async #rebindReplacedFonts(): Promise<void> {
    if (this.#bound.size === 0) return
    const faces = await this.list()
    for (const [key, face] of this.#bound) {
      const name = this.#requested.get(key)
      const next = name && matchFace(faces, name.family, name.style)
      if (!next || fontFileKey(next) === fontFileKey(face)) continue
      if (next.id !== face.id && fontKey(next) !== fontKey(face)) continue
      this.#requested.delete(key)
      this.request(name.family, name.style)
    }
  }

  /** Resolves when every requested font is loaded or known to be missing. */
  whenSettled(): Promise<void> {
    return this.#pending === 0
      ? Promise.resolve()
      : new Promise((resolve) => this.#settledListeners.push(resolve))
  }

  /** Calls a listener after each requested font was loaded or found to be missing. */
  onChange = listenerRegistrar(this.#changeListeners)
  onListChange = listenerRegistrar(this.#listListeners)
  onMissingChange = listenerRegistrar(this.#missingListeners)
}

const listenerRegistrar =
  (listeners: Set<() => void>) =>
  (listener: () => void): (() => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
