import { BlobPool, putIn, valueIn } from '../../src/shared/document/index.ts'
import { isListed, isMotion, isShownPage, isSizedByContent } from '../../src/shared/document/kinds.ts'
import { moved, multiply, sameMatrix, translation } from '../../src/shared/geometry/matrix.ts'
import { FieldGroup } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { GUID, Laid, Layer, Matrix, NodeChange, Posing, Vector } from '../layer.ts'
import { groupsIn, Meaning, meaningOf } from './groups.ts'
import { chain, inComponent } from './layers.ts'
import { type Marked, Marks, NO_MARKS } from './marks.ts'
import { type FileNames, UNNAMED } from './names.ts'
import { byPosition, DocNode, MAX_DEPTH, NONE } from './node.ts'
import { type Replaced, Trace } from './trace.ts'
import type { UnreadTree } from './unread.ts'

/** From so many nodes on, putting their lists in order once is quicker than finding each one's place in them. */
const MANY = 100

/** What changed since somebody last looked. */
export interface Changes {
  /** A variable or a style changed, or a component with these instances. */
  variables: boolean
  styles: boolean
  components: Set<DocNode>
  /** Nodes with their changed field groups. */
  groups: Marked
  /** Nodes whose lists of children changed. */
  parents: Set<DocNode>
  /** Nodes that left their page or the document. */
  gone: Set<DocNode>
  pages: boolean
}

/** A document as it was once. Its values are shared, and nothing is encoded. */
export interface Moment {
  /** The file that it was opened from: most of a large one is read from there when somebody needs it. */
  opened: UnreadTree | null
  /** Those that aren't as they are there. */
  records: readonly Readonly<NodeChange>[]
  /** The nodes of the file that had gone. */
  gone: readonly GUID[]
  blobs: readonly Uint8Array[]
}

/**
 * The document in memory: one record a node, the tree over them, and notes of what changed. It checks nothing
 * between the changes of a message, since a merge may remove a frame first and give its children a new one
 * later.
 */
export class Doc {
  #sessions = new Map<number, Map<number, DocNode>>()
  /** Nodes that name a parent which doesn't exist (yet), by that parent's key. */
  #waiting = new Map<string, Set<DocNode>>()
  #pages: DocNode[] | null = null
  /** `left`: whose lists still name nodes that lie elsewhere by now, or name some twice. */
  #batch: { lists: Set<DocNode>; left: Set<DocNode>; nodes: Set<DocNode> } | null = null
  /** Nodes that the open write removed, by key. */
  #removed = new Map<string, DocNode>()
  /** The file that was opened, where it is read as needed. */
  #unread: UnreadTree | null = null
  /** The nodes that ever got a name with a number at its end, but for those that have it from the unread file. */
  readonly numbered = new Set<DocNode>()
  #next = 1
  #count = 0
  /** What the file is called that it comes from. */
  file: FileNames = UNNAMED
  blobs = new BlobPool()
  root: DocNode | null = null
  /** Notes of the open write: first old values by node. */
  trace: Trace | null = null
  /** While a call runs inside an open write: what it replaced. */
  replaced: Replaced | null = null
  /** What changed since the parts last looked, whoever wrote it: first old values by node. */
  recent = new Trace(true)
  /** What layout has to look at, with the changed field groups. */
  readonly marked = new Marks()
  /**
   * Layers of flows that hang on the pointer: they lie where they were put, in front of their siblings, and the flow
   * keeps the places that they had, which stand here.
   */
  held: ReadonlyMap<Layer, Matrix> | null = null
  /** What is dragged right now: it keeps its size, however what it passes over closes up beneath it. */
  carried: ReadonlySet<Layer> | null = null
  /**
   * How far groups begin from where their records say: there their first layer lies now. The places in a group count from
   * the record's, which stays: so nobody's work in it gives anything else there another place.
   */
  readonly fits = new Map<DocNode, Vector>()
  /** The same as it was when the running write began, of those that it changed. */
  readonly fitsBefore = new Map<DocNode, Vector | undefined>()
  /** By group, how far it began from where it did each time that a colleague moved what lies at its edge. */
  readonly othersFits = new Map<string, Vector[]>()
  /** The layers that colleagues put among others, with the time of the newest step that there was then. */
  readonly othersPlaced = new Map<string, number>()
  /** Top layers of large pages in which all boxes are still those of the records. */
  readonly owed = new Set<DocNode>()
  /** Instances that may show more outside their boxes than anybody knows yet. */
  readonly unsure = new Set<DocNode>()
  /** The design that shows at a time of its timeline (`motion/pose.ts`), and what hands write there. */
  pose: Posing | null = null
  /** Rises with everything that says what layers do over time. */
  motion = 0
  /** Rises whenever records changed. */
  edits = 0
  /** Layers are brought to another time: nothing of them changed that pages have to hear of. */
  posing = false
  /** Part of a larger document: what is missing here may be there. */
  partial = false
  /** Nodes that others refer to and that aren't here; false once pages were told of them. */
  readonly #lacking = new Map<string, boolean>()
  /** Hears of a node's children as soon as they are made, before anything can change them. */
  onUnpacked: ((parent: DocNode) => void) | null = null
  changes: Changes = noChanges()
  /** Becomes `changes.groups` once somebody takes those. */
  readonly told = new Marks()
  serials = 0
  /** Rises whenever a node comes or goes. */
  population = 0
  /**
   * One of each kind of object that a step makes by the thousand and drops. Once none of a kind is left, the browser
   * forgets what it compiled for them, and the next step takes several times as long.
   */
  readonly latest: { write?: unknown; notes?: unknown; blobs?: unknown; change?: unknown; spread?: unknown } =
    {}
  /**
   * What paint orders have to catch up with: layers with new boxes or looks, those with only new colours, layers
   * that came to a list or left one, pages with new child lists.
   */
  readonly stale = {
    boxes: new Marks(),
    colors: new Set<DocNode>(),
    listed: new Set<DocNode>(),
    pages: new Set<DocNode>(),
  }

  constructor(public sessionID: number) {}

  get size() {
    return this.#count
  }
  get blobBytes(): number {
    return this.blobs.bytes
  }

  // ---------------------------------------------------------------- reading

  lacks({ sessionID, localID }: GUID) {
    const key = `${sessionID}:${localID}`
    if (this.partial && !this.#lacking.has(key)) this.#lacking.set(key, true)
  }

  /** Missing nodes that nobody was told of yet; each is told once. */
  takeLacking(): string[] {
    const news = [...this.#lacking].filter(([key, fresh]) => fresh && !this.node(key)).map(([key]) => key)
    for (const key of this.#lacking.keys()) this.#lacking.set(key, false)
    return news
  }

  node(ref: string | GUID | null | undefined): DocNode | null {
    if (ref == null) return null
    if (typeof ref !== 'string') return this.#find(ref.sessionID, ref.localID)
    // by hand: a step over a thousand layers reads each of their ids a few times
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
    return sessionID < 0 ? null : this.#find(sessionID, number)
  }

  #find(sessionID: number, localID: number): DocNode | null {
    const known = this.#sessions.get(sessionID)?.get(localID)
    const unread = this.#unread
    if (known || !unread) return known ?? null
    const index = unread.indexOf(sessionID, localID)
    if (index < 0 || unread.unpacked[index]) return null
    this.node(unread.nodes.parent(index))!.unpack()
    return this.#find(sessionID, localID)
  }

  /** A node that the open write removed. */
  removed(key: string): DocNode | null {
    return this.#removed.get(key) ?? null
  }

  layer(id: string): Layer | null {
    return id.startsWith('I') ? hooks.resolve(this, id) : this.node(id)
  }

  *all(): Iterable<DocNode> {
    if (this.#unread) {
      const { nodes, unpacked } = this.#unread
      for (let i = unpacked.indexOf(0); i >= 0; i = unpacked.indexOf(0, i)) this.node(nodes.guid(i))
    }
    for (const session of this.#sessions.values()) yield* session.values()
  }

  /** The same for readings in parts, in another order: each node of the file is unpacked when its turn comes. */
  *inTurn(): Iterable<DocNode> {
    const unread = this.#unread
    if (!unread) return yield* this.all()
    const { nodes } = unread
    for (let i = 0; i < nodes.count && this.#unread === unread; i++) {
      const node = this.#find(nodes.sessionID(i), nodes.localID(i))
      if (node) yield node
    }
    for (const session of this.#sessions.values())
      for (const node of session.values()) if (!node.unread) yield node
  }

  /** The records that were made here or read from the file so far. */
  *records(): Iterable<Readonly<NodeChange>> {
    for (const session of this.#sessions.values())
      for (const { read } of session.values()) if (read) yield read
  }

  /** The nodes that the document was loaded with, less those that are gone or surely lacked these traits. */
  *loadedWith(traits: number): Generator<DocNode> {
    const unread = this.#unread
    if (!unread) return yield* this.all()
    const { nodes } = unread
    for (let i = nodes.next(traits, 0); i >= 0 && this.#unread === unread; i = nodes.next(traits, i + 1)) {
      const node = this.#find(nodes.sessionID(i), nodes.localID(i))
      if (node) yield node
    }
  }

  /** All nodes but those that surely lack these traits, whether they were made here or come from the file. */
  *having(traits: number): Generator<DocNode> {
    // naming them unpacks them: they are listed with the others then
    for (const _ of this.loadedWith(traits));
    for (const session of this.#sessions.values())
      for (const node of session.values()) if (node.mayHave(traits)) yield node
  }

  get pages(): readonly DocNode[] {
    this.#pages ??= (this.root?.nodes ?? NONE).filter(
      (node) => isShownPage(node.rec) && !node.rec.isSoftDeleted,
    )
    return this.#pages
  }

  get internal(): DocNode | null {
    return this.node('0:2')
  }

  blob(index: number) {
    return this.blobs.get(index) ?? null
  }

  addBlob(bytes: Uint8Array) {
    return this.blobs.add(bytes)
  }

  /** A path's shape. It goes with the last layer and step that name it (`steps/passing.ts`). */
  addNetwork(bytes: Uint8Array) {
    return this.blobs.add(bytes, true)
  }

  /** The same for the path of a record that came with its blobs, when the pool had `size` of them. */
  passingNetwork({ vectorData }: NodeChange, size: number) {
    const index = vectorData?.vectorNetworkBlob
    if (index !== undefined && index >= size) this.blobs.letPass(index)
  }

  newGuid(): GUID {
    const taken = this.#sessions.get(this.sessionID)
    // a large file's own layers usually have the first numbers, without a gap
    if (taken?.has(this.#next)) this.#next = Math.max(this.#next, taken.size)
    while (taken?.has(this.#next) || (this.#unread?.indexOf(this.sessionID, this.#next) ?? -1) >= 0)
      this.#next++
    return { sessionID: this.sessionID, localID: this.#next++ }
  }

  pageMatrix(layer: Layer): Matrix {
    let matrix = layer.laid.transform
    let up = layer.parent
    for (let depth = 0; up && up.node.type !== 'CANVAS' && depth < MAX_DEPTH; depth++) {
      matrix = multiply(up.laid.transform, matrix)
      up = up.parent
    }
    return matrix
  }

  // ---------------------------------------------------------------- layout and views

  place(node: DocNode, laid: Partial<Laid>) {
    const size = laid.size ?? node.size
    const transform = laid.transform ?? node.transform
    const same = size.x === node.size.x && size.y === node.size.y
    if (same && sameMatrix(transform, node.transform)) return
    node.size = size
    node.transform = transform
    this.#tell(node, FieldGroup.GEOMETRY, same)
  }

  /**
   * What a record says of the place that people see in a parent, which counts from where that and the layer itself begin;
   * `before`: from where they did when the running write began.
   */
  recorded(place: Matrix, node: DocNode | null, parent = node?.parent, before = false): Matrix {
    if (this.fits.size === 0 && !(before && this.fitsBefore.size > 0)) return place
    const [own, around] = [this.#fitOf(node, before), this.#fitOf(parent, before)]
    const record = own ? multiply(place, translation(-own.x, -own.y)) : place
    return around ? moved(record, around.x, around.y) : record
  }

  /** The place that people see of one that a record says; `before`: that they saw when the running write began. */
  seen(record: Matrix, node: DocNode, before = false): Matrix {
    if (this.fits.size === 0 && !(before && this.fitsBefore.size > 0)) return record
    const [own, around] = [this.#fitOf(node, before), this.#fitOf(node.parent, before)]
    const place = around ? moved(record, -around.x, -around.y) : record
    return own ? multiply(place, translation(own.x, own.y)) : place
  }

  /** What was a group may be a frame by now. */
  #fitOf(node: DocNode | null | undefined, before = false): Vector | undefined {
    const fits = node && before && this.fitsBefore.has(node) ? this.fitsBefore : this.fits
    const fit = node ? fits.get(node) : undefined
    return fit && isSizedByContent(node!) ? fit : undefined
  }

  /** Lays out the top layer that a node lies in, if that is still owed: before it is read, and before it is written. */
  layOutOwed(node: DocNode) {
    if (!this.owed.size) return
    // not the topmost alone: a colleague may have put a top layer into another since
    for (const up of chain(node))
      if (this.owed.delete(up) && up.page) hooks.layout(this, { nodes: [up], bits: [255] })
  }

  /** `moved`: only its place changed, not what it looks like. */
  touch(node: DocNode, groups: number, moved = false) {
    // what a layer does over time is no part of how it stands, and no panel's layer
    if (isMotion(node.type)) {
      node.seen++
      return
    }
    node.forgetLook(groups)
    this.marked.add(node, groups)
    this.#tell(node, groups, moved)
  }

  /** The same paints show in other colours: nothing has to be laid out or measured. */
  recolor(node: DocNode) {
    node.over = undefined
    node.plain = undefined
    this.#tell(node, FieldGroup.COLORS, false, true)
  }

  /** Says that a layer must be drawn anew wherever it shows, though nothing in it changed. */
  refresh(layer: Layer) {
    const node = layer.node
    this.touch(node, 0)
    if (!this.recent.has(node)) this.recent.set(node, { before: {} })
  }

  takeChanges(): Changes {
    const changes = this.changes
    changes.groups = this.told.take()
    this.changes = noChanges()
    return changes
  }

  // ---------------------------------------------------------------- writing records

  /** Begins notes of what changes; null ends them. */
  note(trace: Trace | null) {
    this.trace = trace
    this.fitsBefore.clear()
    this.#removed.clear()
    if (trace) for (const [node, { removed }] of trace) if (removed) this.#removed.set(node.key, node)
  }

  /** Takes a whole document; what was there is gone. Records keep their blob numbers. */
  load(records: readonly NodeChange[], blobs: readonly Uint8Array[]) {
    this.#clear(null, blobs)
    const all: DocNode[] = []
    for (const rec of records) {
      const old = this.node(rec.guid)
      if (old) replaceRecord(old, rec)
      else all.push(this.#enter(new DocNode(this, rec.guid!, rec)))
    }
    this.#count = all.length
    this.#plant(all)
  }

  /** The same without decoding it: most layers of a large document aren't needed for its first picture. */
  loadUnread(unread: UnreadTree) {
    this.#clear(unread, unread.nodes.blobs)
    this.#count = unread.nodes.count
    this.#plant(unread.roots.map((index) => this.#unpack(unread, index)))
  }

  /** What it is now. Whatever is done to it later makes new records. */
  moment(): Moment {
    const opened = this.#unread
    const records: Readonly<NodeChange>[] = []
    for (const session of this.#sessions.values())
      for (const node of session.values())
        if (!opened || node.unread !== opened || node.ver > 0) records.push(node.rec)
    const gone: GUID[] = []
    if (opened) {
      const { nodes, unpacked } = opened
      for (let i = unpacked.indexOf(1); i >= 0; i = unpacked.indexOf(1, i + 1))
        if (!this.#find(nodes.sessionID(i), nodes.localID(i))) gone.push(nodes.guid(i))
    }
    return { opened, records, gone, blobs: this.blobs.items.slice() }
  }

  /** Takes over what another document was. */
  loadMoment({ opened, records, gone, blobs }: Moment) {
    if (!opened) return this.load(records, blobs)
    this.loadUnread(opened.again())
    this.blobs = BlobPool.of(blobs)
    this.batch(() => {
      for (const guid of gone) {
        const node = this.node(guid)
        if (node) this.drop(node)
      }
      for (const rec of records) this.put(rec)
    })
  }

  /** For `DocNode.unpack` alone. */
  unpackChildren(parent: DocNode) {
    const { unread, index } = parent
    // a node of the document before
    if (!unread || unread !== this.#unread) return
    for (let child = index + 1; child < unread.endOf(index); child = unread.endOf(child)) {
      const node = this.#unpack(unread, child)
      node.page = parent.page
      adopt(parent, node)
    }
    sortChildren(parent)
    this.onUnpacked?.(parent)
  }

  #unpack(unread: UnreadTree, index: number): DocNode {
    unread.unpacked[index] = 1
    return this.#enter(new DocNode(this, unread.nodes.guid(index), null, unread, index))
  }

  #clear(unread: UnreadTree | null, blobs: readonly Uint8Array[]) {
    this.#unread = unread
    this.numbered.clear()
    this.#sessions.clear()
    this.population++
    this.#waiting.clear()
    this.#pages = null
    this.root = null
    this.note(null)
    this.recent.clear()
    this.marked.clear()
    this.told.clear()
    this.owed.clear()
    this.fits.clear()
    this.unsure.clear()
    this.#lacking.clear()
    this.changes = noChanges()
    for (const set of Object.values(this.stale)) set.clear()
    this.blobs = BlobPool.of(blobs)
  }

  /** Hangs the nodes of a new document into their tree. */
  #plant(nodes: readonly DocNode[]) {
    this.root = this.node('0:0')
    const parents = new Set<DocNode>()
    for (const node of nodes) {
      const parent = this.#hang(node)
      if (parent) parents.add(parent)
    }
    for (const parent of parents) sortChildren(parent)
    if (this.root) for (const page of this.root.nodes) if (page.type === 'CANVAS') this.#setPage(page, page)
  }

  /** Runs several changes before the tree is put in order: a parent may arrive after its children. */
  batch(change: () => void) {
    if (this.#batch) return change()
    const batch = { lists: new Set<DocNode>(), left: new Set<DocNode>(), nodes: new Set<DocNode>() }
    this.#batch = batch
    try {
      change()
    } finally {
      this.#batch = null
      for (const parent of batch.left) {
        parent.nodes = own(parent, parent.nodes)
        parent.motion = own(parent, parent.motion)
      }
      for (const parent of batch.lists) sortChildren(parent)
      for (const node of batch.nodes) this.#setPage(node, this.#pageOf(node))
    }
  }

  /** Runs changes that give so many nodes another place among their siblings. */
  moving(count: number, change: () => void) {
    // layout that is still owed looks at the lists meanwhile
    if (count < MANY || this.owed.size) change()
    else this.batch(change)
  }

  /** Makes a node, or brings a removed one back; an existing one gets exactly these fields. */
  put(rec: NodeChange): DocNode {
    const old = this.node(rec.guid)
    if (old) {
      const fields: Record<string, unknown> = {}
      for (const field in old.rec) fields[field] = undefined
      Object.assign(fields, rec)
      this.assign(old, fields)
      return old
    }
    const { sessionID, localID } = rec.guid!
    const removed = this.#removed.size ? this.#removed.get(`${sessionID}:${localID}`) : undefined
    const node = removed ?? new DocNode(this, rec.guid!, rec)
    this.replaced?.push(node.guid, null)
    const trace = this.trace?.get(node)
    if (trace) {
      // removed and made again in one write: the notes read as if its fields had changed
      delete trace.removed
      for (const field in { ...node.rec, ...rec } as Record<string, unknown>)
        if (!(field in trace.before))
          (trace.before as Record<string, unknown>)[field] = node.rec[field as keyof NodeChange]
      replaceRecord(node, rec)
    } else this.trace?.set(node, { created: true, before: {} })
    this.recent.set(node, { created: true, before: {} })
    this.#enter(node)
    this.#count++
    if (node.key === '0:0') this.root = node
    this.#attach(node)
    const waiting = this.#waiting.size ? this.#waiting.get(node.key) : undefined
    for (const child of waiting ?? NONE) {
      waiting!.delete(child)
      this.#attach(child)
    }
    this.touch(node, 255)
    return node
  }

  /** Removes one record; what hung under it waits for a parent of that id. */
  drop(node: DocNode) {
    node.unpack()
    this.replaced?.push(node.guid, node.rec)
    if (this.trace) {
      this.layOutOwed(node)
      const trace = this.trace.get(node)
      if (trace?.created) this.trace.delete(node)
      else {
        if (trace) trace.removed = true
        else this.trace.set(node, { removed: true, before: {} })
        this.#removed.set(node.key, node)
      }
    }
    const recent = this.recent.get(node)
    this.recent.set(node, { removed: true, before: recent?.before ?? {} })
    this.#detach(node)
    this.#sessions.get(node.guid.sessionID)?.delete(node.guid.localID)
    this.population++
    this.#count--
    for (const child of [...node.nodes, ...node.motion]) {
      // in a batch the lists still name children that were taken out before
      if (child.parent !== node) continue
      this.#detach(child)
      this.#attach(child)
    }
    if (this.root === node) this.root = null
    this.#setPage(node, null)
    this.marked.delete(node)
    this.owed.delete(node)
    this.fits.delete(node)
    this.fitsBefore.delete(node)
    this.unsure.delete(node)
    this.changes.gone.add(node)
  }

  /** Sets fields as they come; undefined clears one. */
  assign(node: DocNode, fields: Partial<NodeChange>) {
    const old = node.rec
    let rec: NodeChange | null = null
    const before: Partial<NodeChange> = {}
    let meaning = 0
    let [count, unpainted] = [0, 0]
    for (const field in fields) {
      const means = meaningOf(field)
      if (means & Meaning.MESSAGE) continue
      const value = valueIn(fields, field)
      const was = valueIn(old, field)
      if (value === was) continue
      rec ??= { ...old }
      putIn(before, field, was)
      if (value === undefined) delete rec[field as keyof NodeChange]
      else putIn(rec, field, value)
      count++
      if (means & Meaning.UNPAINTED) unpainted++
      meaning |= means
    }
    if (!rec) return
    this.replaced?.push(node.guid, old)
    if (this.trace) this.layOutOwed(node)
    this.#note(node, before)
    const retyped = (meaning & Meaning.TYPE) !== 0
    const moved = (meaning & Meaning.PARENT) !== 0 || (retyped && isListed(node.type) !== isListed(rec.type))
    if (moved) this.#detach(node)
    node.take(rec, meaning, before)
    if (moved) this.#attach(node)
    if (node.parent === this.root) {
      this.#pagesChanged()
      if (retyped) this.#setPage(node, this.#pageOf(node))
    }
    // who is painted on top of whom changes without any list doing so
    if (meaning & Meaning.ORDER && node.page && turnsOver(node, before)) this.stale.pages.add(node.page)
    const painted = unpainted < count || this.stale.boxes.has(node)
    this.touch(node, groupsIn(meaning, before, rec), count === 1 && (meaning & Meaning.TRANSFORM) !== 0)
    if (!painted) this.stale.boxes.delete(node)
  }

  /** Notes the old values of fields, where these weren't noted before. */
  #note(node: DocNode, before: Partial<NodeChange>) {
    const { trace, recent } = this
    const fresh = recent.get(node)
    if (fresh && !fresh.created) addFields(fresh.before, before)
    const known = trace?.get(node)
    if (known && !known.created) addFields(known.before, before)
    // both may hold the same notes: whoever hears of recent ones is done with them before the write ends
    const notes = { before, laid: undefined }
    if (trace && !known) trace.set(node, notes)
    if (!fresh) recent.set(node, notes)
  }

  /**
   * Writes a box that layout gave a node into its record. The open write has noted the old one, and everybody has heard
   * of this; but where something is worked out from the record, it is a change like any other.
   */
  keepLaid(node: DocNode, size: Vector | null, transform: Matrix | null) {
    const old = node.rec
    if (node.over !== null || !old.size || !old.transform || inComponent(node))
      return this.assign(node, { ...(size && { size }), ...(transform && { transform }) })
    const rec = { ...old }
    if (size) rec.size = size
    if (transform) rec.transform = transform
    node.take(rec, (size ? Meaning.SIZE : 0) | (transform ? Meaning.TRANSFORM : 0))
  }

  /** Writes down when a layer was edited. Once a second a step does so for all that it touched, and nothing shows it. */
  keepStamp(node: DocNode, editInfo: NodeChange['editInfo']) {
    const old = node.rec
    if (node.over !== null || !this.trace || inComponent(node)) return this.assign(node, { editInfo })
    const notes = this.trace.get(node)
    if (!notes) this.trace.set(node, { before: { editInfo: old.editInfo }, laid: undefined })
    else if (!notes.created && !('editInfo' in notes.before)) notes.before.editInfo = old.editInfo
    node.take({ ...old, editInfo }, 0)
  }

  // ---------------------------------------------------------------- the tree

  #enter(node: DocNode): DocNode {
    const { sessionID, localID } = node.guid
    let session = this.#sessions.get(sessionID)
    if (!session) this.#sessions.set(sessionID, (session = new Map()))
    session.set(localID, node)
    this.population++
    return node
  }

  /** Puts a node into its parent's list, at the end; without a parent it waits for one. */
  #hang(node: DocNode): DocNode | null {
    const ref = node.parentGuid
    const parent = this.node(ref)
    node.parent = parent === node ? null : parent
    if (!node.parent) {
      if (ref && !parent) {
        const key = `${ref.sessionID}:${ref.localID}`
        const waiting = this.#waiting.get(key)
        if (waiting) waiting.add(node)
        else this.#waiting.set(key, new Set([node]))
      }
      return null
    }
    adopt(node.parent, node)
    return node.parent
  }

  #attach(node: DocNode) {
    const listed = !isMotion(node.type)
    if (listed) this.stale.listed.add(node)
    const home = this.trace && this.node(node.parentGuid)
    if (home) this.layOutOwed(home)
    const parent = this.#hang(node)
    if (parent && listed) this.#listChanged(parent)
    if (this.#batch) {
      if (parent) this.#batch.lists.add(parent)
      this.#batch.nodes.add(node)
      return
    }
    if (parent) settleLast(parent, node)
    this.#setPage(node, this.#pageOf(node))
  }

  #detach(node: DocNode) {
    const parent = node.parent
    const ref = node.rec.parentIndex?.guid
    if (!parent) {
      if (ref) this.#waiting.get(`${ref.sessionID}:${ref.localID}`)?.delete(node)
      return
    }
    node.parent = null
    if (!isMotion(node.type)) {
      this.stale.listed.add(node)
      this.#listChanged(parent)
    }
    if (this.#batch) {
      this.#batch.left.add(parent)
      return
    }
    const list = isListed(node.type) ? parent.nodes : parent.motion
    let at = placeIn(list, node, list.length)
    if (list[at] !== node) at = list.indexOf(node)
    if (at >= 0) list.splice(at, 1)
  }

  #listChanged(parent: DocNode) {
    this.changes.parents.add(parent)
    this.trace?.lists.add(parent)
    if (parent.page) {
      this.stale.pages.add(parent.page)
      // an only paint carries its layer's opacity itself, until something lies in that layer
      if ((parent.rec.opacity ?? 1) < 1) this.stale.boxes.add(parent)
    }
    this.marked.add(parent, FieldGroup.LAYOUT)
    this.#bump(parent)
    if (parent === this.root) this.#pagesChanged()
  }

  #pagesChanged() {
    this.#pages = null
    this.changes.pages = true
  }

  #pageOf(node: DocNode): DocNode | null {
    let page: DocNode | null = null
    let up: DocNode | null = node
    for (let depth = 0; up && depth < MAX_DEPTH; depth++) {
      if (up === this.root) return page
      if (!up.rec.type || up.rec.type === 'NONE') return null
      if (up.parent === this.root && up.type === 'CANVAS') page = up
      up = up.parent
    }
    return null
  }

  #setPage(node: DocNode, page: DocNode | null) {
    if (node.page === page) return
    if (isMotion(node.type)) {
      node.page = page
      for (const child of node.motion) this.#setPage(child, page)
      return
    }
    if (node.page) {
      this.changes.gone.add(node)
      this.stale.pages.add(node.page)
    }
    if (page) this.stale.pages.add(page)
    node.page = page
    // its children learn it when they are made
    if (node.packed) return
    for (const child of node.nodes) this.#setPage(child, child.type === 'NONE' ? null : page)
    for (const child of node.motion) this.#setPage(child, page)
  }

  #tell(node: DocNode, groups: number, moved: boolean, onlyColors = false) {
    if (!this.posing) this.told.add(node, groups)
    node.seen++
    if (node.page) {
      if (onlyColors) this.stale.colors.add(node)
      else this.stale.boxes.add(node)
    }
    this.#bump(node, moved)
  }

  #bump(node: DocNode, moved = false) {
    if (moved) node.look--
    let up: DocNode | null = node
    for (let depth = 0; up && depth < MAX_DEPTH; depth++) {
      up.rev++
      up.look++
      up = up.parent
    }
  }
}

function addFields(first: object, before: object) {
  for (const field in before) if (!(field in first)) putIn(first, field, valueIn(before, field))
}

function noChanges(): Changes {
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

/** Puts a node at the end of its parent's list. */
function adopt(parent: DocNode, node: DocNode) {
  const list = isListed(node.type) ? 'nodes' : 'motion'
  node.parent = parent
  if (parent[list] === NONE) parent[list] = [node]
  else parent[list].push(node)
}

const replaceRecord = (node: DocNode, rec: NodeChange) => node.take(rec, Meaning.ALL, { ...node.rec, ...rec })

function own(parent: DocNode, list: DocNode[]): DocNode[] {
  const kept = [...new Set(list)].filter((child) => child.parent === parent)
  return kept.length ? kept : NONE
}

function sortChildren(parent: DocNode) {
  if (!isSorted(parent.nodes)) parent.nodes.sort(byPosition)
  if (!isSorted(parent.motion)) parent.motion.sort(byPosition)
}

function isSorted(list: readonly DocNode[]): boolean {
  for (let i = 1; i < list.length; i++) if (byPosition(list[i - 1]!, list[i]!) > 0) return false
  return true
}

/** Moves the last child of a sorted list to where it belongs. */
function settleLast(parent: DocNode, node: DocNode) {
  const list = parent.nodes[parent.nodes.length - 1] === node ? parent.nodes : parent.motion
  const at = placeIn(list, node, list.length - 1)
  if (at === list.length - 1) return
  list.pop()
  list.splice(at, 0, node)
}

/** Where a node is or belongs among the first `count` of a sorted list. */
function placeIn(list: readonly DocNode[], node: DocNode, count: number): number {
  let low = 0
  let high = count
  while (low < high) {
    const middle = (low + high) >> 1
    if (byPosition(list[middle]!, node) < 0) low = middle + 1
    else high = middle
  }
  return low
}

/** A flow that paints its first child on top does so, stops it, or gets or loses a child. */
function turnsOver(node: DocNode, changed: object): boolean {
  if ('stackReverseZIndex' in changed) return true
  return !!node.parent?.rec.stackReverseZIndex && ('visible' in changed || 'stackPositioning' in changed)
}
