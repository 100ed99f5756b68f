/*
 * Moves what hung on a replaced layer over to its replacement, through the engine's current write,
 * which must exist. The old layer's own interactions and starting point are copied first, then
 * links to it are rewritten across its page, and last its property bindings are recreated on the
 * replacement. The old layer must still be attached, because its page and parent are read to find
 * those links and its component.
 */
import { boundPropertyId, canBindToLayer } from '../../src/shared/components/properties.ts'
import type { DefLike } from '../../src/shared/components/variants.ts'
import { liveInteractions } from '../../src/shared/prototype/interactions.ts'
import type { ComponentPropDef, NodeChange } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { replaceIds } from '../doc/record-values.ts'
import type { EngineInstance } from '../instance.ts'
import { guidText } from './commands/common.ts'
import { layersFrom } from './commands/merge-properties.ts'
import { changePropertyBinding } from './commands/properties.ts'
import { closestComponent, propertyOwnerOf } from './main-components.ts'
import { propertyValueFromFields } from './property-values.ts'
import { visibleRecordOf } from './visible-values.ts'

/**
 * Lets a new layer take over the role of the layer that it replaces: its prototype connections in both directions, and
 * the component properties that control it.
 */
export function transferInteractionsAndBindings(engine: EngineInstance, old: DocNode, replacement: DocNode) {
  const write = engine.steps.write!
  const { prototypeInteractions, prototypeStartingPoint } = old.rec
  // Live interactions only decide whether to copy; the whole list is then copied. With none live,
  // the replacement keeps its own. This precedes the redirect so that the page walk can also
  // correct a copied link from the old layer to itself.
  if (liveInteractions(prototypeInteractions).length)
    write.setVisibleFields(replacement, { prototypeInteractions })
  if (prototypeStartingPoint) write.set(replacement, { prototypeStartingPoint })
  redirectPrototypeLinks(engine, old, replacement)
  const main = closestComponent(old.parent)
  if (main && closestComponent(replacement.parent) === main)
    transferPropertyBindings(engine, propertyOwnerOf(main), old, replacement)
}

/**
 * Redirects prototype connections from the replaced layer to the new one. Connections only exist between layers of one
 * page.
 */
function redirectPrototypeLinks(engine: EngineInstance, old: DocNode, replacement: DocNode) {
  const guids = new Map([[old.key, replacement.guid]])
  const led = <R extends Partial<NodeChange>>(rec: R): R => {
    const { prototypeInteractions } = rec
    if (!prototypeInteractions?.length) return rec
    const mapped = replaceIds({ prototypeInteractions } as NodeChange, guids).prototypeInteractions
    // Identity tells whether an id was replaced, so a record without a link to the old layer keeps
    // its reference and causes no write.
    return mapped === prototypeInteractions ? rec : { ...rec, prototypeInteractions: mapped }
  }
  for (const node of old.page ? layersFrom(old.page) : []) {
    const { rec } = node
    const { prototypeInteractions } = led(rec)
    if (prototypeInteractions !== rec.prototypeInteractions)
      engine.steps.write!.set(node, { prototypeInteractions })
    const entries = rec.symbolData?.symbolOverrides
    const symbolOverrides = entries?.map(led)
    if (symbolOverrides?.some((entry, i) => entry !== entries![i]))
      engine.steps.write!.set(node, { symbolData: { ...node.rec.symbolData, symbolOverrides } })
  }
}

function transferPropertyBindings(
  engine: EngineInstance,
  propertyOwner: DocNode,
  old: DocNode,
  replacement: DocNode,
) {
  for (const binding of old.rec.parameterConsumptionMap?.entries ?? []) {
    const id = boundPropertyId(binding as never)
    const def = id && propertyOwner.rec.componentPropDefs?.find((each) => guidText(each.id) === id)
    if (!def || !canBindToLayer(def as DefLike, replacement.type) || replacement.get('stackMode') === 'GRID')
      continue
    // A BOOL property yields no value, so its binding moves but its default stays. For other types
    // the value is read before the binding changes.
    const value =
      def.type === 'BOOL' ? undefined : propertyValueFromFields(visibleRecordOf(replacement), def.type!)
    changePropertyBinding(engine, replacement, binding.variableField!, def)
    // make the new layer's value the default of the property, so that the component shows it
    const shown = (each: ComponentPropDef) =>
      guidText(each.id) === id ? { ...each, initialValue: value, varValue: undefined } : each
    // The definitions are read again for each binding, so a default set for an earlier one is
    // carried along.
    if (value)
      engine.steps.write!.set(propertyOwner, {
        componentPropDefs: propertyOwner.rec.componentPropDefs!.map(shown),
      })
  }
}
