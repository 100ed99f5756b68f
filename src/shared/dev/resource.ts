import type { GuidText } from '../schema/index.ts'

/** A link on a layer: an issue, code, a page of a catalogue. */
export interface DevResourceRecord {
  id: string
  fileKey: string
  nodeId: GuidText
  name: string
  url: string
  createdBy: string
  createdAt: number
  updatedAt: number
}
/** Most links of one layer. */
export const DEV_RESOURCE_LIMIT = 10
export const DEV_RESOURCE_URL_LENGTH = 2048
