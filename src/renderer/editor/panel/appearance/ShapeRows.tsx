/*
 * Offers the shape settings of the selected layers: the points and ratio of polygons and stars,
 * the arc of ellipses, and corner smoothing in a popover. For each setting, one reader converts
 * the stored value to the unit on display and serves both the common value and the handlers. On
 * the way back, the value is clamped to the field's limits before it is converted to the stored
 * unit. The arc fields come from a table, as they differ only in their part, format and limits.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { valueOrDefault } from '../../../../shared/document/default-values.ts'
import {
  isMixed,
  NumericInput,
  Popover,
  PropertyRow,
  Slider,
  ToggleIconButton,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { createNumberFieldHandlers, finalChange } from '../handlers.ts'
import { commonNumber, commonValue, idsOf } from '../mixed.ts'
import { AnimatableField } from '../motion/MotionField.tsx'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { type Arc, readArc, toArcData } from './arc.ts'

interface Props {
  nodes: readonly NodeRecord[]
}
/**
 * Returns the clamping function itself, so one result can serve both the handlers and the
 * conversion to stored values. Infinite limits let each number through unchanged.
 */
const clampBetween = (min: number, max: number) => (value: number) => Math.min(max, Math.max(min, value))
const roundToTenths = (value: number) => Math.round(value * 10) / 10

const countOf = (node: NodeRecord) => valueOrDefault(node, 'count')
/**
 * The inner scale is stored as a fraction and shown in percent with one decimal, which matches the
 * field's precision: 0.38196 becomes 38.196 and then 38.2.
 */
const ratioOf = (node: NodeRecord) => roundToTenths(valueOrDefault(node, 'starInnerScale') * 100)

/**
 * The fields for the number of points of a polygon or star, and for the distance of a star's inner points from its
 * centre.
 */
export function PolygonSettingsRow({ nodes, stars }: Props & { stars: boolean }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // The count is rounded before it is clamped, so what is stored is a whole number from 3 to 60:
  // 2.4 becomes 2 and then 3.
  const points = clampBetween(3, 60)
  // The lower limit keeps a star's inner scale above 0: the smallest value that can be written is
  // 0.1%, stored as 0.001.
  const percent = clampBetween(0.1, 100)
  return (
    <PropertyRow labels={stars ? [t('Count'), t('Ratio')] : [t('Count')]}>
      <VariableBindableField nodes={nodes} fields={['POLYGON_COUNT']}>
        <NumericInput
          label={t('Count')}
          prefix="24.polygon"
          min={3}
          max={60}
          precision={0}
          value={commonNumber(nodes, countOf)}
          {...createNumberFieldHandlers(
            ed,
            'Count',
            refs,
            countOf,
            (_, value) => ({ count: points(Math.round(value)) }),
            points,
          )}
        />
      </VariableBindableField>
      {stars ? (
        <AnimatableField field="STAR_INNER_SCALE">
          <NumericInput
            label={t('Ratio')}
            prefix="24.star.outline"
            unit="%"
            min={0.1}
            max={100}
            precision={1}
            value={commonNumber(nodes, ratioOf)}
            {...createNumberFieldHandlers(
              ed,
              'Ratio',
              refs,
              ratioOf,
              (_, value) => ({ starInnerScale: percent(value) / 100 }),
              percent,
            )}
          />
        </AnimatableField>
      ) : (
        <span />
      )}
    </PropertyRow>
  )
}

/**
 * One entry for each part of an arc. A negative sweep runs the other way: from a start of 90°,
 * -25% ends at 0°.
 */
const ARC: readonly {
  part: keyof Arc
  /** The property's name in timelines. */
  track: string
  label: string
  unit: string
  precision: number
  /**
   * A part without an icon gets its label as a tooltip.
   */
  icon?: string
  /**
   * Without limits, as for the start angle, the value is not clamped, so an angle above 360° is
   * stored as entered.
   */
  min?: number
  max?: number
}[] = [
  {
    part: 'start',
    track: 'ARC_DATA_STARTING_ANGLE',
    label: 'Start',
    unit: '°',
    precision: 2,
    icon: '24.rotation',
  },
  {
    part: 'sweep',
    track: 'ARC_DATA_ENDING_ANGLE',
    label: 'Sweep',
    unit: '%',
    precision: 1,
    min: -100,
    max: 100,
  },
  {
    part: 'ratio',
    track: 'ARC_DATA_INNER_RADIUS',
    label: 'Ratio',
    unit: '%',
    precision: 1,
    min: 0,
    max: 100,
  },
]

/**
 * Each field replaces one part of the layer's current arc and writes the whole arcData. As the
 * sweep is a length, a new start moves the end along: with a sweep of 25%, changing the start from
 * 0° to 90° moves the end from 90° to 180°.
 */
export function ArcRow({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  return (
    <PropertyRow label={t('Arc')} span={2}>
      {ARC.map(({ part, track, label, icon, min = -Infinity, max = Infinity, ...format }) => (
        <AnimatableField key={part} field={track} className="arc-field">
          <NumericInput
            className="arc-field"
            label={t(label)}
            prefix={icon}
            {...(!icon && tooltipProps(t(label)))}
            min={min}
            max={max}
            {...format}
            value={commonNumber(nodes, (node) => readArc(node)[part])}
            {...createNumberFieldHandlers(
              ed,
              'Arc',
              refs,
              (node) => readArc(node)[part],
              (node, value) => ({
                arcData: toArcData({ ...readArc(node), [part]: clampBetween(min, max)(value) }),
              }),
              clampBetween(min, max),
            )}
          />
        </AnimatableField>
      ))}
    </PropertyRow>
  )
}

/**
 * Smoothing in whole percent, with 0 for a layer that has none stored. Rounding also removes
 * floating-point remainders, so that the comparison with the marked value works.
 */
const smoothingOf = (node: NodeRecord) => Math.round((node.cornerSmoothing ?? 0) * 100)
/** The corner smoothing that is common for phone icons, in percent. The slider has a mark at this value. */
const PHONE_ICON_SMOOTHING = 60
/**
 * Other keys have no entry, which the key handler takes as a sign to leave them to the slider.
 */
const DIRECTION_BY_KEY: Readonly<Record<string, 1 | -1>> = {
  ArrowRight: 1,
  ArrowUp: 1,
  ArrowLeft: -1,
  ArrowDown: -1,
}

/**
 * The slider, its mark and the number field share one set of handlers, so all three have the same
 * limits and undo label.
 */
export function CornerSmoothingButton({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  // Also tells whether the popover is open; a second click on the button sets it back to null.
  const [anchor, setAnchor] = useState<Element | null>(null)
  const percent = clampBetween(0, 100)
  const value = commonValue(nodes, smoothingOf)
  const handlers = createNumberFieldHandlers(
    ed,
    'Corner smoothing',
    idsOf(nodes),
    smoothingOf,
    (_, next) => ({ cornerSmoothing: percent(next) / 100 }),
    percent,
  )
  // The slider needs a number, so a mixed value stands at 0. A step with Shift then starts from
  // there: the first one upwards sets all layers to 10%.
  const shown = isMixed(value) ? 0 : (value ?? 0)
  return (
    <>
      <ToggleIconButton
        icon="24.corner-smoothing"
        tone="secondary"
        label={t('Corner smoothing')}
        pressed={nodes.some((node) => smoothingOf(node) > 0)}
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && (
        <Popover
          title={t('Corner smoothing')}
          anchor={anchor}
          placement="left-of-panel"
          width={240}
          onClose={() => setAnchor(null)}
        >
          <div className="smoothing">
            <span
              className="smoothing-slider"
              onKeyDownCapture={(event) => {
                // Handles arrow keys with Shift in the capture phase, before the slider inside
                // receives them. Without Shift, or for another key, the event goes on unchanged.
                const direction = event.shiftKey && DIRECTION_BY_KEY[event.key]
                if (!direction) return
                event.preventDefault()
                // Otherwise the slider would get the same key press and could add a step of its
                // own.
                event.stopPropagation()
                // Moves by 10 and clamps the result, so 95 goes to 100 and 4 goes down to 0.
                handlers.onChange(percent(shown + 10 * direction), finalChange('step'))
              }}
            >
              <Slider
                label={t('Corner smoothing')}
                value={shown}
                min={0}
                max={100}
                onChange={handlers.onChange}
                onCancel={handlers.onCancel}
              />
              <button
                type="button"
                className="smoothing-mark"
                aria-label={t('iOS corner smoothing (60%)')}
                aria-pressed={value === PHONE_ICON_SMOOTHING}
                onClick={() => handlers.onChange(PHONE_ICON_SMOOTHING, finalChange('pick'))}
                {...tooltipProps(t('iOS corner smoothing (60%)'))}
              >
                iOS
              </button>
            </span>
            <NumericInput
              label={t('Corner smoothing value')}
              unit="%"
              min={0}
              max={100}
              precision={0}
              value={value}
              {...handlers}
            />
          </div>
        </Popover>
      )}
    </>
  )
}
