/*
 * Spreads a block of copied cells over the table, to the right and down from the starting cell,
 * and writes them in one call. Afterwards one toast reports the locked roles and the cells that
 * didn't fit.
 */
import { t, tp } from '../../../../shared/i18n/index.ts'
import {
  type CellColumn,
  PASTABLE_COLUMNS,
  parsePastedCells,
  ROLE_LABEL,
} from '../../../../shared/social/index.ts'
import { errorText } from '../../../brands/brands-repository.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { canWritePosts } from '../../social/board.ts'
import { type PastedCell, pasteCellsIntoPosts } from '../../social/many-posts.ts'
import { newStepRunner } from '../../social/post-data.ts'

/**
 * Pastes cells from a spreadsheet into the table, starting at the given cell. Cells that don't fit into the table are
 * left out, and a toast shows their number.
 */
export function pasteSpreadsheetCells(
  ed: EditorController,
  orderedPostIds: readonly string[],
  startPostId: string,
  startColumn: CellColumn,
  clipboardText: string,
): void {
  const grid = parsePastedCells(clipboardText)
  // Text that isn't a grid, or a board that can't be written to, ends the paste without a message.
  if (!grid || !canWritePosts(ed)) return
  const [top, left] = [orderedPostIds.indexOf(startPostId), PASTABLE_COLUMNS.indexOf(startColumn)]
  const cells: PastedCell[] = []
  let beyond = 0
  for (const [down, row] of grid.entries())
    for (const [right, value] of row.entries()) {
      // An index past the end gives undefined. With three posts, two rows pasted at the last one
      // fill that post, and the second row counts as beyond.
      const [post, under] = [orderedPostIds[top + down], PASTABLE_COLUMNS[left + right]]
      if (post && under) cells.push({ id: post, column: under, value })
      else beyond++
    }
  try {
    // Locked roles come back as a result and not as an error.
    const locked = pasteCellsIntoPosts(ed, newStepRunner(ed), cells)
    const said = [
      locked.length > 0 &&
        t('{role} is locked in this template', {
          role: locked.map((role) => t(ROLE_LABEL[role])).join(', '),
        }),
      beyond > 0 &&
        tp(
          beyond,
          '{n} cell lay beyond the table and was left out',
          '{n} cells lay beyond the table and were left out',
        ),
    ].filter(Boolean)
    if (said.length) showToast({ message: said.join('. ') })
  } catch (error) {
    showToast({ kind: 'error', message: errorText(error) })
  }
}
