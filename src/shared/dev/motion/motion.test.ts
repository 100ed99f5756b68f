/*
 * Compares the generated CSS, React code, JSON and timing rows with expected text, and checks the
 * grouping, easing and filter functions directly. The builders property, layer and motion nest
 * into one another to make a resolved motion that lasts one second, so a keyframe at 250 ms lands
 * on 25% in CSS and on 0.25 in React. Tests state times in milliseconds, while the data under test
 * holds microseconds.
 */
import { expect, test } from 'vitest'
import type { Easing } from '../../motion/easing.ts'
import { evaluateEasing } from '../../motion/easing-curves.ts'
import type { KeyframeField, KeyframeValue } from '../../motion/keyframe-fields.ts'
import { DEFAULT_UNITS } from '../units.ts'
import { generateMotionCode, generateMotionCss, generateMotionReact, reactEasingCode } from './code.ts'
import {
  filterMotionToSubtree,
  groupAnimatedProperties,
  type ResolvedLayer,
  type ResolvedMotion,
  type ResolvedProperty,
} from './groups.ts'
import { timingRows } from './rows.ts'

/**
 * Multiplies milliseconds by 1000 to get microseconds, and picks the value type from the shape: a
 * number becomes FLOAT, an x and y pair VECTOR. A string names a plain property; indexed fields
 * such as an effect radius are passed in whole.
 */
const property = (
  name: string | KeyframeField,
  keys: [ms: number, value: number | { x: number; y: number }, easing?: Easing][],
): ResolvedProperty => ({
  field: typeof name === 'string' ? { type: 'PROPERTY', name } : name,
  keyframes: keys.map(([ms, value, easing]) => ({
    timeUs: ms * 1000,
    value: (typeof value === 'number'
      ? { type: 'FLOAT', value }
      : { type: 'VECTOR', value }) satisfies KeyframeValue,
    easing,
  })),
})
/**
 * The name doubles as the node id, which lets the subtree test look up parents by layer name.
 */
const layer = (name: string, ...properties: ResolvedProperty[]): ResolvedLayer => ({
  node: name,
  name,
  anchor: { x: 50, y: 50 },
  properties,
})
const motion = (layers: ResolvedLayer[], playback: ResolvedMotion['playback'] = 'ONCE') => ({
  resolved: { root: '1:1', durationUs: 1_000_000, playback, layers },
  texts: new Set<string>(),
})

// The easing of a keyframe describes the way into it, whereas a CSS timing function applies from
// its keyframe onward. EASE_IN on the key at 750 ms is therefore expected on the 25% line.
test('CSS keeps the value before the first keyframe and after the last', () => {
  const css = generateMotionCss(
    motion(
      [
        layer(
          'Big Card',
          property('TRANSLATION_X', [
            [250, 0],
            [750, 20, { type: 'EASE_IN' }],
          ]),
        ),
      ],
      'LOOP',
    ),
  )
  // The keys span only 25% to 75%, so lines for 0% and 100% repeat the nearest value. The
  // translation has no Y track, which is written as 0px.
  expect(css).toBe(`.big-card {
  animation: big-card-translate 1000ms linear infinite both;
  transform-origin: 50% 50%;
}

@keyframes big-card-translate {
  0% { translate: 0px 0px; animation-timing-function: steps(1, jump-end); }
  25% { translate: 0px 0px; animation-timing-function: cubic-bezier(0.42, 0, 1, 1); }
  75% { translate: 20px 0px; }
  100% { translate: 20px 0px; }
}`)
})

// X has keys at 0 and 1000 ms, Y only one at 500 ms. The merged track needs all three times: X is
// interpolated to 5 in the middle, and Y stays 7 throughout.
test('combines the tracks of both directions in one property', () => {
  const { animated, skipped } = groupAnimatedProperties(
    layer(
      'a',
      property('TRANSLATION_X', [
        [0, 0],
        [1000, 10],
      ]),
      property('TRANSLATION_Y', [[500, 7]]),
      {
        ...property('OPACITY', [[0, 0]]),
        stagger: { grouping: 'WORD' },
      },
    ),
    true,
  )
  const [moved] = animated
  expect(moved!.timesUs).toEqual([0, 500_000, 1_000_000])
  expect(moved!.values.map(moved!.group.css)).toEqual(['0px 7px', '5px 7px', '10px 7px'])
  expect(skipped).toEqual(['OPACITY (per word)'])
})

// turned builds new objects on each call, so the match between the two stars must rest on their
// content, not on identity.
test('uses unique class names, and refers to identical animations by name', () => {
  const turned = () =>
    property('ROTATION', [
      [0, 0],
      [1000, 30],
    ])
  const shadow: KeyframeField = { type: 'INDEXED_ITEM', collection: 'effects', index: 0, field: 'RADIUS' }
  const source = motion([
    layer('Star'),
    layer('Star', turned()),
    layer('Star', turned()),
    layer('5', property(shadow, [[0, 1]])),
  ])
  const css = generateMotionCss(source)
  // Positive angles run clockwise in CSS, so a rotation of 30 changes its sign.
  expect(css).toContain('100% { rotate: -30deg; }')
  expect(css).toContain('/* .star-3: the same motion as .star-2 */')
  // A class name can't start with a bare digit, hence the prefix. A property that CSS output can't
  // express is listed in a comment instead of vanishing.
  expect(css).toContain('.layer-5 {\n  /* Not in CSS: effects[0].RADIUS */\n}')
  expect(generateMotionReact(source).match(/className="star"/g)).toHaveLength(2)
})

test('React components use times, or a spring between two values', () => {
  const code = generateMotionReact(
    motion(
      [
        layer(
          'Two\nlines',
          property('OPACITY', [
            [250, 0],
            [750, 1, { type: 'EASE_OUT' }],
          ]),
          property('SCALE_XY', [
            [200, { x: 1, y: 1 }],
            [700, { x: 2, y: 1 }, { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce: 0.4 } }],
          ]),
        ),
      ],
      'PING_PONG',
    ),
  )
  // The line break in the layer name has to become a space, or the second word would fall out of
  // the line comment.
  expect(code).toContain('// Two lines\n')
  expect(code).toContain('opacity: [0, 0, 1, 1], scaleX: [1, 2], scaleY: [1, 1]')
  expect(code).toContain(
    'opacity: { duration: 1, times: [0, 0.25, 0.75, 1], ease: ["linear", [0, 0, 0.58, 1], "linear"], repeat: Infinity, repeatType: "reverse" }',
  )
  // The spring runs from 200 to 700 ms, which gives a delay of 0.2 s and a duration of 0.5 s.
  expect(code).toContain('scaleX: { type: "spring", bounce: 0.4, duration: 0.5, delay: 0.2, repeat')
})

test.each<Easing>([
  { type: 'BOUNCY' },
  { type: 'SLOW' },
  { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce: 0 } },
  { type: 'HOLD' },
])('$type runs in code as it does on the canvas', (easing) => {
  // The generated code must be an expression that yields a function, since it is evaluated here
  // and sampled at five points. Two digits of precision allow a difference below 0.005.
  const run = new Function(`return ${reactEasingCode(easing)}`)() as (p: number) => number
  for (const p of [0, 0.1, 0.35, 0.8, 1]) expect(run(p)).toBeCloseTo(evaluateEasing(easing, p), 2)
})

test('returns the animation of a layer and everything inside it', () => {
  const { resolved } = motion([layer('page'), layer('card'), layer('icon')])
  const parents: Record<string, string> = { icon: 'card', card: 'page' }
  const parentOf = (id: string) => parents[id] ?? null
  expect(filterMotionToSubtree(resolved, 'card', parentOf)?.layers.map(({ name }) => name)).toEqual([
    'card',
    'icon',
  ])
  // An id with no animated layer in its subtree gives null, not a motion with an empty layer list.
  expect(filterMotionToSubtree(resolved, 'other', parentOf)).toBeNull()
})

// Seven values are one more than a row shows, so 0.5 gives way to the ellipsis. The fill has a
// single key without easing: one time instead of a range, and Linear as the fallback.
test('rows contain times, easing and values', () => {
  const { resolved } = motion([
    layer(
      'Card',
      property(
        'OPACITY',
        [0, 1, 2, 3, 4, 5, 6].map((n) => [n * 100, n / 10, { type: 'HOLD' }]),
      ),
      property({ type: 'INDEXED_ITEM', collection: 'fills', index: 1 }, [[40, 1]]),
    ),
  ])
  expect(timingRows(resolved)).toEqual([
    {
      label: 'Card · Opacity',
      time: '0–600 ms',
      easing: 'Hold',
      values: '0 → 0.1 → 0.2 → 0.3 → 0.4 → … → 0.6',
    },
    { label: 'Card · Fill 2', time: '40 ms', easing: 'Linear', values: '1' },
  ])
})

test('lengths follow the unit of the panel', () => {
  const source = motion([
    layer(
      'a',
      property('WIDTH', [
        [0, 16],
        [1000, 32],
      ]),
    ),
  ])
  // Only the CSS unit changes; 32 px at 16 px per rem gives 2rem.
  const rem = { ...DEFAULT_UNITS, unit: { ...DEFAULT_UNITS.unit, css: 'rem' } }
  expect(generateMotionCode('css', source, rem)).toContain('width: 2rem')
  expect(JSON.parse(generateMotionCode('json', source, rem))).toMatchObject({ durationUs: 1_000_000 })
})
