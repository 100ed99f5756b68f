import { isFrame, type Kind } from '../document/kinds.ts'
import type { PrototypeDeviceType } from '../schema/index.ts'

/** What a prototype shows as screens, and how large. */

/** Whether prototypes can go to a layer as a screen: a frame or component right on the page or in a section. */
export const isScreen = (layer: Kind, parentType: string | null | undefined): boolean =>
  isFrame(layer) && layer.isStateGroup !== true && (parentType === 'CANVAS' || parentType === 'SECTION')

export type Scale = 'ACTUAL' | 'FIT' | 'FIT_WIDTH' | 'FILL' | 'RESPONSIVE'

interface Shown {
  /** The player's own order, if it has one. */
  scaleOrder?: readonly Scale[]
  /** A device is shown. */
  device?: boolean
  deviceType?: PrototypeDeviceType
  allWide?: boolean
  firstFrameWidth?: number
}

/** From this width on a first screen counts as a web page. */
const PAGE_WIDTH = 1024

/** The scales in the order in which they are offered; the first is where a presentation starts. */
export function scaleOrder({
  scaleOrder,
  device,
  deviceType,
  allWide,
  firstFrameWidth = 0,
}: Shown): readonly Scale[] {
  if (scaleOrder?.length && !device) return scaleOrder
  if (deviceType === 'PRESENTATION' || allWide) return ['FILL', 'ACTUAL', 'FIT', 'FIT_WIDTH', 'RESPONSIVE']
  if (deviceType === 'CUSTOM') return ['FIT', 'FILL', 'ACTUAL', 'RESPONSIVE', 'FIT_WIDTH']
  if (firstFrameWidth > PAGE_WIDTH) return ['ACTUAL', 'RESPONSIVE', 'FIT_WIDTH', 'FIT', 'FILL']
  return ['ACTUAL', 'FIT', 'FIT_WIDTH', 'RESPONSIVE', 'FILL']
}
