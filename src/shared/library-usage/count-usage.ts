import { guidKey, type NodeChange } from '../schema/index.ts'
import { sha1 } from '../sha1.ts'
import { isLocalLibraryKey } from '../store/records.ts'
import { STYLE_SLOTS, styleIdOf } from '../styles/styles.ts'
import { chosenModes } from '../variables/records.ts'
import { idText } from '../variables/values.ts'
import { boundVariableIdsOf, VARIABLE_SOURCES } from './references.ts'
import {
  type AssetType,
  MAX_REPORTED_ROWS,
  type UsageSnapshot,
  type UsedAsset,
  type UsedMode,
} from './usage.ts'

/** How many ancestors are searched at most. In damaged documents, layers can be inside each other. */
const MAX_ANCESTORS = 4096

/**
 * Counts how many layers use each asset and each variable mode of the organisation's libraries. Layers inside the local
 * copies of library assets aren't counted.
 */
function countUsage(nodes: Iterable<NodeChange>): Omit<UsageSnapshot, 'hash'> {
  const byId = new Map<string, NodeChange>()
  for (const node of nodes) if (node.guid) byId.set(guidKey(node.guid), node)
  const copy = (id: string | null) => {
    const node = id === null ? undefined : byId.get(id)
    if (!node?.key) return null
    // A variant doesn't store its source library, so use the source library of its component set.
    const set = byId.get(idText(node.parentIndex?.guid) ?? '')
    const library = node.sourceLibraryKey || (node.type === 'SYMBOL' && set?.sourceLibraryKey)
    if (!library || isLocalLibraryKey(library)) return null
    return { library, asset: node.key, node, set: node.sourceLibraryKey ? undefined : set?.key }
  }
  const isInCopy = createLibraryCopyCheck(byId)
  const assets = new Map<string, UsedAsset>()
  const modes = new Map<string, UsedMode>()
  const use = (id: string | null, type: AssetType) => {
    const used = copy(id)
    if (!used) return
    const { library, asset, set } = used
    incrementRowCount(assets, { library, asset, type })
    // using a variant also counts as using its component set
    if (set) incrementRowCount(assets, { library, asset: set, type })
  }

  for (const [id, node] of byId) {
    if (node.phase === 'REMOVED' || isInCopy(id)) continue
    if (node.type === 'INSTANCE') use(idText(node.symbolData?.symbolID), 'component')
    for (const style of new Set(STYLE_SLOTS.map((slot) => styleIdOf(node, slot))))
      if (copy(style)?.node.styleType) use(style, 'style')
    for (const variable of new Set(VARIABLE_SOURCES.flatMap((source) => boundVariableIdsOf(node, source))))
      if (copy(variable)?.node.type === 'VARIABLE') use(variable, 'variable')
    for (const [collection, mode] of chosenModes(node)) {
      const set = copy(collection)
      if (set?.node.type === 'VARIABLE_SET')
        incrementRowCount(modes, { library: set.library, collection: set.asset, mode })
    }
  }
  return { assets: sortRows(assets), modes: sortRows(modes) }
}

/** Counts which library assets a document uses. If there are too many, only the most used are returned. */
export function createUsageSnapshot(nodes: Iterable<NodeChange>): UsageSnapshot {
  const { assets, modes } = countUsage(nodes)
  const rows = {
    assets: keepMostUsed(assets, MAX_REPORTED_ROWS.assets),
    modes: keepMostUsed(modes, MAX_REPORTED_ROWS.modes),
  }
  return { ...rows, hash: sha1(new TextEncoder().encode(JSON.stringify(rows))) }
}

/**
 * Returns a function that tells whether a node is a copy of a library's asset or inside one. Results are remembered for
 * all nodes on the way up.
 */
function createLibraryCopyCheck(nodesById: ReadonlyMap<string, NodeChange>) {
  const known = new Map<string, boolean>()
  return (id: string): boolean => {
    const path: string[] = []
    let answer = false
    for (let at: string | null = id; at !== null && path.length < MAX_ANCESTORS; ) {
      const before = known.get(at)
      const node = nodesById.get(at)
      if (before !== undefined || !node || node.sourceLibraryKey) {
        answer = before ?? Boolean(node)
        break
      }
      path.push(at)
      at = idText(node.parentIndex?.guid)
    }
    for (const each of path) known.set(each, answer)
    return answer
  }
}

function incrementRowCount<Row extends { instances: number }>(
  rows: Map<string, Row>,
  rowFields: Omit<Row, 'instances'>,
) {
  // the key is also used to sort the rows
  const key = Object.values(rowFields).join('\0')
  const row = rows.get(key)
  if (row) row.instances++
  else rows.set(key, { ...rowFields, instances: 1 } as Row)
}

/** Sorts rows by their keys, independently of the language, so that the hash is the same on every device. */
const sortRows = <Row>(rows: ReadonlyMap<string, Row>): Row[] =>
  [...rows].sort(([a], [b]) => (a < b ? -1 : 1)).map(([, row]) => row)

function keepMostUsed<Row extends { instances: number }>(rows: Row[], maxRows: number): Row[] {
  if (rows.length <= maxRows) return rows
  const kept = new Set([...rows].sort((a, b) => b.instances - a.instances).slice(0, maxRows))
  return rows.filter((row) => kept.has(row))
}
