/*
 * Provides a button that copies a given text when clicked, and builds on it a row for a value with
 * an optional icon, label and detail. The copied text is separate from the content, so a row can
 * show one form of a value and copy another.
 */
import type { ReactNode } from 'react'
import type { ValueRow } from '../../../../shared/dev/panel/rows.ts'
import { copyTextWithToast, Icon, Swatch, tooltipProps, useT } from '../../../design/index.ts'

/** Elements that show a value and copy it when the user clicks them. */

interface CopyProps {
  text: string
  /** The tooltip. "Copy" by default. */
  tip?: string
  className?: string
  label?: string
  children: ReactNode
}

export function CopyButton({ text, tip, className, label, children }: CopyProps) {
  const t = useT()
  return (
    <button
      type="button"
      className={className}
      aria-label={label}
      onClick={() => void copyTextWithToast(text)}
      {...tooltipProps(tip ?? t('Copy'))}
    >
      {children}
    </button>
  )
}

function ValueIcon({ swatch }: Pick<ValueRow, 'swatch'>) {
  if (!swatch) return null
  // An object is a colour. Its opacity is a fraction that `Swatch` gets as a whole percentage, so
  // 0.456 becomes 46. Other swatches are names that select an icon.
  if (typeof swatch === 'object')
    return <Swatch size={16} color={swatch.color} opacity={Math.round(swatch.opacity * 100)} />
  return <Icon name={swatch === 'image' ? '16.image' : '16.ellipse'} />
}

export function CopyableValue({ label, value, detail, copy, swatch }: ValueRow) {
  return (
    <CopyButton text={copy} className="dev-value">
      <ValueIcon swatch={swatch} />
      {label && <span className="dev-value-label">{label}</span>}
      <span className="dev-value-text">
        {value}
        {detail && <small>{detail}</small>}
      </span>
    </CopyButton>
  )
}
