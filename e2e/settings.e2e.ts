import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { generateRoomKey } from '../src/shared/cloud/keys.ts'
import { type Application, waitUntilMouseReaches } from './application.ts'
import { generateTotpCode, readQrCode } from './authenticator.ts'
import { CloudProcess, startApplicationAsUser } from './cloud-users.ts'
import { openEditor } from './editor.ts'
import { renameFontFamily } from './faces.ts'

// A user's settings. Each test continues where the previous one ended.

const cloud = new CloudProcess()
let app: Application
let home: Frame
beforeAll(async () => {
  await cloud.start()
  app = await startApplicationAsUser('Ada', cloud.origin, {
    env: { MIRELO_HEADLESS: '1280x800' },
    setupCode: await cloud.waitForSetupCode(),
  })
  home = await app.frame('files')
})
afterAll(async () => {
  await app?.stop()
  await cloud.stop()
})

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}
const button = (name: string) => home.getByRole('button', { name, exact: true })

/** Simulates that another window has the focus. Returns a function for the notifications that the system would show. */
async function simulateOtherWindow() {
  await app.window.evaluate(() => {
    const told: string[][] = []
    class Notice extends EventTarget {
      constructor(title: string, { body = '' }: NotificationOptions) {
        super()
        told.push([title, body])
      }
      close() {}
    }
    Object.assign(window, { told, Notification: Notice })
    document.hasFocus = () => false
    dispatchEvent(new Event('blur'))
  })
  return () => app.window.evaluate(() => (window as unknown as { told: string[][] }).told)
}

const controlService = async <T>(path: string, body: object, token?: string): Promise<T> => {
  const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) }
  const answer = await fetch(`${cloud.origin}${path}`, {
    method: 'POST',
    headers,
    body: JSON.stringify(body),
  })
  if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`)
  return answer.json() as Promise<T>
}

test('an inactive user gets system notifications about the logout and about news', async () => {
  const email = 'ada@example.com'
  // The warning comes one minute before the logout. So there are 15 s to switch to another window
  await controlService('/dev/idle', { email, limit: 75_000 })
  await home.getByRole('heading', { name: 'Recents' }).click()
  const told = await simulateOtherWindow()
  const warning = home.getByRole('dialog', { name: 'Are you still there?' })
  await warning.waitFor()
  await saveScreenshot('idle')
  expect(await told()).toEqual([
    ["You'll be logged out soon", "For your security, you'll be logged out because you've been inactive."],
  ])
  await controlService('/dev/idle', { email, limit: null })
  await warning.getByRole('button', { name: 'Stay logged in' }).click()
  await warning.waitFor({ state: 'detached' })

  await simulateOtherWindow()
  const { token } = await controlService<{ token: string }>('/dev/token', {
    email: 'ben@example.com',
    name: 'Ben',
  })
  const key = generateRoomKey('file', (bytes) => crypto.getRandomValues(bytes))
  await controlService('/files', { key, name: 'Poster' }, token)
  await controlService(`/files/${key}/members`, { email, role: 'editor' }, token)
  await expect.poll(told).toEqual([['Ben', 'Invited you to edit · Poster']])
  await app.window.evaluate(() => {
    document.hasFocus = () => true
    dispatchEvent(new Event('focus'))
  })
})

test('a user changes name and profile picture from Home', async () => {
  await button('Account').click()
  await home.getByRole('menuitem', { name: 'Settings' }).click()
  await saveScreenshot('account')
  await button('Change name').click()
  await home.getByRole('textbox', { name: 'Name' }).fill('Ada Lovelace')
  await saveScreenshot('name')
  await button('Save').click()
  await home.getByRole('dialog', { name: 'Settings' }).getByText('Ada Lovelace').waitFor()
  // a transparent image that is twice as wide as high
  const picture = await home.evaluate(() => {
    const canvas = document.createElement('canvas')
    canvas.width = 40
    canvas.height = 20
    canvas.getContext('2d')!.fillRect(10, 0, 20, 10)
    return canvas.toDataURL().split(',')[1]!
  })
  await home.locator('[data-settings-photo]').setInputFiles({
    name: 'me.png',
    mimeType: 'image/png',
    buffer: Buffer.from(picture, 'base64'),
  })
  const shown = home.getByRole('dialog', { name: 'Settings' }).getByRole('img', { name: 'Ada Lovelace' })
  await shown.locator('img').waitFor()
  const colors = await shown.locator('img').evaluate(async (image: HTMLImageElement) => {
    await image.decode()
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = 256
    const context = canvas.getContext('2d')!
    context.drawImage(image, 0, 0)
    return [64, 192].map((y) => context.getImageData(128, y, 1, 1).data[0])
  })
  expect(colors).toEqual([0, 255])
  await saveScreenshot('picture')
})

test('users change their fonts, the size of the cache, and which notifications they get', async () => {
  const font = join(app.userData, 'Own.ttf')
  writeFileSync(font, renameFontFamily('Inter', 'Unter'))
  await app.setChosenFiles([font])
  await button('Upload font').click()
  await home.getByText('Unter Variable').first().waitFor()
  await saveScreenshot('font')
  await home
    .getByRole('button', { name: /^Remove Unter/ })
    .first()
    .click()
  const isWhole = home.getByRole('dialog', { name: 'Remove font?' })
  await home.locator('[data-uploaded-font]').or(isWhole).first().waitFor({ state: 'attached' })
  if (await isWhole.isVisible()) await isWhole.getByRole('button', { name: 'Remove' }).click()
  await home.locator('[data-uploaded-font]').first().waitFor({ state: 'detached' })

  const choose = async (label: string, option: string) => {
    await home.getByRole('combobox', { name: label }).click()
    await home.getByRole('option', { name: option }).click()
  }
  await choose('Cache size', 'Up to 1 GB')
  const tab = (name: string) => home.getByRole('tab', { name }).click()
  await tab('Notifications')
  await choose('Comments on this computer', 'Replies and mentions')
  await home.getByRole('switch', { name: 'Email notifications' }).click()
  await saveScreenshot('notifications')
  await tab('Account')
  await home.getByText('Up to 1 GB').waitFor()
  await tab('Notifications')
  await home.getByRole('switch', { name: 'Email notifications', checked: false }).waitFor()
  await home.getByText('Replies and mentions').first().waitFor()
})

test('two-factor authentication is turned on with an authenticator app, and off again', async () => {
  await home.getByRole('tab', { name: 'Security' }).click()
  await home.locator('[data-session]').waitFor()
  await saveScreenshot('security')
  await button('Enable two-factor authentication').click()
  await home.locator('[data-two-factor-qr]').waitFor()
  await saveScreenshot('scan')
  const secret = new URL(await readQrCode(home)).searchParams.get('secret')!
  const code = home.getByRole('textbox', { name: '6-digit code' })
  await code.fill('000000')
  await button('Verify').click()
  await home.getByText("That code didn't work. Try again.").waitFor()
  await code.fill(generateTotpCode(secret))
  await button('Verify').click()

  // recovery codes are shown only once, so only the dialog's own button closes it
  const once = home.getByRole('dialog', { name: 'Save your recovery codes' })
  await once.waitFor()
  await saveScreenshot('codes')
  const [recovery] = await once.getByRole('listitem').allTextContents()
  await app.window.keyboard.press('Escape')
  await app.window.mouse.click(30, 400)
  expect(await once.isVisible()).toBe(true)
  await once.getByRole('button', { name: 'Done' }).click()

  await home.getByText('Two-factor authentication is on.').waitFor()
  await saveScreenshot('on')
  await button('Turn off two-factor authentication').click()
  await home.getByRole('textbox', { name: 'Code' }).fill(recovery!)
  await button('Turn off').click()
  await button('Enable two-factor authentication').waitFor()
})

test('an access token is shown once and can be revoked', async () => {
  await button('Generate new token').click()
  await home.getByRole('textbox', { name: 'What is it for?' }).fill('Nightly export')
  await saveScreenshot('token')
  await button('Generate token').click()
  const token = await home.locator('[data-new-token]').textContent()
  expect(token).toMatch(/^\S{20,}$/)
  await button('Done').click()
  await home.getByText('Nightly export').waitFor()
  await saveScreenshot('tokens')
  await button('Revoke access: Nightly export').click()
  await home.getByText('Nightly export').waitFor({ state: 'detached' })
})

test('the service’s administrator decides who can use it, and sets limits', async () => {
  await controlService('/dev/token', { email: 'ben@example.com' })
  await home.getByRole('tab', { name: 'Operator' }).click()
  await home.getByRole('combobox', { name: 'Sign-up' }).click()
  await home.getByRole('option', { name: 'Invited people' }).click()
  await home.getByRole('textbox', { name: 'Email' }).fill('cem@example.com')
  await button('Allow').click()
  await home.getByText('cem@example.com').waitFor()
  await saveScreenshot('operator')

  const ben = home.getByRole('listitem').filter({ hasText: 'ben@example.com' })
  await ben.getByRole('button', { name: 'Quota…' }).click()
  const limits = home.getByRole('dialog', { name: 'Limits for ben@example.com' })
  await limits.getByRole('textbox', { name: 'Value' }).fill('12a3')
  await limits.getByRole('button', { name: 'Save' }).click()
  await limits.getByText('Now 123 MB (default 53.7 GB)').waitFor()
  await saveScreenshot('operator-quota')
  await limits.getByRole('button', { name: 'Close' }).click()
  await ben.getByText('custom limits').waitFor()

  await ben.getByRole('button', { name: 'Suspend' }).click()
  await home.getByRole('textbox', { name: 'Reason' }).fill('Spam')
  await saveScreenshot('operator-suspend')
  await home.getByRole('dialog', { name: 'Suspend account' }).getByRole('button', { name: 'Suspend' }).click()
  await ben.getByText('Suspended: Spam').waitFor()
  await saveScreenshot('operator-accounts')
  await ben.getByRole('button', { name: 'Unsuspend' }).click()
  await ben.getByRole('button', { name: 'Suspend', exact: true }).waitFor()
  await home.getByRole('tab', { name: 'Account' }).click()
})

test('the editor’s menu opens the same settings', async () => {
  await home.getByRole('dialog', { name: 'Settings' }).press('Escape')
  const { page } = await openEditor(app, 'Plan')
  await app.command('prefs.settings')
  await page.getByRole('dialog', { name: 'Settings' }).getByText('Ada Lovelace').waitFor()
  await saveScreenshot('editor')
  await page.getByRole('dialog', { name: 'Settings' }).press('Escape')
})

test('a library that is enabled for drafts is also available in existing drafts', async () => {
  const { page } = await openEditor(app, 'Kit')
  await page.evaluate(() => {
    const { engine, ui } = window.__quorixEditor!
    engine.runCommand('CREATE_STYLE', { type: 'TEXT', name: 'Heading' })
    ui.set({ publishOpen: true })
  })
  // publishing a file in Drafts first creates a folder for it
  await page.getByRole('button', { name: 'Create folder and move' }).click()
  await page.getByRole('button', { name: /^Publish \d+ changes?$/ }).click()
  await page.getByText('Library published').first().waitFor()
  await app.command('prefs.settings')
  await page.getByRole('button', { name: 'Choose libraries…' }).click()
  await page.getByRole('switch', { name: 'Enable Kit' }).click()
  await saveScreenshot('libraries')
  await page.getByRole('button', { name: 'Done' }).click()
})

test('a file’s details show its folder, size, members and history', async () => {
  await app.command('file.open-file-browser')
  await waitUntilMouseReaches(app, home)
  const dialog = home.getByRole('dialog', { name: 'File settings' })
  await home.getByText('Plan').first().click({ button: 'right' })
  await home.getByRole('menuitem', { name: 'File settings…' }).click()
  await dialog.getByText('On the server').waitFor()
  await saveScreenshot('file-overview')
  for (const [tab, text] of [
    ['Storage', 'Your account’s quota'],
    ['People', 'ada@example.com'],
    ['Activity', 'Created the file'],
    ['Settings', 'Kit'],
  ] as const) {
    await dialog.getByRole('tab', { name: tab }).click()
    await dialog.getByText(text).first().waitFor()
    if (tab === 'People') {
      await dialog.getByRole('textbox', { name: 'Email' }).fill('ben@example.com')
      await dialog.getByRole('button', { name: 'Invite', exact: true }).click()
      const role = dialog.getByRole('combobox', { name: 'ben@example.com role' })
      await role.click()
      await home.getByRole('option', { name: 'can view' }).click()
      await role.getByText('can view').waitFor()
    }
    await saveScreenshot(`file-${tab.toLowerCase()}`)
  }
  await dialog.getByRole('switch', { name: 'Kit', checked: true }).waitFor()
})
