import { FOLLOWS, USUAL, usualCount } from '../../src/shared/document/index.ts'
import { IDENTITY } from '../../src/shared/geometry/matrix.ts'
import { FieldGroup } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Fields, GUID, Laid, Layer, Matrix, NodeChange, NodeType, Posed, Vector } from '../layer.ts'
import type { BoxFields } from './box-fields.ts'
import type { Doc } from './doc.ts'
import { Meaning } from './groups.ts'
import type { UnreadTree } from './unread.ts'

const NO_SIZE: Vector = Object.freeze({ x: 0, y: 0 })
/** Stands for every empty child list; never pushed to. */
export const NONE: DocNode[] = []

/** What an absent field is worth, or how a layer answers that. */
const ABSENT: Readonly<Record<string, unknown>> = {
  ...USUAL,
  ...Object.fromEntries(
    Object.entries(FOLLOWS).map(([field, leader]) => [field, (layer: Layer) => layer.get(leader)]),
  ),
  count: (layer: Layer) => usualCount(layer.get('type')),
}

const endsInDigit = (name = '') => name.at(-1)! >= '0' && name.at(-1)! <= '9'

/**
 * A stored node: its record, its place in the tree and its box after layout. In a document that was opened from
 * bytes, a record is decoded when it is first read, and children are made when somebody first asks for one.
 */
export class DocNode implements Layer, Laid {
  readonly holder = null
  /** Counts through all nodes that the document ever had. */
  readonly serial: number
  parent: DocNode | null = null
  page: DocNode | null = null
  ver = 0
  rev = 0
  /** Like `rev`, but a mere move leaves it: pictures of a layer stay good. */
  look = 0
  /** The look at which its page's scene last measured all that lies in it. */
  measured = -1
  /** Rises whenever a reader would see something else: the record, its view or its layout changed. */
  seen = 0

  // What others keep of it. `take` and `forgetLook` end the notes of its record and its look; the rest say themselves
  // whether they still hold.

  /** What the painter keeps for quick drawing; undefined after every change but those of boxes and gaps. */
  plain: unknown = undefined
  /** What its page's scene keeps of the record, as bits; 0 after the same changes. */
  gist = 0
  /** The sizes, recorded and laid out, with which layout last did what lies inside: void once one is another. */
  laidIn: { recorded: Vector; laid: Vector } | null = null
  /** What layout has read of the record that `of` names. */
  boxed: BoxFields | null = null
  /** What text keeps of its words and lines: good while those fields and their fonts are the same. */
  setting: unknown = null
  /** What pages were last told of it, with the `seen` of then. */
  answered: unknown = undefined
  /** The assets that it refers to, once the index has looked; it looks again after each change. */
  refs: readonly string[] | null = null
  /** What the components' part keeps of what an instance shows, with the record of then. */
  shows: unknown = undefined

  /** Its place in its page's paint order, valid while that says the same. */
  at = -1
  /** Its places in the newest notes of what a write changed, and of what changed recently. */
  inTrace = -1
  inRecent = -1
  /** The record for which the components' part has found that it says all there is to see, wherever the layer lies. */
  alone: Readonly<NodeChange> | null = null
  /** What the view lays over the record; undefined until somebody asks, and after each change of either. */
  over: Partial<Fields> | null | undefined = undefined
  /** While its design shows at a time of its timeline and something moves it. */
  posed: Posed | null = null
  /** Of an instance in such a design: which of its component's pictures it shows. */
  phase = ''
  #key: string | null = null
  #rec: Readonly<NodeChange> | null
  /** Read from the record once: records have many forms, and finding a field in each takes its time. */
  #type: NodeType | null = null
  /** Null until they are read or laid out. */
  #size: Vector | null = null
  #transform: Matrix | null = null
  #nodes = NONE
  #motion = NONE
  #packed: boolean

  constructor(
    readonly doc: Doc,
    readonly guid: GUID,
    rec: Readonly<NodeChange> | null,
    /** The file that it came from, and its place there. */
    readonly unread: UnreadTree | null = null,
    readonly index = 0,
  ) {
    this.serial = doc.serials++
    this.#rec = rec
    if (endsInDigit(rec?.name)) doc.numbered.add(this)
    this.#packed = unread !== null && unread.endOf(index) > index + 1
  }

  /** The record, unless it is still bytes of the file. */
  get read(): Readonly<NodeChange> | null {
    return this.#rec
  }
  get rec(): Readonly<NodeChange> {
    return this.#rec ?? (this.#rec = this.unread!.record(this.index))
  }
  /**
   * Takes its next record: each comes in here, so that no note of the last one outlives it. `meaning` says what changed
   * (`groups.ts`). `changed` has the fields; without it only those of the box may have.
   */
  take(rec: Readonly<NodeChange>, meaning: number, changed?: object) {
    const { boxed, rec: old } = this
    if (boxed?.of === old) {
      if (changed) boxed.follow(rec, changed)
      else boxed.followBox(rec)
    }
    if (this.alone) this.alone = this.alone === old && !(meaning & Meaning.SHARED) ? rec : null
    this.#rec = rec
    if (meaning & (Meaning.NAME | Meaning.TYPE)) {
      this.#type = null
      if (rec.name !== old.name && endsInDigit(rec.name)) this.doc.numbered.add(this)
    }
    if (meaning & Meaning.SIZE) this.#size = rec.size ?? NO_SIZE
    if (meaning & Meaning.TRANSFORM) {
      const own = rec.transform ?? IDENTITY
      this.#transform = this.posed ? this.posed.placed(own, this.size) : own
    }
    this.ver++
    this.seen++
    const groups = meaning & Meaning.GROUPS
    if (groups) this.forgetLook(groups)
  }

  /** It shows something else in these field groups now, whether its record changed or what lies over it. */
  forgetLook(groups: number) {
    this.over = !this.posed && this.alone && this.alone === this.#rec ? null : undefined
    if (!(groups & ~(FieldGroup.GEOMETRY | FieldGroup.LAYOUT))) return
    this.plain = undefined
    this.gist = 0
  }

  /** False when it surely has none of these traits. */
  mayHave(traits: number): boolean {
    return this.#rec !== null || (this.unread!.nodes.found(this.index) & traits) !== 0
  }

  /** All that lies in it is as the file has it, and nobody has looked at any of it. */
  get packed(): boolean {
    return this.#packed
  }
  /** Whether it is packed, with something in it that may have one of these traits. */
  hides(traits: number): boolean {
    return this.#packed && (this.unread!.traitsIn(this.index) & traits) !== 0
  }
  unpack() {
    if (!this.#packed) return
    this.#packed = false
    this.doc.unpackChildren(this)
  }

  get nodes(): DocNode[] {
    if (this.#packed) this.unpack()
    return this.#nodes
  }
  set nodes(nodes: DocNode[]) {
    this.#nodes = nodes
  }
  get motion(): DocNode[] {
    if (this.#packed) this.unpack()
    return this.#motion
  }
  set motion(motion: DocNode[]) {
    this.#motion = motion
  }

  /** After layout; the record's own values until layout says otherwise. */
  get size(): Vector {
    return this.#size ?? (this.#size = this.rec.size ?? NO_SIZE)
  }
  set size(size: Vector) {
    this.#size = size
  }
  get transform(): Matrix {
    return this.#transform ?? (this.#transform = this.rec.transform ?? IDENTITY)
  }
  set transform(transform: Matrix) {
    this.#transform = transform
  }

  /** The parent that its record names, which may be missing. */
  get parentGuid(): GUID | undefined {
    return this.#rec ? this.#rec.parentIndex?.guid : this.unread!.nodes.parent(this.index)
  }
  get position(): string {
    return (this.#rec ? this.#rec.parentIndex?.position : this.unread!.nodes.position(this.index)) ?? ''
  }

  get key(): string {
    this.#key ??= `${this.guid.sessionID}:${this.guid.localID}`
    return this.#key
  }
  get id(): string {
    return this.key
  }
  get node(): DocNode {
    return this
  }
  get type(): NodeType {
    this.#type ??= (this.#rec ? this.#rec.type : this.unread!.nodes.type(this.index)) ?? 'NONE'
    return this.#type
  }
  /** With the type, all that `kinds.ts` asks of a record. */
  get resizeToFit(): boolean | undefined {
    return this.rec.resizeToFit
  }
  get isStateGroup(): boolean | undefined {
    return this.rec.isStateGroup
  }
  get laid(): Laid {
    return this
  }
  get children(): readonly Layer[] {
    return this.type === 'INSTANCE' ? hooks.sublayers(this) : this.nodes
  }

  get whole(): Readonly<NodeChange> | null {
    if (this.over === undefined) this.over = hooks.overlay(this)
    return this.over ? null : this.rec
  }

  get<K extends keyof Fields>(field: K): Fields[K] {
    if (this.over === undefined) this.over = hooks.overlay(this)
    const over = this.over
    const value = over !== null && field in over ? over[field] : this.rec[field as keyof NodeChange]
    return (value ?? absentIn(this, field)) as Fields[K]
  }
}

/** What a layer has in a field that nothing says. */
export function absentIn<K extends keyof Fields>(layer: Layer, field: K): Fields[K] {
  const usual = ABSENT[field]
  return (typeof usual === 'function' ? usual(layer) : usual) as Fields[K]
}

/** Back to front: by position key in code units, ties by GUID. */
export function byPosition(a: DocNode, b: DocNode): number {
  const left = a.position
  const right = b.position
  if (left !== right) return left < right ? -1 : 1
  return a.guid.sessionID - b.guid.sessionID || a.guid.localID - b.guid.localID
}

/** Longer chains of parents than this count as broken: peers can close circles. */
export const MAX_DEPTH = 10_000

/**
 * No step nests layers deeper. Layout, painting and copying call themselves for each level, and a few thousand levels
 * end the stack, so a document that has them already is laid out in pieces of this height.
 */
export const MOST_NESTED = 256
