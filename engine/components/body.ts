import { orphanedSlotContentId, slotPropertyId } from '../../src/shared/components/properties.ts'
import { withMissingFields } from '../../src/shared/document/index.ts'
import { canContainDesigns, isAutoLayoutMode } from '../../src/shared/document/kinds.ts'
import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { BoxFields } from '../doc/box-fields.ts'
import { absentIn, type DocNode } from '../doc/node.ts'
import type { Fields, Laid, Layer, Posed, Vector } from '../layer.ts'
import { isOnSide } from '../layout/constraints.ts'
import { type DerivedLayer, layOutInside } from '../layout/run.ts'
import { spaceOf } from '../layout/store.ts'
import { scopeWith } from '../variables/scope.ts'
import { Place } from '../variables/shown.ts'
import { type Content, type Expansion, expand } from './content.ts'
import { keptOf } from './kept.ts'
import { type Merged, scaledRecord } from './merge.ts'

/** Returns the delay with which an instance plays the animations of its component, in microseconds. */
export const offsetOf = ({ timelineAssignments }: Readonly<Partial<NodeChange>>): number =>
  Number(timelineAssignments?.entries?.[0]?.value?.offsetUs ?? 0n)

const NO_LAYERS: readonly Layer[] = []
let revisions = 0

/**
 * The layers that an instance shows at one size, with layout applied. Equal instances share one `Body`, so its layers
 * have no page position and no id. `InnerLayer` adds these for one particular instance.
 */
export class Body {
  readonly root: Sub
  /** The layers by their key in the component. */
  readonly subs = new Map<string, Sub>()
  /** All layers, including those that outer components put into slots of this one. */
  readonly all: Sub[] = []
  /** Whether an instance has needed these layers since the last call of `Kept.release`. */
  used = true
  ended = false

  constructor(readonly content: Content) {
    const kept = keptOf(content.doc)
    kept.built++
    kept.bodies.add(this)
    this.root = new Sub(this, content, content.main.node, null, content.root)
    this.#createLayersBelow(this.root)
  }

  /** Creates all layers immediately, so that each can be found by its key. */
  #createLayersBelow(sub: Sub) {
    if (!sub.isInstance && !sub.filling)
      for (const child of sub.children) this.#createLayersBelow(child as Sub)
  }

  /** Yields all layers that the instance shows, including those of nested instances. */
  *deep(): Generator<Sub> {
    for (const sub of this.all) {
      yield sub
      if (sub.isInstance && sub.inner) yield* sub.inner.deep()
    }
  }

  /**
   * Discards these layers, so that no instance receives them any more. Code that still has a reference can continue
   * reading them.
   */
  end() {
    if (this.ended) return
    this.ended = true
    this.content.forget(this)
    for (const sub of this.all) sub.letGo()
    keptOf(this.content.doc).ended(this)
  }

  layOut(size: Vector) {
    this.root.takeLaid({ size, transform: IDENTITY_MATRIX })
    layOutInside(this.content.doc, this.root)
  }
}

/** A layer of a component, as instances show it. */
export class Sub implements DerivedLayer {
  /** Marks the layer as shared by several instances, so that it has no position on a page. */
  readonly shared = true as const
  readonly node: DocNode
  readonly holder: Layer | null
  rev = ++revisions
  laid: Laid
  boxed: BoxFields | null = null
  #over: Partial<NodeChange> | null = null
  /** The effect of animation on this layer, while the design that contains the instance is animated. */
  posed: Posed | null = null
  #posedOver: { of: object; shown: Partial<NodeChange> } | null = null
  #children: readonly Layer[] | null = null
  #expansion: Expansion | null = null

  constructor(
    readonly body: Body,
    /**
     * The content of the component that `source` belongs to. That is the body's own component, except for layers that
     * an outer component put into a slot.
     */
    readonly content: Content,
    readonly source: DocNode,
    readonly parent: Sub | null,
    readonly merged: Merged,
  ) {
    this.node = source
    this.holder = parent && body.root
    this.laid = { size: this.get('size'), transform: parent ? this.get('transform') : IDENTITY_MATRIX }
    if (parent) body.all.push(this)
    if (parent && content === body.content) body.subs.set(this.key, this)
  }

  get key(): string {
    return this.content.main.keyOf(this.source)
  }
  get ended(): boolean {
    return this.body.ended
  }
  get id(): string {
    return `I;${this.key}`
  }
  /** The variable modes that apply to this layer. Layers of a component can select their own. */
  get place(): Place {
    if (!this.parent) return this.content.place
    const { place } = this.parent
    const scope = this.isInstance ? place.scope : scopeWith(place.scope, this.merged.rec.variableModeBySetMap)
    return scope === place.scope && place.owner === this.content ? place : new Place(scope, this.content)
  }
  get space(): Vector {
    if (this.posed?.space) return this.posed.space
    const { filling } = this
    if (filling) return spaceOf(filling.doc, filling)
    const { doc, scale } = this.lent?.content ?? this.content
    const { x, y } = spaceOf(doc, this.lent?.node ?? this.source)
    return scale === 1 ? { x, y } : { x: x * scale, y: y * scale }
  }
  get isInstance(): boolean {
    return this.parent !== null && this.source.rec.type === 'INSTANCE'
  }

  get expansion(): Expansion {
    if (!this.#expansion) {
      const { content, merged, source } = this
      const scaled = scaledRecord(merged, content.scale)
      this.#expansion = expand(content.doc, scaled, this.place, content.around, { content, source })
      if (!this.ended) this.#expansion.content?.hold()
    }
    return this.#expansion
  }

  letGo() {
    this.#expansion?.content?.letGo()
  }

  /** The layer's visible fields. Fields without a value are absent instead of having a default. */
  get shown(): Partial<NodeChange> {
    const { resting, posed } = this
    if (!posed?.fields) return resting
    if (this.#posedOver?.of !== posed.fields)
      this.#posedOver = { of: posed.fields, shown: { ...resting, ...(posed.fields as Partial<NodeChange>) } }
    return this.#posedOver.shown
  }

  /** The layer's visible fields, without the effect of a running animation. */
  get resting(): Partial<NodeChange> {
    if (!this.#over) {
      const { content } = this
      if (!this.parent) this.#over = content.shown
      else if (!this.isInstance) this.#over = content.values(this.merged, this.place)
      else {
        const { content: inner, own } = this.expansion
        const { rec: scaled } = scaledRecord(this.merged, content.scale)
        // use the size from constraints only if no override has set another one
        const isRecorded = this.merged.rec.size === this.source.rec.size
        const size = inner && isRecorded && heldSize(scaled, this.parent, inner)
        const shown = inner ? withMissingFields(inner.shown, scaled) : scaled
        this.#over = { ...shown, ...own, ...(size && { size }), type: 'INSTANCE' }
      }
    }
    return this.#over
  }

  get whole(): Partial<NodeChange> {
    return this.shown
  }

  get<K extends keyof Fields>(field: K): Fields[K] {
    return (this.shown[field as keyof NodeChange] ?? absentIn(this, field)) as Fields[K]
  }

  get children(): readonly Layer[] {
    if (this.isInstance) return this.inner?.root.children ?? NO_LAYERS
    this.#children ??= this.filling?.nodes ?? this.#makeChildren()
    return this.#children
  }

  #makeChildren(): readonly Layer[] {
    const { content, node } = this.lent ?? this
    if (!node.nodes.length) return NO_LAYERS
    return node.nodes.map((child) => new Sub(this.body, content, child, this, content.merged(child)))
  }

  /** If this layer is a nested instance: the layers that it shows, at its size in this component. */
  get inner(): Body | null {
    const { phase } = this.content
    const { content } = this.expansion
    const shown = phase && content ? content.inPhase(`${phase} ${offsetOf(this.merged.rec)}`) : content
    return shown?.body(this.laid.size) ?? null
  }

  /**
   * The stored node whose children fill this slot, if the instance on the page has its own layers there. They are
   * ordinary layers.
   */
  get filling(): DocNode | null {
    return this.lent ? null : this.#slotContent
  }

  /**
   * The layers that fill this slot if an outer component put them there. They belong to that component and are shown
   * with its overrides.
   */
  get lent(): { content: Content; node: DocNode } | null {
    const node = this.#slotContent
    for (let up = node && this.content.outer; up; up = up.content.outer)
      if (up.source === node!.parent) return { content: up.content, node: node! }
    return null
  }

  get #slotContent(): DocNode | null {
    const { rec } = this.merged
    const def = rec.isSlot && slotPropertyId(rec)
    const id = rec.isSlot && (def ? this.content.assigned.get(def) : orphanedSlotContentId(rec))
    const node = typeof id === 'string' ? this.content.doc.node(id) : null
    return node?.rec.isSlotContent ? node : null
  }

  takeLaid({ size, transform }: Laid) {
    this.laid = { size, transform: this.posed?.placed(transform, size) ?? transform }
    this.rev = ++revisions
  }

  /** Discards cached pixels of this layer, though none of its fields changed. */
  redraw() {
    for (let up: Sub | null = this; up; up = up.parent) up.rev = ++revisions
  }
}

/**
 * Returns the size that an instance keeps from its own record because its constraints stretch or scale it with its
 * parent. Otherwise an instance has the size of its component, and this returns null.
 */
export function heldSize(rec: Readonly<NodeChange>, parent: Layer | null, content: Content): Vector | null {
  const { size } = rec
  if (!size || !parent) return null
  const ties = [resizesWithParent(rec.horizontalConstraint), resizesWithParent(rec.verticalConstraint)]
  if (!ties.includes(true)) return null
  const type = parent.get('type')
  if (canContainDesigns(type)) return null
  const flows = isAutoLayoutMode(parent.get('stackMode'))
  if (flows && rec.stackPositioning !== 'ABSOLUTE') return null
  const [x, y] = isOnSide(rec.transform, parent) ? ties.reverse() : ties
  const own = content.size
  return { x: x ? size.x : own.x, y: y ? size.y : own.y }
}

const resizesWithParent = (constraint: NodeChange['horizontalConstraint']) =>
  constraint === 'STRETCH' || constraint === 'SCALE'
