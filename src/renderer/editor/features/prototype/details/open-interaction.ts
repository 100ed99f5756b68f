import type { Placement } from '../../../../design/index.ts'

/** The interaction whose details are open, and where their popover is placed. */
export interface OpenInteraction {
  node: string
  /**
   * Identifies the interaction, because its index changes if other users remove one before it. Interactions from other
   * programs may have no id.
   */
  id?: string
  /** Index in the layer's list of interactions, not counting deleted ones. */
  index: number
  anchor: Element | DOMRect
  placement?: Placement
  gap?: number
}
