import type { Feature } from '../../registry.ts'
import { attachRestRunner } from '../../rest-api/runner.ts'

/**
 * Lets the open editor process requests to the cloud service's REST API, for example requests to render layers of the
 * file.
 */
export const feature: Feature = { attach: attachRestRunner }
