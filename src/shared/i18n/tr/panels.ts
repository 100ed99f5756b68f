import type { Catalogue } from '../runtime.ts'

/** Turkish for the editor's panels. */
export const panels: Catalogue = {}
