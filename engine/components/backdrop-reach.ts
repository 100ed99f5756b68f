import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import { backdropReach } from '../look/painted-bounds.ts'
import {
  backdropReachOfOverrides,
  componentDataOf,
  findComponentOrDefaultVariant,
} from './main-components.ts'
import { resolvedInstanceOf } from './visible-values.ts'

/**
 * Returns how far around an instance the background can influence how the instance looks, for example through a
 * background blur. 0 for nearly all instances.
 */
export function backdropReachOfInstance(instance: DocNode): number {
  const { content } = resolvedInstanceOf(instance)
  // if the component is missing, only the instance's own effects count
  if (!content) return backdropReach(instance)
  const { doc, main, overrideLevels, propertyValues, scale } = content
  let reach = Math.max(main.backdropReach, backdropReachOfOverrides(overrideLevels.flat(), doc))
  const swapIn = (id: string | null) => {
    const other = findComponentOrDefaultVariant(doc, id)
    if (other) reach = Math.max(reach, componentDataOf(other, doc).backdropReach)
  }
  for (const { overriddenSymbolID } of overrideLevels.flat())
    if (overriddenSymbolID) swapIn(idText(overriddenSymbolID))
  for (const [id, value] of propertyValues)
    if (main.propertyDefs.get(id)?.type === 'INSTANCE_SWAP') swapIn(String(value))
  return reach * scale
}
