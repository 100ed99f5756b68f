import { attachRestRunner } from '../../outside/runner.ts'
import type { Feature } from '../../registry.ts'

/** Answers outside programs that ask the cloud service about the file. */
export const feature: Feature = { attach: attachRestRunner }
