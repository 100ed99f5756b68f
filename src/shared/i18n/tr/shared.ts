import type { Catalogue } from '../runtime.ts'

/** Turkish for texts that several areas share. */
export const shared: Catalogue = {}
