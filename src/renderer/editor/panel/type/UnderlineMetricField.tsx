import { type ChangeInfo, isMixed, type Mixed } from '../../../../shared/design/interaction.ts'
import { NumericInput, type NumericInputProps, useT } from '../../../design/index.ts'
import { FormRow } from '../Form.tsx'
import { clampUnderlineMetric, type Metric, type MetricLimits, parseUnderlineMetric } from './text-metrics.ts'

interface UnderlineMetricProps {
  /** In English. It is translated when shown. */
  label: string
  limits: MetricLimits
  value: Metric | Mixed
  /** The value that the font itself defines, as a fraction of the font size. It applies while no other value is set. */
  autoEm?: number
  fontSize: number
  onWrite: (metric: Metric, info?: ChangeInfo) => void
  onCancel: () => void
  /**
   * Handlers for texts with different values. They change each text's own value instead of writing the same value to
   * all.
   */
  each: Pick<NumericInputProps, 'onStep' | 'onExpression' | 'onScrubBy'>
}

/**
 * Field for the offset or thickness of an underline, in pixels or in percent of the font size. While it is empty, the
 * font determines the value.
 */
export function UnderlineMetricField(props: UnderlineMetricProps) {
  const { label, limits, value, autoEm, fontSize, onWrite, onCancel, each } = props
  const t = useT()
  const set = isMixed(value) || value?.units === 'RAW' ? null : value
  const pixels = set?.units === 'PIXELS'
  const units = pixels ? 'PIXELS' : 'PERCENT'
  return (
    <FormRow label={t(label)}>
      <NumericInput
        label={t(label)}
        scrubHandle="previous"
        value={isMixed(value) ? value : (set?.value ?? null)}
        placeholder={t('Auto')}
        unit={set ? (pixels ? 'px' : '%') : undefined}
        precision={2}
        min={pixels ? limits.minPx : limits.minPct}
        max={pixels ? limits.maxPxPerSize * fontSize : limits.maxPct}
        step={pixels ? 0.1 : 0.5}
        bigStep={pixels ? 1 : 5}
        onText={(raw) => {
          const metric = parseUnderlineMetric(raw, set, autoEm, limits, fontSize)
          if (metric === undefined) return false
          onWrite(metric)
          return true
        }}
        onChange={(next, info) =>
          onWrite(clampUnderlineMetric({ value: next, units }, limits, fontSize), info)
        }
        onClear={() => onWrite(null)}
        onCancel={onCancel}
        {...each}
      />
    </FormRow>
  )
}
