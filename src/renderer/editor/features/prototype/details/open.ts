import type { Placement } from '../../../../design/index.ts'

/** The interaction whose details are open. */
export interface OpenInteraction {
  node: string
  /** Found by its id where it has one: others may remove those before it meanwhile. */
  id?: string
  /** Its place among the layer's live interactions. */
  index: number
  anchor: Element | DOMRect
  placement?: Placement
  gap?: number
}
