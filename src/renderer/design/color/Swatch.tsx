import type { ComponentProps } from 'react'
import { normalizeHex } from '../../../shared/design/color.ts'
import { hexWithOpacity } from '../../../shared/design/parse-color.ts'
import { cx } from '../cx.ts'
import './color.css'

export interface SwatchProps extends Omit<ComponentProps<'span'>, 'color'> {
  /** A hex colour or any CSS background, such as a gradient. */
  color: string
  /** Opacity in percent. */
  opacity?: number
  shape?: 'square' | 'round'
  /** Width and height in pixels. */
  size?: number
  mixed?: boolean
}

/**
 * A small square or circle that shows a colour. If the colour is transparent, one half shows it without transparency.
 */
export function Swatch({
  color,
  opacity = 100,
  shape = 'square',
  size,
  mixed = false,
  className,
  style,
  ...rest
}: SwatchProps) {
  const hex = normalizeHex(color)
  const split = !mixed && hex !== null && opacity < 100
  return (
    <span
      data-ds="Swatch"
      data-shape={shape}
      data-mixed={mixed ? '' : undefined}
      aria-hidden
      className={cx('ds-swatch', className)}
      style={{ width: size, height: size, ...style }}
      {...rest}
    >
      {!mixed && <span style={{ background: hex ?? color }} />}
      {split && <span style={{ background: hexWithOpacity(hex, opacity) }} />}
    </span>
  )
}
