import type { NodeRecord } from '../../../../../engine/index.ts'
import { isFlow, isSizedByContent } from '../../../../shared/document/kinds.ts'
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

/** Where the selected layers lie. */
export function PositionSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const parents = useParents(nodes)
  const constraintsOpen = useUi((ui) => ui.constraintsOpen === true)
  const refs = refsOf(nodes)
  const inLayout = nodes.every((_, at) => isFlow(parents[at]?.stackMode))
  // a component places and turns what is in its instances, a layout places its children: their numbers only tell
  const inside = nodes.some(isInstanceLayer)
  const held = inside || nodes.some((node, at) => isFlow(parents[at]?.stackMode) && !isAbsolute(node))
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
          action={inLayout ? <AbsoluteToggle nodes={nodes} /> : constrained && <ConstraintsToggle />}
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
    placeLook(({ transform }) => transform?.m02 ?? 0),
    placeLook(({ transform }) => transform?.m12 ?? 0),
    placeLook(({ transform }) => (transform ? degreesOf(transform) : 0)),
  ],
  // the left edge of a mirrored layer moves with its size
  size: [numberLook(({ transform, size }) => (transform && isMirrored(transform) ? (size?.x ?? 0) : 0))],
} satisfies Shows

/** A group's own place counts for what is in it. */
function placeLook(read: (node: NodeRecord) => number): Look {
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

/** Takes layers out of their frame's layout, to lie where one puts them. */
function AbsoluteToggle({ nodes }: { nodes: readonly NodeRecord[] }) {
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
