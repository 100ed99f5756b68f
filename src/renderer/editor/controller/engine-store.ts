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

/** What of a record has to be read again. */
const STALE = { nothing: 0, geometry: 1, all: 2 } as const

interface CachedNode {
  ref: string
  stale: number
  node: NodeRecord | null
  /** The event that last told of a change, by its number. */
  told: number
}

interface NodeGroup {
  nodes: readonly CachedNode[]
  listener: () => void
}

/** What changes while a layer is dragged: read anew without the rest of its record. */
const GEOMETRY = ['transform', 'size']

/**
 * What screens show of one engine: selection, pages, camera, tool, and records of layers that are read again
 * only when they changed. It changes while the engine's events are handed out, so a listener always sees the
 * state the event speaks of.
 */
export class EngineStore {
  /** Set while an agent writes: what it runs sees its own selection and page, and the person's screen stays. */
  aside = false
  pages: PageRow[]
  tool: EngineToolName = 'MOVE'
  undo: UndoState = { canUndo: false, canRedo: false, undoLabel: '', redoLabel: '' }
  hover: string | null = null
  /** Counts up when layers come, go or move. */
  structure = 0

  #selection: { pageId: string; refs: string[] }
  #page: string
  #camera: Camera | null = null
  #changes = 0
  readonly #listeners = new Map<EngineTopic, Set<() => void>>()
  readonly #nodeListeners = new Map<string, Set<() => void>>()
  readonly #groups = new Set<NodeGroup>()
  #events = 0
  /** The last event of a committed change. */
  #committed = 0
  readonly #nodes = new Map<string, CachedNode>()
  /** Counts the reads of changed layers. */
  #reads = 0
  /** By field: the last of them that found it changed in some layer. */
  readonly #changed = new Map<string, number>()
  /** Of lists that are read again and again, as a selection's at every step of a drag. */
  readonly #lists = new WeakMap<readonly string[], readonly CachedNode[]>()
  readonly #off: () => void

  constructor(readonly engine: Engine) {
    this.#selection = engine.getSelection()
    this.pages = engine.pages()
    this.#page = this.#selection.pageId
    this.#off = engine.onAny((event) => this.#follow(event))
  }

  get selection(): { pageId: string; refs: string[] } {
    return this.aside ? this.engine.getSelection() : this.#selection
  }

  get page(): string {
    return this.aside ? this.engine.getSelection().pageId : this.#page
  }

  get camera(): Camera {
    this.#camera ??= this.engine.getCamera()
    return this.#camera
  }

  subscribe(topic: EngineTopic, listener: () => void): () => void {
    return add(this.#listeners, topic, listener)
  }

  /** Hears every change of one layer. */
  subscribeNode(ref: string, listener: () => void): () => void {
    this.#cached(ref)
    return add(this.#nodeListeners, ref, listener)
  }

  /** Counts up whenever any record may have changed. */
  get changes(): number {
    return this.#changes
  }

  /** Hears once of each change, however many of the layers it touched. */
  subscribeNodes(refs: readonly string[], listener: () => void): () => void {
    const group: NodeGroup = { nodes: this.#listed(refs), listener }
    this.#groups.add(group)
    return () => void this.#groups.delete(group)
  }

  /** A layer's record; the same object while nothing of it changed. */
  readNode(ref: string): NodeRecord | null {
    const cached = this.#cached(ref)
    if (cached.stale) this.#read([cached])
    return cached.node
  }

  /** The same for many layers, all that changed read at once. */
  readNodes(refs: readonly string[]): (NodeRecord | null)[] {
    const cached = this.#listed(refs)
    this.#read(cached)
    // a list that `map` makes changes its kind once it is compiled, and what reads it is compiled anew
    const nodes: (NodeRecord | null)[] = []
    for (const { node } of cached) nodes.push(node)
    return nodes
  }

  /** What of the records was read anew since a number that it gave before; `fields`: null when that isn't known. */
  changedSince(read: number): { read: number; fields: string[] | null } {
    const fields: string[] = []
    for (const [field, last] of this.#changed) if (last > read) fields.push(field)
    return { read: this.#reads, fields: fields.includes(ANY_FIELD) ? null : fields }
  }

  #listed(refs: readonly string[]): readonly CachedNode[] {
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

  /** Of layers that only moved, the places alone. */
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
      // read anew, it is another object even if it says the same: something around the layer changed
      this.#take(whole, { reread: { known, changed } }, (read, old) => (read === old ? { ...read } : read))
      this.#note(changed)
    }
    if (moved.length > 0) {
      this.#take(
        moved,
        { fields: GEOMETRY },
        ({ transform, size }, old) => old && { ...old, transform, size },
      )
      this.#note(GEOMETRY)
    }
  }

  #note(changed: Iterable<string>) {
    this.#reads++
    for (const field of changed) this.#changed.set(field, this.#reads)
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
      // they come in the order asked for, without those that are gone
      const next = stale[i] as CachedNode
      const cached = next.ref === row.guid ? next : this.#cached(row.guid)
      cached.node = record(row, cached.node)
      cached.stale = STALE.nothing
    }
    if (rows.length === stale.length) return
    this.#note([ANY_FIELD])
    for (const cached of stale) {
      if (!cached.stale) continue
      cached.stale = STALE.nothing
      cached.node = null
    }
  }

  /** Every record may show other values now, as while a timeline plays. */
  refreshNodes(): void {
    for (const cached of this.#nodes.values()) cached.stale = STALE.all
    this.#changes++
    for (const ref of [...this.#nodeListeners.keys()]) this.#tellNode(ref)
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
        return this.#tell('selection')
      case 'TOOL_CHANGED':
        this.tool = event.tool
        return this.#tell('tool')
      case 'UNDO_STATE': {
        const { canUndo, canRedo, undoLabel, redoLabel } = event
        this.undo = { canUndo, canRedo, undoLabel, redoLabel }
        return this.#tell('undo')
      }
      case 'CAMERA_CHANGED':
        this.#camera = { x: event.x, y: event.y, zoom: event.zoom }
        return this.#tell('camera')
      case 'HOVER_CHANGED':
        this.hover = event.ref
        return this.#tell('hover')
      case 'PAGES_CHANGED':
        this.pages = this.engine.pages()
        return this.#tell('pages')
      case 'CURRENT_PAGE_CHANGED':
        this.#page = event.pageId
        return this.#tell('page')
      case 'STRUCTURE_CHANGED':
        this.structure++
        // nobody else tells of those that a colleague took away
        if (event.gone.length > 0) {
          this.#events++
          for (const ref of event.gone) this.#touch(ref, false)
          this.#tellGroups()
        }
        return this.#tell('structure')
      case 'NODES_CHANGED':
        this.#events++
        for (let i = 0; i < event.refs.length; i++) {
          const mask = event.fieldGroupMask[i] ?? 255
          this.#touch(event.refs[i] as string, (mask & ~FieldGroup.GEOMETRY) === 0)
        }
        return this.#tellGroups()
      case 'DOCUMENT_CHANGED': {
        this.#events++
        // most were told as they changed; what lies on no page is told only here
        for (const ref of event.refs)
          if ((this.#nodes.get(ref)?.told ?? this.#events) <= this.#committed) this.#touch(ref, false)
        this.#committed = this.#events
        this.#tellGroups()
      }
    }
  }

  #touch(ref: string, geometryOnly: boolean) {
    this.#changes++
    const cached = this.#nodes.get(ref)
    // nobody has asked for it
    if (!cached) return
    cached.told = this.#events
    cached.stale = Math.max(cached.stale, geometryOnly ? STALE.geometry : STALE.all)
    if (this.#nodeListeners.size) this.#tellNode(ref)
  }

  #tellGroups() {
    const now = this.#events
    for (const { nodes, listener } of [...this.#groups])
      if (nodes.some(({ told }) => told === now)) listener()
  }

  #tell(topic: EngineTopic) {
    for (const listener of [...(this.#listeners.get(topic) ?? [])]) listener()
  }

  #tellNode(ref: string) {
    const listeners = this.#nodeListeners.get(ref)
    if (listeners) for (const listener of [...listeners]) listener()
  }
}

function add<K>(map: Map<K, Set<() => void>>, key: K, listener: () => void): () => void {
  let set = map.get(key)
  if (!set) map.set(key, (set = new Set()))
  // a function of its own, so that one listener added twice is removed once
  const own = () => listener()
  set.add(own)
  return () => {
    if (set.delete(own) && set.size === 0 && map.get(key) === set) map.delete(key)
  }
}
