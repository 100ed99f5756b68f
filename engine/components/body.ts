import type { NodeChange } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import { IDENTITY } from '../doc/matrix.ts'
import { type DocNode, defaultOf } from '../doc/node.ts'
import { scaledFields } from '../doc/scaled.ts'
import type { Fields, Laid, Layer, Vector } from '../layer.ts'
import { type DerivedLayer, layOutInside } from '../layout/run.ts'
import { spaceOf } from '../layout/store.ts'
import { scopeWith } from '../variables/scope.ts'
import { Place } from '../variables/shown.ts'
import { type Content, type Expansion, expand } from './content.ts'
import type { Merged } from './merge.ts'

const NO_LAYERS: readonly Layer[] = []
let revisions = 0

/** How many were built since the module was loaded: equal instances must not add to it. */
export const built = { bodies: 0 }

/**
 * The layers that an instance of one size shows, laid out. Equal instances share one, so these layers have no
 * place on the page and no id: whoever needs those looks through `InnerLayer`.
 */
export class Body {
  readonly root: Sub
  /** By the key in the component. */
  readonly subs = new Map<string, Sub>()
  /** Slots that an instance fills with layers of its own. */
  readonly filled: Sub[] = []
  dead = false

  constructor(readonly content: Content) {
    built.bodies++
    this.root = new Sub(this, content.main.node, null, content.root)
    this.#grow(this.root)
  }

  /** All layers are there from the start, so that each is found by its key. */
  #grow(sub: Sub) {
    if (sub.isInstance) return
    if (sub.filling) this.filled.push(sub)
    else for (const child of sub.children) this.#grow(child as Sub)
  }

  layOut(size: Vector) {
    this.root.takeLaid({ size, transform: IDENTITY })
    layOutInside(this.content.doc, this.root)
  }
}

/** A component's layer as an instance shows it. */
export class Sub implements DerivedLayer {
  /** Shown by no page of its own: pictures in it count as seen. */
  readonly shared = true as const
  readonly node: DocNode
  readonly holder: Layer | null
  rev = ++revisions
  laid: Laid
  #over: Partial<NodeChange> | null = null
  #children: readonly Layer[] | null = null
  #expansion: Expansion | null = null

  constructor(
    readonly body: Body,
    readonly source: DocNode,
    readonly parent: Sub | null,
    readonly merged: Merged,
  ) {
    this.node = source
    this.holder = parent && body.root
    this.laid = { size: this.get('size'), transform: parent ? this.get('transform') : IDENTITY }
    if (parent) body.subs.set(this.key, this)
  }

  get key(): string {
    return this.body.content.main.keyOf(this.source)
  }
  get id(): string {
    return `I;${this.key}`
  }
  /** The modes in force here: layers of a component may choose some of their own. */
  get place(): Place {
    if (!this.parent) return this.body.content.place
    const { scope, owner } = this.parent.place
    const own = this.isInstance ? scope : scopeWith(scope, this.merged.rec.variableModeBySetMap)
    return own === scope ? this.parent.place : new Place(own, owner)
  }
  get space(): Vector {
    const { doc, scale } = this.body.content
    const { x, y } = spaceOf(doc, this.source)
    return scale === 1 ? { x, y } : { x: x * scale, y: y * scale }
  }
  get isInstance(): boolean {
    return this.parent !== null && this.source.rec.type === 'INSTANCE'
  }

  get expansion(): Expansion {
    if (!this.#expansion) {
      const { content } = this.body
      const { merged } = this
      const scaled =
        content.scale === 1
          ? merged
          : { ...merged, rec: { ...merged.rec, ...scaledFields(merged.rec, content.scale, true) } }
      this.#expansion = expand(
        content.doc,
        scaled,
        content.levelsBelow(this.source),
        this.place,
        content.around,
      )
    }
    return this.#expansion
  }

  /** The record as it is shown, without defaults. */
  get shown(): Partial<NodeChange> {
    if (!this.#over) {
      const { content } = this.body
      if (!this.parent) this.#over = content.shown
      else if (!this.isInstance) this.#over = content.values(this.merged, this.place)
      else {
        const { content: inner, own } = this.expansion
        const { rec } = this.merged
        const scaled = content.scale === 1 ? rec : { ...rec, ...scaledFields(rec, content.scale, true) }
        const size = inner && heldSize(scaled, this.parent, inner)
        this.#over = { ...scaled, ...inner?.shown, ...own, ...(size && { size }), type: 'INSTANCE' }
      }
    }
    return this.#over
  }

  get whole(): Partial<NodeChange> {
    return this.shown
  }

  get<K extends keyof Fields>(field: K): Fields[K] {
    return (this.shown[field as keyof NodeChange] ?? defaultOf(field)) as Fields[K]
  }

  get children(): readonly Layer[] {
    this.#children ??= this.#makeChildren()
    return this.#children
  }

  #makeChildren(): readonly Layer[] {
    if (this.isInstance) return this.inner?.root.children ?? NO_LAYERS
    const filling = this.filling
    if (filling) return filling.nodes
    if (!this.source.nodes.length) return NO_LAYERS
    const { body } = this
    return this.source.nodes.map((node) => new Sub(body, node, this, body.content.merged(node)))
  }

  /** The layers of a nested instance, at the size it has here. */
  get inner(): Body | null {
    return this.expansion.content?.body(this.laid.size) ?? null
  }

  /** The node whose layers fill this slot. */
  get filling(): DocNode | null {
    const { rec } = this.merged
    if (!rec.isSlot) return null
    const bound = rec.parameterConsumptionMap?.entries?.find(
      (each) => each.variableField === 'SLOT_CONTENT_ID',
    )
    const def = idText(bound?.variableData?.value?.propRefValue?.defId)
    const id = def && this.body.content.assigned.get(def)
    const node = typeof id === 'string' ? (this.body.content.doc.node(id) as DocNode | null) : null
    return node?.rec.isSlotContent ? node : null
  }

  takeLaid(laid: Laid) {
    this.laid = laid
    // what a nested instance shows depends on its size
    if (this.isInstance) this.#children = null
    this.rev = ++revisions
  }
}

/**
 * An instance has its component's size unless it was given one, or stands at the edges of a container that
 * stretches it.
 */
export function heldSize(rec: Readonly<NodeChange>, parent: Layer | null, content: Content): Vector | null {
  const { size } = rec
  if (!size || !parent) return null
  const x = isHeld(rec.horizontalConstraint)
  const y = isHeld(rec.verticalConstraint)
  if (!x && !y) return null
  const type = parent.get('type')
  if (type === 'CANVAS' || type === 'SECTION') return null
  const flows = (parent.get('stackMode') ?? 'NONE') !== 'NONE'
  if (flows && rec.stackPositioning !== 'ABSOLUTE') return null
  const own = content.size
  return { x: x ? size.x : own.x, y: y ? size.y : own.y }
}

const isHeld = (constraint: NodeChange['horizontalConstraint']) =>
  constraint === 'STRETCH' || constraint === 'SCALE'
