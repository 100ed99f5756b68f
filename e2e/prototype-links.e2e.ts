import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'
import { WAIT_TIMEOUT_MS } from './application.ts'
import { CloudProcess } from './cloud-users.ts'
import { decodePng } from './image-difference.ts'
import {
  createLinkedScreens,
  currentScreenName,
  percentDifferentFromExport,
  slowDownFrames,
} from './prototype-player.ts'

// A designer shares a prototype by link, and a client without an account opens it. Each test continues where the
// previous one ended.

const cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
let browser: Browser
let ada: Page
let client: Page
let link = ''

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const openBrowserPage = async () => {
  const context = await browser.newContext({
    viewport: { width: 1000, height: 700 },
    permissions: ['clipboard-read', 'clipboard-write'],
  })
  context.setDefaultTimeout(WAIT_TIMEOUT_MS)
  return context.newPage()
}
const clipboardText = (page: Page) => page.evaluate(() => navigator.clipboard.readText())

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function shot(page: Page, name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await page.screenshot({ path: join(folder, `${name}.png`) })
}

/** Presses Escape until all dialogs are closed, since a closing dialog may receive the first press. */
const closeDialogs = () =>
  expect
    .poll(async () => {
      await ada.keyboard.press('Escape')
      return ada.locator('.ds-scrim').count()
    })
    .toBe(0)

const waitForScreen = (page: Page, name: string) => expect.poll(() => currentScreenName(page)).toBe(name)

beforeAll(async () => {
  await cloud.start()
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  ada = await openBrowserPage()
  await ada.goto(cloud.origin)
  await button(ada, 'Log in').click()
  await ada.getByText('Create an account').click()
  await ada.getByLabel('Name').fill('Ada')
  await ada.getByLabel('Email').fill('ada@example.com')
  await ada.getByLabel('Password').fill('correct horse')
  await ada.keyboard.press('Enter')
  await button(ada, 'New design file').first().click()
  await ada.waitForFunction(() => window.__quorixEditor)
  // the first page also has a screen, which the link to the second page must not show
  await ada.keyboard.press('f')
  await ada.mouse.move(350, 200)
  await ada.mouse.down()
  await ada.mouse.move(600, 400, { steps: 4 })
  await ada.mouse.up()
  const second = await ada.evaluate(() => {
    const { engine } = window.__quorixEditor!
    engine.runCommand('CREATE_PAGE')
    return engine.pages().at(-1)!.guid
  })
  await createLinkedScreens(ada, second)
  await ada.evaluate((second) => {
    const { engine } = window.__quorixEditor!
    engine.setCurrentPage(second)
    engine.setSelection(['77:3'])
  }, second)
})
afterAll(async () => {
  await browser?.close()
  await cloud.stop()
})

test('a client without an account plays the linked screen while the designer edits the file', async () => {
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
  await waitForScreen(player, 'There')
  await button(player, 'Share prototype').click()
  await player.getByRole('combobox', { name: 'Who can open the prototype' }).click()
  await player.getByRole('option', { name: 'Anyone with the link' }).click()
  await button(player, 'Copy link').click()
  await button(player, 'Copied').waitFor()
  link = await clipboardText(player)
  await shot(player, 'proto-share')
  const address = player.url()

  client = await openBrowserPage()
  await client.addInitScript(() => {
    window.open = () => null
  })
  await client.goto(link)
  await waitForScreen(client, 'There')
  await ada.evaluate(() => window.__quorixEditor!.engine.setProps(['77:3'], { name: 'Drawn since' }))
  await waitForScreen(client, 'Drawn since')
  await shot(client, 'proto-client')

  // all ways to copy the link lead others to the same screen
  await button(client, 'Copy link').click()
  await expect.poll(() => clipboardText(client)).toContain('m=proto')
  for (const way of [await clipboardText(client), client.url(), address]) {
    const other = await openBrowserPage()
    await other.goto(way)
    await waitForScreen(other, 'Drawn since')
    await other.context().close()
  }
  await player.close()
})

test('on a phone a list follows the finger, and a fixed header stays while the page scrolls', async () => {
  await ada.evaluate(() => {
    const solid = (r: number, g: number, b: number) => [{ type: 'SOLID', color: { r, g, b, a: 1 } }]
    const draw = (id: number, parent: string, [x, y, w, h]: number[], fields: object) => ({
      type: 'FRAME',
      phase: 'CREATED',
      guid: `78:${id}`,
      parentIndex: { guid: parent, position: String.fromCharCode(33 + id) },
      size: { x: w, y: h },
      transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
      ...fields,
    })
    const { engine } = window.__quorixEditor!
    const nodeChanges = [
      draw(1, engine.pages().at(-1)!.guid, [5000, 0, 390, 1600], {
        name: 'Tall',
        fillPaints: solid(1, 1, 1),
      }),
      draw(2, '78:1', [0, 300, 390, 300], { name: 'List', scrollDirection: 'VERTICAL' }),
      draw(3, '78:2', [0, 0, 390, 450], { fillPaints: solid(0, 1, 0) }),
      draw(4, '78:2', [0, 450, 390, 450], { fillPaints: solid(0, 0, 1) }),
      draw(5, '78:1', [0, 0, 390, 60], {
        fillPaints: solid(1, 0, 0),
        scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME',
      }),
    ]
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges: nodeChanges as never }, 'user')
  })
  const context = await browser.newContext({
    viewport: { width: 390, height: 800 },
    isMobile: true,
    hasTouch: true,
  })
  const phone = await context.newPage()
  await phone.goto(link.replace(/node-id=[^&]+/, 'node-id=78-1'))
  await waitForScreen(phone, 'Tall')
  const hand = await context.newCDPSession(phone)
  const swipe = async (from: number, to: number) => {
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) =>
      hand.send('Input.dispatchTouchEvent', { type, touchPoints: y === undefined ? [] : [{ x: 200, y }] })
    await touch('touchStart', from)
    for (let i = 1; i <= 10; i++) await touch('touchMove', from + ((to - from) * i) / 10)
    await touch('touchEnd')
  }
  const colorAt = async (y: number) => {
    const shot = await phone.screenshot({ clip: { x: 200, y, width: 2, height: 2 } })
    return Array.from((await decodePng(shot)).pixels)
      .slice(0, 3)
      .map((channel) => Math.round(channel / 255))
      .join('')
  }
  await expect.poll(() => colorAt(590)).toBe('010')
  await swipe(560, 330)
  await expect.poll(() => colorAt(590)).toBe('001')
  expect(await phone.evaluate(() => scrollY)).toBe(0)
  await swipe(780, 680)
  await expect.poll(() => phone.evaluate(() => scrollY)).toBeGreaterThan(50)
  await expect.poll(() => colorAt(5)).toBe('100')
  await context.close()
})

test('after a transition each screen equals its design, even with slow frames', async () => {
  await slowDownFrames(client)
  const visit = async (name: string) => {
    await client.mouse.click(500, 500)
    await waitForScreen(client, name)
    await expect.poll(() => percentDifferentFromExport(client)).toBeLessThan(0.5)
  }
  for (let i = 0; i < 5; i++) {
    await visit('Here')
    await visit('Drawn since')
  }
  await button(client, 'Restart').click()
  await client.waitForTimeout(500)
  await visit('Here')
})

test('a guest who logs in to send a comment keeps its text, and isn’t asked for the password again', async () => {
  await button(ada, 'Share').click()
  await ada.getByRole('button', { name: /Anyone/ }).click()
  await ada.getByRole('switch', { name: 'Require a password' }).click()
  await ada.getByRole('textbox', { name: /password/i }).fill('open sesame')
  await button(ada, 'Save').click()
  await ada.getByRole('switch', { name: 'Require a password' }).waitFor({ state: 'detached' })
  await closeDialogs()
  // a client who is viewing the prototype is asked for the new password, and can cancel
  const changed = client.getByText('This file’s password changed.')
  await button(client, 'Cancel').click()
  await changed.waitFor()
  await shot(client, 'proto-locked')
  await button(client, 'Enter password').click()
  await client.getByRole('textbox', { name: 'Password' }).fill('open sesame')
  await button(client, 'Continue').click()
  // with the new password the prototype starts again at the screen of the link
  await waitForScreen(client, 'Drawn since')
  await client.mouse.click(500, 500)
  await ada.evaluate(() => window.__quorixEditor!.engine.setProps(['77:2'], { name: 'Drawn later' }))
  await waitForScreen(client, 'Drawn later')

  const guest = await openBrowserPage()
  await guest.goto(link.replace('m=proto', ''))
  const password = guest.getByRole('textbox', { name: 'Password' })
  await password.fill('open sesame')
  await button(guest, 'Continue').click()
  await guest.waitForFunction(() => window.__quorixEditor)
  const opening = guest.context().waitForEvent('page')
  await button(guest, 'Present').click()
  const player = await opening
  await waitForScreen(player, 'Drawn since')
  const goingBack = guest.context().waitForEvent('page')
  await button(player, 'Open in editor').click()
  const beside = await goingBack
  await beside.waitForFunction(() => window.__quorixEditor)
  await beside.close()
  await player.close()
  await guest.keyboard.press('c')
  await guest.mouse.click(500, 300)
  const field = guest.getByRole('textbox', { name: 'Add a comment' })
  await field.pressSequentially('A little larger?')
  await field.press('Enter')
  // a draft comment is also kept after a reload
  await guest.reload()
  await field.filter({ hasText: 'A little larger?' }).waitFor()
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

test('a client who loses access to the file can still play the prototype', async () => {
  const viewer = await openBrowserPage()
  await viewer.goto(link.replace('m=proto', ''))
  await viewer.getByRole('textbox', { name: 'Password' }).fill('open sesame')
  await button(viewer, 'Continue').click()
  await viewer.waitForFunction(() => window.__quorixEditor)
  await button(ada, 'Share').click()
  await ada.getByRole('button', { name: /People invited to file|Anyone/ }).click()
  await ada.getByRole('combobox', { name: 'Who can open the link' }).click()
  await ada.getByRole('option', { name: /invited/i }).click()
  await button(ada, 'Save').click()
  await waitForScreen(viewer, 'Drawn since')
  expect(await viewer.getByRole('toolbar').count()).toBe(0)
  await shot(viewer, 'proto-closed')

  // the prototype's page doesn't link to the file either, and remembers the password
  await viewer.goto(link)
  await waitForScreen(viewer, 'Drawn since')
  await expect.poll(() => button(viewer, 'Open in editor').count()).toBe(0)

  // a visitor without access is offered to log in, because their account may have been invited
  const opening = ada.context().waitForEvent('page')
  await closeDialogs()
  await ada.keyboard.press('Control+Alt+Enter')
  const player = await opening
  await button(player, 'Share prototype').click()
  await player.getByRole('combobox', { name: 'Who can open the prototype' }).click()
  await player.getByRole('option', { name: 'Only people invited' }).click()
  await viewer.getByText('Someone revoked access to the file you had open.').waitFor()
  await shot(viewer, 'proto-revoked')
  const stranger = await openBrowserPage()
  await stranger.goto(link)
  await button(stranger, 'Log in').waitFor()
})
