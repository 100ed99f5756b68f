/*
 * Builds the panel section for visibility, blend mode, opacity and corner radii, with extra rows
 * when all layers are stars, polygons or ellipses. The fields show one common value and write to
 * all the selected layers through their handlers. Radii take a path of their own: the handlers
 * pass on a function from old to new radius, which is applied to each layer's radii from the start
 * of the gesture, so that steps and drags move each radius from its own value. Blend modes are
 * previewed on the layers themselves, so the menu has to remember the earlier mode.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { hasCorners } from '../../../../shared/document/layer-kinds.ts'
import type { VariableField as FieldName } from '../../../../shared/schema/index.ts'
import {
  applyScrubOffset,
  BLEND_MODE_LABELS,
  BLEND_MODE_MENU,
  type ChangeInfo,
  Icon,
  type IconName,
  isMixed,
  MenuButton,
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { idsKey, useEditor } from '../../controller/hooks.ts'
import { BindUnboundFieldButton, BoundPropertyRow } from '../components/BindButton.tsx'
import { toBindTarget } from '../components/property-binding.ts'
import {
  cancelScrub,
  createNumberFieldHandlers,
  editLayers,
  exitToCanvas,
  type FieldHandlers,
  type Fields,
  finalChange,
} from '../handlers.ts'
import { usePropertyLabels } from '../hooks.ts'
import { commonNumber, commonValue, idsOf } from '../mixed.ts'
import { VariableModeButton, VariableModeRows } from '../modes/VariableModes.tsx'
import { AnimatableField } from '../motion/MotionField.tsx'
import { cancelPreviewAndApplyFields, previewFields } from '../preview.ts'
import {
  ALWAYS_CHANGED,
  createDisplayedNumberReader,
  type DisplayedValue,
  type ShownFields,
} from '../shown-fields.ts'
import { NUMBERS_ATTRIBUTE } from '../tab-order.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { VisibilityVariableButton, VisibilityVariableRow } from '../variables/VisibilityVariable.tsx'
import {
  CORNERS,
  type Corner,
  commonCornerRadius,
  cornerRadiusOf,
  fieldsForCorner,
  fieldsWithChangedRadii,
  hasIndividualCorners,
  hasRadius,
  keepSign,
  RADIUS_FIELDS,
} from './corners.ts'
import { ArcRow, CornerSmoothingButton, PolygonSettingsRow } from './ShapeRows.tsx'

interface Props {
  nodes: readonly NodeRecord[]
}

/**
 * Opacity in percent with two decimals, where a missing opacity counts as 1. A third gives 3333
 * after rounding and so 33.33.
 */
const percentOf = (node: NodeRecord) => Math.round((node.opacity ?? 1) * 10000) / 100
/**
 * Also applied right before the division by 100, so the opacity that is written lies between 0 and
 * 1: 150 becomes 100 and then 1.
 */
const clampPercent = (value: number) => Math.min(100, Math.max(0, value))

/**
 * Shared by the button in the header and the row in the grid, so that both address the same field.
 */
const VISIBILITY = { field: 'VISIBLE', type: 'BOOL' } as const

/** The section for visibility, blend mode, opacity, and the shape of corners, stars and ellipses. */
export function AppearanceSection({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const refs = idsOf(nodes)
  // The last use of the button for individual corners, with the selection it was made for. Only
  // closing is tied to that selection: after closing for layers A, the fields appear again for
  // layers B if their radii differ. Opening holds for later selections too, as long as this
  // component stays mounted.
  const [asked, setAsked] = useState<{ open: boolean; layers: string } | null>(null)
  // Only an explicit false counts as hidden. A mixed value is not false either, so the button then
  // shows the open eye, and a click hides all the layers.
  const visible = commonValue(nodes, (node) => node.visible !== false)
  const bound = toBindTarget(refs)
  const corners = nodes.every(hasCorners)
  // Each layer that passes hasCorners passes hasRadius too, so the rows for single corners never
  // appear without the common radius field. Stars, polygons, vectors and boolean operations pass
  // through hasRadius alone.
  const round = nodes.every(hasRadius)
  // One layer with independent radii is enough to make this true.
  const differ = corners && hasIndividualCorners(nodes)
  // If the corners have different radii, show a field for each of them, unless the user has hidden these fields for the
  // current selection.
  const individual = asked?.open === true || (differ && asked?.layers !== idsKey(refs))
  const all = (type: string) => nodes.every((node) => node.type === type)
  return (
    <PanelSection
      {...NUMBERS_ATTRIBUTE}
      title={t('Appearance')}
      actions={
        <>
          <VariableModeButton refs={refs} />
          <VisibilityVariableButton nodes={nodes} />
          {bound && <BindUnboundFieldButton {...bound} {...VISIBILITY} />}
          <ToggleIconButton
            icon={visible === false ? '24.hidden.small' : '24.eye.small'}
            label={visible === false ? t('Show') : t('Hide')}
            pressed={false}
            data-mixed={isMixed(visible) ? '' : undefined}
            onClick={() => ed.setProps(refs, { visible: visible === false }, 'Visibility')}
          />
          <BlendModeButton nodes={nodes} />
        </>
      }
    >
      <PropertyGrid labels={labels}>
        <PropertyRow
          labels={round ? [t('Opacity'), t('Corner radius')] : [t('Opacity')]}
          action={
            corners && (
              <ToggleIconButton
                icon="24.corners"
                label={t('Individual corners')}
                pressed={individual}
                onPressedChange={(open) => setAsked({ open, layers: idsKey(refs) })}
              />
            )
          }
        >
          <AnimatableField field="OPACITY">
            <VariableBindableField nodes={nodes} fields={['OPACITY']} prefix="24.opacity">
              <NumericInput
                label={t('Opacity')}
                prefix="24.opacity"
                unit="%"
                min={0}
                max={100}
                value={commonNumber(nodes, percentOf)}
                {...createNumberFieldHandlers(
                  ed,
                  'Opacity',
                  refs,
                  percentOf,
                  (_, value) => ({ opacity: clampPercent(value) / 100 }),
                  clampPercent,
                )}
              />
            </VariableBindableField>
          </AnimatableField>
          {round && <RadiusField nodes={nodes} />}
        </PropertyRow>
        {corners && individual && <CornerRadiusRows nodes={nodes} />}
        {(all('STAR') || all('REGULAR_POLYGON')) && <PolygonSettingsRow nodes={nodes} stars={all('STAR')} />}
        {all('ELLIPSE') && <ArcRow nodes={nodes} />}
        <VisibilityVariableRow nodes={nodes} />
        {bound && <BoundPropertyRow {...bound} {...VISIBILITY} />}
        {nodes.every((node) => node.variableModeBySetMap?.entries?.length) && (
          <VariableModeRows refs={refs} />
        )}
      </PropertyGrid>
    </PanelSection>
  )
}
/**
 * What the radius controls show: the common radius, whether the corners are independent, and the
 * radius of each corner.
 */
const RADIUS_VALUES: readonly DisplayedValue[] = [
  commonCornerRadius,
  hasIndividualCorners,
  ...CORNERS.map((corner) => createDisplayedNumberReader((node) => cornerRadiusOf(node, corner))),
]
// Lists for each stored field the readers of the displayed values that depend on it. All radius
// fields get the same list, because one edit writes several of them at once and each can affect
// more than one control.
AppearanceSection.shows = {
  visible: ALWAYS_CHANGED,
  opacity: [createDisplayedNumberReader(percentOf)],
  ...(Object.fromEntries(RADIUS_FIELDS.map((field) => [field, RADIUS_VALUES])) as ShownFields),
} satisfies ShownFields

/**
 * Returns the handlers of a field for corner radii. `fieldsFor` returns the changed fields of a layer. It applies
 * `next` to each radius that the field changes, starting from the values at the beginning of the gesture.
 */
function createRadiusHandlers(
  ed: EditorController,
  undoLabel: string,
  layerIds: readonly string[],
  fieldsFor: (node: NodeRecord, start: NodeRecord, next: (radius: number) => number) => Fields,
): FieldHandlers {
  // Runs one edit over the layers. `fieldsFor` gets the layer as it is now and as it was at the
  // start, and decides which of the two each value comes from.
  const each = (info: ChangeInfo, next: (radius: number) => number) =>
    void editLayers(ed, undoLabel, info, layerIds, (node, start) => fieldsFor(node, start, next))
  return {
    // Only a typed value may change the sign. With a radius of 8, a typed -5 becomes -5, while -5
    // from another source stops at 0.
    onChange: (value, info) => each(info, (radius) => keepSign(value, radius, info)),
    // Adds to each radius separately, so different radii stay different until they reach 0: a
    // delta of -4 turns 2 and 8 into 0 and 4.
    onStep: (delta) => each(finalChange('step'), (radius) => keepSign(radius + delta, radius)),
    // The rule gets each radius by itself, so one that doubles turns 4 and 8 into 8 and 16. Its
    // result is not held at 0 here and may change the sign.
    onExpression: (rule, info) => each(info, rule),
    // The offset is applied to the radius at the start of the drag. Taking the current radius
    // instead would add up the offsets of successive events.
    onScrubBy: (offset, info) => each(info, (radius) => keepSign(applyScrubOffset(radius, offset), radius)),
    onCancel: () => cancelScrub(ed),
    onExit: exitToCanvas(ed),
  }
}

/**
 * Changes all corners through fieldsWithChangedRadii. With corners of 4, 8, 4 and 8, a typed 6
 * makes all of them equal, so they are stored as one shared radius and are no longer independent.
 * A step of 1 gives 5, 9, 5 and 9, which stay independent.
 */
function RadiusField({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  return (
    <AnimatableField field="CORNER_RADIUS">
      <VariableBindableField nodes={nodes} fields={['CORNER_RADIUS']} prefix="24.corner">
        <NumericInput
          label={t('Corner radius')}
          prefix="24.corner"
          value={commonCornerRadius(nodes)}
          {...createRadiusHandlers(ed, 'Corner radius', idsOf(nodes), fieldsWithChangedRadii)}
        />
      </VariableBindableField>
    </AnimatableField>
  )
}

/**
 * Ties each stored radius to its label, its icon and the name used for binding a variable and for
 * animation. The Record type makes the compiler ask for an entry for each corner.
 */
const CORNER_LABEL: Record<Corner, { label: string; icon: IconName; bound: FieldName }> = {
  rectangleTopLeftCornerRadius: {
    label: 'Top left corner radius',
    icon: '24.corner.top-left',
    bound: 'RECTANGLE_TOP_LEFT_CORNER_RADIUS',
  },
  rectangleTopRightCornerRadius: {
    label: 'Top right corner radius',
    icon: '24.corner.top-right',
    bound: 'RECTANGLE_TOP_RIGHT_CORNER_RADIUS',
  },
  rectangleBottomRightCornerRadius: {
    label: 'Bottom right corner radius',
    icon: '24.corner.bottom-right',
    bound: 'RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS',
  },
  rectangleBottomLeftCornerRadius: {
    label: 'Bottom left corner radius',
    icon: '24.corner.bottom-left',
    bound: 'RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS',
  },
}

/** A field for each corner, in the same arrangement as the corners themselves. */
function CornerRadiusRows({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // The radius of this corner comes from the start of the gesture, while the other three are taken
  // from the layer as it is now. The label is translated for display only; the undo label gets the
  // plain key, as elsewhere in this section.
  const field = (corner: Corner) => {
    const { label, icon, bound } = CORNER_LABEL[corner]
    return (
      <AnimatableField key={corner} field={bound}>
        <VariableBindableField nodes={nodes} fields={[bound]} prefix={icon}>
          <NumericInput
            label={t(label)}
            prefix={icon}
            value={commonNumber(nodes, (node) => cornerRadiusOf(node, corner))}
            {...createRadiusHandlers(ed, label, refs, (node, start, next) =>
              fieldsForCorner(node, corner, next(cornerRadiusOf(start, corner))),
            )}
          />
        </VariableBindableField>
      </AnimatableField>
    )
  }
  // The names rely on CORNERS running clockwise from the top left. The bottom row is drawn from
  // left to right, so it takes the last two in reverse.
  const [topLeft, topRight, bottomRight, bottomLeft] = CORNERS
  return (
    <>
      <PropertyRow action={<CornerSmoothingButton nodes={nodes} />}>
        {field(topLeft)}
        {field(topRight)}
      </PropertyRow>
      <PropertyRow>
        {field(bottomLeft)}
        {field(bottomRight)}
      </PropertyRow>
    </>
  )
}

type BlendMode = NonNullable<NodeRecord['blendMode']>
const UNDO_LABEL = 'Blend mode'
/**
 * A layer without a stored mode counts as PASS_THROUGH, so it has a value in common with layers
 * that store this mode.
 */
const blendModeOf = (node: NodeRecord): BlendMode => node.blendMode ?? 'PASS_THROUGH'

function BlendModeButton({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const value = commonValue(nodes, blendModeOf)
  // Both modes leave the button in its plain look. A mixed value is neither of them, so the button
  // then looks as if a mode were set.
  const plain = value === 'NORMAL' || value === 'PASS_THROUGH'
  // The cast relies on the ids coming from the menu's own entries, which are blend modes apart
  // from the separator.
  const fields = (mode: string) => ({ blendMode: mode as BlendMode })
  // The mode from before the preview, or undefined while nothing is highlighted. Choosing this
  // same mode cancels the preview instead of applying an edit that changes nothing.
  const [opened, setOpened] = useState<typeof value | undefined>()
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('Blend mode')}
      flip
      tooltip
      align="end"
      data-set={plain ? undefined : ''}
      // Previewing a blend mode changes the layers, so remember the mode that they had when the menu was opened. The
      // check mark stays there.
      entries={() =>
        (['PASS_THROUGH', '-', ...BLEND_MODE_MENU] as const).map((mode) =>
          mode === '-'
            ? mode
            : { id: mode, label: t(BLEND_MODE_LABELS[mode] ?? mode), checked: mode === (opened ?? value) },
        )
      }
      onHighlight={(id) => {
        // Only the first highlight takes `value`, since after that the layers already carry the
        // previewed mode. Going from NORMAL over MULTIPLY to SCREEN keeps NORMAL here, and null
        // clears it once nothing is highlighted.
        setOpened(id === null ? undefined : (opened ?? value))
        previewFields(ed, refs, UNDO_LABEL, fields)(id)
      }}
      onSelect={(id) =>
        id === (opened ?? value)
          ? ed.cancelEdit()
          : cancelPreviewAndApplyFields(ed, refs, UNDO_LABEL, fields(id))
      }
    >
      <Icon name={plain ? '24.blendmode.small' : '24.blendmode.active.small'} />
    </MenuButton>
  )
}
