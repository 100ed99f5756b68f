import { encodeFrameCount, encodeFrameHead } from '../../src/shared/cloud/frames.ts'
import {
  type AssetVersion,
  compareWithLibraryHistory,
  type LibraryAsset,
  type LibraryDiff,
  type LibraryHistory,
  type LibraryVersion,
  withDependencies,
} from '../../src/shared/store/libraries.ts'
import { firstRow, placeholders } from '../engines/db.ts'
import { isStoredOrMarkLost, openStoredOrMarkLost } from '../files/stored-data.ts'
import { notFound } from '../refusal.ts'
import type { Service } from '../service.ts'
import { findMovedAssetRedirects, isLibraryAvailable, type Library } from './library-access.ts'

/**
 * Returns the list of assets in a version of a library, or null if there is no such version. If the list was lost,
 * returns the list of the previous version, or an empty one. This way, the library can still be published.
 */
export async function readManifestOrPrevious(
  service: Service,
  libraryKey: string,
  version: number,
): Promise<LibraryVersion | null> {
  const row = await firstRow(
    service.db.all<{ object: string; size: number; at: number }>(
      'SELECT object, size, at FROM library_versions WHERE library_key = $1 AND n = $2',
      [libraryKey, version],
    ),
  )
  if (!row) return null
  const bytes = await openStoredOrMarkLost(service, row)
  if (bytes) return JSON.parse((await concatChunks(bytes)).toString())
  return (await readManifestOrPrevious(service, libraryKey, version - 1)) ?? emptyManifest(libraryKey, row.at)
}

const emptyManifest = (libraryFileKey: string, publishedAt: number): LibraryVersion => ({
  libraryFileKey,
  version: 0,
  publishedAt,
  description: '',
  changes: { created: [], modified: [], removed: [], moved: [] },
  assets: [],
})

const assetVersionKey = ({ key, versionHash }: AssetVersion) => `${key}@${versionHash}`

/**
 * Reads the versions of a library, beginning with the newest. Each version is read only once, and only if it is needed.
 */
function createLibraryHistoryReader(
  service: Service,
  { key: library, latest }: Pick<Library, 'key' | 'latest'>,
) {
  const read = new Map<number, { manifest: LibraryVersion; assets: Map<string, LibraryAsset> } | null>()
  async function at(version: number) {
    const known = read.get(version)
    if (known !== undefined) return known
    const manifest = await readManifestOrPrevious(service, library, version)
    const found = manifest && {
      manifest,
      assets: new Map(manifest.assets.map((asset) => [assetVersionKey(asset), asset])),
    }
    read.set(version, found)
    return found
  }
  async function find(key: string, versionHash: string) {
    let isSent = false
    for (let version = latest; version >= 1; version--) {
      // If the library never received this state of the asset, no version contains it. Checking this first avoids
      // reading all versions.
      if (!isSent && !read.has(version)) {
        if (!(await findLibraryPart(service, library, key, versionHash))) return null
        isSent = true
      }
      const found = await at(version)
      const asset = found?.assets.get(assetVersionKey({ key, versionHash }))
      if (found && asset) return { asset, manifest: found.manifest }
    }
    return null
  }
  const history: LibraryHistory = {
    entry: async (key, versionHash) => (await find(key, versionHash))?.asset ?? null,
    version: async (version) => (await at(version))?.manifest ?? null,
  }
  return { find, history }
}

export async function compareWithLatestVersion(
  service: Service,
  library: Library,
  assetsInFile: AssetVersion[],
): Promise<LibraryDiff> {
  const { latest } = library
  const { history } = createLibraryHistoryReader(service, library)
  const newest = isLibraryAvailable(library) ? await history.version(latest) : null
  // If the library isn't available, or the asset list of its newest version was lost, return no changes. A comparison
  // with an older list would undo changes in the files that use the library.
  if (newest?.version !== latest) return { latestVersion: latest, updated: [], removed: [], moved: [] }
  const movedOut = await findMovedAssetRedirects(service.db, library)
  return compareWithLibraryHistory(newest, latest, assetsInFile, movedOut, history)
}

interface LibraryPart {
  asset: string
  hash: string
  object: string
  start: number
  size: number
  /** Size of the stored object that contains this part and possibly others */
  whole: number
}

/**
 * SQL query for the stored parts of a library. Leaves out parts whose data was lost, so that the publisher uploads them
 * again.
 */
const PART_QUERY = `SELECT p.*, o.size AS whole FROM library_parts p JOIN objects o ON o.id = p.object
  WHERE o.lost_at IS NULL AND p.library_key = $1`

export const findLibraryPart = (service: Service, libraryKey: string, assetKey: string, hash: string) =>
  firstRow(
    service.db.all<LibraryPart>(`${PART_QUERY} AND p.asset = $2 AND p.hash = $3`, [
      libraryKey,
      assetKey,
      hash,
    ]),
  )

export const readLibraryPart = ({ objects }: Service, { object, start, size }: LibraryPart) =>
  size === 0 ? [] : objects.get(object, { start, end: start + size - 1 })

/** Leaves out the parts whose data was lost. Reading such a part would abort the response for all the others too. */
export async function filterStoredParts(
  service: Service,
  parts: readonly LibraryPart[],
): Promise<LibraryPart[]> {
  const objects = new Map(parts.map(({ object, whole }) => [object, whole]))
  const there = new Map(
    await Promise.all(
      [...objects].map(
        async ([object, size]) => [object, await isStoredOrMarkLost(service, { object, size })] as const,
      ),
    ),
  )
  return parts.filter(({ object }) => there.get(object))
}

/**
 * Parts that are close together in a stored object are read at once. `most` is the maximum number of bytes to read at
 * once. `gap` is the maximum distance between two parts, in bytes.
 */
const RANGE_LIMITS = { most: 4 * 1024 * 1024, gap: 64 * 1024 }

/** Groups parts that are close together in the same stored object, so that each group can be read at once. */
function groupNeighbouringParts(parts: readonly LibraryPart[]): LibraryPart[][] {
  const spans: LibraryPart[][] = []
  const sorted = [...parts].sort((a, b) =>
    a.object < b.object ? -1 : a.object > b.object ? 1 : a.start - b.start,
  )
  for (const part of sorted) {
    const [open] = spans.slice(-1)
    const last = open?.at(-1)
    const isNear =
      last?.object === part.object &&
      part.start - (last.start + last.size) <= RANGE_LIMITS.gap &&
      part.start + part.size - open![0]!.start <= RANGE_LIMITS.most
    if (isNear) open!.push(part)
    else spans.push([part])
  }
  return spans
}

/** Maximum number of assets to list in a query. If more are requested, the query returns all parts of the library. */
const MAX_ASSETS_IN_QUERY = 1000

/**
 * Returns the stored parts of all versions of these assets. The result may also contain parts of other assets, so
 * callers must filter it. Images have an empty asset key.
 */
export async function findCandidateParts(
  { db }: Service,
  libraryKey: string,
  assetKeys: Iterable<string>,
): Promise<LibraryPart[]> {
  const names = [...new Set(assetKeys)]
  if (names.length === 0) return []
  return names.length > MAX_ASSETS_IN_QUERY
    ? db.all<LibraryPart>(PART_QUERY, [libraryKey])
    : db.all<LibraryPart>(`${PART_QUERY} AND p.asset IN ${placeholders(names.length, 2)}`, [
        libraryKey,
        ...names,
      ])
}

async function findPartsOfAssetVersions(
  service: Service,
  libraryKey: string,
  assetVersions: readonly AssetVersion[],
): Promise<LibraryPart[]> {
  const pairs = new Set(assetVersions.map(assetVersionKey))
  const all = await findCandidateParts(
    service,
    libraryKey,
    assetVersions.map(({ key }) => key),
  )
  return all.filter(({ asset, hash }) => pairs.has(assetVersionKey({ key: asset, versionHash: hash })))
}

/**
 * Returns the contents of assets as binary chunks, each with a header. The contents are read while they are being sent.
 * Assets whose data is missing are left out. `includeDependencies` also adds the assets on which the requested ones
 * depend.
 */
export async function streamAssetContents(
  service: Service,
  library: Library,
  requestedAssets: AssetVersion[],
  includeDependencies: boolean,
): Promise<{ bytes: AsyncIterable<Uint8Array>; size: number }> {
  const list = includeDependencies
    ? await withDependencies(createLibraryHistoryReader(service, library).find, requestedAssets)
    : requestedAssets
  const parts = await filterStoredParts(service, await findPartsOfAssetVersions(service, library.key, list))
  const headOf = ({ asset: key, hash: versionHash, size }: LibraryPart) =>
    encodeFrameHead({ key, versionHash }, size)
  async function* bytes() {
    yield encodeFrameCount(parts.length)
    for (const span of groupNeighbouringParts(parts)) {
      const [{ object, start }] = span as [LibraryPart]
      const last = span.at(-1)!
      if (span.length === 1) {
        yield headOf(last)
        yield* await readLibraryPart(service, last)
        continue
      }
      const read = await concatChunks(
        await readLibraryPart(service, { ...last, object, start, size: last.start + last.size - start }),
      )
      for (const part of span) {
        yield headOf(part)
        yield read.subarray(part.start - start, part.start - start + part.size)
      }
    }
  }
  return {
    bytes: bytes(),
    size: parts.reduce((size, part) => size + headOf(part).length + part.size, 4),
  }
}

async function concatChunks(bytes: AsyncIterable<Uint8Array> | Iterable<Uint8Array>): Promise<Buffer> {
  const pieces: Uint8Array[] = []
  for await (const piece of bytes) pieces.push(piece)
  return Buffer.concat(pieces)
}

export async function requireLibraryVersion(
  service: Service,
  { key, latest }: Library,
  requestedVersion: string,
) {
  const version = requestedVersion === 'latest' ? latest : Number(requestedVersion)
  const manifest = Number.isInteger(version) ? await readManifestOrPrevious(service, key, version) : null
  if (!manifest) throw notFound()
  return { ...manifest, version }
}
