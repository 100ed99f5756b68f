import type { CDPSession, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { setUpWebBuild } from './web.ts'

/** Touch and pen input in the editor. */
const web = setUpWebBuild()
type Point = readonly [x: number, y: number]

async function open(doc: string): Promise<{ page: Page; hand: CDPSession }> {
  const page = await web.open(`editor&doc=${doc}`, { hasTouch: true })
  await page.waitForFunction(() => window.__quorixEditor)
  return { page, hand: await page.context().newCDPSession(page) }
}

const touch = (hand: CDPSession, type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: Point[]) =>
  hand.send('Input.dispatchTouchEvent', { type, touchPoints: points.map(([x, y], id) => ({ x, y, id })) })

/**
 * Moves one or more fingers at the speed of a real swipe. The browser uses the given timestamps, not the time that
 * passes.
 */
async function swipeFingers(hand: CDPSession, ...fingers: (readonly [from: Point, to: Point])[]) {
  let timestamp = Date.now() / 1000
  const at = (part: number) =>
    fingers.map(([[x, y], to], id) => ({ id, x: x + (to[0] - x) * part, y: y + (to[1] - y) * part }))
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: ReturnType<typeof at>) =>
    hand.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: (timestamp += 0.008) })
  for (let n = 1; n <= fingers.length; n++) await send('touchStart', at(0).slice(0, n))
  for (let i = 1; i <= 8; i++) await send('touchMove', at(i / 8))
  await send('touchEnd', [])
}

const drawn = (page: Page) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const paths = engine.readNodes([store.page], { subtree: true }).filter(({ type }) => type === 'VECTOR')
    return {
      paths: paths.map(({ size }) => Math.round(size!.x * store.camera.zoom)),
      camera: engine.getCamera(),
    }
  })

test('a pen stroke isn’t disturbed by touches of the hand', async () => {
  const { page, hand } = await open('empty')
  await page.mouse.click(700, 300)
  await page.keyboard.press('Shift+P')
  const before = await drawn(page)
  const pen = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number) =>
    hand.send('Input.dispatchMouseEvent', {
      type,
      x,
      y: 300,
      button: 'left',
      buttons: type === 'mouseReleased' ? 0 : 1,
      clickCount: 1,
      pointerType: 'pen',
    })
  for (const rest of ['before', 'during'] as const) {
    if (rest === 'before') await touch(hand, 'touchStart', [600, 500])
    await pen('mousePressed', 500)
    await pen('mouseMoved', 550)
    if (rest === 'during') await touch(hand, 'touchStart', [600, 500])
    await touch(hand, 'touchMove', [620, 520])
    await touch(hand, 'touchMove', [620, 520], [700, 560])
    await touch(hand, 'touchMove', [640, 540], [760, 580])
    await pen('mouseMoved', 650)
    if (rest === 'during') await touch(hand, 'touchEnd')
    await pen('mouseMoved', 700)
    await pen('mouseReleased', 700)
    if (rest === 'before') await touch(hand, 'touchEnd')
  }
  const after = await drawn(page)
  expect(after).toEqual({ camera: before.camera, paths: [200, 200] })
  // without a pen on the screen, a single finger draws again
  await swipeFingers(hand, [
    [500, 400],
    [600, 400],
  ])
  expect((await drawn(page)).paths).toHaveLength(3)
})

test('touch works again after a pen was lifted outside the canvas', async () => {
  const { page, hand } = await open('empty')
  await page.mouse.click(700, 300)
  await page.evaluate(() => window.__quorixEditor!.setTool('COMMENT'))
  const pen = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number) =>
    hand.send('Input.dispatchMouseEvent', {
      type,
      x,
      y: 300,
      button: 'left',
      buttons: type === 'mouseReleased' ? 0 : 1,
      clickCount: 1,
      pointerType: 'pen',
    })
  await pen('mousePressed', 900)
  await pen('mouseMoved', 1150)
  await pen('mouseReleased', 1150)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Shift+P')
  await swipeFingers(hand, [
    [500, 400],
    [600, 400],
  ])
  expect((await drawn(page)).paths).toEqual([100])
})

test('a tap works right after a quick swipe', async () => {
  const { page, hand } = await open('empty')
  await page.mouse.click(700, 300)
  await page.keyboard.press('Shift+P')
  await swipeFingers(hand, [
    [500, 300],
    [800, 500],
  ])
  const tab = page.getByRole('tab', { name: 'Prototype' })
  const { x, y, width, height } = (await tab.boundingBox())!
  await touch(hand, 'touchStart', [x + width / 2, y + height / 2])
  await touch(hand, 'touchEnd')
  await expect.poll(() => tab.getAttribute('aria-selected')).toBe('true')
})

test('a finger scrolls the layer list without selecting, and selects with a tap', async () => {
  const { page, hand } = await open('sample')
  const rows = page.locator('[data-ds=LayerRow]')
  await rows.first().waitFor()
  const selected = () => page.evaluate(() => window.__quorixEditor!.selection)
  await page.setViewportSize({ width: 1280, height: 400 })
  await rows.nth(0).click()
  const before = await selected()
  const { x, y } = (await rows.nth(3).boundingBox())!
  await swipeFingers(hand, [
    [x + 60, y + 10],
    [x + 60, y - 60],
  ])
  expect(await selected()).toEqual(before)
  const next = (await rows.nth(2).boundingBox())!
  await touch(hand, 'touchStart', [next.x + 60, next.y + 10])
  await touch(hand, 'touchEnd')
  await expect.poll(selected).not.toEqual(before)
})

test('a pinch on a panel doesn’t zoom the page', async () => {
  const { page, hand } = await open('sample')
  for (const x of [150, 1150])
    await swipeFingers(
      hand,
      [
        [x, 300],
        [x, 200],
      ],
      [
        [x, 360],
        [x, 460],
      ],
    )
  await page.waitForTimeout(300)
  expect(await page.evaluate(() => visualViewport!.scale)).toBe(1)
})
