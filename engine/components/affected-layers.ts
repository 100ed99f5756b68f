import { deepEqual } from '../../src/shared/document/index.ts'
import { isAnimationNode, isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { guidKey, type VariableField } from '../../src/shared/schema/index.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { FIELDS_BY_PROPERTY } from '../../src/shared/variables/fields.ts'
import { chosenModes, toCollectionRecord, variableIdOfBinding } from '../../src/shared/variables/records.ts'
import type { Doc } from '../doc/doc.ts'
import { changedFieldGroups, FieldEffect, fieldEffectOf } from '../doc/field-groups.ts'
import { isInComponentOrInstance } from '../doc/layer-tree.ts'
import { type DocNode, MAX_ANCESTORS } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { ChangeLog, NodeChangeLog, VisibleArea } from '../hooks.ts'
import type { NodeChange } from '../layer.ts'
import { rememberSizeBoundToVariable } from '../layout/store-layout.ts'
import { internalPageOf } from '../variables/asset-lists.ts'
import { assetReferencesOf, propertyReference } from '../variables/asset-references.ts'
import { type AssetRegistry, assetRegistryOf } from '../variables/asset-registry.ts'
import {
  closestComponent,
  componentsWithStaleMatches,
  discardComponentData,
  propertyOwnerOf,
  variantsIn,
} from './main-components.ts'
import { markChangedOrPostpone, reportSlotContentChanges } from './postponed-updates.ts'
import { discardInstanceContent, isSelfContained } from './visible-values.ts'

const ALL_GROUPS = 255
/**
 * The field groups that a number, text or boolean variable can change: all except a layer's stored position and its
 * place in the layer tree.
 */
const VARIABLE_GROUPS = ALL_GROUPS & ~FieldGroup.GEOMETRY & ~FieldGroup.COMPONENT

const groupsChangedByVariable = ({ rec }: DocNode) =>
  rec.variableResolvedType === 'COLOR' ? FieldGroup.COLORS : VARIABLE_GROUPS

/**
 * Returns the field groups that a variable can change on a layer. For an instance, these include the component, as the
 * variable may select its variant.
 */
const groupsChangedOnLayer = ({ rec }: DocNode, groups: number) =>
  groups === VARIABLE_GROUPS && rec.type === 'INSTANCE' ? groups | FieldGroup.COMPONENT : groups

/** The field groups that don't affect layout. If only these change, layers are repainted without a new layout. */
const PAINTED_GROUPS = FieldGroup.SHAPE | FieldGroup.COLORS

/** Whether a variable that is bound to this field can only affect how the layer is painted, and not its layout. */
const isOnlyPainted = (field: VariableField | undefined) =>
  !!field &&
  !!FIELDS_BY_PROPERTY[field]?.every((each) => !(fieldEffectOf(each) & FieldEffect.GROUPS & ~PAINTED_GROUPS))

/**
 * Returns a layer's record without the bindings that only affect painting. In an instance, they are removed from the
 * overrides too.
 */
function withoutPaintBindings(rec: Readonly<NodeChange>): Readonly<NodeChange> {
  const { parameterConsumptionMap, symbolData } = rec
  const overrides = symbolData?.symbolOverrides
  if (!parameterConsumptionMap && !overrides) return rec
  const entries = parameterConsumptionMap?.entries?.filter(
    ({ variableField }) => !isOnlyPainted(variableField),
  )
  return {
    ...rec,
    parameterConsumptionMap: { entries },
    ...(overrides && { symbolData: { ...symbolData, symbolOverrides: overrides.map(withoutPaintBindings) } }),
  }
}

/** Returns the field groups of a layer that may change with the value of a variable. */
function affectedFieldGroups(variable: DocNode, boundNode: DocNode): number {
  const groups = groupsChangedByVariable(variable)
  if (groups !== VARIABLE_GROUPS) return groups
  const needsLayout = assetReferencesOf(withoutPaintBindings(boundNode.rec)).includes(variable.key)
  return needsLayout ? groupsChangedOnLayer(boundNode, groups) : PAINTED_GROUPS
}

/** Fields of a component that its instances don't inherit. Changing them doesn't affect any instance. */
const OWN_COMPONENT_FIELDS = new Set([
  'transform',
  'parentIndex',
  'visible',
  'locked',
  'editInfo',
  'pluginData',
  'pluginRelaunchData',
  'exportSettings',
  'sectionStatusInfo',
  'annotations',
  'annotationMeasurements',
  'description',
  'key',
  'version',
  'publishedVersion',
  'horizontalConstraint',
  'verticalConstraint',
  'isSoftDeleted',
  'libraryMoveInfo',
])

/**
 * Finds all layers that look different after some records were changed. These are the users of changed variables and
 * styles, the instances of changed components, and in turn all layers that depend on them.
 */
class AffectedLayers {
  readonly #told = new Map<DocNode, number>()
  readonly #mains = new Map<DocNode, number>()

  constructor(
    readonly doc: Doc,
    readonly registry: AssetRegistry,
    readonly view: VisibleArea | null,
    readonly onlyColors: boolean,
  ) {}

  /** Reports that a layer looks different, and does the same for all layers that depend on it. */
  markAffected(node: DocNode, fieldGroups: number) {
    const told = this.#told.get(node)
    if (told !== undefined && (told & fieldGroups) === fieldGroups) return
    this.#told.set(node, (told ?? 0) | fieldGroups)
    rememberSizeBoundToVariable(this.doc, node)
    discardInstanceContent(node)
    if (node.rec.type === 'INSTANCE') markChangedOrPostpone(node, fieldGroups, this.view)
    else if (this.onlyColors) this.doc.markRecolored(node)
    else this.doc.markChanged(node, fieldGroups)
    this.markDependentsOf(node, fieldGroups)
  }

  /** Reports all layers that look different because a node was changed, but not the node itself. */
  markDependentsOf(node: DocNode, fieldGroups: number) {
    const { rec, key } = node
    const { registry } = this
    if (rec.type === 'VARIABLE') {
      for (const user of registry.nodesUsing(key)) this.markAffected(user, affectedFieldGroups(node, user))
      return
    }
    if (rec.type === 'VARIABLE_SET') {
      for (const user of registry.nodesUsing(key))
        if (user.rec.type === 'VARIABLE' || user.rec.type === 'VARIABLE_SET')
          this.markAffected(user, VARIABLE_GROUPS)
      // a collection can extend another one and override its variables, so layers that use the other one are affected
      // too
      const extended = this.doc.node(toCollectionRecord(rec).parent)
      if (extended) this.markAffected(extended, VARIABLE_GROUPS)
      return
    }
    if (rec.type === 'VARIABLE_OVERRIDE') {
      const variable = this.doc.node(rec.overriddenVariableId?.guid)
      if (variable) this.markAffected(variable, VARIABLE_GROUPS)
      return
    }
    if (isStyleNode(rec)) for (const user of registry.nodesUsing(key)) this.markAffected(user, fieldGroups)
    // the default value of a property may be bound to a variable
    if (rec.componentPropDefs?.some(({ varValue }) => variableIdOfBinding(varValue)))
      this.markPropertyBoundLayers(node, fieldGroups)
    if (isComponentSet(node)) {
      for (const variant of variantsIn(node)) this.markComponentUsers(variant, fieldGroups)
      for (const user of registry.nodesUsing(key)) this.markAffected(user, fieldGroups)
    }
    // update all components that contain the node, as a component can be stored inside another one
    let instance: DocNode | null = null
    let up: DocNode | null = node
    for (let depth = 0; up && depth < MAX_ANCESTORS; depth++, up = up.parent) {
      if (up.type === 'SYMBOL') this.markComponentUsers(up, fieldGroups)
      if (up.type === 'INSTANCE' && up !== node) instance ??= up
    }
    // if the node fills a slot, it is also part of what the instance shows
    if (!instance || !node.page) return
    discardInstanceContent(instance)
    this.markAffected(instance, fieldGroups)
  }

  markComponentUsers(changedComponent: DocNode, fieldGroups: number) {
    const seen = this.#mains.get(changedComponent) ?? 0
    if ((seen & fieldGroups) === fieldGroups && this.#mains.has(changedComponent)) return
    this.#mains.set(changedComponent, seen | fieldGroups)
    discardComponentData(changedComponent, this.doc)
    const { components } = this.doc.changes
    components.add(changedComponent)
    // a new size in the component can change the size of its instances, so they need a new layout
    const shown = fieldGroups & FieldGroup.GEOMETRY ? fieldGroups | FieldGroup.LAYOUT : fieldGroups
    for (const user of this.registry.nodesUsing(changedComponent.key)) {
      if (user.rec.type === 'INSTANCE') components.add(user)
      this.markAffected(user, shown)
      // if the component is the default value of a property, the layers that use the property show it
      if (user.rec.componentPropDefs?.some(({ initialValue }) => initialValue?.guidValue))
        this.markPropertyBoundLayers(user, shown)
    }
    const definer = propertyOwnerOf(changedComponent)
    if (definer === changedComponent) return
    // an instance that refers to the component set shows its default variant
    for (const user of this.registry.nodesUsing(definer.key))
      if (user !== changedComponent) this.markAffected(user, fieldGroups)
    // a variable may select this variant for an instance that refers to another one
    for (const { id, type } of definer.rec.componentPropDefs ?? [])
      if (id && type === 'VARIANT')
        for (const user of this.registry.nodesUsing(propertyReference(guidKey(id))))
          this.markAffected(user, shown)
  }

  /**
   * Reports the layers inside `top` that use variables of the given collections, because different modes of these
   * collections now apply there.
   */
  markLayersUsingModes(top: DocNode, collections: ReadonlySet<string>) {
    const seen = new Map<DocNode, number>()
    const isNew = (node: DocNode, groups: number) => {
      const known = seen.get(node) ?? 0
      seen.set(node, known | groups)
      return (known & groups) !== groups
    }
    const visit = (asset: DocNode | null, groups: number) => {
      if (!asset || !isNew(asset, groups)) return
      for (const user of this.registry.nodesUsing(asset.key)) {
        const { rec } = user
        if (rec.type === 'VARIABLE' || isStyleNode(rec)) visit(user, groups)
        else if (rec.type === 'VARIABLE_OVERRIDE')
          visit(this.doc.node(rec.overriddenVariableId?.guid), groups)
        else if (isInside(user, top)) this.markAffected(user, groupsChangedOnLayer(user, groups))
        const main = closestComponent(user)
        visit(main, groups)
        visit(main && propertyOwnerOf(main), groups)
        if (isComponentSet(user)) for (const variant of variantsIn(user)) visit(variant, groups)
      }
    }
    for (const id of collections)
      for (const base of this.registry.collectionWithParents(id))
        for (const user of this.registry.nodesUsing(base.id))
          if (user.rec.type === 'VARIABLE') visit(user, groupsChangedByVariable(user))
  }

  /** Reports all layers that show default values of a component's properties, after the properties were changed. */
  markPropertyUsers(propertyOwner: DocNode) {
    this.markPropertyBoundLayers(propertyOwner)
    if (!isComponentSet(propertyOwner)) return
    // deleted variants that instances still show use the properties of their former set
    for (const main of internalPageOf(this.doc)?.nodes ?? []) {
      if (!main.rec.isSoftDeleted || !main.rec.variantPropSpecs?.length) continue
      this.markComponentUsers(main, VARIABLE_GROUPS)
      this.markPropertyBoundLayers(main)
    }
  }

  /** Reports `node` and the layers inside it that are bound to a property of their component. */
  markPropertyBoundLayers(node: DocNode, fieldGroups = VARIABLE_GROUPS) {
    // a node that isn't on any page can be its own ancestor, which would make this recursion endless
    if (!node.page) return
    const { parameterConsumptionMap, componentPropAssignments } = node.rec
    if (
      parameterConsumptionMap?.entries?.some(({ variableData }) => variableData?.value?.propRefValue) ||
      componentPropAssignments?.some(({ varValue }) => varValue?.value?.propRefValue)
    )
      this.markAffected(node, fieldGroups)
    for (const child of node.nodes) this.markPropertyBoundLayers(child, fieldGroups)
  }

  /**
   * Reports the layers of a moved subtree that use variables, because other modes may apply to them at their new
   * position.
   */
  markAssetUsersIn(top: DocNode) {
    if (!this.registry.nodesWithModes.size || !top.page) return
    const visit = (node: DocNode) => {
      if (this.registry.refs(node).length) this.markAffected(node, VARIABLE_GROUPS)
      for (const child of node.nodes) visit(child)
    }
    visit(top)
  }
}

function isInside(node: DocNode, ancestor: DocNode): boolean {
  let up: DocNode | null = node
  for (let depth = 0; up && depth < MAX_ANCESTORS; depth++) {
    if (up === ancestor) return true
    up = up.parent
  }
  return false
}

/**
 * Updates the instances of components that contain these texts. The texts must be measured again because their font was
 * loaded.
 */
export function updateInstancesOfTexts(doc: Doc, texts: Iterable<DocNode>) {
  const spread = new AffectedLayers(doc, assetRegistryOf(doc), null, false)
  for (const text of texts) spread.markDependentsOf(text, FieldGroup.TEXT | FieldGroup.LAYOUT)
}

/**
 * Updates the document's registry after some records were changed, and reports all layers that look different because
 * of that.
 */
export function propagateRecordChanges(doc: Doc, changes: ChangeLog, view: VisibleArea | null) {
  const registry = assetRegistryOf(doc)
  const told = doc.changes
  changes.forEach((notes, node) => {
    if ('stackMode' in notes.before || 'type' in notes.before) recomputeInstanceSizes(node)
    if (affectsNoOtherLayer(node, notes)) return
    const { created, removed, before } = notes
    registry.handleNodeChange(node, created || removed ? null : before, !!removed)
    if (created || removed || !changesOnlyPosition(before)) discardInstanceContent(node)
    const { type } = node.rec
    if (type === 'VARIABLE' || type === 'VARIABLE_SET' || type === 'VARIABLE_OVERRIDE') {
      registry.version++
      told.variables = true
    }
    if (isStyleNode(node.rec)) told.styles = true
  })
  const spread = new AffectedLayers(
    doc,
    registry,
    view,
    changes.size === 1 && [...changes].every(changesOnlyStyleColors),
  )
  doc.latest.spread = spread
  let rearranged = false
  changes.forEach((notes, node) => {
    // animations in a component don't change which layers its instances show
    if (affectsNoOtherLayer(node, notes) || isAnimationNode(node.type)) return
    const { created, removed, before } = notes
    const moved = created || removed || 'parentIndex' in before
    // overrides that come from another component are matched to layers by name and position, so they must be matched
    // again if the layers of a component have changed
    rearranged ||= 'type' in before || 'layerKey' in before
    rearranged ||= (moved || 'name' in before) && (!!node.rec.layerKey || !!closestComponent(node))
    const groups =
      created || removed
        ? ALL_GROUPS
        : changedFieldGroups(before, node.rec) | (moved ? FieldGroup.COMPONENT : 0)
    if (node.rec.type === 'INSTANCE' && !removed) {
      reportSlotContentChanges(node, groups)
      if (moved || groups & FieldGroup.COMPONENT) {
        told.components.add(node)
        if (node.page) told.parents.add(node)
      }
    }
    if (created || removed || node.type !== 'SYMBOL' || !isHiddenFromInstances(before))
      spread.markDependentsOf(node, groups)
    else if (node.parent) spread.markDependentsOf(node.parent, groups)
    if (moved) {
      // use the parent that a moved or removed layer had before
      const old = (before.parentIndex ?? (removed ? node.rec.parentIndex : undefined))?.guid
      const parent = doc.node(old)
      if (parent) spread.markDependentsOf(parent, ALL_GROUPS)
      rearranged ||= !!closestComponent(parent)
      if (parent?.type === 'INSTANCE') spread.markAffected(parent, ALL_GROUPS)
      if (!created && !removed) spread.markAssetUsersIn(node)
      if (!removed && parent !== node.parent && closestComponent(parent) !== closestComponent(node.parent))
        spread.markPropertyBoundLayers(node)
    }
    if (
      'componentPropDefs' in before ||
      ('name' in before && isComponentSet(node)) ||
      (moved && !removed && node.rec.type === 'SYMBOL')
    ) {
      spread.markDependentsOf(node, VARIABLE_GROUPS)
      spread.markPropertyUsers(node)
    }
    if ('variableModeBySetMap' in before)
      spread.markLayersUsingModes(
        node,
        new Set([...collectionsWithMode(before), ...collectionsWithMode(node.rec)]),
      )
  })
  if (rearranged)
    for (const main of componentsWithStaleMatches(doc)) spread.markComponentUsers(main, ALL_GROUPS)
}

/**
 * Requests new sizes for the instances in a frame after the frame's type or layout mode has changed. Constraints, for
 * example, only resize them in a frame without auto layout.
 */
function recomputeInstanceSizes({ doc, nodes }: DocNode) {
  for (const child of nodes) if (child.type === 'INSTANCE') doc.markChanged(child, FieldGroup.GEOMETRY)
}

/**
 * Whether a change affects no other layer. This is true, for example, of moving a layer that isn't part of a component.
 */
function affectsNoOtherLayer(node: DocNode, { created, removed, before }: NodeChangeLog): boolean {
  if (created || removed || !isSelfContained(node)) return false
  let some = false
  for (const field in before) {
    if (fieldEffectOf(field) & FieldEffect.SHARED) return false
    some = true
  }
  // an empty change is a request to recompute everything about the layer, which may affect other layers
  return some && !isInComponentOrInstance(node)
}

/**
 * Whether a change only affects the colours in a style's paints. This happens often while the user drags in the colour
 * picker.
 */
function changesOnlyStyleColors([node, { created, removed, before }]: [DocNode, NodeChangeLog]): boolean {
  const { rec } = node
  const { fillPaints, editInfo, ...others } = before
  if (created || removed || !fillPaints || Object.keys(others).length || !isStyleNode(rec)) return false
  const colorless = (paints: typeof fillPaints = []) => paints.map(({ color, ...rest }) => rest)
  return deepEqual(colorless(fillPaints), colorless(rec.fillPaints))
}

const POSITION_FIELDS = new Set(['transform', 'size', 'editInfo'])
const changesOnlyPosition = (before: object) => changesOnly(POSITION_FIELDS, before)
/** Whether all changed fields are ones that instances don't inherit from their component. */
const isHiddenFromInstances = (before: object) => changesOnly(OWN_COMPONENT_FIELDS, before)

/**
 * Whether all changed fields are in `fields`. Returns false if there are none, because an empty change requests that
 * everything about the layer is computed again.
 */
function changesOnly(fields: ReadonlySet<string>, previousValues: object): boolean {
  let some = false
  for (const field in previousValues) {
    if (!fields.has(field)) return false
    some = true
  }
  return some
}

const collectionsWithMode = (rec: Partial<NodeChange>) => chosenModes(rec).keys()
