/*
 * Tests the script pipeline from its parts to the whole: first the parsers for eases, values,
 * positions and staggers, then the writing of keyframes and the search for layers, and finally
 * `compileScript` with all of them together. The compile tests share `LAYERS` and `host`, a small
 * design with fixed answers. Times and computed fractions are mostly compared with a tolerance
 * because of rounding.
 */
import { expect, test } from 'vitest'
import { compileScript, type ScriptDocument } from './compile-script.ts'
import { findTargetLayers } from './find-targets.ts'
import { parseEase } from './parse-ease.ts'
import { parseColor, parseTransformOrigin, parseTrimRange, parseTweenProps } from './parse-values.ts'
import { calculateStaggerDelays, resolveTweenStart } from './tween-times.ts'
import { type ScriptKeyframe, writeTween } from './write-keyframes.ts'

// "power2" has no direction and is expected to give the `out` curve. "Power2.easeInOut" covers
// capitals and the longer names of directions.
test.each([
  ['"ease-out"', 'ease-out', [0, 0, 0.58, 1]],
  ['power2', 'power2', [0.33, 1, 0.68, 1]],
  ['Power2.easeInOut', 'Power2.easeInOut', [0.65, 0, 0.35, 1]],
  ['back.in', 'back.in', [0.36, 0, 0.66, -0.56]],
  ['back.out(3)', 'back.out(3)', [0.34, 1 + (0.56 * 3) / 1.70158, 0.64, 1]],
  ['cubic-bezier', 'cubic-bezier(0, 0.5, 1, 1)', [0, 0.5, 1, 1]],
])('converts the ease %s to a single curve', (_name, given, [x1, y1, x2, y2]) => {
  const easingFunctionCubicBezier = { x1, y1, x2, y2 }
  expect(parseEase(given)).toEqual([
    { p: 1, f: 1, ease: { type: 'CUSTOM_CUBIC_BEZIER', easingFunctionCubicBezier } },
  ])
})

test('reads springs, document easings, and eases that need several keyframes', () => {
  expect(parseEase('EASE_OUT')[0]?.ease).toEqual({ type: 'EASE_OUT' })
  expect(parseEase('spring(2)')[0]?.ease.easingFunctionSpring).toEqual({ bounce: 1 })
  // The critical damping is 2 * √100 = 20, so the bounce is 1 - 15 / 20.
  const physical = parseEase({ type: 'spring', stiffness: 100, damping: 15 })
  expect(physical[0]?.ease.easingFunctionSpring?.bounce).toBeCloseTo(0.25)
  expect([parseEase('steps(0)').length, parseEase('steps(1000)').length]).toEqual([1, 240])
  expect(parseEase('bounce.in')[0]).toMatchObject({
    p: expect.closeTo(0.0455, 3),
    f: expect.closeTo(0.0156, 3),
  })
  // Seven points for the half that eases in and seven for the other.
  expect(parseEase('bounce.inOut')).toHaveLength(14)
  // Both parameters are outside their range and are replaced by 1 and 0.3. The turning points are
  // then half a period, 0.15, apart, and the end point follows.
  const elastic = parseEase('elastic.out(0.5, 0)')
  expect(elastic.map(({ p }) => p)).toEqual(
    [0.1348, 0.2848, 0.4348, 0.5847, 0.7348, 0.8848, 1].map((p) => expect.closeTo(p, 3)),
  )
  // Turning points every 0.05 make 19, plus the end point.
  expect(parseEase('elastic.out(1, 0.1)')).toHaveLength(20)
  // No path is passed, so each message must start with the default "ease". "constructor" would be
  // found in a plain lookup, as objects inherit it.
  for (const bad of [
    'power9',
    'wobble',
    '',
    'spring(1.2.3)',
    'CUSTOM_SPRING',
    { type: 'NICE' },
    [1, 2],
    'constructor',
  ])
    expect(() => parseEase(bad), String(bad)).toThrow(/^ease/)
})

test('reads values in web notation', () => {
  // `paddingLeft` comes after `padding` and overrides it. The invalid ease "x" does no harm,
  // because timing keys are skipped.
  const props = parseTweenProps(
    { padding: 10, paddingLeft: '20px', rotation: '-90deg', scale: 2, ease: 'x' },
    'to',
  )
  expect(Object.fromEntries(props)).toEqual({
    paddingTop: 10,
    paddingRight: 10,
    paddingBottom: 10,
    paddingLeft: 20,
    rotate: -90,
    scaleX: 2,
    scaleY: 2,
  })
  expect(() => parseTweenProps({ x: '40em' }, 'to')).toThrow('to.x: a number')
  expect(() => parseTweenProps({ toString: 1 }, 'to')).toThrow('to.toString: not a property')
  expect(parseColor('#f50', 'c')).toMatchObject({ r: 1, g: expect.closeTo(1 / 3), b: 0, a: 1 })
  expect(parseColor('rgba(255 85 0 / 128)', 'c').a).toBeCloseTo(128 / 255)
  expect([parseTrimRange('40%', 'd'), parseTrimRange('20% 80%', 'd')]).toEqual([
    { start: 0, end: 0.4 },
    { start: 0.2, end: 0.8 },
  ])
  expect([
    parseTransformOrigin('left', 'o'),
    parseTransformOrigin('25%', 'o'),
    parseTransformOrigin('left 30%', 'o'),
  ]).toEqual([
    { x: 0, y: 50 },
    { x: 25, y: 25 },
    { x: 30, y: 30 },
  ])
})

test.each([
  ['<', 1],
  ['>', 2],
  ['<0.2', 1.2],
  ['>-0.1', 1.9],
  ['<+=0.2', 1.2],
  ['+=0.3', 3.3],
  ['-=0.1', 2.9],
  ['2.5', 2.5],
  ['intro+=0.2', 3.2],
])('converts the position %s to %f s', (position, time) => {
  // The three times differ, so each result shows where the position counts from: "<" from 1, ">"
  // from 2 and "+=" from 3. The label "intro" isn't defined, and its offset is expected to count
  // from the end, 3.
  const context = { end: 3, prevStart: 1, prevEnd: 2, labels: new Map<string, number>() }
  expect(resolveTweenStart(position, context, 'p')).toBeCloseTo(time)
  expect(() => resolveTweenStart('<1.2.3', context, 'p')).toThrow('p: "<1.2.3"')
})

// With five targets, "center" is the one at index 2, and the delay grows with the distance from
// it. `amount` is the total, here spread over four gaps of 0.25. The fixed result for "random"
// requires an order that is the same on every run.
test.each([
  [0.1, [0, 0.1, 0.2, 0.3, 0.4]],
  [{ each: 0.1, from: 'center' }, [0.2, 0.1, 0, 0.1, 0.2]],
  [{ each: 0.1, from: 1 }, [0.1, 0, 0.1, 0.2, 0.3]],
  [{ each: 0.1, from: 'random' }, [0.2, 0.1, 0.3, 0, 0.4]],
  [{ amount: 1 }, [0, 0.25, 0.5, 0.75, 1]],
])('delays the targets by the stagger %j', (stagger, delays) => {
  expect(calculateStaggerDelays(5, stagger, 's')).toEqual(delays.map((delay) => expect.closeTo(delay)))
})

test('a later tween replaces the part of an earlier one that it overlaps', () => {
  const key = (t: number, v: number): ScriptKeyframe => ({ t, v, ease: { type: 'LINEAR' } })
  const write = (keys: ScriptKeyframe[]) => {
    writeTween(keys, 0.5, 1, 5, 6, parseEase('linear'))
    return keys.map(({ t, v }) => [t, v])
  }
  // The new tween lies inside the one from 0 to 2, so the end of that one, the key at 2, must go
  // as well.
  expect(write([key(0, 1), key(2, 2)])).toEqual([
    [0, 1],
    [0.5, 5],
    [1, 6],
  ])
  // Here a key at 0.8 lies within the new tween and is replaced, while the key at 2, the end of a
  // later movement, stays.
  expect(write([key(0, 1), key(0.8, 3), key(2, 2)])).toEqual([
    [0, 1],
    [0.5, 5],
    [1, 6],
    [2, 2],
  ])
})

/**
 * The design comes first and parents precede their children, as `findTargetLayers` requires.
 * "Title" and "title" differ only in case, and two names contain slashes.
 */
const LAYERS = [
  { id: '1:1', name: 'Page', parent: null },
  { id: '1:2', name: 'Card', parent: '1:1' },
  { id: '1:3', name: 'Title', parent: '1:2' },
  { id: '1:4', name: 'title', parent: '1:1' },
  { id: '1:5', name: 'Button / Buy now', parent: '1:1' },
  { id: '1:6', name: 'Button / Back', parent: '1:1' },
]
/**
 * `null` for the width stands for a channel that can't be animated, and only the layer "Title" has
 * text parts, five of them.
 */
const host: ScriptDocument = {
  resolve: (targets, at) => findTargetLayers(LAYERS, targets, at),
  staticValueOf: (_id, channel) => (channel === 'width' ? null : channel === 'opacity' ? 1 : 0),
  existingKeyframesOf: () => [{ t: 9, v: 9, ease: { type: 'LINEAR' } }],
  countTextParts: (id) => (id === '1:3' ? 5 : null),
}

test('finds layers by id, name and path', () => {
  const found = (targets: unknown) => findTargetLayers(LAYERS, targets, 't').ids
  // "title" has an exact match, so "Title" isn't added by it. The last two entries both lead to
  // 1:3, which appears once.
  expect(found(['title', '1-3', 'Card/*'])).toEqual(['1:4', '1:3'])
  expect(found('TITLE')).toEqual(['1:3', '1:4'])
  expect(found('button / back')).toEqual(['1:6'])
  expect(found('Button / *')).toEqual(['1:5', '1:6'])
  // After "button", the "b" of "buy" is the next match, and "now" still fits behind it. "Button /
  // Back" has a "b" too but a different end.
  expect(found('Button*b*now')).toEqual(['1:5'])
  expect(findTargetLayers(LAYERS, ['1:1', 'Nobody'], 't').warnings).toHaveLength(2)
  expect(() => found([])).toThrow('t: a layer id')
})

test('converts a script to keyframes, labels and times', () => {
  const { layers, tweens, labels, end, warnings } = compileScript(
    {
      defaults: { duration: 1, ease: 'none' },
      tweens: [
        { targets: 'Card', from: { opacity: 0, width: 5 }, label: 'in' },
        { targets: ['Card', '1:4'], to: { x: 10 }, stagger: 0.5, position: 'in+=0.5' },
        { targets: 'Title', to: { y: -5 }, split: 'chars', stagger: 0.1, position: '>' },
        { targets: 'Card', to: { opacity: 0.5 }, duration: 0 },
      ],
    },
    host,
    { offset: 1 },
  )
  expect(
    layers
      .get('1:2')
      ?.channels.get('opacity')
      ?.map(({ t, v }) => [t, v]),
  ).toEqual([
    [1, 0],
    [2, 1],
    [expect.closeTo(4.4), 0.5],
  ])
  // The offset moves the start to 1. The second tween begins at 1 + 0.5 and lasts 1 s plus one
  // stagger of 0.5, so it ends at 3. The third animates five letters and ends at 3 + 4 * 0.1 + 1 =
  // 4.4, where the last one sets its value at once.
  expect(tweens.map(({ start, end: over }) => [start, over])).toEqual([
    [1, 2],
    [1.5, 3],
    [3, expect.closeTo(4.4)],
    [expect.closeTo(4.4), expect.closeTo(4.4)],
  ])
  expect(layers.get('1:3')?.split).toEqual({ grouping: 'CHARACTER', order: 'LEFT_RIGHT', delayMs: 100 })
  expect([labels.get('in'), end]).toEqual([1, expect.closeTo(4.4)])
  expect(warnings).toEqual(["1:2 can't animate width"])

  // later tweens of a split text also run letter by letter
  const title = { targets: 'Title', duration: 1 }
  // The second tween has neither `split` nor `stagger`, yet it also takes 1 + 4 * 0.1 = 1.4 s and
  // so ends at 2.8.
  const out = compileScript(
    {
      tweens: [
        { ...title, from: { y: 9 }, split: 'chars', stagger: 0.1 },
        { ...title, to: { opacity: 0 } },
      ],
    },
    host,
  )
  expect(out.tweens.map((tween) => tween.end)).toEqual([1.4, 2.8].map((time) => expect.closeTo(time)))
})

test('rejects invalid scripts', () => {
  const compile = (tweens: unknown) => () => compileScript({ tweens }, host)
  const tween = { targets: 'Card', to: { x: 1 } }
  expect(compile(Array(501).fill(tween))).toThrow('tweens: at most 500')
  // The number of tweens is just allowed here, but 500 * 240 steps are far above the limit of
  // 20000.
  expect(compile(Array(500).fill({ ...tween, ease: 'steps(240)' }))).toThrow('more than 20000')
  expect(compile([{ ...tween, too: 1 }])).toThrow('tweens[0].too: a tween takes')
  expect(compile([{ ...tween, position: -2 }])).toThrow('begins before the timeline')
  expect(compile([{ ...tween, duration: 700 }])).toThrow('ends after 600 s')
  expect(compile([{ targets: 'Card' }])).toThrow('tweens[0]: to and / or from')
})
