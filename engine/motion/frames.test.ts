/*
 * Checks that one animated design looks the same in each form it leaves the engine: shapes with
 * samples, animated SVG text, rendered pixels and recorded drawing commands. Every test builds its
 * own engine with scene(), often edits it through setProps or more keyframes, and then compares
 * the output with numbers that follow from the layer sizes and keyframes there. Exports draw from
 * a copy of the document that is tied to a run number, so the later tests use these numbers to
 * decide whether an edit may show up. Changing a position, size or keyframe in scene() therefore
 * shifts the expected values in several tests.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test, vi } from 'vitest'
import { writeAnimatedSvg } from '../../src/shared/export/animated/animated-svg.ts'
import { buildScene } from '../../src/shared/export/animated/scene.ts'
import { planFrames } from '../../src/shared/export/animated/settings.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { paintRecordedFrame } from '../export/recording.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { startPaintingInNode } from '../look/fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  // Each scene() hands this kit to its engine, so it has to be loaded before the first test
  // starts.
  kit = await startPaintingInNode()
})

/**
 * Timeline times are in microseconds.
 */
const SECOND = 1_000_000
const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const red = { r: 1, g: 0, b: 0, a: 1 }

/**
 * The frame is 400 by 300 and lies at (700, 20), away from the origin, so a result that wrongly
 * includes the frame's own position is noticed. Layer 1:2 moves and fades in, while 1:3 stays
 * still. Layers in `more` need ids of their own and 1:1 as their parent.
 */
function scene(...more: EngineNodeChange[]) {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 }, transform: at(700, 20) }),
      layer('1:2', '1:1', '!', {
        size: { x: 100, y: 50 },
        transform: at(50, 40),
        fillPaints: [{ type: 'SOLID', color: red }],
      }),
      layer('1:3', '1:1', '"', { transform: at(0, 200) }),
      ...more,
    ),
    1,
    kit,
  )
  // Linear easing keeps the expected values simple: half the time gives half the change.
  const key = (field: unknown, timeUs: number, value: unknown) =>
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
      nodes: ['1:2'],
      field,
      timeUs,
      value,
      easing: 'LINEAR',
    })
  // Translations are added to the layer's own position (50, 40), so it ends at (150, 60) after one
  // second.
  key('TRANSLATION_XY', 0, { x: 0, y: 0 })
  key('TRANSLATION_XY', SECOND, { x: 100, y: 20 })
  key('OPACITY', 0, 0)
  key('OPACITY', SECOND, 1)
  return engine
}

test('a design is exported as shapes without animation, and samples of the moving layers at given times', () => {
  const engine = scene()
  const shapes = engine.motionShapes('1:1')!
  expect(shapes.map(({ node, parent }) => [node, parent])).toEqual([
    ['1:1', null],
    ['1:2', '1:1'],
    ['1:3', '1:1'],
  ])
  // The root has no offset although the frame lies at (700, 20), because shapes are placed
  // relative to the design.
  expect(shapes[0]).toMatchObject({ transform: [1, 0, 0, 1, 0, 0], width: 400, height: 300 })
  // These are the values at rest. The keyframe at time 0 would give opacity 0.
  expect(shapes[1]).toMatchObject({ transform: [1, 0, 0, 1, 50, 40], opacity: 1 })
  expect(shapes[1]!.paths).toMatchObject([
    { source: 'fills', index: 0, paint: { type: 'SOLID', color: red } },
  ])

  // Only layers that move get samples, so 1:1 and 1:3 are absent. Halfway, x is 50 + 100 / 2 = 100
  // and y is 40 + 20 / 2 = 50.
  const samples = engine.motionSamples('1:1', [0, SECOND / 2, SECOND])!
  expect(samples.layers.map(({ node }) => node)).toEqual(['1:2'])
  expect(samples.layers[0]!.samples.map(({ t, o }) => [t[4], t[5], o])).toEqual([
    [50, 40, 0],
    [100, 50, 0.5],
    [150, 60, 1],
  ])
})

test.each([
  ['wherever it goes', 'TRANSLATION_XY', { x: 9, y: 0 }, true],
  ['as far as a filter can while its shape changes', 'WIDTH', 200, false],
])('a shadow is cut off at the edge of what it shows through, %s', (_, field, value, isCut) => {
  const engine = scene()
  // The fill is half transparent, so the shadow under the layer would be visible through it if
  // nothing cut it off.
  engine.setProps(['1:2'], {
    fillPaints: [{ type: 'SOLID', color: red, opacity: 0.5 }],
    effects: [{ type: 'DROP_SHADOW', radius: 8 }],
  })
  engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: ['1:2'], field, timeUs: SECOND, value })
  const times = [0, SECOND / 2, SECOND]
  const plan = planFrames(SECOND, 'ONCE', 30)!
  const moving = engine.motionSamples('1:1', times)!
  const text = writeAnimatedSvg(buildScene(plan, times, engine.motionShapes('1:1')!, moving)!, 1, new Map())
  // Exactly one of the two ways may appear: a clip path if the layer only moves, or a filter that
  // composites with "out" if its width changes.
  expect([text.includes('<clipPath'), text.includes('operator="out"')]).toEqual([isCut, !isCut])
})

test('animated drawings of a Display P3 document have the same colours as its videos', () => {
  const engine = scene()
  const color = { r: 0.9, g: 0.3, b: 0.2, a: 1 }
  const offset = { x: 0, y: 30 }
  // The profile belongs to the document node, and must be set before the drawings are asked for.
  engine.setProps(['0:0'], { documentColorProfile: 'DISPLAY_P3' })
  engine.setProps(['1:2'], {
    fillPaints: [{ type: 'SOLID', color }],
    effects: [{ type: 'DROP_SHADOW', color, offset, radius: 0, visible: true }],
  })
  // A layer without fills has no area, so the shadow is cast by its stroke.
  engine.setProps(['1:3'], {
    fillPaints: [],
    strokePaints: [{ type: 'SOLID', color }],
    strokeWeight: 10,
    effects: [{ type: 'DROP_SHADOW', color, offset: { x: 0, y: -30 }, radius: 0, visible: true }],
  })
  // After one second the moving layer has opacity 1, so its pixels have the plain colour, unmixed
  // with transparency.
  const { width, pixels } = engine.motionRenderFrame('1:1', SECOND, 1)!
  const { paths, effects } = engine.motionShapes('1:1')![1]!
  const [moving] = engine.motionSamples('1:1', [SECOND])!.layers
  // The colour reaches a drawing in three ways, and each has to be converted: the paint of a path,
  // the shadow, and the fills of a sampled layer at rest.
  const told = [
    paths[0]!.paint.type === 'SOLID' && paths[0]!.paint.color,
    effects!.list[0]!.color,
    moving!.rest.fills[0],
  ]
  // Turns shares from 0 to 1 into bytes, so that they can be compared with pixels. Without
  // conversion the colour would be about 230, 77, 51 instead of 249, 59, 33.
  const bytes = told.map((each) => each && [each.r, each.g, each.b].map((share) => Math.round(share * 255)))
  // Points on the layer and on its shadow at that time, and on the other layer's shadow.
  const places = [
    [200, 70],
    [200, 130],
    [50, 175],
  ] as const
  // Pixels are stored row by row with four bytes each, and at scale 1 a design unit is a pixel.
  // Point (200, 70) starts at byte (70 * 400 + 200) * 4 = 112800. Alpha is left out.
  const shown = places.map(([x, y]) => [...pixels.subarray((y * width + x) * 4, (y * width + x) * 4 + 3)])
  expect({ bytes, shown }).toEqual({
    bytes: Array(3).fill([249, 59, 33]),
    shown: Array(3).fill([249, 59, 33]),
  })
})

const line = { strokePaints: [{ type: 'SOLID', color: red }], strokeCap: 'ROUND' } as const
/**
 * Green follows the position, so the gradient runs from red to yellow.
 */
const stops = [0, 1].map((position) => ({ position, color: { ...red, g: position } }))
// Each row has a name, the look of an extra layer, the animated field, its first and last value,
// and pieces of text that the SVG must contain. The trimmed line without dashes must be hidden at
// the start, because a round cap would paint a dot even at length zero. The gradient's end must
// follow the width from 100 to 300.
test.each([
  [
    'a fill that nobody sees at first',
    { fillPaints: [{ type: 'SOLID', color: red, opacity: 0 }] },
    { type: 'INDEXED_ITEM', collection: 'fills', index: 0, opacity: true },
    [0, 1],
    ['100%{fill-opacity:1}'],
  ],
  [
    'a line without any width at first',
    { ...line, strokeAlign: 'CENTER', strokeWeight: 0 },
    'STROKE_WEIGHT',
    [0, 8],
    ['100%{stroke-width:8px}'],
  ],
  [
    'dashes that draw themselves',
    { ...line, type: 'LINE', size: { x: 90, y: 0 }, strokeWeight: 4, dashPattern: [6, 6] },
    'PATH_TRIM_END',
    [0, 1],
    ["0%{d:path('M0 0')", "100%{d:path('M0 0L90 0')"],
  ],
  [
    'no dot of a line that didn’t begin',
    { ...line, type: 'LINE', size: { x: 90, y: 0 }, strokeWeight: 4 },
    'PATH_TRIM_END',
    [0, 1],
    ['0%{stroke-opacity:0}', 'stroke-dasharray="0 2"'],
  ],
  [
    'a gradient as wide as its layer',
    { fillPaints: [{ type: 'GRADIENT_LINEAR', stops }] },
    'WIDTH',
    [100, 300],
    ['x2="100"', 'x2="300"', '100%{fill:url(#'],
  ],
])('files show what the canvas shows: %s', (_, look, field, [first, last], told) => {
  const engine = scene(layer('1:4', '1:1', '#', look as Partial<EngineNodeChange>))
  const key = (timeUs: number, value: unknown) =>
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: ['1:4'], field, timeUs, value, easing: 'LINEAR' })
  // Keys at both ends of the second make the first and last value appear at exactly 0% and 100%.
  key(0, first)
  key(SECOND, last)
  const times = [0, SECOND / 2, SECOND]
  const moving = engine.motionSamples('1:1', times)!
  const film = buildScene(planFrames(SECOND, 'ONCE', 30)!, times, engine.motionShapes('1:1')!, moving)!
  const text = writeAnimatedSvg(film, 1, new Map())
  for (const part of told) expect(text).toContain(part)
})

test('rendering frames doesn’t change the canvas, and later edits don’t appear in a running export', () => {
  const engine = scene()
  const before = engine.readNode('1:2')
  // Takes out the events that building the scene caused, so that the empty list expected below is
  // about sampling alone.
  engine.events()
  engine.motionSamples('1:1', [SECOND / 2])
  expect(engine.readNode('1:2')).toEqual(before)
  // Posing happens in a second engine, so the edited one has no posed layers but counts one twin.
  expect(engine.stats()).toMatchObject({ posed: 0, twins: 1 })
  expect(engine.events()).toEqual([])

  /** Returns the alpha at the layer's first position and at its last one. */
  const look = (timeUs: number, run: number) => {
    // The run number ties the frame to the copy made at the first call with that number.
    const { width, height, pixels } = engine.motionRenderFrame('1:1', timeUs, 1, { run })!
    expect([width, height]).toEqual([400, 300])
    // The points are (60, 50), which only the resting layer covers, and (240, 70), which it covers
    // after one second, when it spans x 150 to 250.
    return [60 + 50 * width, 240 + 70 * width].map((at) => pixels[at * 4 + 3])
  }
  // This first call for run 7 makes its copy, so it has to come before the edit.
  expect(look(SECOND, 7)).toEqual([0, 255])
  engine.setProps(['1:2'], { size: { x: 60, y: 50 } })
  // Without a run number the current document counts, so the new width shows at once.
  expect(engine.motionShapes('1:1')![1]).toMatchObject({ width: 60 })
  // Run 8 starts after the edit. Its layer is 60 wide and ends at x 210, so the point at x 240 is
  // empty.
  expect([look(SECOND, 7), look(SECOND, 8)]).toEqual([
    [0, 255],
    [0, 0],
  ])
})

test('an export keeps its copy of the document while sounds are processed, and releases it at the end', () => {
  // Fake timers must be in place before the engine sets any timer, or advancing the time wouldn't
  // reach it.
  vi.useFakeTimers()
  try {
    const engine = scene()
    const width = () => engine.motionShapes('1:1', 7)![1]!.width
    expect(width()).toBe(100)
    engine.setProps(['1:2'], { size: { x: 60, y: 50 } })
    // A copy without a run is dropped after five seconds without use. A minute shows that a copy
    // with a run has no such limit.
    vi.advanceTimersByTime(60_000)
    expect(width()).toBe(100)
    engine.motionRunEnded(7)
    expect(engine.stats()).toMatchObject({ twins: 0 })
    // Run 7 has no copy any more, so asking again makes a new one from the edited document.
    expect(width()).toBe(60)
    // The call above made another copy, which no timer would remove.
    engine.motionRunEnded(7)
  } finally {
    // Runs even if an expectation fails, so that later tests get real timers.
    vi.useRealTimers()
  }
})

test('a frame reports the images that were missing when it was drawn', () => {
  const engine = scene()
  // Twenty bytes of 9 are the same hash as the text '09' repeated twenty times below.
  const missing = { hash: Array.from({ length: 20 }, () => 9), name: 'photo.png' }
  engine.setProps(['1:3'], { fillPaints: [{ type: 'IMAGE', image: missing, imageScaleMode: 'FILL' }] })
  engine.imageFailed('09'.repeat(20))
  // With `allowPending` the frame is drawn without waiting, and tells what it lacks.
  const frame = engine.motionRenderFrame('1:1', 0, 1, { allowPending: true })
  expect(frame!.lacking).toEqual({ images: 1, texts: 0 })
  engine.setProps(['1:3'], { fillPaints: [] })
  // A complete frame has no such field at all, rather than one with zeros.
  expect(engine.motionRenderFrame('1:1', 0, 1, { allowPending: true })).not.toHaveProperty('lacking')
})

test('a frame recorded for a worker thread looks as the engine draws it; frames with photos aren’t recorded', () => {
  const fill = (type: string, more: object) => [{ type, ...more }]
  const stops = [0, 1].map((position) => ({ position, color: { r: position, g: 0.5, b: 1, a: 1 } }))
  // A pure rotation: 0.8² + 0.6² = 1, so the size stays the same.
  const turned = { m00: 0.8, m01: -0.6, m02: 150, m10: 0.6, m11: 0.8, m12: 90 }
  const engine = scene(
    layer('1:4', '1:1', '#', {
      type: 'TEXT',
      textData: { characters: 'Moving' },
      fontName: { family: 'Inter', style: 'Bold', postscript: '' },
      fontSize: 40,
      transform: at(180, 200),
    }),
    layer('1:5', '1:1', '$', {
      transform: turned,
      fillPaints: fill('GRADIENT_RADIAL', { stops }),
      effects: [{ type: 'DROP_SHADOW', radius: 12, offset: { x: 5, y: 5 }, color: { ...red, a: 0.5 } }],
    }),
    layer('1:6', '1:1', '%', {
      transform: at(100, 60),
      fillPaints: fill('NOISE', { noiseType: 'DUOTONE', color: red, noiseSize: { x: 6, y: 6 } }),
      effects: [{ type: 'BACKGROUND_BLUR', radius: 10 }],
      blendMode: 'MULTIPLY',
    }),
  )
  for (const timeUs of [0, SECOND / 3, SECOND]) {
    // Recordings are made as video frames, on white, so the drawn frame needs `film` as well to be
    // comparable.
    const drawn = engine.motionRenderFrame('1:1', timeUs, 1.5, { film: true, allowPending: true, run: 1 })!
    const painted = paintRecordedFrame(engine.motionRecordFrame('1:1', timeUs, 1.5, 1)!)!
    // 400 * 1.5 and 300 * 1.5 are both even, so the rounding up to even sides for videos adds
    // nothing here.
    expect([painted.width, painted.height]).toEqual([600, 450])
    // Finds the largest difference in any channel of any pixel. One step of 255 is tolerated.
    const most = drawn.pixels.reduce(
      (most, value, i) => Math.max(most, Math.abs(value - painted.pixels[i]!)),
      0,
    )
    expect(most).toBeLessThanOrEqual(1)
  }
  engine.addImageRgba('0'.repeat(39) + 1, 1, 1, Uint8Array.of(255, 255, 255, 255))
  // Nineteen zero bytes and a 1, the same hash as the text of 39 zeros and a 1 above.
  const image = { hash: Array.from({ length: 20 }, (_, i) => Number(i === 19)) }
  engine.setProps(['1:2'], { fillPaints: [{ type: 'IMAGE', image }] })
  // Needs a new run number, because the copy of run 1 was made before the photo was added.
  expect(engine.motionRecordFrame('1:1', SECOND, 1, 2)).toBeNull()
})
