/*
 * Shows a layer's stroke paints with rows below them for position, weight, sides and the ends of
 * open paths. Which rows appear depends on the selection: side weights need a common side of
 * `CUSTOM`, the sides menu needs layers that all have corners, and the end row needs end caps for
 * every layer. Nearly all changes become layer fields applied through the shared panel handlers,
 * while end caps go through an engine command. The rows hold no copy of the layer's values. The
 * one piece of local state is the anchor of the settings popover.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { valueOrDefault } from '../../../../shared/document/default-values.ts'
import { hasCorners } from '../../../../shared/document/layer-kinds.ts'
import { STROKE_END_SHAPES } from '../../../../shared/look/option-ranges.ts'
import {
  Icon,
  IconButton,
  type IconName,
  isMixed,
  MenuButton,
  type Mixed,
  NumericInput,
  PropertyGrid,
  PropertyRow,
  Select,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import {
  createMultiNumberHandlers,
  createNumberFieldHandlers,
  editLayers,
  type Fields,
  finalChange,
} from '../handlers.ts'
import { usePropertyLabels } from '../hooks.ts'
import { commonNumber, commonValue, idsOf, mixedNumber, mixedValue } from '../mixed.ts'
import { PaintListSection } from '../paints/PaintsSection.tsx'
import type { SectionProps } from '../places.ts'
import { cancelPreviewAndApplyFields, previewFields } from '../preview.ts'
import { ALWAYS_CHANGED, createDisplayedNumberReader, type ShownFields } from '../shown-fields.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { StrokeSettingsPopover } from './StrokeSettingsPopover.tsx'
import {
  canHaveEndPoints,
  SIDE_FIELD,
  type StrokeSide,
  sideWeight,
  strokeSideFields,
  strokeSideOf,
} from './stroke-model.ts'
import './strokes.css'

const SIDE_KEYS = ['TOP', 'RIGHT', 'BOTTOM', 'LEFT'] as const

export const StrokeSection = ({ paintNodes, onPick }: SectionProps) => (
  <PaintListSection title="Stroke" field="strokePaints" nodes={paintNodes} onPick={onPick}>
    <StrokeRows nodes={paintNodes} />
  </PaintListSection>
)
// This runs while the module loads. `SIDE_KEYS` therefore has to stand above it, and
// `strokeWeightOf` can stand below only because function declarations are hoisted. A `const` arrow
// function in its place would throw here.
StrokeSection.shows = {
  strokePaints: ALWAYS_CHANGED,
  strokeWeight: [
    createDisplayedNumberReader(strokeWeightOf),
    ...SIDE_KEYS.map((side) => createDisplayedNumberReader((node) => sideWeight(node, side))),
  ],
} satisfies ShownFields

interface Props {
  nodes: readonly NodeRecord[]
}

const STROKE_POSITIONS = [
  { value: 'CENTER', label: 'Center' },
  { value: 'INSIDE', label: 'Inside' },
  { value: 'OUTSIDE', label: 'Outside' },
] as const
type StrokePosition = (typeof STROKE_POSITIONS)[number]['value']

/**
 * Entries in menu order. `ALL` has to stay first, because `StrokeSidesMenu` falls back to the
 * first entry's icon when the layers have no common side.
 */
const SIDES = [
  { value: 'ALL', label: 'All', icon: '24.side.all' },
  { value: 'TOP', label: 'Top', icon: '24.side.top' },
  { value: 'BOTTOM', label: 'Bottom', icon: '24.side.bottom' },
  { value: 'LEFT', label: 'Left', icon: '24.side.left' },
  { value: 'RIGHT', label: 'Right', icon: '24.side.right' },
  { value: 'CUSTOM', label: 'Custom', icon: '24.side.custom' },
] as const satisfies readonly { value: StrokeSide; label: string; icon: IconName }[]

/**
 * With a stroke on a single side, that side's own weight is the one to show. `CUSTOM` has no
 * single answer, so it gives the general `strokeWeight`, and `StrokeRows` reads the four sides
 * itself in that case.
 */
function strokeWeightOf(node: NodeRecord): number {
  const side = strokeSideOf(node)
  return side === 'ALL' || side === 'CUSTOM' ? valueOrDefault(node, 'strokeWeight') : sideWeight(node, side)
}

/**
 * Returns the fields that change the stroke weight of every side that has a stroke. `changeWeight` returns the new
 * weight for a current one.
 */
function strokeWeightFields(
  _: NodeRecord,
  nodeAtStart: NodeRecord,
  changeWeight: (weight: number) => number,
): Fields {
  // Weights can't go below zero: taking 3 from a weight of 2 gives 0, not -1.
  const by = (weight: number) => Math.max(0, changeWeight(weight))
  // Side and weights come from `nodeAtStart`, and the first argument is ignored. As long as the
  // caller passes the same `nodeAtStart`, repeated calls don't add up: a weight of 2 raised by 1
  // and then by 3 ends at 5, not 6.
  const side = strokeSideOf(nodeAtStart)
  const strokeWeight = by(strokeWeightOf(nodeAtStart))
  if (side === 'ALL') return { strokeWeight }
  // A single side keeps its own field equal to `strokeWeight`. Doubling a top stroke of 2 writes 4
  // to both, and the other three sides are left out of the result.
  if (side !== 'CUSTOM') return { strokeWeight, [SIDE_FIELD[side]]: strokeWeight }
  // Each side changes from its own weight, so differences survive: adding 1 to 1, 2, 3 and 4 gives
  // 2, 3, 4 and 5.
  return {
    strokeWeight,
    ...Object.fromEntries(SIDE_KEYS.map((key) => [SIDE_FIELD[key], by(sideWeight(nodeAtStart, key))])),
  }
}

function StrokeRows({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const labels = usePropertyLabels()
  const refs = idsOf(nodes)
  const side = commonValue(nodes, strokeSideOf)
  // A single layer without corners is enough to hide the sides menu, and the settings button then
  // takes its place as the main action. An empty list counts as sided.
  const sided = nodes.every(hasCorners)
  // When true, the main weight field compares all four sides of all layers, so it shows one number
  // only if they agree, and the four side fields appear below it.
  const custom = side === 'CUSTOM'
  const settings = <StrokeSettingsButton nodes={nodes} />
  // Preview and final change build their fields with the same function, so what is previewed is
  // also what gets applied.
  const fieldsOf = (strokeAlign: StrokePosition) => ({ strokeAlign })
  return (
    <PropertyGrid labels={labels} className="stroke-rows">
      <PropertyRow
        labels={[t('Position'), t('Weight')]}
        {...(sided
          ? { action2: settings, action: <StrokeSidesMenu nodes={nodes} side={side} /> }
          : { action: settings })}
      >
        <Select<StrokePosition>
          label={t('Stroke position')}
          value={commonValue(nodes, (node) => valueOrDefault(node, 'strokeAlign') as StrokePosition)}
          options={STROKE_POSITIONS.map((place) => ({ ...place, label: t(place.label) }))}
          onPreview={previewFields(ed, refs, 'Stroke position', fieldsOf)}
          onChange={(place) => cancelPreviewAndApplyFields(ed, refs, 'Stroke position', fieldsOf(place))}
        />
        <VariableBindableField nodes={nodes} fields={['STROKE_WEIGHT']} prefix="24.stroke.weight">
          <NumericInput
            label={t('Stroke weight')}
            prefix="24.stroke.weight"
            min={0}
            value={
              custom
                ? mixedNumber(nodes.flatMap((node) => SIDE_KEYS.map((key) => sideWeight(node, key))))
                : commonNumber(nodes, strokeWeightOf)
            }
            {...createMultiNumberHandlers(ed, 'Stroke weight', refs, strokeWeightFields)}
          />
        </VariableBindableField>
      </PropertyRow>
      {custom && (
        <>
          <PropertyRow>
            <SideWeightField nodes={nodes} side="LEFT" />
            <SideWeightField nodes={nodes} side="TOP" />
          </PropertyRow>
          <PropertyRow>
            <SideWeightField nodes={nodes} side="RIGHT" />
            <SideWeightField nodes={nodes} side="BOTTOM" />
          </PropertyRow>
        </>
      )}
      <EndCapsRow nodes={nodes} />
    </PropertyGrid>
  )
}

/**
 * Names of the side weights for variable binding. They differ from the layer fields in
 * `SIDE_FIELD`, which receive typed values, so a side needs an entry in both.
 */
const SIDE_BOUND = {
  TOP: 'BORDER_TOP_WEIGHT',
  RIGHT: 'BORDER_RIGHT_WEIGHT',
  BOTTOM: 'BORDER_BOTTOM_WEIGHT',
  LEFT: 'BORDER_LEFT_WEIGHT',
} as const
/**
 * English texts with two uses: translated they label the field, and untranslated they go to the
 * number handlers.
 */
const SIDE_LABEL = {
  TOP: 'Top stroke weight',
  RIGHT: 'Right stroke weight',
  BOTTOM: 'Bottom stroke weight',
  LEFT: 'Left stroke weight',
} as const

function SideWeightField({ nodes, side }: Props & { side: keyof typeof SIDE_FIELD }) {
  const t = useT()
  const ed = useEditor()
  const label = SIDE_LABEL[side]
  const icon = `24.side.${side.toLowerCase()}`
  // Used for the number shown and for the handlers, so both start from the same weight of this
  // side.
  const get = (node: NodeRecord) => sideWeight(node, side)
  return (
    <VariableBindableField nodes={nodes} fields={[SIDE_BOUND[side]]} prefix={icon}>
      <NumericInput
        label={t(label)}
        prefix={icon}
        min={0}
        value={mixedNumber(nodes.map(get))}
        {...createNumberFieldHandlers(
          ed,
          label,
          idsOf(nodes),
          get,
          (_, value) => ({ [SIDE_FIELD[side]]: value }),
          (value) => Math.max(0, value),
        )}
      />
    </VariableBindableField>
  )
}

/**
 * Applies the picked side layer by layer: `strokeSideFields` gets each node in turn, so layers
 * with different weights can receive different fields. The cast of `next` holds because the entry
 * ids are the values in `SIDES`.
 */
function StrokeSidesMenu({ nodes, side }: Props & { side: StrokeSide | Mixed | null }) {
  const t = useT()
  const ed = useEditor()
  // Mixed or missing sides match no entry. The button then shows the `ALL` icon, but no entry in
  // the menu is checked.
  const shown = SIDES.find(({ value }) => value === side) ?? SIDES[0]
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('Stroke per side')}
      flip
      tooltip
      align="end"
      entries={SIDES.flatMap(({ value, label, icon }) => [
        ...(value === 'CUSTOM' ? (['-'] as const) : []),
        { id: value, label: t(label), icon, checked: value === side },
      ])}
      onSelect={(next) =>
        editLayers(ed, 'Stroke per side', finalChange('pick'), idsOf(nodes), (node) =>
          strokeSideFields(node, next as StrokeSide),
        )
      }
    >
      <Icon name={shown.icon} />
    </MenuButton>
  )
}

function StrokeSettingsButton({ nodes }: Props) {
  const t = useT()
  // Holds both whether the popover is open and where it attaches: the clicked button when open,
  // null when closed. A second click on the button sets it back to null.
  const [anchor, setAnchor] = useState<Element | null>(null)
  return (
    <>
      <IconButton
        icon="24.adjust.small"
        tone="secondary"
        label={t('Advanced stroke settings')}
        aria-expanded={anchor !== null}
        disabled={nodes.length === 0}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && <StrokeSettingsPopover nodes={nodes} anchor={anchor} onClose={() => setAnchor(null)} />}
    </>
  )
}

// ---------------------------------------------------------------- the ends of open paths

const PLAIN_ENDS = new Set(['NONE', 'ROUND', 'SQUARE'])
/**
 * Builds the icon name from the value, so `ROUND` becomes `24.cap.round`. The cast keeps the
 * compiler from noticing a missing icon, so every value in `STROKE_END_SHAPES` needs one with this
 * name.
 */
const capIcon = (value: string): IconName => `24.cap.${value.toLowerCase()}` as IconName

function EndCapsRow({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  // The row is for selections in which every layer has ends. One layer that can't have them
  // empties the list, and one null from the engine also hides the row for all.
  const caps = nodes.every(canHaveEndPoints) ? nodes.map((node) => ed.engine.endCaps(node.guid)) : []
  if (caps.length === 0 || caps.some((cap) => cap === null)) return null
  // Builds the menu for one end. The command receives only the key named by `which`, so the other
  // end isn't part of the change. The separator sits before the fourth shape by index, so
  // reordering `STROKE_END_SHAPES` changes what it divides.
  const end = (which: 'start' | 'end', label: string) => {
    const value = mixedValue(caps.map((cap) => cap?.[which] ?? 'NONE'))
    return (
      <MenuButton
        className="end-point"
        flip
        label={label}
        entries={STROKE_END_SHAPES.flatMap((point, at) => [
          ...(at === 3 ? (['-'] as const) : []),
          {
            id: point.value,
            label: t(point.label),
            icon: capIcon(point.value),
            checked: point.value === value,
          },
        ])}
        onSelect={(id) =>
          ed.engine.runCommand('SET_END_CAPS', { refs: nodes.map(({ guid }) => guid), [which]: id })
        }
      >
        <EndCapPreview value={value} side={which} />
        <Icon name="16.chevron.down" />
      </MenuButton>
    )
  }
  return (
    <PropertyRow labels={[t('Start point'), t('End point')]}>
      {end('start', t('Start point'))}
      {end('end', t('End point'))}
    </PropertyRow>
  )
}

/**
 * Draws the end as a stem plus an icon, or the word for mixed values. The stem's view box is one
 * unit wide and may stretch freely, so it can fill any width. Plain ends get three parallel lines
 * at 9.5, 12 and 14.5, and other shapes get only the middle one.
 */
function EndCapPreview({ value, side }: { value: string | Mixed | null; side: 'start' | 'end' }) {
  const t = useT()
  // A null or unknown value falls back to the first shape. Mixed values do too, but the checks
  // below show the word instead.
  const point = STROKE_END_SHAPES.find((each) => each.value === value) ?? STROKE_END_SHAPES[0]
  return (
    <span
      role="img"
      aria-label={isMixed(value) ? t('Mixed') : t(point.label)}
      className="end-point-preview"
      data-side={side}
      data-mixed={isMixed(value) ? '' : undefined}
    >
      {isMixed(value) ? (
        t('Mixed')
      ) : (
        <>
          <svg
            className="end-point-stem"
            height={24}
            viewBox="0 0 1 24"
            preserveAspectRatio="none"
            aria-hidden
          >
            <path
              d={PLAIN_ENDS.has(point.value) ? 'M0 9.5h1M0 12h1M0 14.5h1' : 'M0 12h1'}
              stroke="currentColor"
            />
          </svg>
          <Icon name={capIcon(point.value)} />
        </>
      )}
    </span>
  )
}
