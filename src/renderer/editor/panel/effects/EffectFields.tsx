/*
 * Builds the form rows for one effect, with the effect's type deciding which rows appear.
 * Displayed values come from the `effect` prop, and edits go back through `onChange`, so the
 * parent owns the data. Most rows write through `set`, which merges a few changed members into the
 * current effect. The accompanying `ChangeInfo` tells whether a change is final or still part of a
 * drag, and `onCancel` lets the parent drop an unfinished one. The rows for noise size and light
 * angle are components of their own that receive the same `set`.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import {
  type Effect,
  type EffectType,
  isProgressiveBlur,
  missingEffectDefaults,
  reasonAgainstShadowSpread,
} from '../../../../shared/look/effects.ts'
import { MAX_NOISE_SIZE, MAX_PROGRESSIVE_BLUR } from '../../../../shared/look/option-ranges.ts'
import { trackPointerInArea } from '../../../design/color/track-pointer.ts'
import {
  type ChangeInfo,
  Checkbox,
  NumericInput,
  SegmentedControl,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { ColorField } from '../ColorField.tsx'
import { FormRow } from '../Form.tsx'
import { EffectColorField, EffectColorVariableList, EffectVariableField } from '../variables/bound-fields.tsx'
import { FieldSlider } from './FieldSlider.tsx'
import { glassLightAngle, SLIDER_RANGE, SPREAD_BLOCKER_TEXT } from './model.ts'

/**
 * Used where one action settles the value at once, such as a segment, a checkbox or clearing the
 * height of the noise.
 */
const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

export interface EffectFieldsProps {
  effect: Effect
  onChange: (effect: Effect, info: ChangeInfo) => void
  onCancel: () => void
  /** The layers that have the effect. Empty while a style is edited. */
  nodes: readonly NodeRecord[]
  /** Index of the effect in the layers' list of effects. */
  index?: number
  /**
   * Passed on to `missingEffectDefaults` when the user switches the kind of blur.
   */
  lineOnly: boolean
  /**
   * Called when the user focuses the field for the start or end of a progressive blur. The canvas then selects the
   * matching handle.
   */
  onHandle?: (handle: 'START' | 'END') => void
}

/**
 * `min`, `max`, `range` and `absent` are not all in the same unit: the first three are in shown
 * units, whereas `absent` is a stored number that is still multiplied by `scale`.
 */
interface AmountOptions {
  min?: number
  max?: number
  /** Factor from the stored number to the shown number, for example 100 for a percentage. */
  scale?: number
  unit?: string
  /**
   * Ends of the slider only; the number field keeps to `min` and `max`. Without it the slider uses
   * those two, with 100 in place of a missing `max`.
   */
  range?: readonly [number, number]
  curve?: 'exponential'
  /** Name of the effect's value to which a variable can be bound. Absent if none can be bound. */
  bind?: string
  /**
   * Stored number to assume if the effect has none. With `absent: 1` and `scale: 100`, the row
   * shows 100.
   */
  absent?: number
  precision?: number
  disabled?: boolean
  onFocus?: () => void
}

/** Fields for the settings of one effect. They depend on the effect's type. */
export function EffectFields(props: EffectFieldsProps) {
  const { effect, onChange, onCancel, nodes, index = 0, lineOnly, onHandle } = props
  const t = useT()
  // The merge is shallow. A nested object such as `offset` has to be passed whole, or its other
  // members are lost.
  const set = (fields: Effect, info: ChangeInfo) => onChange({ ...effect, ...fields }, info)

  // Row with a number field and a slider for the same member. Both work in shown units and share
  // `write`, which converts back: a stored density of 0.25 with scale 100 is shown as 25, and
  // entering 40 stores 0.4.
  const numberRow = (member: keyof Effect, label: string, options: AmountOptions = {}) => {
    const { min = 0, max, scale = 1, unit, range, curve, bind, absent = 0, precision = 2 } = options
    // `??` keeps a stored 0, so `absent` replaces only a missing value.
    const value = ((effect[member] as number | undefined) ?? absent) * scale
    const write = (next: number, info: ChangeInfo) => set({ [member]: next / scale }, info)
    const field = (
      <NumericInput
        label={t(label)}
        scrubHandle="previous"
        value={Math.round(value * 100) / 100}
        min={min}
        max={max}
        unit={unit}
        precision={precision}
        onCancel={onCancel}
        disabled={options.disabled}
        onFocus={options.onFocus}
        onChange={write}
      />
    )
    // The slider needs two finite ends even if the field has no upper limit. Spread has a `min` of
    // negative infinity and therefore must pass a `range`.
    const [low, high] = range ?? [min, max ?? 100]
    return (
      <FormRow key={member} label={tx('effect', label)} className="form-amount">
        {bind ? (
          <EffectVariableField nodes={nodes} index={index} member={bind} label={label}>
            {field}
          </EffectVariableField>
        ) : (
          field
        )}
        <FieldSlider
          spec={{
            label,
            value,
            min: low,
            max: high,
            step: precision === 0 ? 1 : 0.1,
            scale: curve,
            disabled: options.disabled,
            onChange: write,
            onCancel,
          }}
        />
      </FormRow>
    )
  }

  // Only `color` is wrapped for binding to a variable, and its list of variables appears only if
  // there are layers. `secondaryColor` gets the plain field.
  const colorRow = (member: 'color' | 'secondaryColor', label: string) => {
    // A missing color becomes opaque black, and a color without some channels takes just those
    // from the defaults.
    const value = { r: 0, g: 0, b: 0, a: 1, ...effect[member] }
    const field = (
      <ColorField
        label={t(label)}
        color={value}
        libraries={
          member === 'color' && nodes.length > 0 ? (
            <EffectColorVariableList nodes={nodes} index={index} />
          ) : undefined
        }
        onChange={(next, info) => set({ [member]: next }, info)}
        onCancel={onCancel}
      />
    )
    return (
      <FormRow key={member} label={t(label)}>
        {member === 'color' ? (
          <EffectColorField nodes={nodes} index={index} color={value}>
            {field}
          </EffectColorField>
        ) : (
          field
        )}
      </FormRow>
    )
  }

  // Each option is a pair of the stored id and the untranslated name. The id is what `pick`
  // receives.
  const choiceRow = (
    label: string,
    value: string,
    options: readonly [string, string][],
    pick: (v: string) => void,
  ) => (
    <FormRow key={label}>
      <SegmentedControl
        fullWidth
        label={t(label)}
        value={value}
        options={options.map(([id, name]) => ({ value: id, label: t(name) }))}
        onChange={pick}
      />
    </FormRow>
  )

  // A member that is absent counts as unchecked, because only `true` checks the box.
  const checkboxRow = (member: keyof Effect, label: string) => (
    <FormRow key={member}>
      <Checkbox
        checked={effect[member] === true}
        label={t(label)}
        onChange={(on: boolean) => set({ [member]: on }, PICKED_CHANGE)}
      />
    </FormRow>
  )

  // Shared by the noise and grain cases below. For other types the element is created but not
  // rendered, so its component doesn't run.
  const size = <NoiseSizeRows key="size" effect={effect} set={set} onCancel={onCancel} />

  switch (effect.type) {
    case 'DROP_SHADOW':
    case 'INNER_SHADOW': {
      // Null if a spread is possible. Otherwise the reason picks the tooltip text, and the row is
      // disabled.
      const blocked = reasonAgainstShadowSpread(nodes)
      // Completed to both axes, since each field writes the whole offset. Changing x to 5 in an
      // offset of 0, 4 stores 5, 4.
      const offset = { x: 0, y: 0, ...effect.offset }
      const offsetField = (axis: 'x' | 'y') => (
        <EffectVariableField
          nodes={nodes}
          index={index}
          member={axis}
          prefix={axis.toUpperCase()}
          label={axis === 'x' ? 'X offset' : 'Y offset'}
        >
          <NumericInput
            label={t(axis === 'x' ? 'X offset' : 'Y offset')}
            prefix={axis.toUpperCase()}
            value={offset[axis]}
            onChange={(value, info) => set({ offset: { ...offset, [axis]: value } }, info)}
            onCancel={onCancel}
          />
        </EffectVariableField>
      )
      return [
        <FormRow key="place" label={t('Position')} className="form-pair">
          {offsetField('x')}
          {offsetField('y')}
        </FormRow>,
        numberRow('radius', 'Blur', { range: SLIDER_RANGE.radius, bind: 'radius' }),
        <span
          key="spread"
          className="form-tip"
          {...(blocked && tooltipProps(t(SPREAD_BLOCKER_TEXT[blocked])))}
        >
          {numberRow('spread', 'Spread', {
            min: Number.NEGATIVE_INFINITY,
            range: SLIDER_RANGE.spread,
            bind: 'spread',
            disabled: blocked !== null,
          })}
        </span>,
        colorRow('color', 'Color'),
        effect.type === 'DROP_SHADOW' && checkboxRow('showShadowBehindNode', 'Show behind transparent areas'),
      ]
    }
    case 'FOREGROUND_BLUR':
    case 'BACKGROUND_BLUR': {
      const progressive = isProgressiveBlur(effect)
      return [
        choiceRow(
          'Blur kind',
          progressive ? 'PROGRESSIVE' : 'NORMAL',
          [
            ['NORMAL', 'Uniform'],
            ['PROGRESSIVE', 'Progressive'],
          ],
          (kind) => {
            // The new kind has to be in place before the defaults are computed, because they are
            // requested for `next`. They are spread last and go out in the same change as the
            // kind, so this is one edit.
            const next = { ...effect, blurOpType: kind as Effect['blurOpType'] }
            onChange(
              { ...next, ...missingEffectDefaults(next, effect.type as EffectType, lineOnly) },
              PICKED_CHANGE,
            )
          },
        ),
        progressive &&
          numberRow('startRadius', 'Start', {
            max: MAX_PROGRESSIVE_BLUR,
            onFocus: () => onHandle?.('START'),
          }),
        numberRow('radius', progressive ? 'End' : 'Blur', {
          max: progressive ? MAX_PROGRESSIVE_BLUR : undefined,
          range: SLIDER_RANGE.radius,
          bind: 'radius',
          // This also fires for a uniform blur, which has no handles. The handler that the effects
          // section passes ignores the call in that case.
          onFocus: () => onHandle?.('END'),
        }),
      ]
    }
    case 'NOISE':
      return [
        choiceRow(
          'Noise kind',
          effect.noiseType ?? 'MONOTONE',
          [
            ['MONOTONE', 'Mono'],
            ['DUOTONE', 'Duo'],
            ['MULTITONE', 'Multi'],
          ],
          (noiseType) => set({ noiseType: noiseType as Effect['noiseType'] }, PICKED_CHANGE),
        ),
        size,
        numberRow('density', 'Density', { max: 100, scale: 100, unit: '%', absent: 1, precision: 0 }),
        effect.noiseType !== 'MULTITONE' && colorRow('color', 'Color'),
        effect.noiseType === 'DUOTONE' && colorRow('secondaryColor', 'Color 2'),
        effect.noiseType === 'MULTITONE' &&
          numberRow('opacity', 'Opacity', { max: 100, scale: 100, unit: '%', absent: 1, precision: 0 }),
      ]
    case 'GRAIN':
      return [
        size,
        numberRow('radius', 'Radius', { max: 100, range: SLIDER_RANGE.radius }),
        checkboxRow('clipToShape', 'Clip to shape'),
      ]
    case 'GLASS': {
      // Shared options for members that are stored as fractions: 0.8 is shown as 80%.
      const percent = { max: 100, scale: 100, unit: '%', precision: 0 }
      return [
        <LightAngleRow key="light" effect={effect} set={set} onCancel={onCancel} />,
        numberRow('specularIntensity', 'Intensity', percent),
        numberRow('refractionIntensity', 'Refraction', percent),
        numberRow('refractionRadius', 'Depth', { min: 1, max: 100, absent: 20, precision: 0 }),
        numberRow('chromaticAberration', 'Dispersion', percent),
        numberRow('radius', 'Frost', { max: 100, range: SLIDER_RANGE.radius }),
        numberRow('reflectionDistance', 'Splay', percent),
      ]
    }
  }
  // Reached by types without a case above, such as `CUSTOM`, whose settings the popover shows in
  // another component.
  return null satisfies ReactNode
}

interface PartProps {
  effect: Effect
  set: (fields: Effect, info: ChangeInfo) => void
  onCancel: () => void
}

/**
 * Fields for the width and height of the grain of a noise or texture effect. While both are equal, changing the width
 * also changes the height.
 */
function NoiseSizeRows({ effect, set, onCancel }: PartProps) {
  const t = useT()
  const size = effect.noiseSize ?? { x: 0.5, y: 0.5 }
  // Derived from the values on each render and not stored. Setting the height equal to the width,
  // or clearing the height field, links the two again.
  const linked = size.x === size.y
  const [min, max] = SLIDER_RANGE.noiseSize
  // With a size of 2 by 2, a width of 3 gives 3 by 3. With 2 by 4 it gives 3 by 4.
  const setX = (x: number, info: ChangeInfo) => set({ noiseSize: { x, y: linked ? x : size.y } }, info)
  const setY = (y: number, info: ChangeInfo) => set({ noiseSize: { x: size.x, y } }, info)
  const slider = { min, max, scale: 'exponential' as const, onCancel }
  return (
    <>
      <FormRow label={t('Size')} className="form-amount">
        <NumericInput
          label={t('{name} X', { name: t('Size') })}
          prefix="X"
          min={0}
          max={MAX_NOISE_SIZE}
          value={size.x}
          onChange={setX}
          onCancel={onCancel}
        />
        <FieldSlider spec={{ ...slider, label: 'Size X', value: size.x, onChange: setX }} />
      </FormRow>
      <FormRow label="" className="form-amount">
        <NumericInput
          label={t('{name} Y', { name: t('Size') })}
          prefix="Y"
          min={0}
          max={MAX_NOISE_SIZE}
          value={linked ? null : size.y}
          placeholder={String(Math.round(size.x * 100) / 100)}
          onClear={() => setY(size.x, PICKED_CHANGE)}
          onChange={setY}
          onCancel={onCancel}
        />
        <FieldSlider spec={{ ...slider, label: 'Size Y', value: size.y, onChange: setY }} />
      </FormRow>
    </>
  )
}

/** Number field and dial for the direction from which light falls on a glass effect. */
function LightAngleRow({ effect, set, onCancel }: PartProps) {
  const t = useT()
  const angle = glassLightAngle(effect)
  // The remainder keeps its sign: 370 becomes 10, and -370 becomes -10.
  const write = (value: number, info: ChangeInfo) => set({ specularAngle: value % 360 }, info)
  const stop = useRef<() => void>(undefined)
  // Ends a drag that is still being tracked when the row unmounts, so that it can't write to an
  // effect whose settings are gone.
  useEffect(() => () => stop.current?.(), [])
  const onPointerDown = (event: React.PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    const box = event.currentTarget.getBoundingClientRect()
    // The callbacks below keep the `angle` of the render in which the press happened. The current
    // angle of the drag is kept here so that the release can write it.
    let last = angle
    stop.current = trackPointerInArea(
      event,
      event.currentTarget,
      (_fx, _fy, dy, at) => {
        // `atan2` yields radians, converted here to degrees from -180 to 180. The horizontal
        // distance is taken from the middle of the dial, whose box is measured once at the press.
        const degrees = (Math.atan2(dy, at.clientX - box.left - box.width / 2) * 180) / Math.PI
        // Shift snaps to steps of 15°: 52° becomes 45° and 53° becomes 60°. Otherwise the angle is
        // rounded to whole degrees.
        last = at.shiftKey ? Math.round(degrees / 15) * 15 : Math.round(degrees)
        write(last, { final: false, source: 'drag' })
      },
      (cancelled) => (cancelled ? onCancel() : write(last, { final: true, source: 'drag' })),
    )
  }
  return (
    <FormRow label={tx('effect', 'Light')} className="form-amount">
      <NumericInput
        label={t('Light angle')}
        scrubHandle="previous"
        unit="°"
        precision={0}
        value={Math.round(angle)}
        onChange={write}
        onCancel={onCancel}
      />
      <span
        role="presentation"
        className="light-dial"
        style={{ ['--angle' as string]: `${angle}deg` }}
        onPointerDown={onPointerDown}
      />
    </FormRow>
  )
}
