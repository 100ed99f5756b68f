/*
 * Settles library components that both files updated to different versions, by taking each one as
 * a whole from one file. The nodes of both versions go into `finishedNodes`, so this has to run
 * before nodes are merged one by one, as that step skips finished nodes. The finder makes sure
 * that a nested copy is settled together with the outermost component around it.
 */
import type { NodeTable } from '../document/index.ts'
import type { GuidText, NodeChange } from '../schema/index.ts'
import type { MergeState } from './merge-state.ts'
import { groupByParent, parentKeyOf } from './merged-document.ts'

type FindLibraryComponent = (key: GuidText) => GuidText | null

/**
 * Returns a function that finds the library component around a node, or null. If local copies of library components are
 * nested, it returns the outermost one.
 */
export function createLibraryComponentFinder(table: NodeTable): FindLibraryComponent {
  // Answers are kept for each visited node, null included, so a finder fits only as long as the
  // table's parents and library keys stay the same.
  const known = new Map<GuidText, GuidText | null>()
  return (key) => {
    const way: GuidText[] = []
    const seen = new Set<GuidText>()
    let at: GuidText | undefined = key
    while (at !== undefined && !seen.has(at) && !known.has(at) && table.nodes.has(at)) {
      seen.add(at)
      way.push(at)
      at = parentKeyOf(table.nodes.get(at))
    }
    let root = (at !== undefined && known.get(at)) || null
    // Goes from the outermost node inwards, so the first library component wins: in page > A >
    // frame > B, where A and B have a library key, B gives A and the page gives null.
    for (const each of way.reverse()) {
      if (table.nodes.get(each)!.sourceLibraryKey) root ??= each
      known.set(each, root)
    }
    return root
  }
}

/**
 * Takes the newer version if both files updated the same library component. Its layers aren't merged, because the
 * result would be a mixture that the library never published.
 */
export function takeNewerLibraryComponents(state: MergeState) {
  const { target, source } = state.tables
  const rootIn = createLibraryComponentFinder(target)
  let children: Record<'target' | 'source', ReturnType<typeof groupByParent>> | undefined
  for (const [key, here] of target.nodes) {
    const there = source.nodes.get(key)
    if (!here.sourceLibraryKey || !there?.sourceLibraryKey || here.version === there.version) continue
    const before = state.base.nodes.get(key)
    // If the base has one file's version, just the other file updated the component, and the
    // ordinary merge handles that.
    if (before && (before.version === here.version || before.version === there.version)) continue
    if (rootIn(key) !== key) continue
    children ??= { target: groupByParent(target.nodes), source: groupByParent(source.nodes) }
    const [old, now] = [subtreeKeysOf(children.target, key), subtreeKeysOf(children.source, key)]
    for (const each of [...old, ...now]) state.finishedNodes.add(each)
    if (!hasNewerVersion(state, there, here)) continue
    for (const each of old) if (!source.nodes.has(each)) state.merged.delete(each)
    for (const each of now) state.merged.set(each, state.importRecord(source, each)!)
    // The component's content comes from the source, but it stays where the receiving file placed
    // it.
    state.merged.set(key, { ...state.importRecord(source, key), parentIndex: here.parentIndex })
  }
}

function hasNewerVersion(state: MergeState, candidate: NodeChange, current: NodeChange): boolean {
  // An unknown version counts as -1. If both are unknown, -1 > -1 is false and the receiving
  // file's version stays.
  const numberOf = ({ sourceLibraryKey, key, version }: NodeChange) =>
    state.options.libraryVersion?.(sourceLibraryKey!, key ?? '', version ?? '') ?? -1
  return numberOf(candidate) > numberOf(current)
}

function subtreeKeysOf(
  childrenByParent: ReadonlyMap<GuidText, ReadonlySet<GuidText>>,
  rootKey: GuidText,
): Set<GuidText> {
  const found = new Set([rootKey])
  // A set also visits keys that are added during the loop, each one once, so this reaches all
  // levels and ends even if parents form a circle.
  for (const key of found) for (const child of childrenByParent.get(key) ?? []) found.add(child)
  return found
}
