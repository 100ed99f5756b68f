import { type ComponentProps, type CSSProperties, createContext, type ReactNode, useContext } from 'react'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import './panels.css'

export interface PanelSectionProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: string
  /** Buttons at the end of the section's header. */
  actions?: ReactNode
  /** Whether the section consists only of its header. */
  empty?: boolean
  collapsible?: boolean
  open?: boolean
  onOpenChange?: (open: boolean, alt: boolean) => void
  pad?: 'default' | 'large'
}

export function PanelSection({
  title,
  actions,
  empty = false,
  collapsible = false,
  open = true,
  onOpenChange,
  pad = 'default',
  children,
  className,
  ...rest
}: PanelSectionProps) {
  const hasBody =
    (Array.isArray(children) ? children.some(Boolean) : Boolean(children)) && (!collapsible || open)
  return (
    <section
      data-ds="PanelSection"
      data-empty={empty ? '' : undefined}
      data-pad={hasBody ? pad : undefined}
      aria-label={title}
      className={cx('ds-section', className)}
      {...rest}
    >
      <header className="ds-section-header">
        {collapsible ? (
          <button
            type="button"
            aria-expanded={open}
            className="ds-section-title"
            onClick={(event) => onOpenChange?.(!open, event.altKey)}
          >
            {title}
            <Icon name="16.chevron.down" />
          </button>
        ) : (
          <h2 className="ds-section-title">{title}</h2>
        )}
        {actions && <span className="ds-section-actions">{actions}</span>}
      </header>
      {hasBody && children}
    </section>
  )
}

const LabelsContext = createContext(false)

interface PropertyGridProps extends ComponentProps<'div'> {
  /** Whether to show the captions of rows, above their fields. */
  labels?: boolean
}

/**
 * Arranges a panel's fields in two columns, with space for two buttons at the end. All its rows share the same columns.
 */
export const PropertyGrid = ({ labels = false, className, ...rest }: PropertyGridProps) => (
  <LabelsContext value={labels}>
    <div data-ds="PropertyGrid" className={cx('ds-property-grid', className)} {...rest} />
  </LabelsContext>
)

export interface PropertyRowProps {
  /** One control for each column. */
  children?: ReactNode
  /** With 2, all children share one cell across both columns. */
  span?: 1 | 2
  action?: ReactNode
  /** A button before `action`. If this property is given at all, even empty, the row keeps a column for it. */
  action2?: ReactNode
  label?: string
  labels?: readonly string[]
  /** CSS column template to use instead of that of the grid. */
  columns?: string
  className?: string
  style?: CSSProperties
}

export function PropertyRow(props: PropertyRowProps) {
  const { children, span = 1, action, label, labels, columns, className, style } = props
  const captions = useContext(LabelsContext) ? (labels ?? (label ? [label] : [])) : []
  const second = 'action2' in props
  return (
    <div
      data-ds="PropertyRow"
      data-actions={second ? 2 : undefined}
      className={cx('ds-property-row', className)}
      style={columns ? { ...style, ['--ds-row-columns' as string]: columns } : style}
    >
      {captions.length > 0 && (
        <div aria-hidden className="ds-property-labels" data-double={captions.length > 1 ? '' : undefined}>
          {captions.map((caption) => (
            <span key={caption}>{caption}</span>
          ))}
        </div>
      )}
      {span === 2 ? <div className="ds-property-span">{children}</div> : children}
      {second && <span className="ds-property-action2">{props.action2}</span>}
      {action !== undefined && <span className="ds-property-action">{action}</span>}
    </div>
  )
}
