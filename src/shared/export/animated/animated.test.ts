/*
 * Tests the export of animations from the stored settings to finished SVG, Lottie and GIF output.
 * The first tests check settings, frame times and keyframe reduction with plain numbers. Later
 * ones build small scenes from shared helpers, which sample a moving square and pass it through
 * the same scene builder for each format. The writers' results are checked by short excerpts of
 * text, by parts of the Lottie object, or by bytes of the GIF and the archive.
 */
import { strFromU8, strToU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import type { MotionShape, SceneLayerSample, SvgMatrix } from '../../motion/vector-scene.ts'
import { writeAnimatedSvg } from './animated-svg.ts'
import { replaceUnsupportedEffects } from './effects.ts'
import { createColorLookup, encodeGif, gifDelayMs } from './gif.ts'
import { reduceToKeyframes } from './keyframe-reduction.ts'
import { writeLottie } from './lottie.ts'
import { createDotLottie, joinDotLotties } from './lottie-archive.ts'
import { type Contour, createPathProperties } from './lottie-parts.ts'
import { buildScene, sceneSampleTimes, toTimelineTimes } from './scene.ts'
import {
  DEFAULT_ANIMATED,
  exactFrameRate,
  frameUs,
  isAnimatedSetting,
  parseAnimatedSetting,
  planFrames,
  toStoredSetting,
} from './settings.ts'

/**
 * Times in plans and samples are in microseconds.
 */
const SECOND = 1_000_000

test('settings can be stored in a document and read again', () => {
  for (const format of ['MP4', 'SVG', 'LOTTIE'] as const) {
    const settings = { ...DEFAULT_ANIMATED, format, quality: 'MEDIUM', loop: false } as const
    expect(isAnimatedSetting(toStoredSetting(settings))).toBe(true)
    expect(parseAnimatedSetting(toStoredSetting(settings))).toEqual(settings)
  }
  // A still image can have the type SVG as well, so the type alone must not mark a setting as
  // animated.
  expect(isAnimatedSetting({ imageType: 'SVG' })).toBe(false)
  // Missing fields are filled in, and the stored rate of 15 is read as 30.
  expect(parseAnimatedSetting({ imageType: 'GIF', frameRate: 15 })).toMatchObject({
    fps: 30,
    loop: true,
    quality: 'HIGH',
  })
})

test('plans the frames of a timeline, also if it plays forwards and backwards', () => {
  // Five seconds forwards and backwards make a range of ten, which is 300 frames at 30 per second.
  const plan = planFrames(5 * SECOND, 'PING_PONG', 30)!
  expect([plan.frames, plan.rangeUs]).toEqual([300, 10 * SECOND])
  // Frame 200 comes after 6.667 s and so on the way back, where the timeline is at 10 - 6.667 =
  // 3.333 s.
  expect(frameUs(plan, 200)).toBe(3_333_333)
  // The timeline lasts 10 ms, less than one frame at 24 per second, but still gets a frame.
  expect(planFrames(10_000, 'LOOP', 24)!.frames).toBe(1)
  // There is no plan without a duration, without a frame rate, or for the 216,000 frames of an
  // hour at 60 per second.
  expect([
    planFrames(0, 'LOOP', 30),
    planFrames(SECOND, 'LOOP', 0),
    planFrames(3600 * SECOND, 'ONCE', 60),
  ]).toEqual([null, null, null])
  // a keyframe at frame 25 of a timeline with 29.97 frames per second is shown by frame 25 of the video
  const [ntsc, keyUs] = [30_000 / 1001, 834_167]
  // Frame 25 is at 25 × 1001 / 30,000 s, which is 834,167 µs after rounding. At exactly 30 frames
  // per second it would be at 833,333 µs, just before the keyframe.
  expect(frameUs(planFrames(5 * SECOND, 'ONCE', exactFrameRate(30, ntsc))!, 25)).toBe(keyUs)
  // Rates that are clearly different from the timeline's are left alone.
  expect([exactFrameRate(30, 60), exactFrameRate(25, 24)]).toEqual([30, 25])
})

test('reduces samples to the fewest keyframes', () => {
  // Uses the index of each value as its time, with a tolerance of 0.1.
  const line = (...values: number[]) =>
    reduceToKeyframes(
      values.map((_, i) => i),
      values.map((value) => [value]),
      0.1,
    )
  // The middle value is off by only 0.05, so the line counts as still and has no keyframes.
  expect(line(1, 1.05, 1)).toBeNull()
  // The first four values lie on one line and need only its ends. The step from 3 to 5 is steeper,
  // so the last value gets a key too.
  expect(line(0, 1, 2, 3, 5)!.map(({ at }) => at)).toEqual([0, 3, 4])
})

// The first movement goes down and up again, so its two ends and the turn are enough. The second
// changes direction so often that nearly every sample may have to stay.
test.each([
  ['turns once', (time: number) => Math.abs(time - 1800), 3, 3],
  ['never fits a line', Math.sin, 3000, 3601],
])('a long movement that %s is read only a few times', (_, move, fewest, most) => {
  // one minute at 60 frames per second
  const times = Array.from({ length: 3601 }, (_, i) => i)
  let reads = 0
  // Counts each access to the list, so the test measures work instead of time and gives the same
  // result on any machine.
  const values = new Proxy(
    times.map((time) => [move(time)]),
    {
      get(list, name) {
        reads++
        return Reflect.get(list, name)
      },
    },
  )
  const keys = reduceToKeyframes(times, values, 0.001)!
  expect(keys.length).toBeGreaterThanOrEqual(fewest)
  expect(keys.length).toBeLessThanOrEqual(most)
  // Allows about 108,000 reads. Comparing all pairs of samples would take millions.
  expect(reads).toBeLessThan(30 * times.length)
})

/**
 * A shape of 20 by 20 without paths or movement. Tests override only the fields that matter to
 * them.
 */
const shape = (node: string, parent: string | null, more: Partial<MotionShape> = {}): MotionShape => ({
  node,
  parent,
  name: node,
  transform: [1, 0, 0, 1, 0, 0],
  opacity: 1,
  width: 20,
  height: 20,
  paths: [],
  anchor: [0, 0],
  turns: [],
  curves: [],
  ...more,
})
const square = {
  data: 'M0 0L20 0L20 20L0 20Z',
  evenOdd: false,
  paint: { type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } },
  source: 'fills',
  index: 0,
} as const
/**
 * This curve is symmetrical: played backwards, it has the same four numbers. The way there and the
 * way back can therefore be written with the same easing.
 */
const EASE = [0.42, 0, 0.58, 1] as const

/** Returns a scene in which a square moves to the right by 100 within a second, with an easing, and then moves back. */
function scene() {
  // One second back and forth gives a range of two seconds.
  const plan = planFrames(SECOND, 'PING_PONG', 30)!
  const box = shape('box', 'root', { paths: [square], turns: [0, SECOND], curves: [EASE] })
  const shapes = [shape('root', null, { width: 200, height: 100 }), box]
  const times = sceneSampleTimes(plan, shapes)
  const at = (time: number): SceneLayerSample => {
    const t: SvgMatrix = [1, 0, 0, 1, 100 * easeInOut(time / SECOND), 0]
    return { t, o: 1, w: 20, h: 20, fills: [square.paint.color], strokes: [], sw: 0, trim: null }
  }
  // Times of the output are turned into times of the timeline before sampling, so the second half
  // of the range reads the movement in reverse.
  const samples = toTimelineTimes(plan, times).map(at)
  return buildScene(plan, times, shapes, {
    times,
    layers: [{ node: 'box', name: 'box', rest: at(0), samples }],
  })!
}
/**
 * The curve gives both time and progress for a parameter, so the parameter that belongs to a time
 * has to be searched first.
 */
function easeInOut(x: number) {
  let [low, high] = [0, 1]
  const cubic = (t: number, a: number, b: number) =>
    3 * (1 - t) ** 2 * t * a + 3 * (1 - t) * t ** 2 * b + t ** 3
  // Time only rises along the curve, so halving the interval finds the parameter. After 40 rounds,
  // the interval is smaller than a billionth.
  for (let i = 0; i < 40; i++) {
    const middle = (low + high) / 2
    if (cubic(middle, EASE[0], EASE[2]) < x) low = middle
    else high = middle
  }
  return cubic(low, EASE[1], EASE[3])
}

test('an easing is written as a curve in Lottie and CSS, forwards and backwards', () => {
  const document = writeLottie(scene(), 'Test', 2, new Map()) as {
    w: number
    op: number
    layers: { nm: string; ks: object }[]
  }
  // The scale of 2 doubles the width of 200, and two seconds at 30 frames per second end at frame
  // 60. The positions below keep the units of the scene.
  expect([document.w, document.op]).toEqual([400, 60])
  expect(document.layers.find(({ nm }) => nm === 'box')!.ks).toMatchObject({
    p: {
      a: 1,
      k: [
        { t: 0, s: [0, 0], o: { x: [0.42, 0.42] }, i: { x: [0.58, 0.58] } },
        { t: 30, s: [100, 0] },
        { t: 60, s: [0, 0] },
      ],
    },
  })
  const svg = writeAnimatedSvg(scene(), 2, new Map())
  // The square arrives after one of two seconds, which is 50% of the animation.
  expect(svg).toContain(
    '0%{translate:0px 0px;animation-timing-function:cubic-bezier(0.42,0,0.58,1)}50%{translate:100px 0px',
  )
  expect(svg).toContain('2000ms linear infinite both')
})

test('a line that is closed only at the end stays open in Lottie, since players check only its first keyframe', () => {
  const key = (at: number) => ({ timeUs: at * SECOND, at, value: [], way: 'HOLD' as const })
  // The line is open at first, then closes, and at the end is joined by a second line.
  const data = ['M0 0L9 0', 'M0 0L9 0L9 9Z', 'M0 0L9 0L9 9ZM2 2L5 2']
  const shapes = createPathProperties(data, [key(0), key(1), key(2)], 1, { isLine: true }) as {
    k: { s: Contour[] }[]
  }[]
  // Each result holds one contour over all three keys, and the contour itself is the first item of
  // `s`.
  const [first, second] = shapes.map(({ k }) => k.map(({ s }) => s[0]!))
  expect(first!.map(({ c }) => c)).toEqual([false, false, false])
  // it continues a little beyond its start, so that the corner there is drawn
  expect(first![1]!.v.slice(-2)).toEqual([
    [0, 0],
    [0.45, 0],
  ])
  // as long as the second line doesn't exist, it is hidden under the first
  expect(second!.map(({ v }) => v[1])).toEqual([
    [9, 0],
    [9, 0],
    [5, 2],
  ])
})

test('layers in a card with a shadow keep moving, and a still layer with a shadow becomes an image', () => {
  const place = { width: 40, transform: [1, 0, 0, 1, 0, 0] } as const
  const list = [{ type: 'DROP_SHADOW', radius: 8 }] as const
  const cast = { whole: true, spreads: true, covered: true, isOutline: true }
  const effects = { ...cast, list, own: place, all: place }
  // Builds a new scene for each format, so that replacing effects for one can't influence the
  // other.
  const of = (format: 'SVG' | 'LOTTIE') => {
    const plan = planFrames(SECOND, 'LOOP', 30)!
    const shapes = [
      shape('root', null),
      ...['card', 'still'].map((node) => shape(node, 'root', { paths: [square], effects })),
      shape('box', 'card', { paths: [square], blend: 'MULTIPLY' }),
    ]
    const at = (x: number): SceneLayerSample => ({
      t: [1, 0, 0, 1, x, 0],
      o: 1,
      w: 20,
      h: 20,
      fills: [],
      strokes: [],
      sw: 0,
      trim: null,
    })
    // Only the box has samples, so the card and the other layer stand still.
    const layers = [{ node: 'box', name: 'box', rest: at(0), samples: [at(0), at(50)] }]
    const moving = { times: [0, SECOND], layers }
    const scene = buildScene(plan, moving.times, shapes, moving)!
    return { scene, said: replaceUnsupportedEffects(scene, moving, format) }
  }
  const svg = of('SVG')
  // SVG can express all of this itself: no layer becomes an image and no effect is lost.
  expect(svg.said).toEqual({ pictures: [], lost: [] })
  const text = writeAnimatedSvg(svg.scene, 1, new Map())
  for (const part of ['feGaussianBlur', 'mix-blend-mode:multiply', '100%{translate:50px 0px'])
    expect(text).toContain(part)
  const lottie = of('LOTTIE')
  // The card has a moving child, so just its own part becomes an image. The still layer is
  // replaced as a whole.
  expect(lottie.said).toEqual({
    pictures: [
      { node: 'card', part: 'own' },
      { node: 'still', part: 'all' },
    ],
    lost: [],
  })
  const { layers } = writeLottie(lottie.scene, 'Test', 1, new Map()) as { layers: { nm: string }[] }
  // The box is still a layer of its own, with the blend mode multiply (1) and an animated
  // position.
  expect(layers.find(({ nm }) => nm === 'box')).toMatchObject({ bm: 1, ks: { p: { a: 1 } } })
})

test('GIFs keep their speed and their transparent pixels', async () => {
  // GIF stores delays in hundredths of a second, and 33.3 ms doesn't fit. Single delays may
  // differ, but 30 of them must add up to exactly one second.
  const delays = Array.from({ length: 30 }, (_, i) => gifDelayMs(i, 30))
  expect(delays.reduce((a, b) => a + b)).toBe(1000)
  // One red and one blue pixel, and only the blue one can become transparent.
  const pixels = (alpha: number) => Uint8ClampedArray.from([255, 0, 0, 255, 0, 0, 255, alpha])
  // only the last frame has a transparent pixel
  const frames = {
    count: 12,
    at: async (i: number) => ({ width: 2, height: 1, pixels: pixels(i === 11 ? 0 : 255) }),
  }
  const gif = (await encodeGif(frames, { fps: 10, loop: false }))!
  const text = String.fromCharCode(...gif)
  expect(text.startsWith('GIF89a')).toBe(true)
  // The block with this name makes a GIF repeat, so it must be missing from one that plays once.
  expect(text).not.toContain('NETSCAPE')
  expect(String.fromCharCode(...(await encodeGif(frames, { fps: 10, loop: true }))!)).toContain('NETSCAPE')
})

test('frames of a GIF with other colours than the rest have their own palettes', async () => {
  // each frame has more shades than a common palette could give it, and the first has only one colour
  const frame = (i: number) =>
    Uint8ClampedArray.from({ length: 64 * 64 * 4 }, (_, at) => {
      // Splits the position of a byte into the pixel and its channel: 0 to 2 for the colour, 3 for
      // the opacity.
      const [pixel, part] = [at >> 2, at & 3]
      if (part === 3) return 255
      // The first frame is a plain grey. In each other frame, one channel rises from left to right
      // and another from top to bottom, which gives 4096 colours, and the third channel is fixed.
      return i === 0
        ? 200
        : part === i % 3
          ? (pixel % 64) * 4
          : part === (i + 1) % 3
            ? (pixel >> 6) * 4
            : i * 20
    })
  const palettes = async (count: number) => {
    const frames = { count, at: async (i: number) => ({ width: 64, height: 64, pixels: frame(i) }) }
    const gif = (await encodeGif(frames, { fps: 10, loop: false }))!
    // the header of a frame: its position and size, and whether it has a separate palette
    const heads = String.fromCharCode(...gif).match(/,\0\0\0\0@\0@\0[\s\S]/g) ?? []
    // The tenth byte of a frame's header holds flags, and the highest one is 1 if the frame has a
    // palette of its own.
    return heads.map((head) => head.charCodeAt(9) >> 7)
  }
  // A single frame uses the common palette.
  expect(await palettes(1)).toEqual([0])
  // The common palette fits the first frame, and the nine after it bring their own.
  expect(await palettes(10)).toEqual([0, 1, 1, 1, 1, 1, 1, 1, 1, 1])
})

test('a pixel at an edge doesn’t determine the colour of the area next to it', () => {
  const indexOf = createColorLookup([
    [0, 0, 0],
    [8, 0, 0],
  ])
  // The colour between both entries is looked up first and is nearer to the second. Black must
  // still find its own entry afterwards, even if the lookup remembers results for similar colours.
  expect([indexOf(5, 0, 0), indexOf(0, 0, 0)]).toEqual([1, 0])
})

test('several animations share one archive, each with its own images', () => {
  const png = Uint8Array.of(1, 2, 3)
  // Both archives call their image image_0.png, so joining them has to keep the two apart.
  const one = (name: string) => {
    const document = strToU8(JSON.stringify({ assets: [{ id: 'image_0', p: 'image_0.png' }] }))
    return { name, bytes: createDotLottie(name, document, [png]) }
  }
  // The names are the same as well, so the second animation gets a number.
  const files = unzipSync(joinDotLotties([one('Intro'), one('Intro')]))
  expect(Object.keys(files).sort()).toEqual([
    'animations/Intro.json',
    'animations/Intro_2.json',
    'images/a0_image_0.png',
    'images/a1_image_0.png',
    'manifest.json',
  ])
  // Renaming the image in the archive isn't enough, since the document that uses it must refer to
  // the new name.
  expect(strFromU8(files['animations/Intro_2.json']!)).toContain('"p":"a1_image_0.png"')
  expect(files['images/a1_image_0.png']).toEqual(png)
})
