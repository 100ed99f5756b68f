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
export function mergeLibraryComponents(run: MergeState) {
  const { target, source } = run.tables
  const rootIn = createLibraryComponentFinder(target)
  let children: Record<'target' | 'source', ReturnType<typeof groupByParent>> | undefined
  for (const [key, here] of target.nodes) {
    const there = source.nodes.get(key)
    if (!here.sourceLibraryKey || !there?.sourceLibraryKey || here.version === there.version) continue
    const before = run.base.nodes.get(key)
    if (before && (before.version === here.version || before.version === there.version)) continue
    if (rootIn(key) !== key) continue
    children ??= { target: groupByParent(target.nodes), source: groupByParent(source.nodes) }
    const [old, now] = [withDescendants(children.target, key), withDescendants(children.source, key)]
    for (const each of [...old, ...now]) run.finishedNodes.add(each)
    if (!hasNewerVersion(run, there, here)) continue
    for (const each of old) if (!source.nodes.has(each)) run.merged.delete(each)
    for (const each of now) run.merged.set(each, run.importRecord(source, each)!)
    run.merged.set(key, { ...run.importRecord(source, key), parentIndex: here.parentIndex })
  }
}

function hasNewerVersion(run: MergeState, one: NodeChange, other: NodeChange): boolean {
  const numberOf = ({ sourceLibraryKey, key, version }: NodeChange) =>
    run.options.libraryVersion?.(sourceLibraryKey!, key ?? '', version ?? '') ?? -1
  return numberOf(one) > numberOf(other)
}

function withDescendants(
  children: ReadonlyMap<GuidText, ReadonlySet<GuidText>>,
  top: GuidText,
): Set<GuidText> {
  const found = new Set([top])
  for (const key of found) for (const child of children.get(key) ?? []) found.add(child)
  return found
}
