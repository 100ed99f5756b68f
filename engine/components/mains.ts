import { defaultVariant } from '../../src/shared/components/variants.ts'
import { isComponentSet } from '../../src/shared/document/kinds.ts'
import type { ComponentPropDef, NodeChange } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import { type DocNode, MAX_DEPTH } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { backdropReach, reachBeneath } from '../look/bounds.ts'
import type { Scope } from '../variables/scope.ts'
import { type Shelf, shelfOf } from '../variables/shelf.ts'
import type { Place, PropertyOwner } from '../variables/shown.ts'
import type { Content, Expansion } from './content.ts'
import { initialOf } from './properties.ts'

const MOST_SUBLAYERS = 200_000
let serials = 0

/** The name of a layer inside its component, by which instances find it again. */
export function effectiveKey(rec: Readonly<NodeChange>): string {
  const key = rec.layerKey ?? rec.guid!
  return `${key.sessionID}:${key.localID}`
}

/** The component a stored layer lies in, itself included. */
export function mainAround(node: DocNode | null): DocNode | null {
  let up = node
  // peers can close circles of parents
  for (let depth = 0; up && depth < MAX_DEPTH; depth++) {
    if (up.rec.type === 'SYMBOL') return up
    up = up.parent
  }
  return null
}

/** Two people who move layers into each other's close a circle, which has no end to show. */
function liesInItself(node: DocNode): boolean {
  if (node.page) return false
  let up = node.parent
  for (let depth = 0; up && up !== node && depth < MAX_DEPTH; depth++) up = up.parent
  return up !== null
}

/** Who holds a component's property definitions: its set, or itself. */
export function definerOf(main: DocNode): DocNode {
  return main.parent && isComponentSet(main.parent) ? main.parent : main
}

/**
 * The set that says what a component's instances are called and which properties they have. A variant that is deleted
 * or just dragged about lies alone, but goes on belonging to its set.
 */
export function familyOf(main: DocNode): DocNode {
  const spec = isComponentSet(main.parent) ? null : idText(main.rec.variantPropSpecs?.[0]?.propDefId)
  return (spec && shelfOf(main.doc).definer(spec)) || definerOf(main)
}

export const variantsIn = (set: DocNode): DocNode[] => set.nodes.filter(({ rec }) => rec.type === 'SYMBOL')

/** The component that a reference shows: of a set, the variant that stands for it. */
export function mainOf(doc: Doc, id: string | null): DocNode | null {
  const node = doc.node(id)
  if (!node || liesInItself(node)) return null
  if (node.rec.type === 'SYMBOL') return node
  if (!isComponentSet(node)) return null
  const best = defaultVariant(
    variantsIn(node).map((variant) => ({ variant, transform: variant.rec.transform })),
  )
  return best?.variant ?? null
}

/**
 * What is worked out once for a component until anything in it changes: its layers by key, the collections it
 * uses, and what its instances show.
 */
export class Main implements PropertyOwner {
  /** Another one after anything in it changed. */
  readonly serial = ++serials
  readonly contents = new Map<string, Content>()
  /** What the last instance without any change or value showed, and in which modes. */
  plain: { scope: Scope; version: number; expansion: Expansion } | null = null
  #keys: Map<string, DocNode> | null = null
  readonly #renamed = new Set<DocNode>()
  readonly #matches = new Map<string, DocNode | null>()
  #reach: { collections: readonly string[]; holds: ReadonlySet<DocNode> } | null = null
  #defs: ReadonlyMap<string, ComponentPropDef> | null = null
  #count = -1
  #beneath: number | null = null

  constructor(
    readonly node: DocNode,
    readonly shelf: Shelf,
  ) {}

  /** All layers at any depth; what nested instances show belongs to their own components. */
  get keys(): ReadonlyMap<string, DocNode> {
    if (!this.#keys) {
      const layers = new Map<string, DocNode>()
      const visit = (nodes: readonly DocNode[]) => {
        for (const node of nodes) {
          // what fills the slot of a nested instance belongs to this component, but the slot stands for its holder
          if (!node.rec.isSlotContent) layers.set(node.key, node)
          visit(node.nodes)
        }
      }
      if (!liesInItself(this.node)) visit(this.node.nodes)
      const keys = new Map<string, DocNode>()
      const own = (id: string) => layers.has(id) && effectiveKey(layers.get(id)!.rec) === id
      for (const [id, node] of layers) {
        // a layer that came from another variant may find its counterpart here already
        const key = effectiveKey(node.rec)
        const free = key === id || !(own(key) || keys.has(key))
        keys.set(free ? key : id, node)
        if (!free) this.#renamed.add(node)
      }
      this.#keys = keys
    }
    return this.#keys
  }

  /** What one of its layers is called in ids and paths. */
  keyOf(layer: DocNode): string {
    return this.keys && this.#renamed.has(layer) ? layer.key : effectiveKey(layer.rec)
  }

  /**
   * The layer behind a key. A key from another component (an earlier variant, a component that was swapped)
   * finds the layer of the same name at the same place.
   */
  find(key: string): DocNode | null {
    const own = this.keys.get(key)
    if (own) return own
    let match = this.#matches.get(key)
    if (match === undefined) this.#matches.set(key, (match = this.#matchKey(key)))
    return match
  }

  /** A match goes by names and places in another component, which may have changed since. */
  get hasStaleMatches(): boolean {
    for (const [key, match] of this.#matches) if (this.#matchKey(key) !== match) return true
    return false
  }

  #matchKey(key: string): DocNode | null {
    let match: DocNode | null = null
    for (const theirs of this.shelf.keyed(key)) match ??= this.#match(theirs)
    return match
  }

  /** The layer that stands here for a layer of any component. Keys of two libraries may be equal by chance. */
  counterpart(theirs: DocNode): DocNode | null {
    const root = mainAround(theirs.parent)
    if (root === this.node) return theirs
    const own = this.keys.get(effectiveKey(theirs.rec))
    const related = root && familyOf(root) === familyOf(this.node)
    return own && (related || own.rec.name === theirs.rec.name) ? own : this.#match(theirs)
  }

  #match(theirs: DocNode): DocNode | null {
    const root = mainAround(theirs.parent)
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

  /** The collections whose modes change how it looks, nested components included. */
  get collections(): readonly string[] {
    return this.#reached.collections
  }

  /** The components that show in it, at any depth. */
  get holds(): ReadonlySet<DocNode> {
    return this.#reached.holds
  }

  get #reached() {
    if (this.#reach) return this.#reach
    const collections = new Set<string>()
    const holds = new Set<DocNode>()
    const seen = new Set<string>()
    const { shelf } = this
    const visit = (id: string) => {
      if (seen.has(id)) return
      seen.add(id)
      const variable = shelf.variable(id)
      if (variable) {
        collections.add(variable.collection)
        for (const value of variable.values.values()) if (value.kind === 'alias') visit(value.id)
        for (const ref of shelf.overridesOf(id).flatMap((override) => shelf.refs(override))) visit(ref)
        return
      }
      const style = shelf.style(id)
      if (style) for (const ref of shelf.refs(style)) visit(ref)
      const target = shelf.doc.node(id)
      if (!target || liesInItself(target)) return
      // any variant of a set may come to be shown
      for (const main of isComponentSet(target)
        ? variantsIn(target)
        : target.rec.type === 'SYMBOL'
          ? [target]
          : []) {
        if (holds.has(main)) continue
        holds.add(main)
        if (isComponentSet(main.parent)) for (const ref of shelf.refs(main.parent!)) visit(ref)
        tree(main)
      }
    }
    const tree = (node: DocNode) => {
      for (const ref of shelf.refs(node)) visit(ref)
      for (const child of node.nodes) tree(child)
    }
    const definer = definerOf(this.node)
    if (definer !== this.node) for (const ref of shelf.refs(definer)) visit(ref)
    if (!liesInItself(this.node)) tree(this.node)
    this.#reach = { collections: [...collections].sort(), holds }
    return this.#reach
  }

  /** How far around itself anything in it may look that shows what lies beneath, nested components included. */
  get backdropReach(): number {
    this.#beneath ??= Math.max(...[this.node, ...this.holds].map(reachIn))
    return this.#beneath
  }

  /** It would show more layers than anybody can work with: the instances in it stay empty. */
  get isTooLarge(): boolean {
    return this.#layers > MOST_SUBLAYERS
  }

  get #layers(): number {
    if (this.#count >= 0) return this.#count
    // components that hold each other count once
    this.#count = 0
    let count = this.keys.size
    for (const { rec } of this.keys.values()) {
      const node =
        rec.symbolData && mainOf(this.shelf.doc, idText(rec.overriddenSymbolID ?? rec.symbolData.symbolID))
      const inner = node && mainRecord(node, this.shelf.doc)
      if (inner) count += inner.isTooLarge ? inner.keys.size : inner.#layers
    }
    this.#count = count
    return count
  }

  get defs(): ReadonlyMap<string, ComponentPropDef> {
    if (!this.#defs) {
      const { componentPropDefs = [] } = familyOf(this.node).rec
      this.#defs = new Map(componentPropDefs.map((def) => [idText(def.id) ?? '', def]))
    }
    return this.#defs
  }

  /** In the component itself properties show their first values. */
  property(id: string, given: boolean, place: Place): unknown {
    const def = given ? undefined : this.defs.get(id)
    return def && initialOf(def, place)
  }

  end() {
    for (const content of this.contents.values()) content.end()
  }
}

/** The furthest that a layer or one in it looks beneath. */
function reachIn(node: DocNode): number {
  let reach = 0
  if (node.mayHave(Trait.BACKDROP)) {
    const changes = node.rec.symbolData?.symbolOverrides ?? []
    reach = Math.max(backdropReach(node), reachOfChanges(changes, node.doc))
  }
  if (node.packed && !node.hides(Trait.BACKDROP)) return reach
  return node.nodes.reduce((most, child) => Math.max(most, reachIn(child)), reach)
}

/** The same for what instances change of their layers. */
export function reachOfChanges(changes: readonly Readonly<NodeChange>[], doc: Doc): number {
  let reach = 0
  for (const { effects, styleIdForEffect } of changes) {
    // a style may have got other effects since it was applied
    const style = styleIdForEffect?.guid && shelfOf(doc).style(styleIdForEffect.guid)
    const shown = style ? style.get('effects') : effects
    if (shown) reach = Math.max(reach, reachBeneath(shown))
  }
  return reach
}

const mains = new WeakMap<Shelf, Map<DocNode, Main>>()

export function mainRecord(node: DocNode, doc: Doc): Main {
  const shelf = shelfOf(doc)
  let own = mains.get(shelf)
  if (!own) mains.set(shelf, (own = new Map()))
  let main = own.get(node)
  if (!main) own.set(node, (main = new Main(node, shelf)))
  return main
}

/** Components in which a key of another one finds a different layer now. */
export function mainsWithStaleMatches(doc: Doc): DocNode[] {
  const known = [...(mains.get(shelfOf(doc))?.values() ?? [])]
  return known.filter((main) => main.hasStaleMatches).map(({ node }) => node)
}

/** Everything worked out for a component is old. */
export function forgetMain(node: DocNode, doc: Doc) {
  const own = mains.get(shelfOf(doc))
  own?.get(node)?.end()
  own?.delete(node)
}
