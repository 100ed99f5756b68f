import { type ReactNode, useRef, useState } from 'react'
import { formatLiteral } from '../../../../shared/variables/format.ts'
import { cx, IconButton, isMixed, type Mixed, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { resolveAt } from '../../variables/binding.ts'
import type { Offer } from './list-rows.ts'
import { BoundPill, type BoundPillProps, useAssets } from './pills.tsx'
import { OpenVariablesButton, VariablePicker } from './VariablePicker.tsx'
import './variables.css'

/** What the owner of a field decides about its wrapper. */
export interface BindableLook {
  /** Stands before the bound variable's value. */
  prefix?: string
  /** Off where a menu of the field itself opens the picker. */
  button?: boolean
  /** Lets the owner follow and steer whether the variable picker is open. */
  open?: boolean
  onOpenChange?: (anchor: Element | null) => void
  className?: string
  /** The field itself. */
  children: ReactNode
}

interface BindableProps extends BindableLook, Pick<Offer, 'types' | 'scope'> {
  /** What is bound, as the engine names it. */
  target: string
  /** Names the field in the pill; English. */
  label: string
  bound: string | Mixed | null
  /** The layer at which values count. */
  consumer?: string
  warningOf?: (value: unknown) => string | null
  /** Null detaches. */
  onBind: (variable: string | null) => void
}

/** A field whose value a variable can drive: the field with a button to choose one, or the chosen one's pill. */
export function Bindable(props: BindableProps) {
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
        <ValuePill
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

function ValuePill({
  consumer,
  warningOf,
  ...pill
}: BoundPillProps & Pick<BindableProps, 'consumer' | 'warningOf'>) {
  // a value beyond the field's range changes without the layer doing so
  useAssets()
  const value = resolveAt(useEditor(), pill.id, consumer)
  const text = typeof value === 'string' ? value : undefined
  return (
    <BoundPill
      {...pill}
      showValue
      value={typeof value === 'number' ? formatLiteral('FLOAT', value) : text}
      warning={warningOf?.(value)}
    />
  )
}
