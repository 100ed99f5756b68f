import {
  type LibraryAsset,
  type LibraryDiff,
  type LibraryRedirect,
  type LibraryVersion,
  type PublishSummary,
  versionWithContent,
} from '../../../shared/store/index.ts'
import type { LibraryAssetCopy } from './library-copies.ts'

/** An update for one library asset, and for all copies that the file has of it. */
export interface LibraryUpdate {
  /** Stays the same for as long as the update is available. */
  id: string
  library: string
  libraryName: string
  key: string
  /** The copies that need this update. There is always at least one. */
  copies: LibraryAssetCopy[]
  kind: 'moved' | 'modified' | 'removed'
  redirect?: LibraryRedirect
  /** The latest version of the asset. */
  asset?: LibraryAsset
  /** The published version of the library in which this change appeared. */
  publish?: PublishSummary
}

export const updateId = (library: string, key: string) => `${library}/${key}`

/**
 * Returns the updates that a library has for the file's copies. An asset is either moved, modified or removed, never
 * several of these.
 */
export function listUpdates(
  libraryKey: string,
  libraryName: string,
  diff: LibraryDiff,
  manifest: LibraryVersion | undefined,
  copies: readonly LibraryAssetCopy[],
): LibraryUpdate[] {
  const byKey = new Map<string, LibraryAssetCopy[]>()
  for (const copy of copies)
    if (copy.library === libraryKey) byKey.set(copy.key, [...(byKey.get(copy.key) ?? []), copy])
  const updates = new Map<string, LibraryUpdate>()
  const add = (
    key: string,
    held: LibraryAssetCopy[],
    more: Pick<LibraryUpdate, 'kind'> & Partial<LibraryUpdate>,
  ) => {
    if (held.length === 0 || updates.has(key)) return
    updates.set(key, {
      id: updateId(libraryKey, key),
      library: libraryKey,
      libraryName,
      key,
      copies: held,
      ...more,
    })
  }
  for (const redirect of diff.moved)
    add(redirect.fromKey, byKey.get(redirect.fromKey) ?? [], { kind: 'moved', redirect })
  for (const asset of diff.updated) {
    const outdated = (byKey.get(asset.key) ?? []).filter(({ version }) => version !== asset.versionHash)
    const number = versionWithContent(asset, manifest?.version ?? 0)
    const publish = diff.publishes ? diff.publishes.find(({ version }) => version === number) : manifest
    add(asset.key, outdated, { kind: 'modified', asset, ...(publish && { publish }) })
  }
  for (const key of diff.removed) add(key, byKey.get(key) ?? [], { kind: 'removed' })
  return [...updates.values()]
}

/**
 * The order in which updates are applied. Assets that others need come first: variables, then styles, then components.
 */
const UPDATE_ORDER: Readonly<Record<string, number>> = { VARIABLE_COLLECTION: 0, VARIABLE: 0, STYLE: 1 }
export const updateOrderOf = ({ copies }: Pick<LibraryUpdate, 'copies'>) => UPDATE_ORDER[copies[0]!.kind] ?? 2

export const withoutRemovals = (updates: readonly LibraryUpdate[]) =>
  updates.filter(({ kind }) => kind !== 'removed')

export interface UpdateGroup {
  library: string
  libraryName: string
  publish?: PublishSummary
  updates: LibraryUpdate[]
}

/** Groups updates by library and publication, the newest publication first. */
export function groupUpdatesByVersion(updates: readonly LibraryUpdate[]): UpdateGroup[] {
  const groups = new Map<string, UpdateGroup>()
  for (const update of updates) {
    const { library, libraryName, publish } = update
    const key = `${library}#${publish?.version ?? ''}`
    const group = groups.get(key)
    if (group) group.updates.push(update)
    else groups.set(key, { library, libraryName, ...(publish && { publish }), updates: [update] })
  }
  return [...groups.values()].sort((a, b) => (b.publish?.publishedAt ?? 0) - (a.publish?.publishedAt ?? 0))
}
