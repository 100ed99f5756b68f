/*
 * Renders the fields for the position and rotation of the selected layers, with the alignment,
 * flip and constraints controls around them. Each number field reads its value through the helpers
 * in `layer-position.ts` and turns an edit into a new `transform`, so position and rotation share
 * one stored property. The parents' auto layout modes decide which fields are disabled and which
 * buttons appear. `PositionSection.shows` has to match what the fields display, because it
 * determines when the section renders again.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isAutoLayoutMode, isSizedByContent } from '../../../../shared/document/layer-kinds.ts'
import {
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'

import { useEditor, useUi } from '../../controller/hooks.ts'
import { createNumberFieldHandlers } from '../handlers.ts'
import { parentLayerOf, useParentLayers, usePropertyLabels } from '../hooks.ts'
import { commonNumber, commonValue, idsOf, roundForPanel } from '../mixed.ts'
import { isInsideInstance } from '../sections.ts'
import {
  createDisplayedNumberReader,
  type DisplayedValue,
  type ShownFields,
  UNKNOWN,
} from '../shown-fields.ts'
import { NUMBERS_ATTRIBUTE } from '../tab-order.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { AlignmentRow, FlipButtons } from './AlignmentRow.tsx'
import { ConstraintsRow, ConstraintsToggle } from './ConstraintsRow.tsx'
import { doAllSupportConstraints, ignoresAutoLayout } from './constraints.ts'
import {
  isMirrored,
  normalizeDegrees,
  positionInFrame,
  rotationDegreesOf,
  rotationOf,
  transformAfterMoveTo,
  transformAfterRotation,
} from './layer-position.ts'

/** Section for the alignment, position and rotation of the selected layers. */
export function PositionSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  // The checks below pair `parents[at]` with `nodes[at]`, so both lists must have the same order.
  const parents = useParentLayers(nodes)
  const constraintsOpen = useUi((ui) => ui.constraintsOpen === true)
  const refs = idsOf(nodes)
  // This looks only at the parents, not at whether the layers ignore the layout. The toggle for
  // ignoring auto layout therefore stays visible after it has been pressed, and can be switched
  // off again.
  const inLayout = nodes.every((_, at) => isAutoLayoutMode(parents[at]?.stackMode))
  // Some fields are read-only. Inside an instance, the main component determines the position and rotation. In an auto
  // layout, the layout determines the position.
  const inside = nodes.some(isInsideInstance)
  // One layer that still follows its layout is enough to disable both position fields for the
  // whole selection. With two layers in an auto layout, one of them `ABSOLUTE`, `held` is true;
  // once both are `ABSOLUTE`, it is false unless a layer is inside an instance. Rotation depends
  // on `inside` alone, so it stays editable in an auto layout.
  const held =
    inside || nodes.some((node, at) => isAutoLayoutMode(parents[at]?.stackMode) && !ignoresAutoLayout(node))
  const constrained = doAllSupportConstraints(ed, nodes)

  // The field displays a rounded position, but the handlers get the exact one, so that an edit
  // starts from the real value. Moving is not a plain write to `m02` or `m12`, because enclosing
  // groups and mirroring also affect the position shown.
  const place = (axis: 'x' | 'y') => (
    <VariableBindableField
      nodes={nodes}
      fields={[axis === 'x' ? 'X_POSITION' : 'Y_POSITION']}
      prefix={axis.toUpperCase()}
      disabled={held}
    >
      <NumericInput
        label={axis === 'x' ? t('X-position') : t('Y-position')}
        prefix={axis.toUpperCase()}
        disabled={held}
        value={commonNumber(nodes, (node) => roundForPanel(positionInFrame(ed, node, axis)))}
        {...createNumberFieldHandlers(
          ed,
          axis === 'x' ? 'X-position' : 'Y-position',
          refs,
          (node) => positionInFrame(ed, node, axis),
          (node, value) => transformAfterMoveTo(ed, node, axis, value),
        )}
      />
    </VariableBindableField>
  )
  // The position row has room for one action. In an auto layout that is the button for ignoring
  // the layout, so the constraints button moves to a row of its own, which appears only if all
  // layers ignore the layout.
  return (
    <PanelSection title={t('Position')} {...NUMBERS_ATTRIBUTE}>
      <PropertyGrid labels={labels}>
        <AlignmentRow single={nodes.length === 1} />
        <PropertyRow
          label={t('Position')}
          action={inLayout ? <IgnoreAutoLayoutToggle nodes={nodes} /> : constrained && <ConstraintsToggle />}
        >
          {place('x')}
          {place('y')}
        </PropertyRow>
        {constrained && inLayout && (
          <PropertyRow span={2} action={<ConstraintsToggle />}>
            <span className="design-quiet">{t('Constraints')}</span>
          </PropertyRow>
        )}
        {constrained && constraintsOpen && <ConstraintsRow nodes={nodes} />}
        <PropertyRow label={t('Rotation')}>
          <VariableBindableField nodes={nodes} fields={['ROTATION']} prefix="24.rotation" disabled={inside}>
            <NumericInput
              label={t('Rotation')}
              disabled={inside}
              prefix="24.rotation"
              unit="°"
              value={commonNumber(nodes, (node) => roundForPanel(rotationOf(ed, node)))}
              {...createNumberFieldHandlers(
                ed,
                'Rotation',
                refs,
                (node) => rotationOf(ed, node),
                (node, value) => transformAfterRotation(ed, node, normalizeDegrees(value)),
              )}
            />
          </VariableBindableField>
          <FlipButtons />
        </PropertyRow>
      </PropertyGrid>
    </PanelSection>
  )
}
// Keyed by the record field that each reader depends on. The raw `m02` and `m12` can stand for the
// displayed position only because layers in groups give UNKNOWN instead.
PositionSection.shows = {
  transform: [
    createDisplayedPositionReader(({ transform }) => transform?.m02 ?? 0),
    createDisplayedPositionReader(({ transform }) => transform?.m12 ?? 0),
    createDisplayedPositionReader(({ transform }) => (transform ? rotationDegreesOf(transform) : 0)),
  ],
  // the x position that the panel shows for a mirrored layer depends on the layer's width
  size: [
    createDisplayedNumberReader(({ transform, size }) =>
      transform && isMirrored(transform) ? (size?.x ?? 0) : 0,
    ),
  ],
} satisfies ShownFields

/**
 * Returns a function that reads the position or rotation that the panel shows, so that the section only renders when it
 * changes. The function returns UNKNOWN for layers in a group, because moving the group also changes their position,
 * but not their records.
 */
function createDisplayedPositionReader(read: (node: NodeRecord) => number): DisplayedValue {
  // Rounded like the field itself, so a change too small to be seen in the panel gives the same
  // number.
  const look = createDisplayedNumberReader((node) => roundForPanel(read(node)))
  return (layers, ed) => {
    let parent: string | undefined
    for (const node of layers) {
      // Skips the lookup for a run of siblings. Layers whose parents alternate are looked up
      // again, which costs time but doesn't change the result.
      if (node.parentIndex?.guid === parent) continue
      parent = node.parentIndex?.guid
      const holder = parentLayerOf(ed, node)
      // A single layer in a group makes the result UNKNOWN for the whole selection.
      if (holder && isSizedByContent(holder)) return UNKNOWN
    }
    return look(layers, ed)
  }
}

/** Button that takes layers out of their frame's auto layout, so that the user can position them freely. */
function IgnoreAutoLayoutToggle({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  return (
    <ToggleIconButton
      icon="24.absolute"
      label={t('Ignore auto layout')}
      pressed={commonValue(nodes, ignoresAutoLayout) ?? false}
      onPressedChange={(next) =>
        ed.setProps(idsOf(nodes), { stackPositioning: next ? 'ABSOLUTE' : 'AUTO' }, 'Ignore auto layout')
      }
    />
  )
}
