import type { Catalogue } from '../runtime.ts'

/** Turkish for access and roles. */
export const access: Catalogue = {}
