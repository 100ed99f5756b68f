/*
 * Hands the prototype links and component properties of a replaced layer to the layer that takes
 * its place. Control runs from the old layer's own fields, to every record on its page that may
 * link to it, to the definitions on the component's definer. All changes go through
 * `it.steps.write`, so a write has to be in progress, and the old layer still needs its parent and
 * page.
 */
import { boundPropertyId, canBind } from '../../src/shared/components/properties.ts'
import type { DefLike } from '../../src/shared/components/variants.ts'
import { liveInteractions } from '../../src/shared/prototype/interactions.ts'
import type { ComponentPropDef, NodeChange } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { mapGuids } from '../doc/walk.ts'
import type { EngineInstance } from '../instance.ts'
import { valueIn } from './assigned.ts'
import { textOf } from './commands/common.ts'
import { tree } from './commands/defs.ts'
import { rebindLayer } from './commands/properties.ts'
import { recordOf } from './instances.ts'
import { definerOf, mainAround } from './mains.ts'

/**
 * Lets a new layer take over the role of the layer that it replaces: its prototype connections in both directions, and
 * the component properties that control it.
 */
export function takePartOf(it: EngineInstance, old: DocNode, replacement: DocNode) {
  const write = it.steps.write!
  const { prototypeInteractions, prototypeStartingPoint } = old.rec
  if (liveInteractions(prototypeInteractions).length) write.setShown(replacement, { prototypeInteractions })
  if (prototypeStartingPoint) write.set(replacement, { prototypeStartingPoint })
  redirectConnections(it, old, replacement)
  const main = mainAround(old.parent)
  // Property ids are looked up on a single definer, so bindings move only if both layers lie in
  // the same main. Otherwise the replacement gets none.
  if (main && mainAround(replacement.parent) === main)
    takeOverProperties(it, definerOf(main), old, replacement)
}

/**
 * Redirects prototype connections from the replaced layer to the new one. Connections only exist between layers of one
 * page.
 */
function redirectConnections(it: EngineInstance, old: DocNode, replacement: DocNode) {
  const guids = new Map([[old.key, replacement.guid]])
  const led = <R extends Partial<NodeChange>>(rec: R): R => {
    const { prototypeInteractions } = rec
    if (!prototypeInteractions?.length) return rec
    const mapped = mapGuids({ prototypeInteractions } as NodeChange, guids).prototypeInteractions
    return mapped === prototypeInteractions ? rec : { ...rec, prototypeInteractions: mapped }
  }
  // Without a page there is nothing to walk, and no link is redirected.
  for (const node of old.page ? tree(old.page) : []) {
    const { rec } = node
    const { prototypeInteractions } = led(rec)
    if (prototypeInteractions !== rec.prototypeInteractions)
      it.steps.write!.set(node, { prototypeInteractions })
    // An instance's overrides can hold interactions too, so each entry goes through the same
    // mapping as the layer's record.
    const entries = rec.symbolData?.symbolOverrides
    const symbolOverrides = entries?.map(led)
    // One changed entry is enough to write the list back, with the other entries passed on as they
    // were. `node.rec` is read anew because the write above may have changed the record.
    if (symbolOverrides?.some((entry, i) => entry !== entries![i]))
      it.steps.write!.set(node, { symbolData: { ...node.rec.symbolData, symbolOverrides } })
  }
}

function takeOverProperties(it: EngineInstance, definer: DocNode, old: DocNode, fresh: DocNode) {
  for (const binding of old.rec.parameterConsumptionMap?.entries ?? []) {
    const id = boundPropertyId(binding as never)
    const def = id && definer.rec.componentPropDefs?.find((each) => textOf(each.id) === id)
    // A binding is dropped if its definition is gone, if the new type can't take it, or if the new
    // layer is a grid.
    if (!def || !canBind(def as DefLike, fresh.type) || fresh.get('stackMode') === 'GRID') continue
    const value = def.type === 'BOOL' ? undefined : valueIn(recordOf(fresh), def.type!)
    rebindLayer(it, fresh, binding.variableField!, def)
    // make the new layer's value the default of the property, so that the component shows it
    const shown = (each: ComponentPropDef) =>
      textOf(each.id) === id ? { ...each, initialValue: value, varValue: undefined } : each
    if (value) it.steps.write!.set(definer, { componentPropDefs: definer.rec.componentPropDefs!.map(shown) })
  }
}
