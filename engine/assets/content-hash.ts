import { findOverride, isInheritedRootField } from '../../src/shared/components/overrides.ts'
import { isEquivalentToAbsent } from '../../src/shared/document/index.ts'
import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { type SizingNode, sizingOf } from '../../src/shared/geometry/sizing.ts'
import { DERIVED, type GUID, guidKey, MODEL, type NodeChange } from '../../src/shared/schema/index.ts'
import { FIELDS_BY_STYLE_SLOT, STYLE_SLOTS, styleIdOf } from '../../src/shared/styles/styles.ts'
import { FIELDS_BY_PROPERTY } from '../../src/shared/variables/fields.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { assetKeyOf } from './keys.ts'
import { sha1Hex } from './sha1.ts'

/**
 * Fields that aren't part of an asset's content: its position in the file, its history, and its state as a published
 * asset.
 */
export const NON_CONTENT_FIELDS = new Set([
  'guid',
  'phase',
  'clearedFields',
  'key',
  'version',
  'publishedVersion',
  'publishID',
  'sharedSymbolVersion',
  'sourceLibraryKey',
  'libraryMoveInfo',
  'editInfo',
  'sectionStatusInfo',
  'isSoftDeleted',
  'derivedTextData',
  ...DERIVED,
])

/**
 * Returns an asset's root and all its descendants, each parent before its children. The variables of a collection
 * aren't its descendants, so they aren't included.
 */
export function listSubtreeNodes(root: DocNode): DocNode[] {
  const found: DocNode[] = []
  const visit = (node: DocNode) => {
    found.push(node)
    for (const child of [...node.nodes, ...node.motion]) visit(child)
  }
  visit(root)
  return found
}

/**
 * Returns the brushes and pattern layers that the layers' fills and strokes use, directly or through other patterns.
 * Leaves out the layers inside a pattern layer.
 */
export function listPaintSources(doc: Doc, layers: readonly DocNode[]): DocNode[] {
  const found = new Set<DocNode>()
  const known = new Set(layers)
  const open = [...layers]
  for (const layer of open)
    for (const source of directPaintSources(doc, layer.rec)) {
      if (known.has(source)) continue
      found.add(source)
      for (const each of listSubtreeNodes(source)) {
        known.add(each)
        open.push(each)
      }
    }
  return [...found]
}

export function* directPaintSources(
  doc: Doc,
  { strokeBrush, fillPaints, strokePaints }: Readonly<NodeChange>,
) {
  const brush = strokeBrush && doc.node(strokeBrush)
  if (brush) yield brush
  for (const paints of [fillPaints, strokePaints])
    for (const { type, sourceNodeId } of paints ?? []) {
      const source = type === 'PATTERN' && sourceNodeId && doc.node(sourceNodeId)
      if (source) yield source
    }
}

/** A cached content hash, with the brushes and pattern layers it depends on and their revisions at the time. */
interface CachedHash {
  stamp: string
  hash: string
  painted: readonly { source: DocNode; rev: number }[]
}

const cachedHashes = new WeakMap<DocNode, CachedHash>()

/**
 * Returns a hash of an asset's content, to detect changes. It is equal on all devices, and doesn't depend on the
 * asset's position or on the ids and order keys of its layers.
 */
export function contentHashOf(root: DocNode): string {
  // the hash contains the keys of referenced assets, so a changed key makes the cached hash invalid
  const stamp = `${root.rev} ${assetRegistryOf(root.doc).keyVersion} ${root.doc.file.key}`
  const known = cachedHashes.get(root)
  const isAsItWas = ({ source, rev }: CachedHash['painted'][number]) =>
    source.rev === rev && root.doc.node(source.guid) === source
  if (known?.stamp === stamp && known.painted.every(isAsItWas)) return known.hash
  const sources = listPaintSources(root.doc, listSubtreeNodes(root))
  const hash = sha1Hex(serializeContent(root, sources))
  cachedHashes.set(root, { stamp, hash, painted: sources.map((source) => ({ source, rev: source.rev })) })
  return hash
}

export function serializeContent(root: DocNode, paintSources: readonly DocNode[] = []): string {
  const tops = new Set([root, ...paintSources])
  const layers = [...tops].flatMap(listSubtreeNodes)
  const places = new Map(layers.map((layer, i) => [layer.key, i]))
  const writer = new ContentSerializer(root.doc, places)
  return layers
    .map((layer) => {
      const isTop = tops.has(layer)
      const parent = isTop ? '' : places.get(layer.parent!.key)
      const place = isTop ? serializeSize(layer) : serializePosition(layer)
      return `${parent}|${writer.serializeRecord(layer.rec, isTop ? ROOT_POSITION_FIELDS : LAYER_POSITION_FIELDS)}${place}`
    })
    .join('\n')
}

/**
 * Serialises a layer's size. Leaves out a width or height that layout computes, because it depends on the fonts of the
 * device.
 */
function serializeSize({ rec, parent }: DocNode): string {
  const { size } = rec
  // an instance's own size is in its overrides
  if (!size || rec.type === 'INSTANCE') return ''
  const isSet = (axis: 'x' | 'y') =>
    sizingOf(rec as SizingNode, (parent?.rec ?? null) as SizingNode | null, axis) === 'FIXED'
  return `size:${isSet('x') ? Math.fround(size.x) : ''},${isSet('y') ? Math.fround(size.y) : ''};`
}

/** Serialises a layer's size and transform. Leaves out the position if auto layout computes it. */
function serializePosition(layer: DocNode): string {
  const { rec, parent } = layer
  const flows = isAutoLayoutMode(parent?.rec.stackMode) && rec.stackPositioning !== 'ABSOLUTE'
  const { m00 = 1, m01 = 0, m02 = 0, m10 = 0, m11 = 1, m12 = 0 } = rec.transform ?? {}
  const place = flows ? [m00, m01, m10, m11] : [m00, m01, m02, m10, m11, m12]
  return `${serializeSize(layer)}at:${place.map((number) => Math.fround(number) + 0).join()};`
}

/**
 * Returns the fields whose values come from a style, variable or component property. The values stored in the record
 * itself may be outdated, so they aren't part of the content.
 */
function fieldsDefinedElsewhere(rec: Readonly<NodeChange>): Set<string> {
  const stale = new Set<string>()
  for (const slot of STYLE_SLOTS)
    if (styleIdOf(rec, slot)) for (const field of FIELDS_BY_STYLE_SLOT[slot]) stale.add(field)
  for (const { variableField } of rec.parameterConsumptionMap?.entries ?? [])
    for (const field of FIELDS_BY_PROPERTY[variableField!] ?? []) stale.add(field)
  if (rec.type === 'INSTANCE') {
    const own = (findOverride(rec.symbolData, []) ?? {}) as object
    for (const field in rec) if (isInheritedRootField(field) && !(field in own)) stale.add(field)
  }
  // a variable sets only a part of these values, such as the width in `minSize`, so the stored rest still matters
  for (const field of ['fontName', 'minSize', 'maxSize']) stale.delete(field)
  return stale
}

/** Fields that `serializeSize` and `serializePosition` write, so `serializeRecord` must leave them out. */
const LAYER_POSITION_FIELDS: ReadonlySet<string> = new Set(['parentIndex', 'size', 'transform'])
const ROOT_POSITION_FIELDS: ReadonlySet<string> = new Set([...LAYER_POSITION_FIELDS, 'sortPosition'])
const NOTHING: ReadonlySet<string> = new Set()

/** Returns the fields that are set in an object, always in the same order, so that equal objects have the same hash. */
function listPresentFields(type: string, value: object) {
  const { byName } = MODEL.definition(type)
  const fields = []
  for (const name in value) {
    const field = byName.get(name)
    if (field?.type && value[name as never] != null) fields.push(field)
  }
  return fields.sort((a, b) => a.value - b.value || (a.name < b.name ? -1 : 1))
}

class ContentSerializer {
  constructor(
    readonly doc: Doc,
    readonly places: ReadonlyMap<string, number>,
  ) {}

  serializeRecord(rec: Readonly<NodeChange>, excludedFields: ReadonlySet<string>): string {
    const stale = fieldsDefinedElsewhere(rec)
    let text = ''
    for (const { name, type, isArray } of listPresentFields('NodeChange', rec)) {
      if (name === 'symbolData' && stale.has(name)) {
        text += this.serializeOverrides(rec)
        continue
      }
      if (name === 'textData' && stale.has(name)) {
        text += this.serializeTextRuns(rec)
        continue
      }
      const value = rec[name as keyof NodeChange]
      if (NON_CONTENT_FIELDS.has(name) || stale.has(name) || excludedFields.has(name)) continue
      // leave out default values, except in an instance's overrides, where they replace the component's value
      if (!rec.guidPath && isEquivalentToAbsent(name, value)) continue
      text += `${name}:${this.serializeValue('NodeChange', name, type!, !!isArray, value)};`
    }
    return text
  }

  /**
   * Serialises the overrides of an instance whose component is chosen by a property. Leaves out the component itself,
   * as its stored value may be outdated.
   */
  serializeOverrides({ symbolData }: Readonly<NodeChange>): string {
    const { symbolID: _, ...rest } = symbolData!
    if (!rest.symbolOverrides?.length) return ''
    return `symbolData:${this.serializeValue('NodeChange', 'symbolData', 'SymbolData', false, rest)};`
  }

  /**
   * Serialises the character formatting of a text that comes from a property or variable. Leaves out the text itself,
   * as its stored value may be outdated.
   */
  serializeTextRuns({ textData }: Readonly<NodeChange>): string {
    const { characterStyleIDs, styleOverrideTable } = textData!
    if (!styleOverrideTable?.length) return ''
    const runs = { characterStyleIDs, styleOverrideTable }
    return `textData:${this.serializeValue('NodeChange', 'textData', 'TextData', false, runs)};`
  }

  serializeValue(
    ownerType: string,
    fieldName: string,
    type: string,
    isArray: boolean,
    value: unknown,
  ): string {
    if (value instanceof Uint8Array) return hex(value)
    if (isArray)
      return `[${(value as unknown[]).map((item) => this.serializeValue(ownerType, fieldName, type, false, item)).join()}]`
    if (MODEL.isBlobField(ownerType, fieldName))
      return hex(this.doc.blob(value as number) ?? new Uint8Array())
    if (type === 'GUID') return this.serializeReference(value as GUID)
    // files store 32-bit floats, so round to that precision; adding 0 turns -0 into 0
    if (type === 'float') return String(Math.fround(value as number) + 0)
    if (typeof value !== 'object') return JSON.stringify(typeof value === 'bigint' ? String(value) : value)
    if (type === 'NodeChange') return `{${this.serializeRecord(value as NodeChange, NOTHING)}}`
    const record = value as Record<string, unknown>
    let text = '{'
    for (const field of listPresentFields(type, record)) {
      const part = record[field.name]
      // skip a colour or value that a variable overrules
      if (record[`${field.name}Var`]) continue
      text += `${field.name}:${this.serializeValue(type, field.name, field.type!, !!field.isArray, part)};`
    }
    return `${text}}`
  }

  /** Describes a reference: by index for the asset's own layers, by key for other assets, and by id otherwise. */
  serializeReference(guid: GUID): string {
    const id = guidKey(guid)
    const place = this.places.get(id)
    if (place !== undefined) return `#${place}`
    const node = this.doc.node(id)
    const key = node && assetKeyOf(node)
    return key ? `@${key}` : id
  }
}

const hex = (bytes: Uint8Array) => {
  let text = ''
  for (const byte of bytes) text += byte.toString(16).padStart(2, '0')
  return text
}
