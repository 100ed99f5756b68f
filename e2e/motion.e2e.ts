import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { type EditorControls, openEditor, switchToTab } from './editor.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'

let app: Application
afterEach(() => app?.stop())

const FRAME = '9:1'
const TITLE = '9:2'
const CARD = '9:3'
const BADGE = '8:1'
const INSTANCES = ['9:4', '9:5']
const SECOND = 1_000_000

const inFrame = (position: string) => ({ parentIndex: { guid: FRAME, position } })
const instance = (position: string) => ({
  ...inFrame(position),
  type: 'INSTANCE',
  symbolData: { symbolID: BADGE },
  size: { x: 60, y: 40 },
  fillPaints: undefined,
})
const LAYERS = [
  createLayerRecord(FRAME, 'a', 0, 0, { type: 'FRAME', size: { x: 400, y: 240 }, name: 'Scene' }),
  createLayerRecord(TITLE, 'a', 30, 30, {
    ...inFrame('a'),
    type: 'TEXT',
    name: 'Title',
    size: { x: 260, y: 40 },
    fontSize: 32,
    textData: { characters: 'Office affairs' },
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
  }),
  createLayerRecord(CARD, 'b', 40, 110, { ...inFrame('b'), name: 'Card' }),
  createLayerRecord(INSTANCES[0]!, 'c', 180, 110, instance('c')),
  createLayerRecord(INSTANCES[1]!, 'd', 280, 110, instance('d')),
  createLayerRecord(BADGE, 'b', 0, 400, {
    type: 'SYMBOL',
    size: { x: 60, y: 40 },
    name: 'Badge',
    fillPaints: [],
  }),
  createLayerRecord('8:2', 'a', 0, 10, {
    parentIndex: { guid: BADGE, position: 'a' },
    size: { x: 20, y: 20 },
  }),
]

/** Returns the canvas's pixels around the frame at a time of its timeline, as a string. */
const canvasPixelsAt = ({ page }: EditorControls, timeUs: number) =>
  page.evaluate(
    async ([time, frame]) => {
      const { engine, canvas } = window.__quorixEditor!
      engine.setSelection([])
      engine.setMotion({ on: true, root: frame, timeUs: time, autoKeyframe: false })
      engine.setCamera({ x: 320, y: 40, zoom: 1 })
      do {
        await new Promise((done) => setTimeout(done, 100))
        engine.frameNow()
      } while (engine.stats().unfinished)
      const copy = Object.assign(document.createElement('canvas'), { width: 400, height: 240 })
      const context = copy.getContext('2d')!
      context.drawImage(canvas!, -320, -40)
      const digest = await crypto.subtle.digest('SHA-1', context.getImageData(0, 0, 400, 240).data)
      return [...new Uint8Array(digest)].join()
    },
    [timeUs, FRAME] as const,
  )

test('a design is animated and plays the same after reopening, and each undo reverts one edit', async () => {
  app = await startApplication()
  let editor = await openEditor(app, 'Moving')
  const { page } = editor
  await page.waitForSelector('.design-panel')
  const hands = createPanelControls(page, app.window)
  const { keyboard, mouse } = app.window
  await hands.make(LAYERS, [TITLE])
  const undoLabel = () => page.evaluate(() => window.__quorixEditor!.engine.undoState().undoLabel)
  const motion = () => page.evaluate(() => window.__quorixEditor!.ui.get().motion!)
  const rows = (name: string) => page.locator('.timeline-row', { hasText: name })

  await page.locator('.ds-toolbar [aria-label="Motion"]').click()
  await page.waitForSelector('.timeline')

  // pointing at an animation style previews it, which must not change the document
  const steps = await undoLabel()
  await page.evaluate(() => {
    const heard = ((window as unknown as { heard: string[] }).heard = [] as string[])
    window.__quorixEditor!.engine.on('DOCUMENT_CHANGED', ({ label }) => void heard.push(label ?? ''))
  })
  const heard = () => page.evaluate(() => (window as unknown as { heard: string[] }).heard)
  await hands.button('Animation styles').click()
  for (const name of ['Fade in', 'Spin in', 'Slide in'])
    await page.getByRole('menuitem', { name, exact: true }).hover()
  await expect.poll(() => rows('Opacity').count()).toBe(1)
  expect([await undoLabel(), await heard()]).toEqual([steps, []])
  await page.getByRole('menuitem', { name: 'Slide in', exact: true }).click()
  await expect.poll(heard).toEqual(['Apply animation style'])
  expect(await page.locator('.motion-clip').count()).toBe(2)

  // create three keyframes by changing the fill at three times
  await hands.select([CARD])
  await page.getByRole('button', { name: 'Auto-keyframe' }).click()
  const time = page.getByRole('textbox', { name: 'Playhead' })
  for (const [at, color] of [
    ['0', 'FF0000'],
    ['500', '00FF00'],
    ['1s', '0000FF'],
  ] as const) {
    await time.fill(at)
    await keyboard.press('Enter')
    await hands.type('Fill', color)
  }
  await expect.poll(() => rows('Fill').locator('.timeline-diamond').count()).toBe(3)
  await page.getByRole('button', { name: 'Auto-keyframe' }).click()

  // dragging the middle keyframe is one undo step
  const key = rows('Fill').locator('.timeline-diamond').nth(1)
  const box = (await key.boundingBox())!
  await mouse.move(box.x + 8, box.y + 12)
  await mouse.down()
  await mouse.move(box.x + 58, box.y + 12, { steps: 8 })
  await mouse.up()
  expect(await undoLabel()).toBe('Move keyframes')
  expect((await motion()).selectedKeyframes).toHaveLength(1)
  await keyboard.press('Control+z')
  await expect.poll(async () => Math.round((await key.boundingBox())!.x)).toBe(Math.round(box.x))

  // dragging a layer during playback creates one keyframe and stops the playback
  await page.evaluate((card) => {
    const { engine } = window.__quorixEditor!
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
      nodes: [card],
      field: 'TRANSLATION_XY',
      timeUs: 0,
      value: { x: 0, y: 0 },
    })
    engine.setCamera({ x: 320, y: 40, zoom: 1 })
  }, CARD)
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  await expect.poll(async () => (await motion()).playing).toBe(true)
  const canvas = (await page.locator('body').boundingBox())!
  const [left, top] = [canvas.x + 320 + 60, canvas.y + 40 + 130]
  await mouse.move(left, top)
  await mouse.down()
  for (let i = 1; i <= 8; i++) {
    await mouse.move(left + i * 6, top)
    await page.waitForTimeout(30)
  }
  await mouse.up()
  expect((await motion()).playing).toBe(false)
  await expect.poll(() => rows('Position').locator('.timeline-diamond').count()).toBe(2)
  await hands.undo()
  await hands.undo()
  // move the pointer away from the layers, so that the next screenshots contain no highlighted layer
  await time.hover()

  // animate a component and insert two instances with different offsets
  await page.evaluate(
    ([[first, second], second1]) => {
      const { engine } = window.__quorixEditor!
      for (const [timeUs, value] of [
        [0, 0],
        [second1, 40],
      ])
        engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
          nodes: ['8:2'],
          field: 'TRANSLATION_X',
          timeUs,
          value,
        })
      engine.setSelection([first!])
      engine.runMotionCommand('MOTION_SET_INSTANCE_OFFSET', { node: second, offsetUs: second1 / 2 })
    },
    [INSTANCES, SECOND] as const,
  )
  const times = [0, 0.25 * SECOND, 0.5 * SECOND, SECOND, 5 * SECOND]
  const before: string[] = []
  for (const each of times) before.push(await canvasPixelsAt(editor, each))
  expect(new Set(before).size).toBeGreaterThan(3)

  await editor.waitUntilSaved()
  app = await app.restart()
  editor = await openEditor(app, 'Moving', editor.fileKey)
  await editor.page.waitForSelector('.design-panel')
  await editor.page.locator('.ds-toolbar [aria-label="Motion"]').click()
  const after: string[] = []
  for (const each of times) after.push(await canvasPixelsAt(editor, each))
  expect(after).toEqual(before)
  await switchToTab(app, 'Moving', editor)

  // the timeline also works in Social mode, the mode for social media posts
  const { page: posts } = editor
  await posts.locator('.ds-toolbar [aria-label="Social"]').click()
  await posts.evaluate((card) => window.__quorixEditor!.engine.setSelection([card]), CARD)
  const fill = posts.locator('.timeline-row', { hasText: 'Fill' })
  const diamonds = fill.locator('.timeline-diamond')
  await fill.locator('.timeline-segment').first().click()
  await posts.getByRole('region', { name: 'Easing', exact: true }).waitFor()
  await diamonds.nth(1).click()
  await app.window.keyboard.press('Delete')
  await expect.poll(() => diamonds.count()).toBe(2)
  expect(await posts.evaluate((card) => window.__quorixEditor!.engine.readNode(card) !== null, CARD)).toBe(
    true,
  )
})
