import type { GUID } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import type { Doc } from './doc.ts'
import type { DocNode } from './node.ts'

/** A layer that others show in their paints or strokes, as it was when they were drawn. */
interface Source {
  readonly guid: GUID
  readonly node: DocNode | null
  readonly look: number
  readonly users: Set<Layer>
}

const sources = new WeakMap<Doc, Map<string, Source>>()

/** −1 for one that is gone. */
const lookOf = (node: DocNode | null): number => (node?.page ? node.look : -1)

/** The layer that a pattern repeats or a brush draws with; its user is drawn anew when it changes, comes or goes. */
export function sourceOf(user: Layer, guid: GUID | undefined): DocNode | null {
  if (!guid) return null
  const { doc } = user.node
  const node = doc.node(guid)
  let own = sources.get(doc)
  if (!own) sources.set(doc, (own = new Map()))
  const key = `${guid.sessionID}:${guid.localID}`
  let source = own.get(key)
  if (!source) own.set(key, (source = { guid, node, look: lookOf(node), users: new Set() }))
  source.users.add(user)
  return node
}

/** Answers whether any layer has to be drawn anew. */
export function followSources(doc: Doc): boolean {
  const own = sources.get(doc)
  let any = false
  for (const [key, { guid, node, look, users }] of own ?? []) {
    if (doc.node(guid) === node && lookOf(node) === look) continue
    own!.delete(key)
    for (const user of users) if (user.node.page) doc.refresh(user)
    any = true
  }
  return any
}
