import { SLOT_LOOK_FIELDS } from '../../src/shared/components/overrides.ts'
import { withRest } from '../../src/shared/document/index.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Fields, Layer } from '../layer.ts'
import { type Scope, scopeAt } from '../variables/scope.ts'
import { isPlain, Place, shownFields } from '../variables/shown.ts'
import { type Body, heldSize, Sub } from './body.ts'
import { type Expansion, expand, expandOnPage } from './content.ts'
import { isDeepest } from './depth.ts'
import { InnerLayer } from './inner.ts'
import { mainAround, mainRecord } from './mains.ts'

/** What stored layers show once variables, styles and components have their say. */

/** What an instance shows, with the record that it was worked out for. */
type Shows = { rec: Readonly<NodeChange>; expansion: Expansion } | undefined

/** Fields that instances go by for the moment, though their records don't hold them. */
export const pretended = new WeakMap<DocNode, Partial<NodeChange>>()

/** What an instance shows is worked out anew when next asked for. */
export function forgetInstance(node: DocNode) {
  const known = node.shows as Shows
  known?.expansion.content?.letGo()
  node.shows = undefined
}

/** Whether an instance still shows what it did with an earlier record: a drag must not make all in it anew. */
const showsSame = (a: Readonly<NodeChange>, b: Readonly<NodeChange>) =>
  a === b ||
  (a.symbolData === b.symbolData &&
    a.componentPropAssignments === b.componentPropAssignments &&
    a.overriddenSymbolID === b.overriddenSymbolID &&
    a.variableModeBySetMap === b.variableModeBySetMap &&
    a.parentIndex === b.parentIndex &&
    !a.parameterConsumptionMap &&
    !b.parameterConsumptionMap)

/** The place of a stored layer: inside a component, properties show their first values. */
export function placeOf(node: DocNode, doc: Doc, modes: DocNode | null = node): Place {
  const main = mainAround(node)
  return new Place(scopeAt(modes, doc), main && mainRecord(main, doc))
}

export function expansionOf(node: DocNode): Expansion {
  const known = node.shows as Shows
  if (known && showsSame(known.rec, node.rec) && !known.expansion.content?.dead) return known.expansion
  const { doc } = node
  // its own choice of modes counts inside it, not for what it is
  const place = placeOf(node, doc, node.parent)
  const main = mainAround(node.parent)
  const rec = pretended.has(node) ? { ...node.rec, ...pretended.get(node) } : node.rec
  const expansion = main ? expand(doc, { rec, fixed: null }, place, [main]) : expandOnPage(doc, rec, place)
  expansion.content?.hold()
  known?.expansion.content?.letGo()
  node.shows = { rec: node.rec, expansion } satisfies Shows
  return expansion
}

export const bodyOfInstance = (node: DocNode): Body | null =>
  expansionOf(node).content?.inPhase(node.phase).body(node.laid.size) ?? null

const GONE_BY = new Set(['INSTANCE', 'SYMBOL', 'VARIABLE', 'VARIABLE_SET', 'VARIABLE_OVERRIDE'])

/**
 * Whether a stored layer looks as its record says and no other goes by it. Most are like that, and a step over thousands
 * asks each of them several times.
 */
export function standsAlone(node: DocNode): boolean {
  const { rec } = node
  if (node.alone === rec) return true
  if (GONE_BY.has(node.type) || rec.isSlotContent || rec.isStateGroup || rec.styleType || !isPlain(rec))
    return false
  node.alone = rec
  return true
}

/** What an instance's record would hold if it held everything it shows. */
const asRecord = new WeakMap<object, Partial<NodeChange>>()

export function overlay(node: DocNode): Partial<Fields> | null {
  const rest = atRest(node)
  const moved = node.posed?.fields
  if (!moved) return rest
  const both = { ...rest, ...moved }
  asRecord.set(both, { ...(rest && (asRecord.get(rest) ?? rest)), ...moved })
  return both
}

/** The same without what motion makes of the layer at a time. */
export function atRest(node: DocNode): Partial<Fields> | null {
  if (standsAlone(node)) return null
  const { rec, doc } = node
  if (rec.type === 'INSTANCE') {
    const { content, own } = expansionOf(node)
    if (content) {
      const size = heldSize(rec, node.parent, content)
      const over = own || size ? { ...content.over, ...own, ...(size && { size }) } : content.over
      if (!asRecord.has(over))
        asRecord.set(over, own || size ? { ...content.shown, ...own, ...(size && { size }) } : content.shown)
      return over as Partial<Fields>
    }
  }
  if (rec.isSlotContent && node.parent?.rec.type === 'INSTANCE') {
    for (const sub of bodyOfInstance(node.parent)?.deep() ?? []) if (sub.filling === node) return lookOf(sub)
  }
  // the place of most layers makes no difference
  return isPlain(rec) ? null : (shownFields(rec, placeOf(node, doc)) as Partial<Fields> | null)
}

/** Why these layers can't lie in that place: a component would come to show itself, or too many in one another. */
export function barredFrom(nodes: readonly DocNode[], parent: DocNode): 'circular' | 'too-deep' | null {
  const around = mainAround(parent)
  if (!around) return null
  let isDeep = false
  const shows = (node: DocNode): boolean => {
    const main = node.rec.type === 'INSTANCE' ? expansionOf(node).content?.main : null
    if (main && isDeepest(main)) isDeep = true
    return node === around || main?.node === around || !!main?.holds.has(around) || node.nodes.some(shows)
  }
  return nodes.some(shows) ? 'circular' : isDeep ? 'too-deep' : null
}

/** What fills a slot looks like the slot and lays its layers out like it. */
function lookOf(slot: Sub): Partial<Fields> {
  const look: Record<string, unknown> = { isSlot: true }
  for (const field of SLOT_LOOK_FIELDS) look[field] = slot.get(field)
  return look as Partial<Fields>
}

/** The effective record of any layer, absent fields absent, with the box after layout. */
export function recordOf(layer: Layer): NodeChange {
  if (layer instanceof InnerLayer) return layer.record
  if (layer instanceof Sub) return { ...layer.shown, ...layer.laid } as NodeChange
  const node = layer as DocNode
  node.get('name')
  const { rec, over } = node
  const shown = over ? (asRecord.get(over) ?? over) : null
  // most records say all there is to see
  if (!shown && rec.size === node.laid.size && rec.transform === node.laid.transform) return rec
  const record = rec.type === 'INSTANCE' && shown ? withRest(shown, rec) : { ...rec, ...shown }
  record.type = rec.type
  record.size = (rec.size || shown?.size) && node.laid.size
  record.transform = rec.transform && node.laid.transform
  return record
}

/** The modes that count for a layer's own fields. */
export function scopeOf(layer: Layer): Scope {
  if (layer instanceof InnerLayer) return layer.sub.place.scope
  if (layer instanceof Sub) return layer.place.scope
  return scopeAt(layer as DocNode, layer.node.doc)
}

/** Where the values of a layer's own fields come from: its modes, and the properties around it. */
export function valuesAt(layer: Layer): Place {
  if (layer instanceof InnerLayer) return layer.sub.place
  return layer instanceof Sub ? layer.place : placeOf(layer as DocNode, layer.node.doc)
}

/** The layers that stand for an instance when it is painted: equal instances share them, and their picture. */
export function paintedAs(layer: Layer): Layer | null {
  // what motion makes of this one isn't theirs
  if (layer.posed?.fields) return null
  if (layer instanceof Sub) return layer.isInstance ? (layer.inner?.root ?? null) : null
  if (layer instanceof InnerLayer) return layer.sub.isInstance ? (layer.sub.inner?.root ?? null) : null
  return layer.node.type === 'INSTANCE' ? (bodyOfInstance(layer as DocNode)?.root ?? null) : null
}
