import { type GuidText, guidKey, type Message, type NodeChange } from '../../shared/schema/index.ts'

/**
 * Layers that a room's frames leave in what is gone. Whoever sent such a frame sees to them, unless their computer was set
 * back to a backup meanwhile, or never comes back.
 */
export class Stranded {
  /** What was put into something that was there already, with where it lies. */
  readonly #placed = new Map<GuidText, NodeChange>()
  readonly #gone = new Set<GuidText>()

  note({ nodeChanges = [] }: Message): void {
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
      // whoever deletes a frame knows what came with it
      if (!parentIndex || made.has(guidKey(parentIndex.guid))) this.#placed.delete(key)
      else if (!this.#gone.has(key)) this.#placed.set(key, { guid, parentIndex })
    }
  }

  layers(): NodeChange[] {
    return [...this.#placed.values()].filter(({ parentIndex }) => this.#gone.has(guidKey(parentIndex!.guid)))
  }
}
