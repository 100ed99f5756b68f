import { defaultVariantByPosition } from '../../src/shared/components/variants.ts'
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import type { ComponentPropDef, NodeChange } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import { type DocNode, MAX_ANCESTORS } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { backdropReach, backdropReachOfEffects } from '../look/painted-bounds.ts'
import { type AssetRegistry, assetRegistryOf } from '../variables/asset-registry.ts'
import type { ModeScope } from '../variables/mode-scope.ts'
import type { BindingContext, PropertyOwner } from '../variables/resolved-fields.ts'
import type { InstanceContent, ResolvedInstance } from './instance-content.ts'
import { defaultPropertyValue } from './properties.ts'

/** Maximum number of layers that a component can show, including those of nested instances. */
const MAX_COMPONENT_LAYERS = 200_000
let serials = 0

/**
 * Returns a layer's key in its component. Overrides use it to find the layer. Corresponding layers of several variants
 * have the same key.
 */
export function layerKeyOf(rec: Readonly<NodeChange>): string {
  const key = rec.layerKey ?? rec.guid!
  return `${key.sessionID}:${key.localID}`
}

/** Returns the component that contains a layer, or the layer itself if it is a component. */
export function closestComponent(node: DocNode | null): DocNode | null {
  let up = node
  // limit the search, because simultaneous edits by two users can create a cycle of parents
  for (let depth = 0; up && depth < MAX_ANCESTORS; depth++) {
    if (up.rec.type === 'SYMBOL') return up
    up = up.parent
  }
  return null
}

/** Whether a layer is its own ancestor. This happens when two users simultaneously move two layers into each other. */
function isInParentCycle(node: DocNode): boolean {
  if (node.page) return false
  let up = node.parent
  for (let depth = 0; up && up !== node && depth < MAX_ANCESTORS; depth++) up = up.parent
  return up !== null
}

/** Returns the layer that stores a component's property definitions: its component set, or the component itself. */
export function propertyOwnerOf(main: DocNode): DocNode {
  return main.parent && isComponentSet(main.parent) ? main.parent : main
}

/**
 * Returns the component set that determines the name and properties of a component's instances. This also works for a
 * variant that was deleted or is being dragged out of its set. Returns the component itself if it has no set.
 */
export function componentSetOf(main: DocNode): DocNode {
  const spec = isComponentSet(main.parent) ? null : idText(main.rec.variantPropSpecs?.[0]?.propDefId)
  return (spec && assetRegistryOf(main.doc).nodeDefiningProperty(spec)) || propertyOwnerOf(main)
}

export const variantsIn = (set: DocNode): DocNode[] => set.nodes.filter(({ rec }) => rec.type === 'SYMBOL')

/**
 * Returns the component that an instance shows if it refers to this id. If the id belongs to a component set, that is
 * the set's default variant.
 */
export function findComponentOrDefaultVariant(doc: Doc, id: string | null): DocNode | null {
  const node = doc.node(id)
  if (!node || isInParentCycle(node)) return null
  if (node.rec.type === 'SYMBOL') return node
  if (!isComponentSet(node)) return null
  const best = defaultVariantByPosition(
    variantsIn(node).map((variant) => ({ variant, transform: variant.rec.transform })),
  )
  return best?.variant ?? null
}

/**
 * Cached data about a component: its layers by key, the variable collections it uses, and the contents of its
 * instances. It is discarded when anything in the component changes.
 */
export class ComponentData implements PropertyOwner {
  /**
   * Identifies this version of the component in cache keys. Every change of the component leads to a new
   * `ComponentData` with a new number.
   */
  readonly serial = ++serials
  readonly contents = new Map<string, InstanceContent>()
  /**
   * Caches what the last instance without overrides or property values has shown. The next such instance reuses it if
   * the same variable modes apply.
   */
  lastPlainInstance: { scope: ModeScope; version: number; expansion: ResolvedInstance } | null = null
  #keys: Map<string, DocNode> | null = null
  readonly #renamed = new Set<DocNode>()
  readonly #matches = new Map<string, DocNode | null>()
  #reach: { collections: readonly string[]; holds: ReadonlySet<DocNode> } | null = null
  #defs: ReadonlyMap<string, ComponentPropDef> | null = null
  #count = -1
  #beneath: number | null = null

  constructor(
    readonly node: DocNode,
    readonly registry: AssetRegistry,
  ) {}

  /** All layers of the component by key, at any depth. Layers shown by nested instances belong to other components. */
  get layersByKey(): ReadonlyMap<string, DocNode> {
    if (!this.#keys) {
      const layers = new Map<string, DocNode>()
      const visit = (nodes: readonly DocNode[]) => {
        for (const node of nodes) {
          // include the layers that fill a slot of a nested instance, but not the frame around them, as the slot
          // already represents it
          if (!node.rec.isSlotContent) layers.set(node.key, node)
          visit(node.nodes)
        }
      }
      if (!isInParentCycle(this.node)) visit(this.node.nodes)
      const keys = new Map<string, DocNode>()
      const own = (id: string) => layers.has(id) && layerKeyOf(layers.get(id)!.rec) === id
      for (const [id, node] of layers) {
        // a layer copied from another variant can have the same key as an existing one; then use its id instead
        const key = layerKeyOf(node.rec)
        const free = key === id || !(own(key) || keys.has(key))
        keys.set(free ? key : id, node)
        if (!free) this.#renamed.add(node)
      }
      this.#keys = keys
    }
    return this.#keys
  }

  /** Returns the key of one of the component's layers, as used in ids and in the paths of overrides. */
  keyOf(layer: DocNode): string {
    return this.layersByKey && this.#renamed.has(layer) ? layer.key : layerKeyOf(layer.rec)
  }

  /**
   * Finds a layer by its key. A key from another component, such as an earlier variant, finds the layer with the same
   * name and type in the same position.
   */
  findLayerByKey(key: string): DocNode | null {
    const own = this.layersByKey.get(key)
    if (own) return own
    let match = this.#matches.get(key)
    if (match === undefined) this.#matches.set(key, (match = this.#findCorrespondingByKey(key)))
    return match
  }

  /**
   * Whether a key from another component now leads to a different layer. Such keys are matched by names and positions,
   * which can change in both components.
   */
  get hasStaleMatches(): boolean {
    for (const [key, match] of this.#matches) if (this.#findCorrespondingByKey(key) !== match) return true
    return false
  }

  #findCorrespondingByKey(key: string): DocNode | null {
    let match: DocNode | null = null
    for (const theirs of this.registry.layersWithKey(key)) match ??= this.#findByNamePath(theirs)
    return match
  }

  /**
   * Finds the layer that corresponds to a layer of any other component. Components from two libraries can have equal
   * keys by coincidence, so unrelated layers must also have the same name.
   */
  correspondingLayer(foreignLayer: DocNode): DocNode | null {
    const root = closestComponent(foreignLayer.parent)
    if (root === this.node) return foreignLayer
    const own = this.layersByKey.get(layerKeyOf(foreignLayer.rec))
    const related = root && componentSetOf(root) === componentSetOf(this.node)
    return own && (related || own.rec.name === foreignLayer.rec.name)
      ? own
      : this.#findByNamePath(foreignLayer)
  }

  #findByNamePath(theirs: DocNode): DocNode | null {
    const root = closestComponent(theirs.parent)
    if (!root || root === this.node) return null
    const steps: { name: string; place: number }[] = []
    for (let up = theirs; up !== root; up = up.parent!) {
      const name = up.rec.name ?? ''
      const same = up.parent!.nodes.filter((each) => (each.rec.name ?? '') === name)
      steps.unshift({ name, place: same.indexOf(up) })
    }
    let at: DocNode | undefined = this.node
    for (const { name, place } of steps)
      at = at?.nodes.filter((each) => (each.rec.name ?? '') === name)[place]
    return at && at.rec.type === theirs.rec.type ? at : null
  }

  /**
   * The ids of the variable collections whose modes change the component's look, including those used by nested
   * components.
   */
  get collections(): readonly string[] {
    return this.#reached.collections
  }

  /** All components that are shown inside this component, at any depth. */
  get nestedComponents(): ReadonlySet<DocNode> {
    return this.#reached.holds
  }

  get #reached() {
    if (this.#reach) return this.#reach
    const collections = new Set<string>()
    const holds = new Set<DocNode>()
    const seen = new Set<string>()
    const { registry } = this
    const visit = (id: string) => {
      if (seen.has(id)) return
      seen.add(id)
      const variable = registry.variable(id)
      if (variable) {
        collections.add(variable.collection)
        for (const value of variable.values.values()) if (value.kind === 'alias') visit(value.id)
        for (const ref of registry.overridesOf(id).flatMap((override) => registry.refs(override))) visit(ref)
        return
      }
      const style = registry.style(id)
      if (style) for (const ref of registry.refs(style)) visit(ref)
      const target = registry.doc.node(id)
      if (!target || isInParentCycle(target)) return
      // an instance can switch to any variant of the set, so include them all
      for (const main of isComponentSet(target)
        ? variantsIn(target)
        : target.rec.type === 'SYMBOL'
          ? [target]
          : []) {
        if (holds.has(main)) continue
        holds.add(main)
        if (isComponentSet(main.parent)) for (const ref of registry.refs(main.parent!)) visit(ref)
        tree(main)
      }
    }
    const tree = (node: DocNode) => {
      for (const ref of registry.refs(node)) visit(ref)
      for (const child of node.nodes) tree(child)
    }
    const definer = propertyOwnerOf(this.node)
    if (definer !== this.node) for (const ref of registry.refs(definer)) visit(ref)
    if (!isInParentCycle(this.node)) tree(this.node)
    this.#reach = { collections: [...collections].sort(), holds }
    return this.#reach
  }

  /**
   * How far outside the component's box its background blurs and similar effects read the pixels behind them, in page
   * units. Includes nested components.
   */
  get backdropReach(): number {
    this.#beneath ??= Math.max(...[this.node, ...this.nestedComponents].map(maxBackdropReach))
    return this.#beneath
  }

  /**
   * Whether the component would show more layers than `MAX_COMPONENT_LAYERS`. Nested instances in it then stay empty.
   */
  get isTooLarge(): boolean {
    return this.#layers > MAX_COMPONENT_LAYERS
  }

  get #layers(): number {
    if (this.#count >= 0) return this.#count
    // set a value before the recursion, so that it ends if components contain each other
    this.#count = 0
    let count = this.layersByKey.size
    for (const { rec } of this.layersByKey.values()) {
      const node =
        rec.symbolData &&
        findComponentOrDefaultVariant(
          this.registry.doc,
          idText(rec.overriddenSymbolID ?? rec.symbolData.symbolID),
        )
      const inner = node && componentDataOf(node, this.registry.doc)
      if (inner) count += inner.isTooLarge ? inner.layersByKey.size : inner.#layers
    }
    this.#count = count
    return count
  }

  get propertyDefs(): ReadonlyMap<string, ComponentPropDef> {
    if (!this.#defs) {
      const { componentPropDefs = [] } = componentSetOf(this.node).rec
      this.#defs = new Map(componentPropDefs.map((def) => [idText(def.id) ?? '', def]))
    }
    return this.#defs
  }

  /**
   * Returns the default value of a property, which the component itself shows. Returns undefined if `given` is true, as
   * that asks only for values set by an instance.
   */
  property(id: string, given: boolean, place: BindingContext): unknown {
    const def = given ? undefined : this.propertyDefs.get(id)
    return def && defaultPropertyValue(def, place)
  }

  end() {
    for (const content of this.contents.values()) content.discard()
  }
}

/** Returns how far outside its box a layer, or any layer inside it, reads the pixels behind it. */
function maxBackdropReach(node: DocNode): number {
  let reach = 0
  if (node.mayHaveTraits(Trait.BACKDROP)) {
    const changes = node.rec.symbolData?.symbolOverrides ?? []
    reach = Math.max(backdropReach(node), backdropReachOfOverrides(changes, node.doc))
  }
  if (node.isUnopened && !node.mayHideTraits(Trait.BACKDROP)) return reach
  return node.nodes.reduce((most, child) => Math.max(most, maxBackdropReach(child)), reach)
}

/**
 * Returns how far outside their boxes the layers inside an instance read the pixels behind them, because of effects set
 * by overrides.
 */
export function backdropReachOfOverrides(overrides: readonly Readonly<NodeChange>[], doc: Doc): number {
  let reach = 0
  for (const { effects, styleIdForEffect } of overrides) {
    // use the present effects of the style, which may have changed since it was applied
    const style = styleIdForEffect?.guid && assetRegistryOf(doc).style(styleIdForEffect.guid)
    const shown = style ? style.get('effects') : effects
    if (shown) reach = Math.max(reach, backdropReachOfEffects(shown))
  }
  return reach
}

const mains = new WeakMap<AssetRegistry, Map<DocNode, ComponentData>>()

export function componentDataOf(node: DocNode, doc: Doc): ComponentData {
  const registry = assetRegistryOf(doc)
  let own = mains.get(registry)
  if (!own) mains.set(registry, (own = new Map()))
  let main = own.get(node)
  if (!main) own.set(node, (main = new ComponentData(node, registry)))
  return main
}

/** Returns the components in which a key from another component now leads to a different layer. */
export function componentsWithStaleMatches(doc: Doc): DocNode[] {
  const known = [...(mains.get(assetRegistryOf(doc))?.values() ?? [])]
  return known.filter((main) => main.hasStaleMatches).map(({ node }) => node)
}

/** Discards all cached data about a component. */
export function discardComponentData(node: DocNode, doc: Doc) {
  const own = mains.get(assetRegistryOf(doc))
  own?.get(node)?.end()
  own?.delete(node)
}
