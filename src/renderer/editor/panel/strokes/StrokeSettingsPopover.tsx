/*
 * Edits how the strokes of the selected layers are drawn, with rows chosen by the kind of stroke
 * they share. Brush strokes get only the brush rows. Others get dashes, width profile and join,
 * with the dynamic settings above them for dynamic strokes. Values are read from `nodes` on each
 * render and changes are sent to the editor or engine by layer id, so local state is limited to an
 * open brush picker and a remembered choice of custom dashes. The rows influence each other
 * through the layers: a dashed or dynamic stroke disables the width profile.
 */
import { useRef, useState } from 'react'
import { CMD_ENABLED, type NodeRecord, OK } from '../../../../../engine/index.ts'
import { DYNAMIC_STROKE_RANGES, type DynamicStroke } from '../../../../shared/look/option-ranges.ts'
import {
  createProfilePreviewPath,
  findProfilePreset,
  parseWidthPoints,
  presetWidthPoints,
  WIDTH_PROFILES,
  type WidthPoint,
} from '../../../../shared/look/stroke-width-profile.ts'
import {
  IconButton,
  MIXED,
  NumericInput,
  Popover,
  SegmentedControl,
  Select,
  TextInput,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRow, FormRows } from '../Form.tsx'
import { createNumberFieldHandlers } from '../handlers.ts'
import { idsOf, mixedNumber, mixedValue } from '../mixed.ts'
import { BrushPickerPopover, BrushRows } from './BrushRows.tsx'
import { StrokeNumberRow } from './StrokeNumberRow.tsx'
import {
  applyStrokeBrush,
  dynamicSettingsOf,
  isDashed,
  type StrokeKind,
  setDynamicStrokeSetting,
  setStrokeKind,
  strokeKindOf,
} from './stroke-model.ts'
import './strokes.css'

interface Props {
  nodes: readonly NodeRecord[]
}

/** Popover for the stroke's style (basic, dynamic or brush), dashes, joins and width profile. */
export function StrokeSettingsPopover({
  nodes,
  anchor,
  onClose,
}: Props & { anchor: Element; onClose: () => void }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // Layers of different kinds give a mixed value that equals neither `BRUSH` nor `DYNAMIC`, so the
  // popover then shows just the dash, width profile and join rows.
  const kind = mixedValue(nodes.map(strokeKindOf))
  // True while the brush picker is open. Switching to another kind resets it, because only a
  // failed switch to `BRUSH` sets it.
  const [choosing, setChoosing] = useState(false)
  // The picker attaches to the style control. `choosing` starts as false, so the element is
  // mounted before the picker needs it.
  const kinds = useRef<HTMLDivElement>(null)
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      title={t('Stroke settings')}
      onClose={onClose}
    >
      <FormRows>
        <div ref={kinds}>
          <SegmentedControl<StrokeKind>
            fullWidth
            label={t('Stroke style')}
            value={kind}
            options={[
              { value: 'BASIC', label: t('Basic') },
              { value: 'DYNAMIC', label: t('Dynamic') },
              { value: 'BRUSH', label: t('Brush') },
            ]}
            // if the file has no brush yet, the user has to choose one first
            onChange={(next) => setChoosing(setStrokeKind(ed, refs, next) !== OK && next === 'BRUSH')}
          />
        </div>
        {kind === 'BRUSH' ? (
          <BrushRows nodes={nodes} />
        ) : (
          <>
            {kind === 'DYNAMIC' && <DynamicStrokeRows nodes={nodes} />}
            <DashPatternRows nodes={nodes} />
            <WidthProfileRow nodes={nodes} />
            <JoinRow nodes={nodes} />
          </>
        )}
      </FormRows>
      {choosing && kinds.current && (
        <BrushPickerPopover
          anchor={kinds.current}
          placement="left-of-panel"
          current={null}
          onPick={(entry) => {
            // Uses the same layers as the failed switch. Closing the picker without a choice skips
            // this call and applies no brush.
            applyStrokeBrush(ed, refs, entry)
            setChoosing(false)
          }}
          onClose={() => setChoosing(false)}
        />
      )}
    </Popover>
  )
}

const DYNAMIC_FIELDS = [
  { id: 'frequency', label: 'Frequency', step: 0.1 },
  { id: 'wiggle', label: 'Wiggle', step: 0.5 },
  { id: 'smoothen', label: 'Smoothen', step: 0.01 },
] as const satisfies readonly { id: keyof DynamicStroke; label: string; step: number }[]
/**
 * Ends of the sliders only. The number fields follow `DYNAMIC_STROKE_RANGES`.
 */
const DYNAMIC_SLIDER_MAX: Readonly<DynamicStroke> = { frequency: 20, wiggle: 50, smoothen: 1 }

/**
 * `id` selects the range, the slider's end, the value read and the setting written, while the
 * label and step are passed on as they are. A new setting therefore needs an entry in both
 * constants above.
 */
function DynamicStrokeRows({ nodes }: Props) {
  const ed = useEditor()
  return DYNAMIC_FIELDS.map(({ id, ...field }) => (
    <StrokeNumberRow
      key={id}
      {...field}
      nodes={nodes}
      undoLabel="Stroke style"
      range={DYNAMIC_STROKE_RANGES[id]}
      sliderMax={DYNAMIC_SLIDER_MAX[id]}
      read={(node) => dynamicSettingsOf(node)[id]}
      write={(refs, value) => setDynamicStrokeSetting(ed, refs, id, value)}
    />
  ))
}

type DashKind = 'SOLID' | 'DASH' | 'CUSTOM'
const dashPatternOf = (node: NodeRecord) => node.dashPattern ?? []
/**
 * Counts the numbers in a dashed pattern: `[4, 2]` is a plain dash and `[4, 2, 1]` is custom.
 */
const dashKindOf = (node: NodeRecord): DashKind =>
  !isDashed(node) ? 'SOLID' : dashPatternOf(node).length > 2 ? 'CUSTOM' : 'DASH'
/**
 * Serves as dash and gap when a solid line becomes dashed, and as the number shown for a layer
 * without a pattern.
 */
const DEFAULT_DASH_LENGTH = 4
/**
 * Applies to typed patterns, which keep their first 32 numbers.
 */
const MAX_DASHES = 32

function DashPatternRows({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const found = mixedValue(nodes.map(dashKindOf))
  // Whether the user chose "Custom". This has to be remembered, because a custom pattern of one or two numbers is
  // stored in the same way as a plain dash.
  const [own, setOwn] = useState(false)
  // The remembered choice counts only while the layers hold a plain dash. Choosing "Custom" on a
  // solid line writes `[4, 4]`, which reads back as `DASH` and is shown as `CUSTOM` because of
  // `own`.
  const kind = own && found === 'DASH' ? 'CUSTOM' : found
  const pick = (next: DashKind) => {
    setOwn(next === 'CUSTOM')
    // The first layer's pattern is the basis for all layers, so `nodes` must not be empty here.
    // "Dashed" cuts `[6, 2, 1, 2]` to `[6, 2]`, "Custom" keeps all four numbers, and "Solid"
    // writes an empty list.
    const dashes = dashPatternOf(nodes[0] as NodeRecord)
    const dashPattern =
      next === 'SOLID'
        ? []
        : dashes.length > 0
          ? dashes.slice(0, next === 'DASH' ? 2 : undefined)
          : [DEFAULT_DASH_LENGTH, DEFAULT_DASH_LENGTH]
    ed.setProps(refs, { dashPattern }, 'Dashes')
  }
  // Builds the field for the dash (0) or the gap (1). A pattern with one number uses it for both,
  // so `[6]` shows a dash of 6 and a gap of 6.
  const part = (at: 0 | 1, label: string) => (
    <FormRow key={label} label={t(label)}>
      <NumericInput
        label={t(label)}
        scrubHandle="previous"
        min={0}
        value={mixedNumber(
          nodes.map((node) => dashPatternOf(node)[at] ?? dashPatternOf(node)[0] ?? DEFAULT_DASH_LENGTH),
        )}
        {...createNumberFieldHandlers(
          ed,
          label,
          refs,
          (node) => dashPatternOf(node)[at] ?? dashPatternOf(node)[0] ?? DEFAULT_DASH_LENGTH,
          (node, value) => {
            // Writes both numbers even if only one was stored, so the other one keeps its shown
            // value: setting the dash of `[6]` to 8 gives `[8, 6]`, and setting its gap to 3 gives
            // `[6, 3]`.
            const [dash = DEFAULT_DASH_LENGTH, gap = dash] = dashPatternOf(node)
            return { dashPattern: at === 0 ? [value, gap] : [dash, value] }
          },
          (value) => Math.max(0, value),
        )}
      />
    </FormRow>
  )
  // Patterns are compared as text, so layers share a value only if their numbers and order are
  // equal.
  const list = mixedValue(nodes.map((node) => dashPatternOf(node).join(', ')))
  return (
    <>
      <FormRow label={t('Line')}>
        <Select<DashKind>
          label={t('Line')}
          value={kind}
          options={[
            { value: 'SOLID', label: t('Solid') },
            { value: 'DASH', label: t('Dashed') },
            { value: 'CUSTOM', label: t('Custom') },
          ]}
          onChange={pick}
        />
      </FormRow>
      {kind === 'DASH' && [part(0, 'Dash'), part(1, 'Gap')]}
      {kind === 'CUSTOM' && (
        <FormRow label={t('Dashes')}>
          <TextInput
            label={t('Dashes')}
            value={list ?? ''}
            onCommit={(text) => {
              // Spaces, commas and semicolons all separate, so "4, 2; 6" gives 4, 2 and 6. Empty
              // parts must go before the conversion, because `Number('')` is 0 and a trailing
              // comma would add a dash of length 0.
              const numbers = text
                .split(/[\s,;]+/)
                .filter(Boolean)
                .map(Number)
              // One negative or unreadable number rejects the whole text, and so does an empty
              // one. The stored pattern then stays as it is.
              const good = numbers.length > 0 && numbers.every((each) => Number.isFinite(each) && each >= 0)
              // Zeros are allowed next to a positive number, as in "0, 4", but a pattern of zeros
              // alone is not written.
              if (good && numbers.some((each) => each > 0))
                ed.setProps(refs, { dashPattern: numbers.slice(0, MAX_DASHES) }, 'Dashes')
            }}
          />
        </FormRow>
      )}
    </>
  )
}

/**
 * A layer without a stored join counts as `MITER`, so it isn't mixed with layers that store that
 * value.
 */
function JoinRow({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  return (
    <FormRow label={t('Join')}>
      <SegmentedControl
        fullWidth
        label={t('Join')}
        value={mixedValue(nodes.map((node) => node.strokeJoin ?? 'MITER'))}
        options={[
          { value: 'MITER', icon: '24.join.miter', tooltip: t('Miter') },
          { value: 'BEVEL', icon: '24.join.bevel', tooltip: t('Bevel') },
          { value: 'ROUND', icon: '24.join.round', tooltip: t('Round') },
        ]}
        onChange={(strokeJoin) => ed.setProps(idsOf(nodes), { strokeJoin }, 'Stroke join')}
      />
    </FormRow>
  )
}

// ---------------------------------------------------------------- width profile

const ProfileImage = ({ points }: { points: readonly WidthPoint[] }) => (
  <svg aria-hidden width={62} height={8} viewBox="0 -2 62 8" className="width-profile">
    <path d={createProfilePreviewPath(points)} />
  </svg>
)

function WidthProfileRow({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const points = nodes.map((node) => parseWidthPoints(node.variableWidthPoints))
  const profiles = points.map(findProfilePreset)
  const [first = 'UNIFORM'] = profiles
  // Equal preset names are enough for presets. `CUSTOM` can stand for any shape, so the points
  // themselves must match too, or the select shows mixed. Only a shared custom profile adds a
  // "Custom" entry, which is disabled because it just displays the current shape.
  const same =
    profiles.every((profile) => profile === first) &&
    (first !== 'CUSTOM' || points.every((each) => isEquivalentEngineValue(each, points[0])))
  // One dynamic or dashed layer is enough to disable the controls for the whole selection.
  const dynamic = nodes.some((node) => strokeKindOf(node) === 'DYNAMIC')
  const dashed = nodes.some(isDashed)
  const able = (ed.engine.commandState('SET_WIDTH_PROFILE') & CMD_ENABLED) !== 0
  // The order decides which reason is shown. Dynamic strokes come first, and branching paths are
  // named only if the command is disabled and no layer is dashed. A dashed layer gives the dash
  // reason even when the command is disabled as well.
  const reason = dynamic
    ? 'Not available for dynamic strokes'
    : !able && !dashed
      ? 'Not available for vector networks with branching paths'
      : dashed
        ? 'Not available for dashed strokes'
        : null
  return (
    <FormRow label={t('Width profile')}>
      <span className="width-profile-controls" {...(reason && tooltipProps(t(reason)))}>
        <Select<string>
          variant="ghost"
          width={96}
          label={t('Width profile')}
          placeholder={t('Mixed')}
          disabled={reason !== null}
          value={same ? first : MIXED}
          options={[
            ...WIDTH_PROFILES.map(({ value, label }) => ({
              value: value as string,
              label: t(label),
              image: <ProfileImage points={presetWidthPoints(value)} />,
            })),
            ...(first === 'CUSTOM' && same
              ? [
                  {
                    value: 'CUSTOM',
                    label: t('Custom'),
                    disabled: true,
                    image: <ProfileImage points={points[0] ?? []} />,
                  },
                ]
              : []),
          ]}
          onChange={(profile) =>
            profile !== 'CUSTOM' && ed.engine.runCommand('SET_WIDTH_PROFILE', { refs, profile })
          }
        />
        <IconButton
          icon="24.flip.horizontal.small"
          label={t('Flip width points')}
          disabled={reason !== null || points.every((each) => each.length === 0)}
          onClick={() => ed.engine.runCommand('FLIP_WIDTH_POINTS', { refs })}
        />
      </span>
    </FormRow>
  )
}
