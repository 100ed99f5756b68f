import type { NodeRecord } from '../../../../../engine/index.ts'
import { isFrame } from '../../../../shared/document/kinds.ts'
import { Checkbox, isMixed, PanelSection, PropertyGrid, PropertyRow, useT } from '../../../design/index.ts'
import { runEngine } from '../../commands/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { BindOffer, BoundPropertyRow } from '../components/BindButton.tsx'
import { useParents, usePropertyLabels } from '../hooks.ts'
import type { Shows } from '../looks.ts'
import { common, refsOf } from '../mixed.ts'
import { Rows } from '../Rows.tsx'
import { isInstanceLayer } from '../sections.ts'
import { NUMBERS } from '../tab-order.ts'
import { AutoLayoutRows } from './AutoLayoutRows.tsx'
import { FlowRow, flowOf, SpacingRow, TextResizingRow } from './FlowRows.tsx'
import { GridDimensionsRow, GridSpanRow } from './GridRows.tsx'
import { PaddingRows } from './PaddingRows.tsx'
import { DimensionsRow, LimitRow, useLimitAxes } from './SizeRows.tsx'
import { useSpacingHighlight } from './use-highlight.ts'

/** Whether a layer can have auto layout. */
const canHaveAutoLayout = (node: NodeRecord) => isFrame(node) && !node.isStateGroup
/** Whether all layers are frames with auto layout. */
const haveAllAutoLayout = (nodes: readonly NodeRecord[]): boolean =>
  nodes.every((node) => canHaveAutoLayout(node) && flowOf(node) !== 'NONE')

const slotContentField = (layer: string) => ({ layer, field: 'SLOT_CONTENT_ID', type: 'SLOT' }) as const

/** Section for the size of layers and for the arrangement of a frame's children. */
export function LayoutSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const parents = useParents(nodes)
  const highlight = useSpacingHighlight()
  const limits = useLimitAxes(nodes)

  const frames = nodes.every(canHaveAutoLayout)
  const only = nodes.length === 1 && nodes[0]?.type === 'FRAME' ? nodes[0].guid : undefined
  const flow = common(nodes, flowOf)
  const grid = flow === 'GRID'
  const laid = haveAllAutoLayout(nodes)
  const inGrid = parents.every((parent) => parent?.stackMode === 'GRID')
  // whether an auto layout positions any of the layers, and therefore decides about their spacing
  const placed = nodes.some(
    (node, at) =>
      flowOf(parents[at] ?? node) !== 'NONE' && parents[at] && node.stackPositioning !== 'ABSOLUTE',
  )
  return (
    <PanelSection
      title={t('Layout')}
      actions={only && <BindOffer {...slotContentField(only)} />}
      {...NUMBERS}
    >
      <PropertyGrid labels={labels}>
        {frames && (
          <FlowRow
            nodes={nodes}
            disabled={nodes.some((node) => node.type === 'INSTANCE' || isInstanceLayer(node))}
            onAdd={(direction) => runEngine(ed, 'ADD_AUTO_LAYOUT', { direction })}
            onRemove={() => runEngine(ed, 'REMOVE_AUTO_LAYOUT')}
          />
        )}
        {nodes.every(({ type }) => type === 'TEXT') && <TextResizingRow nodes={nodes} />}
        <Rows shows={DimensionsRow.shows}>
          {(nodes) => <DimensionsRow nodes={nodes} parents={parents} onLimit={limits.open} />}
        </Rows>
        {limits.axes.map((axis) => (
          <LimitRow key={axis} axis={axis} nodes={nodes} />
        ))}
        {inGrid && <GridSpanRow nodes={nodes} />}
        {laid && !grid && !isMixed(flow) && (
          <Rows shows={AutoLayoutRows.shows}>
            {(nodes) => <AutoLayoutRows nodes={nodes} highlight={highlight} />}
          </Rows>
        )}
        {frames && grid && (
          <Rows shows={GridDimensionsRow.shows}>{(nodes) => <GridDimensionsRow nodes={nodes} />}</Rows>
        )}
        {laid && (
          <Rows shows={PaddingRows.shows}>
            {(nodes) => <PaddingRows nodes={nodes} highlight={highlight} />}
          </Rows>
        )}
        {!laid && !placed && !nodes.some(isInstanceLayer) && (
          <Rows shows={SpacingRow.shows}>{(nodes) => <SpacingRow nodes={nodes} />}</Rows>
        )}
        {frames && <ClipRow nodes={nodes} />}
        {only && <BoundPropertyRow {...slotContentField(only)} />}
      </PropertyGrid>
    </PanelSection>
  )
}
// The section itself isn't rendered again when layers are moved or resized, because its rows listen to the changes that
// they show.
LayoutSection.shows = {} satisfies Shows

function ClipRow({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const clips = common(nodes, (node) => node.frameMaskDisabled !== true) ?? false
  return (
    <PropertyRow span={2}>
      <Checkbox
        label={t('Clip content')}
        checked={clips}
        onChange={(on) => ed.setProps(refsOf(nodes), { frameMaskDisabled: !on }, 'Clip content')}
      />
    </PropertyRow>
  )
}
