/*
 * Follows presets from their settings to the keyframes they produce, and guards what other code
 * relies on: stable setting ids, equal style lengths and complete translations. Several tests loop
 * over the full lists of presets and styles, so a new entry is covered as soon as it is added.
 * Expected numbers depend on the default settings wherever a test passes none.
 */
import { expect, test } from 'vitest'
import { TR } from '../i18n/tr/index.ts'
import {
  ANIMATION_STYLES,
  builtinStylePresets,
  compileStylePresets,
  styleDurationUs,
} from './animation-styles.ts'
import { createTrack, createTween } from './create-track.ts'
import { KEYFRAME_FIELDS } from './keyframe-fields.ts'
import {
  ANIMATION_PRESETS,
  DEFAULT_PRESET_EASING,
  findPreset,
  generatePresetAnimation,
  isPresetAllowed,
  presetProps,
  presetPropsToAssignments,
  readPresetProps,
  storedPropId,
  TIMING_PROP_KEYS,
} from './presets.ts'

/** Returns the operation and the values with which a preset animates each field. */
function built(key: string, props = {}) {
  // The settings go through `presetProps` first. The `!` holds only for keys that exist, since an
  // unknown key gives null.
  const { tracks } = generatePresetAnimation(key, presetProps(key, props), 500_000, DEFAULT_PRESET_EASING)!
  // A field that isn't a plain property would show up as false instead of a name.
  return tracks.map(({ field, operation, keyframes }) => [
    field.type === 'PROPERTY' && field.name,
    operation,
    ...keyframes.map(({ value }) => value.value),
  ])
}

test('successive tweens share a keyframe', () => {
  const part = { mode: 'SET', duration: 0.5, easing: { type: 'LINEAR' } } as const
  const track = createTrack(
    'OPACITY',
    createTween({ ...part, from: 0, to: 1 }),
    createTween({ ...part, timelinePosition: 0.5, from: 1, to: 0, enabled: false }),
  )
  // The first tween ends at 0.5 s with the value 1, and the second starts there with the same
  // value. They share that keyframe, so there are three and not four.
  expect(track.keyframes.map(({ timeUs }) => timeUs)).toEqual([0, 500_000, 1_000_000])
  expect(track).not.toHaveProperty('enabled')
  expect(createTrack('OPACITY')).toMatchObject({ operation: 'SET', keyframes: [] })
  // NaN is tested as well because the comparison `NaN < 0` is false and would let it through.
  for (const duration of [-1, Number.NaN])
    expect(() => createTween({ ...part, duration, from: 0, to: 1 })).toThrow(
      'tween: duration must not be negative',
    )
})

test('presets animate the right fields and values', () => {
  // An amount of 20 percent is where the fade ends, so the values run from 1 to 0.2.
  expect(built('opacity', { type: 'fadeOut', amount: 20 })).toEqual([['OPACITY', 'SCALE', 1, 0.2]])
  // Moving to the top means starting 40 below, hence the positive y.
  expect(built('position', { direction: 'top', distance: 40 })).toEqual([
    ['TRANSLATION_XY', 'OFFSET', { x: 0, y: 40 }, { x: 0, y: 0 }],
  ])
  expect(built('rotation', { type: 'rotateOut', amount: 90 })).toEqual([['ROTATION', 'OFFSET', 0, -90]])
  expect(built('rotation', { direction: 'counterclockwise' })).toEqual([['ROTATION', 'OFFSET', -180, 0]])
  expect(built('size')).toEqual([
    ['WIDTH', 'OFFSET', -50, 0],
    ['HEIGHT', 'OFFSET', -50, 0],
  ])
  // The type 7 isn't a string, so the default roundIn applies, from 0 to the default amount of 10.
  expect(built('cornerRadius', { type: 7 })).toEqual([['CORNER_RADIUS', 'OFFSET', 0, 10]])
  // A segment of 150 percent is clamped to the whole path, which leaves both ends standing still.
  expect(built('path', { type: 'travel', segment: 150 })).toEqual([
    ['PATH_TRIM_START', 'SET', 0, 0],
    ['PATH_TRIM_END', 'SET', 1, 1],
  ])
  // On the way out the home values come first. The defaults supply the rest: 40 upwards, 120
  // percent as 1.2 and an opacity of 0.
  expect(built('textStagger', { animationDirection: 'out', scale: true, opacity: true })).toEqual([
    ['TRANSLATION_XY', 'OFFSET', { x: 0, y: 0 }, { x: 0, y: -40 }],
    ['SCALE_XY', 'SCALE', 1, 1.2],
    ['OPACITY', 'SCALE', 1, 0],
  ])
  // Here the props go in directly, which shows that the preset also copes with settings that were
  // not completed first.
  const reveal = generatePresetAnimation('text', { revealBy: 'word' }, 1000, DEFAULT_PRESET_EASING)!
  expect(reveal.textStagger).toMatchObject({ grouping: 'WORD', overlap: 0 })
  // The requested default easing is replaced by HOLD for this preset.
  expect(reveal.tracks[0]!.keyframes[1]!.easing).toEqual({ type: 'HOLD' })
  expect(
    generatePresetAnimation('textStagger', { presetStaggerOverlap: 250 }, 1000, DEFAULT_PRESET_EASING)!
      .textStagger!.overlap,
  ).toBe(100)
  // An inherited name must not be taken for a preset.
  expect(generatePresetAnimation('toString', {}, 1000, DEFAULT_PRESET_EASING)).toBeNull()
})

test('every setting has an id that never changes', () => {
  for (const { key, props } of ANIMATION_PRESETS) {
    const given = presetProps(key)
    // Writing the settings as assignments and reading them back must lose nothing, for every
    // preset with its default settings.
    expect(readPresetProps(key, presetPropsToAssignments(given))).toEqual(given)
    // Lists settings that have no stored id. Timing props are exempt, and a new setting without an
    // id fails here.
    expect(props.filter((one) => !TIMING_PROP_KEYS.includes(one.key) && !storedPropId(one.key))).toEqual([])
  }
  // documents contain these ids, so they must not change
  expect([storedPropId('type'), storedPropId('segment'), storedPropId('clipContent')]).toEqual([
    '0:1',
    '0:11',
    '0:26',
  ])
})

test('a style starts all its presets at the same time', () => {
  for (const one of ANIMATION_STYLES) {
    const templates = builtinStylePresets(one)
    expect(compileStylePresets(templates)).toHaveLength(one.presets.length)
    // If a style's second preset began later with the same length, the total would exceed 500,000
    // µs.
    expect(styleDurationUs(templates)).toBe(500_000)
  }
  expect(styleDurationUs([])).toBe(0)
  const shape = { type: 'ELLIPSE', strokes: true }
  // Every selected layer has to qualify. The ellipse isn't text, so the text preset is refused,
  // and one layer without strokes is enough to rule out the path preset.
  expect([
    isPresetAllowed(findPreset('text')!, [shape]),
    isPresetAllowed(findPreset('path')!, [shape]),
    isPresetAllowed(findPreset('path')!, [shape, { ...shape, strokes: false }]),
  ]).toEqual([false, true, false])
})

test('every name and setting has a Turkish translation', () => {
  // The English text itself is the key into the translations, so rewording a label or an option
  // also requires a change there.
  const texts = [
    ...Object.values(KEYFRAME_FIELDS).map(({ label }) => label),
    ...ANIMATION_STYLES.map(({ name }) => name),
    ...ANIMATION_PRESETS.flatMap(({ name, props }) => [
      name,
      ...props.flatMap(({ label, options = [] }) => [label, ...options.map(([, text]) => text)]),
    ]),
  ]
  // Comparing the filtered list with an empty one makes a failure show exactly which texts lack a
  // translation.
  expect(texts.filter((text) => !Object.hasOwn(TR, text))).toEqual([])
})
