import type { EngineComponentPropAssignment } from '../schema/index.ts'
import type { PresetOutput } from './create-track.ts'
import type { Easing } from './easing.ts'
import type { PresetProps, PresetPropValue } from './preset-tracks.ts'
import {
  DEFAULT_PRESET_DURATION_US,
  DEFAULT_PRESET_EASING,
  defaultPresetDurationUs,
  findPreset,
  generatePresetAnimation,
  presetProps,
  presetPropsToAssignments,
} from './presets.ts'

/**
 * Animation styles are sets of presets that are added to a layer together. Some are built in, and files can have their
 * own.
 */

export interface AnimationStyle {
  key: string
  name: string
  /** Whether the style is only offered if all selected layers are texts. */
  textOnly?: true
  presets: readonly { preset: string; offsetMs: number; props: PresetProps }[]
}

const createStyle = (key: string, name: string, presets: Record<string, PresetProps>): AnimationStyle => ({
  key,
  name,
  presets: Object.entries(presets).map(([preset, props]) => ({ preset, offsetMs: 0, props })),
})
const FADE_IN = { type: 'fadeIn' }
const FADE_OUT = { type: 'fadeOut' }

export const ANIMATION_STYLES: readonly AnimationStyle[] = [
  createStyle('fadeIn', 'Fade in', { opacity: FADE_IN }),
  createStyle('fadeOut', 'Fade out', { opacity: FADE_OUT }),
  createStyle('slideIn', 'Slide in', {
    position: { type: 'slide_in', direction: 'top', distance: 40 },
    opacity: FADE_IN,
  }),
  createStyle('slideOut', 'Slide out', {
    position: { type: 'slide_out', direction: 'bottom', distance: 40 },
    opacity: FADE_OUT,
  }),
  createStyle('scaleIn', 'Scale in', { scale: { type: 'scaleIn', amount: 80 }, opacity: FADE_IN }),
  createStyle('scaleOut', 'Scale out', { scale: { type: 'scaleOut', amount: 80 }, opacity: FADE_OUT }),
  createStyle('spinIn', 'Spin in', { rotation: { type: 'rotateIn' }, scale: { type: 'scaleIn', amount: 0 } }),
  {
    ...createStyle('textEnter', 'Text enter', { textStagger: { animationDirection: 'in', opacity: true } }),
    textOnly: true,
  },
  {
    ...createStyle('textExit', 'Text exit', { textStagger: { animationDirection: 'out', opacity: true } }),
    textOnly: true,
  },
]

/** A preset in an animation style, with its settings. */
export interface StylePreset {
  id?: string
  preset: string
  name: string
  props: Record<string, PresetPropValue>
  /** Start in microseconds, counted from the start of the style. */
  offsetUs: number
  durationUs: number
  easing: Easing
}

/** A preset of a style in the form that the engine needs to add it to layers. */
export interface CompiledStylePreset {
  preset: string
  name: string
  props: EngineComponentPropAssignment[]
  offsetUs: number
  durationUs: number
  easing: Easing
  output: PresetOutput
}

export const builtinStylePresets = ({ presets }: AnimationStyle): StylePreset[] =>
  presets.map(({ preset, offsetMs, props }) => {
    const definition = findPreset(preset)
    return {
      preset,
      name: definition?.name ?? preset,
      props: { ...props },
      offsetUs: offsetMs * 1000,
      durationUs: definition ? defaultPresetDurationUs(definition) : DEFAULT_PRESET_DURATION_US,
      easing: DEFAULT_PRESET_EASING,
    }
  })

/** Calculates the keyframes of each preset, and leaves out unknown presets. */
export const compileStylePresets = (presets: readonly StylePreset[]): CompiledStylePreset[] =>
  presets.flatMap(({ preset, name, props: chosen, offsetUs, durationUs, easing }) => {
    const props = presetProps(preset, chosen)
    const output = generatePresetAnimation(preset, props, durationUs, easing)
    return output
      ? [{ preset, name, props: presetPropsToAssignments(props), offsetUs, durationUs, easing, output }]
      : []
  })

/** Returns the time from a style's start to the end of its last preset. */
export const styleDurationUs = (templates: readonly StylePreset[]): number =>
  templates.reduce((end, { offsetUs, durationUs }) => Math.max(end, offsetUs + durationUs), 0)
