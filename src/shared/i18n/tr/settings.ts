import type { Catalogue } from '../runtime.ts'

/** Turkish for the settings window. */
export const settings: Catalogue = {}
