import type { PageRow } from '../../../../engine/index.ts'
import type { EditorController } from './controller.ts'

/** A page without layers whose name starts with dashes is a line between pages, with a title or without. */

const UNTITLED = /^\s*-{3,}\s*$/
const TITLED = /^\s*-{3,}\s+(\S.*?)\s*$/

export const isDividerName = (name: string): boolean => UNTITLED.test(name)

/** Null for a name that makes no titled divider. */
export const dividerTitle = (name: string): string | null =>
  isDividerName(name) ? null : (TITLED.exec(name)?.[1] ?? null)

export const dividerName = (title: string): string => (title.trim() ? `--- ${title.trim()}` : '---')

export const isDivider = ({ engine }: EditorController, { guid, name }: Pick<PageRow, 'guid' | 'name'>) =>
  (dividerTitle(name) !== null || isDividerName(name)) &&
  !engine.readNode(guid, { fields: [], childIds: true })?.childIds?.length
