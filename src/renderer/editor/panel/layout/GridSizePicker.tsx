/*
 * Lets the user set the dimensions of one or more grids by clicking a cell, typing counts or
 * dragging the column field. All of these end in `setGridTrackCounts` with the ids of all grids,
 * while the highlighted cells reflect the first grid only. Choosing a cell closes the popover, but
 * the count fields leave it open, so several edits can pile up before it closes. For that reason a
 * snapshot is taken when it opens, and Escape goes back to it.
 */
import { useEffect, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { addsRowsAutomatically, MAX_GRID_TRACKS, tracksOf } from '../../../../shared/geometry/grid-tracks.ts'
import {
  Button,
  Icon,
  MenuButton,
  NumericInput,
  Popover,
  TextInput,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { cancelScrub, finalChange } from '../handlers.ts'
import { idsOf, mixedNumber, mixedValue } from '../mixed.ts'
import {
  createGridSnapshot,
  type GridCounts,
  parseRowCount,
  restoreGrids,
  rowCountLabel,
  setGridTrackCounts,
} from './grid.ts'

const PICKER_COLUMNS = 8
const PICKER_ROWS = 6
const PICKER_WIDTH = 216

interface Props {
  anchor: Element
  grids: readonly NodeRecord[]
  onClose: () => void
}

/**
 * Popover for choosing how many columns and rows a grid has. A click on a cell makes it the bottom right cell of the
 * grid. Escape restores the grid as it was when the popover opened.
 */
export function GridSizePicker({ anchor, grids, onClose }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(grids)
  const picker = useRef<HTMLDivElement>(null)
  // The initializer runs on the first render only, so the snapshot keeps the state from before any
  // edit even though `grids` changes with each one.
  const [before] = useState(() => createGridSnapshot(ed, refs))
  const [preview, setPreview] = useState<{ column: number; row: number } | null>(null)
  const [grid] = grids
  const columns = grid ? tracksOf(grid, 'columns').length : 1
  const rows = Math.max(1, grid ? tracksOf(grid, 'rows').length : 1)

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Escape is ignored unless the focus is inside the popover. The check starts at the parent
      // of the content, so it also covers elements that the popover itself places around it.
      if (event.key !== 'Escape' || !picker.current?.parentElement?.contains(document.activeElement)) return
      // Drop an edit that is still running, such as a drag, before restoring. Otherwise it would
      // still be open on top of the restored grids.
      ed.cancelEdit()
      restoreGrids(ed, before)
    }
    // listen on `window`, because the popover handles Escape on the document and stops the event there
    window.addEventListener('keydown', onKeyDown, true)
    // The capture flag has to match the one used when adding, or the listener would stay on
    // `window` after the popover closes.
    return () => window.removeEventListener('keydown', onKeyDown, true)
  }, [ed, before])

  // Opens the settings for the first grid, with its first column selected. The popover closes in
  // any case, even if there is no grid.
  const openSettings = () => {
    onClose()
    if (!grid) return
    ed.ui.set({ gridSettings: grid.guid })
    ed.engine.command('SELECT_GRID_TRACKS', { frame: grid.guid, axis: 'COLUMNS', tracks: [0] })
  }
  return (
    <Popover
      anchor={anchor}
      placement="bottom-start"
      label={t('Grid dimensions picker')}
      width={PICKER_WIDTH}
      onClose={onClose}
    >
      <div ref={picker} className="grid-picker">
        <GridCountFields refs={refs} grids={grids} />
        <div
          className="grid-cells"
          role="radiogroup"
          aria-label={t('Grid dimensions')}
          style={{ gridTemplateColumns: `repeat(${PICKER_COLUMNS}, 1fr)` }}
          onPointerLeave={() => setPreview(null)}
        >
          {Array.from({ length: PICKER_ROWS * PICKER_COLUMNS }, (_, at) => {
            // Cells are numbered row by row and counted from 1. With 8 columns, index 10 is column
            // 10 % 8 + 1 = 3 and row 1 + 1 = 2.
            const [column, row] = [(at % PICKER_COLUMNS) + 1, Math.floor(at / PICKER_COLUMNS) + 1]
            const name = `${column} × ${row}`
            // Only the chosen cell can be reached with Tab, and the arrow keys move on from there.
            // If the grid is larger than the 8 × 6 cells, none is chosen and the first cell takes
            // that role, so the keyboard can still get in.
            const chosen = column === columns && row === rows
            return (
              <button
                key={name}
                type="button"
                role="radio"
                aria-checked={chosen}
                aria-label={name}
                tabIndex={chosen || (at === 0 && (columns > PICKER_COLUMNS || rows > PICKER_ROWS)) ? 0 : -1}
                data-on={column <= columns && row <= rows ? '' : undefined}
                data-preview={preview && column <= preview.column && row <= preview.row ? '' : undefined}
                {...tooltipProps(name)}
                onPointerEnter={() => setPreview({ column, row })}
                onFocus={() => setPreview({ column, row })}
                onClick={() => {
                  setGridTrackCounts(ed, refs, 'Grid', finalChange('pick'), { columns: column, rows: row })
                  onClose()
                }}
                onKeyDown={(event) => {
                  // Moving down or up is a jump by a whole row of cells. Any other key gives
                  // undefined and is left alone.
                  const by = {
                    ArrowRight: 1,
                    ArrowLeft: -1,
                    ArrowDown: PICKER_COLUMNS,
                    ArrowUp: -PICKER_COLUMNS,
                  }[event.key]
                  // An index outside the cells finds no element, so the key does nothing at the
                  // top and bottom edges. Sideways moves run on between rows: right from index 7
                  // goes to index 8, the first cell of the next row.
                  const next = by && event.currentTarget.parentElement?.children[at + by]
                  if (!next) return
                  event.preventDefault()
                  ;(next as HTMLElement).focus()
                }}
              />
            )
          })}
        </div>
        <Button variant="ghost" fullWidth icon="24.adjust.small" onClick={openSettings}>
          {t('Open grid settings')}
        </Button>
      </div>
    </Popover>
  )
}

function GridCountFields({ refs, grids }: { refs: readonly string[]; grids: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const rows = mixedValue(grids.map(rowCountLabel)) ?? ''
  const auto = grids.every(addsRowsAutomatically)
  // Used when the user switches to 'Fixed'. A grid that adds rows automatically and has 3 rows at
  // the moment is then fixed at 3, and the count is at least 1. With several grids, the count of
  // the first is written to all.
  const first = Math.max(1, grids[0] ? tracksOf(grids[0], 'rows').length : 1)
  const setColumns = (columns: GridCounts['columns'], info: ChangeInfo) => {
    // Revert the earlier values of this drag first. If one of them removed columns, these come back with their
    // children.
    ed.cancelEdit()
    // `columns` is a number or a function of the own count. After the revert, the own count is the
    // one from before the drag, so 3 columns with an offset of 2 give 5, whatever the offsets in
    // between had written.
    setGridTrackCounts(ed, refs, 'Number of columns', info, { columns })
  }
  // Null means that the typed text isn't a row count, and nothing is written then. Automatic rows
  // are requested with `auto` and not with a number.
  const setRows = (want: number | 'auto' | null) => {
    if (want !== null)
      setGridTrackCounts(
        ed,
        refs,
        'Number of rows',
        finalChange('type'),
        want === 'auto' ? { auto: true } : { rows: want },
      )
  }
  return (
    <div className="grid-counts">
      <NumericInput
        label={t('Number of columns')}
        prefix="24.grid-column"
        min={1}
        max={MAX_GRID_TRACKS}
        precision={0}
        value={mixedNumber(grids.map((grid) => tracksOf(grid, 'columns').length))}
        onChange={setColumns}
        onExpression={setColumns}
        onStep={(delta) => setColumns((own) => own + delta, finalChange('step'))}
        onScrubBy={(offset, info) => setColumns((own) => own + offset, info)}
        onCancel={() => cancelScrub(ed)}
      />
      <span aria-hidden>×</span>
      <span className="menu-field">
        <TextInput
          label={t('Number of rows')}
          prefix="24.grid-row"
          value={rows}
          onCommit={(text) => setRows(parseRowCount(text))}
        />
        <MenuButton
          label={t('Number of rows')}
          overField=".menu-field"
          entries={[
            { id: 'fixed', label: t('Fixed'), checked: !auto },
            { id: 'auto', label: t('Auto'), checked: auto },
          ]}
          onSelect={(id) => setRows(id === 'auto' ? 'auto' : first)}
        >
          <Icon name="16.chevron.down" />
        </MenuButton>
      </span>
    </div>
  )
}
