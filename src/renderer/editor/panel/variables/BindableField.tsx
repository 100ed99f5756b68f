import { type ReactNode, useRef, useState } from 'react'
import { formatVariableValue } from '../../../../shared/variables/format.ts'
import { cx, IconButton, isMixed, type Mixed, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { variableValueOnLayer } from '../../variables/binding.ts'
import type { AssetFilter } from './asset-list.ts'
import { type BoundPillProps, BoundVariablePill, useLocalAssets } from './pills.tsx'
import { OpenVariablesButton, VariablePicker } from './VariablePicker.tsx'
import './variables.css'

/** Options of `BindableField` that components built on it accept as well. */
export interface BindableOptions {
  /** Icon or text to show before the bound variable's value. */
  prefix?: string
  /** Whether to show a button that opens the variable picker. False if the field has a menu that opens it. */
  button?: boolean
  /** Whether the variable picker is open, if the owner controls this. */
  open?: boolean
  /** Called with the element next to which the variable picker opens, and with null when the picker closes. */
  onOpenChange?: (anchor: Element | null) => void
  className?: string
  /** The field, which is shown while no variable is bound. */
  children: ReactNode
}

interface BindableProps extends BindableOptions, Pick<AssetFilter, 'types' | 'scope'> {
  /** Name of the bound value, for example `effects[0].radius`. */
  target: string
  /** Name of the field for screen readers, in English. */
  label: string
  bound: string | Mixed | null
  /** Id of the layer for which the variable's value is shown, because the value depends on the layer's modes. */
  consumer?: string
  warningOf?: (value: unknown) => string | null
  /** Binds a variable, or detaches the current one if `variable` is null. */
  onBind: (variable: string | null) => void
}

/**
 * A field that can be bound to a variable. Shows the field with a button for choosing a variable, or the variable that
 * is bound.
 */
export function BindableField(props: BindableProps) {
  const { target, bound, types, scope, consumer, button = true, onBind, className, children } = props
  const t = useT()
  const root = useRef<HTMLSpanElement>(null)
  const [own, setOwn] = useState<Element | null>(null)
  const open = (anchor: Element | null) => {
    setOwn(anchor)
    props.onOpenChange?.(anchor)
  }
  const variable = isMixed(bound) ? null : bound
  const anchor = own ?? (props.open ? root.current : null)
  return (
    <span ref={root} className={cx('variable-field', className)} data-bind-field={target}>
      {variable ? (
        <BoundValuePill
          id={variable}
          label={props.label}
          prefix={props.prefix}
          consumer={consumer}
          warningOf={props.warningOf}
          onOpen={open}
          onDetach={() => onBind(null)}
        />
      ) : (
        <>
          {children}
          {button && (
            <IconButton
              icon="24.variable.small"
              className="variable-apply"
              label={t('Apply variable')}
              aria-expanded={anchor !== null}
              data-field-menu=""
              tabIndex={-1}
              onClick={(event) => open(anchor ? null : event.currentTarget)}
            />
          )}
        </>
      )}
      {anchor && (
        <VariablePicker
          anchor={anchor}
          types={types}
          scope={scope}
          consumer={consumer}
          current={variable}
          onPick={({ id }) => onBind(id)}
          onClose={() => open(null)}
          footer={<OpenVariablesButton onDone={() => open(null)} />}
        />
      )}
    </span>
  )
}

function BoundValuePill({
  consumer,
  warningOf,
  ...pill
}: BoundPillProps & Pick<BindableProps, 'consumer' | 'warningOf'>) {
  // Render again when variables change. The layer itself doesn't always change with them, for example if the new value
  // is outside the field's range.
  useLocalAssets()
  const value = variableValueOnLayer(useEditor(), pill.id, consumer)
  const text = typeof value === 'string' ? value : undefined
  return (
    <BoundVariablePill
      {...pill}
      showValue
      value={typeof value === 'number' ? formatVariableValue('FLOAT', value) : text}
      warning={warningOf?.(value)}
    />
  )
}
