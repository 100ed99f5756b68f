/*
 * Lists the columns and rows of one grid and lets the user add, select, resize and remove them.
 * The selected tracks live in the shared `gridTracks` UI state by id, while the engine command and
 * the sizing functions take indices, so each section translates ids to indices when it renders.
 * Clicks don't change that state directly but send a selection command to the engine. Size changes
 * apply to the whole selection if the edited row is part of it.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  findTrackIndicesByIds,
  type GridAxis,
  removeTrackAt,
  type Track,
  tracksOf,
} from '../../../../shared/geometry/grid-tracks.ts'
import { Icon, IconButton, MenuButton, PanelSection, TextInput, useT } from '../../../design/index.ts'
import { useEditor, useNodes, useUi } from '../../controller/hooks.ts'
import { finalChange, readLayers } from '../handlers.ts'
import { childIds } from '../hooks.ts'
import { GridGapField } from './GridRows.tsx'
import {
  parseTrackLabel,
  setGridTrackCounts,
  trackLabel,
  trackSizingForType,
  trackSizingMenu,
  writeTrackSizing,
} from './grid.ts'

/**
 * Panel for editing the columns and rows of a grid one by one. It replaces all sections while the grid's settings are
 * open or some of its columns or rows are selected.
 */
export function GridSettingsPanel({ frame }: { frame: string }) {
  const t = useT()
  const ed = useEditor()
  // The frame may have been deleted while its id is still in the UI state. `grid` is then null,
  // and the panel renders nothing.
  const [grid = null] = useNodes([frame])
  if (!grid) return null
  // Clears the UI state that keeps this panel open and also sends the engine an empty track
  // selection, so that no track stays selected after leaving. The axis doesn't matter much here
  // because the list is empty.
  const close = () => {
    ed.ui.set({ gridSettings: null, gridTracks: null, gridTrackEditor: null })
    ed.engine.command('SELECT_GRID_TRACKS', { frame, axis: 'COLUMNS', tracks: [] })
    ed.focusCanvas()
  }
  return (
    <>
      <header className="design-header">
        <IconButton icon="24.chevron.left" label={t('Back')} onClick={close} />
        <h2 className="design-kind">{t('Grid settings')}</h2>
      </header>
      <GridTracksSection grid={grid} axis="columns" />
      <GridTracksSection grid={grid} axis="rows" />
    </>
  )
}

const ENGINE_AXIS = { columns: 'COLUMNS', rows: 'ROWS' } as const

function GridTracksSection({ grid, axis }: { grid: NodeRecord; axis: GridAxis }) {
  const t = useT()
  const ed = useEditor()
  const chosen = useUi((ui) => ui.gridTracks)
  const tracks = tracksOf(grid, axis)
  const columns = axis === 'columns'
  // The selection belongs to one frame and one axis. The section for the other axis gets an empty
  // list, so selecting column 2 doesn't highlight row 2.
  const selected =
    chosen?.frame === grid.guid && chosen.axis === axis
      ? findTrackIndicesByIds(grid, axis, chosen.tracks)
      : []
  // Adding a track means asking for one more than there are now, so 3 columns become 4. Just the
  // count for this axis is passed.
  const add = () =>
    setGridTrackCounts(ed, [grid.guid], columns ? 'Add column' : 'Add row', finalChange('pick'), {
      [axis]: tracks.length + 1,
    })
  const select = (index: number, more: boolean) => {
    const others = selected.filter((each) => each !== index)
    // Without a modifier key the clicked track replaces the selection. With one it toggles: from
    // [0, 2], index 2 gives [0] and index 1 gives [0, 2, 1]. `others` is shorter than `selected`
    // exactly when the track was selected before.
    const tracks = !more ? [index] : others.length < selected.length ? others : [...selected, index]
    ed.engine.command('SELECT_GRID_TRACKS', { frame: grid.guid, axis: ENGINE_AXIS[axis], tracks })
  }
  const remove = (index: number) => {
    // Removing a track can affect the children as well, so their current records are read and
    // passed along with the grid.
    const items = readLayers(ed, childIds(ed, grid.guid)).map((node) => ({ guid: node.guid, node }))
    const change = removeTrackAt(grid, axis, index, items)
    if (!change) return
    // The batch keeps the change to the grid and the changes to its children together as one edit.
    // Without it, the children could be left with positions that don't match the new tracks.
    ed.batch(columns ? 'Remove column' : 'Remove row', () => {
      ed.engine.setProps([grid.guid], change.frame)
      for (const item of change.items) ed.engine.setProps([item.guid], item.fields)
    })
  }
  return (
    <PanelSection
      title={columns ? t('Columns') : t('Rows')}
      actions={
        <IconButton icon="24.plus.small" label={columns ? t('Add column') : t('Add row')} onClick={add} />
      }
    >
      <div className="grid-tracks">
        <div className="grid-gap">
          <span>{t('Gap')}</span>
          <GridGapField nodes={[grid]} axis={axis} />
        </div>
        {tracks.map((track, index) => (
          <GridTrackRow
            key={track.id}
            grid={grid}
            axis={axis}
            track={track}
            index={index}
            selected={selected}
            onSelect={(more) => select(index, more)}
            onRemove={tracks.length > 1 ? () => remove(index) : undefined}
          />
        ))}
      </div>
    </PanelSection>
  )
}

interface TrackRowProps {
  grid: NodeRecord
  axis: GridAxis
  track: Track
  index: number
  /** Indices of the selected columns, or of the selected rows if `axis` is `rows`. */
  selected: readonly number[]
  onSelect: (more: boolean) => void
  /**
   * Left out when the track is the last one on its axis, which disables the remove button. A grid
   * therefore keeps at least one column and one row here.
   */
  onRemove?: () => void
}

function GridTrackRow({ grid, axis, track, index, selected, onSelect, onRemove }: TrackRowProps) {
  const t = useT()
  const ed = useEditor()
  const isSelected = selected.includes(index)
  // With tracks 0 and 2 selected, a new size for track 2 is written to both, but a new size for
  // track 1 goes to track 1 alone and leaves the selection as it is.
  const editedTracks = isSelected ? selected : [index]
  const name = axis === 'columns' ? t('Column {n}', { n: index + 1 }) : t('Row {n}', { n: index + 1 })
  return (
    <div className="grid-track" data-selected={isSelected ? '' : undefined}>
      <button
        type="button"
        className="grid-track-name"
        aria-pressed={isSelected}
        onClick={(event) => onSelect(event.shiftKey || event.metaKey || event.ctrlKey)}
      >
        {index + 1}
      </button>
      <span className="menu-field">
        <TextInput
          label={name}
          value={trackLabel(track)}
          onCommit={(text) => {
            // Text that can't be read as a size writes nothing, so the tracks keep their sizing.
            const sizing = parseTrackLabel(text)
            if (sizing) writeTrackSizing(ed, grid.guid, axis, editedTracks, sizing)
          }}
        />
        <MenuButton
          label={name}
          overField=".menu-field"
          entries={() => trackSizingMenu(grid, axis, index)}
          onSelect={(id) =>
            writeTrackSizing(
              ed,
              grid.guid,
              axis,
              editedTracks,
              trackSizingForType(grid, axis, index, id as Track['sizing']['type']),
            )
          }
        >
          <Icon name="16.chevron.down" />
        </MenuButton>
      </span>
      <IconButton
        icon="24.minus.small"
        tone="secondary"
        label={axis === 'columns' ? t('Remove column') : t('Remove row')}
        disabled={!onRemove}
        onClick={onRemove}
      />
    </div>
  )
}
