/*
 * Looks on disk for the catalogue, the files of a family and previews before it asks the network,
 * and stores what it downloads. Callers share one promise for the catalogue; a background refresh
 * replaces it and then calls `onChanged`. A face ID leads to a family folder, from there to the
 * repository's metadata and file, and if that fails to the family's download list. Downloaded
 * fonts must pass `isSfnt` before they are stored, because a server may answer with a web page and
 * status 200.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { FONT_TIMEOUT_MS, type GoogleFamily, isSfnt } from '../../shared/fonts/face.ts'
import {
  type FamilyFile,
  familyFolderName,
  type GoogleFace,
  type GoogleFontsUrls,
  googleStyleName,
  isNameWithoutPath,
  LICENCE_FOLDERS,
  parseCatalog,
  parseGoogleFaceId,
  parseGuardedJson,
  parseMetadataPb,
  pickFontFile,
} from '../../shared/fonts/google.ts'
import { createCallDeduplicator, fileExists, writeFileAtomically } from './file-access.ts'

/**
 * Stored with the catalogue, and a file with another number is ignored. Raise it when the stored
 * form of the families changes, or old files would be read as new ones.
 */
const CATALOG_VERSION = 1
/**
 * A stored catalogue older than a week is still used at once, while a new one is downloaded in the
 * background.
 */
const REFRESH_AGE_MS = 7 * 24 * 3600_000
const RETRY_MS = 60_000
const TIMEOUT_MS = 30_000

export interface GoogleFontsOptions {
  /** The folder for everything that is downloaded */
  folder: string
  addresses: GoogleFontsUrls
  fetch?: typeof fetch
}

/**
 * Stored as files.json in the family's folder. `license` is the repository folder in which the
 * family was found, so later downloads needn't search for it.
 */
interface FamilyFiles {
  license: string
  dir: string
  fonts: FamilyFile[]
}

/**
 * The catalogue of Google Fonts, with the files and previews of its fonts. Each file is downloaded once and kept on
 * disk.
 */
export class GoogleFonts {
  #catalog: Promise<GoogleFamily[]> | undefined
  #refreshing = false
  #retry: ReturnType<typeof setTimeout> | undefined
  /**
   * A download may still fail after `stop`. This flag keeps that failure from starting another
   * timer.
   */
  #stopped = false
  readonly #metadata = createCallDeduplicator<FamilyFiles | null>()
  readonly #downloads = createCallDeduplicator<string>()
  readonly #previews = createCallDeduplicator<Uint8Array>()
  /** Called when a refresh has changed the catalogue */
  onChanged: () => void = () => {}

  constructor(private readonly options: GoogleFontsOptions) {}

  /**
   * Returns the font families in the catalogue. Never fails: without a network and a stored catalogue the list is
   * empty.
   */
  catalog(): Promise<GoogleFamily[]> {
    // The promise is stored before it settles, so calls made meanwhile share one load.
    this.#catalog ??= this.#load()
    return this.#catalog
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#retry)
    this.onChanged = () => {}
  }

  async #load(): Promise<GoogleFamily[]> {
    const kept = await this.#kept()
    if (kept) {
      // The stored families are passed on for comparison, so that an unchanged catalogue isn't
      // announced.
      if (Date.now() - kept.fetchedAt > REFRESH_AGE_MS) void this.#refreshInBackground(kept.families)
      return kept.families
    }
    try {
      return (await this.#downloadCatalog()) ?? []
    } catch {
      // Whoever holds the promise gets the empty list, but the next call of `catalog` loads again.
      // The assignment in `catalog` has already happened by now, because `#load` waits for the
      // disk first.
      this.#catalog = undefined
      this.#retryLater()
      return []
    }
  }

  #retryLater() {
    clearTimeout(this.#retry)
    if (this.#stopped) return
    this.#retry = setTimeout(() => void this.#refreshInBackground(), RETRY_MS)
    // The waiting timer alone must not keep the process running.
    this.#retry.unref()
  }

  get #catalogFile() {
    return join(this.options.folder, 'catalog.json')
  }

  /**
   * Returns null if the file is missing, can't be parsed or has another version. The caller then
   * downloads the catalogue as if none were stored.
   */
  async #kept(): Promise<{ fetchedAt: number; families: GoogleFamily[] } | null> {
    try {
      const kept = JSON.parse(await readFile(this.#catalogFile, 'utf8'))
      return kept.version === CATALOG_VERSION && Array.isArray(kept.families) ? kept : null
    } catch {
      return null
    }
  }

  /** Downloads the catalogue. Returns its families, or undefined if they are the same as `previous`. */
  async #downloadCatalog(previous?: GoogleFamily[]): Promise<GoogleFamily[] | undefined> {
    const answer = await this.#get(this.options.addresses.catalog)
    if (!answer.ok) throw new Error(`google fonts: catalog ${answer.status}`)
    const families = parseCatalog(await answer.text())
    // An empty catalogue counts as a failure, so it can't overwrite a stored one that has
    // families.
    if (families.length === 0) throw new Error('google fonts: empty catalog')
    // If the disk refuses the file, the families are still used until the application ends. The
    // new time is stored even if the families are the same, so the next refresh is due a week
    // later.
    await writeFileAtomically(
      this.#catalogFile,
      JSON.stringify({ version: CATALOG_VERSION, fetchedAt: Date.now(), families }),
    ).catch(() => {})
    return previous && JSON.stringify(previous) === JSON.stringify(families) ? undefined : families
  }

  /**
   * Callers don't wait for this, so failures end here. If there are previous families, they stay
   * in use and no retry is scheduled.
   */
  async #refreshInBackground(previous?: GoogleFamily[]): Promise<void> {
    if (this.#refreshing) return
    this.#refreshing = true
    try {
      const families = await this.#downloadCatalog(previous)
      if (!families) return
      // The new list must be in place before the call, because listeners may ask for the catalogue
      // again at once.
      this.#catalog = Promise.resolve(families)
      this.onChanged()
    } catch {
      // Without a stored catalogue there are no Google fonts at all. Keep trying, because the device may only be
      // offline for now.
      if (!previous) this.#retryLater()
    } finally {
      this.#refreshing = false
    }
  }

  /**
   * The time limit also covers reading the body, not just the wait for the headers.
   */
  #get(address: string, timeoutMs = TIMEOUT_MS): Promise<Response> {
    return (this.options.fetch ?? fetch)(address, { signal: AbortSignal.timeout(timeoutMs) })
  }

  /** Returns the path of a font's file, which is downloaded the first time. */
  ensureFontFile(faceId: string): Promise<string> {
    const face = parseGoogleFaceId(faceId)
    const dir = face && familyFolderName(face.family)
    // The family's name becomes a folder on disk, so an ID such as "g:400:../.." must be refused
    // before any path is built.
    if (!face || !dir) return Promise.reject(new Error(`google fonts: bad id ${faceId}`))
    return this.#downloads(faceId, () => this.#downloadFace(face, dir), true)
  }

  async #downloadFace(face: GoogleFace, dir: string): Promise<string> {
    const { weight, italic, family } = face
    const folder = join(this.options.folder, dir)
    // Any failure here counts as a family without metadata and leads to the download list.
    const metadata = await this.#loadFamilyFiles(dir, folder).catch(() => null)
    const picked = metadata && pickFontFile(metadata.fonts, weight, italic)
    // The name comes from a downloaded file and is joined to a path, so one like
    // "../../escape.ttf" must not get further.
    if (metadata && picked && isNameWithoutPath(picked.filename)) {
      const path = join(folder, picked.filename)
      if (await fileExists(path)) return path
      const { repository } = this.options.addresses
      const address = `${repository}/${metadata.license}/${dir}/${encodeURIComponent(picked.filename)}`
      const bytes = await this.#downloadFontFile(address).catch(() => null)
      if (bytes) return saveFontFile(path, bytes)
    }
    const listed = await this.#downloadFromList(face)
    if (!listed) throw new Error(`google fonts: no file for ${family} ${googleStyleName(weight, italic)}`)
    // Files from the download list have their own subfolder, so they aren't mistaken for
    // repository files of the same name.
    const path = join(folder, 'list', listed.name)
    return (await fileExists(path)) ? path : saveFontFile(path, listed.bytes)
  }

  /**
   * Returns null for an error status or for bytes that aren't a font. A broken connection still
   * rejects.
   */
  async #downloadFontFile(address: string): Promise<Uint8Array | null> {
    const answer = await this.#get(address, FONT_TIMEOUT_MS)
    if (!answer.ok) return null
    const bytes = new Uint8Array(await answer.arrayBuffer())
    return isSfnt(bytes) ? bytes : null
  }

  #loadFamilyFiles(dir: string, folder: string): Promise<FamilyFiles | null> {
    return this.#metadata(dir, async () => {
      const path = join(folder, 'files.json')
      try {
        return JSON.parse(await readFile(path, 'utf8')) as FamilyFiles
      } catch {
        // The list isn't stored yet; download it below.
      }
      // The catalogue's IDs don't tell which licence folder holds a family, so they are tried in
      // turn. A failed request, an error status and metadata without fonts all mean trying the
      // next one.
      for (const license of LICENCE_FOLDERS) {
        const address = `${this.options.addresses.repository}/${license}/${dir}/METADATA.pb`
        const answer = await this.#get(address).catch(() => null)
        const fonts = answer?.ok ? parseMetadataPb(await answer.text()) : []
        if (fonts.length === 0) continue
        const files = { license, dir, fonts }
        await writeFileAtomically(path, JSON.stringify(files)).catch(() => {})
        return files
      }
      return null
    })
  }

  /**
   * Downloads a font that the repository doesn't have. Its URL comes from the list of files in the family's download,
   * which contains a file for each style.
   */
  async #downloadFromList({ family, variable, weight, italic }: GoogleFace) {
    const answer = await this.#get(this.options.addresses.downloads + encodeURIComponent(family))
    if (!answer.ok) return null
    const list = parseGuardedJson(await answer.text()) as
      | { manifest?: { fileRefs?: { filename?: string; url?: string }[] } }
      | undefined
    const files = (list?.manifest?.fileRefs ?? []).filter((file) => file.filename && file.url) as {
      filename: string
      url: string
    }[]
    const slanted = (name: string) => /italic/i.test(name.replace(/^static\//, ''))
    const compact = googleStyleName(weight, italic).toLowerCase().replaceAll(' ', '')
    // Takes the style from the part after the last hyphen: "static/OpenFace-BoldItalic.ttf" gives
    // "BoldItalic", which in lower case equals the `compact` form of "Bold Italic". Files with
    // other extensions give no style.
    const styleOf = (name: string) =>
      /\.(?:ttf|otf)$/i.test(name) &&
      name
        .replace(/\.\w+$/, '')
        .split('-')
        .at(-1)
    // A variable face prefers a variable file with the same slant, and otherwise takes the static
    // file of its style.
    const found =
      (variable &&
        files.find(({ filename }) => filename.includes('VariableFont') && slanted(filename) === italic)) ||
      files.find(({ filename }) => (styleOf(filename) || '').toLowerCase() === compact)
    const name = found?.filename.split(/[/\\]/).at(-1)
    const bytes = found && name && isNameWithoutPath(name) && (await this.#downloadFontFile(found.url))
    return name && bytes ? { name, bytes } : null
  }

  /** Returns a small font that contains only the characters of `text`. Font menus show the family's name in it. */
  loadPreviewFont(family: string, text: string): Promise<Uint8Array> {
    // The line break keeps family and text apart, so that "AB" with "C" and "A" with "BC" get
    // different keys.
    const key = createHash('sha1').update(`${family}\n${text}`).digest('hex').slice(0, 20)
    return this.#previews(
      key,
      async () => {
        const path = join(this.options.folder, 'cache', 'font-previews', `${key}.ttf`)
        const known = await readFile(path).catch(() => null)
        // A stored file that isn't a font is downloaded again and overwritten.
        if (known && isSfnt(known)) return new Uint8Array(known)
        const query = `?family=${encodeURIComponent(family)}&text=${encodeURIComponent(text)}`
        const sheet = await this.#get(this.options.addresses.subset + query)
        if (!sheet.ok) throw new Error(`google fonts: preview ${sheet.status}`)
        // The service answers with a style sheet; the font is behind its first web address, with
        // or without quotes.
        const address = /url\(\s*["']?(https?:[^"')]+)/.exec(await sheet.text())?.[1]
        if (!address) throw new Error('google fonts: no preview')
        const answer = await this.#get(address)
        if (!answer.ok) throw new Error(`google fonts: preview ${answer.status}`)
        const bytes = new Uint8Array(await answer.arrayBuffer())
        if (!isSfnt(bytes)) throw new Error('google fonts: preview not a font')
        await writeFileAtomically(path, bytes).catch(() => {})
        return bytes
      },
      true,
    )
  }
}

/**
 * Unlike the catalogue and previews, a failed write is an error here, because callers get a path
 * and not the bytes.
 */
async function saveFontFile(path: string, bytes: Uint8Array): Promise<string> {
  await writeFileAtomically(path, bytes)
  return path
}
