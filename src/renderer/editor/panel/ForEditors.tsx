import type { ReactNode } from 'react'
import { useUi } from '../controller/hooks.ts'

/** Controls that change the design. Whoever may only look at the file reads their values, and none of them answers. */
export const ForEditors = ({ children }: { children: ReactNode }) => (
  <fieldset className="panel-for-editors" disabled={useUi((ui) => ui.viewOnly === true)}>
    {children}
  </fieldset>
)
