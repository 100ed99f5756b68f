import { sameValue } from '../../src/shared/document/index.ts'
import { isComponentSet, isMotion } from '../../src/shared/document/kinds.ts'
import { guidKey, type VariableField } from '../../src/shared/schema/index.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { FIELDS_OF } from '../../src/shared/variables/fields.ts'
import { boundVariable, explicitModes, readCollection } from '../../src/shared/variables/records.ts'
import type { Doc } from '../doc/doc.ts'
import { groupsOf, Meaning, meaningOf } from '../doc/groups.ts'
import { inComponent } from '../doc/layers.ts'
import { type DocNode, MAX_DEPTH } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { GestureView, NodeTrace, Notes } from '../hooks.ts'
import type { NodeChange } from '../layer.ts'
import { openSpace } from '../layout/store.ts'
import { internalCanvas } from '../variables/lists.ts'
import { assetRefs, propertyRef } from '../variables/refs.ts'
import { type Shelf, shelfOf } from '../variables/shelf.ts'
import { forgetInstance, standsAlone } from './instances.ts'
import { touchFillings, touchInstance } from './later.ts'
import { definerOf, forgetMain, mainAround, mainsWithStaleMatches, variantsIn } from './mains.ts'

const ALL = 255
/** What follows a number, a text or a truth value may change all but the recorded place and the layers there are. */
const VALUES = ALL & ~FieldGroup.GEOMETRY & ~FieldGroup.COMPONENT

const drivenBy = ({ rec }: DocNode) => (rec.variableResolvedType === 'COLOR' ? FieldGroup.COLORS : VALUES)

/** A variable may pick the variant that an instance shows. */
const groupsFor = ({ rec }: DocNode, groups: number) =>
  groups === VALUES && rec.type === 'INSTANCE' ? groups | FieldGroup.COMPONENT : groups

/** The field groups that layout doesn't read. After a change in these alone, layers are only painted again. */
const PAINTED_GROUPS = FieldGroup.SHAPE | FieldGroup.COLORS

/** Whether a field that is bound to a variable changes no layout. */
const isOnlyPainted = (field: VariableField | undefined) =>
  !!field && !!FIELDS_OF[field]?.every((each) => !(meaningOf(each) & Meaning.GROUPS & ~PAINTED_GROUPS))

/** Returns a layer's record without its bindings that change no layout, also in the overrides of an instance. */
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
function groupsInUser(variable: DocNode, user: DocNode): number {
  const groups = drivenBy(variable)
  if (groups !== VALUES) return groups
  const needsLayout = assetRefs(withoutPaintBindings(user.rec)).includes(variable.key)
  return needsLayout ? groupsFor(user, groups) : PAINTED_GROUPS
}

/** Changes of a component's own layer that its instances don't show. */
const OWN = new Set([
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
 * Finds every layer that looks different after some records changed: users of variables and styles, instances of
 * components, and all that follows from those.
 */
class Spread {
  readonly #told = new Map<DocNode, number>()
  readonly #mains = new Map<DocNode, number>()

  constructor(
    readonly doc: Doc,
    readonly shelf: Shelf,
    readonly view: GestureView | null,
    readonly onlyColors: boolean,
  ) {}

  /** This layer shows something else now. */
  reach(node: DocNode, groups: number) {
    const told = this.#told.get(node)
    if (told !== undefined && (told & groups) === groups) return
    this.#told.set(node, (told ?? 0) | groups)
    openSpace(this.doc, node)
    forgetInstance(node)
    if (node.rec.type === 'INSTANCE') touchInstance(node, groups, this.view)
    else if (this.onlyColors) this.doc.recolor(node)
    else this.doc.touch(node, groups)
    this.follow(node, groups)
  }

  /** What follows from a changed node, itself left out. */
  follow(node: DocNode, groups: number) {
    const { rec, key } = node
    const { shelf } = this
    if (rec.type === 'VARIABLE') {
      for (const user of shelf.users(key)) this.reach(user, groupsInUser(node, user))
      return
    }
    if (rec.type === 'VARIABLE_SET') {
      for (const user of shelf.users(key))
        if (user.rec.type === 'VARIABLE' || user.rec.type === 'VARIABLE_SET') this.reach(user, VALUES)
      // an extension gives values to the variables of what it extends
      const extended = this.doc.node(readCollection(rec).parent)
      if (extended) this.reach(extended, VALUES)
      return
    }
    if (rec.type === 'VARIABLE_OVERRIDE') {
      const variable = this.doc.node(rec.overriddenVariableId?.guid)
      if (variable) this.reach(variable, VALUES)
      return
    }
    if (isStyleNode(rec)) for (const user of shelf.users(key)) this.reach(user, groups)
    // a variable may give a property its first value
    if (rec.componentPropDefs?.some(({ varValue }) => boundVariable(varValue))) this.bound(node, groups)
    if (isComponentSet(node)) {
      for (const variant of variantsIn(node)) this.main(variant, groups)
      for (const user of shelf.users(key)) this.reach(user, groups)
    }
    // a component that was put into another shows there too
    let instance: DocNode | null = null
    let up: DocNode | null = node
    for (let depth = 0; up && depth < MAX_DEPTH; depth++, up = up.parent) {
      if (up.type === 'SYMBOL') this.main(up, groups)
      if (up.type === 'INSTANCE' && up !== node) instance ??= up
    }
    // layers in a slot are part of what the instance around shows
    if (!instance || !node.page) return
    forgetInstance(instance)
    this.reach(instance, groups)
  }

  main(main: DocNode, groups: number) {
    const seen = this.#mains.get(main) ?? 0
    if ((seen & groups) === groups && this.#mains.has(main)) return
    this.#mains.set(main, seen | groups)
    forgetMain(main, this.doc)
    const { components } = this.doc.changes
    components.add(main)
    // an instance whose component has other sizes inside hasn't just been moved
    const shown = groups & FieldGroup.GEOMETRY ? groups | FieldGroup.LAYOUT : groups
    for (const user of this.shelf.users(main.key)) {
      if (user.rec.type === 'INSTANCE') components.add(user)
      this.reach(user, shown)
      // where it is a property's first value, the instances that go by that show it
      if (user.rec.componentPropDefs?.some(({ initialValue }) => initialValue?.guidValue))
        this.bound(user, shown)
    }
    const definer = definerOf(main)
    if (definer === main) return
    // a set stands for its first variant
    for (const user of this.shelf.users(definer.key)) if (user !== main) this.reach(user, groups)
    // instances that name another variant show this one when a variable says so
    for (const { id, type } of definer.rec.componentPropDefs ?? [])
      if (id && type === 'VARIANT')
        for (const user of this.shelf.users(propertyRef(guidKey(id)))) this.reach(user, shown)
  }

  /** Another mode counts below a layer: whatever uses one of those collections there follows. */
  modes(top: DocNode, collections: ReadonlySet<string>) {
    const seen = new Map<DocNode, number>()
    const isNew = (node: DocNode, groups: number) => {
      const known = seen.get(node) ?? 0
      seen.set(node, known | groups)
      return (known & groups) !== groups
    }
    const visit = (asset: DocNode | null, groups: number) => {
      if (!asset || !isNew(asset, groups)) return
      for (const user of this.shelf.users(asset.key)) {
        const { rec } = user
        if (rec.type === 'VARIABLE' || isStyleNode(rec)) visit(user, groups)
        else if (rec.type === 'VARIABLE_OVERRIDE')
          visit(this.doc.node(rec.overriddenVariableId?.guid), groups)
        else if (isBelow(user, top)) this.reach(user, groupsFor(user, groups))
        const main = mainAround(user)
        visit(main, groups)
        visit(main && definerOf(main), groups)
        if (isComponentSet(user)) for (const variant of variantsIn(user)) visit(variant, groups)
      }
    }
    for (const id of collections)
      for (const base of this.shelf.lineage(id))
        for (const user of this.shelf.users(base.id))
          if (user.rec.type === 'VARIABLE') visit(user, drivenBy(user))
  }

  /** Layers of a component show its properties' first values: those changed, or others count now. */
  properties(definer: DocNode) {
    this.bound(definer)
    if (!isComponentSet(definer)) return
    // a deleted variant that still shows goes by its set's properties
    for (const main of internalCanvas(this.doc)?.nodes ?? []) {
      if (!main.rec.isSoftDeleted || !main.rec.variantPropSpecs?.length) continue
      this.main(main, VALUES)
      this.bound(main)
    }
  }

  /** Layers from here down that go by a property of the component around. */
  bound(node: DocNode, groups = VALUES) {
    // what lies on no page may lie in itself
    if (!node.page) return
    const { parameterConsumptionMap, componentPropAssignments } = node.rec
    if (
      parameterConsumptionMap?.entries?.some(({ variableData }) => variableData?.value?.propRefValue) ||
      componentPropAssignments?.some(({ varValue }) => varValue?.value?.propRefValue)
    )
      this.reach(node, groups)
    for (const child of node.nodes) this.bound(child, groups)
  }

  /** A subtree lies elsewhere, where other modes may count. */
  moved(top: DocNode) {
    if (!this.shelf.choosing.size || !top.page) return
    const visit = (node: DocNode) => {
      if (this.shelf.refs(node).length) this.reach(node, VALUES)
      for (const child of node.nodes) visit(child)
    }
    visit(top)
  }
}

function isBelow(node: DocNode, top: DocNode): boolean {
  let up: DocNode | null = node
  for (let depth = 0; up && depth < MAX_DEPTH; depth++) {
    if (up === top) return true
    up = up.parent
  }
  return false
}

/** A font came for texts of components: what was worked out for their instances is old. */
export function remeasure(doc: Doc, texts: Iterable<DocNode>) {
  const spread = new Spread(doc, shelfOf(doc), null, false)
  for (const text of texts) spread.follow(text, FieldGroup.TEXT | FieldGroup.LAYOUT)
}

export function changed(doc: Doc, changes: Notes, view: GestureView | null) {
  const shelf = shelfOf(doc)
  const told = doc.changes
  changes.forEach((notes, node) => {
    if ('stackMode' in notes.before || 'type' in notes.before) resizeHeld(node)
    if (staysAlone(node, notes)) return
    const { created, removed, before } = notes
    shelf.follow(node, created || removed ? null : before, !!removed)
    if (created || removed || !onlyPlaced(before)) forgetInstance(node)
    const { type } = node.rec
    if (type === 'VARIABLE' || type === 'VARIABLE_SET' || type === 'VARIABLE_OVERRIDE') {
      shelf.version++
      told.variables = true
    }
    if (isStyleNode(node.rec)) told.styles = true
  })
  const spread = new Spread(doc, shelf, view, changes.size === 1 && [...changes].every(isRecolored))
  doc.latest.spread = spread
  let rearranged = false
  changes.forEach((notes, node) => {
    // instances play what moves in their component, but show the same layers
    if (staysAlone(node, notes) || isMotion(node.type)) return
    const { created, removed, before } = notes
    const moved = created || removed || 'parentIndex' in before
    // keys are matched by names and places inside components: other layers have no say in that
    rearranged ||= 'type' in before || 'layerKey' in before
    rearranged ||= (moved || 'name' in before) && (!!node.rec.layerKey || !!mainAround(node))
    const groups = created || removed ? ALL : groupsOf(before, node.rec) | (moved ? FieldGroup.COMPONENT : 0)
    if (node.rec.type === 'INSTANCE' && !removed) {
      touchFillings(node, groups)
      if (moved || groups & FieldGroup.COMPONENT) {
        told.components.add(node)
        if (node.page) told.parents.add(node)
      }
    }
    if (created || removed || node.type !== 'SYMBOL' || !isOwn(before)) spread.follow(node, groups)
    else if (node.parent) spread.follow(node.parent, groups)
    if (moved) {
      // what it left, or what the removed one lay in
      const old = (before.parentIndex ?? (removed ? node.rec.parentIndex : undefined))?.guid
      const parent = doc.node(old)
      if (parent) spread.follow(parent, ALL)
      rearranged ||= !!mainAround(parent)
      if (parent?.type === 'INSTANCE') spread.reach(parent, ALL)
      if (!created && !removed) spread.moved(node)
      if (!removed && parent !== node.parent && mainAround(parent) !== mainAround(node.parent))
        spread.bound(node)
    }
    if (
      'componentPropDefs' in before ||
      ('name' in before && isComponentSet(node)) ||
      (moved && !removed && node.rec.type === 'SYMBOL')
    ) {
      spread.follow(node, VALUES)
      spread.properties(node)
    }
    if ('variableModeBySetMap' in before)
      spread.modes(node, new Set([...chosen(before), ...chosen(node.rec)]))
  })
  if (rearranged) for (const main of mainsWithStaleMatches(doc)) spread.main(main, ALL)
}

/** Instances tied to the edges of a frame have a size of their own there, unless it is a flow. */
function resizeHeld({ doc, nodes }: DocNode) {
  for (const child of nodes) if (child.type === 'INSTANCE') doc.touch(child, FieldGroup.GEOMETRY)
}

/** A new place, size or gap of a layer in no component concerns nobody else. */
function staysAlone(node: DocNode, { created, removed, before }: NodeTrace): boolean {
  if (created || removed || !standsAlone(node)) return false
  let some = false
  for (const field in before) {
    if (meaningOf(field) & Meaning.SHARED) return false
    some = true
  }
  // a change of no field at all asks for a layer to be worked out anew
  return some && !inComponent(node)
}

/** A style whose paints are what they were but for their colours, as while one is dragged in the picker. */
function isRecolored([node, { created, removed, before }]: [DocNode, NodeTrace]): boolean {
  const { rec } = node
  const { fillPaints, editInfo, ...others } = before
  if (created || removed || !fillPaints || Object.keys(others).length || !isStyleNode(rec)) return false
  const colorless = (paints: typeof fillPaints = []) => paints.map(({ color, ...rest }) => rest)
  return sameValue(colorless(fillPaints), colorless(rec.fillPaints))
}

const PLACE = new Set(['transform', 'size', 'editInfo'])
const onlyPlaced = (before: object) => onlyIn(PLACE, before)
/** Whether instances of a component don't show what changed of it. */
const isOwn = (before: object) => onlyIn(OWN, before)

/** A change of no field at all asks for a layer to be worked out anew. */
function onlyIn(fields: ReadonlySet<string>, before: object): boolean {
  let some = false
  for (const field in before) {
    if (!fields.has(field)) return false
    some = true
  }
  return some
}

const chosen = (rec: Partial<NodeChange>) => explicitModes(rec).keys()
