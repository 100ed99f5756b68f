import {
  type LibraryAsset,
  type LibraryDiff,
  type LibraryRedirect,
  type LibraryVersion,
  type PublishSummary,
  publishOf,
} from '../../../shared/store/index.ts'
import type { LibraryCopy } from './held.ts'

/** What a library offers for one of its assets, however many copies of it the file holds. */
export interface LibraryUpdate {
  /** The same as long as the library offers it. */
  id: string
  library: string
  libraryName: string
  key: string
  /** Those that it concerns; never empty. */
  copies: LibraryCopy[]
  kind: 'moved' | 'modified' | 'removed'
  redirect?: LibraryRedirect
  /** Its newest state. */
  asset?: LibraryAsset
  /** What brought that. */
  publish?: PublishSummary
}

export const updateId = (library: string, key: string) => `${library}/${key}`

/** A key is said to be moved, changed or removed, never more than one of them. */
export function updatesFrom(
  library: string,
  libraryName: string,
  diff: LibraryDiff,
  manifest: LibraryVersion | undefined,
  copies: readonly LibraryCopy[],
): LibraryUpdate[] {
  const byKey = new Map<string, LibraryCopy[]>()
  for (const copy of copies)
    if (copy.library === library) byKey.set(copy.key, [...(byKey.get(copy.key) ?? []), copy])
  const updates = new Map<string, LibraryUpdate>()
  const add = (
    key: string,
    held: LibraryCopy[],
    more: Pick<LibraryUpdate, 'kind'> & Partial<LibraryUpdate>,
  ) => {
    if (held.length === 0 || updates.has(key)) return
    updates.set(key, { id: updateId(library, key), library, libraryName, key, copies: held, ...more })
  }
  for (const redirect of diff.moved)
    add(redirect.fromKey, byKey.get(redirect.fromKey) ?? [], { kind: 'moved', redirect })
  for (const asset of diff.updated) {
    const outdated = (byKey.get(asset.key) ?? []).filter(({ version }) => version !== asset.versionHash)
    const number = publishOf(asset, manifest?.version ?? 0)
    const publish = diff.publishes ? diff.publishes.find(({ version }) => version === number) : manifest
    add(asset.key, outdated, { kind: 'modified', asset, ...(publish && { publish }) })
  }
  for (const key of diff.removed) add(key, byKey.get(key) ?? [], { kind: 'removed' })
  return [...updates.values()]
}

/** What others are built of comes first: variables, then styles, then components. */
const RANKS: Readonly<Record<string, number>> = { VARIABLE_COLLECTION: 0, VARIABLE: 0, STYLE: 1 }
export const updateRank = ({ copies }: Pick<LibraryUpdate, 'copies'>) => RANKS[copies[0]!.kind] ?? 2

export const acceptable = (updates: readonly LibraryUpdate[]) =>
  updates.filter(({ kind }) => kind !== 'removed')

export interface UpdateGroup {
  library: string
  libraryName: string
  publish?: PublishSummary
  updates: LibraryUpdate[]
}

/** By library and publish, the newest publish first. */
export function updateGroups(updates: readonly LibraryUpdate[]): UpdateGroup[] {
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
