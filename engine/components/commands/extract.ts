import { isOwnBinding, pathKey } from '../../../src/shared/components/overrides.ts'
import { BINDING_OF, newPropertyDef, propertyOf } from '../../../src/shared/components/properties.ts'
import { sameValue } from '../../../src/shared/document/index.ts'
import { holdsDesigns, isComponentSet } from '../../../src/shared/document/kinds.ts'
import { translation } from '../../../src/shared/geometry/matrix.ts'
import {
  type ComponentPropAssignment,
  type ComponentPropDef,
  type ComponentPropValue,
  type GUID,
  type NodeChange,
  parseGuid,
  type VariableDataMapEntry,
} from '../../../src/shared/schema/index.ts'
import { FIELDS_OF } from '../../../src/shared/variables/fields.ts'
import { layerBox } from '../../doc/layers.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import { keyRef } from '../../variables/refs.ts'
import { shelfOf } from '../../variables/shelf.ts'
import { contentOf, valueIn } from '../assigned.ts'
import { copyAs } from '../copies.ts'
import { layerAt } from '../inner.ts'
import { recordOf } from '../instances.ts'
import { definerOf, effectiveKey, mainRecord } from '../mains.ts'
import { assign } from '../write.ts'
import { textOf } from './common.ts'
import { tree } from './defs.ts'

/** From a frame to the component that was made of something in it. */
const BESIDE = 100

/**
 * A component can't lie in another, nor in an instance's slot: it goes beside the outermost frame, and an instance takes
 * its place. Instances of the one `around` go on showing what they did: their changes and the values of its properties
 * reach into the new one.
 */
export function moveOut(it: EngineInstance, main: DocNode, around: DocNode | null) {
  const write = it.steps.write!
  const parent = main.parent!
  const index = parent.nodes.indexOf(main)
  const entries = main.rec.parameterConsumptionMap?.entries ?? []
  const own = entries.filter(isOwnBinding)
  const key = parseGuid(effectiveKey(main.rec))
  const instance: Partial<NodeChange> = {
    ...copyAs(main, null),
    layerKey: key,
    ...(own.length && { parameterConsumptionMap: { entries: own } }),
  }
  let top = parent
  while (top.parent && !holdsDesigns(top.parent.type)) top = top.parent
  it.settle()
  const box = layerBox(top)
  const older = around ? olderChanges(it, main) : []
  const taken = around ? takeProperties(it, main, around, older) : null
  const { defs = [], assignments = [] } = taken ?? {}
  const inner = new Set([...tree(main)].slice(1).map(({ rec }) => effectiveKey(rec)))
  write.move(main, main.page!, Number.POSITIVE_INFINITY)
  const left = entries.filter((entry) => !own.includes(entry) && !propertyOf(entry as never))
  write.set(main, {
    transform: translation(box.x + box.width + BESIDE, box.y),
    visible: undefined,
    layerKey: undefined,
    isSlot: undefined,
    parameterConsumptionMap: left.length ? { entries: left } : undefined,
    ...(defs.length && { componentPropDefs: defs }),
  })
  write.create(
    parent,
    { ...instance, ...(assignments.length && { componentPropAssignments: assignments }) },
    index,
  )
  if (!around) return
  leadInside(it, around, inner)
  it.settle()
  for (const { top, holder, layer, property, value } of older) {
    const nested = layerAt(top, [...holder, key])
    const id = taken!.propertyFor(layer, property)
    if (nested && id) assign(write, nested, id, { value })
  }
}

interface OlderChange {
  top: DocNode
  /** The way to the instance of the component. */
  holder: readonly GUID[]
  layer: DocNode
  property: string
  value: ComponentPropValue
}

/** What instances changed of a component's layers before those went by a property, which has no value there. */
function olderChanges(it: EngineInstance, main: DocNode): OlderChange[] {
  const found: OlderChange[] = []
  for (const layer of tree(main)) {
    const bindings = layer === main ? [] : (layer.rec.parameterConsumptionMap?.entries ?? [])
    if (!bindings.some((entry) => propertyOf(entry as never))) continue
    for (const top of shelfOf(it.doc).users(keyRef(effectiveKey(layer.rec))))
      for (const entry of top.rec.symbolData?.symbolOverrides ?? []) {
        const path = entry.guidPath?.guids ?? []
        const shown = layerAt(top, path)
        const content = shown?.node === layer && contentOf(shown.holder)
        if (!content) continue
        for (const binding of bindings) {
          const property = propertyOf(binding as never)
          const def = property && !content.assigned.has(property) && content.main.defs.get(property)
          const isChanged = FIELDS_OF[binding.variableField!]?.some((field) => entry[field] !== undefined)
          const value = def && isChanged && valueIn(recordOf(shown), def.type!)
          if (value) found.push({ top, holder: path.slice(0, -1), layer, property, value })
        }
      }
  }
  return found
}

/** Gives the new component properties for those of the old one that its layers go by, which hand on their values. */
function takeProperties(it: EngineInstance, main: DocNode, around: DocNode, older: readonly OlderChange[]) {
  const known = definerOf(around).rec.componentPropDefs ?? []
  const taken = new Map<string, ComponentPropDef>()
  // a layer that shows something else somewhere than others of its property needs one of its own
  const keyOf = (layer: DocNode, id: string) =>
    older.some((each) => each.layer === layer && each.property === id) ? `${id} ${layer.key}` : id
  const assignments: ComponentPropAssignment[] = []
  const rebound = (layer: DocNode, entry: VariableDataMapEntry): VariableDataMapEntry => {
    const id = propertyOf(entry as never)
    const def = id && known.find((each) => textOf(each.id) === id)
    if (!def) return entry
    let own = taken.get(keyOf(layer, id))
    if (!own) {
      own = { ...def, ...newPropertyDef(def.type!, it.doc.newGuid(), def.name ?? '', def.initialValue) }
      taken.set(keyOf(layer, id), own)
      const varValue = {
        dataType: 'PROP_REF',
        resolvedDataType: BINDING_OF[def.type!]?.resolved,
        value: { propRefValue: { defId: def.id } },
      } as const
      assignments.push({ defID: own.id, varValue })
    }
    return {
      ...entry,
      variableData: { ...entry.variableData, value: { propRefValue: { defId: own.id } } },
    }
  }
  for (const layer of tree(main)) {
    const entries = layer === main ? null : layer.rec.parameterConsumptionMap?.entries
    if (entries?.some((entry) => propertyOf(entry as never)))
      it.steps.write!.set(layer, {
        parameterConsumptionMap: { entries: entries.map((entry) => rebound(layer, entry)) },
      })
  }
  const propertyFor = (layer: DocNode, id: string) => textOf(taken.get(keyOf(layer, id))?.id)
  return { defs: [...taken.values()], assignments, propertyFor }
}

/**
 * Layers of a component moved into one that an instance in it shows: changes that its instances have on them lead through
 * that instance from now on. `lost`: their keys.
 */
export function leadInside(it: EngineInstance, main: DocNode, lost: ReadonlySet<string>) {
  if (!lost.size) return
  it.settle()
  const through = new Map<string, GUID>()
  for (const [key, layer] of mainRecord(main, it.doc).keys) {
    const inner = layer.type === 'INSTANCE' ? contentOf(layer)?.main : null
    if (inner) for (const each of lost) if (inner.keys.has(each)) through.set(each, parseGuid(key))
  }
  const users = new Set([...through.keys()].flatMap((key) => shelfOf(it.doc).users(keyRef(key))))
  for (const user of users) {
    const entries = user.rec.symbolData?.symbolOverrides ?? []
    const known = new Set(entries.map(({ guidPath }) => pathKey(guidPath?.guids)))
    const symbolOverrides = entries.flatMap((entry) => {
      const path = entry.guidPath?.guids ?? []
      const at = path.findIndex((step) => through.has(pathKey([step])))
      const holder = at > 0 ? layerAt(user, path.slice(0, at)) : at === 0 ? user : null
      if (!holder || contentOf(holder)?.main.node !== main) return entry
      const led = path.toSpliced(at, 0, through.get(pathKey([path[at]]))!)
      if (known.has(pathKey(led))) return entry
      const moved = { ...entry, guidPath: { guids: led } }
      // other variants may have the layer where it was
      return isComponentSet(main.parent) ? [entry, moved] : moved
    })
    if (!sameValue(entries, symbolOverrides))
      it.steps.write!.set(user, { symbolData: { ...user.rec.symbolData, symbolOverrides } })
  }
}
