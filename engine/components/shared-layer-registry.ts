import type { Doc } from '../doc/doc.ts'
import { type AssetRegistry, assetRegistryOf } from '../variables/asset-registry.ts'
import type { InstanceContent } from './instance-content.ts'
import type { SharedLayerTree } from './shared-layers.ts'

/**
 * Keeps track of the layers that were created to show a document's instances, so that they can be freed when no longer
 * needed. They can be created again at any time.
 */
export class SharedLayerRegistry {
  readonly layerTrees = new Set<SharedLayerTree>()
  /**
   * Content that no instance showed when it was added here. `freeUnused` frees it, unless an instance shows it again by
   * then.
   */
  readonly idle = new Set<InstanceContent>()
  /**
   * Number of layer trees created since the document was loaded. Tests use it to check that equal instances share one.
   */
  createdCount = 0
  #ended = false

  removeLayerTree(body: SharedLayerTree) {
    this.layerTrees.delete(body)
    this.#ended = true
  }

  /**
   * Frees layers that no instance shows any more. With 'unused', also frees layers that weren't needed since the
   * previous call; with 'all', frees all layers. Returns whether any layers were freed since the previous call.
   */
  freeUnused(scope: 'idle' | 'unused' | 'all'): boolean {
    if (scope !== 'idle')
      for (const body of this.layerTrees) {
        if (scope === 'all' || !body.isUsed) body.discard()
        body.isUsed = false
      }
    // discarding content can add the content of nested instances to `idle`, and this loop then frees that, too
    for (const content of this.idle) {
      this.idle.delete(content)
      if (!content.userCount) content.discard()
    }
    const ended = this.#ended
    this.#ended = false
    return ended
  }
}

const kept = new WeakMap<AssetRegistry, SharedLayerRegistry>()

export function sharedLayerRegistryOf(doc: Doc): SharedLayerRegistry {
  const registry = assetRegistryOf(doc)
  let own = kept.get(registry)
  if (!own) kept.set(registry, (own = new SharedLayerRegistry()))
  return own
}
