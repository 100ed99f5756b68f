/*
 * Draws one checkbox for all scopes and, below it, those that `SCOPE_OPTIONS` lists for the type,
 * with children nested under their parent. It holds no state: each click is reported as a scope
 * and its new value, and the caller works out the new list and passes it back.
 */
import { Fragment } from 'react'
import { tx } from '../../../../shared/i18n/index.ts'
import { SCOPE_OPTIONS } from '../../../../shared/variables/scopes.ts'
import type { VarType } from '../../../../shared/variables/values.ts'
import { Checkbox, useT } from '../../../design/index.ts'

interface ScopeChecklistProps {
  type: VarType
  /** The selected scopes. Null means that all are selected. */
  scopes: readonly string[] | null
  /**
   * `scope` is 'ALL_SCOPES' for the topmost checkbox.
   */
  onChange: (scope: string, on: boolean) => void
}

/**
 * Checkboxes for a variable's scopes. The scopes are the properties for which the variable is offered, such as fills or
 * widths.
 */
export function ScopeChecklist({ type, scopes, onChange }: ScopeChecklistProps) {
  const t = useT()
  // Null and a list with 'ALL_SCOPES' mean the same. This test comes first, so that `has` doesn't
  // read a null list.
  const all = scopes === null || scopes.includes('ALL_SCOPES')
  const has = (scope: string) => all || scopes.includes(scope)
  const box = (scope: string, label: string, checked: boolean) => (
    <Checkbox tone="panel" label={label} checked={checked} onChange={(on) => onChange(scope, on)} />
  )
  // A child is also shown as checked when its parent is selected, even if the list doesn't name
  // the child. With only the parent in `scopes`, the parent and all its children are checked.
  return (
    <div className="variables-scopes">
      {box('ALL_SCOPES', t('Show in all supported properties'), all)}
      {SCOPE_OPTIONS[type].map(({ scope, label, sublabel, section, children = [] }) => (
        <Fragment key={scope}>
          {section && <h4>{t(section)}</h4>}
          <div className="variables-scope">
            {box(scope, tx('paint', label), has(scope))}
            {sublabel && <small>{t(sublabel)}</small>}
          </div>
          {children.map((child) => (
            <div key={child.scope} className="variables-scope" data-child="">
              {box(child.scope, t(child.label), has(child.scope) || has(scope))}
            </div>
          ))}
        </Fragment>
      ))}
    </div>
  )
}
