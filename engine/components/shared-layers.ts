import { orphanedSlotContentId, slotPropertyId } from '../../src/shared/components/properties.ts'
import { withMissingFields } from '../../src/shared/document/index.ts'
import { canContainDesigns, isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { LayoutFields } from '../doc/box-fields.ts'
import { type DocNode, defaultValueOf } from '../doc/node.ts'
import type { AnimationState, Fields, Layer, LayoutResult, Vector } from '../layer.ts'
import { isSidewaysInContainer } from '../layout/constraints.ts'
import { type DerivedLayer, layOutInstanceContent } from '../layout/run-layout.ts'
import { constraintReferenceSize } from '../layout/store-layout.ts'
import { nestedModeScope } from '../variables/mode-scope.ts'
import { BindingContext } from '../variables/resolved-fields.ts'
import { type OverriddenRecord, scaleRecord } from './apply-overrides.ts'
import { type InstanceContent, type ResolvedInstance, resolveInstance } from './instance-content.ts'
import { sharedLayerRegistryOf } from './shared-layer-registry.ts'

/** Returns the delay with which an instance plays the animations of its component, in microseconds. */
export const animationDelayOf = ({ timelineAssignments }: Readonly<Partial<NodeChange>>): number =>
  Number(timelineAssignments?.entries?.[0]?.value?.offsetUs ?? 0n)

const NO_LAYERS: readonly Layer[] = []
let revisions = 0

/**
 * The layers that an instance shows at one size, with layout applied. Equal instances share one `SharedLayerTree`, so
 * its layers have no page position and no id. `InnerLayer` adds these for one particular instance.
 */
export class SharedLayerTree {
  readonly root: SharedLayer
  /** The layers by their key in the component. */
  readonly layersByKey = new Map<string, SharedLayer>()
  /** All layers, including layers that outer components have put into slots of this component. */
  readonly allLayers: SharedLayer[] = []
  /** Whether an instance has needed these layers since the last call of `SharedLayerRegistry.freeUnused`. */
  isUsed = true
  isDiscarded = false

  constructor(readonly content: InstanceContent) {
    const kept = sharedLayerRegistryOf(content.doc)
    kept.createdCount++
    kept.layerTrees.add(this)
    this.root = new SharedLayer(this, content, content.main.node, null, content.root)
    this.#createLayersBelow(this.root)
  }

  /** Creates all layers immediately, so that each can be found by its key. */
  #createLayersBelow(sub: SharedLayer) {
    if (!sub.isInstance && !sub.instanceSlotContent)
      for (const child of sub.children) this.#createLayersBelow(child as SharedLayer)
  }

  /** Yields all layers that the instance shows, including those of nested instances. */
  *allLayersDeep(): Generator<SharedLayer> {
    for (const sub of this.allLayers) {
      yield sub
      if (sub.isInstance && sub.nestedTree) yield* sub.nestedTree.allLayersDeep()
    }
  }

  /**
   * Discards these layers, so that no instance receives them any more. Code that still has a reference can continue
   * reading them.
   */
  discard() {
    if (this.isDiscarded) return
    this.isDiscarded = true
    this.content.forgetLayers(this)
    for (const sub of this.allLayers) sub.releaseContent()
    sharedLayerRegistryOf(this.content.doc).removeLayerTree(this)
  }

  layOut(size: Vector) {
    this.root.setComputedBox({ size, transform: IDENTITY_MATRIX })
    layOutInstanceContent(this.content.doc, this.root)
  }
}

/** A layer of a component, as instances show it. */
export class SharedLayer implements DerivedLayer {
  /** Marks the layer as shared by several instances, so that it has no position on a page. */
  readonly shared = true as const
  readonly node: DocNode
  readonly containingInstance: Layer | null
  rev = ++revisions
  laid: LayoutResult
  layoutFields: LayoutFields | null = null
  #over: Partial<NodeChange> | null = null
  /** The effect of animation on this layer, while the design that contains the instance is animated. */
  animationState: AnimationState | null = null
  #posedOver: { of: object; shown: Partial<NodeChange> } | null = null
  #children: readonly Layer[] | null = null
  #expansion: ResolvedInstance | null = null

  constructor(
    readonly body: SharedLayerTree,
    /**
     * The content of the component to which `source` belongs. For most layers, this is the component that the layer
     * tree shows. Layers that an outer component has put into a slot belong to that outer component.
     */
    readonly content: InstanceContent,
    readonly source: DocNode,
    readonly parent: SharedLayer | null,
    readonly merged: OverriddenRecord,
  ) {
    this.node = source
    this.containingInstance = parent && body.root
    this.laid = { size: this.get('size'), transform: parent ? this.get('transform') : IDENTITY_MATRIX }
    if (parent) body.allLayers.push(this)
    if (parent && content === body.content) body.layersByKey.set(this.key, this)
  }

  get key(): string {
    return this.content.main.keyOf(this.source)
  }
  get isDiscarded(): boolean {
    return this.body.isDiscarded
  }
  get id(): string {
    return `I;${this.key}`
  }
  /** The variable modes that apply to this layer. Layers of a component can select their own. */
  get bindingContext(): BindingContext {
    if (!this.parent) return this.content.valueContext
    const { bindingContext } = this.parent
    const scope = this.isInstance
      ? bindingContext.scope
      : nestedModeScope(bindingContext.scope, this.merged.rec.variableModeBySetMap)
    return scope === bindingContext.scope && bindingContext.owner === this.content
      ? bindingContext
      : new BindingContext(scope, this.content)
  }
  get referenceSize(): Vector {
    if (this.animationState?.sizeWithoutAnimation) return this.animationState.sizeWithoutAnimation
    const { instanceSlotContent } = this
    if (instanceSlotContent) return constraintReferenceSize(instanceSlotContent.doc, instanceSlotContent)
    const { doc, scale } = this.componentSlotContent?.content ?? this.content
    const { x, y } = constraintReferenceSize(doc, this.componentSlotContent?.node ?? this.source)
    return scale === 1 ? { x, y } : { x: x * scale, y: y * scale }
  }
  get isInstance(): boolean {
    return this.parent !== null && this.source.rec.type === 'INSTANCE'
  }

  get resolvedInstance(): ResolvedInstance {
    if (!this.#expansion) {
      const { content, merged, source } = this
      const scaled = scaleRecord(merged, content.scale)
      this.#expansion = resolveInstance(content.doc, scaled, this.bindingContext, content.outerMains, {
        content,
        source,
      })
      if (!this.isDiscarded) this.#expansion.content?.addUser()
    }
    return this.#expansion
  }

  releaseContent() {
    this.#expansion?.content?.removeUser()
  }

  /** The layer's visible fields. Fields without a value are absent instead of having a default. */
  get visibleFields(): Partial<NodeChange> {
    const { fieldsWithoutAnimation, animationState } = this
    if (!animationState?.fields) return fieldsWithoutAnimation
    if (this.#posedOver?.of !== animationState.fields)
      this.#posedOver = {
        of: animationState.fields,
        shown: { ...fieldsWithoutAnimation, ...(animationState.fields as Partial<NodeChange>) },
      }
    return this.#posedOver.shown
  }

  /** The layer's visible fields, without the effect of a running animation. */
  get fieldsWithoutAnimation(): Partial<NodeChange> {
    if (!this.#over) {
      const { content } = this
      if (!this.parent) this.#over = content.ownRecord
      else if (!this.isInstance) this.#over = content.resolveFields(this.merged, this.bindingContext)
      else {
        const { content: inner, own } = this.resolvedInstance
        const { rec: scaled } = scaleRecord(this.merged, content.scale)
        // use the size from constraints only if no override has set another one
        const isRecorded = this.merged.rec.size === this.source.rec.size
        const size = inner && isRecorded && sizeFromConstraints(scaled, this.parent, inner)
        const shown = inner ? withMissingFields(inner.ownRecord, scaled) : scaled
        this.#over = { ...shown, ...own, ...(size && { size }), type: 'INSTANCE' }
      }
    }
    return this.#over
  }

  get visibleRecord(): Partial<NodeChange> {
    return this.visibleFields
  }

  get<K extends keyof Fields>(field: K): Fields[K] {
    return (this.visibleFields[field as keyof NodeChange] ?? defaultValueOf(this, field)) as Fields[K]
  }

  get children(): readonly Layer[] {
    if (this.isInstance) return this.nestedTree?.root.children ?? NO_LAYERS
    this.#children ??= this.instanceSlotContent?.nodes ?? this.#makeChildren()
    return this.#children
  }

  #makeChildren(): readonly Layer[] {
    const { content, node } = this.componentSlotContent ?? this
    if (!node.nodes.length) return NO_LAYERS
    return node.nodes.map(
      (child) => new SharedLayer(this.body, content, child, this, content.recordWithOverrides(child)),
    )
  }

  /** If this layer is a nested instance: the layers that it shows, at its size in this component. */
  get nestedTree(): SharedLayerTree | null {
    const { animationDelays } = this.content
    const { content } = this.resolvedInstance
    const shown =
      animationDelays && content
        ? content.withAnimationDelays(`${animationDelays} ${animationDelayOf(this.merged.rec)}`)
        : content
    return shown?.layersAtSize(this.laid.size) ?? null
  }

  /**
   * The frame with the layers that the instance on the page has put into this slot. Null if the slot isn't filled by
   * that instance. The frame and its layers are stored in the document.
   */
  get instanceSlotContent(): DocNode | null {
    return this.componentSlotContent ? null : this.#slotContent
  }

  /**
   * The layers that fill this slot if an outer component put them there. They belong to that component and are shown
   * with its overrides.
   */
  get componentSlotContent(): { content: InstanceContent; node: DocNode } | null {
    const node = this.#slotContent
    for (let up = node && this.content.outer; up; up = up.content.outer)
      if (up.source === node!.parent) return { content: up.content, node: node! }
    return null
  }

  get #slotContent(): DocNode | null {
    const { rec } = this.merged
    const def = rec.isSlot && slotPropertyId(rec)
    const id = rec.isSlot && (def ? this.content.propertyValues.get(def) : orphanedSlotContentId(rec))
    const node = typeof id === 'string' ? this.content.doc.node(id) : null
    return node?.rec.isSlotContent ? node : null
  }

  setComputedBox({ size, transform }: LayoutResult) {
    this.laid = { size, transform: this.animationState?.applyMotion(transform, size) ?? transform }
    this.rev = ++revisions
  }

  /** Discards cached pixels of this layer, though none of its fields changed. */
  redraw() {
    for (let up: SharedLayer | null = this; up; up = up.parent) up.rev = ++revisions
  }
}

/**
 * Returns the stored size of an instance if its constraints stretch or scale it with its parent. Returns null for all
 * other instances, because they have the size of their component.
 */
export function sizeFromConstraints(
  rec: Readonly<NodeChange>,
  parent: Layer | null,
  content: InstanceContent,
): Vector | null {
  const { size } = rec
  if (!size || !parent) return null
  const ties = [resizesWithParent(rec.horizontalConstraint), resizesWithParent(rec.verticalConstraint)]
  if (!ties.includes(true)) return null
  const type = parent.get('type')
  if (canContainDesigns(type)) return null
  const flows = isAutoLayoutMode(parent.get('stackMode'))
  if (flows && rec.stackPositioning !== 'ABSOLUTE') return null
  const [x, y] = isSidewaysInContainer(rec.transform, parent) ? ties.reverse() : ties
  const own = content.size
  return { x: x ? size.x : own.x, y: y ? size.y : own.y }
}

const resizesWithParent = (constraint: NodeChange['horizontalConstraint']) =>
  constraint === 'STRETCH' || constraint === 'SCALE'
