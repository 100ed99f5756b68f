/*
 * Serves a library's published versions to clients: what changed against the assets they have, the
 * payloads of chosen assets as one framed stream, and the full manifest of one version. Manifests
 * are JSON in the object store, found through rows of `library_versions`, while `library_parts`
 * says which slice of an object holds an asset's payload. Comparisons and dependency lookups go
 * through a cache that lives for one call and reads older manifests only when a newer one doesn't
 * have the asset.
 */
import { frameCount, frameHead } from '../../src/shared/cloud/frames.ts'
import {
  type AssetVersion,
  diffWithHistory,
  type LibraryAsset,
  type LibraryDiff,
  type LibraryHistory,
  type LibraryVersion,
  withDependencies,
} from '../../src/shared/store/libraries.ts'
import { one } from '../engines/db.ts'
import { notFound } from '../refusal.ts'
import type { Service } from '../service.ts'
import { isOffered, type Library, movedFrom } from './library.ts'

/** The list of assets of one version; null where there is none of that number. */
export async function manifestOf(
  { db, objects }: Service,
  key: string,
  version: number,
): Promise<LibraryVersion | null> {
  const row = await one(
    db.all<{ object: string }>('SELECT object FROM library_versions WHERE library_key = $1 AND n = $2', [
      key,
      version,
    ]),
  )
  if (!row) return null
  // Join the bytes before decoding them, because a character of several bytes can be split between
  // two pieces.
  const pieces: Uint8Array[] = []
  for await (const piece of await objects.get(row.object)) pieces.push(piece)
  return JSON.parse(Buffer.concat(pieces).toString())
}

/**
 * Building the maps and looking things up must use this same form. Two versions of one asset get
 * different entries, for example `a@h1` and `a@h2`.
 */
const pairOf = ({ key, versionHash }: AssetVersion) => `${key}@${versionHash}`

/** A library's past, each version read once, the newest first, and only as far back as somebody asks. */
function pastOf(service: Service, { key, latest }: Pick<Library, 'key' | 'latest'>) {
  // No entry means the version wasn't read yet; null means it was read and doesn't exist, so it
  // isn't queried again.
  const read = new Map<number, { manifest: LibraryVersion; assets: Map<string, LibraryAsset> } | null>()
  async function at(version: number) {
    const known = read.get(version)
    if (known !== undefined) return known
    const manifest = await manifestOf(service, key, version)
    const found = manifest && {
      manifest,
      assets: new Map(manifest.assets.map((asset) => [pairOf(asset), asset])),
    }
    read.set(version, found)
    return found
  }
  // Goes from the latest version down and stops at the first match. If `latest` is 5 and the pair
  // was last in version 3, it reads 5, 4 and 3. A pair that is in no version costs a read of all
  // of them. The parameter `key` is the asset's; `at` still uses the library's.
  async function find(key: string, versionHash: string) {
    for (let version = latest; version >= 1; version--) {
      const found = await at(version)
      const asset = found?.assets.get(pairOf({ key, versionHash }))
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

export async function diffOf(service: Service, library: Library, have: AssetVersion[]): Promise<LibraryDiff> {
  const { latest } = library
  // A library that isn't offered yields an empty diff, without any query.
  if (!isOffered(library)) return { latestVersion: latest, updated: [], removed: [], moved: [] }
  const { history } = pastOf(service, library)
  const movedOut = await movedFrom(service.db, library)
  return diffWithHistory(await history.version(latest), latest, have, movedOut, history)
}

interface Part {
  asset: string
  hash: string
  object: string
  start: number
  size: number
}

export const partOf = (service: Service, library: string, asset: string, hash: string) =>
  one(
    service.db.all<Part>('SELECT * FROM library_parts WHERE library_key = $1 AND asset = $2 AND hash = $3', [
      library,
      asset,
      hash,
    ]),
  )

/**
 * `end` is inclusive: start 100 and size 50 give bytes 100 to 149. With size 0, `end` would lie
 * before `start`, so nothing is requested.
 */
export const bytesOf = ({ objects }: Service, { object, start, size }: Part) =>
  size === 0 ? [] : objects.get(object, { start, end: start + size - 1 })

/** The payloads of these assets as frames, read while they are sent. What isn't there is left out. */
export async function payloadsOf(
  service: Service,
  library: Library,
  wants: AssetVersion[],
  closed: boolean,
): Promise<{ bytes: AsyncIterable<Uint8Array>; size: number }> {
  const list = closed ? await withDependencies(pastOf(service, library).find, wants) : wants
  const parts: Part[] = []
  // An asset that is listed twice is sent once. Missing parts must be dropped here, before the
  // frames are counted.
  for (const { key, versionHash } of new Map(list.map((asset) => [pairOf(asset), asset])).values()) {
    const part = await partOf(service, library.key, key, versionHash)
    if (part) parts.push(part)
  }
  // The heads are made in advance because `size` needs their lengths before anything is sent.
  const frames = parts.map((part) => ({
    part,
    head: frameHead({ key: part.asset, versionHash: part.hash }, part.size),
  }))
  async function* bytes() {
    yield frameCount(frames.length)
    for (const { part, head } of frames) {
      yield head
      yield* await bytesOf(service, part)
    }
  }
  // `size` must equal the bytes that the generator yields: 4 for the frame count, then each head
  // and payload. One head of 60 bytes with a payload of 100 gives 164.
  return {
    bytes: bytes(),
    size: frames.reduce((size, { part, head }) => size + head.length + part.size, 4),
  }
}

/**
 * 'latest' and whole numbers are looked up. Something like 'abc' or '1.5' is refused as not found
 * without a query, just like a number that has no version.
 */
export async function versionOf(service: Service, { key, latest }: Library, asked: string) {
  const version = asked === 'latest' ? latest : Number(asked)
  const manifest = Number.isInteger(version) ? await manifestOf(service, key, version) : null
  if (!manifest) throw notFound()
  return manifest
}
