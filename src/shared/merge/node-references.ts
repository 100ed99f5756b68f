import { visitNestedValues } from '../document/index.ts'
import { type GuidText, guidKey, type NodeChange, type SchemaModel } from '../schema/index.ts'
import { type NodeChanges, readField } from './differences.ts'
import { MISSING_VALUE } from './keyed-fields.ts'

/**
 * Schema types that refer to other nodes, with the fields that contain the references. The reference to a node's parent
 * isn't included.
 */
const REFERENCE_FIELDS_BY_TYPE: ReadonlyMap<string, readonly string[]> = new Map([
  ['NodeChange', ['overriddenSymbolID', 'strokeBrush']],
  ['SymbolData', ['symbolID']],
  ['PrototypeAction', ['transitionNodeID']],
  ['ComponentPropValue', ['guidValue']],
  ['Paint', ['sourceNodeId']],
  ['Hyperlink', ['guid']],
  ['SymbolId', ['guid']],
  ['StyleId', ['guid']],
  ['VariableID', ['guid']],
  ['VariableSetID', ['guid']],
  ['AnimationPresetId', ['guid']],
  ['KeyframeTrackId', ['guid']],
])
const REFERENCE_TYPES: ReadonlySet<string> = new Set(REFERENCE_FIELDS_BY_TYPE.keys())

type Id = { sessionID?: unknown; localID: number } | null | undefined

/** Adds to `references` the ids of all nodes to which a field's value refers. */
export function collectReferences(
  model: SchemaModel,
  field: string,
  value: unknown,
  references: Set<GuidText>,
) {
  if (value === MISSING_VALUE || value == null) return
  visitNestedValues(model, 'NodeChange', { [field]: value }, REFERENCE_TYPES, (definition, record) => {
    for (const name of REFERENCE_FIELDS_BY_TYPE.get(definition)!) {
      const id = record[name] as Id
      if (typeof id?.sessionID === 'number')
        references.add(guidKey({ sessionID: id.sessionID, localID: id.localID }))
    }
  })
}

/** Returns the nodes that the new record refers to and the old one didn't. */
export function findNewReferences(
  model: SchemaModel,
  delta: NodeChanges,
  before: NodeChange | undefined,
  after: NodeChange | undefined,
): Set<GuidText> {
  const found = new Set<GuidText>()
  for (const field of new Set([...delta.fields, ...delta.items].map((change) => change.field))) {
    if (field === 'parentIndex') continue
    const [old, now] = [new Set<GuidText>(), new Set<GuidText>()]
    collectReferences(model, field, readField(before, field), old)
    collectReferences(model, field, readField(after, field), now)
    for (const key of now) if (!old.has(key)) found.add(key)
  }
  return found
}
