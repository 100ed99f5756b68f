import type { Catalogue } from '../runtime.ts'

/** Turkish for sharing and publishing. */
export const share: Catalogue = {}
