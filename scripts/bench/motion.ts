// Measures animations: moving the canvas to another point in time, drawing a frame in memory, and exporting a whole
// video in a browser.
import { chromium } from 'playwright-core'
import { createAnimatedScene, SCENE } from '../../e2e/animated-scene.ts'
import { launchWebBuild } from '../../e2e/browser.ts'
import { createPanelControls } from '../../e2e/panel.ts'
import { documentOf, layer, testEngine } from '../../engine/fixture.ts'
import { startPaintingInNode } from '../../engine/look/fixture.ts'
import { buildAll } from '../build.mjs'
import { buildAndServePage } from './_served-page.ts'

/**
 * Each layer is animated in two fields, so half as many layers as tracks are needed: 150 layers
 * with TRANSLATION_X and OPACITY give 300 tracks.
 */
const TRACKS = 300
const SECOND = 1_000_000
const RATE = 30

const kit = await startPaintingInNode()
const show = (name: string, value: number, unit: string) =>
  console.log(`motion.${name}`, Number(value.toPrecision(3)), unit)
/**
 * Run `i` gets the time of frame `i` in microseconds, rounded to a whole number: 0, 33333, 66667.
 * No two runs of a measurement get the same time.
 */
const medianFrameTime = (times: number, run: (time: number) => void): number => {
  const all = Array.from({ length: times }, (_, i) => {
    const start = performance.now()
    run(Math.round((i * SECOND) / RATE))
    return performance.now() - start
  })
  return all.sort((a, b) => a - b)[times >> 1]!
}

/**
 * Places the layers in a grid of 20 columns: layer 149 is in column 9 of row 7, at x 810 and y
 * 420. The last column starts at 1710, so a layer 60 wide stays within the frame's 1920 even 100
 * further right.
 */
const place = (i: number) => ({
  m00: 1,
  m01: 0,
  m02: (i % 20) * 90,
  m10: 0,
  m11: 1,
  m12: 60 * Math.floor(i / 20),
})
const moving = Array.from({ length: TRACKS / 2 }, (_, i) => `1:${i + 10}`)
const design = layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 1920, y: 1080 } })
/**
 * The character repeats after 90 layers. The index behind it keeps the strings distinct: layer 0
 * gets `!0`, layer 90 gets `!90`.
 */
const layers = moving.map((id, i) =>
  layer(id, '1:1', String.fromCharCode(33 + (i % 90)) + i, { size: { x: 60, y: 40 }, transform: place(i) }),
)
const engine = testEngine(documentOf(design, ...layers), 1, kit)
// The keyframes are 5 seconds apart, and 60 frames reach only 1.97 seconds, so the frames measured
// below stay before the last keyframe.
for (const [field, from, to] of [
  ['TRANSLATION_X', 0, 100],
  ['OPACITY', 0, 1],
] as const)
  for (const [timeUs, value] of [
    [0, from],
    [5 * SECOND, to],
  ])
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: moving, field, timeUs, value })

show(
  'pose',
  medianFrameTime(60, (timeUs) => {
    engine.setMotion({ on: true, root: '1:1', timeUs, autoKeyframe: false })
    engine.it.updateDerivedState()
  }),
  `ms to show another time of ${TRACKS} tracks`,
)
// This has to run before `frame1080`, or it would no longer measure the first rendered frame. With
// one run, the median is simply that run's time.
show(
  'twin',
  medianFrameTime(1, () => engine.motionRenderFrame('1:1', 0, 1, { allowPending: true, film: true })),
  'ms for the first frame',
)
show(
  'frame1080',
  medianFrameTime(30, (time) => engine.motionRenderFrame('1:1', time, 1, { allowPending: true, film: true })),
  'ms a frame of 1920 by 1080 in memory',
)
// One call asks for 150 times, 1 ms apart, and ignores the time passed to the run. The division
// gives the cost of a single time.
show(
  'samples',
  medianFrameTime(5, () =>
    engine.motionSamples(
      '1:1',
      moving.map((_, i) => i * 1000),
    ),
  ) / moving.length,
  'ms a time',
)

const server = await buildAndServePage('_play-page.ts', {})
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
try {
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 } })
  page.on('pageerror', (error) => console.error(error))
  await page.goto(server.address)
  await page.waitForFunction('window.play')
  const times: Record<string, number> = await page.evaluate('window.play()')
  // Compares with the faster of the other two, so a ratio below 1 means that `own` beats both.
  show('play', times.own! / Math.min(times.konva!, times.pixi!), 'ratio')
  for (const [name, time] of Object.entries(times))
    show(`play.${name}`, time, 'ms a frame of 500 moving rectangles')
} finally {
  await browser.close()
  await server.stop()
}

await buildAll()
const web = await launchWebBuild()
try {
  const page = await web.open('editor&doc=motion')
  await page.waitForSelector('.design-panel')
  await createAnimatedScene(createPanelControls(page, page), page)
  await page.locator('.ds-toolbar [aria-label="Motion"]').click()
  const size = page.getByRole('textbox', { name: 'Animation size', exact: true })
  await size.fill('4x')
  await size.press('Enter')
  const start = performance.now()
  // Start listening before the click, or a quick download could be missed. It is awaited only
  // after the click, for at most 5 minutes.
  const done = page.waitForEvent('download', { timeout: 300_000 })
  await page.getByRole('button', { name: 'Export Scene', exact: true }).first().click()
  await done
  // Five seconds at 30 frames a second are 150 frames. If the export takes 10 seconds, that is 15
  // frames a second, and 30 / 15 prints 2: twice the playing time.
  const perSecond = (5 * RATE * 1000) / (performance.now() - start)
  show(
    'export',
    RATE / perSecond,
    `of the time that ${SCENE} takes at 1920 by 1080 and ${RATE} frames a second (goal 1)`,
  )
} finally {
  await web.stop()
}
