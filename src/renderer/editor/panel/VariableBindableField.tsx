/*
 * Lets a variable be bound to one or more fields of the selected layers. The list of fields
 * decides which binding spec applies, and BindableField gets from it the accepted types and the
 * scope, along with the binding that the layers share. A choice made there is written to all the
 * selected layers. If nothing is selected, the field is disabled or no spec exists, the children
 * are shown without any of this.
 */
import type { NodeRecord } from '../../../../engine/index.ts'
import type { VariableField as FieldName } from '../../../shared/schema/index.ts'
import { BINDING_SPECS, bindingWarning } from '../../../shared/variables/fields.ts'
import { cx } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { idsOf } from './mixed.ts'
import { BindableField, type BindableOptions } from './variables/BindableField.tsx'
import { bindFieldsToVariable, commonBoundVariable, isCorner } from './variables/field-bindings.ts'

export interface VariableFieldProps extends BindableOptions {
  nodes: readonly NodeRecord[]
  /** The fields to which a variable is bound when the user chooses it here. */
  fields: readonly FieldName[]
  disabled?: boolean
}

/** A field of the selected layers that can be bound to a variable. */
export function VariableBindableField({ nodes, fields, disabled, ...look }: VariableFieldProps) {
  const ed = useEditor()
  // Four fields that are all corners count as one corner radius and take its spec. Any other list
  // takes the spec of its first field, so the remaining fields have no say in the types or the
  // scope.
  const whole = fields.length === 4 && fields.every(isCorner)
  const spec = BINDING_SPECS[whole ? 'CORNER_RADIUS' : (fields[0] as FieldName)]
  const [first] = nodes
  if (!first || disabled || !spec)
    return (
      <span className={cx('variable-field', look.className)} data-bind-field={fields.join()}>
        {look.children}
      </span>
    )
  return (
    <BindableField
      {...look}
      target={fields.join()}
      label={spec.label}
      bound={commonBoundVariable(nodes, fields)}
      types={spec.also ? [spec.type, spec.also] : [spec.type]}
      scope={spec.scope}
      consumer={first.guid}
      warningOf={(value) => bindingWarning(fields[0] as string, value as never, first as never)}
      onBind={(id) => bindFieldsToVariable(ed, idsOf(nodes), fields, id)}
    />
  )
}
