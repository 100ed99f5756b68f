import { StoreError } from './errors.ts'

export type AssetKind = 'COMPONENT' | 'COMPONENT_SET' | 'STYLE' | 'VARIABLE' | 'VARIABLE_COLLECTION'

/** An asset as described by the user who publishes it. Keys and hashes are 40 lower-case hexadecimal digits. */
export interface AssetDescription {
  key: string
  /** A hash that identifies one state of the asset's content. */
  versionHash: string
  kind: AssetKind
  name: string
  description: string
  /** The id of the asset's layer or record in the library's file. */
  guid: string
  styleType?: string
  resolvedType?: string
  /** The keys of other assets that this one needs. */
  dependencies: string[]
  /** Set if the asset isn't offered to users and is only included because other assets need it. */
  dependencyOnly?: boolean
  containingFrame?: { pageName: string; frameName?: string }
  collectionKey?: string
  componentSetKey?: string
  /** The components in a component set. */
  variants?: { key: string; name: string }[]
  social?: { template?: unknown; slots?: unknown }
}

export interface LibraryAsset extends AssetDescription {
  thumbnail: { sha1: string; width: number; height: number } | null
  /** The number of the library version in which this content was first published. */
  userFacingVersion?: string
}

export interface PublishAsset extends AssetDescription {
  /** The asset's content as an encoded `Message`. It can be omitted if the library has this content already. */
  payload?: Uint8Array
  thumbnailPng?: Uint8Array
}

export interface LibraryRedirect {
  fromLibraryFileKey: string
  fromKey: string
  toLibraryFileKey: string
  toKey: string
  version: number
  at: number
}

export interface LibraryCounts {
  components: number
  styles: number
  variables: number
}

export interface LibraryRecord {
  libraryFileKey: string
  status: 'published' | 'unpublished' | 'trashed' | 'deleted'
  latestVersion: number
  firstPublishedAt: number
  lastPublishedAt: number
  counts: LibraryCounts
  movedIn: LibraryRedirect[]
  _clk: Record<string, string>
  /** Only present if the library belongs to an organisation. */
  org?: OrgLibrary
}

/**
 * What the service knows about an organisation's library. Some fields depend on the file for which the library was
 * requested.
 */
export interface OrgLibrary {
  name: string
  teamName?: string
  /** Whether the library is available to files of its team or of the whole organisation. */
  scope: 'team' | 'org'
  /** Whether an admin of the organisation, or of the file's workspace, has approved the library. */
  approved?: 'org' | 'workspace'
  /** Why the library is available in the file. "file" means that an editor of the file has added it. */
  via: ('org' | 'team' | 'file')[]
  /** The variable modes that new pages of the file use for this library's collections. */
  defaultModes: { collectionKey: string; modeId: string }[]
}

export interface LibraryVersion {
  libraryFileKey: string
  version: number
  publishedAt: number
  description: string
  changes: { created: string[]; modified: string[]; removed: string[]; moved: LibraryRedirect[] }
  assets: LibraryAsset[]
}

/**
 * Error code of a publish request that lacks an asset's content. The library should already have this content, but has
 * lost it. The request has to be sent again with the content.
 */
export const PAYLOAD_MISSING = 'payload_missing'

export interface AssetMove {
  key: string
  fromLibraryFileKey: string
  fromKey: string
  mode: 'move' | 'copy'
}

export interface PublishRequest {
  libraryFileKey: string
  description?: string
  assets: PublishAsset[]
  moves?: AssetMove[]
  scope?: 'team' | 'org'
  /**
   * The number of the version with which the assets were compared. If a newer version has been published since, the
   * request fails with a conflict.
   */
  baseVersion?: number
}

/** The result of publishing. `missing` is the number of images that the assets use but that weren't available. */
export type PublishedVersion = LibraryVersion & { missing?: number }

export interface PublishPreview {
  created: LibraryAsset[]
  modified: LibraryAsset[]
  removed: LibraryAsset[]
  moved: LibraryRedirect[]
  unchanged: string[]
}

/** Identifies one state of an asset's content. */
export interface AssetVersion {
  key: string
  versionHash: string
}

export interface PublishSummary {
  version: number
  publishedAt: number
  description: string
}

/** What has changed in a library compared with the assets that a file has copied from it. */
export interface LibraryDiff {
  latestVersion: number
  updated: LibraryAsset[]
  removed: string[]
  moved: LibraryRedirect[]
  publishes?: PublishSummary[]
}

export type LibraryEvent =
  | { type: 'published'; libraryFileKey: string; version: number }
  | { type: 'status'; libraryFileKey: string; status: LibraryRecord['status'] }
  /** Events may have been missed, so everything known about libraries has to be loaded again. */
  | { type: 'missed' }

/** Gives access to earlier versions of a library. */
export interface LibraryHistory {
  /** Returns the asset's entry from the newest version that contains it with this hash. */
  entry(key: string, versionHash: string): Promise<LibraryAsset | null>
  version(number: number): Promise<LibraryVersion | null>
}

/**
 * Returns a function that finds the entry for one state of an asset. It searches the versions in their order and
 * returns the first match.
 */
export function createAssetFinder(versions: readonly LibraryVersion[]) {
  const read = new Map<LibraryVersion, Map<string, LibraryAsset>>()
  return (key: string, versionHash: string): { asset: LibraryAsset; manifest: LibraryVersion } | null => {
    const pair = assetVersionKey({ key, versionHash })
    for (const manifest of versions) {
      const assets =
        read.get(manifest) ?? new Map(manifest.assets.map((asset) => [assetVersionKey(asset), asset]))
      read.set(manifest, assets)
      const asset = assets.get(pair)
      if (asset) return { asset, manifest }
    }
    return null
  }
}

const HASH = /^[0-9a-f]{40}$/
export const isAssetKey = (value: unknown): value is string => typeof value === 'string' && HASH.test(value)

const isOfferedToUsers = (asset: AssetDescription) => asset.dependencyOnly !== true
const assetVersionKey = ({ key, versionHash }: AssetVersion) => `${key}@${versionHash}`
const invalidRequest = (message: string) => new StoreError('invalid', message)

export function countLibraryAssets(assets: readonly AssetDescription[]): LibraryCounts {
  const count = (...kinds: AssetKind[]) =>
    assets.filter((asset) => isOfferedToUsers(asset) && kinds.includes(asset.kind)).length
  return {
    components: count('COMPONENT', 'COMPONENT_SET'),
    styles: count('STYLE'),
    variables: count('VARIABLE'),
  }
}

export function validatePublishAssets(assets: unknown): asserts assets is PublishAsset[] {
  if (!Array.isArray(assets)) throw invalidRequest('assets must be a list')
  const seen = new Set<string>()
  for (const asset of assets) {
    const key = asset?.key
    if (!isAssetKey(key)) throw invalidRequest(`an asset key is 40 lowercase hex characters: ${key}`)
    if (seen.has(key)) throw invalidRequest(`asset ${key} is listed twice`)
    seen.add(key)
    if (!isAssetKey(asset.versionHash)) throw invalidRequest(`asset ${key} has no versionHash`)
  }
}

/** Converts an asset from a publish request to the library's entry, which doesn't include the content itself. */
export function toLibraryAsset(asset: PublishAsset, thumbnail: LibraryAsset['thumbnail']): LibraryAsset {
  const { payload: _, thumbnailPng: __, ...description } = asset
  const entry: LibraryAsset = { ...description, thumbnail }
  delete entry.userFacingVersion
  return entry
}

const assetsByKey = (manifest: LibraryVersion | null) =>
  new Map((manifest?.assets ?? []).map((asset) => [asset.key, asset]))

/** Compares the assets to be published with the previous version of the library. */
export function createPublishPreview(
  previous: LibraryVersion | null,
  assets: readonly PublishAsset[],
  movedOut: readonly LibraryRedirect[],
): PublishPreview {
  const before = assetsByKey(previous)
  const listed = assets.filter(isOfferedToUsers)
  const preview: PublishPreview = { created: [], modified: [], removed: [], moved: [], unchanged: [] }
  for (const asset of listed) {
    const old = before.get(asset.key)
    const entry = toLibraryAsset(asset, old?.thumbnail ?? null)
    if (!old || !isOfferedToUsers(old)) preview.created.push(entry)
    else if (old.versionHash !== asset.versionHash) preview.modified.push(entry)
    else preview.unchanged.push(asset.key)
  }
  const kept = new Set(listed.map((asset) => asset.key))
  const gone = [...before.values()].filter((asset) => isOfferedToUsers(asset) && !kept.has(asset.key))
  const goneKeys = new Set(gone.map((asset) => asset.key))
  preview.moved = movedOut.filter((redirect) => goneKeys.has(redirect.fromKey))
  const movedKeys = new Set(preview.moved.map((redirect) => redirect.fromKey))
  preview.removed = gone.filter((asset) => !movedKeys.has(asset.key))
  return preview
}

/**
 * Sets each asset's `userFacingVersion`: the new version number if its content has changed, otherwise the number that
 * it already has.
 */
export function withUserFacingVersions(
  assets: readonly LibraryAsset[],
  previous: LibraryVersion | null,
  version: number,
): LibraryAsset[] {
  const before = assetsByKey(previous)
  return assets.map(({ userFacingVersion: _, ...asset }) => {
    const old = before.get(asset.key)
    const stamp = old?.versionHash === asset.versionHash ? old.userFacingVersion : String(version)
    return stamp === undefined ? asset : { ...asset, userFacingVersion: stamp }
  })
}

/**
 * Returns the assets that were moved from one library to others. Each move is recorded in the library that received the
 * asset.
 */
export function redirectsFromLibrary(
  libraries: Iterable<LibraryRecord>,
  libraryFileKey: string,
): LibraryRedirect[] {
  return [...libraries].flatMap((record) =>
    record.movedIn.filter((redirect) => redirect.fromLibraryFileKey === libraryFileKey),
  )
}

/**
 * Returns the moves to record when assets are published. Copied assets and moves that were already recorded aren't
 * included.
 */
export function createRedirects(
  moves: readonly AssetMove[] | undefined,
  libraryFileKey: string,
  version: number,
  publishedAt: number,
  existingRedirects: readonly LibraryRedirect[] = [],
): LibraryRedirect[] {
  const known = (move: AssetMove) =>
    existingRedirects.some(
      (redirect) =>
        redirect.fromLibraryFileKey === move.fromLibraryFileKey &&
        redirect.fromKey === move.fromKey &&
        redirect.toKey === move.key,
    )
  return (moves ?? [])
    .filter((move) => move.mode === 'move' && !known(move))
    .map(({ key, fromLibraryFileKey, fromKey }) => ({
      fromLibraryFileKey,
      fromKey,
      toLibraryFileKey: libraryFileKey,
      toKey: key,
      version,
      at: publishedAt,
    }))
}

/**
 * Compares the assets that a file has copied with the latest version of the library. `userFacingVersions` contains the
 * version numbers under which the copied states were published.
 */
export function compareWithLibrary(
  latest: LibraryVersion | null,
  latestVersion: number,
  copiedAssets: readonly AssetVersion[],
  movedOut: readonly LibraryRedirect[],
  userFacingVersions: ReadonlyMap<string, string> = new Map(),
): LibraryDiff {
  const entries = assetsByKey(latest)
  const diff: LibraryDiff = { latestVersion, updated: [], removed: [], moved: [] }
  const held = new Map<string, Set<string>>()
  for (const { key, versionHash } of copiedAssets)
    held.set(key, (held.get(key) ?? new Set()).add(versionHash))
  for (const [key, hashes] of held) {
    const entry = entries.get(key)
    const redirect =
      movedOut.find((each) => each.fromKey === key) ?? (entry ? null : redirectToComponentSet(latest, key))
    if (redirect) diff.moved.push(redirect)
    else if (!entry) diff.removed.push(key)
    else if (hashes.size > 1 || !isLatestContent(entry, [...hashes][0]!, userFacingVersions))
      diff.updated.push(entry)
  }
  return diff
}

/**
 * Returns the redirect from a component to its component set, if the component has become a variant since it was
 * copied. Otherwise returns null.
 */
function redirectToComponentSet(latest: LibraryVersion | null, variantKey: string): LibraryRedirect | null {
  const set = latest?.assets.find(({ variants }) => variants?.some((variant) => variant.key === variantKey))
  if (!latest || !set) return null
  const { libraryFileKey, version, publishedAt: at } = latest
  return {
    fromLibraryFileKey: libraryFileKey,
    fromKey: variantKey,
    toLibraryFileKey: libraryFileKey,
    toKey: set.key,
    version,
    at,
  }
}

function isLatestContent(
  entry: LibraryAsset,
  versionHash: string,
  userFacingVersions: ReadonlyMap<string, string>,
): boolean {
  if (entry.versionHash === versionHash) return true
  const taken = userFacingVersions.get(assetVersionKey({ key: entry.key, versionHash }))
  return taken !== undefined && taken.toLowerCase() === entry.userFacingVersion?.toLowerCase()
}

/**
 * Does the same as `compareWithLibrary`, but finds out the version numbers itself. The result also lists when the
 * changes were published.
 */
export async function compareWithLibraryHistory(
  latest: LibraryVersion | null,
  latestVersion: number,
  copiedAssets: readonly AssetVersion[],
  movedOut: readonly LibraryRedirect[],
  history: LibraryHistory,
): Promise<LibraryDiff> {
  const entries = assetsByKey(latest)
  const used = new Map<string, string>()
  for (const held of copiedAssets) {
    const entry = entries.get(held.key)
    if (!entry || entry.versionHash === held.versionHash || used.has(assetVersionKey(held))) continue
    const old = await history.entry(held.key, held.versionHash)
    if (old?.userFacingVersion) used.set(assetVersionKey(held), old.userFacingVersion)
  }
  const diff = compareWithLibrary(latest, latestVersion, copiedAssets, movedOut, used)
  return { ...diff, publishes: await loadPublishSummaries(diff.updated, latest, history) }
}

/** Returns the number of the version in which an asset's content was first published. */
export function versionWithContent(asset: LibraryAsset, fallback: number): number {
  return /^\d+$/.test(asset.userFacingVersion ?? '') ? Number(asset.userFacingVersion) : fallback
}

/** Returns when the current content of these assets was published, and with which description. Newest first. */
async function loadPublishSummaries(
  updated: readonly LibraryAsset[],
  latest: LibraryVersion | null,
  history: LibraryHistory,
): Promise<PublishSummary[]> {
  const numbers = new Set(updated.map((asset) => versionWithContent(asset, latest?.version ?? 0)))
  const found = await Promise.all(
    [...numbers].map((number) => (number === latest?.version ? latest : history.version(number))),
  )
  return found
    .filter((manifest) => manifest !== null)
    .map(({ version, publishedAt, description }) => ({ version, publishedAt, description }))
    .sort((a, b) => b.publishedAt - a.publishedAt || b.version - a.version)
}

/** Returns the requested assets, followed by all assets that they depend on, without duplicates. */
export async function withDependencies(
  findAsset: (
    key: string,
    versionHash: string,
  ) => Promise<{ asset: LibraryAsset; manifest: LibraryVersion } | null>,
  requested: readonly AssetVersion[],
): Promise<AssetVersion[]> {
  const queue = [...requested]
  const listed = new Map<LibraryVersion, Map<string, LibraryAsset>>()
  const visited = new Map<string, AssetVersion>()
  for (const { key, versionHash } of queue) {
    if (visited.has(key)) continue
    visited.set(key, { key, versionHash })
    const found = await findAsset(key, versionHash)
    const entries = found && (listed.get(found.manifest) ?? assetsByKey(found.manifest))
    if (entries) listed.set(found.manifest, entries)
    for (const dependency of found?.asset.dependencies ?? []) {
      const entry = entries?.get(dependency)
      if (entry && !visited.has(dependency)) queue.push({ key: dependency, versionHash: entry.versionHash })
    }
  }
  return [...visited.values()]
}
