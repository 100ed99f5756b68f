import { type GuidText, guidKey, type Message, type NodeChange } from '../../shared/schema/index.ts'

/**
 * Finds layers that received changes leave in a deleted parent. Usually the client that sent such a change corrects it.
 * But that client may have been restored from a backup, or never connect again.
 */
export class LostLayers {
  /** Layers that were created in or moved to an existing parent, with that parent. */
  readonly #placed = new Map<GuidText, NodeChange>()
  /** Deleted layers. */
  readonly #gone = new Set<GuidText>()

  /** Records which layers a change creates, moves and deletes. */
  trackChange({ nodeChanges = [] }: Message): void {
    const made = new Set<GuidText>()
    for (const { guid, phase, parentIndex } of nodeChanges) {
      if (!guid || !(phase || parentIndex)) continue
      const key = guidKey(guid)
      if (phase === 'REMOVED') {
        this.#gone.add(key)
        this.#placed.delete(key)
        continue
      }
      if (phase) {
        this.#gone.delete(key)
        made.add(key)
      }
      // A layer that was created together with its parent isn't noted: a client that deletes the parent knows of the
      // layer, and deletes it too.
      if (!parentIndex || made.has(guidKey(parentIndex.guid))) this.#placed.delete(key)
      else if (!this.#gone.has(key)) this.#placed.set(key, { guid, parentIndex })
    }
  }

  /** Returns the layers whose parent is deleted, with that parent. */
  layers(): NodeChange[] {
    return [...this.#placed.values()].filter(({ parentIndex }) => this.#gone.has(guidKey(parentIndex!.guid)))
  }
}
