import type { ReactNode } from 'react'
import './prototype.css'

/** Contains the rows of a panel section. Each row has a label and its controls. */
export const PanelRows = ({ children }: { children: ReactNode }) => (
  <div className="prototype-rows">{children}</div>
)

export { FormRow as Row } from '../../panel/Form.tsx'
