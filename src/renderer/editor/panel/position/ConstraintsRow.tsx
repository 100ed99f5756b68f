/*
 * Shows and changes how the selected layers react when their frame is resized. The row reduces the
 * layers to one constraint per axis, which feeds both a dropdown and the diagram, and a choice in
 * either is written back to the same layers in one call. The toggle shares nothing with the row
 * but the `constraintsOpen` flag in the UI state, which PositionSection reads to decide whether to
 * render the row.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isSizedByContent } from '../../../../shared/document/layer-kinds.ts'
import { isMixed, type Mixed, PropertyRow, Select, ToggleIconButton, useT } from '../../../design/index.ts'
import { useEditor, useNodes, useUi } from '../../controller/hooks.ts'
import { useUngroupedLayerIds } from '../hooks.ts'
import { commonValue, idsOf } from '../mixed.ts'
import { ConstraintsDiagram } from './ConstraintsDiagram.tsx'
import {
  CONSTRAINT_ICONS,
  CONSTRAINT_OPTIONS,
  type Constraint,
  constraintAfterClick,
  normalizeConstraint,
} from './constraints.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /**
     * Unset counts as closed, because the readers compare with `true`.
     */
    constraintsOpen?: boolean
  }
}

const CONSTRAINT_FIELD = { x: 'horizontalConstraint', y: 'verticalConstraint' } as const

const NONE: readonly string[] = []

export function ConstraintsRow({ nodes: chosen }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  // groups have no constraints of their own, so these are the constraints of the layers inside
  const leaves = useUngroupedLayerIds(chosen, isSizedByContent)
  // Hooks have to run on every render, so this one gets an empty list when there are no ids to
  // look up.
  const inside = useNodes(leaves ?? NONE)
  const nodes = leaves ? inside.filter((node) => node !== null) : chosen
  // Values are normalized before they are compared, so a layer without a constraint and one with
  // `MIN` agree instead of counting as mixed.
  const valueOf = (axis: 'x' | 'y') =>
    (commonValue(nodes, (node) => normalizeConstraint(node[CONSTRAINT_FIELD[axis]])) ?? 'MIN') as
      | Constraint
      | Mixed
  const write = (axis: 'x' | 'y', value: Constraint) =>
    ed.setProps(idsOf(nodes), { [CONSTRAINT_FIELD[axis]]: value }, 'Constraints')
  const select = (axis: 'x' | 'y', label: string, menuWidth: number) => {
    const now = valueOf(axis)
    return (
      <Select<Constraint>
        label={label}
        variant="outlined"
        menuWidth={menuWidth}
        value={now}
        prefix={isMixed(now) ? undefined : CONSTRAINT_ICONS[axis][now]}
        options={CONSTRAINT_OPTIONS[axis].map(({ value, label }) => ({ value, label: t(label) }))}
        onChange={(value) => write(axis, value)}
      />
    )
  }
  return (
    <PropertyRow label={t('Constraints')} className="constraint-row" columns="minmax(0, 1fr) 88px">
      <div className="constraint-selects">
        {select('x', t('Horizontal constraints'), 126)}
        {select('y', t('Vertical constraints'), 136)}
      </div>
      <ConstraintsDiagram
        horizontal={valueOf('x')}
        vertical={valueOf('y')}
        onClick={(direction, side, toggle) => {
          const axis = direction === 'horizontal' ? 'x' : 'y'
          const now = valueOf(axis)
          // Mixed values count as `MIN` here: a toggling click on the `max` side gives `STRETCH`,
          // a plain one `MAX`, and all layers receive the result.
          write(axis, constraintAfterClick(isMixed(now) ? 'MIN' : now, side, toggle))
        }}
      />
    </PropertyRow>
  )
}

export function ConstraintsToggle() {
  const t = useT()
  const ed = useEditor()
  const open = useUi((ui) => ui.constraintsOpen === true)
  return (
    <ToggleIconButton
      icon="24.constraints"
      label={t('Constraints')}
      pressed={open}
      aria-expanded={open}
      onPressedChange={(next) => ed.ui.set({ constraintsOpen: next })}
    />
  )
}
