import type { ComponentProps, KeyboardEvent } from 'react'
import { cx } from '../cx.ts'
import { moveFocusByKey } from '../lists/roving-focus.ts'
import './Tabs.css'

export interface TabOption<Value extends string = string> {
  value: Value
  label: string
  /** A number next to the label. It is hidden if it is 0. */
  badge?: number
  /** Whether the tab is highlighted, to draw the user's attention to it. */
  lit?: boolean
  /** Width of the tab in pixels. */
  width?: number
}

interface TabsProps<Value extends string> extends Omit<ComponentProps<'div'>, 'onChange'> {
  label: string
  value: Value
  tabs: readonly TabOption<Value>[]
  onChange: (value: Value) => void
  /** Prefix for the ids of the tabs and their panels: `{idBase}-tab-{value}` and `{idBase}-panel-{value}`. */
  idBase?: string
  variant?: 'default' | 'card'
}

export function Tabs<Value extends string>({
  label,
  value,
  tabs,
  onChange,
  idBase,
  variant = 'default',
  className,
  ...rest
}: TabsProps<Value>) {
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const tab = tabs[moveFocusByKey(event, '[role="tab"]', () => true, 'horizontal')]
    if (tab) onChange(tab.value)
  }
  return (
    <div
      data-ds="Tabs"
      data-variant={variant}
      role="tablist"
      aria-label={label}
      className={cx('ds-tabs', className)}
      onKeyDown={onKeyDown}
      {...rest}
    >
      {tabs.map((tab) => {
        const selected = tab.value === value
        return (
          <button
            key={tab.value}
            type="button"
            role="tab"
            id={idBase && `${idBase}-tab-${tab.value}`}
            aria-controls={idBase && `${idBase}-panel-${tab.value}`}
            aria-selected={selected}
            tabIndex={selected ? 0 : -1}
            data-lit={tab.lit ? '' : undefined}
            className="ds-tab"
            style={{ width: tab.width }}
            onClick={() => onChange(tab.value)}
          >
            <span className="ds-steady-label">
              {tab.label}
              <b aria-hidden>{tab.label}</b>
            </span>
            {Boolean(tab.badge && tab.badge > 0) && <span className="ds-tab-badge">{tab.badge}</span>}
          </button>
        )
      })}
    </div>
  )
}
