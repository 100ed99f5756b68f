/*
 * Renders the grid rows of the panel: a button with a small preview of the grid, the gap fields,
 * and the spans of layers placed in a grid. The button opens the size picker, which makes the
 * actual change to the dimensions. Gap and span fields write through the shared number field
 * handlers, with a function that turns a number into the fields of one node. The gap field is
 * exported on its own because the grid settings panel uses it too.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  addsRowsAutomatically,
  type GridAxis,
  MAX_GRID_TRACKS,
  maxSpanOf,
  tracksOf,
} from '../../../../shared/geometry/grid-tracks.ts'
import { SPACING_FIELDS } from '../../../../shared/schema/index.ts'
import { NumericInput, PropertyRow, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { createNumberFieldHandlers } from '../handlers.ts'
import { useParentLayers } from '../hooks.ts'
import { commonNumber, idsOf } from '../mixed.ts'
import { AnimatableField } from '../motion/MotionField.tsx'
import { ALWAYS_CHANGED, type ShownFields } from '../shown-fields.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { AutoLayoutSettingsButton } from './AutoLayoutRows.tsx'
import { GridSizePicker } from './GridSizePicker.tsx'
import { fieldsForGridSpan, gridSpanOf } from './grid.ts'

/** Largest number of columns and rows that the small preview of a grid shows. */
const MAX_PREVIEW_TRACKS = { columns: 6, rows: 4 }

/** Shows the number of columns and rows of a grid, and fields for the gaps between them. */
export function GridDimensionsRow({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  // The element that the picker is attached to also serves as its open state. Null means closed,
  // and a second click on the button sets it back to null.
  const [anchor, setAnchor] = useState<Element | null>(null)
  // The dimensions shown come from the first grid, even if several are selected. The gap fields
  // and the picker get all of them.
  const [grid] = nodes
  // Never below 1, so that an empty selection or a grid without tracks still gives a preview with
  // a cell and a valid `repeat()`.
  const columns = Math.max(1, grid ? tracksOf(grid, 'columns').length : 1)
  const rows = Math.max(1, grid ? tracksOf(grid, 'rows').length : 1)
  const auto = grid !== undefined && addsRowsAutomatically(grid)
  // Limits the preview but not the numbers beside it. A grid of 12 columns and 3 rows draws 6 × 3
  // = 18 cells, while the text still says 12 × 3.
  const [across, down] = [
    Math.min(columns, MAX_PREVIEW_TRACKS.columns),
    Math.min(rows, MAX_PREVIEW_TRACKS.rows),
  ]
  return (
    <PropertyRow
      labels={[t('Grid'), t('Gap')]}
      className="grid-row"
      action={<AutoLayoutSettingsButton nodes={nodes} />}
    >
      <button
        type="button"
        className="grid-button"
        aria-label={t(
          'Open grid dimensions picker. Current grid dimensions: {columns} columns and {rows} rows',
          { columns, rows: auto ? t('auto') : rows },
        )}
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        <span className="grid-board" style={{ gridTemplateColumns: `repeat(${across}, 1fr)` }}>
          {Array.from({ length: across * down }, (_, at) => (
            <i key={at} />
          ))}
        </span>
        <span>
          {columns} × {auto ? t('Auto') : rows}
        </span>
      </button>
      <div className="design-stack">
        <GridGapField nodes={nodes} axis="columns" />
        <GridGapField nodes={nodes} axis="rows" />
      </div>
      {anchor && <GridSizePicker anchor={anchor} grids={nodes} onClose={() => setAnchor(null)} />}
    </PropertyRow>
  )
}
// Both the dimensions and the gaps are marked as changed on any update of these fields, without
// comparing displayed values first.
GridDimensionsRow.shows = {
  size: ALWAYS_CHANGED,
  ...(Object.fromEntries(SPACING_FIELDS.map((field) => [field, ALWAYS_CHANGED])) as ShownFields),
} satisfies ShownFields

export function GridGapField({ nodes, axis }: { nodes: readonly NodeRecord[]; axis: GridAxis }) {
  const t = useT()
  const ed = useEditor()
  const field = axis === 'columns' ? 'gridColumnGap' : 'gridRowGap'
  const prefix = axis === 'columns' ? '24.al.spacing-horizontal' : '24.al.spacing-vertical'
  // A gap that isn't set reads as 0, so it counts as equal to a gap of 0 and the two don't show as
  // mixed.
  const get = (node: NodeRecord) => node[field] ?? 0
  // Used both when writing and as the last argument of the handlers, so that a value that isn't
  // limited by `min` of the input can't end up negative in the node. A result of -6 is written as
  // 0.
  const atLeastZero = (value: number) => Math.max(0, value)
  return (
    <AnimatableField field={axis === 'columns' ? 'GRID_COLUMN_GAP' : 'GRID_ROW_GAP'}>
      <VariableBindableField
        nodes={nodes}
        fields={[axis === 'columns' ? 'GRID_COLUMN_GAP' : 'GRID_ROW_GAP']}
        prefix={prefix}
      >
        <NumericInput
          label={axis === 'columns' ? t('Gap between columns') : t('Gap between rows')}
          prefix={prefix}
          min={0}
          value={commonNumber(nodes, get)}
          {...createNumberFieldHandlers(
            ed,
            'Gap',
            idsOf(nodes),
            get,
            (_, value) => ({ [field]: atLeastZero(value) }),
            atLeastZero,
          )}
        />
      </VariableBindableField>
    </AnimatableField>
  )
}

/** Fields for how many columns and rows the selected children of a grid span. */
export function GridSpanRow({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const parents = useParentLayers(nodes)
  const refs = idsOf(nodes)
  const field = (axis: GridAxis) => {
    // Holds one limit per layer, matched to `parents` by index, so both lists must keep the order
    // of `nodes`. A layer without a parent falls back to the general track limit. The field then
    // uses the smallest limit: with 3 and 5 the largest span that can be entered is 3, which fits
    // both layers.
    const most = nodes.map((node, at) => {
      const parent = parents[at]
      return parent ? maxSpanOf(parent, node, axis) : MAX_GRID_TRACKS
    })
    // Stays untranslated here because it is also passed to the handlers as the name of the edit.
    // Only the label of the input goes through `t`.
    const label = axis === 'columns' ? 'Column span' : 'Row span'
    const value = commonNumber(nodes, (node) => gridSpanOf(node, axis))
    return (
      <NumericInput
        key={axis}
        label={t(label)}
        prefix={axis === 'columns' ? '24.grid-column' : '24.grid-row'}
        min={1}
        max={Math.min(...most)}
        precision={0}
        value={value}
        {...createNumberFieldHandlers(
          ed,
          label,
          refs,
          (node) => gridSpanOf(node, axis),
          (node, next) => fieldsForGridSpan(ed, node, axis, next),
        )}
      />
    )
  }
  return (
    <PropertyRow labels={[t('Column span'), t('Row span')]}>
      {field('columns')}
      {field('rows')}
    </PropertyRow>
  )
}
