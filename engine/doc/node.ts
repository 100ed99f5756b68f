import { defaultPointCount, FALLBACK_FIELDS, LAYER_DEFAULTS } from '../../src/shared/document/index.ts'
import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import { FieldGroup } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type {
  AnimationState,
  Fields,
  GUID,
  Layer,
  LayoutResult,
  Matrix,
  NodeChange,
  NodeType,
  Vector,
} from '../layer.ts'
import type { LayoutFields } from './box-fields.ts'
import type { Doc } from './doc.ts'
import { FieldEffect } from './field-groups.ts'
import type { OpenedFile } from './opened-file.ts'

const NO_SIZE: Vector = Object.freeze({ x: 0, y: 0 })
/** An empty list of children, shared by all nodes without children. Never add to it. */
export const NO_CHILDREN: DocNode[] = []

/** The default value of each field, or a function that determines it for a layer. */
const DEFAULT_VALUES: Readonly<Record<string, unknown>> = {
  ...LAYER_DEFAULTS,
  ...Object.fromEntries(
    Object.entries(FALLBACK_FIELDS).map(([field, leader]) => [field, (layer: Layer) => layer.get(leader)]),
  ),
  count: (layer: Layer) => defaultPointCount(layer.get('type')),
}

const endsInDigit = (name = '') => name.at(-1)! >= '0' && name.at(-1)! <= '9'

/**
 * A stored node: its record, its position in the tree, and its size and transform as computed by layout. In a document
 * that was opened from bytes, records are decoded when they are first read, and children are created when they are
 * first needed.
 */
export class DocNode implements Layer, LayoutResult {
  readonly containingInstance = null
  /** A unique number, assigned in the order in which the document's nodes are created. */
  readonly serial: number
  parent: DocNode | null = null
  page: DocNode | null = null
  /** A counter that increases whenever the node's record is replaced. */
  recordVersion = 0
  /** A counter that increases with every change of the node or its descendants. */
  rev = 0
  /** Like `rev`, but doesn't increase when the node is only moved, so that cached images of the node stay valid. */
  appearanceVersion = 0
  /** The value of `appearanceVersion` when the bounding boxes of the node's descendants were last measured. */
  measuredAppearance = -1
  /**
   * A counter that increases whenever reading the node may return other values than before, because its record, its
   * variables and styles or its computed layout changed.
   */
  valueVersion = 0

  // The fields below cache values for other parts of the engine. `setRecord` and `resetAppearanceCaches` reset the
  // values that depend on the record or the appearance. The other values are stored together with the state for which
  // they were computed, so that readers can check whether they are still valid.

  /**
   * The painter's data for drawing simple boxes quickly. Reset by all changes except those of position, size and auto
   * layout.
   */
  simplePaintData: unknown = undefined
  /**
   * A few facts about the node's appearance, as bits (`scene/appearance-flags.ts`). 0 if they have to be determined
   * again.
   */
  appearanceFlags = 0
  /**
   * The recorded and the computed size at the last layout of the node's children. While both stay the same, moving the
   * node doesn't require another layout.
   */
  lastLayoutSizes: { recorded: Vector; laid: Vector } | null = null
  /** The fields that layout has read from the record. Only valid if `layoutFields.of` is the current record. */
  layoutFields: LayoutFields | null = null
  /** The computed lines of a text layer. Valid while its text fields and fonts stay the same. */
  textLines: unknown = null
  /**
   * The record that pages of the application last read from this node, with the value of `valueVersion` at that
   * time. It is returned again while `valueVersion` stays the same.
   */
  lastReadResult: unknown = undefined
  /** Ids of the assets that the record refers to. Null until the index of references has read the record. */
  refs: readonly string[] | null = null
  /**
   * The visible content of an instance, with the record from which it was determined (`components/visible-values.ts`).
   */
  instanceContent: unknown = undefined

  /** The node's index in the paint order of its page. Only valid if the paint order has this node at this index. */
  paintIndex = -1
  /** The node's index in the newest change log of a write (`Doc.trace`). */
  indexInTrace = -1
  /** The node's index in the newest log of recent changes (`Doc.recentChanges`). */
  indexInRecent = -1
  /**
   * The node's current record, if it alone decides how the layer looks and no other layer depends on it
   * (`isSelfContained`). Null if that isn't the case or hasn't been checked.
   */
  independentRecord: Readonly<NodeChange> | null = null
  /**
   * The visible values of fields that differ from the record, because of variables, styles or component properties.
   * Null if no field differs, undefined if this has to be determined again.
   */
  differingFields: Partial<Fields> | null | undefined = undefined
  /**
   * The layer's animated values, while its design is shown at a certain time of the animation timeline. Null without
   * animation.
   */
  animationState: AnimationState | null = null
  /**
   * For an instance in an animated design: a key for the delay with which the component's animation starts in this
   * instance. Equal instances with the same key share their animated layers.
   */
  animationDelayKey = ''
  #key: string | null = null
  #rec: Readonly<NodeChange> | null
  /**
   * The type, cached because reading it from the record is slow: records have too many different object shapes for the
   * JavaScript engine to optimise the access.
   */
  #type: NodeType | null = null
  /** The computed size and transform. Null until they are read or computed for the first time. */
  #size: Vector | null = null
  #transform: Matrix | null = null
  #nodes = NO_CHILDREN
  #motion = NO_CHILDREN
  #hasUncreatedChildren: boolean

  constructor(
    readonly doc: Doc,
    readonly guid: GUID,
    rec: Readonly<NodeChange> | null,
    /** The opened file that contains the node. Null for nodes that were created later. */
    readonly openedFile: OpenedFile | null = null,
    /** The node's index in the opened file. */
    readonly index = 0,
  ) {
    this.serial = doc.nextSerial++
    this.#rec = rec
    if (endsInDigit(rec?.name)) doc.nodesWithNumberedNames.add(this)
    this.#hasUncreatedChildren = openedFile !== null && openedFile.subtreeEnd(index) > index + 1
  }

  /** The record if it is in memory, or null if it is still encoded in the opened file. */
  get read(): Readonly<NodeChange> | null {
    return this.#rec
  }
  get rec(): Readonly<NodeChange> {
    return this.#rec ?? (this.#rec = this.openedFile!.record(this.index))
  }
  /**
   * Replaces the record, and resets or updates everything that was cached for the old one. Every new record must be set
   * here. `effects` says what changed, as bits of `FieldEffect`. `changedFields` has the changed fields as its keys;
   * without it, only size and transform may differ.
   */
  setRecord(rec: Readonly<NodeChange>, effects: number, changedFields?: object) {
    const { layoutFields, rec: old } = this
    if (layoutFields?.of === old) {
      if (changedFields) layoutFields.follow(rec, changedFields)
      else layoutFields.updateSizeAndTransform(rec)
    }
    if (this.independentRecord)
      this.independentRecord = this.independentRecord === old && !(effects & FieldEffect.SHARED) ? rec : null
    this.#rec = rec
    if (effects & (FieldEffect.NAME | FieldEffect.TYPE)) {
      this.#type = null
      if (rec.name !== old.name && endsInDigit(rec.name)) this.doc.nodesWithNumberedNames.add(this)
    }
    if (effects & FieldEffect.SIZE) this.#size = rec.size ?? NO_SIZE
    if (effects & FieldEffect.TRANSFORM) {
      const own = rec.transform ?? IDENTITY_MATRIX
      this.#transform = this.animationState ? this.animationState.applyMotion(own, this.size) : own
    }
    this.recordVersion++
    this.valueVersion++
    const groups = effects & FieldEffect.GROUPS
    if (groups) this.resetAppearanceCaches(groups)
  }

  /**
   * Resets the cached values that depend on the layer's appearance. `fieldGroups` says which fields changed, as bits of
   * `FieldGroup`.
   */
  resetAppearanceCaches(fieldGroups: number) {
    this.differingFields =
      !this.animationState && this.independentRecord && this.independentRecord === this.#rec
        ? null
        : undefined
    if (!(fieldGroups & ~(FieldGroup.GEOMETRY | FieldGroup.LAYOUT))) return
    this.simplePaintData = undefined
    this.appearanceFlags = 0
  }

  /**
   * Whether the node may have one of the given traits, such as a mask or an annotation (bits of `Trait`). Always true
   * once the record is in memory, as callers then check the record itself.
   */
  mayHaveTraits(traits: number): boolean {
    return this.#rec !== null || (this.openedFile!.nodes.foundBits(this.index) & traits) !== 0
  }

  /** Whether the node's children haven't been created from the opened file yet, since nothing has needed them. */
  get isUnopened(): boolean {
    return this.#hasUncreatedChildren
  }
  /**
   * Whether the node's children haven't been created from the opened file yet, and some descendant may have one of the
   * given traits, such as a mask or an annotation (bits of `Trait`).
   */
  mayHideTraits(traits: number): boolean {
    return this.#hasUncreatedChildren && (this.openedFile!.traitsInside(this.index) & traits) !== 0
  }
  /** Creates the node's children from the opened file, if that hasn't happened yet. */
  createChildren() {
    if (!this.#hasUncreatedChildren) return
    this.#hasUncreatedChildren = false
    this.doc.createChildrenOf(this)
  }

  get nodes(): DocNode[] {
    if (this.#hasUncreatedChildren) this.createChildren()
    return this.#nodes
  }
  set nodes(nodes: DocNode[]) {
    this.#nodes = nodes
  }
  get motion(): DocNode[] {
    if (this.#hasUncreatedChildren) this.createChildren()
    return this.#motion
  }
  set motion(motion: DocNode[]) {
    this.#motion = motion
  }

  /** The size as computed by layout, or the recorded size until then. */
  get size(): Vector {
    return this.#size ?? (this.#size = this.rec.size ?? NO_SIZE)
  }
  set size(size: Vector) {
    this.#size = size
  }
  get transform(): Matrix {
    return this.#transform ?? (this.#transform = this.rec.transform ?? IDENTITY_MATRIX)
  }
  set transform(transform: Matrix) {
    this.#transform = transform
  }

  /** The id of the parent according to the record. The parent itself may be missing. */
  get parentGuid(): GUID | undefined {
    return this.#rec ? this.#rec.parentIndex?.guid : this.openedFile!.nodes.parent(this.index)
  }
  get position(): string {
    return (
      (this.#rec ? this.#rec.parentIndex?.position : this.openedFile!.nodes.positionKey(this.index)) ?? ''
    )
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
    this.#type ??= (this.#rec ? this.#rec.type : this.openedFile!.nodes.type(this.index)) ?? 'NONE'
    return this.#type
  }
  /**
   * Whether the node is a group. The functions in `layer-kinds.ts` read the fields `type`, `resizeToFit` and
   * `isStateGroup`. A node has them too, so it can be passed instead of a record.
   */
  get resizeToFit(): boolean | undefined {
    return this.rec.resizeToFit
  }
  get isStateGroup(): boolean | undefined {
    return this.rec.isStateGroup
  }
  get laid(): LayoutResult {
    return this
  }
  get children(): readonly Layer[] {
    return this.type === 'INSTANCE' ? hooks.instanceChildren(this) : this.nodes
  }

  get visibleRecord(): Readonly<NodeChange> | null {
    if (this.differingFields === undefined) this.differingFields = hooks.resolvedFields(this)
    return this.differingFields ? null : this.rec
  }

  get<K extends keyof Fields>(field: K): Fields[K] {
    if (this.differingFields === undefined) this.differingFields = hooks.resolvedFields(this)
    const over = this.differingFields
    const value = over !== null && field in over ? over[field] : this.rec[field as keyof NodeChange]
    return (value ?? defaultValueOf(this, field)) as Fields[K]
  }
}

export function defaultValueOf<K extends keyof Fields>(layer: Layer, field: K): Fields[K] {
  const usual = DEFAULT_VALUES[field]
  return (typeof usual === 'function' ? usual(layer) : usual) as Fields[K]
}

/**
 * Compares siblings by their order in the parent, back to front: by their position keys, and by id if these are equal.
 */
export function compareSiblings(a: DocNode, b: DocNode): number {
  const left = a.position
  const right = b.position
  if (left !== right) return left < right ? -1 : 1
  return a.guid.sessionID - b.guid.sessionID || a.guid.localID - b.guid.localID
}

/**
 * Maximum number of ancestors that a loop visits. Two users who edit at the same time can put two layers into each
 * other. Without a limit, a loop over the ancestors of such a layer would never end.
 */
export const MAX_ANCESTORS = 10_000

/**
 * Maximum depth to which an edit can nest layers. Layout, painting and copying are recursive, and a few thousand levels
 * would overflow the stack. Documents that are nested deeper already are laid out in pieces of this height.
 */
export const MAX_NESTING = 256
