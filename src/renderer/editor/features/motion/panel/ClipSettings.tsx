/*
 * Shows the settings of one opened animation: its preset, the settings of that preset, its timing
 * and its easing. The preset's definition decides which rows appear and which control each one
 * gets, so a new setting normally needs no code here. Values are always read from the clip and
 * each change goes straight to `editAnimation`, without local state in between. Easing is only
 * named here; its button points the host's state to the clip, which makes the panel show the page
 * for editing it.
 */
import { EASING_LABELS, isEasing } from '../../../../../shared/motion/easing.ts'
import type { PresetPropValue } from '../../../../../shared/motion/preset-tracks.ts'
import {
  ANIMATION_PRESETS,
  findPreset,
  isPresetAllowed,
  type PresetPropDefinition,
  type PresetTarget,
  presetProps,
  TIMING_PROP_KEYS,
} from '../../../../../shared/motion/presets.ts'
import type { AnimationClip } from '../../../../../shared/motion/timeline-model.ts'
import { Button, Checkbox, NumericInput, Select, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { BindableField } from '../../../panel/variables/BindableField.tsx'
import { editAnimation } from '../../../timeline/animation-styles.ts'
import { motionHostOf } from '../../../timeline/motion-host.ts'

/**
 * Serves both as the field's lower limit and as the limit when a duration is written, so that no
 * path through this component stores a shorter one.
 */
const MIN_DURATION_MS = 10

interface Props {
  clip: AnimationClip
  layer: string
  target: PresetTarget
}

/** Whether a setting is hidden because it has no effect in combination with the animation's other settings. */
function isPropHidden({ key }: PresetPropDefinition, props: Record<string, PresetPropValue>): boolean {
  // Start and end values belong to the type `custom`, while amount, distance and direction belong
  // to the other types. The two groups are never visible together.
  const custom = props.type === 'custom'
  if (['start', 'end', 'startX', 'startY', 'endX', 'endY'].includes(key)) return !custom
  if (['amount', 'distance', 'direction'].includes(key)) return custom
  if (key === 'segment') return props.type !== 'travel'
  // Only an explicit `false` hides these two, so they stay visible if `position` isn't set.
  if (key === 'positionDirection' || key === 'positionDistance') return props.position === false
  // The setting's name leads to the switch that controls it: for `rotationAmount` the group
  // captures `rotation`, so the amount is hidden unless `props.rotation` is exactly true. Keys
  // that don't match are always shown.
  const amount = /^(rotation|scale|opacity)Amount$/.exec(key)
  return amount !== null && props[amount[1]!] !== true
}

export function ClipSettings({ clip, layer, target }: Props) {
  const t = useT()
  const ed = useEditor()
  const definition = findPreset(clip.preset)
  const props = presetProps(clip.preset, clip.props)
  // Passes only the changed setting, not the whole set of values.
  const set = (key: string, value: PresetPropValue) => editAnimation(ed, clip, { props: { [key]: value } })
  // The current preset is offered even if the layer doesn't allow it, because the select would
  // otherwise have no option for its own value.
  const offered = ANIMATION_PRESETS.filter(
    (preset) => preset.key === clip.preset || isPresetAllowed(preset, [target]),
  )
  // A bound variable takes precedence over the clip's own easing in the button's text. If the
  // variable can't be found, a general label is shown, and an easing that isn't recognised is
  // labelled like `EASE_OUT`.
  const bound = clip.variables?.easing
  return (
    <div className="motion-settings">
      <label>{t('Animation')}</label>
      <Select
        label={t('Animation')}
        value={clip.preset}
        options={offered.map(({ key, name }) => ({ value: key, label: t(name) }))}
        onChange={(preset) => editAnimation(ed, clip, { preset })}
      />
      {definition?.props
        .filter((prop) => !TIMING_PROP_KEYS.includes(prop.key) && !isPropHidden(prop, props))
        .map((prop) => (
          <PropRow
            key={prop.key}
            prop={prop}
            value={props[prop.key]}
            onChange={(value) => set(prop.key, value)}
          />
        ))}
      <label>{t('Delay')}</label>
      <TimingField clip={clip} layer={layer} which="delay" />
      <label>{t('Duration')}</label>
      <TimingField clip={clip} layer={layer} which="duration" />
      <label>{t('Easing')}</label>
      <Button
        className="motion-easing"
        onClick={() =>
          motionHostOf(ed).set({ selectedClip: clip.id, clipEasing: clip.id, selectedSegments: [] })
        }
      >
        {bound
          ? (ed.engine.variable(bound)?.name ?? t('Easing variable'))
          : t(EASING_LABELS[isEasing(clip.easing) ? clip.easing.type : 'EASE_OUT'])}
      </Button>
    </div>
  )
}

/**
 * Picks the control by the setting's kind; anything other than `enum` and `bool` is treated as a
 * number. Numbers are only passed on when the change is final, so dragging or typing doesn't edit
 * the document at every step.
 */
function PropRow({
  prop,
  value,
  onChange,
}: {
  prop: PresetPropDefinition
  value: PresetPropValue | undefined
  onChange: (value: PresetPropValue) => void
}) {
  const t = useT()
  const label = t(prop.label)
  return (
    <>
      <label>{label}</label>
      {prop.kind === 'enum' ? (
        <Select
          label={label}
          value={String(value)}
          options={(prop.options ?? []).map(([key, name]) => ({ value: key, label: t(name) }))}
          onChange={onChange}
        />
      ) : prop.kind === 'bool' ? (
        <Checkbox label={label} hideLabel checked={value === true} onChange={onChange} />
      ) : (
        <NumericInput
          label={label}
          unit={prop.unit}
          min={prop.min}
          max={prop.max}
          value={Number(value)}
          onChange={(next, { final }) => final && onChange(next)}
        />
      )}
    </>
  )
}

/** A field for an animation's delay or duration, in ms. The value can also be bound to a variable. */
function TimingField({
  clip,
  layer,
  which,
}: {
  clip: AnimationClip
  layer: string
  which: 'delay' | 'duration'
}) {
  const t = useT()
  const ed = useEditor()
  const isDelay = which === 'delay'
  // The model counts in microseconds, the field in whole milliseconds: a start of 1,234,567 is
  // shown as 1235.
  const ms = Math.round((isDelay ? clip.startUs : clip.durationUs) / 1000)
  const label = isDelay ? 'Delay' : 'Duration'
  // Converts back to microseconds and enforces the minimum for durations: 4 ms becomes 10 ms and
  // is written as 10,000. Removing a variable uses this patch too: the value currently shown is
  // written in the same edit that clears the binding, so the clip has a value of its own again.
  const timingPatchOf = (value: number) =>
    isDelay ? { startUs: value * 1000 } : { durationUs: Math.max(MIN_DURATION_MS, value) * 1000 }
  return (
    <BindableField
      target={which}
      label={label}
      bound={clip.variables?.[which] ?? null}
      types={['TIMING']}
      scope={null}
      consumer={layer}
      onBind={(id) =>
        editAnimation(
          ed,
          clip,
          id ? { variables: { [which]: id } } : { ...timingPatchOf(ms), variables: { [which]: null } },
        )
      }
    >
      <NumericInput
        label={t(label)}
        unit="ms"
        precision={0}
        min={isDelay ? 0 : MIN_DURATION_MS}
        value={ms}
        onChange={(value, { final }) => final && editAnimation(ed, clip, timingPatchOf(value))}
      />
    </BindableField>
  )
}
