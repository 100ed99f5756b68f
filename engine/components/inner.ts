import { type GUID, guidKey, type NodeChange } from '../../src/shared/schema/index.ts'
import type { BoxFields } from '../doc/box-fields.ts'
import type { Doc } from '../doc/doc.ts'
import { standsIn } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import type { Fields, Laid, Layer, Posed } from '../layer.ts'
import { type Body, Sub } from './body.ts'
import { bodyOfInstance } from './instances.ts'

const NO_LAYERS: readonly Layer[] = []

/**
 * A layer inside an instance as people see and name it: one of the shared layers with an id and parents of its own.
 * Made only where somebody looks. It finds its layer again when the component or the variant changed.
 */
export class InnerLayer implements Layer {
  readonly id: string
  boxed: BoxFields | null = null
  #sub: Sub
  #seen: number
  /** What its holder showed when it last looked. */
  #body: Body | null = null
  #children: readonly Layer[] | null = null

  constructor(
    /** The stored instance that everything is written to. */
    readonly top: DocNode,
    readonly holder: DocNode | InnerLayer,
    /** Keys of the nested instances on the way and of the layer itself. */
    readonly path: readonly string[],
    sub: Sub,
  ) {
    this.id = `I${top.key};${path.join(';')}`
    this.#sub = sub
    this.#seen = top.seen
  }

  get sub(): Sub {
    if (this.#seen !== this.top.seen || this.#sub.ended) {
      this.#seen = this.top.seen
      const body = bodyIn(this.holder)
      if (body && (body !== this.#body || this.#sub.ended)) {
        this.#body = body
        this.#sub = findSub(body, this.path.at(-1)!) ?? this.#sub
        this.#children = null
      }
    }
    return this.#sub
  }

  get node(): DocNode {
    return this.sub.source
  }
  get parent(): Layer {
    const { parent, content } = this.sub
    if (!parent?.parent) return this.holder
    if (parent.content !== content) return slotAround(this.holder, this) ?? this.holder
    return innerLayer(this.top, this.holder, [...this.path.slice(0, -1), parent.key], parent)
  }
  get rev(): number {
    return this.sub.rev
  }
  get laid(): Laid {
    return this.sub.laid
  }
  get whole(): Partial<NodeChange> {
    return this.sub.shown
  }
  get posed(): Posed | null {
    return this.sub.posed
  }
  get<K extends keyof Fields>(field: K): Fields[K] {
    return this.sub.get(field)
  }

  redraw() {
    this.sub.redraw()
    if (this.holder instanceof InnerLayer) this.holder.redraw()
  }

  get children(): readonly Layer[] {
    const { sub } = this
    this.#children ??= wrapped(sub.children, this.top, sub.isInstance ? this : this.holder)
    return this.#children
  }

  /** As a stored record would say it; a nested instance reads like one that lies on a page. */
  get record(): NodeChange {
    noteRead(this)
    const { sub } = this
    const { parentIndex } = sub.source.rec
    const record: Record<string, unknown> = { ...sub.shown, ...sub.laid, parentIndex }
    if (sub.isInstance) {
      const { content } = sub.expansion
      record.symbolData = {
        ...sub.merged.rec.symbolData,
        ...(content && {
          symbolID: content.main.node.guid,
          symbolOverrides: content.levels.flat(),
        }),
      }
      record.overriddenSymbolID = undefined
    }
    return record as NodeChange
  }
}

/** So many layers inside instances are remembered as read; pages hear when one of those changes. */
const MOST_READ = 20_000

/** By the instance's id: one that was deleted may come back, as another node. */
interface Reads {
  /** Each with its instance. */
  all: Map<string, string>
  of: Map<string, Set<string>>
}
const readIn = new WeakMap<Doc, Reads>()

function noteRead({ id, top: { doc, key } }: InnerLayer) {
  let reads = readIn.get(doc)
  if (!reads) readIn.set(doc, (reads = { all: new Map(), of: new Map() }))
  const own = reads.of.get(key)
  if (own?.has(id)) return
  if (own) own.add(id)
  else reads.of.set(key, new Set([id]))
  reads.all.set(id, key)
  if (reads.all.size <= MOST_READ) return
  const [oldest, from] = reads.all.entries().next().value!
  reads.all.delete(oldest)
  const others = reads.of.get(from)
  others?.delete(oldest)
  if (others?.size === 0) reads.of.delete(from)
}

/** The layers inside an instance that somebody read. */
export const readInside = ({ doc, key }: DocNode): Iterable<string> => readIn.get(doc)?.of.get(key) ?? []

const bodyIn = (holder: DocNode | InnerLayer): Body | null =>
  holder instanceof InnerLayer ? holder.sub.inner : bodyOfInstance(holder)

export function findSub(body: Body, key: string): Sub | undefined {
  const own = body.subs.get(key)
  if (own) return own
  const match = body.content.main.find(key)
  if (!match) return undefined
  for (const sub of body.all) if (sub.source === match) return sub
  // it fills a slot of a nested instance
  for (const sub of body.deep()) if (sub.source === match && sub.content === body.content) return sub
  return undefined
}

/** The slot of a nested instance that shows a layer of the component around. */
function slotAround(within: Layer, layer: InnerLayer): Layer | null {
  for (const child of within.children) {
    const found = child === layer ? within : child instanceof InnerLayer && slotAround(child, layer)
    if (found) return found
  }
  return null
}

/** One object a layer, as long as its instance lives: what others keep about it stays found. */
const known = new WeakMap<DocNode, Map<string, InnerLayer>>()

function innerLayer(
  top: DocNode,
  holder: DocNode | InnerLayer,
  path: readonly string[],
  sub: Sub,
): InnerLayer {
  let own = known.get(top)
  if (!own) known.set(top, (own = new Map()))
  const key = path.join(';')
  let layer = own.get(key)
  if (!layer || layer.holder !== holder) own.set(key, (layer = new InnerLayer(top, holder, path, sub)))
  return layer
}

/** Layers that fill a slot take its place, under the node that holds them. */
const wrapped = (layers: readonly Layer[], top: DocNode, holder: DocNode | InnerLayer): readonly Layer[] =>
  layers.map((layer) => {
    if (!(layer instanceof Sub)) return layer
    const { filling } = layer
    if (filling) standsIn(filling, layer)
    return filling ?? named(layer, top, holder)
  })

/** What a component put into a slot is a layer of that component's instance, not of the nearest one. */
function named(sub: Sub, top: DocNode, nearest: DocNode | InnerLayer): InnerLayer {
  let holder = nearest
  while (holder instanceof InnerLayer && holder.sub.expansion.content?.main.node !== sub.content.main.node)
    holder = holder.holder
  return innerLayer(top, holder, [...(holder instanceof InnerLayer ? holder.path : []), sub.key], sub)
}

const shown = new WeakMap<DocNode, { body: Body | null; layers: readonly Layer[] }>()

/** The layers an instance shows, back to front. */
export function sublayers(top: DocNode): readonly Layer[] {
  const body = bodyOfInstance(top)
  const kept = shown.get(top)
  if (kept && kept.body === body) return kept.layers
  const layers = body ? wrapped(body.root.children, top, top) : NO_LAYERS
  shown.set(top, { body, layers })
  return layers
}

/** The layer behind "I…;…". Steps that name plain frames on the way are passed over. */
export function resolve(doc: Doc, id: string): Layer | null {
  const [first, ...path] = id.slice(1).split(';')
  const top = doc.node(first)
  if (top?.type !== 'INSTANCE' || !path.length) return null
  let holder: DocNode | InnerLayer = top
  let steps: string[] = []
  for (const [i, key] of path.entries()) {
    const body = bodyIn(holder)
    const sub = body && findSub(body, key)
    if (!sub) return null
    const last = i === path.length - 1
    if (!last && !sub.isInstance) continue
    const layer: InnerLayer = innerLayer(top, holder, [...steps, sub.key], sub)
    if (last) return layer
    holder = layer
    steps = [...steps, sub.key]
  }
  return null
}

/** The layer that the path of one of an instance's changes leads to. */
export const layerAt = (top: DocNode, path: readonly GUID[] | undefined): InnerLayer | null =>
  path?.length ? (resolve(top.doc, `I${top.key};${path.map(guidKey).join(';')}`) as InnerLayer | null) : null

/** The layer of the instance that a node's layers stand in for. */
export function slotOfFilling(filling: DocNode): InnerLayer | null {
  const top = filling.parent
  if (!filling.rec.isSlotContent || top?.rec.type !== 'INSTANCE') return null
  const find = (layer: Layer): InnerLayer | null => {
    const subs = (layer instanceof InnerLayer ? layer.sub : bodyOfInstance(top)?.root)?.children ?? []
    for (const [i, child] of layer.children.entries()) {
      if (child === filling) {
        const holder = layer instanceof InnerLayer && !layer.sub.isInstance ? layer.holder : layer
        return named(subs[i] as Sub, top, holder as DocNode | InnerLayer)
      }
      const found = child instanceof InnerLayer && find(child)
      if (found) return found
    }
    return null
  }
  return find(top)
}
