import type { Feature } from '../../registry.ts'
import { attachRestRunner } from '../../rest-api/runner.ts'

/**
 * Processes requests of the cloud service's REST API that need an editor, for example for rendering layers of the open
 * file.
 */
export const feature: Feature = { attach: attachRestRunner }
