/*
 * Draws a loading indicator as an SVG: a faint full circle with a quarter arc on top, both in the
 * current text colour. The ring's measurements all follow from `size`.
 */
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import './Spinner.css'

interface SpinnerProps {
  size?: number
  tone?: 'default' | 'onbrand'
  label?: string
  className?: string
}

export function Spinner({ size = 16, tone = 'default', label, className }: SpinnerProps) {
  const t = useT()
  const stroke = size === 16 ? 1.5 : 2
  const centre = size / 2
  // Keeps the stroke inside the box with 1 pixel to spare. At size 16 the radius is 8 - 0.75 - 1 =
  // 6.25, so the outer edge lies 7 pixels from the centre.
  const radius = centre - stroke / 2 - 1
  return (
    <span
      data-ds="Spinner"
      data-tone={tone}
      role="status"
      aria-label={label ?? t(STRINGS.loading)}
      className={cx('ds-spinner', className)}
      style={{ width: size, height: size }}
    >
      <svg aria-hidden width={size} height={size} fill="none" stroke="currentColor" strokeWidth={stroke}>
        <circle cx={centre} cy={centre} r={radius} opacity={0.25} />
        <path
          d={`M${centre} ${centre - radius}a${radius} ${radius} 0 0 1 ${radius} ${radius}`}
          strokeLinecap="round"
        />
      </svg>
    </span>
  )
}
