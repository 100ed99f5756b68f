import type { ComponentProps } from 'react'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import { ICONS } from '../icons/icons.ts'
import './field.css'

interface FieldPrefixProps extends Omit<ComponentProps<'span'>, 'prefix'> {
  /** An icon's name or a short text. */
  prefix: string
}

/** What stands before a field's text: an icon or a letter. */
export function FieldPrefix({ prefix, className, ...rest }: FieldPrefixProps) {
  return (
    <span className={cx('ds-field-prefix', className)} {...rest}>
      {ICONS.has(prefix) ? <Icon name={prefix} /> : prefix}
    </span>
  )
}
