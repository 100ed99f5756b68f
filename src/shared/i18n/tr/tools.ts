import type { Catalogue } from '../runtime.ts'

/** Turkish for tools and their settings. */
export const tools: Catalogue = {}
