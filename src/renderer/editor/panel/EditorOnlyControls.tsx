import type { ReactNode } from 'react'
import { useUi } from '../controller/hooks.ts'

/**
 * Contains controls that change the design. If the user may only view the file, the controls show their values but are
 * disabled.
 */
export const EditorOnlyControls = ({ children }: { children: ReactNode }) => (
  <fieldset className="panel-for-editors" disabled={useUi((ui) => ui.viewOnly === true)}>
    {children}
  </fieldset>
)
