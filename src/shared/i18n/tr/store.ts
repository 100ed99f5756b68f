import type { Catalogue } from '../runtime.ts'

/** Turkish for messages of the store. */
export const store: Catalogue = {}
