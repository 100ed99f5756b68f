/*
 * Edits the settings of one repeat. It keeps no copy of the modifier: the controls read the prop,
 * mostly with a default for an unset field, and report a patch through `onChange`, so a change
 * shows only once the caller passes the new modifier back. Numeric fields forward their own change
 * info, while the segmented choices send a fixed, final one.
 */
import { REPEAT_COUNT_RANGE } from '../../../../shared/look/option-ranges.ts'
import { type ChangeInfo, NumericInput, Popover, SegmentedControl, useT } from '../../../design/index.ts'
import { FormRow, FormRows } from '../Form.tsx'
import type { Modifier } from './repeats.ts'

interface RepeatSettingsProps {
  modifier: Modifier
  anchor: Element | null
  /**
   * The patch holds only the fields that change, except that `offset` is sent with both of its
   * parts.
   */
  onChange: (patch: Modifier, info: ChangeInfo) => void
  /**
   * Called by the numeric fields only; a segmented choice is final at once and has nothing to
   * cancel.
   */
  onCancel: () => void
  onClose: () => void
  /** Whether to show the settings in place instead of in a popover. */
  static?: boolean
}
/**
 * A pick has no steps in between, so it is reported as final straight away.
 */
const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

export function RepeatSettingsPopover({
  modifier,
  anchor,
  onChange,
  onCancel,
  onClose,
  ...rest
}: RepeatSettingsProps) {
  const t = useT()
  // The lower limit is also the count shown when the modifier has none.
  const [least, most] = REPEAT_COUNT_RANGE
  // A radial repeat can't take a negative gap here, and its axis row is left out.
  const radial = modifier.repeatType === 'RADIAL'
  // Only decides whether the gap field shows a percent sign; the number itself isn't scaled.
  const relative = modifier.unitType === 'RELATIVE'
  // The gap is kept in `offset.x` whichever axis is chosen. Switching the unit sends this same
  // number with the new unit, so 20 px turns into 20 %.
  const gap = modifier.offset?.x ?? 0
  // Carries `y` along so that a new gap doesn't lose it: with an offset of x 10 and y 4, entering
  // 20 sends x 20 and y 4.
  const offset = (x: number) => ({ x, y: modifier.offset?.y ?? 0 })
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      title={t('Repeat')}
      static={rest.static}
      onClose={onClose}
    >
      <FormRows>
        <FormRow label={t('Count')}>
          <NumericInput
            label={t('Count')}
            scrubHandle="previous"
            min={least}
            max={most}
            precision={0}
            value={modifier.count ?? least}
            onChange={(count, info) => onChange({ count }, info)}
            onCancel={onCancel}
          />
        </FormRow>
        <FormRow label={t('Gap')} className="form-pair">
          <NumericInput
            label={t('Gap')}
            scrubHandle="previous"
            unit={relative ? '%' : undefined}
            min={radial ? 0 : undefined}
            value={gap}
            onChange={(next, info) => onChange({ offset: offset(next) }, info)}
            onCancel={onCancel}
          />
          <SegmentedControl<string>
            fullWidth
            label={t('Gap unit')}
            value={modifier.unitType ?? 'PIXELS'}
            options={[
              { value: 'PIXELS', label: 'px', tooltip: t('Pixels') },
              { value: 'RELATIVE', label: '%', tooltip: t("Percent of the content's size") },
            ]}
            onChange={(unitType) =>
              onChange({ unitType: unitType as Modifier['unitType'], offset: offset(gap) }, PICKED_CHANGE)
            }
          />
        </FormRow>
        {!radial && (
          <FormRow label={t('Axis')}>
            <SegmentedControl<string>
              fullWidth
              label={t('Axis')}
              value={modifier.axis ?? null}
              options={[
                { value: 'X', label: t('Horizontal') },
                { value: 'Y', label: t('Vertical') },
              ]}
              onChange={(axis) => onChange({ axis: axis as Modifier['axis'] }, PICKED_CHANGE)}
            />
          </FormRow>
        )}
        <FormRow label={t('Order')}>
          <SegmentedControl<string>
            fullWidth
            label={t('Order')}
            value={modifier.order ?? 'FORWARD'}
            options={[
              { value: 'FORWARD', label: t('Forward') },
              { value: 'REVERSE', label: t('Reverse') },
            ]}
            onChange={(order) => onChange({ order: order as Modifier['order'] }, PICKED_CHANGE)}
          />
        </FormRow>
      </FormRows>
    </Popover>
  )
}
