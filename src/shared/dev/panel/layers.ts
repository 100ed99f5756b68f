import type { GuidText } from '../../schema/index.ts'
import { normalizeForSearch } from '../../store/browse.ts'

/** Functions for the lists of layers and pages in Dev Mode. */

/**
 * Returns the selection after a click on a layer in the list. `isToggling` means that Shift, Command or Ctrl is
 * pressed.
 */
export function selectionAfterClick(
  selection: readonly GuidText[],
  id: GuidText,
  isToggling: boolean,
): GuidText[] {
  if (!isToggling) return [id]
  return selection.includes(id) ? selection.filter((each) => each !== id) : [...selection, id]
}

export function filterPagesByName<Page extends { name: string }>(
  pages: readonly Page[],
  query: string,
): Page[] {
  const wanted = normalizeForSearch(query.trim())
  return pages.filter(({ name }) => normalizeForSearch(name).includes(wanted))
}
