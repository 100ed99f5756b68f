import {
  INHERITED_ROOT_FIELDS,
  isInheritedRootField,
  isUninheritedBinding,
} from '../../src/shared/components/overrides.ts'
import { scaleLayerFields } from '../../src/shared/look/scale-fields.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import { type DocNode, MAX_NESTING } from '../doc/node.ts'
import type { Fields, Vector } from '../layer.ts'
import { nestedModeScope } from '../variables/mode-scope.ts'
import { BindingContext, type PropertyOwner, resolveBoundFields } from '../variables/resolved-fields.ts'
import { applyOverrides, type OverriddenRecord } from './apply-overrides.ts'
import {
  type ComponentData,
  componentDataOf,
  componentSetOf,
  findComponentOrDefaultVariant,
} from './main-components.ts'
import { matchPropertyAssignments, resolvePropertyValue, variantSelectedByVariables } from './properties.ts'
import { sharedLayerRegistryOf } from './shared-layer-registry.ts'
import { SharedLayerTree } from './shared-layers.ts'

type Rec = Readonly<NodeChange>
/** The overrides stored in one instance. Each has a path that starts in the component shown by this instance. */
export type InstanceOverrides = readonly Rec[]

/**
 * Maximum nesting depth of instances whose component was swapped. Deeper instances are only shown with their original
 * component, because swaps could multiply the number of layers at every level.
 */
const MAX_SWAPPED_DEPTH = 16
const MAX_UNUSED_SIZES = 16

/** A nested instance (`source`), and the content of the component that contains it. */
export interface NestedInstance {
  content: InstanceContent
  source: DocNode
}

const NO_ROOT_FIELDS = Object.fromEntries(INHERITED_ROOT_FIELDS.map((field) => [field, undefined]))

/** Copies the fields that an instance takes from the root of its component. Absent fields are set to undefined. */
function pickInheritedRootFields(rec: Partial<NodeChange>): Partial<NodeChange> {
  // copying an object with all fields and filling it is several times as fast as adding fields one by one
  const fields: Record<string, unknown> = { ...NO_ROOT_FIELDS }
  for (const field of INHERITED_ROOT_FIELDS) {
    const value = rec[field]
    if (value !== undefined) fields[field] = value
  }
  return fields
}

/** Caches the part of a component's record that instances take over. The keys are the records. */
const rootRecords = new WeakMap<Rec, Rec>()

function inheritedRootRecordOf(node: DocNode): Rec {
  const { name } = componentSetOf(node).rec
  const known = rootRecords.get(node.rec)
  if (known && known.name === name) return known
  const rec = { ...pickInheritedRootFields(node.rec), type: 'SYMBOL', name } as const
  rootRecords.set(node.rec, rec)
  return rec
}

/** What an instance shows at any size: its component with all overrides and property values applied. */
export class InstanceContent implements PropertyOwner {
  /** The root layer of the component, with overrides applied. */
  readonly root: OverriddenRecord
  /** The instance's own visible fields, with defaults filled in. */
  readonly ownFields: Partial<Fields>
  /** The instance's own visible fields, without defaults. */
  readonly ownRecord: Partial<NodeChange>
  readonly valueContext: BindingContext
  readonly #layerTreesBySize = new Map<string, SharedLayerTree>()
  #lastLayerTree: SharedLayerTree | null = null
  readonly #overridesByLayer = new Map<DocNode, Rec[]>()
  readonly #overridesInsideInstance = new Map<DocNode, Rec[][]>()
  /** Number of instances that show this content, including nested instances. At 0, it can be freed. */
  userCount = 0
  isDiscarded = false

  constructor(
    readonly doc: Doc,
    readonly main: ComponentData,
    readonly overrideLevels: readonly InstanceOverrides[],
    readonly propertyValues: ReadonlyMap<string, unknown>,
    place: BindingContext,
    readonly scale: number,
    readonly outerMains: readonly DocNode[],
    /**
     * The nested instance that this content belongs to. Null for instances on a page, and for content that equal
     * instances share.
     */
    readonly outer: NestedInstance | null,
    /** The key under which equal instances find this content; empty if it isn't shared. */
    readonly key = '',
  ) {
    const { node } = main
    this.valueContext = new BindingContext(place.scope, this)
    let root: OverriddenRecord = { rec: inheritedRootRecordOf(node), fixed: null }
    for (const level of overrideLevels)
      for (const entry of this.#sortOverridesByLayer(level)) root = applyOverrides(root, entry)
    const bindings = root.rec.parameterConsumptionMap?.entries
    if (bindings?.some(isUninheritedBinding)) {
      const entries = bindings.filter((each) => !isUninheritedBinding(each))
      root = { ...root, rec: { ...root.rec, parameterConsumptionMap: { entries } } }
    }
    this.root = root
    this.ownRecord = this.resolveFields(root)
    this.ownFields = pickInheritedRootFields(this.ownRecord) as Partial<Fields>
  }

  property(id: string, given: boolean, place: BindingContext): unknown {
    return this.propertyValues.has(id) ? this.propertyValues.get(id) : this.main.property(id, given, place)
  }

  /** Sorts an instance's overrides by the layers to which they apply. Returns those for the component's root. */
  #sortOverridesByLayer(level: InstanceOverrides): Rec[] {
    const { main } = this
    const root: Rec[] = []
    const found: { at: DocNode; entry: Rec; rest: NonNullable<Rec['guidPath']>['guids']; exact: boolean }[] =
      []
    for (const entry of level) {
      const path = entry.guidPath?.guids ?? []
      if (
        !path.length ||
        (path.length === 1 && idText(path[0]) === main.node.key && !main.layersByKey.has(main.node.key))
      ) {
        root.push(pickRootOverrides(entry))
        continue
      }
      let i = 0
      let at = main.findLayerByKey(idText(path[0])!)
      // older documents also list plain frames in the path
      while (at && i < path.length - 1 && at.rec.type !== 'INSTANCE')
        at = main.findLayerByKey(idText(path[++i])!)
      if (at)
        found.push({ at, entry, rest: path.slice(i + 1), exact: main.layersByKey.has(idText(path[i])!) })
    }
    // sort overrides that match a layer's exact key last, as they have priority over those matched by name
    found.sort((a, b) => Number(a.exact) - Number(b.exact))
    const below = new Map<DocNode, Rec[]>()
    for (const { at, entry, rest } of found) {
      if (rest!.length) {
        const list = below.get(at)
        const shortened = { ...entry, guidPath: { guids: rest } }
        if (list) list.push(shortened)
        else below.set(at, [shortened])
        continue
      }
      const list = this.#overridesByLayer.get(at)
      if (list) list.push(entry)
      else this.#overridesByLayer.set(at, [entry])
      if (at.rec.type !== 'INSTANCE') continue
      // overrides of a nested instance's own appearance apply to the root of its component
      const look = { ...pickRootOverrides(entry), guidPath: { guids: [] } }
      const inside = below.get(at)
      if (inside) inside.push(look)
      else below.set(at, [look])
    }
    for (const [at, entries] of below) {
      const list = this.#overridesInsideInstance.get(at)
      if (list) list.push(entries)
      else this.#overridesInsideInstance.set(at, [entries])
    }
    return root
  }

  /** Returns a layer of the component with its overrides, applied from the innermost instance to the outermost. */
  recordWithOverrides(componentLayer: DocNode): OverriddenRecord {
    let merged: OverriddenRecord = { rec: componentLayer.rec, fixed: null }
    for (const entry of this.#overridesByLayer.get(componentLayer) ?? [])
      merged = applyOverrides(merged, entry)
    return merged
  }

  /** Returns the overrides that apply to layers inside a nested instance. */
  overridesInside(source: DocNode): readonly InstanceOverrides[] {
    return this.#overridesInsideInstance.get(source) ?? []
  }

  /** Returns the fields that a layer shows, with variables, styles and property values applied. */
  resolveFields({ rec, fixed }: OverriddenRecord, valueContext = this.valueContext): Partial<NodeChange> {
    const patch = resolveBoundFields(rec, valueContext, fixed)
    const shown = patch ? { ...rec, ...patch } : rec
    if (this.scale === 1) return shown
    const scaled = scaleLayerFields(shown, this.scale, true)
    // `scaled` only contains the fields that depend on the scale
    return { ...shown, ...scaled }
  }

  /** The size of the component's root, before layout. */
  get size(): Vector {
    return this.ownFields.size!
  }

  /**
   * The animation delays of this content and of the instances around it, outermost first. Empty while no animation is
   * shown.
   */
  animationDelays = ''
  readonly #animatedCopies = new Map<string, InstanceContent>()

  /** Returns a copy of the content for an animation with these delays. Instances with equal delays share one copy. */
  withAnimationDelays(delays: string): InstanceContent {
    if (!delays) return this
    let content = this.#animatedCopies.get(delays)
    if (!content) {
      const { doc, main, overrideLevels, propertyValues, valueContext, scale, outerMains, outer, key } = this
      content = new InstanceContent(
        doc,
        main,
        overrideLevels,
        propertyValues,
        valueContext,
        scale,
        outerMains,
        outer,
        key,
      )
      content.animationDelays = delays
      this.#animatedCopies.set(delays, content)
    }
    return content
  }

  discardAnimatedCopies() {
    for (const content of this.#animatedCopies.values()) content.discard()
    this.#animatedCopies.clear()
  }

  /** Whether the layers were already laid out for this size. */
  hasLayoutFor({ x, y }: Vector): boolean {
    return this.#layerTreesBySize.has(`${x} ${y}`)
  }

  layersAtSize(size: Vector): SharedLayerTree {
    // fast path: most instances have the same size as the one before
    let layerTree = this.#lastLayerTree
    if (
      layerTree?.root.laid.size.x !== size.x ||
      layerTree.root.laid.size.y !== size.y ||
      layerTree.isDiscarded
    )
      this.#lastLayerTree = layerTree =
        this.#layerTreesBySize.get(`${size.x} ${size.y}`) ?? this.#createLayersAtSize(size)
    layerTree.isUsed = true
    return layerTree
  }

  #createLayersAtSize(size: Vector): SharedLayerTree {
    // resizing an instance creates new layers for each size in between, so discard the oldest
    if (this.#layerTreesBySize.size >= MAX_UNUSED_SIZES + 2 * this.userCount)
      this.#layerTreesBySize.values().next().value!.discard()
    const layerTree = this.#unlaidLayerTree ?? new SharedLayerTree(this)
    this.#unlaidLayerTree = null
    this.#layerTreesBySize.set(`${size.x} ${size.y}`, layerTree)
    layerTree.layOut(size)
    return layerTree
  }

  /** Layers that were created only to measure the content, so they have no layout. */
  #unlaidLayerTree: SharedLayerTree | null = null
  /** Returns the content's layers at any size, to measure them. Creates them if there are none. */
  get layerTreeForMeasuring(): SharedLayerTree {
    const laid = this.#layerTreesBySize.values().next().value
    if (laid) return laid
    this.#unlaidLayerTree ??= new SharedLayerTree(this)
    return this.#unlaidLayerTree
  }
  readonly naturalHeights = new Map<number, number>()
  naturalWidth = -1

  addUser() {
    this.userCount++
  }

  removeUser() {
    if (--this.userCount === 0) sharedLayerRegistryOf(this.doc).idle.add(this)
  }

  forgetLayers(layerTree: SharedLayerTree) {
    if (this.#unlaidLayerTree === layerTree) this.#unlaidLayerTree = null
    if (this.#lastLayerTree === layerTree) this.#lastLayerTree = null
    const { x, y } = layerTree.root.laid.size
    if (this.#layerTreesBySize.get(`${x} ${y}`) === layerTree) this.#layerTreesBySize.delete(`${x} ${y}`)
  }

  discard() {
    this.isDiscarded = true
    this.discardAnimatedCopies()
    if (this.main.contents.get(this.key) === this) this.main.contents.delete(this.key)
    for (const layerTree of [...this.#layerTreesBySize.values(), this.#unlaidLayerTree]) layerTree?.discard()
    this.#layerTreesBySize.clear()
  }
}

function pickRootOverrides(entry: Rec): Rec {
  const part: Record<string, unknown> = {}
  for (const field in entry) if (isInheritedRootField(field)) part[field] = entry[field as keyof NodeChange]
  return part as Rec
}

export interface ResolvedInstance {
  content: InstanceContent | null
  /** Values from variable bindings of the instance itself. */
  own: Partial<NodeChange> | null
}

function isNestedTooDeeply(
  doc: Doc,
  node: DocNode,
  { length }: readonly DocNode[],
  outer: NestedInstance | null,
): boolean {
  if (length < MAX_SWAPPED_DEPTH) return false
  if (length >= MAX_NESTING || !outer) return true
  const { overriddenSymbolID, symbolData } = outer.source.rec
  return node !== findComponentOrDefaultVariant(doc, idText(overriddenSymbolID ?? symbolData?.symbolID))
}

/**
 * Finds or creates the content of an instance. Instances of one component without overrides share their content if
 * their property values and variable modes are equal.
 */
export function resolveInstance(
  doc: Doc,
  { rec, fixed }: OverriddenRecord,
  valueContext: BindingContext,
  outerMains: readonly DocNode[],
  outer: NestedInstance | null = null,
): ResolvedInstance {
  const entries = rec.parameterConsumptionMap?.entries?.filter(
    (each) => isUninheritedBinding(each) && each.variableData,
  )
  const own = entries?.length
    ? resolveBoundFields(
        { parameterConsumptionMap: { entries }, transform: rec.transform, size: rec.size },
        valueContext,
        fixed,
      )
    : null
  const named = own?.overriddenSymbolID ?? rec.overriddenSymbolID ?? rec.symbolData?.symbolID
  if (named && !doc.node(named)) doc.noteMissing(named)
  let node = findComponentOrDefaultVariant(doc, idText(named))
  if (node) node = variantSelectedByVariables(node, rec.componentPropAssignments, valueContext)
  // stop if a component is nested in itself, which only damaged files or concurrent edits can cause
  if (
    !node ||
    outerMains.includes(node) ||
    outer?.content.main.isTooLarge ||
    isNestedTooDeeply(doc, node, outerMains, outer)
  )
    return { content: null, own }
  const main = componentDataOf(node, doc)
  const assigned = new Map<string, unknown>()
  for (const [id, assignment] of matchPropertyAssignments(main, rec.componentPropAssignments)) {
    const value = resolvePropertyValue(main.propertyDefs.get(id)!, assignment, valueContext)
    if (value !== undefined) assigned.set(id, value)
  }
  const scope = nestedModeScope(
    nestedModeScope(valueContext.scope, node.rec.variableModeBySetMap),
    rec.variableModeBySetMap,
  )
  const scale = rec.symbolData?.uniformScaleFactor ?? 1
  const overrides = rec.symbolData?.symbolOverrides
  const below = outer?.content.overridesInside(outer.source) ?? []
  const levels = overrides?.length ? [overrides, ...below] : below
  const inside = new BindingContext(scope)
  const make = (key?: string) =>
    new InstanceContent(
      doc,
      main,
      levels,
      assigned,
      inside,
      scale,
      [...outerMains, node],
      key ? null : outer,
      key,
    )
  const expansion = (content: InstanceContent): ResolvedInstance => {
    if (!entries?.length) return { content, own }
    const bindings = [...(content.ownRecord.parameterConsumptionMap?.entries ?? []), ...entries]
    return { content, own: { ...own, parameterConsumptionMap: { entries: bindings } } }
  }
  // content with filled slots can't be shared, as the layers in a slot belong to one instance
  const fills = [...assigned.keys()].some((id) => main.propertyDefs.get(id)?.type === 'SLOT')
  if (levels.length || fills) return expansion(make())
  // outer components only matter for the key if this content could contain one of them again
  const shown = [main]
  // components selected by property values are part of the key, as the main component isn't notified of their changes
  for (const [id, value] of assigned) {
    const other =
      main.propertyDefs.get(id)?.type === 'INSTANCE_SWAP' && findComponentOrDefaultVariant(doc, String(value))
    if (other) shown.push(componentDataOf(other, doc))
  }
  const circle = outerMains.filter((each) =>
    shown.some(({ node, nestedComponents }) => node === each || nestedComponents.has(each)),
  )
  const modes = shown.flatMap(({ collections }) => collections).map((id) => scope.chosenMode(id))
  const key = JSON.stringify([
    scale,
    [...assigned].sort(),
    shown.map(({ serial }) => serial),
    circle.map((each) => each.key),
    modes.map((choice) => choice && [choice.mode, choice.through.id]),
  ])
  if (!main.contents.has(key)) main.contents.set(key, make(key))
  return expansion(main.contents.get(key)!)
}

/**
 * Returns the content of an instance that isn't inside a component. Most of these have no overrides or values, and so
 * share one cached result per component.
 */
export function resolveTopInstance(doc: Doc, rec: Rec, valueContext: BindingContext): ResolvedInstance {
  const { symbolID, symbolOverrides, uniformScaleFactor } = rec.symbolData ?? {}
  const hasOwnSettings =
    symbolOverrides?.length ||
    uniformScaleFactor ||
    rec.componentPropAssignments ||
    rec.overriddenSymbolID ||
    rec.parameterConsumptionMap ||
    rec.variableModeBySetMap
  const node = hasOwnSettings ? null : doc.node(symbolID)
  const main = node?.rec.type === 'SYMBOL' ? componentDataOf(node, doc) : null
  const { scope } = valueContext
  const last = main?.lastPlainInstance
  if (
    last?.scope === scope &&
    last.version === scope.registry.version &&
    !last.expansion.content?.isDiscarded
  )
    return last.expansion
  const expansion = resolveInstance(doc, { rec, fixed: null }, valueContext, [])
  if (main) main.lastPlainInstance = { scope, version: scope.registry.version, expansion }
  return expansion
}
