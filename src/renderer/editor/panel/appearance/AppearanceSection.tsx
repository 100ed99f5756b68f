import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { hasCorners } from '../../../../shared/document/kinds.ts'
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
import { keyOf, useEditor } from '../../controller/hooks.ts'
import { BindOffer, BoundPropertyRow } from '../components/BindButton.tsx'
import { layersTogether } from '../components/bind-data.ts'
import {
  cancelScrub,
  editEach,
  exitToCanvas,
  FINAL,
  type FieldHandlers,
  type Fields,
  perLayer,
} from '../handlers.ts'
import { usePropertyLabels } from '../hooks.ts'
import { EACH_CHANGE, type Look, numberLook, type Shows } from '../looks.ts'
import { common, commonNumber, refsOf } from '../mixed.ts'
import { ApplyModeButton, ModeRows } from '../modes/modes.tsx'
import { MotionField } from '../motion/MotionField.tsx'
import { pickProps, previewProps } from '../preview.ts'
import { NUMBERS } from '../tab-order.ts'
import { VariableField } from '../VariableField.tsx'
import { VisibilityVariableButton, VisibilityVariableRow } from '../variables/Visibility.tsx'
import {
  CORNERS,
  type Corner,
  commonRadius,
  cornerFields,
  cornerOf,
  cornersDiffer,
  eachCorner,
  hasRadius,
  RADIUS_FIELDS,
  sameSide,
} from './corners.ts'
import { ArcRow, CornerSmoothingButton, CountRow } from './ShapeRows.tsx'

interface Props {
  nodes: readonly NodeRecord[]
}

const percentOf = (node: NodeRecord) => Math.round((node.opacity ?? 1) * 10000) / 100
const clampPercent = (value: number) => Math.min(100, Math.max(0, value))

const VISIBILITY = { field: 'VISIBLE', type: 'BOOL' } as const

/** The section for visibility, blend mode, opacity, and the shape of corners, stars and ellipses. */
export function AppearanceSection({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const refs = refsOf(nodes)
  const [asked, setAsked] = useState<{ open: boolean; layers: string } | null>(null)
  const visible = common(nodes, (node) => node.visible !== false)
  const bound = layersTogether(refs)
  const corners = nodes.every(hasCorners)
  const round = nodes.every(hasRadius)
  const differ = corners && cornersDiffer(nodes)
  // If the corners have different radii, show a field for each. The user can hide these fields for the current
  // selection.
  const individual = asked?.open === true || (differ && asked?.layers !== keyOf(refs))
  const all = (type: string) => nodes.every((node) => node.type === type)
  return (
    <PanelSection
      {...NUMBERS}
      title={t('Appearance')}
      actions={
        <>
          <ApplyModeButton refs={refs} />
          <VisibilityVariableButton nodes={nodes} />
          {bound && <BindOffer {...bound} {...VISIBILITY} />}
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
                onPressedChange={(open) => setAsked({ open, layers: keyOf(refs) })}
              />
            )
          }
        >
          <MotionField field="OPACITY">
            <VariableField nodes={nodes} fields={['OPACITY']} prefix="24.opacity">
              <NumericInput
                label={t('Opacity')}
                prefix="24.opacity"
                unit="%"
                min={0}
                max={100}
                value={commonNumber(nodes, percentOf)}
                {...perLayer(
                  ed,
                  'Opacity',
                  refs,
                  percentOf,
                  (_, value) => ({ opacity: clampPercent(value) / 100 }),
                  clampPercent,
                )}
              />
            </VariableField>
          </MotionField>
          {round && <RadiusField nodes={nodes} />}
        </PropertyRow>
        {corners && individual && <CornerRows nodes={nodes} />}
        {(all('STAR') || all('REGULAR_POLYGON')) && <CountRow nodes={nodes} stars={all('STAR')} />}
        {all('ELLIPSE') && <ArcRow nodes={nodes} />}
        <VisibilityVariableRow nodes={nodes} />
        {bound && <BoundPropertyRow {...bound} {...VISIBILITY} />}
        {nodes.every((node) => node.variableModeBySetMap?.entries?.length) && <ModeRows refs={refs} />}
      </PropertyGrid>
    </PanelSection>
  )
}
const RADIUS_VALUES: readonly Look[] = [
  commonRadius,
  cornersDiffer,
  ...CORNERS.map((corner) => numberLook((node) => cornerOf(node, corner))),
]
AppearanceSection.shows = {
  visible: EACH_CHANGE,
  opacity: [numberLook(percentOf)],
  ...(Object.fromEntries(RADIUS_FIELDS.map((field) => [field, RADIUS_VALUES])) as Shows),
} satisfies Shows

/**
 * Returns the handlers of a field for corner radii. `write` applies `next` to each radius that the field stands for, as
 * it was when the gesture began.
 */
function radiusHandlers(
  ed: EditorController,
  label: string,
  refs: readonly string[],
  write: (node: NodeRecord, start: NodeRecord, next: (radius: number) => number) => Fields,
): FieldHandlers {
  const each = (info: ChangeInfo, next: (radius: number) => number) =>
    void editEach(ed, label, info, refs, (node, start) => write(node, start, next))
  return {
    onChange: (value, info) => each(info, (radius) => sameSide(value, radius, info)),
    onStep: (delta) => each(FINAL('step'), (radius) => sameSide(radius + delta, radius)),
    onExpression: (rule, info) => each(info, rule),
    onScrubBy: (offset, info) => each(info, (radius) => sameSide(applyScrubOffset(radius, offset), radius)),
    onCancel: () => cancelScrub(ed),
    onExit: exitToCanvas(ed),
  }
}

function RadiusField({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  return (
    <MotionField field="CORNER_RADIUS">
      <VariableField nodes={nodes} fields={['CORNER_RADIUS']} prefix="24.corner">
        <NumericInput
          label={t('Corner radius')}
          prefix="24.corner"
          value={commonRadius(nodes)}
          {...radiusHandlers(ed, 'Corner radius', refsOf(nodes), eachCorner)}
        />
      </VariableField>
    </MotionField>
  )
}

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

/** A field for each corner, arranged like the corners. In the lower row, the left corner therefore comes first. */
function CornerRows({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = refsOf(nodes)
  const field = (corner: Corner) => {
    const { label, icon, bound } = CORNER_LABEL[corner]
    return (
      <MotionField key={corner} field={bound}>
        <VariableField nodes={nodes} fields={[bound]} prefix={icon}>
          <NumericInput
            label={t(label)}
            prefix={icon}
            value={commonNumber(nodes, (node) => cornerOf(node, corner))}
            {...radiusHandlers(ed, label, refs, (node, start, next) =>
              cornerFields(node, corner, next(cornerOf(start, corner))),
            )}
          />
        </VariableField>
      </MotionField>
    )
  }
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
const blendModeOf = (node: NodeRecord): BlendMode => node.blendMode ?? 'PASS_THROUGH'

function BlendModeButton({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = refsOf(nodes)
  const value = common(nodes, blendModeOf)
  const plain = value === 'NORMAL' || value === 'PASS_THROUGH'
  const fields = (mode: string) => ({ blendMode: mode as BlendMode })
  const [opened, setOpened] = useState<typeof value | undefined>()
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('Blend mode')}
      flip
      tooltip
      align="end"
      data-set={plain ? undefined : ''}
      // Previewing a blend mode changes the layers. The check mark stays at the mode that they had when the menu was
      // opened.
      entries={() =>
        (['PASS_THROUGH', '-', ...BLEND_MODE_MENU] as const).map((mode) =>
          mode === '-'
            ? mode
            : { id: mode, label: t(BLEND_MODE_LABELS[mode] ?? mode), checked: mode === (opened ?? value) },
        )
      }
      onHighlight={(id) => {
        setOpened(id === null ? undefined : (opened ?? value))
        previewProps(ed, refs, UNDO_LABEL, fields)(id)
      }}
      onSelect={(id) =>
        id === (opened ?? value) ? ed.cancelEdit() : pickProps(ed, refs, UNDO_LABEL, fields(id))
      }
    >
      <Icon name={plain ? '24.blendmode.small' : '24.blendmode.active.small'} />
    </MenuButton>
  )
}
