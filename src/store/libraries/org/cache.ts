import type { LibraryRecord, LibraryVersion } from '../../../shared/store/index.ts'
import type { LibraryStorage } from '../local-libraries.ts'

/**
 * For each file of an organisation, the libraries that it could use when they were last requested. Files and libraries
 * are identified by their keys at the cloud service.
 */
export type AvailableLibraries = Record<string, string[]>

/** Data about organisations' libraries that one account has received, for use offline. */
export interface LibraryCache
  extends Pick<
    LibraryStorage,
    'writeRecord' | 'readVersion' | 'writeVersion' | 'readPayload' | 'writePayload'
  > {
  records(): Promise<LibraryRecord[]>
  /** Returns the numbers of the stored versions. */
  versions(library: string): Promise<number[]>
  offers(): Promise<AvailableLibraries | null>
  writeOffers(offers: AvailableLibraries): Promise<void>
}

/**
 * Creates a cache for the browser version of the application. It isn't saved, because that version needs a connection
 * anyway.
 */
export function createMemoryCache(): LibraryCache {
  const records = new Map<string, LibraryRecord>()
  const versions = new Map<string, Map<number, LibraryVersion>>()
  const payloads = new Map<string, Uint8Array>()
  let offers: AvailableLibraries | null = null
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
