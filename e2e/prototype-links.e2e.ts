import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'
import { CloudProcess } from './people.ts'

// A designer sends a prototype, and a client without an account looks at it. Each test begins where the one before ended.

const cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
let browser: Browser
let ada: Page
let client: Page
let link = ''

type Player = { __quorixPresent?: Engine }
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const person = async () =>
  (
    await browser.newContext({
      viewport: { width: 1000, height: 700 },
      permissions: ['clipboard-read', 'clipboard-write'],
    })
  ).newPage()
const copied = (page: Page) => page.evaluate(() => navigator.clipboard.readText())

/** With `MIRELO_SHOTS` naming a folder, screens are kept there to be looked at. */
async function shot(page: Page, name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await page.screenshot({ path: join(folder, `${name}.png`) })
}

/** The screen on show; null while nothing plays. */
const screen = (page: Page) =>
  page
    .evaluate(() => {
      const player = (window as Player).__quorixPresent
      const ref = player?.presentState({ peek: true })?.screen
      return ref ? (player!.readNode(ref)?.name ?? null) : null
    })
    .catch(() => null)
const shows = (page: Page, name: string) => expect.poll(() => screen(page), { timeout: 20_000 }).toBe(name)

/** How many numbers of the screen on show differ from its export. */
const differing = (page: Page) =>
  page.evaluate(() => {
    const engine = (window as Player).__quorixPresent!
    const canvas = engine.canvas!
    const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!
    context.drawImage(canvas, 0, 0)
    const exported = engine.exportNodes([engine.presentState({ peek: true })!.screen!], {
      imageType: 'PNG',
      constraint: { type: 'CONTENT_SCALE', value: 1 },
    })
    if (exported.status !== 'ok' || !('pixels' in exported)) return -1
    const { width, height, pixels } = exported.pixels
    const [left, top] = [canvas.width - width, canvas.height - height].map((room) => Math.round(room / 2))
    const shown = context.getImageData(left!, top!, width, height).data
    let count = 0
    for (let i = 0; i < shown.length; i++) if (Math.abs(shown[i]! - pixels[i]!) > 12) count++
    return count
  })

beforeAll(async () => {
  await cloud.start()
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  ada = await person()
  await ada.goto(cloud.origin)
  await button(ada, 'Log in with Google').click()
  await ada.getByText('Create an account').click()
  await ada.getByLabel('Name').fill('Ada')
  await ada.getByLabel('Email').fill('ada@example.com')
  await ada.getByLabel('Password').fill('correct horse')
  await ada.keyboard.press('Enter')
  await button(ada, 'New design file').first().click()
  await ada.waitForFunction(() => window.__quorixEditor)
  await ada.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const solid = (r: number, g: number, b: number) => [{ type: 'SOLID' as const, color: { r, g, b, a: 1 } }]
    const draw = (id: number, node: object, parent: string, [x, y, w, h]: number[]) => ({
      type: 'FRAME',
      phase: 'CREATED',
      guid: `77:${id}`,
      parentIndex: { guid: parent, position: String.fromCharCode(33 + id) },
      size: { x: w, y: h },
      transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
      ...node,
    })
    const going = (id: number, to: number) => [
      {
        id: `77:${900 + id}`,
        event: { interactionType: 'ON_CLICK' },
        actions: [
          {
            connectionType: 'INTERNAL_NODE',
            navigationType: 'NAVIGATE',
            transitionNodeID: `77:${to}`,
            transitionType: 'SMART_ANIMATE',
            transitionDuration: 0.3,
            easingType: 'LINEAR',
          },
        ],
      },
    ]
    const first = window.__quorixEditor!.store.page
    engine.runCommand('CREATE_PAGE')
    const second = engine.pages().at(-1)!.guid
    const card = { name: 'Card', fillPaints: solid(0.9, 0.2, 0.2), cornerRadius: 12 }
    const mark = { type: 'ROUNDED_RECTANGLE', name: 'Mark', fillPaints: solid(1, 1, 1) }
    const white = { fillPaints: solid(0.95, 0.97, 1) }
    const nodeChanges = [
      draw(1, { name: 'Cover', ...white }, first, [0, 0, 500, 400]),
      draw(2, { name: 'Here', ...white, prototypeInteractions: going(2, 3) }, second, [0, 0, 500, 400]),
      draw(3, { name: 'There', ...white, prototypeInteractions: going(3, 2) }, second, [600, 0, 500, 400]),
      draw(4, card, '77:2', [20, 60, 120, 160]),
      draw(5, mark, '77:4', [20, 20, 80, 30]),
      draw(6, card, '77:3', [350, 60, 120, 160]),
      draw(7, mark, '77:6', [20, 20, 80, 30]),
    ]
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges: nodeChanges as never }, 'user')
    engine.setCurrentPage(second)
    engine.setSelection(['77:3'])
  })
})
afterAll(async () => {
  await browser?.close()
  await cloud.stop()
})

test('a client without an account plays the screen of the link, while the file is open too', async () => {
  await button(ada, 'Share').click()
  await ada.getByRole('button', { name: /People invited to file/ }).click()
  await ada.getByRole('combobox', { name: 'Who can open the link' }).click()
  await ada.getByRole('option', { name: 'Anyone' }).click()
  await button(ada, 'Save').click()
  await button(ada, 'Copy link').click()
  await button(ada, 'Copied').waitFor()
  await ada.keyboard.press('Escape')

  const opening = ada.context().waitForEvent('page')
  await ada.keyboard.press('Control+Alt+Enter')
  const player = await opening
  await shows(player, 'There')
  await button(player, 'Share prototype').click()
  await player.getByRole('combobox', { name: 'Who can open the prototype' }).click()
  await player.getByRole('option', { name: 'Anyone with the link' }).click()
  await button(player, 'Copy link').click()
  await button(player, 'Copied').waitFor()
  link = await copied(player)
  await shot(player, 'proto-share')
  const address = player.url()

  client = await person()
  await client.addInitScript(() => {
    window.open = () => null
  })
  await client.goto(link)
  await shows(client, 'There')
  await ada.evaluate(() => window.__quorixEditor!.engine.setProps(['77:3'], { name: 'Drawn since' }))
  await shows(client, 'Drawn since')
  await shot(client, 'proto-client')

  // whatever of it is copied, others see the same
  await button(client, 'Copy link').click()
  await expect.poll(() => copied(client)).toContain('m=proto')
  for (const way of [await copied(client), client.url(), address]) {
    const other = await person()
    await other.goto(way)
    await shows(other, 'Drawn since')
    await other.context().close()
  }
  await player.close()
})

test('at rest each screen is what was drawn, however slow the frames come', async () => {
  await client.evaluate(() => {
    const engine = (window as Player).__quorixPresent!
    engine.presentSetOptions({ scale: 'ACTUAL' })
    const keepBusy = () => {
      for (const end = performance.now() + 60; performance.now() < end; );
      requestAnimationFrame(keepBusy)
    }
    keepBusy()
  })
  const visit = async (name: string) => {
    await client.mouse.click(500, 600 - 100)
    await shows(client, name)
    await client.waitForTimeout(900)
    expect(await differing(client)).toBeLessThan(200)
  }
  for (let i = 0; i < 5; i++) {
    await visit('Here')
    await visit('Drawn since')
  }
  await button(client, 'Restart').click()
  await client.waitForTimeout(500)
  await visit('Here')
})

test('a guest who logs in to send a comment finds their words, and isn’t asked for the password again', async () => {
  await button(ada, 'Share').click()
  await ada.getByRole('button', { name: /Anyone/ }).click()
  await ada.getByRole('switch', { name: 'Require a password' }).click()
  await ada.getByRole('textbox', { name: /password/i }).fill('open sesame')
  await button(ada, 'Save').click()
  await ada.getByRole('switch', { name: 'Require a password' }).waitFor({ state: 'detached' })
  await ada.keyboard.press('Escape')
  const guest = await person()
  await guest.goto(link.replace('m=proto', ''))
  const password = guest.getByRole('textbox', { name: 'Password' })
  await password.fill('open sesame')
  await button(guest, 'Continue').click()
  await guest.waitForFunction(() => window.__quorixEditor)
  await guest.keyboard.press('c')
  await guest.mouse.click(500, 300)
  const field = guest.getByRole('textbox', { name: 'Add a comment' })
  await field.pressSequentially('A little larger?')
  await field.press('Enter')
  await shot(guest, 'comment-guest')
  const card = guest.getByRole('dialog', { name: 'New comment' })
  await card.getByRole('button', { name: 'Log in' }).click()
  await guest.getByText('Create an account').click()
  await guest.getByLabel('Name').fill('Ben')
  await guest.getByLabel('Email').fill('ben@example.com')
  await guest.getByLabel('Password').fill('correct horse')
  await guest.keyboard.press('Enter')
  await field.filter({ hasText: 'A little larger?' }).waitFor()
  await shot(guest, 'comment-back')
  expect(await password.count()).toBe(0)
  await field.press('Enter')
  await guest.getByText('You will be notified about replies').waitFor()
  await guest.context().close()
})

test('a client whose file is closed goes on with the prototype alone', async () => {
  const viewer = await person()
  await viewer.goto(link.replace('m=proto', ''))
  await viewer.getByRole('textbox', { name: 'Password' }).fill('open sesame')
  await button(viewer, 'Continue').click()
  await viewer.waitForFunction(() => window.__quorixEditor)
  await button(ada, 'Share').click()
  await ada.getByRole('button', { name: /People invited to file|Anyone/ }).click()
  await ada.getByRole('combobox', { name: 'Who can open the link' }).click()
  await ada.getByRole('option', { name: /invited/i }).click()
  await button(ada, 'Save').click()
  await shows(viewer, 'Drawn since')
  expect(await viewer.getByRole('toolbar').count()).toBe(0)
  await shot(viewer, 'proto-closed')
})
