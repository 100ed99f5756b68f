import { BlobPool, readField, writeField } from '../../src/shared/document/index.ts'
import {
  isAnimationNode,
  isInChildList,
  isSizedByContent,
  isVisiblePage,
} from '../../src/shared/document/layer-kinds.ts'
import { areMatricesEqual, multiply, translateMatrix, translation } from '../../src/shared/geometry/matrix.ts'
import { FieldGroup } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { AnimationView, GUID, Layer, LayoutResult, Matrix, NodeChange, Vector } from '../layer.ts'
import { changedGroupsByEffect, FieldEffect, fieldEffectOf } from './field-groups.ts'
import { type FileKeys, NO_FILE_KEYS } from './file-keys.ts'
import { isInComponentOrInstance, withAncestors } from './layer-tree.ts'
import { MarkedNodes, NO_MARKS, type NodesWithBits } from './marked-nodes.ts'
import { compareSiblings, DocNode, MAX_ANCESTORS, NO_CHILDREN } from './node.ts'
import type { OpenedFile } from './opened-file.ts'
import { IndexedChangeLog, type ReplacedRecords } from './trace.ts'

/**
 * Minimum number of moved nodes for which it is faster to sort the parents' lists of children once than to find the
 * right index for each node.
 */
const SORT_ONCE_FROM = 100

/** The changes of a document since the last call of `takeChanges`. */
export interface DocumentChanges {
  /** Whether a variable changed. */
  variables: boolean
  /** Whether a style changed. */
  styles: boolean
  /** Instances that were added or moved, or whose component, overrides or properties changed. */
  components: Set<DocNode>
  /** The changed nodes, each with the groups of its changed fields (`FieldGroup`). */
  groups: NodesWithBits
  /** Nodes whose lists of children changed. */
  parents: Set<DocNode>
  /** Nodes that were deleted or moved to another page. */
  gone: Set<DocNode>
  /** Whether a page was added, removed, reordered or changed. */
  pages: boolean
}

/**
 * The state of a document at one time. It shares its records with the document, so creating it is fast and encodes
 * nothing.
 */
export interface DocumentRecordState {
  /**
   * The opened file, from which most nodes of a large document are decoded only when they are needed. Null if the
   * document didn't come from a file's bytes.
   */
  opened: OpenedFile | null
  /**
   * The records of all nodes that were added or changed since the file was opened. Without `opened`, the records of all
   * nodes.
   */
  records: readonly Readonly<NodeChange>[]
  /** Ids of nodes that are in the opened file but were deleted since. */
  gone: readonly GUID[]
  blobs: readonly Uint8Array[]
}

/**
 * The document in memory: one record per node, the tree of nodes, and logs of what changed. The tree isn't validated
 * while a message is applied, since other users' changes may remove a frame first and move its children to another one
 * afterwards.
 */
export class Doc {
  #sessions = new Map<number, Map<number, DocNode>>()
  /** Nodes whose parent doesn't exist (yet), by the id of that parent. */
  #waitingForParent = new Map<string, Set<DocNode>>()
  #pages: DocNode[] | null = null
  /**
   * What a running `batch` still has to do at its end:
   * - `lists`: nodes whose children must be sorted
   * - `left`: nodes whose lists may still contain duplicates, or children that were moved away
   * - `nodes`: nodes whose page must be found again
   */
  #batch: { lists: Set<DocNode>; left: Set<DocNode>; nodes: Set<DocNode> } | null = null
  /** Nodes that the open write has removed, by id. */
  #removed = new Map<string, DocNode>()
  /** The opened file, from which nodes are decoded when they are needed. */
  #openedFile: OpenedFile | null = null
  /**
   * Nodes whose name ends in a digit, or did so earlier. Only these nodes are searched to find the next free name, such
   * as "Rectangle 4". Nodes whose name is unchanged since the file was opened are missing here, because the opened file
   * has an index of these names.
   */
  readonly nodesWithNumberedNames = new Set<DocNode>()
  #nextLocalID = 1
  #count = 0
  /** The keys by which the document's file is known to other files. */
  file: FileKeys = NO_FILE_KEYS
  blobs = new BlobPool()
  root: DocNode | null = null
  /** The change log of the open write, with the values from before the write. Null if no write is open. */
  trace: IndexedChangeLog | null = null
  /**
   * The records that were replaced by the engine call that is running inside an open write. They are restored if the
   * call fails. Null if no such call is running.
   */
  replacedRecords: ReplacedRecords | null = null
  /** All changes since `EngineInstance.updateDerivedState` last updated the indexes and caches, with the old values. */
  recentChanges = new IndexedChangeLog(true)
  /** Nodes whose changes layout still has to process, with the groups of their changed fields. */
  readonly pendingForLayout = new MarkedNodes()
  /**
   * Layers that are being dragged out of or within an auto layout, with the positions that auto layout gives them
   * during the drag. The layers themselves follow the pointer and are painted in front of their siblings.
   */
  draggedLayoutPositions: ReadonlyMap<Layer, Matrix> | null = null
  /**
   * All layers that are being dragged. Constraints don't resize them when the parent under the pointer changes its
   * size.
   */
  draggedLayers: ReadonlySet<Layer> | null = null
  /**
   * How far the visible top left corner of a group is from the group's recorded origin, in the group's coordinates. The
   * recorded positions of its children are relative to the recorded origin, which never moves. Moving one child
   * therefore doesn't change the records of its siblings.
   */
  readonly groupOffsets = new Map<DocNode, Vector>()
  /** The values of `groupOffsets` from before the open write, for groups whose offset the write has changed. */
  readonly groupOffsetsBefore = new Map<DocNode, Vector | undefined>()
  /**
   * How far other users' changes have moved the recorded origin of a group, by the group's id. The newest move is last.
   * This origin is only moved by earlier versions of the application, and by undoing their steps.
   */
  readonly remoteOriginMoves = new Map<string, Vector[]>()
  /**
   * Layers that other users have moved or reordered, by id. The value is the time of the newest undo step at that
   * moment. It tells undo whether a layer was moved before or after a step.
   */
  readonly remotelyMovedLayers = new Map<string, number>()
  /**
   * Top-level layers of large pages whose layout is still pending. They are shown with the positions and sizes in their
   * records until their layout is complete.
   */
  readonly pendingTopLayers = new Set<DocNode>()
  /**
   * Instances whose content may now extend further out of their boxes than when it was last measured. They are measured
   * again later.
   */
  readonly instancesToMeasure = new Set<DocNode>()
  /**
   * Shows a design as it looks at one time of its animation, and turns the user's changes into keyframes. Null until an
   * animation is shown for the first time.
   */
  animation: AnimationView | null = null
  /** A counter that increases with every change that can affect animations. */
  animationVersion = 0
  /** A counter that increases with every change of records. */
  edits = 0
  /**
   * Whether layers are currently being updated to another time of an animation. The user interface isn't notified of
   * these updates, because the document itself doesn't change.
   */
  isUpdatingAnimation = false
  /** Whether this is only a subset of a larger document, so that nodes missing here may exist there. */
  isSubset = false
  /**
   * Ids of missing nodes that other nodes refer to. The value is true until `takeNewMissingIds` has returned the id.
   */
  readonly #missingNodes = new Map<string, boolean>()
  /** Called when the children of a node from the opened file have been created, before anything can change them. */
  onChildrenCreated: ((parent: DocNode) => void) | null = null
  changes: DocumentChanges = createEmptyChanges()
  /** The nodes that changed since the last call of `takeChanges`, with the groups of their changed fields. */
  readonly unreportedChanges = new MarkedNodes()
  /** The serial number of the next node that is created. */
  nextSerial = 0
  /** A counter that increases whenever a node is added or removed. */
  nodesVersion = 0
  /**
   * The newest object of each kind that large edits create by the thousand and then drop. If no object of a kind were
   * left, the browser would discard the code that it compiled for this kind, and the next edit would take several times
   * as long.
   */
  readonly latest: { write?: unknown; notes?: unknown; blobs?: unknown; change?: unknown; spread?: unknown } =
    {}
  /**
   * Changes that the paint orders of pages still have to process. A paint order is the list of a page's layers for
   * painting and hit testing.
   * - `boxes`: nodes with a new position, size or appearance
   * - `colors`: nodes with only new colours
   * - `listed`: nodes that were added to a parent or removed from one
   * - `pages`: pages in which any list of children changed
   */
  readonly stalePaintOrder = {
    boxes: new MarkedNodes(),
    colors: new Set<DocNode>(),
    listed: new Set<DocNode>(),
    pages: new Set<DocNode>(),
  }

  constructor(public sessionID: number) {}

  get size() {
    return this.#count
  }
  get blobBytes(): number {
    return this.blobs.storedByteCount
  }

  // ---------------------------------------------------------------- reading

  /** Notes that a node refers to a missing one, for `takeNewMissingIds`. */
  noteMissing({ sessionID, localID }: GUID) {
    const key = `${sessionID}:${localID}`
    if (this.isSubset && !this.#missingNodes.has(key)) this.#missingNodes.set(key, true)
  }

  /** Returns the ids of missing nodes that were noted since the last call. */
  takeNewMissingIds(): string[] {
    const news = [...this.#missingNodes]
      .filter(([key, fresh]) => fresh && !this.node(key))
      .map(([key]) => key)
    for (const key of this.#missingNodes.keys()) this.#missingNodes.set(key, false)
    return news
  }

  node(ref: string | GUID | null | undefined): DocNode | null {
    if (ref == null) return null
    if (typeof ref !== 'string') return this.#findNode(ref.sessionID, ref.localID)
    // parsed by hand for speed: an edit of thousands of layers reads each id several times
    let sessionID = -1
    let number = 0
    for (let i = 0; i < ref.length; i++) {
      const code = ref.charCodeAt(i)
      if (code >= 48 && code <= 57) number = number * 10 + code - 48
      else if (code === 58 && i > 0 && sessionID < 0) {
        sessionID = number
        number = 0
      } else return null
    }
    return sessionID < 0 ? null : this.#findNode(sessionID, number)
  }

  #findNode(sessionID: number, localID: number): DocNode | null {
    const known = this.#sessions.get(sessionID)?.get(localID)
    const unread = this.#openedFile
    if (known || !unread) return known ?? null
    const index = unread.indexOf(sessionID, localID)
    if (index < 0 || unread.createdNodes[index]) return null
    this.node(unread.nodes.parent(index))!.createChildren()
    return this.#findNode(sessionID, localID)
  }

  /** Returns a node that the open write has removed, or null. */
  removed(key: string): DocNode | null {
    return this.#removed.get(key) ?? null
  }

  layer(id: string): Layer | null {
    return id.startsWith('I') ? hooks.findInnerLayer(this, id) : this.node(id)
  }

  *all(): Iterable<DocNode> {
    if (this.#openedFile) {
      const { nodes, createdNodes } = this.#openedFile
      for (let i = createdNodes.indexOf(0); i >= 0; i = createdNodes.indexOf(0, i)) this.node(nodes.guid(i))
    }
    for (const session of this.#sessions.values()) yield* session.values()
  }

  /**
   * Iterates over all nodes like `all`, but creates the nodes of the opened file only when their turn comes. This suits
   * readers that stop and continue later. The order differs from that of `all`.
   */
  *allLazily(): Iterable<DocNode> {
    const unread = this.#openedFile
    if (!unread) return yield* this.all()
    const { nodes } = unread
    for (let i = 0; i < nodes.count && this.#openedFile === unread; i++) {
      const node = this.#findNode(nodes.sessionID(i), nodes.localID(i))
      if (node) yield node
    }
    for (const session of this.#sessions.values())
      for (const node of session.values()) if (!node.openedFile) yield node
  }

  /** Iterates over the records that are in memory, without decoding more from the opened file. */
  *recordsInMemory(): Iterable<Readonly<NodeChange>> {
    for (const session of this.#sessions.values())
      for (const { read } of session.values()) if (read) yield read
  }

  /**
   * Iterates over the nodes that the document was loaded with and that still exist. Skips nodes that had none of the
   * given traits, such as a mask or an annotation, in the opened file. `traits` are bits of `Trait`.
   */
  *originalNodesWithTraits(traits: number): Generator<DocNode> {
    const unread = this.#openedFile
    if (!unread) return yield* this.all()
    const { nodes } = unread
    for (
      let i = nodes.findNextWithBits(traits, 0);
      i >= 0 && this.#openedFile === unread;
      i = nodes.findNextWithBits(traits, i + 1)
    ) {
      const node = this.#findNode(nodes.sessionID(i), nodes.localID(i))
      if (node) yield node
    }
  }

  /**
   * Iterates over all nodes that may have one of the given traits, such as a mask or an annotation. `traits` are bits
   * of `Trait`.
   */
  *nodesWithTraits(traits: number): Generator<DocNode> {
    // this creates the matching nodes of the opened file, which the second loop then finds
    for (const _ of this.originalNodesWithTraits(traits));
    for (const session of this.#sessions.values())
      for (const node of session.values()) if (node.mayHaveTraits(traits)) yield node
  }

  get pages(): readonly DocNode[] {
    this.#pages ??= (this.root?.nodes ?? NO_CHILDREN).filter(
      (node) => isVisiblePage(node.rec) && !node.rec.isSoftDeleted,
    )
    return this.#pages
  }

  get internalPage(): DocNode | null {
    return this.node('0:2')
  }

  blob(index: number) {
    return this.blobs.get(index) ?? null
  }

  addBlob(bytes: Uint8Array) {
    return this.blobs.add(bytes)
  }

  /**
   * Stores the shape of a path and returns its index. The shape is dropped when no layer and no undo step uses it any
   * more (`steps/unused-path-shapes.ts`).
   */
  addPathShape(bytes: Uint8Array) {
    return this.blobs.add(bytes, true)
  }

  /**
   * Lets the shape of a path expire that was received in a message, as `addPathShape` does for other paths. Shapes that
   * the document had before the message are left as they are. `blobCountBefore` is the number of blobs at that time.
   */
  letPathShapeExpire({ vectorData }: NodeChange, blobCountBefore: number) {
    const index = vectorData?.vectorNetworkBlob
    if (index !== undefined && index >= blobCountBefore) this.blobs.markTemporary(index)
  }

  newGuid(): GUID {
    const taken = this.#sessions.get(this.sessionID)
    // skip ids that are in use: the layers of a large file usually have consecutive numbers from 1
    if (taken?.has(this.#nextLocalID)) this.#nextLocalID = Math.max(this.#nextLocalID, taken.size)
    while (
      taken?.has(this.#nextLocalID) ||
      (this.#openedFile?.indexOf(this.sessionID, this.#nextLocalID) ?? -1) >= 0
    )
      this.#nextLocalID++
    return { sessionID: this.sessionID, localID: this.#nextLocalID++ }
  }

  /** Returns the transform from a layer's own coordinates to those of its page. */
  pageMatrix(layer: Layer): Matrix {
    let matrix = layer.laid.transform
    let up = layer.parent
    for (let depth = 0; up && up.node.type !== 'CANVAS' && depth < MAX_ANCESTORS; depth++) {
      matrix = multiply(up.laid.transform, matrix)
      up = up.parent
    }
    return matrix
  }

  // ---------------------------------------------------------------- layout and views

  /** Sets the position and size that layout has computed for a node. */
  applyLayoutResult(node: DocNode, result: Partial<LayoutResult>) {
    const size = result.size ?? node.size
    const transform = result.transform ?? node.transform
    const same = size.x === node.size.x && size.y === node.size.y
    if (same && areMatricesEqual(transform, node.transform)) return
    node.size = size
    node.transform = transform
    this.#reportChange(node, FieldGroup.GEOMETRY, same)
  }

  /**
   * Converts a layer's visible position in its parent into the position that its record stores. The two differ for
   * groups whose contents have moved, and for the layers in these groups: see `groupOffsets`. If `beforeWrite` is set,
   * uses the offsets from before the open write.
   */
  toRecordedTransform(
    visible: Matrix,
    node: DocNode | null,
    parent = node?.parent,
    beforeWrite = false,
  ): Matrix {
    if (this.groupOffsets.size === 0 && !(beforeWrite && this.groupOffsetsBefore.size > 0)) return visible
    const [own, around] = [this.#groupOffsetOf(node, beforeWrite), this.#groupOffsetOf(parent, beforeWrite)]
    const record = own ? multiply(visible, translation(-own.x, -own.y)) : visible
    return around ? translateMatrix(record, around.x, around.y) : record
  }

  /**
   * Converts a layer's recorded position into its visible position in the parent. This is the inverse of
   * `toRecordedTransform`. If `beforeWrite` is set, uses the offsets from before the open write.
   */
  toVisibleTransform(recorded: Matrix, node: DocNode, beforeWrite = false): Matrix {
    if (this.groupOffsets.size === 0 && !(beforeWrite && this.groupOffsetsBefore.size > 0)) return recorded
    const [own, around] = [
      this.#groupOffsetOf(node, beforeWrite),
      this.#groupOffsetOf(node.parent, beforeWrite),
    ]
    const place = around ? translateMatrix(recorded, -around.x, -around.y) : recorded
    return own ? multiply(place, translation(own.x, own.y)) : place
  }

  /** Returns the offset of a group from `groupOffsets`. Undefined for groups that have since become frames. */
  #groupOffsetOf(node: DocNode | null | undefined, beforeWrite = false): Vector | undefined {
    const fits =
      node && beforeWrite && this.groupOffsetsBefore.has(node) ? this.groupOffsetsBefore : this.groupOffsets
    const fit = node ? fits.get(node) : undefined
    return fit && isSizedByContent(node!) ? fit : undefined
  }

  /**
   * Completes the pending layout of the top-level layer that contains a node. This must run before the node is read or
   * written.
   */
  completePendingLayout(node: DocNode) {
    if (!this.pendingTopLayers.size) return
    // all ancestors are checked: another user may have moved one top-level layer into another since
    for (const up of withAncestors(node))
      if (this.pendingTopLayers.delete(up) && up.page) hooks.layout(this, { nodes: [up], bits: [255] })
  }

  /**
   * Marks a node as changed in these groups of fields. `isOnlyMoved`: whether only its position changed, and not its
   * appearance.
   */
  markChanged(node: DocNode, fieldGroups: number, isOnlyMoved = false) {
    // keyframes and animations aren't layers, so neither layout nor the layers panel depends on them
    if (isAnimationNode(node.type)) {
      node.valueVersion++
      return
    }
    node.resetAppearanceCaches(fieldGroups)
    this.pendingForLayout.add(node, fieldGroups)
    this.#reportChange(node, fieldGroups, isOnlyMoved)
  }

  /**
   * Marks a node whose paints only have new colours. Unlike `markChanged`, this causes no layout and no new bounding
   * boxes.
   */
  markRecolored(node: DocNode) {
    node.differingFields = undefined
    node.simplePaintData = undefined
    this.#reportChange(node, FieldGroup.COLORS, false, true)
  }

  /** Marks a layer to be redrawn wherever it is shown, although none of its fields changed. */
  markForRedraw(layer: Layer) {
    const node = layer.node
    this.markChanged(node, 0)
    if (!this.recentChanges.has(node)) this.recentChanges.set(node, { before: {} })
  }

  /** Returns the changes since the last call. */
  takeChanges(): DocumentChanges {
    const changes = this.changes
    changes.groups = this.unreportedChanges.take()
    this.changes = createEmptyChanges()
    return changes
  }

  // ---------------------------------------------------------------- writing records

  /** Starts recording changes in `trace`, the change log of a write. Null stops it. */
  setChangeLog(changeLog: IndexedChangeLog | null) {
    this.trace = changeLog
    this.groupOffsetsBefore.clear()
    this.#removed.clear()
    if (changeLog) for (const [node, { removed }] of changeLog) if (removed) this.#removed.set(node.key, node)
  }

  /** Replaces the whole document. The blobs keep their indexes, because the records refer to them by index. */
  load(records: readonly NodeChange[], blobs: readonly Uint8Array[]) {
    this.#clear(null, blobs)
    const all: DocNode[] = []
    for (const rec of records) {
      const old = this.node(rec.guid)
      if (old) replaceRecord(old, rec)
      else all.push(this.#enter(new DocNode(this, rec.guid!, rec)))
    }
    this.#count = all.length
    this.#buildTree(all)
  }

  /**
   * Replaces the whole document by an opened file, without decoding its nodes. Most layers of a large document aren't
   * needed for its first frame.
   */
  loadOpenedFile(file: OpenedFile) {
    this.#clear(file, file.nodes.blobs)
    this.#count = file.nodes.count
    this.#buildTree(file.roots.map((index) => this.#createFromFile(file, index)))
  }

  /**
   * Returns the current state of the document. Later changes don't affect it, since they replace records instead of
   * modifying them.
   */
  captureState(): DocumentRecordState {
    const opened = this.#openedFile
    const records: Readonly<NodeChange>[] = []
    for (const session of this.#sessions.values())
      for (const node of session.values())
        if (!opened || node.openedFile !== opened || node.recordVersion > 0) records.push(node.rec)
    const gone: GUID[] = []
    if (opened) {
      const { nodes, createdNodes } = opened
      for (let i = createdNodes.indexOf(1); i >= 0; i = createdNodes.indexOf(1, i + 1))
        if (!this.#findNode(nodes.sessionID(i), nodes.localID(i))) gone.push(nodes.guid(i))
    }
    return { opened, records, gone, blobs: this.blobs.items.slice() }
  }

  /** Replaces the whole document by a state that `captureState` returned, usually in another engine. */
  loadState({ opened, records, gone, blobs }: DocumentRecordState) {
    if (!opened) return this.load(records, blobs)
    this.loadOpenedFile(opened.again())
    this.blobs = BlobPool.fromItems(blobs)
    this.batch(() => {
      for (const guid of gone) {
        const node = this.node(guid)
        if (node) this.removeNode(node)
      }
      for (const rec of records) this.putRecord(rec)
    })
  }

  /** Creates the children of a node from the opened file. Only `DocNode.createChildren` may call this. */
  createChildrenOf(parent: DocNode) {
    const { openedFile: unread, index } = parent
    // the node belongs to a document that has been replaced, so there is nothing to create
    if (!unread || unread !== this.#openedFile) return
    for (let child = index + 1; child < unread.subtreeEnd(index); child = unread.subtreeEnd(child)) {
      const node = this.#createFromFile(unread, child)
      node.page = parent.page
      appendChild(parent, node)
    }
    sortChildren(parent)
    this.onChildrenCreated?.(parent)
  }

  #createFromFile(unread: OpenedFile, index: number): DocNode {
    unread.createdNodes[index] = 1
    return this.#enter(new DocNode(this, unread.nodes.guid(index), null, unread, index))
  }

  #clear(unread: OpenedFile | null, blobs: readonly Uint8Array[]) {
    this.#openedFile = unread
    this.nodesWithNumberedNames.clear()
    this.#sessions.clear()
    this.nodesVersion++
    this.#waitingForParent.clear()
    this.#pages = null
    this.root = null
    this.setChangeLog(null)
    this.recentChanges.clear()
    this.pendingForLayout.clear()
    this.unreportedChanges.clear()
    this.pendingTopLayers.clear()
    this.groupOffsets.clear()
    this.instancesToMeasure.clear()
    this.#missingNodes.clear()
    this.changes = createEmptyChanges()
    for (const set of Object.values(this.stalePaintOrder)) set.clear()
    this.blobs = BlobPool.fromItems(blobs)
  }

  /** Builds the tree of a newly loaded document. */
  #buildTree(nodes: readonly DocNode[]) {
    this.root = this.node('0:0')
    const parents = new Set<DocNode>()
    for (const node of nodes) {
      const parent = this.#addToParent(node)
      if (parent) parents.add(parent)
    }
    for (const parent of parents) sortChildren(parent)
    if (this.root) for (const page of this.root.nodes) if (page.type === 'CANVAS') this.#setPage(page, page)
  }

  /**
   * Runs several changes faster, by sorting the lists of children and finding the nodes' pages only once, at the end.
   * Within a batch, a parent may be added after its children.
   */
  batch(change: () => void) {
    if (this.#batch) return change()
    const batch = { lists: new Set<DocNode>(), left: new Set<DocNode>(), nodes: new Set<DocNode>() }
    this.#batch = batch
    try {
      change()
    } finally {
      this.#batch = null
      for (const parent of batch.left) {
        parent.nodes = currentChildren(parent, parent.nodes)
        parent.motion = currentChildren(parent, parent.motion)
      }
      for (const parent of batch.lists) sortChildren(parent)
      for (const node of batch.nodes) this.#setPage(node, this.#pageOf(node))
    }
  }

  /** Runs changes that move `movedCount` nodes to other parents or positions, as a batch if that is faster. */
  batchIfManyMoves(movedCount: number, change: () => void) {
    // pending layout reads the lists of children during the changes, so they must be sorted at all times
    if (movedCount < SORT_ONCE_FROM || this.pendingTopLayers.size) change()
    else this.batch(change)
  }

  /**
   * Creates a node with this record, or restores a removed node. An existing node gets exactly the fields of the
   * record.
   */
  putRecord(rec: NodeChange): DocNode {
    const old = this.node(rec.guid)
    if (old) {
      const fields: Record<string, unknown> = {}
      for (const field in old.rec) fields[field] = undefined
      Object.assign(fields, rec)
      this.setFields(old, fields)
      return old
    }
    const { sessionID, localID } = rec.guid!
    const removed = this.#removed.size ? this.#removed.get(`${sessionID}:${localID}`) : undefined
    const node = removed ?? new DocNode(this, rec.guid!, rec)
    this.replacedRecords?.push(node.guid, null)
    const trace = this.trace?.get(node)
    if (trace) {
      // the node was removed and created again in the same write, so log it as changed
      delete trace.removed
      for (const field in { ...node.rec, ...rec } as Record<string, unknown>)
        if (!(field in trace.before))
          (trace.before as Record<string, unknown>)[field] = node.rec[field as keyof NodeChange]
      replaceRecord(node, rec)
    } else this.trace?.set(node, { created: true, before: {} })
    this.recentChanges.set(node, { created: true, before: {} })
    this.#enter(node)
    this.#count++
    if (node.key === '0:0') this.root = node
    this.#attach(node)
    const waiting = this.#waitingForParent.size ? this.#waitingForParent.get(node.key) : undefined
    for (const child of waiting ?? NO_CHILDREN) {
      waiting!.delete(child)
      this.#attach(child)
    }
    this.markChanged(node, 255)
    return node
  }

  /** Removes a single node. Its children stay without a parent until a node with the same id is created. */
  removeNode(node: DocNode) {
    node.createChildren()
    this.replacedRecords?.push(node.guid, node.rec)
    if (this.trace) {
      this.completePendingLayout(node)
      const trace = this.trace.get(node)
      if (trace?.created) this.trace.delete(node)
      else {
        if (trace) trace.removed = true
        else this.trace.set(node, { removed: true, before: {} })
        this.#removed.set(node.key, node)
      }
    }
    const recent = this.recentChanges.get(node)
    this.recentChanges.set(node, { removed: true, before: recent?.before ?? {} })
    this.#detach(node)
    this.#sessions.get(node.guid.sessionID)?.delete(node.guid.localID)
    this.nodesVersion++
    this.#count--
    for (const child of [...node.nodes, ...node.motion]) {
      // during a batch, the list may still contain children that were moved away
      if (child.parent !== node) continue
      this.#detach(child)
      this.#attach(child)
    }
    if (this.root === node) this.root = null
    this.#setPage(node, null)
    this.pendingForLayout.delete(node)
    this.pendingTopLayers.delete(node)
    this.groupOffsets.delete(node)
    this.groupOffsetsBefore.delete(node)
    this.instancesToMeasure.delete(node)
    this.changes.gone.add(node)
  }

  /** Sets fields of a node. The value undefined clears a field. */
  setFields(node: DocNode, fields: Partial<NodeChange>) {
    const old = node.rec
    let rec: NodeChange | null = null
    const before: Partial<NodeChange> = {}
    let meaning = 0
    let [count, unpainted] = [0, 0]
    for (const field in fields) {
      const means = fieldEffectOf(field)
      if (means & FieldEffect.MESSAGE) continue
      const value = readField(fields, field)
      const was = readField(old, field)
      if (value === was) continue
      rec ??= { ...old }
      writeField(before, field, was)
      if (value === undefined) delete rec[field as keyof NodeChange]
      else writeField(rec, field, value)
      count++
      if (means & FieldEffect.UNPAINTED) unpainted++
      meaning |= means
    }
    if (!rec) return
    this.replacedRecords?.push(node.guid, old)
    if (this.trace) this.completePendingLayout(node)
    this.#logOldValues(node, before)
    const retyped = (meaning & FieldEffect.TYPE) !== 0
    const moved =
      (meaning & FieldEffect.PARENT) !== 0 ||
      (retyped && isInChildList(node.type) !== isInChildList(rec.type))
    if (moved) this.#detach(node)
    node.setRecord(rec, meaning, before)
    if (moved) this.#attach(node)
    if (node.parent === this.root) {
      this.#markPagesChanged()
      if (retyped) this.#setPage(node, this.#pageOf(node))
    }
    // the paint order of siblings can change although the list of children doesn't
    if (meaning & FieldEffect.ORDER && node.page && changesPaintOrder(node, before))
      this.stalePaintOrder.pages.add(node.page)
    const painted = unpainted < count || this.stalePaintOrder.boxes.has(node)
    this.markChanged(
      node,
      changedGroupsByEffect(meaning, before, rec),
      count === 1 && (meaning & FieldEffect.TRANSFORM) !== 0,
    )
    if (!painted) this.stalePaintOrder.boxes.delete(node)
  }

  /**
   * Adds the old values of changed fields to the log of the open write and to `recentChanges`. Values that are already
   * in a log aren't replaced, because they are older.
   */
  #logOldValues(node: DocNode, oldValues: Partial<NodeChange>) {
    const { trace, recentChanges } = this
    const fresh = recentChanges.get(node)
    if (fresh && !fresh.created) addMissingFields(fresh.before, oldValues)
    const known = trace?.get(node)
    if (known && !known.created) addMissingFields(known.before, oldValues)
    // both logs may share this object: readers of `recentChanges` have finished with it before the write ends
    const notes = { before: oldValues, laid: undefined }
    if (trace && !known) trace.set(node, notes)
    if (!fresh) recentChanges.set(node, notes)
  }

  /**
   * Stores a position and size computed by layout in the node's record. Doesn't log the old values, because the write's
   * log already contains them, and doesn't notify listeners, because they were notified when layout ran. If variables
   * or components depend on the record, it is changed with `setFields` like any other.
   */
  storeLayoutResult(node: DocNode, size: Vector | null, transform: Matrix | null) {
    const old = node.rec
    if (node.differingFields !== null || !old.size || !old.transform || isInComponentOrInstance(node))
      return this.setFields(node, { ...(size && { size }), ...(transform && { transform }) })
    const rec = { ...old }
    if (size) rec.size = size
    if (transform) rec.transform = transform
    node.setRecord(rec, (size ? FieldEffect.SIZE : 0) | (transform ? FieldEffect.TRANSFORM : 0))
  }

  /**
   * Stores when a layer was last edited. This happens for many layers with each undo step and isn't displayed anywhere,
   * so only the write's log is updated, without redrawing or notifying.
   */
  storeEditTime(node: DocNode, editInfo: NodeChange['editInfo']) {
    const old = node.rec
    if (node.differingFields !== null || !this.trace || isInComponentOrInstance(node))
      return this.setFields(node, { editInfo })
    const notes = this.trace.get(node)
    if (!notes) this.trace.set(node, { before: { editInfo: old.editInfo }, laid: undefined })
    else if (!notes.created && !('editInfo' in notes.before)) notes.before.editInfo = old.editInfo
    node.setRecord({ ...old, editInfo }, 0)
  }

  // ---------------------------------------------------------------- the tree

  #enter(node: DocNode): DocNode {
    const { sessionID, localID } = node.guid
    let session = this.#sessions.get(sessionID)
    if (!session) this.#sessions.set(sessionID, (session = new Map()))
    session.set(localID, node)
    this.nodesVersion++
    return node
  }

  /**
   * Adds a node to the end of its parent's list of children, and returns the parent. If the parent doesn't exist yet,
   * the node waits for it, and the result is null.
   */
  #addToParent(node: DocNode): DocNode | null {
    const ref = node.parentGuid
    const parent = this.node(ref)
    node.parent = parent === node ? null : parent
    if (!node.parent) {
      if (ref && !parent) {
        const key = `${ref.sessionID}:${ref.localID}`
        const waiting = this.#waitingForParent.get(key)
        if (waiting) waiting.add(node)
        else this.#waitingForParent.set(key, new Set([node]))
      }
      return null
    }
    appendChild(node.parent, node)
    return node.parent
  }

  #attach(node: DocNode) {
    const listed = !isAnimationNode(node.type)
    if (listed) this.stalePaintOrder.listed.add(node)
    const home = this.trace && this.node(node.parentGuid)
    if (home) this.completePendingLayout(home)
    const parent = this.#addToParent(node)
    if (parent && listed) this.#markChildrenChanged(parent)
    if (this.#batch) {
      if (parent) this.#batch.lists.add(parent)
      this.#batch.nodes.add(node)
      return
    }
    if (parent) sortLastChild(parent, node)
    this.#setPage(node, this.#pageOf(node))
  }

  #detach(node: DocNode) {
    const parent = node.parent
    const ref = node.rec.parentIndex?.guid
    if (!parent) {
      if (ref) this.#waitingForParent.get(`${ref.sessionID}:${ref.localID}`)?.delete(node)
      return
    }
    node.parent = null
    if (!isAnimationNode(node.type)) {
      this.stalePaintOrder.listed.add(node)
      this.#markChildrenChanged(parent)
    }
    if (this.#batch) {
      this.#batch.left.add(parent)
      return
    }
    const list = isInChildList(node.type) ? parent.nodes : parent.motion
    let at = sortedInsertionIndex(list, node, list.length)
    if (list[at] !== node) at = list.indexOf(node)
    if (at >= 0) list.splice(at, 1)
  }

  #markChildrenChanged(parent: DocNode) {
    this.changes.parents.add(parent)
    this.trace?.lists.add(parent)
    if (parent.page) {
      this.stalePaintOrder.pages.add(parent.page)
      // repaint a translucent parent: without children, it may apply its opacity directly to its only paint, but with
      // children it can't
      if ((parent.rec.opacity ?? 1) < 1) this.stalePaintOrder.boxes.add(parent)
    }
    this.pendingForLayout.add(parent, FieldGroup.LAYOUT)
    this.#raiseVersions(parent)
    if (parent === this.root) this.#markPagesChanged()
  }

  #markPagesChanged() {
    this.#pages = null
    this.changes.pages = true
  }

  #pageOf(node: DocNode): DocNode | null {
    let page: DocNode | null = null
    let up: DocNode | null = node
    for (let depth = 0; up && depth < MAX_ANCESTORS; depth++) {
      if (up === this.root) return page
      if (!up.rec.type || up.rec.type === 'NONE') return null
      if (up.parent === this.root && up.type === 'CANVAS') page = up
      up = up.parent
    }
    return null
  }

  #setPage(node: DocNode, page: DocNode | null) {
    if (node.page === page) return
    if (isAnimationNode(node.type)) {
      node.page = page
      for (const child of node.motion) this.#setPage(child, page)
      return
    }
    if (node.page) {
      this.changes.gone.add(node)
      this.stalePaintOrder.pages.add(node.page)
    }
    if (page) this.stalePaintOrder.pages.add(page)
    node.page = page
    // children that don't exist as objects yet get their page when they are created
    if (node.isUnopened) return
    for (const child of node.nodes) this.#setPage(child, child.type === 'NONE' ? null : page)
    for (const child of node.motion) this.#setPage(child, page)
  }

  #reportChange(node: DocNode, groups: number, isOnlyMoved: boolean, onlyColors = false) {
    if (!this.isUpdatingAnimation) this.unreportedChanges.add(node, groups)
    node.valueVersion++
    if (node.page) {
      if (onlyColors) this.stalePaintOrder.colors.add(node)
      else this.stalePaintOrder.boxes.add(node)
    }
    this.#raiseVersions(node, isOnlyMoved)
  }

  #raiseVersions(node: DocNode, isOnlyMoved = false) {
    if (isOnlyMoved) node.appearanceVersion--
    let up: DocNode | null = node
    for (let depth = 0; up && depth < MAX_ANCESTORS; depth++) {
      up.rev++
      up.appearanceVersion++
      up = up.parent
    }
  }
}

function addMissingFields(target: object, before: object) {
  for (const field in before) if (!(field in target)) writeField(target, field, readField(before, field))
}

function createEmptyChanges(): DocumentChanges {
  return {
    groups: NO_MARKS,
    parents: new Set(),
    gone: new Set(),
    pages: false,
    variables: false,
    styles: false,
    components: new Set(),
  }
}

/**
 * Adds a node to the end of one of its parent's lists: `nodes` for layers, `motion` for keyframes and
 * animations.
 */
function appendChild(parent: DocNode, node: DocNode) {
  const list = isInChildList(node.type) ? 'nodes' : 'motion'
  node.parent = parent
  if (parent[list] === NO_CHILDREN) parent[list] = [node]
  else parent[list].push(node)
}

const replaceRecord = (node: DocNode, rec: NodeChange) =>
  node.setRecord(rec, FieldEffect.ALL, { ...node.rec, ...rec })

function currentChildren(parent: DocNode, formerChildren: DocNode[]): DocNode[] {
  const kept = [...new Set(formerChildren)].filter((child) => child.parent === parent)
  return kept.length ? kept : NO_CHILDREN
}

function sortChildren(parent: DocNode) {
  if (!isSorted(parent.nodes)) parent.nodes.sort(compareSiblings)
  if (!isSorted(parent.motion)) parent.motion.sort(compareSiblings)
}

function isSorted(list: readonly DocNode[]): boolean {
  for (let i = 1; i < list.length; i++) if (compareSiblings(list[i - 1]!, list[i]!) > 0) return false
  return true
}

/** Moves a node from the end of its parent's list to its sorted position. The rest of the list must be sorted. */
function sortLastChild(parent: DocNode, node: DocNode) {
  const list = parent.nodes[parent.nodes.length - 1] === node ? parent.nodes : parent.motion
  const at = sortedInsertionIndex(list, node, list.length - 1)
  if (at === list.length - 1) return
  list.pop()
  list.splice(at, 0, node)
}

/** Returns the index that a node has, or should get, among the first `count` nodes of a sorted list. */
function sortedInsertionIndex(list: readonly DocNode[], node: DocNode, count: number): number {
  let low = 0
  let high = count
  while (low < high) {
    const middle = (low + high) >> 1
    if (compareSiblings(list[middle]!, node) < 0) low = middle + 1
    else high = middle
  }
  return low
}

/**
 * Whether a change affects the paint order in an auto layout that paints its first child on top. This is the case if
 * the option was switched, or if a child now takes part in the layout or doesn't any more.
 */
function changesPaintOrder(node: DocNode, changed: object): boolean {
  if ('stackReverseZIndex' in changed) return true
  return !!node.parent?.rec.stackReverseZIndex && ('visible' in changed || 'stackPositioning' in changed)
}
