import type { PageRow } from '../../../../engine/index.ts'
import type { EditorController } from './controller.ts'

/**
 * Dividers in the list of pages. An empty page is shown as a divider if its name consists of at least three dashes,
 * optionally followed by a title.
 */

const UNTITLED_DIVIDER = /^\s*-{3,}\s*$/
const TITLED_DIVIDER = /^\s*-{3,}\s+(\S.*?)\s*$/

export const isUntitledDividerName = (name: string): boolean => UNTITLED_DIVIDER.test(name)

/** Returns the title in the name of a divider page, such as "Icons" for "--- Icons". Null if there is none. */
export const dividerTitle = (name: string): string | null =>
  isUntitledDividerName(name) ? null : (TITLED_DIVIDER.exec(name)?.[1] ?? null)

export const dividerName = (title: string): string => (title.trim() ? `--- ${title.trim()}` : '---')

export const isDividerPage = ({ engine }: EditorController, { guid, name }: Pick<PageRow, 'guid' | 'name'>) =>
  (dividerTitle(name) !== null || isUntitledDividerName(name)) &&
  !engine.readNode(guid, { fields: [], childIds: true })?.childIds?.length
