import { isFrame, isRectangle } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX, translateMatrix } from '../../src/shared/geometry/matrix.ts'
import { layerKeyOf } from '../components/main-components.ts'
import { visibleTransformInParent } from '../doc/layer-tree.ts'
import { type DocNode, defaultValueOf } from '../doc/node.ts'
import type { Fields, Layer, LayoutResult, NodeChange } from '../layer.ts'
import type { LayerAnimations } from './layer-animations.ts'
import type { ScrollOffsets } from './scroll-offsets.ts'

/**
 * A copy of a layer and its descendants as they looked at one moment. It can be painted even after the layer was
 * deleted.
 */
export class LayerSnapshot implements Layer {
  readonly id: string
  readonly node: DocNode
  readonly containingInstance = null
  rev = 0
  children: readonly LayerSnapshot[] = []
  /** Opacity from 0 to 1 while the copy fades out. */
  #share = 1
  #whole: Readonly<Partial<NodeChange>>

  constructor(
    readonly source: Layer,
    readonly parent: LayerSnapshot | null,
    readonly fields: Readonly<Partial<NodeChange>>,
    readonly laid: LayoutResult,
    /**
     * The layer's state without animation. It equals `fields` and `laid`, unless the layer was animated when it was
     * copied.
     */
    readonly target: { fields: Readonly<Partial<NodeChange>>; laid: LayoutResult },
  ) {
    this.id = source.id
    this.node = source.node
    this.#whole = fields
  }

  get animatedLayer() {
    return this.source
  }

  get visibleRecord() {
    return this.#whole
  }

  get<K extends keyof Fields>(field: K): Fields[K] {
    return (this.#whole[field as keyof NodeChange] ?? defaultValueOf(this, field)) as Fields[K]
  }

  /** A copy of the layer without its children. */
  get withoutChildren(): LayerSnapshot {
    return new LayerSnapshot(this.source, this.parent, this.fields, this.laid, this.target)
  }

  setOpacity(opacityFactor: number) {
    if (opacityFactor === this.#share) return
    this.#share = opacityFactor
    this.#whole = { ...this.fields, opacity: (this.fields.opacity ?? 1) * opacityFactor }
    this.rev++
  }
}

/** Returns all fields of a layer, including overridden ones. */
export const resolvedFieldsOf = (layer: Layer): Readonly<Partial<NodeChange>> =>
  layer.visibleRecord ?? { ...layer.node.rec, ...(layer as DocNode).differingFields }

/** Copies a layer as it currently looks. Animated layers are copied in their current state. */
export function takeLayerSnapshot(
  layer: Layer,
  scrollOffsets: ScrollOffsets,
  animations: LayerAnimations,
  parent: LayerSnapshot | null = null,
): LayerSnapshot {
  const { size } = layer.laid
  // the outermost copy has no transform, because it can be painted anywhere
  const transform = parent ? visibleTransformInParent(layer) : IDENTITY_MATRIX
  const by = parent && scrollOffsets.offsetOf(layer)
  const target = {
    fields: resolvedFieldsOf(layer),
    laid: { size, transform: by ? translateMatrix(transform, by.x, by.y) : transform },
  }
  const seen = animations.animatedAppearanceOf(layer, target.laid)
  const still = new LayerSnapshot(
    layer,
    parent,
    seen?.fields ?? target.fields,
    seen?.laid ?? target.laid,
    target,
  )
  still.children = layer.children
    .filter((child) => child.get('visible'))
    .map((child) => takeLayerSnapshot(child, scrollOffsets, animations, still))
  return still
}

/**
 * Returns the type by which old and new layers are matched. Rectangles and frames count as the same type, so that they
 * can be animated into each other.
 */
const matchingTypeOf = ({ node }: Layer) => (isFrame(node) || isRectangle(node.type) ? 'box' : node.type)

const matchingKeyOf = (layer: Layer) => `${matchingTypeOf(layer)} ${layerKeyOf(layer.node.rec)}`

/** Returns a key for each layer, made of its type, its name and a number that distinguishes layers of the same name. */
function numberedNamesOf(layers: readonly Layer[]): string[] {
  const counts = new Map<string, number>()
  return layers.map((layer) => {
    const name = `${matchingTypeOf(layer)} ${layer.node.rec.name ?? ''}`
    const place = counts.get(name) ?? 0
    counts.set(name, place + 1)
    return `${place} ${name}`
  })
}

/** Matches layers with their copies from before a change: first by key, then by type and name. */
export function matchSnapshots(
  snapshots: readonly LayerSnapshot[],
  layers: readonly Layer[],
): Map<Layer, LayerSnapshot> {
  const found = new Map<Layer, LayerSnapshot>()
  const taken = new Set<LayerSnapshot>()
  const match = (from: readonly string[], to: readonly string[]) => {
    const free = new Map(
      from.flatMap((name, i) => (taken.has(snapshots[i]!) ? [] : [[name, snapshots[i]!] as const])),
    )
    for (const [i, layer] of layers.entries()) {
      const still = found.has(layer) ? undefined : free.get(to[i]!)
      if (!still) continue
      free.delete(to[i]!)
      taken.add(still)
      found.set(layer, still)
    }
  }
  match(snapshots.map(matchingKeyOf), layers.map(matchingKeyOf))
  if (found.size < layers.length) match(numberedNamesOf(snapshots), numberedNamesOf(layers))
  return found
}
