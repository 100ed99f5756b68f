import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { FontFaceEntry, FontIndex, GoogleFamily } from '../../shared/fonts/face.ts'
import type { GoogleAddresses } from '../../shared/fonts/google.ts'
import { readFace } from './font-file.ts'
import { GoogleFonts } from './google.ts'
import { type FontFolder, InstalledFonts, platformFontDirs, signatureOf, watchFolders } from './installed.ts'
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

  #version = 1
  #index: Promise<FontIndex> | undefined
  /** Of the installed faces the index holds. */
  #signature: string | undefined
  #stopWatching: (() => void) | undefined

  constructor(private readonly options: FontServiceOptions) {
    const own = join(options.userData, 'fonts')
    const uploads = join(own, 'uploaded')
    const folders = [...(options.folders ?? platformFontDirs()), { path: uploads, source: 'user' as const }]
    this.installed = new InstalledFonts(folders, join(own, 'installed.json'))
    this.uploaded = new UploadedFonts(uploads, (path, faces) => this.installed.register(path, faces))
    this.google = new GoogleFonts({
      folder: join(own, 'google'),
      addresses: options.google,
      fetch: options.fetch,
    })
    this.shared = new SharedFonts(join(own, 'shared'), options.session ?? (() => null), options.fetch)
  }

  /** The index, built once and kept until something changes. */
  index(): Promise<FontIndex> {
    this.#index ??= this.installed.scan().then((faces) => this.#indexOf(faces))
    return this.#index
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

  /** Follows the font folders, the catalogue and the shared fonts. Returns what ends it. */
  watch(): () => void {
    const folders = this.installed.folders.map(({ path }) => path)
    void this.index().catch(() => {})
    this.google.onChanged = () => this.#changed(undefined)
    this.shared.onChanged = () => {
      const held = this.#index
      const shared = this.shared.list()
      this.#changed(
        held && Promise.all([held, shared]).then(([index, faces]) => ({ ...index, shared: faces })),
      )
    }
    void this.shared.refreshAndTell()
    this.#stopWatching = watchFolders(folders, () => void this.rescan().catch(() => {}), {
      quietMs: this.options.quietMs,
    })
    return () => this.stop()
  }

  stop(): void {
    this.#stopWatching?.()
    this.#stopWatching = undefined
    this.google.stop()
    this.shared.onChanged = () => {}
  }

  /** Looks through the folders again; views hear of it when a face came or went. */
  async rescan(): Promise<void> {
    await this.#index?.catch(() => {})
    const faces = await this.installed.scan()
    if (signatureOf(faces) === this.#signature) return
    this.#changed(this.#indexOf(faces))
  }

  #changed(index: Promise<FontIndex> | undefined) {
    const version = ++this.#version
    this.#index = index?.then((built) => ({ ...built, version }))
    this.#index?.catch(() => {
      this.#index = undefined
    })
    this.onChanged(version)
  }
}
