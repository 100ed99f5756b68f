import type { DetachedLayer } from '../../src/shared/document/index.ts'
import { isAnimationNode, isInstantiable } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX, invert, multiply } from '../../src/shared/geometry/matrix.ts'
import type { Doc } from '../doc/doc.ts'
import { withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { replaceIdsInCopy, toValidFields } from '../doc/record-values.ts'
import type { Status } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { GUID, Layer, Matrix, NodeChange } from '../layer.ts'
import { allocatePositionKeys, tryCreatePositionKeys } from './position-keys.ts'

const PARENT_CHANGE: Partial<NodeChange> = { parentIndex: undefined }

/**
 * Writes to the document on behalf of an open step. The old values for undo are recorded in the document's change log
 * (`Doc.trace`).
 */
export class Write {
  constructor(
    readonly doc: Doc,
    public label: string,
  ) {}

  readonly #takeBack: (() => void)[] = []

  /**
   * Registers a function that reverts what the write has changed outside the document, such as the state of an editor.
   * It runs if the write is cancelled.
   */
  onCancel(revert: () => void) {
    this.#takeBack.push(revert)
  }

  /**
   * The number of functions registered by `onCancel` so far. If only a part of the write fails, the functions that were
   * registered before that part don't run.
   */
  get cancelCallbackCount(): number {
    return this.#takeBack.length
  }

  runCancelCallbacks(from = 0) {
    for (const takeBack of this.#takeBack.splice(from).reverse()) takeBack()
  }

  /**
   * Sets fields of a node. `transform` is the position that the user sees: for a group, that of its visible corner,
   * which can differ from the origin in its record.
   */
  set(node: DocNode, fields: Partial<NodeChange>, keepChildrenInPlace = false) {
    hooks.beforeWrite(this, node, fields, keepChildrenInPlace)
    const { transform: place } = fields
    const transform = place && this.doc.toRecordedTransform(place, node)
    this.#assignChecked(node, transform === place ? fields : { ...fields, transform })
    if (transform !== place) this.doc.applyLayoutResult(node, { transform: place })
  }

  /**
   * Sets fields of a node like `set`, except that the `transform` of a group refers to its recorded origin. Used for
   * scaling and resizing a group with all its contents, which starts from their records.
   */
  setRecordedFields(node: DocNode, fields: Partial<NodeChange>, keepChildrenInPlace = false) {
    hooks.beforeWrite(this, node, fields, keepChildrenInPlace)
    this.doc.groupOffsets.delete(node)
    this.#assignChecked(node, fields)
  }

  #assignChecked(node: DocNode, fields: Partial<NodeChange>) {
    const own = node.type === 'INSTANCE' ? hooks.toInstanceRecordFields(node.rec, fields) : fields
    this.doc.setFields(node, toValidFields(own as Record<string, unknown>) as Partial<NodeChange>)
  }

  /**
   * Records the text that a layer showed before the write, if the layer's record contained no text. If other users are
   * typing in the layer at the same time, this text is the common base for merging their characters.
   */
  noteShownText(node: DocNode, fields: Partial<NodeChange>) {
    const notes = this.doc.trace?.get(node)
    if (notes && !notes.created) notes.seen = { ...fields, ...notes.seen }
  }

  /**
   * Records that a new layer was created from a layer of an instance, when the instance was detached. Changes that
   * other users still make to the old layer are then applied to the new one.
   */
  noteCopiedFrom(node: DocNode, shown: DetachedLayer) {
    const notes = this.doc.trace?.get(node)
    if (notes?.created) notes.madeOf = shown
  }

  /** Changes the values that the user sees in a layer. For a layer inside an instance, they are stored as overrides. */
  setVisibleFields(layer: Layer, fields: Partial<NodeChange>, { keepChildren = false } = {}): Status {
    this.doc.completePendingLayout(layer.node)
    return hooks.writeVisibleFields(this, layer, fields, keepChildren)
  }

  create(parent: DocNode, fields: Partial<NodeChange>, index = Number.POSITIVE_INFINITY): DocNode {
    // keyframes and their tracks aren't layers, so they have no effect on the parent's layout
    const moves = isAnimationNode(fields.type)
    if (!moves) hooks.beforeWrite(this, parent, null, false)
    const [position] = allocatePositionKeys(this.doc, moves ? parent.motion : parent.nodes, index, 1)
    const { transform: place } = fields
    const transform = place && this.doc.toRecordedTransform(place, null, parent)
    const node = this.doc.putRecord({
      ...(toValidFields(fields as Record<string, unknown>) as NodeChange),
      ...(transform && { transform }),
      guid: fields.guid ?? this.doc.newGuid(),
      parentIndex: { guid: parent.guid, position: position! },
    })
    if (transform !== place) this.doc.applyLayoutResult(node, { transform: place })
    return node
  }

  remove(node: DocNode) {
    if (hooks.hideUsedComponents(this, [node]).has(node)) return
    this.#removeSubtrees([node])
  }

  /** Removes several nodes, some of which may be inside others. */
  removeAll(nodes: readonly DocNode[]) {
    // components are removed one after another, because a component is only hidden if remaining layers still use it
    const alone = (node: DocNode): boolean => !isInstantiable(node) && node.nodes.every(alone)
    if (nodes.every(alone)) this.#removeSubtrees(nodes)
    else for (const node of nodes) if (this.doc.node(node.key) === node) this.remove(node)
  }

  #removeSubtrees(nodes: readonly DocNode[]) {
    const parents = new Set(
      nodes.flatMap(({ type, parent }) => (parent && !isAnimationNode(type) ? parent : [])),
    )
    for (const parent of parents) hooks.beforeWrite(this, parent, null, false)
    // children before their parents
    const going = new Set<DocNode>()
    const add = (node: DocNode) => {
      if (going.has(node)) return
      for (const child of [...node.nodes, ...node.motion]) add(child)
      going.add(node)
    }
    for (const node of nodes) add(node)
    this.doc.batchIfManyMoves(going.size, () => {
      for (const node of going) this.doc.removeNode(node)
    })
  }

  move(node: DocNode, parent: DocNode, index: number, options?: { keepLocal?: boolean }) {
    this.moveNodes([node], parent, index, options)
  }

  /**
   * Moves layers into a parent, next to each other and in this order. `index` is their index among the parent's other
   * children. They stay where they are on the page, or with `keepLocal` keep their position relative to the parent.
   */
  moveNodes(nodes: readonly DocNode[], parent: DocNode, index: number, { keepLocal = false } = {}) {
    const moving = new Set(nodes)
    const around = withAncestors(parent)
    const left = new Set<DocNode>()
    for (const node of moving) {
      // if two layers contained each other, both would disappear from the document
      if (around.includes(node)) throw new Error(`${node.key} can't go into itself`)
      this.doc.completePendingLayout(node)
      if (!node.parent || node.parent === parent) continue
      // `beforeWrite` prepares the old parent for a change of its children, which is needed only once for all layers
      // that leave it
      if (!left.has(node.parent)) hooks.beforeWrite(this, node.parent, null, false)
      left.add(node.parent)
      hooks.beforeWrite(this, node, PARENT_CHANGE, false)
    }
    const at = Math.max(0, Math.min(index, parent.nodes.length - moving.size))
    let next = at
    if ([...moving].every((node) => node === parent.nodes[next++])) return
    hooks.beforeWrite(this, parent, null, false)
    const stays = nodes.every((node) => node.parent !== parent)
    const siblings = stays ? parent.nodes : parent.nodes.filter((other) => !moving.has(other))
    const positions = allocatePositionKeys(this.doc, siblings, index, moving.size)
    this.doc.completePendingLayout(parent)
    next = 0
    const put = (node: DocNode) => {
      const parentIndex = { guid: parent.guid, position: positions[next++]! }
      const fields: Partial<NodeChange> = { parentIndex }
      let own: Matrix | undefined
      if (node.parent !== parent && node.rec.type !== 'CANVAS') {
        if (keepLocal) own = node.rec.transform && this.doc.toVisibleTransform(node.rec.transform, node)
        else {
          const place = this.doc.pageMatrix(node)
          const space = parent.type === 'CANVAS' ? null : this.doc.pageMatrix(parent)
          own = space ? multiply(invert(space), place) : place
        }
        if (own) fields.transform = this.doc.toRecordedTransform(own, node, parent)
      }
      this.doc.setFields(node, toValidFields(fields as Record<string, unknown>) as Partial<NodeChange>)
      if (fields.transform !== own) this.doc.applyLayoutResult(node, { transform: own })
    }
    this.doc.batchIfManyMoves(moving.size, () => moving.forEach(put))
  }

  /**
   * Sorts all children of a parent into this order. If possible, only the nodes in `movedNodes` get new position keys.
   */
  reorderChildren(parent: DocNode, order: readonly DocNode[], movedNodes: ReadonlySet<DocNode>) {
    if (!movedNodes.size) return
    this.doc.completePendingLayout(parent)
    hooks.beforeWrite(this, parent, null, false)
    const staying = order.filter((node) => !movedNodes.has(node))
    const positions = new Map<DocNode, string>()
    let passed = 0
    for (let from = 0; from < order.length; from++) {
      if (!movedNodes.has(order[from]!)) {
        passed++
        continue
      }
      const run = [order[from]!]
      while (from + 1 < order.length && movedNodes.has(order[from + 1]!)) run.push(order[++from]!)
      const keys = tryCreatePositionKeys(staying, passed, run.length)
      if (!keys) return this.moveNodes(order, parent, 0)
      run.forEach((node, i) => {
        positions.set(node, keys[i]!)
      })
    }
    this.doc.batchIfManyMoves(positions.size, () => {
      for (const [node, position] of positions)
        this.doc.setFields(node, { parentIndex: { guid: parent.guid, position } })
    })
  }

  copy(nodes: readonly DocNode[], parent: DocNode, index = Number.POSITIVE_INFINITY): DocNode[] {
    hooks.beforeWrite(this, parent, null, false)
    const guids = new Map<string, GUID>()
    const instances = new Map<string, GUID>()
    const sources = new Map<DocNode, Partial<NodeChange> | null>()
    const collect = (node: DocNode, home: DocNode) => {
      const other = hooks.instanceFieldsForCopy(node, home)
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
    const keys = allocatePositionKeys(this.doc, parent.nodes, index, nodes.length)
    const tops = new Map(nodes.map((node, i) => [node, keys[i]!]))
    const made = new Map<DocNode, DocNode>()
    const { groupOffsets } = this.doc
    this.doc.batch(() => {
      for (const [source, other] of sources) {
        const { parentIndex } = source.rec
        const from = other ? { ...other, guid: instances.get(source.key)!, parentIndex } : source.rec
        const rec = replaceIdsInCopy({ ...from }, guids, instances)
        rec.layerKey = undefined
        const key = tops.get(source)
        if (key !== undefined) rec.parentIndex = { guid: parent.guid, position: key }
        made.set(source, this.doc.putRecord(rec))
      }
    })
    // a copied group needs the same distance between its visible corner and its recorded origin as the original
    if (groupOffsets.size > 0)
      for (const [source, copy] of made) {
        const fit = groupOffsets.get(source)
        if (fit) groupOffsets.set(copy, fit)
        if (fit || groupOffsets.has(source.parent!))
          this.set(copy, {
            transform: this.doc.toVisibleTransform(source.rec.transform ?? IDENTITY_MATRIX, source),
          })
      }
    hooks.settleCopies(this, new Map([...made].map(([source, copy]) => [copy, source.rec])))
    return nodes.map((node) => made.get(node)!)
  }
}
