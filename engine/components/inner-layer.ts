import { type GUID, guidKey, type NodeChange } from '../../src/shared/schema/index.ts'
import type { LayoutFields } from '../doc/box-fields.ts'
import type { Doc } from '../doc/doc.ts'
import { setReplacedSlotLayer } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { AnimationState, Fields, Layer, LayoutResult } from '../layer.ts'
import { SharedLayer, type SharedLayerTree } from './shared-layers.ts'
import { sharedLayersOf } from './visible-values.ts'

const NO_LAYERS: readonly Layer[] = []

/**
 * A layer inside one particular instance, with its own id and parent. It is only created when code asks for it. Its
 * values come from a `SharedLayer`, which all equal instances share. If the instance switches to another variant,
 * `sharedLayer` returns the corresponding layer there.
 */
export class InnerLayer implements Layer {
  readonly id: string
  layoutFields: LayoutFields | null = null
  #sharedLayer: SharedLayer
  #valueVersion: number
  /** The layer tree in which `#sharedLayer` was found. If the containing instance shows another one now, `#sharedLayer` is outdated. */
  #layerTree: SharedLayerTree | null = null
  #children: readonly Layer[] | null = null

  constructor(
    /** The outermost instance, which is stored in the document. Its record contains all overrides. */
    readonly top: DocNode,
    readonly containingInstance: DocNode | InnerLayer,
    /** The keys of the nested instances that contain this layer, outermost first, and of the layer itself. */
    readonly path: readonly string[],
    sub: SharedLayer,
  ) {
    this.id = `I${top.key};${path.join(';')}`
    this.#sharedLayer = sub
    this.#valueVersion = top.valueVersion
  }

  get sharedLayer(): SharedLayer {
    if (this.#valueVersion !== this.top.valueVersion || this.#sharedLayer.isDiscarded) {
      this.#valueVersion = this.top.valueVersion
      const body = layerTreeOf(this.containingInstance)
      if (body && (body !== this.#layerTree || this.#sharedLayer.isDiscarded)) {
        this.#layerTree = body
        this.#sharedLayer = findSharedLayer(body, this.path.at(-1)!) ?? this.#sharedLayer
        this.#children = null
      }
    }
    return this.#sharedLayer
  }

  get node(): DocNode {
    return this.sharedLayer.source
  }
  get parent(): Layer {
    const { parent, content } = this.sharedLayer
    if (!parent?.parent) return this.containingInstance
    if (parent.content !== content)
      return findSlotContaining(this.containingInstance, this) ?? this.containingInstance
    return getOrCreateInnerLayer(
      this.top,
      this.containingInstance,
      [...this.path.slice(0, -1), parent.key],
      parent,
    )
  }
  get rev(): number {
    return this.sharedLayer.rev
  }
  get laid(): LayoutResult {
    return this.sharedLayer.laid
  }
  get visibleRecord(): Partial<NodeChange> {
    return this.sharedLayer.visibleFields
  }
  get animationState(): AnimationState | null {
    return this.sharedLayer.animationState
  }
  get<K extends keyof Fields>(field: K): Fields[K] {
    return this.sharedLayer.get(field)
  }

  redraw() {
    this.sharedLayer.redraw()
    if (this.containingInstance instanceof InnerLayer) this.containingInstance.redraw()
  }

  get children(): readonly Layer[] {
    const { sharedLayer } = this
    this.#children ??= toInstanceLayers(
      sharedLayer.children,
      this.top,
      sharedLayer.isInstance ? this : this.containingInstance,
    )
    return this.#children
  }

  /**
   * The layer's visible values in the form of a stored record. A nested instance can be read like an instance on a
   * page.
   */
  get record(): NodeChange {
    trackRead(this)
    const { sharedLayer } = this
    const { parentIndex } = sharedLayer.source.rec
    const record: Record<string, unknown> = { ...sharedLayer.visibleFields, ...sharedLayer.laid, parentIndex }
    if (sharedLayer.isInstance) {
      const { content } = sharedLayer.resolvedInstance
      record.symbolData = {
        ...sharedLayer.merged.rec.symbolData,
        ...(content && {
          symbolID: content.main.node.guid,
          symbolOverrides: content.overrideLevels.flat(),
        }),
      }
      record.overriddenSymbolID = undefined
    }
    return record as NodeChange
  }
}

/**
 * Maximum number of layers inside instances whose changes are reported to the user interface. Beyond that, the layers
 * that were read first are no longer tracked.
 */
const MAX_TRACKED_LAYERS = 20_000

/**
 * The layers inside instances that the user interface has read. Instances are identified by id, because a deleted
 * instance becomes a new node when undo restores it.
 */
interface TrackedLayers {
  /** The id of the instance that contains a layer, by the layer's id. */
  all: Map<string, string>
  /** The ids of the layers that were read, by the id of their instance. */
  of: Map<string, Set<string>>
}
const trackedByDocument = new WeakMap<Doc, TrackedLayers>()

function trackRead({ id, top: { doc, key } }: InnerLayer) {
  let reads = trackedByDocument.get(doc)
  if (!reads) trackedByDocument.set(doc, (reads = { all: new Map(), of: new Map() }))
  const own = reads.of.get(key)
  if (own?.has(id)) return
  if (own) own.add(id)
  else reads.of.set(key, new Set([id]))
  reads.all.set(id, key)
  if (reads.all.size <= MAX_TRACKED_LAYERS) return
  const [oldest, from] = reads.all.entries().next().value!
  reads.all.delete(oldest)
  const others = reads.of.get(from)
  others?.delete(oldest)
  if (others?.size === 0) reads.of.delete(from)
}

/** Returns the ids of the layers inside an instance that the user interface has read. */
export const trackedInnerLayers = ({ doc, key }: DocNode): Iterable<string> =>
  trackedByDocument.get(doc)?.of.get(key) ?? []

const layerTreeOf = (holder: DocNode | InnerLayer): SharedLayerTree | null =>
  holder instanceof InnerLayer ? holder.sharedLayer.nestedTree : sharedLayersOf(holder)

export function findSharedLayer(layerTree: SharedLayerTree, key: string): SharedLayer | undefined {
  const own = layerTree.layersByKey.get(key)
  if (own) return own
  const match = layerTree.content.main.findLayerByKey(key)
  if (!match) return undefined
  for (const sub of layerTree.allLayers) if (sub.source === match) return sub
  // also search nested instances, because the component may have put the layer into a slot of one
  for (const sub of layerTree.allLayersDeep())
    if (sub.source === match && sub.content === layerTree.content) return sub
  return undefined
}

/** Finds the parent of a layer that a component has put into a slot of a nested instance. */
function findSlotContaining(within: Layer, layer: InnerLayer): Layer | null {
  for (const child of within.children) {
    const found = child === layer ? within : child instanceof InnerLayer && findSlotContaining(child, layer)
    if (found) return found
  }
  return null
}

/**
 * Every `InnerLayer` by its instance and path. There is only one object per layer, because other code uses it as a key
 * of its caches.
 */
const innerLayersByInstance = new WeakMap<DocNode, Map<string, InnerLayer>>()

function getOrCreateInnerLayer(
  top: DocNode,
  holder: DocNode | InnerLayer,
  path: readonly string[],
  sharedLayer: SharedLayer,
): InnerLayer {
  let own = innerLayersByInstance.get(top)
  if (!own) innerLayersByInstance.set(top, (own = new Map()))
  const key = path.join(';')
  let layer = own.get(key)
  if (!layer || layer.containingInstance !== holder)
    own.set(key, (layer = new InnerLayer(top, holder, path, sharedLayer)))
  return layer
}

/**
 * Converts shared layers to the layers of one particular instance. If the instance has its own content for a slot, the
 * frame with that content replaces the slot.
 */
const toInstanceLayers = (
  layers: readonly Layer[],
  top: DocNode,
  holder: DocNode | InnerLayer,
): readonly Layer[] =>
  layers.map((layer) => {
    if (!(layer instanceof SharedLayer)) return layer
    const { instanceSlotContent } = layer
    if (instanceSlotContent) setReplacedSlotLayer(instanceSlotContent, layer)
    return instanceSlotContent ?? toInnerLayer(layer, top, holder)
  })

/**
 * Returns the `InnerLayer` for a shared layer. A layer that a component has put into a slot of a nested instance
 * belongs to the instance of that component, not to the nested one.
 */
function toInnerLayer(
  sharedLayer: SharedLayer,
  top: DocNode,
  nearestInstance: DocNode | InnerLayer,
): InnerLayer {
  let holder = nearestInstance
  while (
    holder instanceof InnerLayer &&
    holder.sharedLayer.resolvedInstance.content?.main.node !== sharedLayer.content.main.node
  )
    holder = holder.containingInstance
  return getOrCreateInnerLayer(
    top,
    holder,
    [...(holder instanceof InnerLayer ? holder.path : []), sharedLayer.key],
    sharedLayer,
  )
}

const childrenByInstance = new WeakMap<DocNode, { body: SharedLayerTree | null; layers: readonly Layer[] }>()

/** Returns the layers that an instance shows, from back to front. */
export function instanceChildren(instance: DocNode): readonly Layer[] {
  const body = sharedLayersOf(instance)
  const kept = childrenByInstance.get(instance)
  if (kept && kept.body === body) return kept.layers
  const layers = body ? toInstanceLayers(body.root.children, instance, instance) : NO_LAYERS
  childrenByInstance.set(instance, { body, layers })
  return layers
}

/**
 * Finds a layer inside an instance by an id such as "I1:7;1:5;1:2". Skips keys of plain frames, which some documents
 * list in addition to the nested instances.
 */
export function findInnerLayer(doc: Doc, id: string): Layer | null {
  const [first, ...path] = id.slice(1).split(';')
  const top = doc.node(first)
  if (top?.type !== 'INSTANCE' || !path.length) return null
  let holder: DocNode | InnerLayer = top
  let steps: string[] = []
  for (const [i, key] of path.entries()) {
    const body = layerTreeOf(holder)
    const sub = body && findSharedLayer(body, key)
    if (!sub) return null
    const last = i === path.length - 1
    if (!last && !sub.isInstance) continue
    const layer: InnerLayer = getOrCreateInnerLayer(top, holder, [...steps, sub.key], sub)
    if (last) return layer
    holder = layer
    steps = [...steps, sub.key]
  }
  return null
}

/** Finds the layer inside an instance to which the path of an override leads. */
export const findLayerByPath = (instance: DocNode, path: readonly GUID[] | undefined): InnerLayer | null =>
  path?.length
    ? (findInnerLayer(instance.doc, `I${instance.key};${path.map(guidKey).join(';')}`) as InnerLayer | null)
    : null

/** Finds the slot that a frame with an instance's own slot content replaces. Returns null for other layers. */
export function slotReplacedBy(slotContent: DocNode): InnerLayer | null {
  const top = slotContent.parent
  if (!slotContent.rec.isSlotContent || top?.rec.type !== 'INSTANCE') return null
  const find = (layer: Layer): InnerLayer | null => {
    const subs = (layer instanceof InnerLayer ? layer.sharedLayer : sharedLayersOf(top)?.root)?.children ?? []
    for (const [i, child] of layer.children.entries()) {
      if (child === slotContent) {
        const holder =
          layer instanceof InnerLayer && !layer.sharedLayer.isInstance ? layer.containingInstance : layer
        return toInnerLayer(subs[i] as SharedLayer, top, holder as DocNode | InnerLayer)
      }
      const found = child instanceof InnerLayer && find(child)
      if (found) return found
    }
    return null
  }
  return find(top)
}
