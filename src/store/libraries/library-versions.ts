import type { AssetVersion, LibraryAsset, LibraryVersion } from '../../shared/store/index.ts'

/** A version of a library, with an index of its assets. */
interface IndexedVersion {
  manifest: LibraryVersion
  assets: Map<string, LibraryAsset>
}

/** Maximum number of libraries whose versions stay in memory. */
const MAX_LIBRARIES = 3

const pairOf = ({ key, versionHash }: AssetVersion) => `${key}@${versionHash}`

/** Reads old versions of libraries when they are needed, and keeps them in memory. */
export class LibraryVersionReader {
  /** The versions that were read, by library and version number. The library used last is at the end. */
  readonly #libraries = new Map<string, Map<number, Promise<IndexedVersion | null>>>()

  constructor(private readonly read: (library: string, version: number) => Promise<LibraryVersion | null>) {}

  /** Returns a version of a library, or null if it doesn't exist. */
  getVersion(libraryKey: string, version: number): Promise<IndexedVersion | null> {
    const versions = this.#libraries.get(libraryKey) ?? new Map<number, Promise<IndexedVersion | null>>()
    this.#libraries.delete(libraryKey)
    this.#libraries.set(libraryKey, versions)
    for (const key of [...this.#libraries.keys()].slice(0, -MAX_LIBRARIES)) this.#libraries.delete(key)
    const known = versions.get(version)
    if (known) return known
    const listed = this.#list(libraryKey, version)
    versions.set(version, listed)
    const forget = () => versions.delete(version)
    // Don't remember that a version is missing, because it may exist later.
    listed.then((found) => found ?? forget(), forget)
    return listed
  }

  async #list(library: string, version: number): Promise<IndexedVersion | null> {
    const manifest = await this.read(library, version)
    if (!manifest) return null
    const listed = { manifest, assets: new Map(manifest.assets.map((asset) => [pairOf(asset), asset])) }
    // Let other tasks run between two versions, for example requests of an editor.
    await new Promise((done) => setTimeout(done))
    return listed
  }

  /** Finds the newest version of a library, up to `latest`, that contains an asset with exactly the wanted content. */
  async findAssetVersion(
    library: string,
    latest: number,
    wanted: AssetVersion,
  ): Promise<{ asset: LibraryAsset; manifest: LibraryVersion } | null> {
    const pair = pairOf(wanted)
    for (let version = latest; version >= 1; version--) {
      const listed = await this.getVersion(library, version)
      const asset = listed?.assets.get(pair)
      if (asset) return { asset, manifest: listed!.manifest }
    }
    return null
  }

  forget(library: string): void {
    this.#libraries.delete(library)
  }
}
