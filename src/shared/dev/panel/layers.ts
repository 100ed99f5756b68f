import type { GuidText } from '../../schema/index.ts'
import { searchKey } from '../../store/browse.ts'

/** The lists of layers and pages beside a design that developers look at. */

/** The selection after a press on a row; `adding` with Shift, Command or Ctrl held. */
export function pressedSelection(selection: readonly GuidText[], id: GuidText, adding: boolean): GuidText[] {
  if (!adding) return [id]
  return selection.includes(id) ? selection.filter((each) => each !== id) : [...selection, id]
}

export function pagesNamed<Page extends { name: string }>(pages: readonly Page[], query: string): Page[] {
  const wanted = searchKey(query.trim())
  return pages.filter(({ name }) => searchKey(name).includes(wanted))
}
