/*
 * Combines three kinds of fields that take different paths to the document. Position goes through
 * the shared number handlers as a new transform, rotation through `rotateLayers`, and scale is
 * both read from the timeline model and written as keyframes. All of them show a common value for
 * the selected nodes, rounded for display. Layers inside an instance restrict which fields can be
 * used, and layers held by auto layout hide the alignment buttons.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { isAutoLayoutMode } from '../../../../../shared/document/layer-kinds.ts'
import {
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  ToggleIconButton,
  useT,
} from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { createNumberFieldHandlers, finalChange } from '../../../panel/handlers.ts'
import { useParentLayers, usePropertyLabels } from '../../../panel/hooks.ts'
import { commonNumber, idsOf, roundForPanel } from '../../../panel/mixed.ts'
import { combineKeyframeStates } from '../../../panel/motion/keyframe-states.ts'
import { AnimatableField, useMotionStates } from '../../../panel/motion/MotionField.tsx'
import { AlignmentRow } from '../../../panel/position/AlignmentRow.tsx'
import { ignoresAutoLayout } from '../../../panel/position/constraints.ts'
import { positionInFrame, transformAfterMoveTo } from '../../../panel/position/layer-position.ts'
import { isInsideInstance } from '../../../panel/sections.ts'
import { rotateLayers, rotationWithTurns } from '../../../timeline/layer-rotation.ts'
import { scaleAt, setScaleKeyframes } from '../../../timeline/layer-scale.ts'
import { motionHostOf } from '../../../timeline/motion-host.ts'
import { useTimelineModel } from './motion-hooks.ts'

/**
 * Position, rotation and scale of the selected layers at the timeline's current time, with buttons for setting
 * keyframes.
 */
export function TransformSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const model = useTimelineModel()
  const labels = usePropertyLabels()
  const parents = useParentLayers(nodes)
  // Passed along with each scale change. It is plain component state, so it starts locked again
  // whenever the section is mounted anew.
  const [locked, setLocked] = useState(true)
  const refs = idsOf(nodes)
  // One layer inside an instance is enough to restrict the fields for the whole selection.
  const inside = nodes.some(isInsideInstance)
  // `parents` is read with the index of the node, so both lists must keep the same order. A child
  // of an auto layout parent counts as held unless it ignores that layout.
  const held =
    inside || nodes.some((node, at) => isAutoLayoutMode(parents[at]?.stackMode) && !ignoresAutoLayout(node))
  const { timeUs } = motionHostOf(ed).ui
  const motion = useMotionStates()
  /**
   * Whether to disable the field for these properties. A layer inside an instance can only be moved or rotated by
   * keyframes. Its fields are therefore disabled unless there are keyframes or new ones are added automatically.
   */
  const isFieldDisabled = (...fields: string[]) =>
    inside &&
    !motion?.auto &&
    !fields.some((field) => combineKeyframeStates(motion?.states ?? {}, refs, field).state !== 'none')

  // Both axes check the same three properties, so a keyframe on Y alone also enables the X field
  // of a layer inside an instance. The handlers get the exact position; rounding applies only to
  // the displayed value.
  const positionField = (axis: 'x' | 'y') => (
    <AnimatableField field="TRANSLATION_XY" axis={axis === 'x' ? 'TRANSLATION_X' : 'TRANSLATION_Y'}>
      <NumericInput
        label={axis === 'x' ? t('X-position') : t('Y-position')}
        prefix={axis.toUpperCase()}
        disabled={isFieldDisabled('TRANSLATION_XY', 'TRANSLATION_X', 'TRANSLATION_Y')}
        value={commonNumber(nodes, (node) => roundForPanel(positionInFrame(ed, node, axis)))}
        {...createNumberFieldHandlers(
          ed,
          axis === 'x' ? 'X-position' : 'Y-position',
          refs,
          (node) => positionInFrame(ed, node, axis),
          (node, value) => transformAfterMoveTo(ed, node, axis, value),
        )}
      />
    </AnimatableField>
  )
  // Scale is a factor in the model and a percentage in the field, so 1.5 is shown as 150. The
  // entered percentage is passed on undivided, together with the lock. Without a timeline model
  // there is nothing to put keyframes on, so the field is disabled.
  const scaleField = (axis: 'x' | 'y') => (
    <AnimatableField field="SCALE_XY" axis={axis === 'x' ? 'SCALE_X' : 'SCALE_Y'}>
      <NumericInput
        label={axis === 'x' ? t('Scale X') : t('Scale Y')}
        prefix={axis.toUpperCase()}
        unit="%"
        disabled={!model}
        value={commonNumber(nodes, ({ guid }) => roundForPanel(scaleAt(model, guid, timeUs)[axis] * 100))}
        onChange={(value, info) => setScaleKeyframes(ed, refs, axis, value, locked, info)}
        onCancel={() => ed.cancelEdit()}
      />
    </AnimatableField>
  )
  // The rotation field has three ways to change the layers. An entered value ignores the old
  // rotation and gives all of them the same one, while a step is added to the old rotation: with a
  // step of 5, layers at 10° and 30° turn to 15° and 35°. A step counts as a finished change at
  // once. An expression is passed on as the rule itself.
  return (
    <PanelSection title={t('Position')}>
      <PropertyGrid labels={labels}>
        {!held && <AlignmentRow single={nodes.length === 1} />}
        <PropertyRow label={t('Position')}>
          {positionField('x')}
          {positionField('y')}
        </PropertyRow>
        <PropertyRow label={t('Rotation')}>
          <AnimatableField field="ROTATION">
            <NumericInput
              label={t('Rotation')}
              prefix="24.rotation"
              unit="°"
              disabled={isFieldDisabled('ROTATION')}
              value={commonNumber(nodes, (node) => roundForPanel(rotationWithTurns(ed, node)))}
              onChange={(value, info) => rotateLayers(ed, refs, info, () => value)}
              onStep={(delta) => rotateLayers(ed, refs, finalChange('step'), (old) => old + delta)}
              onExpression={(rule, info) => rotateLayers(ed, refs, info, rule)}
              onCancel={() => ed.cancelEdit()}
            />
          </AnimatableField>
        </PropertyRow>
        <PropertyRow
          label={t('Scale')}
          action={
            <ToggleIconButton
              icon="24.aspect"
              label={t('Lock proportions')}
              pressed={locked}
              onPressedChange={setLocked}
            />
          }
        >
          {scaleField('x')}
          {scaleField('y')}
        </PropertyRow>
      </PropertyGrid>
    </PanelSection>
  )
}
