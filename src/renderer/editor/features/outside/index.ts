import { attachRestRunner } from '../../outside/runner.ts'
import type { Feature } from '../../registry.ts'

/**
 * Processes requests of the cloud service's REST API that need an editor, for example for rendering layers of the open
 * file.
 */
export const feature: Feature = { attach: attachRestRunner }
