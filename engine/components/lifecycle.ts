import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import type { Node, Write } from '../kernel.ts'
import type { NodeChange } from '../layer.ts'
import { internalCanvas } from '../variables/lists.ts'
import { keyRef } from '../variables/refs.ts'
import { shelfOf } from '../variables/shelf.ts'
import { definerOf, effectiveKey, isSet, mainAround } from './mains.ts'

/** What makes a node a published asset: a copy is a new one. */
const UNPUBLISHED: Partial<NodeChange> = {
  key: undefined,
  publishedVersion: undefined,
  publishID: undefined,
  sharedSymbolVersion: undefined,
  libraryMoveInfo: undefined,
}

/**
 * Gives copies their keys and their marks as assets. `otherFile` names the file they were pasted from, when that isn't
 * this one.
 */
export function copied(write: Write, copies: ReadonlyMap<Node, NodeChange>, otherFile?: string) {
  const here = otherFile === undefined
  for (const [made, rec] of copies) {
    const copy = made as DocNode
    const source = here ? (write.doc.node(rec.guid!) as DocNode | null) : null
    // a component that was cut and is back, or one that was cut while nothing showed it, is the asset it was
    if ((rec.key || rec.publishedVersion) && source !== copy && (source || !here)) {
      const moves = otherFile && rec.key && rec.publishedVersion
      const libraryMoveInfo = moves ? { oldKey: rec.key, pasteFileKey: otherFile } : undefined
      write.set(copy, { ...UNPUBLISHED, libraryMoveInfo })
    }
    if (here && copy.type === 'SYMBOL' && !isSet(copy.parent)) leaveSet(write, copy)
    const main = mainAround(copy.parent)
    const keeps = main && (copies.has(main) || (here && continues(source, main, effectiveKey(rec))))
    if (keeps || copy.rec.layerKey)
      write.set(copy, { layerKey: keeps ? (rec.layerKey ?? rec.guid) : undefined })
  }
}

/**
 * Copied layers are new to instances, except in another variant of their set, where changes made on an instance must
 * find them after a switch, and where they were cut out before.
 */
function continues(source: DocNode | null, main: DocNode, key: string): boolean {
  const from = source && mainAround(source.parent)
  if (source && (!from || definerOf(from) !== definerOf(main))) return false
  return ![...below(main)].some(({ rec }) => effectiveKey(rec) === key)
}

/** A variant that comes to lie alone takes the properties that its layers and instances go by with it. */
function leaveSet(write: Write, main: DocNode) {
  const property = idText(main.rec.variantPropSpecs?.[0]?.propDefId)
  const set = property && shelfOf(write.doc).definer(property)
  if (!set) return
  write.set(main, {
    name: [set.rec.name, ...main.rec.variantPropSpecs!.map(({ value }) => value)].join('/'),
    variantPropSpecs: undefined,
    componentPropDefs: set.rec.componentPropDefs!.filter(({ type }) => type !== 'VARIANT'),
  })
}

/**
 * A component that something still shows is hidden away instead of deleted, and goes on being shown. True when that was
 * done to the node itself; components inside it are saved before the rest goes.
 */
export function remove(write: Write, node: Node): boolean {
  const doc = write.doc
  const shelf = shelfOf(doc)
  const going = new Set<DocNode>()
  const collect = (each: DocNode) => {
    going.add(each)
    for (const child of each.nodes) collect(child)
  }
  collect(node as DocNode)
  const isShown = (main: DocNode) =>
    [main, ...below(main)]
      .flatMap(({ key, rec }) => (rec.layerKey ? [key] : [key, keyRef(key)]))
      .some((ref) => shelf.users(ref).some((user) => !going.has(user) && user.page))
  const save = (main: DocNode) => {
    const internal = internalCanvas(doc)
    if (!internal) return false
    write.move(main, internal, Number.POSITIVE_INFINITY, { keepLocal: true })
    write.set(main, { isSoftDeleted: true })
    return true
  }
  for (const each of going) {
    const whole = isSet(each) && isShown(each)
    if (!whole && (each.rec.type !== 'SYMBOL' || !isShown(each))) continue
    if (whole && each !== node && mainAround(each.parent)) continue
    if (save(each) && each === node) return true
    for (const inner of below(each)) going.delete(inner)
  }
  return false
}

function* below(node: DocNode): Generator<DocNode> {
  for (const child of node.nodes) {
    yield child
    yield* below(child)
  }
}
