import type { GUID } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import type { Doc } from './doc.ts'
import type { DocNode } from './node.ts'

/**
 * A layer that other layers (`users`) repeat as a pattern or draw with as a brush. `appearanceVersion` is the
 * one that this layer had when the users were last drawn.
 */
interface PaintSource {
  readonly guid: GUID
  readonly node: DocNode | null
  readonly appearanceVersion: number
  readonly users: Set<Layer>
}

const sourcesByDoc = new WeakMap<Doc, Map<string, PaintSource>>()

/** Returns the appearance counter of a node, or −1 if the node was removed. */
const appearanceVersionOf = (node: DocNode | null): number => (node?.page ? node.appearanceVersion : -1)

/**
 * Returns the layer that a pattern repeats or a brush draws with. `markSourceUsersForRedraw` redraws `layer` when that
 * layer is changed, removed or created.
 */
export function findAndTrackPaintSource(layer: Layer, guid: GUID | undefined): DocNode | null {
  if (!guid) return null
  const { doc } = layer.node
  const node = doc.node(guid)
  let own = sourcesByDoc.get(doc)
  if (!own) sourcesByDoc.set(doc, (own = new Map()))
  const key = `${guid.sessionID}:${guid.localID}`
  let source = own.get(key)
  if (!source)
    own.set(key, (source = { guid, node, appearanceVersion: appearanceVersionOf(node), users: new Set() }))
  source.users.add(layer)
  return node
}

/**
 * Marks layers for redrawing if their pattern or brush uses a layer that has changed. Returns whether any such layer
 * has changed.
 */
export function markSourceUsersForRedraw(doc: Doc): boolean {
  const own = sourcesByDoc.get(doc)
  let any = false
  for (const [key, { guid, node, appearanceVersion: look, users }] of own ?? []) {
    if (doc.node(guid) === node && appearanceVersionOf(node) === look) continue
    own!.delete(key)
    for (const user of users) if (user.node.page) doc.markForRedraw(user)
    any = true
  }
  return any
}
