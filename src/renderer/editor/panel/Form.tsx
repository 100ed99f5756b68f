import type { ReactNode } from 'react'
import './form.css'

/** The rows of a settings popover. Each row has a label and controls, which share the remaining width. */
export const FormRows = ({ children, ...rest }: { children: ReactNode; 'data-labels'?: 'long' | 'wide' }) => (
  <div className="form-rows" {...rest}>
    {children}
  </div>
)

interface FormRowProps {
  /** The label in the user's language. Without one, the controls take up the whole width. */
  label?: string
  children: ReactNode
  className?: string
}

export const FormRow = ({ label, children, className = '' }: FormRowProps) => (
  <div className={`form-row ${className}`} data-wide={label === undefined ? '' : undefined}>
    {label !== undefined && <span className="form-label">{label}</span>}
    {children}
  </div>
)
