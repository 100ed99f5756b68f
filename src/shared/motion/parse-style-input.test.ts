/*
 * Checks the lookup of styles, the renaming and checking of their settings, and the conversion of
 * seconds to microseconds. Settings and timing are tested apart because separate functions read
 * them from the same props, and `parseStyleEntry` then shows both combined.
 */
import { expect, test } from 'vitest'
import {
  findPresetByStyleId,
  parsePresetProps,
  parseStyleEntry,
  parseStyleTiming,
  vuzirAnimationStyles,
} from './parse-style-input.ts'

/**
 * A lookup that finds no variable, which is enough because these tests pass no easings.
 */
const none = () => null
const stagger = (props: object) => parsePresetProps(findPresetByStyleId('TextStagger'), props)

test('finds presets in any spelling', () => {
  expect(['opacity', 'Opacity', 'OPACITY', 'textStagger'].map((id) => findPresetByStyleId(id).key)).toEqual([
    'opacity',
    'opacity',
    'opacity',
    'textStagger',
  ])
  expect(() => findPresetByStyleId('Blink')).toThrow('No animation style "Blink": ')
  const [opacity] = vuzirAnimationStyles()
  expect(opacity!.props).toMatchObject({
    type: 'type // one of fadeIn | fadeOut | custom; default: fadeIn',
    delay: 'delay // number (seconds); default: 0',
    easing: 'easing // an easing {type}; default: {"type":"EASE_OUT"}',
  })
})

test('reads settings by the names that plugins use', () => {
  const opacity = findPresetByStyleId('Opacity')
  // The delay is accepted but left out, since it belongs to the timing. `timing: 'out'` becomes
  // the preset's own type.
  expect(parsePresetProps(opacity, { timing: 'out', delay: 3 })).toEqual({ type: 'fadeOut' })
  // An explicit type wins over `timing`.
  expect(parsePresetProps(opacity, { type: 'fadeIn', timing: 'out' })).toEqual({ type: 'fadeIn' })
  // A counterclockwise turn is stored as a negative amount: 90 becomes -90, and the direction
  // itself disappears.
  const turned = { rotationEnabled: true, rotationDirection: 'COUNTERCLOCKWISE', rotationAmount: 90 }
  expect(stagger(turned)).toEqual({ rotation: true, rotationAmount: -90 })
  // Blur that is enabled but not visible counts as off, so it causes no error and leaves no
  // setting behind.
  expect(stagger({ blurEnabled: true, blurVisible: false, direction: 'left' })).toEqual({
    positionDirection: 'left',
  })
  for (const [props, message] of [
    [{ blurEnabled: true }, "TextStagger's blur isn't built yet"],
    [{ colour: 1 }, 'TextStagger has no prop colour (animationDirection, position, '],
    [{ textDelayOrder: 'UP' }, 'TextStagger.textDelayOrder: one of LEFT_RIGHT, '],
    [{ scaleAmount: '3' }, 'TextStagger.scaleAmount: a number'],
    [{ clipContent: 1 }, 'TextStagger.clipContent: true or false'],
  ] as const)
    expect(() => stagger(props)).toThrow(message)
})

test('adds the delay to the offset', () => {
  // 1 s of offset plus 0.5 s of delay gives one start of 1,500,000 µs.
  expect(parseStyleTiming(none, { timelineOffset: 1, props: { delay: 0.5 } })).toEqual({ startUs: 1_500_000 })
  // Nothing given means nothing returned, not zeros.
  expect(parseStyleTiming(none, {})).toEqual({})
  expect(() => parseStyleTiming(none, { duration: 0 })).toThrow('duration: seconds, more than 0')
  expect(() => parseStyleTiming(none, { timelineOffset: '1' })).toThrow('timelineOffset: seconds, 0 or more')
  // Treats "5:1" as the only custom style.
  const entry = (styleId: string, props = {}) => parseStyleEntry(none, (id) => id === '5:1', styleId, props)
  // No duration is given here, so 500,000 µs is the preset's default.
  expect(entry('Scale', { delay: 0.2, amount: 50 })).toMatchObject({
    preset: 'scale',
    offsetUs: 200_000,
    durationUs: 500_000,
    props: { amount: 50 },
  })
  expect(() => entry('5:1')).toThrow('Custom styles do not nest')
  expect(() => entry('Scale', { delay: -1 })).toThrow('props.delay: seconds, 0 or more')
})
