import { type ReactNode, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { colorVariableId } from '../../../../shared/variables/records.ts'
import { isMixed, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { Paint } from '../../images/paints.ts'
import { bindEffectVariable, bindPaintColor } from '../../variables/binding.ts'
import { idsOf } from '../mixed.ts'
import { BindableField, type BindableOptions } from './BindableField.tsx'
import { colorVariableScope, commonEffectVariable, type PaintField } from './field-bindings.ts'
import { ColorVariablePill, type ColorVariablePillProps } from './pills.tsx'
import { VariableList } from './VariableList.tsx'
import { VariablePicker } from './VariablePicker.tsx'

interface ItemProps {
  nodes: readonly NodeRecord[]
  /** Index of the effect or paint in its list. */
  index: number
}

interface EffectVariableProps extends ItemProps, BindableOptions {
  member: string
  /** Name of the value for screen readers, in English. */
  label: string
}

/** Field for one number of an effect. It can be bound to a variable. */
export function EffectVariableField({ nodes, index, member, ...look }: EffectVariableProps) {
  const ed = useEditor()
  const [first] = nodes
  if (!first) return <>{look.children}</>
  return (
    <BindableField
      {...look}
      target={`effects[${index}].${member}`}
      bound={commonEffectVariable(nodes, index, member)}
      types={['FLOAT']}
      scope="EFFECT_FLOAT"
      consumer={first.guid}
      onBind={(id) => bindEffectVariable(ed, idsOf(nodes), index, member, id)}
    />
  )
}

interface EffectColorProps extends ItemProps, Pick<ColorVariablePillProps, 'color'> {
  children: ReactNode
}

/** Shows the variable that an effect's colour is bound to, or the colour's field if it isn't bound. */
export function EffectColorField({ nodes, index, color, children }: EffectColorProps) {
  const ed = useEditor()
  const bound = commonEffectVariable(nodes, index, 'color')
  if (!bound || isMixed(bound)) return <>{children}</>
  return (
    <BoundColorPill
      className="design-fill"
      target={`effects[${index}].color`}
      id={bound}
      color={color}
      label="Color"
      scope="EFFECT_COLOR"
      consumer={nodes[0]?.guid}
      onBind={(id) => bindEffectVariable(ed, idsOf(nodes), index, 'color', id)}
    />
  )
}

/** List of the variables that can be bound to an effect's colour. The colour picker shows it. */
export function EffectColorVariableList({ nodes, index }: ItemProps) {
  const t = useT()
  const ed = useEditor()
  return (
    <VariableList
      types={['COLOR']}
      scope="EFFECT_COLOR"
      consumer={nodes[0]?.guid}
      label={t('Libraries')}
      onPick={({ id }) => bindEffectVariable(ed, idsOf(nodes), index, 'color', id)}
    />
  )
}

interface BoundPaintProps extends ItemProps, Pick<BoundColorProps, 'onPick' | 'className'> {
  field: PaintField
  paint: Paint
}

/** Row for a paint whose colour is bound to a variable. */
export function BoundPaintRow({ nodes, field, index, paint, ...rest }: BoundPaintProps) {
  const ed = useEditor()
  const bound = colorVariableId(paint)
  if (!bound) return null
  return (
    <BoundColorPill
      {...rest}
      target={`${field}[${index}].color`}
      id={bound}
      color={{ r: 1, g: 1, b: 1, a: 1, ...paint.color }}
      opacity={paint.opacity}
      label={field === 'fillPaints' ? 'Fill' : 'Stroke'}
      scope={colorVariableScope(nodes, field)}
      consumer={nodes[0]?.guid}
      onBind={(id) => bindPaintColor(ed, idsOf(nodes), field, index, id)}
    />
  )
}

interface BoundColorProps extends Omit<ColorVariablePillProps, 'onOpen' | 'onDetach'> {
  target: string
  scope: string
  consumer?: string
  onBind: (variable: string | null) => void
  /** Opens the section's own picker instead of the list of variables. */
  onPick?: (anchor: DOMRect) => void
}

function BoundColorPill({ target, scope, consumer, onBind, onPick, className, ...pill }: BoundColorProps) {
  const [anchor, setAnchor] = useState<Element | null>(null)
  return (
    <span className={className} data-bind-field={target}>
      <ColorVariablePill
        {...pill}
        onOpen={(button) => (onPick ? onPick(button.getBoundingClientRect()) : setAnchor(button))}
        onDetach={() => onBind(null)}
      />
      {anchor && (
        <VariablePicker
          anchor={anchor}
          scope={scope}
          consumer={consumer}
          types={['COLOR']}
          current={pill.id}
          onPick={({ id }) => onBind(id)}
          onClose={() => setAnchor(null)}
        />
      )}
    </span>
  )
}
