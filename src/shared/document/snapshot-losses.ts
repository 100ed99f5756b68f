import { DERIVED, type GuidText, guidKey, type NodeChange } from '../schema/index.ts'
import { isEquivalentToAbsent } from './default-values.ts'
import type { NodeTable } from './node-table.ts'

export interface LossReport {
  missingNodes: number
  /** For each field name, how many layers lost their value of this field. */
  droppedFields: Map<string, number>
  total: number
  /** Descriptions of the first few losses, such as "12:34 (TEXT) textData". */
  examples: string[]
}

const MOST_EXAMPLES = 8
/**
 * Fields that may be missing in a snapshot without being a loss: fields that only describe a change, the time of the
 * last edit, and computed values.
 */
const IGNORED_FIELDS: ReadonlySet<string> = new Set([
  'guid',
  'phase',
  'clearedFields',
  'editInfo',
  ...DERIVED,
])

/**
 * Finds data that a snapshot written by the engine has lost: layers and fields that the stored document (`stored`) has
 * but the snapshot lacks. `changedByUser` lists the fields of each layer that may be missing because the user changed
 * them. The field "*" means the whole layer.
 */
export function findSnapshotLosses(
  stored: NodeTable,
  snapshot: NodeTable,
  changedByUser: ReadonlyMap<GuidText, ReadonlySet<string>> = new Map(),
): LossReport {
  const report: LossReport = { missingNodes: 0, droppedFields: new Map(), total: 0, examples: [] }
  const lost = (key: GuidText, node: NodeChange, what: string) => {
    report.total++
    if (report.examples.length < MOST_EXAMPLES) report.examples.push(`${key} (${node.type ?? '?'}) ${what}`)
  }
  const isPurgeable = createPurgeableNodeCheck(stored)
  for (const [key, node] of stored.nodes) {
    const touched = changedByUser.get(key)
    if (touched?.has('*')) continue
    const kept = snapshot.nodes.get(key) as Record<string, unknown> | undefined
    if (!kept) {
      if (isPurgeable(node)) continue
      report.missingNodes++
      lost(key, node, 'missing')
      continue
    }
    for (const [name, value] of Object.entries(node)) {
      if (
        IGNORED_FIELDS.has(name) ||
        touched?.has(name) ||
        !isEquivalentToAbsent(name, kept[name], stored.model)
      )
        continue
      if (
        !stored.model.definition('NodeChange').byName.has(name) ||
        isEquivalentToAbsent(name, value, stored.model)
      )
        continue
      report.droppedFields.set(name, (report.droppedFields.get(name) ?? 0) + 1)
      lost(key, node, name)
    }
  }
  return report
}

/**
 * Returns a function that tells whether a layer belongs to a deleted component without instances. A snapshot may omit
 * such layers, because deleted components are kept only for their instances.
 */
function createPurgeableNodeCheck(table: NodeTable): (node: NodeChange) => boolean {
  let used: Set<GuidText> | undefined
  const isUsed = (main: NodeChange) => {
    used ??= findUsedComponents(table)
    return used.has(guidKey(main.guid!))
  }
  return (node) => {
    const seen = new Set<NodeChange>()
    for (let at: NodeChange | undefined = node; at && !seen.has(at); ) {
      if (at.isSoftDeleted && !isUsed(at)) return true
      seen.add(at)
      at = at.parentIndex && table.get(at.parentIndex.guid)
    }
    return false
  }
}

function findUsedComponents(table: NodeTable): Set<GuidText> {
  const used = new Set<GuidText>()
  const use = (node: NodeChange) => {
    for (const guid of [node.symbolData?.symbolID, node.overriddenSymbolID]) if (guid) used.add(guidKey(guid))
  }
  for (const node of table.nodes.values()) {
    use(node)
    for (const entry of node.symbolData?.symbolOverrides ?? []) use(entry)
  }
  return used
}
