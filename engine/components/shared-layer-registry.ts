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
   * Content that no instance showed any more when it was added here. It can be freed, unless another instance shows it
   * by now.
   */
  readonly idle = new Set<InstanceContent>()
  /**
   * Number of bodies (the layers of an instance at one size) created since the document was loaded. Tests use it to
   * check that equal instances share one.
   */
  createdCount = 0
  #ended = false

  removeLayerTree(body: SharedLayerTree) {
    this.layerTrees.delete(body)
    this.#ended = true
  }

  /**
   * Frees what no instance shows any more. 'unused' also frees layers that weren't needed since the previous call, and
   * 'all' frees all. Returns whether any layers were freed since `freeUnused` last returned.
   */
  freeUnused(scope: 'idle' | 'unused' | 'all'): boolean {
    if (scope !== 'idle')
      for (const body of this.layerTrees) {
        if (scope === 'all' || !body.isUsed) body.discard()
        body.isUsed = false
      }
    // ending a component's content can add that of nested instances to `idle`; this loop then reaches them, too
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
  const shelf = assetRegistryOf(doc)
  let own = kept.get(shelf)
  if (!own) kept.set(shelf, (own = new SharedLayerRegistry()))
  return own
}
