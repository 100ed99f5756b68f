import type { NodeRecord } from '../../../../../engine/index.ts'
import { isAutoLayoutMode, isSizedByContent } from '../../../../shared/document/kinds.ts'
import {
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'

import { useEditor, useUi } from '../../controller/hooks.ts'
import { perLayer } from '../handlers.ts'
import { parentOf, useParents, usePropertyLabels } from '../hooks.ts'
import { type Look, numberLook, type Shows, UNKNOWN } from '../looks.ts'
import { common, commonNumber, refsOf, roundPanel } from '../mixed.ts'
import { isInstanceLayer } from '../sections.ts'
import { NUMBERS } from '../tab-order.ts'
import { VariableField } from '../VariableField.tsx'
import { AlignmentRow, FlipButtons } from './Alignment.tsx'
import { ConstraintsRow, ConstraintsToggle } from './ConstraintsRow.tsx'
import { allConstrained, isAbsolute } from './constraints.ts'
import { degreesOf, isMirrored, moveTo, normalDegrees, positionOf, rotationOf, turnTo } from './place.ts'

/** Section for the alignment, position and rotation of the selected layers. */
export function PositionSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const parents = useParents(nodes)
  const constraintsOpen = useUi((ui) => ui.constraintsOpen === true)
  const refs = refsOf(nodes)
  const inLayout = nodes.every((_, at) => isAutoLayoutMode(parents[at]?.stackMode))
  // These fields are read-only for layers inside an instance, which the main component positions and rotates. Auto
  // layout positions its children too.
  const inside = nodes.some(isInstanceLayer)
  const held =
    inside || nodes.some((node, at) => isAutoLayoutMode(parents[at]?.stackMode) && !isAbsolute(node))
  const constrained = allConstrained(ed, nodes)

  const place = (axis: 'x' | 'y') => (
    <VariableField
      nodes={nodes}
      fields={[axis === 'x' ? 'X_POSITION' : 'Y_POSITION']}
      prefix={axis.toUpperCase()}
      disabled={held}
    >
      <NumericInput
        label={axis === 'x' ? t('X-position') : t('Y-position')}
        prefix={axis.toUpperCase()}
        disabled={held}
        value={commonNumber(nodes, (node) => roundPanel(positionOf(ed, node, axis)))}
        {...perLayer(
          ed,
          axis === 'x' ? 'X-position' : 'Y-position',
          refs,
          (node) => positionOf(ed, node, axis),
          (node, value) => moveTo(ed, node, axis, value),
        )}
      />
    </VariableField>
  )
  return (
    <PanelSection title={t('Position')} {...NUMBERS}>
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
          <VariableField nodes={nodes} fields={['ROTATION']} prefix="24.rotation" disabled={inside}>
            <NumericInput
              label={t('Rotation')}
              disabled={inside}
              prefix="24.rotation"
              unit="°"
              value={commonNumber(nodes, (node) => roundPanel(rotationOf(ed, node)))}
              {...perLayer(
                ed,
                'Rotation',
                refs,
                (node) => rotationOf(ed, node),
                (node, value) => turnTo(ed, node, normalDegrees(value)),
              )}
            />
          </VariableField>
          <FlipButtons />
        </PropertyRow>
      </PropertyGrid>
    </PanelSection>
  )
}
PositionSection.shows = {
  transform: [
    positionShown(({ transform }) => transform?.m02 ?? 0),
    positionShown(({ transform }) => transform?.m12 ?? 0),
    positionShown(({ transform }) => (transform ? degreesOf(transform) : 0)),
  ],
  // the left edge of a mirrored layer depends on its width
  size: [numberLook(({ transform, size }) => (transform && isMirrored(transform) ? (size?.x ?? 0) : 0))],
} satisfies Shows

/**
 * Detects changes of a position or rotation that the panel shows. The result is unknown for layers in a group, because
 * moving the group changes their position too.
 */
function positionShown(read: (node: NodeRecord) => number): Look {
  const look = numberLook((node) => roundPanel(read(node)))
  return (layers, ed) => {
    let parent: string | undefined
    for (const node of layers) {
      if (node.parentIndex?.guid === parent) continue
      parent = node.parentIndex?.guid
      const holder = parentOf(ed, node)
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
      pressed={common(nodes, isAbsolute) ?? false}
      onPressedChange={(next) =>
        ed.setProps(refsOf(nodes), { stackPositioning: next ? 'ABSOLUTE' : 'AUTO' }, 'Ignore auto layout')
      }
    />
  )
}
