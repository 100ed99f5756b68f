import { withOverride } from '../../../src/shared/components/overrides.ts'
import { propertyOf, slotProperty } from '../../../src/shared/components/properties.ts'
import { effective, sameValue } from '../../../src/shared/document/index.ts'
import { isComponentSet } from '../../../src/shared/document/kinds.ts'
import { scaledFields } from '../../../src/shared/look/scaled.ts'
import {
  type ComponentPropAssignment,
  type ComponentPropDef,
  FLOW_FIELDS,
  type NodeChange,
  parseGuid,
  SHAPE_PROPERTIES,
  TEXT_PROPERTIES,
} from '../../../src/shared/schema/index.ts'
import { FIELDS_OF } from '../../../src/shared/variables/fields.ts'
import { idText } from '../../../src/shared/variables/values.ts'
import { storedAround } from '../../doc/layers.ts'
import { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import { keyRef } from '../../variables/refs.ts'
import { shelfOf } from '../../variables/shelf.ts'
import { contentOf, schemaValue } from '../assigned.ts'
import type { Sub } from '../body.ts'
import { InnerLayer, layerAt } from '../inner.ts'
import { recordOf } from '../instances.ts'
import { effectiveKey, familyOf, mainAround } from '../mains.ts'
import { assignmentsFor } from '../properties.ts'
import { assign, storedOf, writeEntry } from '../write.ts'

type Fields = Partial<NodeChange>
type Given = readonly ComponentPropAssignment[] | undefined

/** What a layer shows by a property that it goes by. */
export function shownValue(layer: Layer, field: string): Fields {
  const shown = recordOf(layer)
  if (field === 'VISIBLE') return { visible: shown.visible }
  if (field === 'TEXT_DATA') return { textData: shown.textData }
  if (field === 'SLOT_CONTENT_ID') return layer instanceof InnerLayer ? slotKept(layer) : {}
  if (field !== 'OVERRIDDEN_SYMBOL_ID') return {}
  const main = layer instanceof InnerLayer ? contentOf(layer)?.main.node.guid : shown.overriddenSymbolID
  return main ? { overriddenSymbolID: main } : {}
}

/** A slot with what fills it, for an instance in whose component the slot ends. */
function slotKept(layer: InnerLayer): Fields {
  const guid = layer.sub.filling?.guid
  const field = 'SLOT_CONTENT_ID'
  const own = storedOf(layer).parameterConsumptionMap?.entries ?? []
  const others = own.filter(({ variableField }) => variableField !== field)
  const variableData = {
    dataType: field,
    resolvedDataType: field,
    value: { slotContentIdValue: { guid } },
  } as const
  return guid
    ? {
        isSlot: true,
        parameterConsumptionMap: { entries: [...others, { variableField: field, variableData }] },
      }
    : {}
}

/** The layers of an instance that show a value it gives a property, each with what it shows by that. */
function* valuesIn(holder: Layer, given: Given): Generator<{ layer: InnerLayer; field: string; id: string }> {
  const main = given?.length ? contentOf(holder)?.main : null
  if (!main) return
  const values = assignmentsFor(main, given)
  const before = holder instanceof InnerLayer ? holder.path : []
  for (const [key, { rec }] of main.keys)
    for (const entry of rec.parameterConsumptionMap?.entries ?? []) {
      const id = propertyOf(entry as never)
      const layer = id && values.has(id) && layerAt(storedAround(holder), [...before, key].map(parseGuid))
      if (layer) yield { layer, field: entry.variableField!, id }
    }
}

interface HandedOn {
  /** An instance in the one that is given a value. */
  layer: InnerLayer
  /** The property that has it. */
  id: string
  /** What that makes of a property of the layer. */
  assignment: ComponentPropAssignment
}

/** The values that an instance's component hands on to instances in it. */
function* handedOn(holder: Layer, given: Given): Generator<HandedOn> {
  const content = given?.length ? contentOf(holder) : null
  if (!content) return
  const { main, assigned } = content
  const values = assignmentsFor(main, given)
  const before = holder instanceof InnerLayer ? holder.path : []
  for (const [key, { rec }] of main.keys) {
    if (!rec.componentPropAssignments?.some(goesByProperty)) continue
    const layer = layerAt(storedAround(holder), [...before, key].map(parseGuid))
    if (!(layer instanceof InnerLayer)) continue
    // what an instance says about the one in it counts more than what it hands on to that
    for (const { defID, varValue } of layer.sub.merged.rec.componentPropAssignments ?? []) {
      const id = propertyOf({ variableData: varValue })
      const value = id && values.get(id)
      if (!value) continue
      // a property of the component around means nothing further in
      const plain = goesByProperty(value) ? schemaValue(main.defs.get(id)!, assigned.get(id)) : value
      yield { layer, id, assignment: { ...plain, defID } }
    }
  }
}

const goesByProperty = ({ varValue }: ComponentPropAssignment) =>
  propertyOf({ variableData: varValue }) !== null

/** The instances that a stored one gives values, itself first. */
function* givenBy(top: DocNode): Generator<[holder: Layer, given: Given]> {
  yield* withHandedOn(top, top.rec.componentPropAssignments)
  for (const { guidPath, componentPropAssignments } of top.rec.symbolData?.symbolOverrides ?? []) {
    const holder = componentPropAssignments && guidPath?.guids?.length ? layerAt(top, guidPath.guids) : null
    if (holder) yield* withHandedOn(holder, componentPropAssignments)
  }
}

function* withHandedOn(holder: Layer, given: Given): Generator<[holder: Layer, given: Given]> {
  yield [holder, given]
  for (const { layer, assignment } of handedOn(holder, given)) yield* withHandedOn(layer, [assignment])
}

export type Bound = readonly [layer: DocNode, field: string]

/** Layers are about to stop going by a property: instances keep the values they gave it, as changes of those layers. */
export function keepValues(it: EngineInstance, bound: readonly Bound[], property: string) {
  it.settle()
  const kept: [InnerLayer, Fields][] = []
  for (const [holder, given] of givenTo(
    it,
    bound.map(([layer]) => layer),
  ))
    for (const { layer, field, id } of valuesIn(holder, given))
      if (id === property && bound.some(([node, own]) => node === layer.node && own === field))
        kept.push([layer, shownValue(layer, field)])
  for (const [layer, fields] of kept) writeEntry(it.steps.write!, layer, fields)
}

/** What all instances give the components in which some layers lie. */
function* givenTo(it: EngineInstance, layers: readonly DocNode[]) {
  const shelf = shelfOf(it.doc)
  const tops = new Set<DocNode>()
  const add = (user: DocNode) => user.type === 'INSTANCE' && tops.add(user)
  const mains = new Set(layers.map((layer) => mainAround(layer)))
  for (const main of mains)
    for (const instance of main ? shelf.users(main.key) : []) {
      if (!add(instance)) continue
      for (const user of shelf.users(keyRef(effectiveKey(instance.rec)))) add(user)
      if (instance.rec.componentPropAssignments?.some(goesByProperty)) mains.add(mainAround(instance.parent))
    }
  for (const top of tops) yield* givenBy(top)
}

/** Instances in components are about to stop going by a property: those around them keep the values they gave it. */
export function keepHandedOn(it: EngineInstance, nested: readonly DocNode[], property: string) {
  it.settle()
  const kept: HandedOn[] = []
  for (const [holder, given] of givenTo(it, nested))
    for (const each of handedOn(holder, given))
      if (each.id === property && nested.includes(each.layer.node)) kept.push(each)
  for (const { layer, assignment } of kept) {
    const { defID, value, varValue } = assignment
    assign(it.steps.write!, layer, idText(defID)!, { value, varValue })
  }
}

/**
 * A component's property is about to end that instances in it go by with properties of their own: these take the values
 * that it had, in the component and in its instances.
 */
export function handDown(it: EngineInstance, layers: readonly DocNode[], def: ComponentPropDef) {
  const id = idText(def.id)
  const goesBy = ({ varValue }: ComponentPropAssignment) =>
    idText(varValue?.value?.propRefValue?.defId) === id
  const nested = layers.filter(({ rec }) => rec.componentPropAssignments?.some(goesBy))
  if (!nested.length) return
  keepHandedOn(it, nested, id!)
  for (const node of nested)
    for (const own of node.rec.componentPropAssignments!.filter(goesBy))
      assign(
        it.steps.write!,
        node,
        idText(own.defID)!,
        def.type === 'SLOT' ? null : { value: def.initialValue, varValue: def.varValue },
      )
}

/** How people see a layer, but for its size: that follows from these, or can't differ from instance to instance. */
const LOOK: readonly (keyof NodeChange)[] = [
  'visible',
  'textData',
  ...SHAPE_PROPERTIES,
  ...TEXT_PROPERTIES,
  ...FLOW_FIELDS,
]

interface Look {
  /** Null for the instance itself. */
  layer: InnerLayer | null
  shown: Fields
}

/** An instance, by its component, and the layers in it, with what they show where nothing is scaled. */
function looksIn(holder: Layer): Map<DocNode, Look> {
  const { main, shown, scale } = contentOf(holder)!
  const looks = new Map<DocNode, Look>()
  const note = (node: DocNode, layer: Look['layer'], fields: Fields) =>
    looks.set(node, {
      layer,
      shown: scale === 1 ? fields : { ...fields, ...scaledFields(fields, 1 / scale, true) },
    })
  const visit = ({ children }: Layer) => {
    for (const child of children) {
      if (!(child instanceof InnerLayer)) continue
      note(child.node, child, child.sub.resting)
      if (!child.sub.isInstance) visit(child)
    }
  }
  note(main.node, null, { ...shown, visible: undefined })
  visit(holder)
  return looks
}

const givenByProperties = ({ rec }: DocNode): readonly string[] =>
  (rec.parameterConsumptionMap?.entries ?? []).flatMap((entry) =>
    propertyOf(entry as never) ? (FIELDS_OF[entry.variableField!] ?? []) : [],
  )

/** What the layers that an instance in a component shows have to change to look as another variant of it. */
function* lookOfVariant(nested: DocNode, holder: Layer): Generator<[layer: Look['layer'], fields: Fields]> {
  const [main, other] = [nested, holder].map((each) => contentOf(each)?.main)
  // a quite different component has other layers: those of this one show then
  if (!main || !other || main === other || familyOf(main.node) !== familyOf(other.node)) return
  const theirs = looksIn(holder)
  for (const [node, { layer, shown: own }] of looksIn(nested)) {
    const stands = layer ? other.counterpart(node) : other.node
    const look = stands && theirs.get(stands)?.shown
    if (!look) {
      yield [layer, { visible: false }]
      continue
    }
    // what properties give is handed over as their values
    const given = new Set([node, stands].flatMap(givenByProperties))
    const differing = LOOK.filter(
      (field) => !given.has(field) && !sameValue(effective(own, field), effective(look, field)),
    )
    const fields = Object.fromEntries(
      // a style that it lacks is taken away
      differing.map((field) => [
        field,
        effective(look, field) ?? (field.startsWith('styleId') ? {} : undefined),
      ]),
    )
    if (differing.length) yield [layer, fields]
  }
}

interface Change {
  /** The instance that it is kept in, and the entry there. */
  top: DocNode
  entry: NodeChange
  /** The keys that lead to the nested instance, and from the layer in it. */
  before: readonly string[]
  layer: DocNode | null
  after: readonly string[]
  /** The names of those that lie around it in the nested instance, and its own, each with its place among equal ones. */
  names: readonly (readonly [name: string, nth: number])[]
  fields: Fields
  /** What it put into a slot. */
  content?: string
}

function namesTo(sub: Sub): Change['names'] {
  const { parent } = sub
  if (!parent) return []
  const name = sub.node.rec.name ?? ''
  return [...namesTo(parent), [name, called(name, parent.children).indexOf(sub)]]
}

/** A layer that an instance got in place of one that it showed, and the keys that lead on from it. */
interface Own {
  layer: DocNode
  after: readonly string[]
}

/** For layers that came from elsewhere: some may lie in components or frames since, or no longer. */
function ownByName(frame: DocNode, { names }: Change): Own | null {
  let found: Layer | undefined = frame
  for (const [name, nth] of names) found = found && called(name, found.children)[nth]
  if (!found) {
    const alike = called(names.at(-1)![0], layersIn(frame))
    if (alike.length === 1) found = alike[0]
  }
  return found ? { layer: storedAround(found), after: found instanceof InnerLayer ? found.path : [] } : null
}

const called = (name: string, layers: readonly Layer[]) => layers.filter(({ node }) => node.rec.name === name)
const layersIn = (layer: Layer): Layer[] => layer.children.flatMap((each) => [each, ...layersIn(each)])

function ownOf(made: ReadonlyMap<DocNode, DocNode>, nested: DocNode, { layer, after }: Change): Own | null {
  const own = layer ? made.get(layer) : nested
  return own ? { layer: own, after } : null
}

/**
 * An instance in a component is about to get layers of its own. What instances around it change inside it concerns those
 * from then on: the answer takes what each layer became, or a frame that came in place of it, and who makes frames of the
 * component slots again, if it may.
 */
export function handOver(
  it: EngineInstance,
  nested: DocNode,
): (made: ReadonlyMap<DocNode, DocNode> | DocNode, makeSlot?: (frame: DocNode) => string | null) => void {
  const around = mainAround(nested.parent)
  const shelf = shelfOf(it.doc)
  const key = keyRef(effectiveKey(nested.rec))
  // thousands of others may just have been detached beside it, which needn't be laid out for this
  if (!around || !shelf.users(key).length) return () => {}
  it.settle()
  const { main, scale = 1 } = contentOf(nested) ?? {}
  const changes: Change[] = []
  for (const top of shelf.users(key))
    for (const entry of top.rec.symbolData?.symbolOverrides ?? []) {
      const way = wayInto(layerAt(top, entry.guidPath?.guids))
      const at = way.findIndex(({ node }) => node === nested)
      if (at < 0) continue
      const holder = way[at]!
      const add = (inside: readonly InnerLayer[], fields: Fields, content?: string) => {
        const [layer, ...deeper] = inside
        changes.push({
          top,
          entry,
          before: holder.path.slice(0, -1),
          // another variant may show there
          layer: layer ? (main?.counterpart(layer.node) ?? layer.node) : null,
          after: deeper.map(({ path }) => path.at(-1)!),
          names: inside.flatMap(({ sub }) => namesTo(sub)),
          fields,
          content,
        })
      }
      if (at < way.length - 1) {
        add(way.slice(at + 1), entry)
        continue
      }
      const { componentPropAssignments, overriddenSymbolID, ...fields } = entry
      for (const [layer, look] of lookOfVariant(nested, holder)) add(layer ? [layer] : [], look)
      add([], fields)
      for (const { layer, field } of valuesIn(holder, componentPropAssignments))
        add([layer], shownValue(layer, field), layer.sub.filling?.key)
      const handed = new Map<InnerLayer, ComponentPropAssignment[]>()
      for (const { layer, assignment } of handedOn(holder, componentPropAssignments))
        handed.set(layer, [...(handed.get(layer) ?? []), assignment])
      for (const [layer, assignments] of handed) add([layer], { componentPropAssignments: assignments })
    }
  return (made, makeSlot) => {
    // other variants may still have the instance
    const keeps = isComponentSet(mainAround(made instanceof DocNode ? made : nested)?.parent)
    for (const change of changes) {
      const { top, entry, before, fields, content } = change
      const own = made instanceof DocNode ? ownByName(made, change) : ownOf(made, nested, change)
      if (!own) continue
      const { layer, after } = own
      // where the component may not get a slot again, the instance keeps one for itself
      const property = content && !after.length && (slotProperty(layer.rec) ?? makeSlot?.(layer))
      if (property) {
        it.settle()
        const holder = before.length ? layerAt(top, before.map(parseGuid)) : top
        if (holder) assign(it.steps.write!, holder, property, { value: { guidValue: parseGuid(content) } })
        continue
      }
      const path = [...before, effectiveKey(layer.rec), ...after].map(parseGuid)
      const { symbolData } = top.rec
      const isScaled = scale !== 1 && after.length === 0
      const others = keeps
        ? symbolData?.symbolOverrides
        : symbolData?.symbolOverrides?.filter(({ guidPath }) => guidPath !== entry.guidPath)
      it.steps.write!.set(top, {
        symbolData: withOverride(
          { ...symbolData, symbolOverrides: others },
          path,
          isScaled ? { ...fields, ...scaledFields(fields, scale, true) } : fields,
        ),
      })
    }
  }
}

/** The nested instances that lead to a layer, and itself. */
const wayInto = (layer: Layer | null): InnerLayer[] =>
  layer instanceof InnerLayer ? [...wayInto(layer.holder), layer] : []
