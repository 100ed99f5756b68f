import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { FontFaceEntry, FontIndex, GoogleFamily } from '../../shared/fonts/face.ts'
import type { GoogleFontsUrls } from '../../shared/fonts/google.ts'
import { FallbackFonts } from './fallback-fonts.ts'
import { readFontData } from './font-file.ts'
import { GoogleFonts } from './google-fonts.ts'
import {
  FolderWatcher,
  type FontFolder,
  InstalledFonts,
  signatureOfFonts,
  systemFontFolders,
} from './installed-fonts.ts'
import { type FontSession, SharedFonts } from './shared-fonts.ts'
import { UploadedFonts } from './uploaded-fonts.ts'

export interface FontServiceOptions {
  /** The application's data folder. Fonts and their lists are stored in its subfolder "fonts". */
  userData: string
  google: GoogleFontsUrls
  session?: () => FontSession | null
  /** The system's font folders; defaults to those of the operating system */
  folders?: readonly FontFolder[]
  fetch?: typeof fetch
  quietMs?: number
}

const CATALOG_TIMEOUT_MS = 1000

/**
 * All fonts that the application can draw with: installed, uploaded, shared and Google fonts. Pages use it through the
 * requests in `channels.ts`.
 */
export class FontService {
  readonly installed: InstalledFonts
  readonly uploaded: UploadedFonts
  readonly google: GoogleFonts
  readonly shared: SharedFonts
  /** Called with the new version number after each change of the index */
  onChanged: (version: number) => void = () => {}

  readonly #signs = new FallbackFonts((id) => this.installed.place(id))
  #version = 1
  #index: Promise<FontIndex> | undefined
  /** Signature of the installed fonts in the current index. A rescan compares it to detect changes. */
  #signature: string | undefined
  #watch: FolderWatcher | undefined
  #rescans: Promise<void> = Promise.resolve()

  constructor(private readonly options: FontServiceOptions) {
    const own = join(options.userData, 'fonts')
    const uploads = join(own, 'uploaded')
    const folders = [...(options.folders ?? systemFontFolders()), { path: uploads, source: 'user' as const }]
    this.installed = new InstalledFonts(folders, join(own, 'installed.json'))
    this.uploaded = new UploadedFonts(uploads, {
      register: (path, faces) => this.installed.registerFonts(path, faces),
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

  /** Returns the index of all available fonts. It is built once and kept until fonts change. */
  index(): Promise<FontIndex> {
    return this.#index ?? this.#keepIndex(this.installed.scan().then((faces) => this.#buildIndex(faces)))
  }

  async #buildIndex(faces: FontFaceEntry[]): Promise<FontIndex> {
    this.#signature = signatureOfFonts(faces)
    const [google, shared] = await Promise.all([this.#catalogWithinTimeout(), this.shared.list()])
    return { version: this.#version, faces, google, shared }
  }

  /**
   * Returns the Google catalogue, or an empty list if it takes longer than a second: drawing text in installed fonts
   * must not wait for a slow network. When the catalogue arrives later, the index is rebuilt.
   */
  #catalogWithinTimeout(): Promise<GoogleFamily[]> {
    const catalog = this.google.catalog()
    return new Promise((resolve) => {
      const late = setTimeout(() => {
        resolve([])
        void catalog.then((families) => families.length > 0 && this.google.onChanged())
      }, CATALOG_TIMEOUT_MS)
      void catalog.then((families) => {
        clearTimeout(late)
        resolve(families)
      })
    })
  }

  /** Returns the data of the font with this ID. Google fonts and shared fonts are downloaded if necessary. */
  async read(faceId: string): Promise<Uint8Array> {
    if (faceId.startsWith('g:'))
      return new Uint8Array(await readFile(await this.google.ensureFontFile(faceId)))
    if (faceId.startsWith('s:'))
      return new Uint8Array(await readFile(await this.shared.ensureFontFile(faceId.slice(2))))
    if (!this.installed.place(faceId)) await this.index()
    const place = this.installed.place(faceId)
    if (!place) throw new Error(`fonts: no face ${faceId}`)
    return readFontData(place.path, place.index)
  }

  /** Returns an installed font that has a character, for text whose own fonts lack it. */
  async findFontWithCharacter(codePoint: number): Promise<FontFaceEntry | null> {
    const { faces } = await this.index()
    return this.#signs.findFontWith(codePoint, faces)
  }

  /** Watches the font folders and refreshes the shared fonts. Returns a function that stops watching. */
  startWatching(): () => void {
    const watch = new FolderWatcher(() => void this.rescan().catch(() => {}), this.options.quietMs)
    this.#watch = watch
    watch.setWatchedFolders(this.installed.foldersToWatch)
    this.index().then(
      () => this.#watch === watch && watch.setWatchedFolders(this.installed.foldersToWatch),
      () => {},
    )
    void this.shared.refreshAndNotify()
    return () => this.stop()
  }

  stop(): void {
    this.#watch?.stop()
    this.#watch = undefined
    this.google.stop()
    this.shared.onChanged = () => {}
  }

  /** Scans the font folders again, and notifies the editors if fonts have been added, changed or removed. */
  rescan(): Promise<void> {
    // Scans run one after another, so that an older result never replaces a newer one.
    const done = this.#rescans.then(() => this.#rescan())
    this.#rescans = done.catch(() => {})
    return done
  }

  async #rescan(): Promise<void> {
    await this.#index?.catch(() => {})
    const faces = await this.installed.scan()
    // Fonts may have been added to a new folder before it was watched. Another scan finds them.
    if (this.#watch?.setWatchedFolders(this.installed.foldersToWatch)) this.#watch.reportSoon()
    if (signatureOfFonts(faces) === this.#signature) return
    this.#changed(this.#buildIndex(faces))
  }

  /** Keeps an index for later calls. If building it fails, the next call builds it again. */
  #keepIndex(index: Promise<FontIndex>): Promise<FontIndex> {
    this.#index = index
    index.catch(() => {
      if (this.#index === index) this.#index = undefined
    })
    return index
  }

  #changed(index: Promise<FontIndex> | undefined) {
    const version = ++this.#version
    if (index) this.#keepIndex(index.then((built) => ({ ...built, version })))
    else this.#index = undefined
    this.onChanged(version)
  }
}
