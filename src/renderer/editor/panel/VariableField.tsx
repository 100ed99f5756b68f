/*
 * Shows a field of the selected layers together with the means to drive it by a variable. If the
 * layers have a variable in common, its pill replaces the field; otherwise the field stays, with a
 * button beside it unless the owner turns that off. Pill and button open the same picker, and
 * picking and detaching both go through one function that writes to all the selected layers. The
 * element that the picker is attached to is held here, and the owner is told whenever it changes.
 */
import { type ReactNode, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import type { VariableField as FieldName } from '../../../shared/schema/index.ts'
import { BIND_TYPE, bindingWarning } from '../../../shared/variables/fields.ts'
import { formatLiteral } from '../../../shared/variables/format.ts'
import { cx, IconButton, isMixed, useT } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { resolveAt } from '../variables/binding.ts'
import { refsOf } from './mixed.ts'
import { bindFields, isCorner, sharedBinding } from './variables/bind.ts'
import { BoundPill } from './variables/pills.tsx'
import { OpenVariablesButton, VariablePicker } from './variables/VariablePicker.tsx'
import './variables/variables.css'

export interface VariableFieldProps {
  nodes: readonly NodeRecord[]
  /** What a variable drives when it is bound here. */
  fields: readonly FieldName[]
  /** Stands before the name of the bound variable. */
  prefix?: string
  disabled?: boolean
  /** Off where a menu of the field itself opens the picker. */
  button?: boolean
  /** Lets the owner follow and steer whether the variable picker is open. */
  open?: boolean
  onOpenChange?: (anchor: Element | null) => void
  className?: string
  /** The field itself. */
  children: ReactNode
}

/** A field whose value a variable can drive: the field with a button to choose one, or the chosen one's pill. */
export function VariableField(props: VariableFieldProps) {
  const { nodes, fields, prefix, disabled, button = true, onOpenChange, className, children } = props
  const t = useT()
  const ed = useEditor()
  const root = useRef<HTMLSpanElement>(null)
  // Doubles as the flag for an open picker: null means that it was not opened from within this
  // component.
  const [own, setOwn] = useState<Element | null>(null)
  // Keeps the own state and the owner's in step: the owner gets the element on opening and null on
  // closing. An owner that sets `open` has to clear it on null, or the picker stays, attached to
  // the root span.
  const open = (anchor: Element | null) => {
    setOwn(anchor)
    onOpenChange?.(anchor)
  }
  const whole = fields.length === 4 && fields.every(isCorner)
  const spec = BIND_TYPE[whole ? 'CORNER_RADIUS' : (fields[0] as FieldName)]
  const [first] = nodes
  const container = (inside: ReactNode) => (
    <span ref={root} className={cx('variable-field', className)} data-bind-field={fields.join()}>
      {inside}
    </span>
  )
  // The hooks have to stay above this return, so that their order is the same when the selection
  // becomes empty or the field is disabled.
  if (!first || disabled || !spec) return container(children)

  const bound = sharedBinding(nodes, fields)
  // A mixed binding counts as no variable: the field itself stays visible, and the picker gets
  // null as its current choice.
  const variable = isMixed(bound) ? null : bound
  const bind = (id: string | null) => bindFields(ed, refsOf(nodes), fields, id)
  // Resolved for the first layer only, so with several layers the pill's value and warning speak
  // for that one. A number is formatted and a string shown as it is; for anything else, such as a
  // boolean, the pill gets no value.
  const value = variable && resolveAt(ed, variable, first.guid)
  // An element that was clicked comes first. If only the owner asks for the picker, it is attached
  // to the whole field, which needs the span to be mounted already.
  const anchor = own ?? (props.open ? root.current : null)
  return container(
    <>
      {variable ? (
        <BoundPill
          id={variable}
          label={spec.label}
          prefix={prefix}
          showValue
          value={
            typeof value === 'number'
              ? formatLiteral('FLOAT', value)
              : typeof value === 'string'
                ? value
                : undefined
          }
          warning={bindingWarning(fields[0] as string, value, first as never)}
          onOpen={open}
          onDetach={() => bind(null)}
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
              onClick={(event) => open(event.currentTarget)}
            />
          )}
        </>
      )}
      {anchor && (
        <VariablePicker
          anchor={anchor}
          types={spec.also ? [spec.type, spec.also] : [spec.type]}
          scope={spec.scope}
          current={variable}
          consumer={first.guid}
          onPick={({ id }) => bind(id)}
          onClose={() => open(null)}
          footer={<OpenVariablesButton onDone={() => open(null)} />}
        />
      )}
    </>,
  )
}
