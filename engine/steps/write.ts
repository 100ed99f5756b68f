import type { Shown } from '../../src/shared/document/index.ts'
import { isMain, isMotion } from '../../src/shared/document/kinds.ts'
import { IDENTITY, invert, multiply } from '../../src/shared/geometry/matrix.ts'
import type { Doc } from '../doc/doc.ts'
import { chain } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { checkedFields, mapCopied } from '../doc/walk.ts'
import type { Status } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { GUID, Layer, Matrix, NodeChange } from '../layer.ts'
import { freeKeys, placeKeys } from './keys.ts'

const ELSEWHERE: Partial<NodeChange> = { parentIndex: undefined }

/** Changes records on behalf of an open step. The notes that undo needs are the document's. */
export class Write {
  constructor(
    readonly doc: Doc,
    public label: string,
  ) {}

  readonly #takeBack: (() => void)[] = []

  /** For what a write changed beside the document. */
  whenCancelled(takeBack: () => void) {
    this.#takeBack.push(takeBack)
  }

  /** How many of those there are so far. */
  get extras(): number {
    return this.#takeBack.length
  }

  cancelled(from = 0) {
    for (const takeBack of this.#takeBack.splice(from).reverse()) takeBack()
  }

  /** A place is meant as people see it, from where a group begins now. */
  set(node: DocNode, fields: Partial<NodeChange>, keepChildren = false) {
    hooks.beforeWrite(this, node, fields, keepChildren)
    const { transform: place } = fields
    const transform = place && this.doc.recorded(place, node)
    this.#assign(node, transform === place ? fields : { ...fields, transform })
    if (transform !== place) this.doc.place(node, { transform: place })
  }

  /** For places that go by the record, as those of a whole group that is stretched from what it was, with all in it. */
  setRecord(node: DocNode, fields: Partial<NodeChange>, keepChildren = false) {
    hooks.beforeWrite(this, node, fields, keepChildren)
    this.doc.fits.delete(node)
    this.#assign(node, fields)
  }

  #assign(node: DocNode, fields: Partial<NodeChange>) {
    const own = node.type === 'INSTANCE' ? hooks.ownFields(node.rec, fields) : fields
    this.doc.assign(node, checkedFields(own as Record<string, unknown>) as Partial<NodeChange>)
  }

  /** Says what text showed where the record had none: letters that others typed there meanwhile are merged from it. */
  saw(node: DocNode, fields: Partial<NodeChange>) {
    const notes = this.doc.trace?.get(node)
    if (notes && !notes.created) notes.seen = { ...fields, ...notes.seen }
  }

  /** Says which layer of an instance a new one was made of: what others still change there goes to it. */
  madeOf(node: DocNode, shown: Shown) {
    const notes = this.doc.trace?.get(node)
    if (notes?.created) notes.madeOf = shown
  }

  setShown(layer: Layer, fields: Partial<NodeChange>, { keepChildren = false } = {}): Status {
    this.doc.layOutOwed(layer.node)
    return hooks.writeShown(this, layer, fields, keepChildren)
  }

  create(parent: DocNode, fields: Partial<NodeChange>, index = Number.POSITIVE_INFINITY): DocNode {
    // a keyframe or a track is none of the layer's children: no place or size has to do with it
    const moves = isMotion(fields.type)
    if (!moves) hooks.beforeWrite(this, parent, null, false)
    const [position] = placeKeys(this.doc, moves ? parent.motion : parent.nodes, index, 1)
    const { transform: place } = fields
    const transform = place && this.doc.recorded(place, null, parent)
    const node = this.doc.put({
      ...(checkedFields(fields as Record<string, unknown>) as NodeChange),
      ...(transform && { transform }),
      guid: fields.guid ?? this.doc.newGuid(),
      parentIndex: { guid: parent.guid, position: position! },
    })
    if (transform !== place) this.doc.place(node, { transform: place })
    return node
  }

  remove(node: DocNode) {
    if (hooks.keepShown(this, [node]).has(node)) return
    this.#drop([node])
  }

  /** Several that may lie in each other, one after another. */
  removeAll(nodes: readonly DocNode[]) {
    // of components it depends on what is gone already whether something shows them still
    const alone = (node: DocNode): boolean => !isMain(node) && node.nodes.every(alone)
    if (nodes.every(alone)) this.#drop(nodes)
    else for (const node of nodes) if (this.doc.node(node.key) === node) this.remove(node)
  }

  #drop(nodes: readonly DocNode[]) {
    const parents = new Set(nodes.flatMap(({ type, parent }) => (parent && !isMotion(type) ? parent : [])))
    for (const parent of parents) hooks.beforeWrite(this, parent, null, false)
    // deepest first
    const going = new Set<DocNode>()
    const add = (node: DocNode) => {
      if (going.has(node)) return
      for (const child of [...node.nodes, ...node.motion]) add(child)
      going.add(node)
    }
    for (const node of nodes) add(node)
    this.doc.moving(going.size, () => {
      for (const node of going) this.doc.drop(node)
    })
  }

  move(node: DocNode, parent: DocNode, index: number, options?: { keepLocal?: boolean }) {
    this.moveAll([node], parent, index, options)
  }

  /** Puts layers beside each other in this order; `index` counts the parent's other children. */
  moveAll(nodes: readonly DocNode[], parent: DocNode, index: number, { keepLocal = false } = {}) {
    const moving = new Set(nodes)
    const around = chain(parent)
    const left = new Set<DocNode>()
    for (const node of moving) {
      // a circle of parents would take both out of the document
      if (around.includes(node)) throw new Error(`${node.key} can't go into itself`)
      this.doc.layOutOwed(node)
      if (!node.parent || node.parent === parent) continue
      // whatever its list of children has to do with is asked for all that leave it
      if (!left.has(node.parent)) hooks.beforeWrite(this, node.parent, null, false)
      left.add(node.parent)
      hooks.beforeWrite(this, node, ELSEWHERE, false)
    }
    const at = Math.max(0, Math.min(index, parent.nodes.length - moving.size))
    let next = at
    if ([...moving].every((node) => node === parent.nodes[next++])) return
    hooks.beforeWrite(this, parent, null, false)
    const stays = nodes.every((node) => node.parent !== parent)
    const siblings = stays ? parent.nodes : parent.nodes.filter((other) => !moving.has(other))
    const positions = placeKeys(this.doc, siblings, index, moving.size)
    this.doc.layOutOwed(parent)
    next = 0
    const put = (node: DocNode) => {
      const parentIndex = { guid: parent.guid, position: positions[next++]! }
      const fields: Partial<NodeChange> = { parentIndex }
      let own: Matrix | undefined
      if (node.parent !== parent && node.rec.type !== 'CANVAS') {
        if (keepLocal) own = node.rec.transform && this.doc.seen(node.rec.transform, node)
        else {
          const place = this.doc.pageMatrix(node)
          const space = parent.type === 'CANVAS' ? null : this.doc.pageMatrix(parent)
          own = space ? multiply(invert(space), place) : place
        }
        if (own) fields.transform = this.doc.recorded(own, node, parent)
      }
      this.doc.assign(node, checkedFields(fields as Record<string, unknown>) as Partial<NodeChange>)
      if (fields.transform !== own) this.doc.place(node, { transform: own })
    }
    this.doc.moving(moving.size, () => moving.forEach(put))
  }

  /** Puts all children of a parent into this order. Only those that are `moving` get new keys, if these suffice. */
  reorder(parent: DocNode, order: readonly DocNode[], moving: ReadonlySet<DocNode>) {
    if (!moving.size) return
    this.doc.layOutOwed(parent)
    hooks.beforeWrite(this, parent, null, false)
    const staying = order.filter((node) => !moving.has(node))
    const positions = new Map<DocNode, string>()
    let passed = 0
    for (let from = 0; from < order.length; from++) {
      if (!moving.has(order[from]!)) {
        passed++
        continue
      }
      const run = [order[from]!]
      while (from + 1 < order.length && moving.has(order[from + 1]!)) run.push(order[++from]!)
      const keys = freeKeys(staying, passed, run.length)
      if (!keys) return this.moveAll(order, parent, 0)
      run.forEach((node, i) => {
        positions.set(node, keys[i]!)
      })
    }
    this.doc.moving(positions.size, () => {
      for (const [node, position] of positions)
        this.doc.assign(node, { parentIndex: { guid: parent.guid, position } })
    })
  }

  copy(nodes: readonly DocNode[], parent: DocNode, index = Number.POSITIVE_INFINITY): DocNode[] {
    hooks.beforeWrite(this, parent, null, false)
    const guids = new Map<string, GUID>()
    const instances = new Map<string, GUID>()
    const sources = new Map<DocNode, Partial<NodeChange> | null>()
    const collect = (node: DocNode, home: DocNode) => {
      const other = hooks.copyAs(node, home)
      sources.set(node, other)
      if (other) {
        instances.set(node.key, this.doc.newGuid())
        return
      }
      guids.set(node.key, this.doc.newGuid())
      for (const child of node.nodes) collect(child, node)
      for (const child of node.motion) collect(child, node)
    }
    for (const node of nodes) collect(node, parent)
    const keys = placeKeys(this.doc, parent.nodes, index, nodes.length)
    const tops = new Map(nodes.map((node, i) => [node, keys[i]!]))
    const made = new Map<DocNode, DocNode>()
    const { fits } = this.doc
    this.doc.batch(() => {
      for (const [source, other] of sources) {
        const { parentIndex } = source.rec
        const from = other ? { ...other, guid: instances.get(source.key)!, parentIndex } : source.rec
        const rec = mapCopied({ ...from }, guids, instances)
        rec.layerKey = undefined
        const key = tops.get(source)
        if (key !== undefined) rec.parentIndex = { guid: parent.guid, position: key }
        made.set(source, this.doc.put(rec))
      }
    })
    // a copied group begins where the layers in it do, as its source does
    if (fits.size > 0)
      for (const [source, copy] of made) {
        const fit = fits.get(source)
        if (fit) fits.set(copy, fit)
        if (fit || fits.has(source.parent!))
          this.set(copy, { transform: this.doc.seen(source.rec.transform ?? IDENTITY, source) })
      }
    hooks.copied(this, new Map([...made].map(([source, copy]) => [copy, source.rec])))
    return nodes.map((node) => made.get(node)!)
  }
}
