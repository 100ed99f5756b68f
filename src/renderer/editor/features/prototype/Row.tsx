import type { ReactNode } from 'react'
import './prototype.css'

/** The rows of a section: each a name and its controls. */
export const Rows = ({ children }: { children: ReactNode }) => (
  <div className="prototype-rows">{children}</div>
)

export { FormRow as Row } from '../../panel/Form.tsx'
