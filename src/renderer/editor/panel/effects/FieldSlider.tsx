import { type ChangeInfo, isMixed, type Mixed, Slider, useT } from '../../../design/index.ts'
import { createExponentialScale } from './model.ts'

export interface SliderSpec {
  /** In English. It is translated when shown. */
  label: string
  /** Defaults to `min`. */
  value?: number | Mixed | null
  min: number
  max: number
  step?: number
  scale?: 'exponential'
  disabled?: boolean
  onChange: (value: number, info: ChangeInfo) => void
  onCancel?: () => void
}

/** Slider next to a number field. On an exponential scale, most of the slider is for small values. */
export function FieldSlider({ spec }: { spec: SliderSpec }) {
  const t = useT()
  const { value = spec.min, min, max, step = 1, scale, onChange } = spec
  const curve = scale ? createExponentialScale(min, max) : null
  const shown = value === null || isMixed(value) ? value : (curve?.fromValue(value) ?? value)
  return (
    <Slider
      label={t('{name} slider', { name: t(spec.label) })}
      value={shown}
      min={min}
      max={max}
      step={curve ? 0.01 : step}
      disabled={spec.disabled}
      onChange={(position, info) => onChange(curve?.toValue(position) ?? position, info)}
      onCancel={spec.onCancel}
    />
  )
}
