import { type ReactNode, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { formatLiteral } from '../../../../shared/variables/format.ts'
import { paintVariable } from '../../../../shared/variables/records.ts'
import { cx, IconButton, isMixed, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { Paint } from '../../images/paints.ts'
import { bindEffect, bindPaint, resolveAt } from '../../variables/binding.ts'
import { refsOf } from '../mixed.ts'
import { effectBinding, type PaintField, paintScope } from './bind.ts'
import { BoundPill, ColorVariablePill } from './pills.tsx'
import { OpenVariablesButton, VariablePicker } from './VariablePicker.tsx'

interface EffectFieldProps {
  nodes: readonly NodeRecord[]
  index: number
  children: ReactNode
}

interface EffectVariableProps extends EffectFieldProps {
  member: string
  /** Names the member in the pill. */
  label: string
  prefix?: string
  className?: string
}

/** One number of one effect. */
export function EffectVariableField(props: EffectVariableProps) {
  const { nodes, index, member, label, prefix, className, children } = props
  const t = useT()
  const ed = useEditor()
  const [anchor, setAnchor] = useState<Element | null>(null)
  const [first] = nodes
  if (!first) return <>{children}</>
  const found = effectBinding(nodes, index, member)
  const bound = isMixed(found) ? null : found
  const value = bound && resolveAt(ed, bound, first.guid)
  const bind = (id: string | null) => bindEffect(ed, refsOf(nodes), index, member, id)
  return (
    <span className={cx('variable-field', className)} data-bind-field={`effects[${index}].${member}`}>
      {bound ? (
        <BoundPill
          id={bound}
          label={label}
          prefix={prefix}
          showValue
          value={typeof value === 'number' ? formatLiteral('FLOAT', value) : undefined}
          onOpen={setAnchor}
          onDetach={() => bind(null)}
        />
      ) : (
        <>
          {children}
          <IconButton
            icon="24.variable.small"
            className="variable-apply"
            label={t('Apply variable')}
            aria-expanded={anchor !== null}
            data-field-menu=""
            tabIndex={-1}
            onClick={(event) => setAnchor(event.currentTarget)}
          />
        </>
      )}
      {anchor && (
        <VariablePicker
          anchor={anchor}
          types={['FLOAT']}
          scope="EFFECT_FLOAT"
          current={bound}
          consumer={first.guid}
          onPick={({ id }) => bind(id)}
          onClose={() => setAnchor(null)}
          footer={<OpenVariablesButton onDone={() => setAnchor(null)} />}
        />
      )}
    </span>
  )
}

interface EffectColorProps extends EffectFieldProps {
  color: { r: number; g: number; b: number; a?: number }
}

/** An effect's colour: its field, or the variable that decides it. */
export function EffectColorField({ nodes, index, color, children }: EffectColorProps) {
  const ed = useEditor()
  const [anchor, setAnchor] = useState<Element | null>(null)
  const bound = nodes.length > 0 ? effectBinding(nodes, index, 'color') : null
  if (!bound || isMixed(bound)) return <>{children}</>
  const refs = refsOf(nodes)
  return (
    <span className="design-fill" data-bind-field={`effects[${index}].color`}>
      <ColorVariablePill
        id={bound}
        color={color}
        label="Color"
        onOpen={setAnchor}
        onDetach={() => bindEffect(ed, refs, index, 'color', null)}
      />
      {anchor && (
        <VariablePicker
          anchor={anchor}
          types={['COLOR']}
          scope="EFFECT_COLOR"
          current={bound}
          consumer={refs[0]}
          onPick={({ id }) => bindEffect(ed, refs, index, 'color', id)}
          onClose={() => setAnchor(null)}
        />
      )}
    </span>
  )
}

interface BoundPaintProps {
  nodes: readonly NodeRecord[]
  field: PaintField
  index: number
  paint: Paint
  /** Opens the section's own picker in place of the list of variables. */
  onPick?: (anchor: DOMRect) => void
  className?: string
}

/** A paint whose colour a variable decides. */
export function BoundPaintRow({ nodes, field, index, paint, onPick, className }: BoundPaintProps) {
  const ed = useEditor()
  const [anchor, setAnchor] = useState<Element | null>(null)
  const bound = paintVariable(paint)
  const refs = refsOf(nodes)
  if (!bound) return null
  return (
    <span className={className} data-bind-field={`${field}[${index}].color`}>
      <ColorVariablePill
        id={bound}
        color={{ r: 1, g: 1, b: 1, a: 1, ...paint.color }}
        opacity={paint.opacity}
        label={field === 'fillPaints' ? 'Fill' : 'Stroke'}
        onOpen={(pill) => (onPick ? onPick(pill.getBoundingClientRect()) : setAnchor(pill))}
        onDetach={() => bindPaint(ed, refs, field, index, null)}
      />
      {anchor && (
        <VariablePicker
          anchor={anchor}
          types={['COLOR']}
          scope={paintScope(nodes, field)}
          current={bound}
          consumer={refs[0]}
          onPick={({ id }) => bindPaint(ed, refs, field, index, id)}
          onClose={() => setAnchor(null)}
        />
      )}
    </span>
  )
}
