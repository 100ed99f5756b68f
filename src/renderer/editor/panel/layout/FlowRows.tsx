/*
 * Renders panel rows that control how layers flow, how text boxes resize and how far apart loose
 * layers are. Values are derived from the nodes at render time and edits are sent to the editor,
 * with direction changes going through `setFlowDirection` and distances through `writeSpacing`.
 * Adding and removing auto layout is left to the callbacks of the parent. The spacing row alone
 * keeps state between renders, namely the axes that the user has edited for the current selection.
 */
import { useRef } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import type { Axis } from '../../../../shared/geometry/lanes.ts'
import {
  type Mixed,
  NumericInput,
  PropertyRow,
  type Segment,
  SegmentedControl,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import { idsKey, useEditor } from '../../controller/hooks.ts'
import { cancelScrub, exitToCanvas, finalChange, readLayers } from '../handlers.ts'
import { commonValue, idsOf, mixedValue } from '../mixed.ts'
import { type DisplayedValue, type ShownFields, UNKNOWN } from '../shown-fields.ts'
import { type Direction, setFlowDirection } from './flow-direction.ts'
import {
  axesWithSpacing,
  commonSpacing,
  type Gap,
  spacingItems,
  spacingSignature,
  writeSpacing,
} from './spacing.ts'

export type Flow = 'NONE' | Direction
/**
 * A layer without a `stackMode` counts as 'NONE', so it compares equal to a layer where the mode
 * was set to 'NONE' explicitly.
 */
export const layoutFlowOf = (node: NodeRecord): Flow => node.stackMode ?? 'NONE'

const FLOW_OPTIONS: readonly Segment<Flow>[] = [
  { value: 'NONE', icon: '24.layout.freeform', tooltip: 'Freeform' },
  { value: 'VERTICAL', icon: '24.layout.vertical', tooltip: 'Vertical' },
  { value: 'HORIZONTAL', icon: '24.layout.horizontal', tooltip: 'Horizontal' },
  { value: 'GRID', icon: '24.layout.grid', tooltip: 'Grid' },
]

interface FlowRowProps {
  nodes: readonly NodeRecord[]
  disabled?: boolean
  /**
   * Adds auto layout to the selection. If no `direction` is given, a suitable one is chosen. Several layers are wrapped
   * in a new frame, which is then selected.
   */
  onAdd: (direction?: 'VERTICAL') => void
  onRemove: () => void
}

export function FlowRow({ nodes, disabled = false, onAdd, onRemove }: FlowRowProps) {
  const t = useT()
  const ed = useEditor()
  const flow = commonValue(nodes, layoutFlowOf)
  // True if each layer has some auto layout, even if the directions differ. One vertical and one
  // grid layer have no common `flow`, but `laid` is still true, so picking a direction converts
  // them without calling `onAdd`.
  const laid = nodes.every((node) => layoutFlowOf(node) !== 'NONE')
  const pick = (next: Flow) => {
    // Removal returns before the batch starts, so `onRemove` is responsible for its own edit.
    if (next === 'NONE') return onRemove()
    ed.batch('Auto layout direction', () => {
      // For a grid, add a vertical auto layout first. It sorts the layers from top to bottom, which is the order in
      // which a grid fills its rows.
      if (!laid) onAdd(next === 'GRID' ? 'VERTICAL' : undefined)
      // Read `ed.selection` here, after `onAdd`, and not `nodes`. Adding auto layout to several
      // layers selects a new wrapping frame, and the direction has to be set on that frame, not on
      // the layers inside it.
      setFlowDirection(ed, ed.selection, next)
    })
  }
  return (
    <PropertyRow
      label={t('Flow')}
      span={2}
      action={laid && <WrapToggle nodes={nodes} grid={flow === 'GRID'} disabled={disabled} />}
    >
      <SegmentedControl
        fullWidth
        label={t('Layout')}
        value={flow}
        options={FLOW_OPTIONS.map((one) => ({ ...one, tooltip: t(one.tooltip ?? '') }))}
        disabled={disabled}
        onChange={pick}
      />
    </PropertyRow>
  )
}

/**
 * Shows automatic positioning for grids and wrapping for everything else. `grid` is true only if
 * all layers are grids, so a mix of grid and vertical layers gets the wrap button.
 */
function WrapToggle({
  nodes,
  grid,
  disabled,
}: {
  nodes: readonly NodeRecord[]
  grid: boolean
  disabled: boolean
}) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // The two wrap directions aren't symmetric. Turning wrap on also makes the flow horizontal, so a
  // vertical layout changes direction. Turning it off writes `stackWrap` alone, and the layout
  // stays horizontal.
  return grid ? (
    <ToggleIconButton
      icon="24.layout-tidy-up-grid"
      label={t('Toggle automatic positioning')}
      disabled={disabled}
      pressed={commonValue(nodes, (node) => node.gridReflowEnabled === true) ?? false}
      onPressedChange={(on) =>
        ed.setProps(
          refs,
          on ? { gridReflowEnabled: true, gridAutoTracks: 'ROWS' } : { gridReflowEnabled: false },
          'Automatic positioning',
        )
      }
    />
  ) : (
    <ToggleIconButton
      icon="24.al.layout-wrap"
      label={t('Wrap')}
      disabled={disabled}
      pressed={commonValue(nodes, (node) => node.stackWrap === 'WRAP') ?? false}
      onPressedChange={(on) =>
        on
          ? ed.batch('Wrap', () => setFlowDirection(ed, refs, 'HORIZONTAL', { stackWrap: 'WRAP' }))
          : ed.setProps(refs, { stackWrap: 'NO_WRAP' }, 'Wrap')
      }
    />
  )
}

type TextSizing = 'WIDTH_AND_HEIGHT' | 'HEIGHT' | 'NONE'
const TEXT_SIZINGS: readonly Segment<TextSizing>[] = [
  { value: 'WIDTH_AND_HEIGHT', icon: '24.text.resize-width', tooltip: 'Auto width' },
  { value: 'HEIGHT', icon: '24.text.resize-height', tooltip: 'Auto height' },
  { value: 'NONE', icon: '24.text.resize-fixed', tooltip: 'Fixed size' },
]

export function TextResizingRow({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  // Text without `textAutoResize` is shown as fixed size. The cast narrows the type for the
  // control but checks nothing at run time.
  const value = commonValue(nodes, (node) => node.textAutoResize ?? 'NONE') as TextSizing | Mixed | null
  return (
    <PropertyRow label={t('Resizing')} span={2}>
      <SegmentedControl
        fullWidth
        label={t('Resizing')}
        value={value}
        options={TEXT_SIZINGS.map((one) => ({ ...one, tooltip: t(one.tooltip ?? '') }))}
        onChange={(next) => ed.setProps(idsOf(nodes), { textAutoResize: next }, 'Resizing')}
      />
    </PropertyRow>
  )
}

/** Fields for the distance between layers that aren't arranged by auto layout. */
export function SpacingRow({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const items = spacingItems(ed, nodes)
  const refs = idsOf(nodes)
  const selection = idsKey(refs)
  // Keep showing a field that was used, until other layers are selected. Otherwise it would vanish once the layers
  // overlap, and the user couldn't move them apart again.
  const used = useRef({ selection, axes: new Set<Axis>() })
  // Reset during render, not in an effect, so that the first render of a new selection doesn't
  // show fields that were kept for the old one.
  if (used.current.selection !== selection) used.current = { selection, axes: new Set() }
  const axes = new Set([...axesWithSpacing(items), ...used.current.axes])
  if (axes.size === 0) return null
  const field = (axis: Axis) => {
    // The empty element keeps two children in the row when just one axis has a field.
    if (!axes.has(axis)) return <span key={axis} />
    // A mixed distance is expressed by handing `mixedValue` two different numbers. The 0 and 1 are
    // never shown as distances, they merely have to differ.
    const value = commonSpacing(items, axis)
    const write = (gap: Gap, info: ChangeInfo) => {
      // Mark the axis before writing. The write may make the layers overlap, and the next render
      // must already know that this field has to stay.
      used.current.axes.add(axis)
      writeSpacing(ed, refs, axis, gap, info)
    }
    return (
      <NumericInput
        key={axis}
        label={axis === 'x' ? t('Horizontal spacing') : t('Vertical spacing')}
        prefix={axis === 'x' ? '24.al.spacing-horizontal' : '24.al.spacing-vertical'}
        value={mixedValue(value === 'mixed' ? [0, 1] : [value])}
        onChange={write}
        onExpression={write}
        onScrubBy={(offset, info) => write((own) => own + offset, info)}
        onStep={(delta) => {
          // Measure the layers again instead of using `items`, which dates from the last render
          // and may be behind if steps follow each other quickly. A distance of 8 and a delta of 1
          // writes 9. With mixed distances a step does nothing, while scrubbing still works
          // because it adds the offset to each own distance.
          const now = commonSpacing(spacingItems(ed, readLayers(ed, refs)), axis)
          if (now !== 'mixed') write(now + delta, finalChange('step'))
        }}
        onCancel={() => cancelScrub(ed)}
        onExit={exitToCanvas(ed)}
      />
    )
  }
  return (
    <PropertyRow label={t('Spacing')}>
      {field('x')}
      {field('y')}
    </PropertyRow>
  )
}
/**
 * A signature of the spacing stands in for the value shown, and `UNKNOWN` is used if there is
 * none.
 */
const spacingShown: readonly DisplayedValue[] = [(layers, ed) => spacingSignature(ed, layers) ?? UNKNOWN]
// Hiding, moving or resizing a layer can each change the distances, so all three fields share the
// same signature.
SpacingRow.shows = {
  visible: spacingShown,
  transform: spacingShown,
  size: spacingShown,
} satisfies ShownFields
