/*
 * Connects one effect or paint of the selected layers to the variable controls. The bound fields
 * build a target such as `effects[0].radius`, find the bound id, and turn a pick or a detach into
 * bindEffect or bindPaint over all the layers given, where null means detach. The colour fields
 * share BoundColor, which draws the pill and remembers whether its picker is open. Where a single
 * consumer is asked for, the first layer stands in for the selection.
 */
import { type ReactNode, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { paintVariable } from '../../../../shared/variables/records.ts'
import { isMixed, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { Paint } from '../../images/paints.ts'
import { bindEffect, bindPaint } from '../../variables/binding.ts'
import { refsOf } from '../mixed.ts'
import { Bindable, type BindableLook } from './Bindable.tsx'
import { effectBinding, type PaintField, paintScope } from './bind.ts'
import { ColorVariablePill, type ColorVariablePillProps } from './pills.tsx'
import { VariableList } from './VariableList.tsx'
import { VariablePicker } from './VariablePicker.tsx'

/** Variables in a layer's lists: the numbers and colours of its effects, and the colours of its paints. */

interface ItemProps {
  /**
   * A binding change goes to all of these layers; only the first supplies the consumer.
   */
  nodes: readonly NodeRecord[]
  /** The effect's or paint's place in its list. */
  index: number
}

interface EffectVariableProps extends ItemProps, BindableLook {
  member: string
  /** Names the member in the pill. */
  label: string
}

/** One number of one effect. */
export function EffectVariableField({ nodes, index, member, ...look }: EffectVariableProps) {
  const ed = useEditor()
  const [first] = nodes
  // Without a layer there is no guid to pass as consumer, so the plain field is shown without
  // binding controls.
  if (!first) return <>{look.children}</>
  return (
    <Bindable
      {...look}
      target={`effects[${index}].${member}`}
      bound={effectBinding(nodes, index, member)}
      types={['FLOAT']}
      scope="EFFECT_FLOAT"
      consumer={first.guid}
      onBind={(id) => bindEffect(ed, refsOf(nodes), index, member, id)}
    />
  )
}

interface EffectColorProps extends ItemProps, Pick<ColorVariablePillProps, 'color'> {
  children: ReactNode
}

/** An effect's colour: its field, or the variable that decides it. */
export function EffectColorField({ nodes, index, color, children }: EffectColorProps) {
  const ed = useEditor()
  const bound = effectBinding(nodes, index, 'color')
  // A mixed binding has no single id that a pill could show, so it gets the plain field, just as
  // an unbound colour does.
  if (!bound || isMixed(bound)) return <>{children}</>
  return (
    <BoundColor
      className="design-fill"
      target={`effects[${index}].color`}
      id={bound}
      color={color}
      label="Color"
      scope="EFFECT_COLOR"
      consumer={nodes[0]?.guid}
      onBind={(id) => bindEffect(ed, refsOf(nodes), index, 'color', id)}
    />
  )
}

/** The variables that an effect's colour can take, for its picker. */
export function EffectColorVariables({ nodes, index }: ItemProps) {
  const t = useT()
  const ed = useEditor()
  return (
    <VariableList
      types={['COLOR']}
      scope="EFFECT_COLOR"
      consumer={nodes[0]?.guid}
      label={t('Libraries')}
      onPick={({ id }) => bindEffect(ed, refsOf(nodes), index, 'color', id)}
    />
  )
}

interface BoundPaintProps extends ItemProps, Pick<BoundColorProps, 'onPick' | 'className'> {
  /**
   * Picks the list that the target names, and the label: `fillPaints` gives "Fill", the other
   * value "Stroke".
   */
  field: PaintField
  /**
   * The row starts from opaque white and lets the paint's own channels override it, so a paint
   * without a colour is drawn as white at the paint's opacity.
   */
  paint: Paint
}

/** A paint whose colour a variable decides. */
export function BoundPaintRow({ nodes, field, index, paint, ...rest }: BoundPaintProps) {
  const ed = useEditor()
  const bound = paintVariable(paint)
  // There is nothing to draw without a variable, so a caller can't use this row for a plain paint.
  if (!bound) return null
  return (
    <BoundColor
      {...rest}
      target={`${field}[${index}].color`}
      id={bound}
      color={{ r: 1, g: 1, b: 1, a: 1, ...paint.color }}
      opacity={paint.opacity}
      label={field === 'fillPaints' ? 'Fill' : 'Stroke'}
      scope={paintScope(nodes, field)}
      consumer={nodes[0]?.guid}
      onBind={(id) => bindPaint(ed, refsOf(nodes), field, index, id)}
    />
  )
}

interface BoundColorProps extends Omit<ColorVariablePillProps, 'onOpen' | 'onDetach'> {
  target: string
  scope: string
  consumer?: string
  /**
   * Receives the picked variable's id, or null when the user detaches.
   */
  onBind: (variable: string | null) => void
  /** Opens the section's own picker in place of the list of variables. */
  onPick?: (anchor: DOMRect) => void
}

/**
 * `className` is taken out of the pill's props because it belongs on the outer span, which also
 * carries the target.
 */
function BoundColor({ target, scope, consumer, onBind, onPick, className, ...pill }: BoundColorProps) {
  // Both the element that the picker hangs from and its open flag. It stays null when `onPick` is
  // given, because that callback gets the button's rectangle instead. A pick doesn't clear it;
  // only the picker's onClose does.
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
