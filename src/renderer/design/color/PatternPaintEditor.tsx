/*
 * Shows the controls for a pattern paint: a preview with a button for the source layer, then tile
 * type, scale, spacing and a grid of anchor points. It keeps no state of its own: values are read
 * from `edit.value`, and every change sends a full copy of that paint with the new fields. Tile
 * type and anchor go through `pick` as final changes, while the numeric fields pass on the `info`
 * they get with each change and call `edit.revert` on cancel.
 */
import type { KeyboardEvent } from 'react'
import type { PatternAlignment, PickerPaint } from '../../../shared/design/paint.ts'
import { useT } from '../../boot/locale.ts'
import { SegmentedControl } from '../basic/SegmentedControl.tsx'
import { Icon } from '../icons/Icon.tsx'
import { NumericInput } from '../numbers/NumericInput.tsx'
import type { PaintEdit } from './use-paint-edit.ts'

export interface PatternInputs {
  previewUrl?: string | null
  /** Name of the layer that the pattern repeats. */
  source?: string | null
  /**
   * While true, the source button is shown as pressed and asks for a click on a layer instead of
   * naming the source.
   */
  selecting?: boolean
  onSelectSource?: () => void
}

/**
 * The index is also the column or row in the anchor grid, so START must stay first and END last.
 */
const ALIGNMENTS: readonly PatternAlignment[] = ['START', 'CENTER', 'END']
const ARROW_STEPS: Readonly<Record<string, readonly [column: number, row: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}
/**
 * Listed row by row, so the index is row * 3 + column. Index 5, for example, is column 2 in row 1,
 * "Align right". Another order would give the buttons wrong labels.
 */
const ANCHORS = [
  'Align top left',
  'Align top center',
  'Align top right',
  'Align left',
  'Align center',
  'Align right',
  'Align bottom left',
  'Align bottom center',
  'Align bottom right',
]

export function PatternPaintEditor({ edit, pattern }: { edit: PaintEdit; pattern?: PatternInputs }) {
  const t = useT()
  const { value } = edit
  // Spacing is stored as a fraction and shown in percent: 0.25 appears as 25, and typing 50 stores
  // 0.5.
  const spacing = value.patternSpacing ?? { x: 0, y: 0 }
  const pick = (fields: Partial<PickerPaint>) =>
    edit.send({ ...value, ...fields }, { final: true, source: 'pick' })
  // Column and row of the current anchor. A missing alignment counts as START, so a horizontal
  // CENTER with no vertical value gives [1, 0].
  const anchor = [value.horizontalAlignment, value.verticalAlignment].map((at) =>
    ALIGNMENTS.indexOf(at ?? 'START'),
  )
  const pickAnchor = (column = 0, row = 0) =>
    pick({ horizontalAlignment: ALIGNMENTS[column], verticalAlignment: ALIGNMENTS[row] })
  // Moves the choice and the focus together, as is usual for radio groups. Keys other than the
  // arrows keep their normal effect.
  const onAnchorKey = (event: KeyboardEvent<HTMLElement>) => {
    const by = ARROW_STEPS[event.key]
    if (!by) return
    event.preventDefault()
    // The position stops at the edges and doesn't wrap: ArrowRight in column 2 stays in column 2.
    const [column = 0, row = 0] = anchor.map((at, axis) => Math.min(2, Math.max(0, at + (by[axis] ?? 0))))
    // The focus is then set by child index, so the buttons must remain the direct children of the
    // group, in the order of `ANCHORS`.
    pickAnchor(column, row)
    ;(event.currentTarget.children[row * 3 + column] as HTMLElement).focus()
  }
  // Copies `spacing` before replacing one axis, so that the other axis keeps its value.
  const gap = (axis: 'x' | 'y') => (
    <NumericInput
      label={t(axis === 'x' ? 'Spacing X' : 'Spacing Y')}
      prefix={axis.toUpperCase()}
      unit="%"
      min={-100}
      max={10_000}
      precision={0}
      scrubHandle={axis === 'x' ? 'previous' : undefined}
      value={Math.round(spacing[axis] * 100)}
      onCancel={edit.revert}
      onChange={(percent, info) =>
        edit.send({ ...value, patternSpacing: { ...spacing, [axis]: percent / 100 } }, info)
      }
    />
  )
  return (
    <div className="ds-pattern">
      <div className="ds-media-preview">
        <div
          role="img"
          aria-label={
            pattern?.source
              ? t('Pattern source: {source}', { source: pattern.source })
              : t('No pattern source')
          }
          data-empty={pattern?.previewUrl ? undefined : ''}
          style={
            pattern?.previewUrl
              ? { background: `url(${JSON.stringify(pattern.previewUrl)}) center / contain no-repeat` }
              : undefined
          }
        />
        <button
          type="button"
          aria-pressed={pattern?.selecting ?? false}
          disabled={!pattern}
          className="ds-pattern-source"
          onClick={pattern?.onSelectSource}
        >
          <Icon name="24.move" />
          {pattern?.selecting ? t('Click a layer…') : (pattern?.source ?? t('Select source…'))}
        </button>
      </div>
      <div className="ds-pattern-grid">
        <span>{t('Tile type')}</span>
        <SegmentedControl
          fullWidth
          label={t('Tile type')}
          value={(value.patternTileType ?? 'RECTANGULAR') === 'RECTANGULAR' ? 'RECTANGULAR' : 'HEXAGONAL'}
          options={[
            { value: 'RECTANGULAR', icon: '24.tile.rectangular', tooltip: t('Rectangular') },
            { value: 'HEXAGONAL', icon: '24.tile.hexagonal', tooltip: t('Hexagonal') },
          ]}
          onChange={(type) =>
            pick({ patternTileType: type === 'HEXAGONAL' ? 'HORIZONTAL_HEXAGONAL' : 'RECTANGULAR' })
          }
        />
        <span>{t('Scale')}</span>
        <NumericInput
          label={t('Scale')}
          prefix="24.scale"
          scrubHandle="previous"
          unit="%"
          min={1}
          max={10_000}
          precision={0}
          value={Math.round((value.scale ?? 1) * 100)}
          onCancel={edit.revert}
          onChange={(percent, info) => edit.send({ ...value, scale: percent / 100 }, info)}
        />
        <span>{t('Spacing')}</span>
        {gap('x')}
        <span />
        {gap('y')}
        <span>{t('Alignment')}</span>
        <div role="radiogroup" aria-label={t('Anchor point')} className="ds-anchors" onKeyDown={onAnchorKey}>
          {ANCHORS.map((name, at) => {
            const [column, row] = [at % 3, Math.floor(at / 3)]
            // Only the checked button can be reached with Tab; the arrow keys lead to the others.
            const checked = anchor[0] === column && anchor[1] === row
            return (
              <button
                key={name}
                type="button"
                role="radio"
                aria-checked={checked}
                aria-label={t(name)}
                tabIndex={checked ? 0 : -1}
                onClick={() => pickAnchor(column, row)}
              />
            )
          })}
        </div>
      </div>
    </div>
  )
}
