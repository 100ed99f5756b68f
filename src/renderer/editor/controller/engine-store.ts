import type {
  Camera,
  Engine,
  EngineEvent,
  EngineToolName,
  NodeRecord,
  PageRow,
  UndoState,
} from '../../../../engine/index.ts'
import { ANY_FIELD, FieldGroup } from '../../../../engine/index.ts'

export type EngineTopic = 'selection' | 'tool' | 'undo' | 'camera' | 'hover' | 'pages' | 'page' | 'structure'

/** Which part of a cached record is outdated and has to be read again. */
const STALE = { nothing: 0, geometry: 1, all: 2 } as const

interface CachedNode {
  ref: string
  stale: number
  node: NodeRecord | null
  /** The number of the last engine event that reported a change of this layer. */
  told: number
}

interface NodeGroup {
  nodes: readonly CachedNode[]
  listener: () => void
}

/**
 * The fields that change while a layer is dragged. Reading them alone is faster than reading the whole record again.
 */
const GEOMETRY_FIELDS = ['transform', 'size']

/**
 * The engine's state for the user interface: selection, pages, camera, tool and layer records. The records are cached
 * and only read again after their layer has changed. The store is updated before its listeners are called, so they
 * always see the new state.
 */
export class EngineStore {
  /**
   * Set while an agent changes the document. The selection and the page are then those of the agent, and the user's
   * screen stays as it is.
   */
  isAgentWriting = false
  pages: PageRow[]
  tool: EngineToolName = 'MOVE'
  undo: UndoState = { canUndo: false, canRedo: false, undoLabel: '', redoLabel: '' }
  hover: string | null = null
  /** Increases whenever layers are added, removed, or moved to another parent or index. */
  structure = 0

  #selection: { pageId: string; refs: string[] }
  #page: string
  #camera: Camera | null = null
  #changes = 0
  readonly #listeners = new Map<EngineTopic, Set<() => void>>()
  readonly #nodeListeners = new Map<string, Set<() => void>>()
  readonly #groups = new Set<NodeGroup>()
  #eventCount = 0
  /** The number of the engine event that reported the last committed change. */
  #lastCommitEvent = 0
  readonly #nodes = new Map<string, CachedNode>()
  /**
   * How many times changed layers have been read from the engine. `changedFieldsSince` uses it to tell which changes
   * are new.
   */
  #readCount = 0
  /** For each field, the value of `#readCount` when a change of the field was last found in any layer. */
  readonly #changed = new Map<string, number>()
  /**
   * Caches the records for a whole list of ids, because the same list is often read again. For example, the records of
   * the selection are read at every step of a drag.
   */
  readonly #lists = new WeakMap<readonly string[], readonly CachedNode[]>()
  readonly #off: () => void

  constructor(readonly engine: Engine) {
    this.#selection = engine.getSelection()
    this.pages = engine.pages()
    this.#page = this.#selection.pageId
    this.#off = engine.onAny((event) => this.#follow(event))
  }

  get selection(): { pageId: string; refs: string[] } {
    return this.isAgentWriting ? this.engine.getSelection() : this.#selection
  }

  get page(): string {
    return this.isAgentWriting ? this.engine.getSelection().pageId : this.#page
  }

  get camera(): Camera {
    this.#camera ??= this.engine.getCamera()
    return this.#camera
  }

  subscribe(topic: EngineTopic, listener: () => void): () => void {
    return addListener(this.#listeners, topic, listener)
  }

  /** Calls `listener` after every change of one layer. Returns a function that removes the listener. */
  subscribeNode(ref: string, listener: () => void): () => void {
    this.#cached(ref)
    return addListener(this.#nodeListeners, ref, listener)
  }

  /** A number that increases whenever any record may have changed. */
  get changeCount(): number {
    return this.#changes
  }

  /**
   * Calls `listener` once for each change that affects any of the layers. Returns a function that removes the listener.
   */
  subscribeNodes(refs: readonly string[], listener: () => void): () => void {
    const group: NodeGroup = { nodes: this.#cachedList(refs), listener }
    this.#groups.add(group)
    return () => void this.#groups.delete(group)
  }

  /** Returns a layer's record, or null if there is no such layer. Returns the same object until the layer changes. */
  readNode(ref: string): NodeRecord | null {
    const cached = this.#cached(ref)
    if (cached.stale) this.#read([cached])
    return cached.node
  }

  /** Returns the records of several layers. All records that have changed are read from the engine in one call. */
  readNodes(refs: readonly string[]): (NodeRecord | null)[] {
    const cached = this.#cachedList(refs)
    this.#read(cached)
    // don't use `map`: once it is compiled, it returns an array with another internal structure, and the browser would
    // have to compile all functions that read the array again
    const nodes: (NodeRecord | null)[] = []
    for (const { node } of cached) nodes.push(node)
    return nodes
  }

  /**
   * Returns the fields that have changed in any layer since an earlier call. `previousReadCount` is the `read` value
   * that the earlier call returned. `fields` is null if the changed fields aren't known.
   */
  changedFieldsSince(previousReadCount: number): { read: number; fields: string[] | null } {
    const fields: string[] = []
    for (const [field, last] of this.#changed) if (last > previousReadCount) fields.push(field)
    return { read: this.#readCount, fields: fields.includes(ANY_FIELD) ? null : fields }
  }

  #cachedList(refs: readonly string[]): readonly CachedNode[] {
    const known = this.#lists.get(refs)
    if (known) return known
    const cached: CachedNode[] = []
    for (const ref of refs) cached.push(this.#cached(ref))
    this.#lists.set(refs, cached)
    return cached
  }

  #cached(ref: string): CachedNode {
    let cached = this.#nodes.get(ref)
    if (!cached) this.#nodes.set(ref, (cached = { ref, stale: STALE.all, node: null, told: 0 }))
    return cached
  }

  /**
   * Reads outdated records again. For layers that were only moved or resized, it reads nothing but position and size.
   */
  #read(cached: readonly CachedNode[]) {
    const moved: CachedNode[] = []
    const whole: CachedNode[] = []
    for (const each of cached)
      if (each.stale === STALE.geometry && each.node) moved.push(each)
      else if (each.stale) whole.push(each)
    if (whole.length > 0) {
      const changed = new Set<string>()
      const known: (NodeRecord | null)[] = []
      for (const { node } of whole) known.push(node)
      // copy records that haven't changed: the new object tells callers that something around the layer has changed
      this.#take(whole, { reread: { known, changed } }, (read, old) => (read === old ? { ...read } : read))
      this.#noteChangedFields(changed)
    }
    if (moved.length > 0) {
      this.#take(
        moved,
        { fields: GEOMETRY_FIELDS },
        ({ transform, size }, old) => old && { ...old, transform, size },
      )
      this.#noteChangedFields(GEOMETRY_FIELDS)
    }
  }

  #noteChangedFields(changed: Iterable<string>) {
    this.#readCount++
    for (const field of changed) this.#changed.set(field, this.#readCount)
  }

  #take(
    stale: readonly CachedNode[],
    options: Parameters<Engine['readNodes']>[1],
    record: (read: NodeRecord, known: NodeRecord | null) => NodeRecord | null,
  ) {
    const refs = stale.map(({ ref }) => ref)
    const rows = this.engine.destroyed ? [] : this.engine.readNodes(refs, options)
    for (let i = 0; i < rows.length; i++) {
      const row = rows[i] as NodeRecord
      // the engine returns the layers in the requested order but leaves out deleted ones, so the layer at this index
      // may be another one
      const next = stale[i] as CachedNode
      const cached = next.ref === row.guid ? next : this.#cached(row.guid)
      cached.node = record(row, cached.node)
      cached.stale = STALE.nothing
    }
    if (rows.length === stale.length) return
    this.#noteChangedFields([ANY_FIELD])
    for (const cached of stale) {
      if (!cached.stale) continue
      cached.stale = STALE.nothing
      cached.node = null
    }
  }

  /** Marks all records as outdated. While a timeline plays, for example, any layer may have new values at any time. */
  invalidateAllNodes(): void {
    for (const cached of this.#nodes.values()) cached.stale = STALE.all
    this.#changes++
    for (const ref of [...this.#nodeListeners.keys()]) this.#callNodeListeners(ref)
    for (const { listener } of [...this.#groups]) listener()
  }

  dispose(): void {
    this.#off()
    this.#listeners.clear()
    this.#nodeListeners.clear()
  }

  #follow(event: EngineEvent) {
    switch (event.type) {
      case 'SELECTION_CHANGED':
        this.#selection = { pageId: event.pageId, refs: event.refs }
        return this.#callListeners('selection')
      case 'TOOL_CHANGED':
        this.tool = event.tool
        return this.#callListeners('tool')
      case 'UNDO_STATE': {
        const { canUndo, canRedo, undoLabel, redoLabel } = event
        this.undo = { canUndo, canRedo, undoLabel, redoLabel }
        return this.#callListeners('undo')
      }
      case 'CAMERA_CHANGED':
        this.#camera = { x: event.x, y: event.y, zoom: event.zoom }
        return this.#callListeners('camera')
      case 'HOVER_CHANGED':
        this.hover = event.ref
        return this.#callListeners('hover')
      case 'PAGES_CHANGED':
        this.pages = this.engine.pages()
        return this.#callListeners('pages')
      case 'CURRENT_PAGE_CHANGED':
        this.#page = event.pageId
        return this.#callListeners('page')
      case 'STRUCTURE_CHANGED':
        this.structure++
        // if another user has deleted layers, this is the only event that reports them
        if (event.gone.length > 0) {
          this.#eventCount++
          for (const ref of event.gone) this.#markOutdated(ref, false)
          this.#callGroupListeners()
        }
        return this.#callListeners('structure')
      case 'NODES_CHANGED':
        this.#eventCount++
        for (let i = 0; i < event.refs.length; i++) {
          const mask = event.fieldGroupMask[i] ?? 255
          this.#markOutdated(event.refs[i] as string, (mask & ~FieldGroup.GEOMETRY) === 0)
        }
        return this.#callGroupListeners()
      case 'DOCUMENT_CHANGED': {
        this.#eventCount++
        // most of these layers were already marked as outdated when they changed; this marks the remaining layers, such
        // as layers that aren't on a page
        for (const ref of event.refs)
          if ((this.#nodes.get(ref)?.told ?? this.#eventCount) <= this.#lastCommitEvent)
            this.#markOutdated(ref, false)
        this.#lastCommitEvent = this.#eventCount
        this.#callGroupListeners()
      }
    }
  }

  #markOutdated(ref: string, geometryOnly: boolean) {
    this.#changes++
    const cached = this.#nodes.get(ref)
    if (!cached) return
    cached.told = this.#eventCount
    cached.stale = Math.max(cached.stale, geometryOnly ? STALE.geometry : STALE.all)
    if (this.#nodeListeners.size) this.#callNodeListeners(ref)
  }

  #callGroupListeners() {
    const now = this.#eventCount
    for (const { nodes, listener } of [...this.#groups])
      if (nodes.some(({ told }) => told === now)) listener()
  }

  #callListeners(topic: EngineTopic) {
    for (const listener of [...(this.#listeners.get(topic) ?? [])]) listener()
  }

  #callNodeListeners(ref: string) {
    const listeners = this.#nodeListeners.get(ref)
    if (listeners) for (const listener of [...listeners]) listener()
  }
}

function addListener<K>(map: Map<K, Set<() => void>>, key: K, listener: () => void): () => void {
  let set = map.get(key)
  if (!set) map.set(key, (set = new Set()))
  // wrap the listener, so that a listener that was added twice can be removed once and stays registered
  const own = () => listener()
  set.add(own)
  return () => {
    if (set.delete(own) && set.size === 0 && map.get(key) === set) map.delete(key)
  }
}
