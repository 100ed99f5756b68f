import type { Catalogue } from '../runtime.ts'

/** Turkish for the administration console. */
export const admin: Catalogue = {}
