import type { ComponentProps } from 'react'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import { ICONS } from '../icons/icons.ts'
import './field.css'

interface FieldPrefixProps extends Omit<ComponentProps<'span'>, 'prefix'> {
  /** The name of an icon, or a short text such as "W". */
  prefix: string
}

/** An icon or a short text at the beginning of a field. */
export function FieldPrefix({ prefix, className, ...rest }: FieldPrefixProps) {
  return (
    <span className={cx('ds-field-prefix', className)} {...rest}>
      {ICONS.has(prefix) ? <Icon name={prefix} /> : prefix}
    </span>
  )
}
