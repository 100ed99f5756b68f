import { existsSync, type FSWatcher, watch } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { FontFaceEntry } from '../../shared/fonts/face.ts'
import { compareByWeight } from '../../shared/fonts/match.ts'
import { writeFileAtomically } from './file-access.ts'
import { parseFontFile } from './font-file.ts'

export interface FontFolder {
  path: string
  source: 'system' | 'user'
}

/** The location of a font: its file, and its index if that file is a collection. */
export interface FontLocation {
  path: string
  index: number
}

export const FONT_FILE = /\.(?:ttf|otf|ttc|otc)$/i

const MAX_FOLDER_DEPTH = 8
const CACHE_VERSION = 2
const QUIET_MS = 600

/** Returns the folders in which the operating system stores fonts. */
export function systemFontFolders(
  platform = process.platform,
  env = process.env,
  home = homedir(),
): FontFolder[] {
  const folders = (source: 'system' | 'user', ...paths: string[]) => paths.map((path) => ({ path, source }))
  if (platform === 'darwin') {
    return [
      ...folders('system', '/System/Library/Fonts', '/System/Library/AssetsV2'),
      ...folders('user', '/Library/Fonts', join(home, 'Library/Fonts')),
    ]
  }
  if (platform === 'win32') {
    const local = env.LOCALAPPDATA ?? join(home, 'AppData/Local')
    return [
      ...folders('system', join(env.WINDIR ?? 'C:\\Windows', 'Fonts')),
      ...folders('user', join(local, 'Microsoft/Windows/Fonts')),
    ]
  }
  return [
    ...folders('system', '/usr/share/fonts'),
    ...folders('user', '/usr/local/share/fonts', join(home, '.fonts'), join(home, '.local/share/fonts')),
  ]
}

/**
 * Lists the font files in a folder and in up to eight levels of subfolders. All folders that were read are added to
 * `visitedFolders`.
 */
export async function listFontFiles(
  folder: string,
  foundFiles: string[] = [],
  depth = 0,
  visitedFolders: string[] = [],
): Promise<string[]> {
  if (depth > MAX_FOLDER_DEPTH) return foundFiles
  visitedFolders.push(folder)
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  // macOS stores all kinds of downloaded assets in this folder; only some of its subfolders contain fonts.
  const assets = depth === 0 && folder.endsWith('AssetsV2')
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      if (!assets || entry.name.startsWith('com_apple_MobileAsset_Font'))
        await listFontFiles(path, foundFiles, depth + 1, visitedFolders)
    } else if (FONT_FILE.test(entry.name)) foundFiles.push(path)
  }
  return foundFiles
}

interface CachedFile {
  mtimeMs: number
  size: number
  faces: FontFaceEntry[]
}

/** The fonts in a set of folders. A font file is parsed again only if its size or modification time has changed. */
export class InstalledFonts {
  readonly #places = new Map<string, FontLocation>()
  /** The files found by the last scan, by path; null before the first scan */
  #scannedFiles: Record<string, CachedFile> | null = null
  /** All folders that the last scan has read, including subfolders */
  #scannedFolders: readonly string[] = []

  constructor(
    readonly folders: readonly FontFolder[],
    private readonly cacheFile: string,
  ) {}

  place(id: string): FontLocation | undefined {
    return this.#places.get(id)
  }

  registerFonts(path: string, faces: readonly FontFaceEntry[]): void {
    for (const { id, collectionIndex } of faces) this.#places.set(id, { path, index: collectionIndex })
  }

  /**
   * The folders to watch for changes. On Linux they include all subfolders, because the system reports only changes
   * directly in a watched folder there.
   */
  get foldersToWatch(): string[] {
    const own = this.folders.map(({ path }) => path)
    return process.platform === 'linux' ? [...new Set([...own, ...this.#scannedFolders])] : own
  }

  async scan(): Promise<FontFaceEntry[]> {
    const before = (this.#scannedFiles ??= await this.#readCache())
    const after: Record<string, CachedFile> = Object.create(null)
    const faces: FontFaceEntry[] = []
    const below: string[] = []
    let parsed = 0
    for (const { path: folder, source } of this.folders) {
      for (const path of await listFontFiles(folder, [], 0, below)) {
        if (path in after) continue
        try {
          const { mtimeMs, size } = await stat(path)
          const known = Object.hasOwn(before, path) ? before[path] : undefined
          const fresh = known?.mtimeMs === mtimeMs && known.size === size
          const file = fresh ? known : { mtimeMs, size, faces: await parseFontFile(path, source) }
          if (!fresh) parsed++
          after[path] = file
          this.registerFonts(path, file.faces)
          for (const face of file.faces) faces.push({ ...face, written: mtimeMs })
        } catch {
          // Skip files that can't be read.
        }
      }
    }
    this.#scannedFiles = after
    this.#scannedFolders = below
    if (parsed > 0 || Object.keys(before).length !== Object.keys(after).length) {
      await writeFileAtomically(
        this.cacheFile,
        JSON.stringify({ version: CACHE_VERSION, files: after }),
      ).catch(() => {})
    }
    return sortFaces(faces)
  }

  async #readCache(): Promise<Record<string, CachedFile>> {
    try {
      const { version, files } = JSON.parse(await readFile(this.cacheFile, 'utf8'))
      return version === CACHE_VERSION && files && typeof files === 'object' ? files : {}
    } catch {
      return {}
    }
  }
}

const textOrder = new Intl.Collator()

export const sortFaces = (faces: FontFaceEntry[]): FontFaceEntry[] =>
  faces.sort(
    (a, b) => textOrder.compare(a.family, b.family) || compareByWeight(a, b) || compareSourceAndAge(a, b),
  )

/**
 * Sorts fonts of the same name, of which the first is used for drawing. System fonts come first, then the user's own
 * fonts from the newest to the oldest.
 */
const compareSourceAndAge = (a: FontFaceEntry, b: FontFaceEntry) =>
  Number(a.source === 'user') - Number(b.source === 'user') ||
  (a.source === 'user' ? (b.written ?? 0) - (a.written ?? 0) : 0)

/** Returns a text that changes whenever a font is added, removed, renamed or replaced. */
export const signatureOfFonts = (faces: readonly FontFaceEntry[]): string =>
  faces
    .map((face) => [face.id, face.family, face.style, face.weight, face.italic, face.written].join('|'))
    .sort()
    .join('\n')

/** Watches folders for changed fonts. Calls `onChange` after a change, once nothing else has changed for `quietMs`. */
export class FolderWatcher {
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #watchers = new Map<string, FSWatcher>()

  constructor(
    private readonly onChange: () => void,
    private readonly quietMs = QUIET_MS,
  ) {}

  reportSoon = (): void => {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.onChange, this.quietMs)
    this.#timer.unref()
  }

  /**
   * Watches exactly these folders and stops watching others. For a folder that doesn't exist yet, watches the nearest
   * existing parent. Returns whether new folders are watched.
   */
  setWatchedFolders(folders: readonly string[]): boolean {
    const gone = new Set(this.#watchers.keys())
    let added = false
    for (const folder of folders) {
      let [there, awaited] = [folder, '']
      while (!existsSync(there) && dirname(there) !== there)
        [there, awaited] = [dirname(there), basename(there)]
      const key = `${there}\n${awaited}`
      if (gone.delete(key) || this.#watchers.has(key)) continue
      const watcher = this.#watch(there, awaited)
      if (!watcher) continue
      this.#watchers.set(key, watcher)
      added = true
    }
    for (const key of gone) {
      this.#watchers.get(key)?.close()
      this.#watchers.delete(key)
    }
    return added
  }

  #watch(folder: string, awaited: string): FSWatcher | null {
    const recursive = !awaited && process.platform !== 'linux'
    // A name without a dot is assumed to be a subfolder.
    const matters = (name: string) =>
      awaited ? name === awaited : FONT_FILE.test(name) || !name.includes('.')
    try {
      const watcher = watch(folder, { recursive, persistent: false }, (_, name) => {
        if (!name || matters(name)) this.reportSoon()
      })
      watcher.on('error', () => watcher.close())
      return watcher
    } catch {
      // The folder isn't readable, or the system's limit for watched folders is reached.
      return null
    }
  }

  stop(): void {
    clearTimeout(this.#timer)
    for (const watcher of this.#watchers.values()) watcher.close()
    this.#watchers.clear()
  }
}
