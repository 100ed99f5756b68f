/*
 * Builds the Layout part of the properties panel from the selected layers and their parents. The
 * component first reduces both to a few flags, then uses these to choose the rows: auto layout
 * settings, sizes, place in a parent grid, spacing and clipping. Two hook results connect rows:
 * `highlight` goes to the gap and padding rows, and `limits` links the menu of the size fields,
 * which calls `open`, to the min and max rows listed in `axes`. Rows inside `SectionRows` get
 * their layers from it rather than from the section.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isFrame } from '../../../../shared/document/layer-kinds.ts'
import { Checkbox, isMixed, PanelSection, PropertyGrid, PropertyRow, useT } from '../../../design/index.ts'
import { runEngineCommand } from '../../commands/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { BindUnboundFieldButton, BoundPropertyRow } from '../components/BindButton.tsx'
import { useParentLayers, usePropertyLabels } from '../hooks.ts'
import { commonValue, idsOf } from '../mixed.ts'
import { SectionRows } from '../SectionRows.tsx'
import { isInsideInstance } from '../sections.ts'
import type { ShownFields } from '../shown-fields.ts'
import { NUMBERS_ATTRIBUTE } from '../tab-order.ts'
import { AlignmentAndGapRow } from './AutoLayoutRows.tsx'
import { FlowRow, layoutFlowOf, SpacingRow, TextResizingRow } from './FlowRows.tsx'
import { GridDimensionsRow, GridSpanRow } from './GridRows.tsx'
import { PaddingRows } from './PaddingRows.tsx'
import { DimensionsRow, SizeLimitRow, useAxesWithLimits } from './SizeRows.tsx'
import { useSpacingHighlightHandlers } from './spacing-highlight.ts'

/**
 * A state group is turned down even if `isFrame` accepts it, so one state group in the selection
 * hides the flow, grid, padding and clipping rows for all selected layers.
 */
const canHaveAutoLayout = (node: NodeRecord) => isFrame(node) && !node.isStateGroup
/** Whether all layers are frames with auto layout. */
const haveAllAutoLayout = (nodes: readonly NodeRecord[]): boolean =>
  nodes.every((node) => canHaveAutoLayout(node) && layoutFlowOf(node) !== 'NONE')

/**
 * The button in the header and the row at the end of the section both spread this object, so they
 * always address the same field of the same layer.
 */
const slotContentField = (layer: string) => ({ layer, field: 'SLOT_CONTENT_ID', type: 'SLOT' }) as const

/** Section for the size of layers and for the arrangement of a frame's children. */
export function LayoutSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const parents = useParentLayers(nodes)
  const highlight = useSpacingHighlightHandlers()
  const limits = useAxesWithLimits(nodes)

  const frames = nodes.every(canHaveAutoLayout)
  // Set for a single selected layer whose type is exactly FRAME. An instance or a multiple
  // selection gives undefined, which hides both slot controls.
  const only = nodes.length === 1 && nodes[0]?.type === 'FRAME' ? nodes[0].guid : undefined
  // May be mixed while `laid` is still true. With one horizontal and one vertical frame selected,
  // the padding rows appear but the alignment and gap row doesn't, because that row needs one
  // common direction.
  const flow = commonValue(nodes, layoutFlowOf)
  const grid = flow === 'GRID'
  const laid = haveAllAutoLayout(nodes)
  // A layer without a parent fails this test, so the span row needs every selected layer to be
  // directly inside a grid.
  const inGrid = parents.every((parent) => parent?.stackMode === 'GRID')
  // whether any of the layers is positioned by its parent's auto layout, which then also determines the spacing
  const placed = nodes.some(
    (node, at) =>
      layoutFlowOf(parents[at] ?? node) !== 'NONE' && parents[at] && node.stackPositioning !== 'ABSOLUTE',
  )
  // The `nodes` parameter of each `SectionRows` function shadows the section's own. The conditions
  // around the rows use the section's layers, so a value that changes during a drag has to be read
  // inside the function, not in a flag above.
  return (
    <PanelSection
      title={t('Layout')}
      actions={only && <BindUnboundFieldButton {...slotContentField(only)} />}
      {...NUMBERS_ATTRIBUTE}
    >
      <PropertyGrid labels={labels}>
        {frames && (
          <FlowRow
            nodes={nodes}
            disabled={nodes.some((node) => node.type === 'INSTANCE' || isInsideInstance(node))}
            onAdd={(direction) => runEngineCommand(ed, 'ADD_AUTO_LAYOUT', { direction })}
            onRemove={() => runEngineCommand(ed, 'REMOVE_AUTO_LAYOUT')}
          />
        )}
        {nodes.every(({ type }) => type === 'TEXT') && <TextResizingRow nodes={nodes} />}
        <SectionRows shows={DimensionsRow.shows}>
          {(nodes) => <DimensionsRow nodes={nodes} parents={parents} onLimit={limits.open} />}
        </SectionRows>
        {limits.axes.map((axis) => (
          <SizeLimitRow key={axis} axis={axis} nodes={nodes} />
        ))}
        {inGrid && <GridSpanRow nodes={nodes} />}
        {laid && !grid && !isMixed(flow) && (
          <SectionRows shows={AlignmentAndGapRow.shows}>
            {(nodes) => <AlignmentAndGapRow nodes={nodes} highlight={highlight} />}
          </SectionRows>
        )}
        {frames && grid && (
          <SectionRows shows={GridDimensionsRow.shows}>
            {(nodes) => <GridDimensionsRow nodes={nodes} />}
          </SectionRows>
        )}
        {laid && (
          <SectionRows shows={PaddingRows.shows}>
            {(nodes) => <PaddingRows nodes={nodes} highlight={highlight} />}
          </SectionRows>
        )}
        {!laid && !placed && !nodes.some(isInsideInstance) && (
          <SectionRows shows={SpacingRow.shows}>{(nodes) => <SpacingRow nodes={nodes} />}</SectionRows>
        )}
        {frames && <ClipContentRow nodes={nodes} />}
        {only && <BoundPropertyRow {...slotContentField(only)} />}
      </PropertyGrid>
    </PanelSection>
  )
}
// The list is empty because the section itself shows none of the fields that change during a drag. Each row of the
// section has a separate list and is rendered separately.
LayoutSection.shows = {} satisfies ShownFields

function ClipContentRow({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  // The stored flag is the inverse of the checkbox, and a layer without the flag counts as
  // clipping. That is why the value is compared with true here and negated again when it is
  // written.
  const clips = commonValue(nodes, (node) => node.frameMaskDisabled !== true) ?? false
  return (
    <PropertyRow span={2}>
      <Checkbox
        label={t('Clip content')}
        checked={clips}
        onChange={(on) => ed.setProps(idsOf(nodes), { frameMaskDisabled: !on }, 'Clip content')}
      />
    </PropertyRow>
  )
}
