import type { Catalogue } from '../runtime.ts'

/** Turkish for the editor's own messages and menus. */
export const editor: Catalogue = {}
