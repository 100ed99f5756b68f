import type { DocNode } from '../doc/node.ts'
import type { ChromePen, PointerInput } from '../kernel.ts'

/** One drag. Every update starts from the state at the press, so that moves never add up errors. */
export interface Gesture {
  /** Names the undo step; absent for drags that write nothing. */
  readonly label?: string
  move(pointer: PointerInput): void
  release(pointer: PointerInput): void
  /** What a cancelled gesture showed beside the document. */
  cancel?(): void
  /** Layers that it moves all alike; the same list as long as they are the same. */
  readonly carried?: readonly DocNode[]
  /** It changes sizes, which people read meanwhile. */
  readonly sizes?: boolean
  cursor?: { kind: string; angle?: number }
  draw?(pen: ChromePen): void
}
