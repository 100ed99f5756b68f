import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { FontFaceEntry, FontIndex, GoogleFamily } from '../../shared/fonts/face.ts'
import type { GoogleAddresses } from '../../shared/fonts/google.ts'
import { readFace } from './font-file.ts'
import { GoogleFonts } from './google.ts'
import { FolderWatch, type FontFolder, InstalledFonts, platformFontDirs, signatureOf } from './installed.ts'
import { RareSigns } from './rare-signs.ts'
import { type FontSession, SharedFonts } from './shared.ts'
import { UploadedFonts } from './uploaded.ts'

export interface FontServiceOptions {
  /** Everything fonts keep lies in a folder of it. */
  userData: string
  google: GoogleAddresses
  session?: () => FontSession | null
  /** The system's font folders, unless told otherwise. */
  folders?: readonly FontFolder[]
  fetch?: typeof fetch
  quietMs?: number
}

const CATALOG_PATIENCE_MS = 1000

/** Every font the application can draw with: the answers of the `fonts:*` channels. */
export class FontService {
  readonly installed: InstalledFonts
  readonly uploaded: UploadedFonts
  readonly google: GoogleFonts
  readonly shared: SharedFonts
  /** Hears the version after every change of the index. */
  onChanged: (version: number) => void = () => {}

  readonly #signs = new RareSigns((id) => this.installed.place(id))
  #version = 1
  #index: Promise<FontIndex> | undefined
  /** Of the installed faces the index holds. */
  #signature: string | undefined
  #watch: FolderWatch | undefined
  #rescans: Promise<void> = Promise.resolve()

  constructor(private readonly options: FontServiceOptions) {
    const own = join(options.userData, 'fonts')
    const uploads = join(own, 'uploaded')
    const folders = [...(options.folders ?? platformFontDirs()), { path: uploads, source: 'user' as const }]
    this.installed = new InstalledFonts(folders, join(own, 'installed.json'))
    this.uploaded = new UploadedFonts(uploads, {
      register: (path, faces) => this.installed.register(path, faces),
      changed: () => void this.rescan().catch(() => {}),
    })
    this.google = new GoogleFonts({
      folder: join(own, 'google'),
      addresses: options.google,
      fetch: options.fetch,
    })
    this.shared = new SharedFonts(join(own, 'shared'), options.session ?? (() => null), options.fetch)
    this.google.onChanged = () => this.#changed(undefined)
    this.shared.onChanged = () => {
      const held = this.#index
      const shared = this.shared.list()
      this.#changed(
        held && Promise.all([held, shared]).then(([index, faces]) => ({ ...index, shared: faces })),
      )
    }
  }

  /** The index, built once and kept until something changes. */
  index(): Promise<FontIndex> {
    return this.#index ?? this.#hold(this.installed.scan().then((faces) => this.#indexOf(faces)))
  }

  async #indexOf(faces: FontFaceEntry[]): Promise<FontIndex> {
    this.#signature = signatureOf(faces)
    const [google, shared] = await Promise.all([this.#googleSoon(), this.shared.list()])
    return { version: this.#version, faces, google, shared }
  }

  /** The catalogue, or nothing yet: texts don't wait for a slow network to be drawn in installed fonts. */
  #googleSoon(): Promise<GoogleFamily[]> {
    const catalog = this.google.catalog()
    return new Promise((resolve) => {
      const late = setTimeout(() => {
        resolve([])
        void catalog.then((families) => families.length > 0 && this.google.onChanged())
      }, CATALOG_PATIENCE_MS)
      void catalog.then((families) => {
        clearTimeout(late)
        resolve(families)
      })
    })
  }

  /** The bytes of a face by its id. */
  async read(id: string): Promise<Uint8Array> {
    if (id.startsWith('g:')) return new Uint8Array(await readFile(await this.google.path(id)))
    if (id.startsWith('s:')) return new Uint8Array(await readFile(await this.shared.path(id.slice(2))))
    if (!this.installed.place(id)) await this.index()
    const place = this.installed.place(id)
    if (!place) throw new Error(`fonts: no face ${id}`)
    return readFace(place.path, place.index)
  }

  /** An installed face that has a sign, for texts whose own fonts lack it. */
  async withSign(codePoint: number): Promise<FontFaceEntry | null> {
    const { faces } = await this.index()
    return this.#signs.faceWith(codePoint, faces)
  }

  /** Follows the font folders and the shared fonts. Returns what ends it. */
  watch(): () => void {
    const watch = new FolderWatch(() => void this.rescan().catch(() => {}), this.options.quietMs)
    this.#watch = watch
    watch.follow(this.installed.watched)
    this.index().then(
      () => this.#watch === watch && watch.follow(this.installed.watched),
      () => {},
    )
    void this.shared.refreshAndTell()
    return () => this.stop()
  }

  stop(): void {
    this.#watch?.stop()
    this.#watch = undefined
    this.google.stop()
    this.shared.onChanged = () => {}
  }

  /** Looks through the folders again; views hear of it when a face came or went. */
  rescan(): Promise<void> {
    // one after the other: an older look at the folders never replaces a newer one
    const done = this.#rescans.then(() => this.#rescan())
    this.#rescans = done.catch(() => {})
    return done
  }

  async #rescan(): Promise<void> {
    await this.#index?.catch(() => {})
    const faces = await this.installed.scan()
    // what came into a new folder before it was watched is found by another look
    if (this.#watch?.follow(this.installed.watched)) this.#watch.poke()
    if (signatureOf(faces) === this.#signature) return
    this.#changed(this.#indexOf(faces))
  }

  /** Keeps an index until it fails: whoever asks next has it built anew. */
  #hold(index: Promise<FontIndex>): Promise<FontIndex> {
    this.#index = index
    index.catch(() => {
      if (this.#index === index) this.#index = undefined
    })
    return index
  }

  #changed(index: Promise<FontIndex> | undefined) {
    const version = ++this.#version
    if (index) this.#hold(index.then((built) => ({ ...built, version })))
    else this.#index = undefined
    this.onChanged(version)
  }
}
