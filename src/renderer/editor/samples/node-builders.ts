import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'

/** Functions that create the nodes of the built-in documents. */

export interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

/** Converts a colour from 0xRRGGBB. */
export const colorFromHex = (rgb: number, alpha = 1): Rgba => ({
  r: ((rgb >> 16) & 255) / 255,
  g: ((rgb >> 8) & 255) / 255,
  b: (rgb & 255) / 255,
  a: alpha,
})

/**
 * Returns the text that determines the position of a parent's child number `i`. Documents store positions as texts, and
 * sort siblings by them.
 */
export const sortKeyAt = (i: number): string => String.fromCharCode(33 + i)

export const translateTo = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })

export const createNode = (fields: object): EngineNodeChange =>
  ({ ...fields, phase: 'CREATED' }) as EngineNodeChange

export const solidFill = (rgb: number) => [
  { type: 'SOLID' as const, color: colorFromHex(rgb), opacity: 1, visible: true },
]

export const createPage = (
  guid: string,
  name: string,
  pageIndex: number,
  backgroundHex = 0xf5f5f5,
): EngineNodeChange =>
  createNode({
    guid,
    type: 'CANVAS',
    name,
    parentIndex: { guid: '0:0', position: sortKeyAt(pageIndex) },
    backgroundColor: colorFromHex(backgroundHex),
    backgroundEnabled: true,
  })

/** Returns the hidden page that contains variables and styles. */
export const createInternalPage = (): EngineNodeChange =>
  createNode({
    guid: '0:2',
    type: 'CANVAS',
    name: 'Internal Only Canvas',
    parentIndex: { guid: '0:0', position: '~' },
    internalOnly: true,
    visible: false,
  })

export const createRoot = (): EngineNodeChange =>
  createNode({ guid: '0:0', type: 'DOCUMENT', name: 'Document' })

export const createDocumentMessage = (nodeChanges: EngineNodeChange[], blobs?: string[]): EngineMessage => ({
  type: 'NODE_CHANGES',
  sessionID: 0,
  nodeChanges,
  ...(blobs && { blobs }),
})
