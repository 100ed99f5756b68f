import type { Catalogue } from '../runtime.ts'

/** Turkish for windows, menus and messages of the application. */
export const app: Catalogue = {}
