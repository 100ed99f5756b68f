import type { Catalogue } from '../runtime.ts'

/** Turkish for converting a file to a Social file. */
export const convert: Catalogue = {}
