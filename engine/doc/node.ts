import { type EncodedNodes, DEFAULTS as STORED } from '../../src/shared/schema/index.ts'
import { hooks } from '../hooks.ts'
import type { Fields, GUID, Laid, Layer, Matrix, Node, NodeChange, NodeType, Vector } from '../layer.ts'
import type { Doc } from './doc.ts'
import { IDENTITY } from './matrix.ts'

const NO_SIZE: Vector = Object.freeze({ x: 0, y: 0 })
/** Stands for every empty child list; never pushed to. */
export const NONE: DocNode[] = []
const EMPTY: never[] = []

/** What absent fields are worth: what they mean in documents, and empty values that spare readers a check. */
const DEFAULTS: Partial<Fields> = {
  ...STORED.NodeChange,
  type: 'NONE',
  name: '',
  locked: false,
  transform: IDENTITY,
  size: NO_SIZE,
  blendMode: 'PASS_THROUGH',
  fillPaints: EMPTY,
  strokePaints: EMPTY,
  effects: EMPTY,
}

/** The nodes of a document as it was opened, and how one of them becomes a record. */
export interface Unread {
  readonly nodes: EncodedNodes
  record(index: number): NodeChange
}

/**
 * A stored node: its record, its place in the tree and its box after layout. The record of a node that was opened
 * from bytes is decoded when it is first read; id, type and place are known without it.
 */
export class DocNode implements Node, Laid {
  readonly holder = null
  parent: DocNode | null = null
  nodes: DocNode[] = NONE
  motion: DocNode[] = NONE
  page: DocNode | null = null
  ver = 0
  rev = 0
  /** Like `rev`, but a mere move leaves it: pictures of a layer stay good. */
  look = 0
  /** Rises whenever a reader would see something else: the record, its view or its layout changed. */
  seen = 0
  /** What the painter keeps for quick drawing; undefined after every change. */
  plain: unknown = undefined
  /** What text keeps of its words and lines. */
  setting: unknown = null
  /** Its place in its page's paint order, valid while that says the same. */
  at = -1
  /** What the view lays over the record; undefined until somebody asks. */
  over: Partial<Fields> | null | undefined = undefined
  #key: string | null = null
  #rec: Readonly<NodeChange> | null
  /** Null until they are read or laid out. */
  #size: Vector | null = null
  #transform: Matrix | null = null
  #unread: Unread | null
  readonly #index: number

  constructor(
    readonly doc: Doc,
    readonly guid: GUID,
    rec: Readonly<NodeChange> | null,
    unread: Unread | null = null,
    index = 0,
  ) {
    this.#rec = rec
    this.#unread = unread
    this.#index = index
  }

  get rec(): Readonly<NodeChange> {
    return this.#rec ?? this.#read()
  }
  set rec(rec: Readonly<NodeChange>) {
    this.#rec = rec
    this.#unread = null
  }
  #read() {
    const rec = this.#unread!.record(this.#index)
    this.rec = rec
    return rec
  }

  /** False when it surely has none of these traits. */
  mayHave(traits: number): boolean {
    return this.#unread === null || (this.#unread.nodes.found(this.#index) & traits) !== 0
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
    return this.#unread ? this.#unread.nodes.parent(this.#index) : this.rec.parentIndex?.guid
  }
  get position(): string {
    return (this.#unread ? this.#unread.nodes.position(this.#index) : this.rec.parentIndex?.position) ?? ''
  }

  get key(): string {
    this.#key ??= `${this.guid.sessionID}:${this.guid.localID}`
    return this.#key
  }
  get id(): string {
    return this.key
  }
  get node(): Node {
    return this
  }
  get type(): NodeType {
    return (this.#unread ? this.#unread.nodes.type(this.#index) : this.rec.type) ?? 'NONE'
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
    if (over !== null && field in over) return over[field] as Fields[K]
    const value = this.rec[field as keyof NodeChange]
    return (value ?? DEFAULTS[field]) as Fields[K]
  }
}

/** The default behind an absent field, for layers that aren't stored nodes. */
export function defaultOf<K extends keyof Fields>(field: K): Fields[K] {
  return DEFAULTS[field] as Fields[K]
}

export function isMotion(type: NodeType | undefined) {
  return type === 'KEYFRAME' || type === 'KEYFRAME_TRACK' || type === 'ANIMATION_PRESET_INSTANCE'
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

/** A layer and what it lies in, from the inside out. */
export function chain<L extends Layer>(layer: L | null): L[] {
  const found: L[] = []
  for (let up = layer; up && found.length < MAX_DEPTH; up = up.parent as L | null) found.push(up)
  return found
}
