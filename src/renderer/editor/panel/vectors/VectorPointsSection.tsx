/*
 * Draws the panel section for the points selected in the path being edited, and sends the user's
 * changes back to the vector editor. Every render derives the shown values from the store: the
 * selected indices pick the points, and these give a corner, a shared radius and a null summary
 * when nothing matches. The section keeps no values of its own. Position, radius and mirroring go
 * out through `ed.vector`, alignment through an engine command, and the next state of the store
 * brings the result back.
 */
import { MIXED, type Mixed } from '../../../../shared/design/interaction.ts'
import { ALIGN_POINTS_COMMAND } from '../../../../shared/look/option-ranges.ts'
import { minOf } from '../../../../shared/min-max.ts'
import {
  Icon,
  IconButton,
  type IconName,
  MenuButton,
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  SegmentedControl,
  useT,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem, shortcutOf } from '../../commands/index.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'
import type { Mirroring, VectorPoint } from '../../controller/vector-editor.ts'
import { usePropertyLabels } from '../hooks.ts'
import { mixedValue, roundForPanel } from '../mixed.ts'

/**
 * Buttons for aligning the selected points of a path. They use the labels and shortcuts of the commands that align
 * layers.
 */
const ALIGN_BUTTONS: readonly (readonly { id: string; icon: IconName; align: string }[])[] = [
  [
    { id: 'arrange.align-left', icon: '24.align.left', align: 'LEFT' },
    { id: 'arrange.align-horizontal-centers', icon: '24.align.center', align: 'HORIZONTAL_CENTER' },
    { id: 'arrange.align-right', icon: '24.align.right', align: 'RIGHT' },
  ],
  [
    { id: 'arrange.align-top', icon: '24.align.top', align: 'TOP' },
    { id: 'arrange.align-vertical-centers', icon: '24.align.middle', align: 'VERTICAL_CENTER' },
    { id: 'arrange.align-bottom', icon: '24.align.bottom', align: 'BOTTOM' },
  ],
]
const MORE_COMMANDS = ['arrange.distribute-horizontal', 'arrange.distribute-vertical', 'arrange.tidy-up']

/**
 * `satisfies` checks the values against `Mirroring`, while `as const` keeps them literal. Points
 * that disagree have no button here: the control then gets `MIXED` as its value, which matches
 * none of these.
 */
const MIRRORING_OPTIONS = [
  { value: 'NONE', label: 'No mirroring', icon: '24.handle.free' },
  { value: 'ANGLE', label: 'Mirror angle', icon: '24.handle.angle' },
  { value: 'SYMMETRIC', label: 'Mirror angle and length', icon: '24.handle.mirror' },
] as const satisfies readonly { value: Mirroring; label: string; icon: IconName }[]

/**
 * Returns the top left corner of the selected points' bounding box, and their common corner radius. Returns null if no
 * points are selected.
 */
function topLeftAndCornerRadius(
  points: readonly VectorPoint[],
): { x: number; y: number; radius: number | Mixed | null } | null {
  // Stops before `minOf` would have to find the minimum of an empty list. Otherwise x and y are
  // minimised separately, so the corner need not be a point: (10, 40) and (30, 20) give (10, 20).
  // A point without a corner radius enters the comparison as 0.
  if (points.length === 0) return null
  return {
    x: minOf(points.map(({ x }) => x)),
    y: minOf(points.map(({ y }) => y)),
    radius: mixedValue(points.map(({ cornerRadius }) => cornerRadius ?? 0)),
  }
}

/** Section for the selected points of the path that is being edited. */
export function VectorPointsSection() {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const { selectedVertices, points, mirroring } = useStoreSlice(ed.vector.state, (state) => state)
  // Guards the alignment buttons and the mirroring control, which stay visible without a selection
  // but then do nothing when used.
  const some = selectedVertices.length > 0
  // Matches the `index` that each point carries, not its place in the array. A selected index
  // without a point is dropped.
  const chosen = points.filter(({ index }) => selectedVertices.includes(index))
  const summary = topLeftAndCornerRadius(chosen)
  // Called as a plain function, not used as a component: a component defined inside the render
  // would be a new type each time, and React would remount the field and lose what is being typed.
  // The axis also becomes the key of the patch, so `place('y')` sends `{ y: value }` and leaves x
  // out.
  const place = (axis: 'x' | 'y') => (
    <NumericInput
      label={axis === 'x' ? t('X-position') : t('Y-position')}
      prefix={axis.toUpperCase()}
      disabled={!some}
      value={summary && roundForPanel(summary[axis])}
      // change the path only at the end of a drag, as a single undo step
      onChange={(value, info) =>
        info.final && ed.vector.canSetPoints && ed.vector.setSelectedPoints({ [axis]: value })
      }
      onCancel={() => ed.cancelEdit()}
    />
  )
  // The store's text 'MIXED' is translated to the shared `MIXED` value that the controls take, and
  // missing mirroring shows as 'NONE'. Without a summary the position fields get null and the
  // radius shows 0.
  return (
    <PanelSection title={t('Vector')}>
      <PropertyGrid labels={labels}>
        <PropertyRow
          label={t('Alignment')}
          action={
            <MenuButton
              className="ds-icon-button"
              label={t('More actions')}
              tooltip
              align="end"
              entries={MORE_COMMANDS.map((id) => ({ ...createCommandMenuItem(ed, id), disabled: true }))}
              onSelect={() => {}}
            >
              <Icon name="24.more" />
            </MenuButton>
          }
        >
          {ALIGN_BUTTONS.map((group) => (
            <span key={group[0]?.id} className="align-group">
              {group.map(({ id, icon, align }) => {
                // Lends just its label and shortcut; the click runs `ALIGN_POINTS_COMMAND` with
                // `align`, not this command. If the id is unknown, the label falls back to the
                // `align` text, such as 'LEFT'.
                const command = COMMANDS_BY_ID.get(id)
                return (
                  <IconButton
                    key={id}
                    icon={icon}
                    label={t(command?.label ?? align)}
                    shortcut={command && shortcutOf(command)}
                    onClick={() => some && ed.engine.command(ALIGN_POINTS_COMMAND, { align })}
                  />
                )
              })}
            </span>
          ))}
        </PropertyRow>
        <PropertyRow label={t('Position')}>
          {place('x')}
          {place('y')}
        </PropertyRow>
        <PropertyRow span={2} label={t('Mirroring')}>
          <SegmentedControl<Mirroring>
            className="design-fill"
            fullWidth
            label={t('Mirroring')}
            value={mirroring === 'MIXED' ? MIXED : (mirroring ?? 'NONE')}
            options={MIRRORING_OPTIONS.map(({ value, label, icon }) => ({ value, icon, tooltip: t(label) }))}
            onChange={(next) => some && ed.vector.setMirroring(next)}
          />
        </PropertyRow>
        <PropertyRow label={t('Corner radius')}>
          <NumericInput
            label={t('Corner radius')}
            prefix="24.corners"
            min={0}
            value={summary ? summary.radius : 0}
            onChange={(cornerRadius, info) =>
              info.final && ed.vector.canSetPoints && ed.vector.setSelectedPoints({ cornerRadius })
            }
            onCancel={() => ed.cancelEdit()}
          />
        </PropertyRow>
      </PropertyGrid>
    </PanelSection>
  )
}
