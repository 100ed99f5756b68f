import type { AssetVersion, LibraryAsset, LibraryVersion } from '../../shared/store/index.ts'

interface Listed {
  manifest: LibraryVersion
  assets: Map<string, LibraryAsset>
}

/** Libraries whose versions stay in memory. */
const MOST = 3

const pairOf = ({ key, versionHash }: AssetVersion) => `${key}@${versionHash}`

/** Versions of libraries as they are asked for over and over: each is read once, and no further back than needed. */
export class LibraryPast {
  /** The one asked for last at the end. */
  readonly #libraries = new Map<string, Map<number, Promise<Listed | null>>>()

  constructor(private readonly read: (library: string, version: number) => Promise<LibraryVersion | null>) {}

  at(library: string, version: number): Promise<Listed | null> {
    const versions = this.#libraries.get(library) ?? new Map<number, Promise<Listed | null>>()
    this.#libraries.delete(library)
    this.#libraries.set(library, versions)
    for (const key of [...this.#libraries.keys()].slice(0, -MOST)) this.#libraries.delete(key)
    const known = versions.get(version)
    if (known) return known
    const listed = this.#list(library, version)
    versions.set(version, listed)
    const forget = () => versions.delete(version)
    // it may be there later
    listed.then((found) => found ?? forget(), forget)
    return listed
  }

  async #list(library: string, version: number): Promise<Listed | null> {
    const manifest = await this.read(library, version)
    if (!manifest) return null
    const listed = { manifest, assets: new Map(manifest.assets.map((asset) => [pairOf(asset), asset])) }
    // whoever draws meanwhile is served between two of them
    await new Promise((done) => setTimeout(done))
    return listed
  }

  /** The newest version, from `latest` back, that lists exactly this state of the asset. */
  async find(
    library: string,
    latest: number,
    wanted: AssetVersion,
  ): Promise<{ asset: LibraryAsset; manifest: LibraryVersion } | null> {
    const pair = pairOf(wanted)
    for (let version = latest; version >= 1; version--) {
      const listed = await this.at(library, version)
      const asset = listed?.assets.get(pair)
      if (asset) return { asset, manifest: listed!.manifest }
    }
    return null
  }

  forget(library: string): void {
    this.#libraries.delete(library)
  }
}
