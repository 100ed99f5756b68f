import { isFrame, type LayerKind } from '../document/layer-kinds.ts'
import type { PrototypeDeviceType } from '../schema/index.ts'

/** Determines which frames are the screens of a prototype, and at which scales they can be shown. */

/**
 * Whether prototypes can navigate to a layer as a screen. It must be a frame or component directly on the page or in a
 * section.
 */
export const isScreen = (layer: LayerKind, parentType: string | null | undefined): boolean =>
  isFrame(layer) && layer.isStateGroup !== true && (parentType === 'CANVAS' || parentType === 'SECTION')

export type PresentationScale = 'ACTUAL' | 'FIT' | 'FIT_WIDTH' | 'FILL' | 'RESPONSIVE'

interface PresentationContext {
  /** The order in which the player offers the scales, if it is fixed. Ignored when a device is shown. */
  scaleOrder?: readonly PresentationScale[]
  /** Whether the prototype is shown inside a device. */
  device?: boolean
  deviceType?: PrototypeDeviceType
  allWide?: boolean
  firstFrameWidth?: number
}

/** If the first screen is wider than this, in pixels, the prototype is shown like a web page. */
const PAGE_WIDTH = 1024

/** Returns the scales in the order in which the player offers them. The first one is the default. */
export function orderPresentationScales({
  scaleOrder,
  device,
  deviceType,
  allWide,
  firstFrameWidth = 0,
}: PresentationContext): readonly PresentationScale[] {
  if (scaleOrder?.length && !device) return scaleOrder
  if (deviceType === 'PRESENTATION' || allWide) return ['FILL', 'ACTUAL', 'FIT', 'FIT_WIDTH', 'RESPONSIVE']
  if (deviceType === 'CUSTOM') return ['FIT', 'FILL', 'ACTUAL', 'RESPONSIVE', 'FIT_WIDTH']
  if (firstFrameWidth > PAGE_WIDTH) return ['ACTUAL', 'RESPONSIVE', 'FIT_WIDTH', 'FIT', 'FILL']
  return ['ACTUAL', 'FIT', 'FIT_WIDTH', 'RESPONSIVE', 'FILL']
}
