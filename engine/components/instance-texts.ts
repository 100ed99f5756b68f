import { isText } from '../../src/shared/document/layer-kinds.ts'
import { type GUID, parseGuid } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import type { SharedLayerTree } from './shared-layers.ts'
import { sharedLayersOf } from './visible-values.ts'

/** Returns all texts that an instance shows, including those in nested instances, and their paths from the instance. */
export const textsInInstance = (instance: DocNode) => textsInLayerTree(sharedLayersOf(instance), [])

function* textsInLayerTree(
  body: SharedLayerTree | null,
  around: readonly string[],
): Iterable<{ layer: Layer; path(): GUID[] }> {
  for (const [key, sub] of body?.layersByKey ?? []) {
    const { type } = sub.source
    if (isText(type)) yield { layer: sub, path: () => [...around, key].map(parseGuid) }
    else if (sub.isInstance) yield* textsInLayerTree(sub.nestedTree, [...around, key])
  }
}
