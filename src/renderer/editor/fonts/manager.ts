import { signWanted } from '../../../shared/fonts/any-font.ts'
import type { FileFontScope, FontFaceEntry } from '../../../shared/fonts/face.ts'
import {
  type FontFamilyGroup,
  fontKey,
  groupFamilies,
  matchFace,
  styleKey,
} from '../../../shared/fonts/match.ts'
import { BUNDLED_FACES, FALLBACK_FAMILIES } from './bundled.ts'

/** Where faces come from. */
export interface FontSource {
  list(scope: FileFontScope | null): Promise<FontFaceEntry[]>
  read(face: FontFaceEntry): Promise<Uint8Array>
  /** Any face on this computer that has a sign. */
  withSign?(codePoint: number): Promise<FontFaceEntry | null>
  /** Hears when `list` would answer something else. */
  onChanged?(listener: () => void): () => void
}

/** The engine module's side: every engine of a page draws with the same faces. */
export interface FontSink {
  setFallbackFonts(families: readonly string[]): void
  /** A handle, negative for bytes that are no font. */
  fontAdd(bytes: Uint8Array, collectionIndex: number): number
  fontBind(family: string, style: string, handle: number): void
  fontMissing(family: string, style: string): void
}

export interface FontName {
  family: string
  style: string
}

/** After a list that failed. */
const RETRY_MS = 5000

/** What a face's bytes are kept by. */
const fileKey = ({ id, collectionIndex, written = 0 }: FontFaceEntry) => `${id}#${collectionIndex}#${written}`

const requestKey = (family: string, style: string) => `${family}\n${styleKey(style)}`

/** Gives the engine the faces that documents name, or tells it that there are none. One a page. */
export class FontManager {
  /** The engine was given a face that other computers may lack. */
  hasOwnFaces = false
  #sink: FontSink | null = null
  #scope: FileFontScope | null = null
  /** Counts up with each change of the list: a later answer to an earlier question is dropped. */
  #listVersion = 0
  #list: Promise<FontFaceEntry[]> | undefined
  #families: Promise<FontFamilyGroup[]> | undefined
  #following: (() => void) | undefined
  readonly #loads = new Map<string, Promise<number>>()
  /** Everything requested so far, by its key. */
  readonly #asked = new Map<string, FontName>()
  readonly #missing = new Map<string, FontName>()
  /** The faces that the engine draws with, by the keys of their requests. */
  readonly #bound = new Map<string, FontFaceEntry>()
  #pending = 0
  #waiting: (() => void)[] = []
  readonly #changeListeners = new Set<() => void>()
  readonly #listListeners = new Set<() => void>()
  readonly #missingListeners = new Set<() => void>()

  constructor(private source: FontSource) {}

  /** Called by every engine that is created; the first brings the module. */
  attach(sink: FontSink): void {
    if (this.#sink === sink) return
    this.#sink = sink
    sink.setFallbackFonts(FALLBACK_FAMILIES)
    this.request('Inter', 'Regular')
    this.request('Inter', 'Medium')
  }

  /** Asks for a face once; the engine hears the answer. */
  request(family: string, style: string): void {
    const sink = this.#sink
    const key = requestKey(family, style)
    if (!sink || this.#asked.has(key)) return
    this.#asked.set(key, { family, style })
    this.#pending++
    this.#resolve(sink, family, style)
      .catch(() => this.#markMissing(sink, family, style))
      .finally(() => {
        this.#pending--
        for (const listener of [...this.#changeListeners]) listener()
        if (this.#pending === 0) for (const resolve of this.#waiting.splice(0)) resolve()
      })
  }

  async #resolve(sink: FontSink, family: string, style: string): Promise<void> {
    const sign = signWanted(family)
    const face =
      sign === null ? matchFace(await this.list(), family, style) : await this.source.withSign?.(sign)
    if (!face) return this.#markMissing(sink, family, style)
    const handle = await this.#load(sink, face)
    sink.fontBind(family, style, handle)
    this.#bound.set(requestKey(family, style), face)
    this.hasOwnFaces ||= face.source !== 'bundled'
    if (this.#missing.delete(requestKey(family, style))) this.#tellMissing()
  }

  /** Every style of one file shares its load. */
  #load(sink: FontSink, face: FontFaceEntry): Promise<number> {
    const key = fileKey(face)
    const known = this.#loads.get(key)
    if (known) return known
    const load = this.source.read(face).then((bytes) => {
      const handle = sink.fontAdd(bytes, face.collectionIndex)
      if (handle < 0) throw new Error(`not a font: ${face.family} ${face.style}`)
      return handle
    })
    this.#loads.set(key, load)
    load.catch(() => this.#loads.delete(key))
    return load
  }

  #markMissing(sink: FontSink, family: string, style: string) {
    sink.fontMissing(family, style)
    this.#missing.set(requestKey(family, style), { family, style })
    this.#tellMissing()
  }

  #tellMissing() {
    for (const listener of [...this.#missingListeners]) listener()
  }

  /** The fonts that the engine asked for and nobody has. */
  missing(): FontName[] {
    return [...this.#missing.values()].filter(({ family }) => signWanted(family) === null)
  }

  /** The faces that this page's file may use. Never fails. */
  list(): Promise<FontFaceEntry[]> {
    this.#following ??= this.source.onChanged?.(() => this.refresh()) ?? (() => {})
    if (this.#list) return this.#list
    const version = this.#listVersion
    const asked = this.source.list(this.#scope).then(
      // the scope may have changed meanwhile: another file's fonts are none of this one's
      (faces) => (version === this.#listVersion ? faces : this.list()),
      () => {
        // not kept: the next request asks again, and what was missed meanwhile is looked for once more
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

  families(): Promise<FontFamilyGroup[]> {
    this.#families ??= this.list().then(groupFamilies)
    return this.#families
  }

  scope(): FileFontScope | null {
    return this.#scope
  }

  /** The open file's place: its organisation's and team's fonts join the list. */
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
    this.#loads.clear()
    this.#bound.clear()
    for (const [key, name] of this.#asked) this.#missing.set(key, name)
    this.refresh()
  }

  /** The list changed: what was missing is looked for again, and a new version of a font replaces the former. */
  refresh(): void {
    this.#listVersion++
    this.#list = undefined
    this.#families = undefined
    const again = [...this.#missing]
    this.#missing.clear()
    for (const [key, { family, style }] of again) {
      this.#asked.delete(key)
      this.request(family, style)
    }
    void this.#renew()
    for (const listener of [...this.#listListeners]) listener()
    this.#tellMissing()
  }

  /** Binds faces anew whose files were replaced. A font that is gone, perhaps to be written anew, stays bound. */
  async #renew(): Promise<void> {
    if (this.#bound.size === 0) return
    const faces = await this.list()
    for (const [key, face] of this.#bound) {
      const name = this.#asked.get(key)
      const next = name && matchFace(faces, name.family, name.style)
      if (!next || fileKey(next) === fileKey(face)) continue
      if (next.id !== face.id && fontKey(next) !== fontKey(face)) continue
      this.#asked.delete(key)
      this.request(name.family, name.style)
    }
  }

  /** Resolves when no request is being answered. */
  settled(): Promise<void> {
    return this.#pending === 0 ? Promise.resolve() : new Promise((resolve) => this.#waiting.push(resolve))
  }

  /** After every answered request. */
  onChange = listen(this.#changeListeners)
  onListChange = listen(this.#listListeners)
  onMissingChange = listen(this.#missingListeners)
}

const listen =
  (listeners: Set<() => void>) =>
  (listener: () => void): (() => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
