import { parseGuid } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Node, Write } from '../kernel.ts'
import type { NodeChange } from '../layer.ts'
import { internalCanvas } from '../variables/lists.ts'
import { shelfOf } from '../variables/shelf.ts'
import { definerOf, effectiveKey, isSet, mainAround, variantsIn } from './mains.ts'

/** What makes a node a published asset: a copy is a new one. */
const UNPUBLISHED: Partial<NodeChange> = {
  key: undefined,
  publishedVersion: undefined,
  publishID: undefined,
  sharedSymbolVersion: undefined,
  libraryMoveInfo: undefined,
}

/**
 * Copied layers are new to instances, except in another variant of their set: there they keep the key, so that changes
 * made on an instance find them when the variant is switched.
 */
export function copied(write: Write, copies: ReadonlyMap<Node, Node>) {
  for (const [each, made] of copies) {
    const [source, copy] = [each as DocNode, made as DocNode]
    if (copy.rec.key || copy.rec.publishedVersion) write.set(copy, UNPUBLISHED)
    const from = mainAround(source)
    const to = mainAround(copy)
    if (!from || !to || from === to || source === from || !isSet(definerOf(to))) continue
    if (definerOf(from) === definerOf(to)) write.set(copy, { layerKey: parseGuid(effectiveKey(source.rec)) })
  }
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
    [main, ...below(main)].some((layer) =>
      [...shelf.users(layer.key)].some((user) => !going.has(user) && user.page),
    )
  const save = (main: DocNode) => {
    const internal = internalCanvas(doc)
    if (!internal) return false
    write.move(main, internal, Number.POSITIVE_INFINITY, { keepLocal: true })
    write.set(main, { isSoftDeleted: true })
    return true
  }
  for (const each of going) {
    const whole = isSet(each) && variantsIn(each).some(isShown)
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
