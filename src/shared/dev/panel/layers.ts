import type { GuidText } from '../../schema/index.ts'
import { searchKey } from '../../store/browse.ts'

/** Functions for the lists of layers and pages in Dev Mode. */

/**
 * Returns the selection after a click on a layer in the list. `adding` means that Shift, Command or Ctrl is pressed.
 */
export function selectionAfterClick(
  selection: readonly GuidText[],
  id: GuidText,
  adding: boolean,
): GuidText[] {
  if (!adding) return [id]
  return selection.includes(id) ? selection.filter((each) => each !== id) : [...selection, id]
}

export function filterPagesByName<Page extends { name: string }>(
  pages: readonly Page[],
  query: string,
): Page[] {
  const wanted = searchKey(query.trim())
  return pages.filter(({ name }) => searchKey(name).includes(wanted))
}
