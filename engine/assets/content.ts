import { isRootField, overrideAt } from '../../src/shared/components/overrides.ts'
import { isAbsentValue } from '../../src/shared/document/index.ts'
import { isFlow } from '../../src/shared/document/kinds.ts'
import { type SizingNode, sizingOf } from '../../src/shared/geometry/sizing.ts'
import { DERIVED, type GUID, guidKey, MODEL, type NodeChange } from '../../src/shared/schema/index.ts'
import { SLOT_FIELDS, STYLE_SLOTS, styleIdOf } from '../../src/shared/styles/styles.ts'
import { FIELDS_OF } from '../../src/shared/variables/fields.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { shelfOf } from '../variables/shelf.ts'
import { keyHere } from './keys.ts'
import { sha1 } from './sha1.ts'

/** What says nothing about an asset itself: its place, its history, its marks as an asset. */
export const LEFT_OUT = new Set([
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

/** An asset's layers, back to front, itself first. A collection comes without its variables. */
export function layersOf(root: DocNode): DocNode[] {
  const found: DocNode[] = []
  const visit = (node: DocNode) => {
    found.push(node)
    for (const child of [...node.nodes, ...node.motion]) visit(child)
  }
  visit(root)
  return found
}

/** The brushes and patterns' layers that layers are painted with, and those that these need, but for what lies in them. */
export function paintSources(doc: Doc, layers: readonly DocNode[]): DocNode[] {
  const found = new Set<DocNode>()
  const known = new Set(layers)
  const open = [...layers]
  for (const layer of open)
    for (const source of paintedWith(doc, layer.rec)) {
      if (known.has(source)) continue
      found.add(source)
      for (const each of layersOf(source)) {
        known.add(each)
        open.push(each)
      }
    }
  return [...found]
}

export function* paintedWith(doc: Doc, { strokeBrush, fillPaints, strokePaints }: Readonly<NodeChange>) {
  const brush = strokeBrush && doc.node(strokeBrush)
  if (brush) yield brush
  for (const paints of [fillPaints, strokePaints])
    for (const { type, sourceNodeId } of paints ?? []) {
      const source = type === 'PATTERN' && sourceNodeId && doc.node(sourceNodeId)
      if (source) yield source
    }
}

/** With the brushes and patterns that were looked at, as they were then. */
interface Hashed {
  stamp: string
  hash: string
  painted: readonly { source: DocNode; rev: number }[]
}

const hashes = new WeakMap<DocNode, Hashed>()

/**
 * Names an asset's content: equal on every computer, and the same after the asset was moved on its page or its layers
 * got other ids or order keys.
 */
export function versionHash(root: DocNode): string {
  // other assets are named by their keys
  const stamp = `${root.rev} ${shelfOf(root.doc).keyVersion} ${root.doc.file.key}`
  const known = hashes.get(root)
  const isAsItWas = ({ source, rev }: Hashed['painted'][number]) =>
    source.rev === rev && root.doc.node(source.guid) === source
  if (known?.stamp === stamp && known.painted.every(isAsItWas)) return known.hash
  const sources = paintSources(root.doc, layersOf(root))
  const hash = sha1(contentText(root, sources))
  hashes.set(root, { stamp, hash, painted: sources.map((source) => ({ source, rev: source.rev })) })
  return hash
}

export function contentText(root: DocNode, painted: readonly DocNode[] = []): string {
  const tops = new Set([root, ...painted])
  const layers = [...tops].flatMap(layersOf)
  const places = new Map(layers.map((layer, i) => [layer.key, i]))
  const writer = new Writer(root.doc, places)
  return layers
    .map((layer) => {
      const isTop = tops.has(layer)
      const parent = isTop ? '' : places.get(layer.parent!.key)
      const place = isTop ? sizeText(layer) : placeText(layer)
      return `${parent}|${writer.node(layer.rec, isTop ? ROOT_PLACE : PLACE)}${place}`
    })
    .join('\n')
}

/** Sides that layout decides are as large as fonts and contents make them here: only set ones are content. */
function sizeText({ rec, parent }: DocNode): string {
  const { size } = rec
  // an instance's own size stands in its changes
  if (!size || rec.type === 'INSTANCE') return ''
  const isSet = (axis: 'x' | 'y') =>
    sizingOf(rec as SizingNode, (parent?.rec ?? null) as SizingNode | null, axis) === 'FIXED'
  return `size:${isSet('x') ? Math.fround(size.x) : ''},${isSet('y') ? Math.fround(size.y) : ''};`
}

/** Likewise for places in a flow. */
function placeText(layer: DocNode): string {
  const { rec, parent } = layer
  const flows = isFlow(parent?.rec.stackMode) && rec.stackPositioning !== 'ABSOLUTE'
  const { m00 = 1, m01 = 0, m02 = 0, m10 = 0, m11 = 1, m12 = 0 } = rec.transform ?? {}
  const place = flows ? [m00, m01, m10, m11] : [m00, m01, m02, m10, m11, m12]
  return `${sizeText(layer)}at:${place.map((number) => Math.fround(number) + 0).join()};`
}

/** Plain values beside something that decides them may be old: they are no content. */
function staleFields(rec: Readonly<NodeChange>): Set<string> {
  const stale = new Set<string>()
  for (const slot of STYLE_SLOTS)
    if (styleIdOf(rec, slot)) for (const field of SLOT_FIELDS[slot]) stale.add(field)
  for (const { variableField } of rec.parameterConsumptionMap?.entries ?? [])
    for (const field of FIELDS_OF[variableField!] ?? []) stale.add(field)
  if (rec.type === 'INSTANCE') {
    const own = (overrideAt(rec.symbolData, []) ?? {}) as object
    for (const field in rec) if (isRootField(field) && !(field in own)) stale.add(field)
  }
  // a bound field that decides only a part of its record keeps the rest
  for (const field of ['fontName', 'minSize', 'maxSize']) stale.delete(field)
  return stale
}

/** Said apart, as far as they are content. */
const PLACE: ReadonlySet<string> = new Set(['parentIndex', 'size', 'transform'])
const ROOT_PLACE: ReadonlySet<string> = new Set([...PLACE, 'sortPosition'])
const NOTHING: ReadonlySet<string> = new Set()

/** The fields that a value has, in an order that is the same however it was made. */
function fieldsOf(type: string, value: object) {
  const { byName } = MODEL.def(type)
  const fields = []
  for (const name in value) {
    const field = byName.get(name)
    if (field?.type && value[name as never] != null) fields.push(field)
  }
  return fields.sort((a, b) => a.value - b.value || (a.name < b.name ? -1 : 1))
}

class Writer {
  constructor(
    readonly doc: Doc,
    readonly places: ReadonlyMap<string, number>,
  ) {}

  node(rec: Readonly<NodeChange>, without: ReadonlySet<string>): string {
    const stale = staleFields(rec)
    let text = ''
    for (const { name, type, isArray } of fieldsOf('NodeChange', rec)) {
      if (name === 'symbolData' && stale.has(name)) {
        text += this.changesInside(rec)
        continue
      }
      if (name === 'textData' && stale.has(name)) {
        text += this.runsIn(rec)
        continue
      }
      const value = rec[name as keyof NodeChange]
      if (LEFT_OUT.has(name) || stale.has(name) || without.has(name)) continue
      // in an instance's change even a usual value says something
      if (!rec.guidPath && isAbsentValue(name, value)) continue
      text += `${name}:${this.value('NodeChange', name, type!, !!isArray, value)};`
    }
    return text
  }

  /** A property decides which component an instance shows, not what was changed in there. */
  changesInside({ symbolData }: Readonly<NodeChange>): string {
    const { symbolID: _, ...rest } = symbolData!
    if (!rest.symbolOverrides?.length) return ''
    return `symbolData:${this.value('NodeChange', 'symbolData', 'SymbolData', false, rest)};`
  }

  /** A property or a variable decides the words, not how some of them look. */
  runsIn({ textData }: Readonly<NodeChange>): string {
    const { characterStyleIDs, styleOverrideTable } = textData!
    if (!styleOverrideTable?.length) return ''
    const runs = { characterStyleIDs, styleOverrideTable }
    return `textData:${this.value('NodeChange', 'textData', 'TextData', false, runs)};`
  }

  value(owner: string, name: string, type: string, isArray: boolean, value: unknown): string {
    if (value instanceof Uint8Array) return hex(value)
    if (isArray)
      return `[${(value as unknown[]).map((item) => this.value(owner, name, type, false, item)).join()}]`
    if (MODEL.isBlobField(owner, name)) return hex(this.doc.blob(value as number) ?? new Uint8Array())
    if (type === 'GUID') return this.reference(value as GUID)
    // one text for each number a file can hold, and none for a negative zero
    if (type === 'float') return String(Math.fround(value as number) + 0)
    if (typeof value !== 'object') return JSON.stringify(typeof value === 'bigint' ? String(value) : value)
    if (type === 'NodeChange') return `{${this.node(value as NodeChange, NOTHING)}}`
    const record = value as Record<string, unknown>
    let text = '{'
    for (const field of fieldsOf(type, record)) {
      const part = record[field.name]
      // the colour beside a bound one, and the like
      if (record[`${field.name}Var`]) continue
      text += `${field.name}:${this.value(type, field.name, field.type!, !!field.isArray, part)};`
    }
    return `${text}}`
  }

  /** Layers of the asset by their place, other assets by their key, the rest by its id. */
  reference(guid: GUID): string {
    const id = guidKey(guid)
    const place = this.places.get(id)
    if (place !== undefined) return `#${place}`
    const node = this.doc.node(id)
    const key = node && keyHere(node)
    return key ? `@${key}` : id
  }
}

const hex = (bytes: Uint8Array) => {
  let text = ''
  for (const byte of bytes) text += byte.toString(16).padStart(2, '0')
  return text
}
