import type { GuidText } from '../schema/index.ts'

/** A link that a developer added to a layer, for example to an issue, to code or to documentation. */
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
/** Maximum number of links on a layer. */
export const DEV_RESOURCE_LIMIT = 10
export const DEV_RESOURCE_URL_LENGTH = 2048
