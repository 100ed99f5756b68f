import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil, waitUntilMouseReaches } from './application.ts'

let app: Application
afterEach(() => app?.stop())

/** Returns the role and label of the focused element, as a screen reader announces them. */
const focused = () =>
  app.window.evaluate(() => {
    const { activeElement: element } = document
    return element?.role && `${element.role} ${element.ariaLabel}`
  })

test('a new user’s first minute with the keyboard on a small screen, and the start after it', async () => {
  app = await startApplication({ env: { MIRELO_HEADLESS: '1280x720' } })
  const { window } = app
  const home = await app.frame('files')
  await waitUntil('a window that fits the screen', () =>
    window.evaluate(
      () => screenX >= 0 && screenY >= 0 && screenX + outerWidth <= 1280 && screenY + outerHeight <= 720,
    ),
  )

  // a screen reader can read the application's menu item by item
  const search = home.getByRole('searchbox').first()
  const searching = () => search.evaluate((field) => document.hasFocus() && field === document.activeElement)
  await search.click()
  const strip = await app.frame('tabbar')
  await strip.getByRole('button', { name: 'Main menu' }).click()
  await window.getByRole('menu').waitFor()
  await window.keyboard.press('ArrowDown')
  await waitUntil('the first line', async () => (await focused()) === 'menuitem File')
  await window.keyboard.press('ArrowRight')
  await waitUntil('the line of the submenu', async () => /^menuitem New/.test((await focused()) ?? ''))
  await window.keyboard.press('Escape')
  await waitUntil('the menu’s line again', async () => (await focused()) === 'menuitem File')
  await window.keyboard.press('Escape')
  await waitUntil('the field that had the focus', searching)
  // the process of a new frame may move the focus to the window's own page, as if the menu were still open
  await search.evaluate((field) => {
    field.addEventListener('blur', () => (field.dataset.left = 'true'), { once: true })
  })
  await window.evaluate(() => focus())
  await waitUntil('the loss of the focus', () => search.evaluate((field) => field.dataset.left === 'true'))
  await waitUntil('the field again', searching)

  // after the menu is closed the user can type at once, even if the main process is busy
  await strip.getByRole('button', { name: 'Main menu' }).click()
  await window.getByRole('menu').waitFor()
  // until the window has drawn the menu, clicks still reach the page below it
  await window.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
  app.process.kill('SIGSTOP')
  try {
    await window.mouse.click(900, 600)
    await window.getByRole('menu').waitFor({ state: 'detached' })
    await search.click()
    await window.keyboard.type('Post')
  } finally {
    app.process.kill('SIGCONT')
  }
  expect(await search.inputValue()).toBe('Post')
  await search.fill('')

  // Move a file into Trash. While the user is typing, Undo applies to the text field and not to the file
  await app.command('file.new')
  await waitUntil('the file', async () => (await app.state()).windows[0].state.tabs.length === 1)
  await app.command('file.open-file-browser')
  await waitUntilMouseReaches(app, home)
  await search.click()
  await window.keyboard.type('Unti')
  // the browser decides how many characters one undo step removes, so the key is repeated
  const pressUntil = (keys: string, value: string) =>
    waitUntil(`“${value}” in the search`, async () => {
      if ((await search.inputValue()) === value) return true
      await window.keyboard.press(keys)
      return false
    })
  await pressUntil('Control+z', '')
  await pressUntil('Control+Shift+z', 'Unti')
  await search.fill('')
  const card = home.locator('.home-collection [data-collection-item]')
  expect(
    await card.getByRole('button', { name: 'Star' }).evaluate((star: HTMLElement) => star.tabIndex),
  ).toBe(-1)
  await card.click()
  await window.keyboard.press('Control+z')
  await window.keyboard.press('ArrowRight')
  await new Promise((done) => setTimeout(done, 300))
  expect(await search.inputValue()).toBe('')
  expect(await searching()).toBe(false)

  // Shortcuts work while the page in front is still loading, which takes long on a busy machine
  const tabs = async () => (await app.state()).windows[0].state.tabs.length
  let goOn = () => {}
  const held = new Promise<void>((done) => (goOn = done))
  await window.context().route(/newtab/, (route) => held.then(() => route.continue()))
  await window.keyboard.press('Control+t')
  await waitUntil('a new tab', async () => (await tabs()) === 2)
  await waitUntil('the window with the keyboard', () =>
    window.evaluate(() => document.activeElement === document.body),
  )
  await window.keyboard.press('Control+w')
  await waitUntil('its end', async () => (await tabs()) === 1)
  goOn()

  // the warning about slow graphics must not mention browser settings, because the user never chose a browser
  const editor = await app.frame('?editor')
  expect(await editor.getByText('Hardware acceleration').count()).toBe(0)
  await app.command('window.tab-1')
  await app.command('file.close-tab')
  await waitUntil('no tab', async () => (await tabs()) === 0)
  app = await app.restart()
  await app.window.keyboard.press('Control+Shift+t')
  await waitUntil('the closed tab', async () => (await tabs()) === 1)
})
