import type { NodeRecord } from '../../../../engine/index.ts'
import { defaultVariantByPosition } from '../../../shared/components/variants.ts'
import type { EditorController } from '../controller/controller.ts'
import { tryEngineCommand } from '../variables/engine-commands.ts'
import { swapInstances } from './properties.ts'
import { componentInfoOf, layerAncestors, readLayerRecord, variantsOf } from './read-components.ts'

/**
 * How to repair an instance whose main component was deleted. `restore` brings the component back. `variant` is for a
 * deleted variant whose component set still exists: the instance switches to another variant of that `set`.
 */
export type DeletedMainRepair = { kind: 'restore' } | { kind: 'variant'; set: string }

const isDeleted = (ed: EditorController, id: string): boolean =>
  [readLayerRecord(ed, id), ...layerAncestors(ed, id)].some((node) => node === null || node.isSoftDeleted)

/** Returns how an instance can be repaired whose main component was deleted, or null if the component still exists. */
export function findDeletedMainRepair(ed: EditorController, instance: string): DeletedMainRepair | null {
  const main = componentInfoOf(ed, instance)?.main
  if (!main || !isDeleted(ed, main.ref)) return null
  return main.set && !isDeleted(ed, main.set) ? { kind: 'variant', set: main.set } : { kind: 'restore' }
}

export const restoreMainComponent = (ed: EditorController, instance: string): boolean =>
  tryEngineCommand(ed, 'RESTORE_COMPONENT', { ref: instance })

export function resetToDefaultVariant(
  ed: EditorController,
  instanceId: string,
  componentSetId: string,
): void {
  const node: NodeRecord | null = readLayerRecord(ed, componentSetId)
  const first = node && defaultVariantByPosition(variantsOf(ed, node))
  if (first) swapInstances(ed, [instanceId], first.guid, 'Reset to default')
}
