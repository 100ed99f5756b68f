import type { Catalogue } from '../runtime.ts'

/** Turkish for the file browser. */
export const files: Catalogue = {}
