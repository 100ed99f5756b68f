import type { LibraryRecord, LibraryVersion } from '../../../shared/store/index.ts'
import type { LibraryShelf } from '../local.ts'

/** Which libraries each file of an organisation could use when somebody last looked, by their keys in the cloud. */
export type Offers = Record<string, string[]>

/** What one account read of its organisations' libraries. */
export interface LibraryCache
  extends Pick<
    LibraryShelf,
    'writeRecord' | 'readVersion' | 'writeVersion' | 'readPayload' | 'writePayload'
  > {
  records(): Promise<LibraryRecord[]>
  /** The numbers of the versions that are here. */
  versions(library: string): Promise<number[]>
  offers(): Promise<Offers | null>
  writeOffers(offers: Offers): Promise<void>
}

/** For a page: it has its connection, or isn't there. */
export function cacheInMemory(): LibraryCache {
  const records = new Map<string, LibraryRecord>()
  const versions = new Map<string, Map<number, LibraryVersion>>()
  const payloads = new Map<string, Uint8Array>()
  let offers: Offers | null = null
  const name = (library: string, asset: { key: string; versionHash: string }) =>
    `${library}/${asset.key}@${asset.versionHash}`
  return {
    records: async () => [...records.values()],
    writeRecord: async (record) => void records.set(record.libraryFileKey, record),
    versions: async (library) => [...(versions.get(library)?.keys() ?? [])],
    readVersion: async (library, version) => versions.get(library)?.get(version) ?? null,
    async writeVersion(manifest) {
      const known = versions.get(manifest.libraryFileKey) ?? new Map()
      versions.set(manifest.libraryFileKey, known.set(manifest.version, manifest))
    },
    readPayload: async (library, asset) => payloads.get(name(library, asset)) ?? null,
    writePayload: async (library, asset, message) => void payloads.set(name(library, asset), message),
    offers: async () => offers,
    async writeOffers(next) {
      offers = next
    },
  }
}
