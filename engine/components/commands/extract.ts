import { isOwnBinding, pathKey } from '../../../src/shared/components/overrides.ts'
import { BINDING_OF, newPropertyDef, propertyOf } from '../../../src/shared/components/properties.ts'
import {
  type ComponentPropAssignment,
  type ComponentPropDef,
  type GUID,
  type NodeChange,
  parseGuid,
  type VariableDataMapEntry,
} from '../../../src/shared/schema/index.ts'
import { layerBox } from '../../calls/reads.ts'
import { translation } from '../../doc/matrix.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import { keyRef } from '../../variables/refs.ts'
import { shelfOf } from '../../variables/shelf.ts'
import { copyAs } from '../copies.ts'
import { layerAt } from '../inner.ts'
import { definerOf, effectiveKey, isSet } from '../mains.ts'
import { textOf } from './common.ts'
import { tree } from './defs.ts'

/** From a frame to the component that was made of something in it. */
const BESIDE = 100

/**
 * A component can't lie in another: it goes beside the outermost frame, and an instance takes its place. Instances of
 * the one around go on showing what they did: their changes and the values of its properties reach into the new one.
 */
export function moveOut(it: EngineInstance, main: DocNode, around: DocNode) {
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
  let top = around
  while (top.parent && top.parent.rec.type !== 'CANVAS' && top.parent.rec.type !== 'SECTION') top = top.parent
  it.settle()
  const box = layerBox(it, top)
  const { defs, assignments } = takeProperties(it, main, around)
  leadInside(it, main, key, around)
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
}

/** Gives the new component properties for those of the old one that its layers go by, which hand on their values. */
function takeProperties(it: EngineInstance, main: DocNode, around: DocNode) {
  const known = definerOf(around).rec.componentPropDefs ?? []
  const taken = new Map<string, ComponentPropDef>()
  const assignments: ComponentPropAssignment[] = []
  const rebound = (entry: VariableDataMapEntry): VariableDataMapEntry => {
    const id = propertyOf(entry as never)
    const def = id && known.find((each) => textOf(each.id) === id)
    if (!def) return entry
    let own = taken.get(id)
    if (!own) {
      own = { ...def, ...newPropertyDef(def.type!, it.doc.newGuid(), def.name ?? '', def.initialValue) }
      taken.set(id, own)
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
      it.steps.write!.set(layer, { parameterConsumptionMap: { entries: entries.map(rebound) } })
  }
  return { defs: [...taken.values()], assignments }
}

/** Changes that instances have on its layers lead through the instance `key` from now on. */
function leadInside(it: EngineInstance, main: DocNode, key: GUID, around: DocNode) {
  const layers = new Set([...tree(main)].slice(1))
  const keys = new Set([...layers].map(({ rec }) => effectiveKey(rec)))
  const users = new Set([...keys].flatMap((each) => shelfOf(it.doc).users(keyRef(each))))
  // other variants may have the same layers where they were
  const stays = isSet(around.parent)
  for (const user of users) {
    const symbolOverrides = user.rec.symbolData?.symbolOverrides?.flatMap((entry) => {
      const path = entry.guidPath?.guids ?? []
      const at = path.findIndex((step) => keys.has(pathKey([step])))
      const shown = at < 0 ? null : layerAt(user, path.slice(0, at + 1))
      if (!shown || (!stays && !layers.has(shown.node as DocNode))) return entry
      const led = { ...entry, guidPath: { guids: path.toSpliced(at, 0, key) } }
      return stays ? [entry, led] : led
    })
    it.steps.write!.set(user, { symbolData: { ...user.rec.symbolData, symbolOverrides } })
  }
}
