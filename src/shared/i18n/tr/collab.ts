import type { Catalogue } from '../runtime.ts'

/** Turkish for comments and live cooperation. */
export const collab: Catalogue = {}
