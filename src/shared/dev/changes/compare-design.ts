import { valueOrDefault } from '../../document/default-values.ts'
import { isAutoLayoutMode, isIdInsideInstance } from '../../document/layer-kinds.ts'
import { type BlobLookup, valuesEqual } from '../../document/schema-values.ts'
import { sizingOf } from '../../geometry/sizing.ts'
import { type EngineNodeChange, type GuidText, MODEL } from '../../schema/index.ts'
import { fieldLabel, isDesignField } from './fields.ts'
import { formatPropertyValue, NONE } from './values.ts'

/** Compares two versions of a design and lists the changes layer by layer. */

export type LayerRecord = EngineNodeChange & { guid: GuidText }
type Layers = ReadonlyMap<string, LayerRecord>

export interface PropertyChange {
  /** Name of the changed field, or "layer" if a layer was added to an instance or removed from it. */
  field: string
  /** English name of the field, to translate with `t`. */
  label: string
  /** For a component property, the name that the user gave to it. */
  property?: string
  before: string
  after: string
  /** For a change inside an instance, the layer that was changed. Missing if the instance itself was changed. */
  layer?: { id: GuidText; name: string }
}
export interface LayerChange {
  id: GuidText
  name: string
  type: string
  kind: 'Added' | 'Edited' | 'Deleted'
  /** Nesting depth of the layer. The design itself has a depth of 0. */
  depth: number
  changes: PropertyChange[]
}

/** Reads data of one version of the file that isn't in the records of its layers. */
export interface VersionReader {
  /**
   * Returns a blob by its index in the file. Indexes differ between versions, so outlines must be compared by the
   * contents of their blobs.
   */
  blob: BlobLookup
  /** Returns the values of a layer's component properties by the property's name. */
  properties(layer: GuidText): ReadonlyMap<string, string>
  componentName(component: string): string | null
}
export interface VersionReaders {
  before: VersionReader
  after: VersionReader
}
const NO_BYTES = new Uint8Array()
const UNREAD: VersionReader = { blob: () => NO_BYTES, properties: () => new Map(), componentName: () => null }
const UNKNOWN: VersionReaders = { before: UNREAD, after: UNREAD }

/** Returns the changed layers of a design, in the order of the Layers panel. */
export function diffDesign(
  rootId: GuidText,
  before: readonly LayerRecord[],
  after: readonly LayerRecord[],
  readers: VersionReaders = UNKNOWN,
): LayerChange[] {
  const [old, now] = [indexLayerTree(rootId, before), indexLayerTree(rootId, after)]
  const found: LayerChange[] = []
  const tell = (
    { guid, name = '', type = 'FRAME' }: LayerRecord,
    kind: LayerChange['kind'],
    depth: number,
    changes: PropertyChange[] = [],
  ) => found.push({ id: guid, name, type, kind, depth, changes })

  // Layers that still exist were only moved to another parent. They are listed there, and not as deleted.
  const gone = (layer: LayerRecord, depth: number) => {
    if (now.layers.has(layer.guid)) return
    tell(layer, 'Deleted', depth)
    for (const child of old.childrenOf(layer.guid)) gone(child, depth + 1)
  }
  const visit = (layer: LayerRecord, depth: number) => {
    const was = old.layers.get(layer.guid)
    if (!was) tell(layer, 'Added', depth)
    else {
      const parent = now.layers.get(layer.parentIndex?.guid ?? '')
      const changes = compareLayerProperties(was, layer, readers).filter(
        ({ field }) => !isCausedByAutoLayout(field, was, layer, parent),
      )
      if (layer.type === 'INSTANCE')
        for (const each of compareInstanceLayers(
          old.inside.get(layer.guid),
          now.inside.get(layer.guid),
          readers,
        ))
          changes.push(each)
      if (changes.length) tell(layer, 'Edited', depth, changes)
    }
    for (const child of now.childrenOf(layer.guid)) visit(child, depth + 1)
    for (const child of old.childrenOf(layer.guid)) gone(child, depth + 1)
  }
  const design = now.layers.get(rootId)
  const earlier = old.layers.get(rootId)
  if (design) visit(design, 0)
  else if (earlier) gone(earlier, 0)
  return found
}

/** Whether a layer's position or size only changed as a result of auto layout. */
function isCausedByAutoLayout(
  field: string,
  before: LayerRecord,
  after: LayerRecord,
  parent: LayerRecord | undefined,
): boolean {
  if (field === 'transform') {
    const turned = (['m00', 'm01', 'm10', 'm11'] as const).some(
      (part) => Math.fround(before.transform?.[part] ?? 0) !== Math.fround(after.transform?.[part] ?? 0),
    )
    return !turned && isAutoLayoutMode(parent?.stackMode) && after.stackPositioning !== 'ABSOLUTE'
  }
  if (field !== 'size') return false
  const moved = (axis: 'x' | 'y') =>
    Math.fround(before.size?.[axis] ?? 0) !== Math.fround(after.size?.[axis] ?? 0)
  return (['x', 'y'] as const).every((axis) => !moved(axis) || sizingOf(after, parent, axis) !== 'FIXED')
}

function indexLayerTree(rootId: GuidText, records: readonly LayerRecord[]) {
  const layers = new Map<string, LayerRecord>()
  const children = new Map<string, LayerRecord[]>()
  for (const record of records) {
    if (isIdInsideInstance(record.guid)) continue
    layers.set(record.guid, record)
    const parent = record.parentIndex?.guid
    if (!parent || record.guid === rootId) continue
    const among = children.get(parent)
    if (among) among.push(record)
    else children.set(parent, [record])
  }
  const position = (record: LayerRecord) => record.parentIndex?.position ?? ''
  // The Layers panel lists the front layer first. In auto layout, it lists layers in their order from start to end
  // instead.
  for (const [parent, list] of children) {
    const first = isAutoLayoutMode(layers.get(parent)?.stackMode) ? -1 : 1
    list.sort((a, b) => (position(a) < position(b) ? first : position(a) > position(b) ? -first : 0))
  }
  return {
    layers,
    inside: groupLayersByInstance(records),
    childrenOf: (id: string): readonly LayerRecord[] => children.get(id) ?? [],
  }
}

const MOST_ANCESTORS = 256

/** Returns the layers inside instances, grouped by instance. */
function groupLayersByInstance(
  records: readonly LayerRecord[],
): ReadonlyMap<string, ReadonlyMap<string, LayerRecord>> {
  const inner = new Map(
    records.filter(({ guid }) => isIdInsideInstance(guid)).map((record) => [record.guid, record]),
  )
  const found = new Map<string, Map<string, LayerRecord>>()
  for (const record of inner.values()) {
    let parent = record.parentIndex?.guid
    for (let i = 0; parent && isIdInsideInstance(parent) && i < MOST_ANCESTORS; i++)
      parent = inner.get(parent)?.parentIndex?.guid
    if (!parent || isIdInsideInstance(parent)) continue
    const among = found.get(parent)
    if (among) among.set(record.guid, record)
    else found.set(parent, new Map([[record.guid, record]]))
  }
  return found
}

/** Fields whose changes are ignored if they are too small to be visible in the formatted value. */
const AS_SHOWN = new Set(['transform', 'size', 'symbolData'])

/** Returns a field's value. For a number or boolean that isn't set, returns the default value. */
function plainValue(layer: LayerRecord, field: keyof LayerRecord): unknown {
  const value = valueOrDefault(layer, field)
  return layer[field] != null || typeof value === 'number' || typeof value === 'boolean' ? value : undefined
}

/** Fields that contain component properties. Their changes are listed separately for each property. */
const PROPERTIES = new Set(['componentPropAssignments', 'componentPropDefs', 'variantPropSpecs'])
const COMPONENTS = new Set(['symbolData', 'overriddenSymbolID'])

function compareLayerProperties(
  before: LayerRecord,
  after: LayerRecord,
  readers: VersionReaders = UNKNOWN,
): PropertyChange[] {
  const { byName } = MODEL.definition('NodeChange')
  const found: PropertyChange[] = []
  let hasProperties = false
  for (const field of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (!isDesignField(field)) continue
    const name = field as keyof LayerRecord
    const [was, is] = [before[name], after[name]]
    const texts = {
      before: formatPropertyValue(field, plainValue(before, name)),
      after: formatPropertyValue(field, plainValue(after, name)),
    }
    if (field === 'parentIndex') {
      if (texts.before !== texts.after) found.push({ field, label: 'Parent', ...texts })
      continue
    }
    const { type, isArray } = byName.get(field)!
    if ((was == null && is == null) || !type) continue
    const { before: old, after: now } = readers
    if (valuesEqual(MODEL, type, isArray, roundToFloat32(was), roundToFloat32(is), old.blob, now.blob))
      continue
    if (texts.before === texts.after && AS_SHOWN.has(field)) continue
    if (PROPERTIES.has(field)) {
      hasProperties = true
      continue
    }
    if (COMPONENTS.has(field)) {
      texts.before = old.componentName(texts.before) ?? texts.before
      texts.after = now.componentName(texts.after) ?? texts.after
    }
    found.push({ field, label: fieldLabel(field), ...texts })
  }
  if (hasProperties) found.push(...compareComponentProperties(before, after, readers))
  return found.sort((a, b) => a.label.localeCompare(b.label))
}

function compareComponentProperties(
  before: LayerRecord,
  after: LayerRecord,
  readers: VersionReaders,
): PropertyChange[] {
  const was = readers.before.properties(before.guid)
  const is = readers.after.properties(after.guid)
  return [...new Set([...was.keys(), ...is.keys()])].flatMap((property) => {
    const [old, now] = [was.get(property) ?? NONE, is.get(property) ?? NONE]
    if (old === now) return []
    const field = `componentProperties.${property}`
    return [{ field, label: 'Component properties', property, before: old, after: now }]
  })
}

/** Rounds numbers to 32 bits, as files store them. Documents that are being edited have more precise numbers. */
function roundToFloat32(value: unknown): unknown {
  if (typeof value === 'number') return Math.fround(value)
  if (Array.isArray(value)) return value.map(roundToFloat32)
  if (value === null || typeof value !== 'object' || ArrayBuffer.isView(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, roundToFloat32(each)]))
}

/** Returns the changes of the layers inside an instance. */
function compareInstanceLayers(
  before: Layers | undefined,
  after: Layers | undefined,
  readers: VersionReaders = UNKNOWN,
): PropertyChange[] {
  const found: PropertyChange[] = []
  const placeOf = ({ guid: id, name = '' }: LayerRecord) => ({ id, name })
  const lone = (record: LayerRecord, what: 'Added' | 'Deleted') =>
    found.push({ field: 'layer', label: 'Layer', before: '—', after: what, layer: placeOf(record) })
  for (const [id, record] of after ?? []) {
    const was = before?.get(id)
    if (!was) lone(record, 'Added')
    else
      for (const change of compareLayerProperties(was, record, readers))
        if (change.field !== 'parentIndex') found.push({ ...change, layer: placeOf(record) })
  }
  for (const [id, record] of before ?? []) if (!after?.has(id)) lone(record, 'Deleted')
  return found
}
