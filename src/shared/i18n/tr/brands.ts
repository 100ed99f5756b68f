import type { Catalogue } from '../runtime.ts'

/** Turkish for the Brands screen. */
export const brands: Catalogue = {}
