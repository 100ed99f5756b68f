import type { ReactNode } from 'react'
import './form.css'

/** The rows of a settings popover: a label, and controls that share what is left. */
export const FormRows = ({ children, ...rest }: { children: ReactNode; 'data-labels'?: 'long' | 'wide' }) => (
  <div className="form-rows" {...rest}>
    {children}
  </div>
)

interface FormRowProps {
  /** As shown; without one the controls take the whole width. */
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
