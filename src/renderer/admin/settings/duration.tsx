/** A field in which the user enters a duration as a number and a unit. */
import { t } from '../../../shared/i18n/index.ts'
import { Select, TextInput } from '../../design/index.ts'
import { formatNumberField, parseLocaleNumber } from '../labels.ts'

export type Unit = 'minutes' | 'hours' | 'days'
export interface Duration {
  /** The number as the user has typed it. */
  n: string
  unit: Unit
}
const HOURS_PER_UNIT: Record<Unit, number> = { minutes: 1 / 60, hours: 1, days: 24 }
const UNIT_LABEL: Record<Unit, string> = { minutes: 'Minutes', hours: 'Hours', days: 'Days' }

/** Converts a duration to hours. Returns NaN if the typed text isn't a number. */
export function toHours({ n, unit }: Duration): number {
  const count = parseLocaleNumber(n)
  // `HOURS_PER_UNIT.minutes` is rounded, so dividing by 60 is more exact
  return unit === 'minutes' ? count / 60 : count * HOURS_PER_UNIT[unit]
}

/** Converts hours to a duration with the largest unit that gives a whole number. */
export function toDuration(hours: number, units: readonly Unit[]): Duration {
  const whole = (unit: Unit) =>
    units.includes(unit) && Number.isInteger(Math.round((hours / HOURS_PER_UNIT[unit]) * 1e6) / 1e6)
  const unit = (['days', 'hours', 'minutes'] as const).find(whole) ?? 'hours'
  return { n: formatNumberField(Math.round((hours / HOURS_PER_UNIT[unit]) * 1e6) / 1e6), unit }
}

interface DurationFieldProps {
  label: string
  value: Duration
  units: readonly Unit[]
  invalid: boolean
  onChange: (value: Duration) => void
}

export const DurationField = ({ label, value, units, invalid, onChange }: DurationFieldProps) => (
  <div className="admin-duration">
    <TextInput
      label={label}
      variant="outlined"
      value={value.n}
      invalid={invalid}
      onChange={(n) => onChange({ ...value, n })}
      autoFocus
    />
    <Select
      label={t('Unit')}
      variant="outlined"
      width={100}
      value={value.unit}
      options={units.map((unit) => ({ value: unit, label: t(UNIT_LABEL[unit]) }))}
      onChange={(unit) => onChange({ ...value, unit })}
    />
  </div>
)
