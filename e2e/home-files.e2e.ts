import type { Frame, Locator } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil, waitUntilMouseReaches } from './application.ts'

let app: Application
afterEach(() => app?.stop())

const place = (home: Frame, name: string) =>
  home.locator('.home-sidebar [data-ds="SidebarItem"]').filter({ hasText: name })
const item = (home: Frame, name: string) =>
  home.locator('.home-collection [data-collection-item]').filter({ hasText: name })
const named = (home: Frame) =>
  home
    .locator('.home-collection [data-collection-item]')
    .evaluateAll((cards) => cards.map((card) => card.getAttribute('aria-label')))
const waitForItems = (home: Frame, ...names: string[]) =>
  waitUntil(`the list ${names}`, async () => JSON.stringify(await named(home)) === JSON.stringify(names))
const tabs = async () => (await app.state()).windows[0].state.tabs as { title: string }[]
const chooseInContextMenu = async (home: Frame, target: Locator, ...path: string[]) => {
  await target.click({ button: 'right' })
  for (const name of path) await home.getByRole('menuitem', { name, exact: true }).click()
}

/** Returns to Home from the editor of a new file. `openTabs` is the number of tabs that are then open. */
async function returnToHome(openTabs: number) {
  await waitUntil('the new file’s tab', async () => (await tabs()).length === openTabs)
  await app.command('file.open-file-browser')
  await waitUntil('Home', async () => (await app.state()).windows[0].shown === 'home')
  await waitUntilMouseReaches(app, await app.frame('files'))
}

test('files are managed with the mouse, also after a crash of the store', async () => {
  app = await startApplication()
  const home = await app.frame('files')
  await home.getByText('No recent files').waitFor()

  // create folders and files
  await home.getByRole('button', { name: 'New folder' }).click()
  await home.getByRole('textbox', { name: 'Folder name' }).fill('  Çizimler ')
  await home.getByRole('button', { name: 'Create folder' }).click()
  await place(home, 'Çizimler').click()
  await home.getByText('This folder is empty').waitFor()
  await home.locator('.home-placebar').getByRole('button', { name: 'New design file' }).click()
  await returnToHome(1)
  await waitForItems(home, 'Untitled')

  await chooseInContextMenu(home, item(home, 'Untitled'), 'Rename')
  await app.window.keyboard.type('Poster')
  // clicking another field confirms the new name, and that field keeps the focus
  const search = home.getByRole('searchbox').first()
  await search.click()
  await waitForItems(home, 'Poster')
  await app.window.keyboard.type('Nothing')
  await home.getByText('No results').waitFor()
  await search.fill('')
  await item(home, 'Poster').hover()
  await item(home, 'Poster').getByRole('button', { name: 'Star' }).click()
  await home.locator('.home-sidebar section').filter({ hasText: 'Starred' }).getByText('Poster').waitFor()

  // drag a file onto Drafts, and undo that
  await item(home, 'Poster').dragTo(place(home, 'Drafts'))
  await home.getByText('Moved to Drafts').waitFor()
  await home.getByText('This folder is empty').waitFor()
  await home.getByRole('button', { name: 'Undo' }).click()
  await waitForItems(home, 'Poster')

  // move a file to Trash and restore it
  await item(home, 'Poster').click()
  await app.window.keyboard.press('Delete')
  await home.getByText('This folder is empty').waitFor()
  await place(home, 'Trash').click()
  await item(home, 'Poster').dblclick()
  await home.getByText('Restore this file to open it').waitFor()
  await chooseInContextMenu(home, item(home, 'Poster'), 'Restore')
  await home.getByText('Trash is empty').waitFor()

  // the search ignores accents and letter case, and also finds folders
  await search.pressSequentially('cizim')
  await waitForItems(home, 'Çizimler')
  await search.fill('POST')
  await waitForItems(home, 'Poster')
  // while the search field has the focus, commands of the menu bar don't affect the selected file
  await item(home, 'Poster').click()
  await search.focus()
  for (const command of ['file.delete', 'edit.delete', 'file.duplicate']) await app.command(command)
  await waitForItems(home, 'Poster')
  await item(home, 'Poster').dblclick()
  await waitUntil('the file in front', async () => (await app.state()).windows[0].shown !== 'home')
  expect(await tabs()).toMatchObject([{ title: 'Poster' }])
  await app.command('file.open-file-browser')
  await waitUntilMouseReaches(app, home)

  // If the store process hangs, Home says so. It recovers when the process has been killed
  const { pid } = (await app.state()).store
  process.kill(pid, 'SIGSTOP')
  await place(home, 'Drafts').click()
  await home.getByRole('button', { name: 'Try again' }).waitFor()
  process.kill(pid, 'SIGKILL')
  await home.getByText('No files in drafts').waitFor()

  app = await app.restart()
  const again = await app.frame('files')
  await place(again, 'Çizimler').click()
  await waitForItems(again, 'Poster')
  await place(again, 'Recents').click()
  await waitForItems(again, 'Poster')
  await chooseInContextMenu(again, item(again, 'Poster'), 'Duplicate')
  await waitForItems(again, 'Poster (Copy)', 'Poster')
})

test('files are managed with the keyboard alone', async () => {
  app = await startApplication()
  const home = await app.frame('files')
  await home.getByText('No recent files').waitFor()
  const { keyboard } = app.window
  const focused = () =>
    home.evaluate(() => {
      const element = document.activeElement as HTMLElement
      return element.getAttribute('aria-label') ?? element.textContent ?? ''
    })
  const press = async (...keys: string[]) => {
    for (const key of keys) await keyboard.press(key)
  }
  /** Presses the key until the element with this name has the focus. */
  const reach = async (name: string, key = 'Tab') => {
    for (let presses = 0; (await focused()) !== name; presses++) {
      if (presses > 40) throw new Error(`No way to ${name} from ${await focused()}`)
      await press(key)
    }
  }
  const pick = async (name: string) => {
    await press('ContextMenu')
    await home.getByRole('menuitem', { name, exact: true }).waitFor()
    await keyboard.type(name.split(' ')[0]!)
    await press('Enter')
  }

  await reach('New folder')
  await press('Enter')
  await home.getByRole('textbox', { name: 'Folder name' }).waitFor()
  await keyboard.type('Icons')
  await press('Enter')
  await place(home, 'Icons').waitFor()
  await reach('Icons', 'ArrowDown')
  await press('Enter')
  await home.getByText('This folder is empty').waitFor()
  await reach('New design file')
  await press('Enter')
  await returnToHome(1)
  await waitForItems(home, 'Untitled')

  await press('ArrowRight', 'F2')
  await home.getByRole('textbox', { name: 'Rename' }).waitFor()
  await keyboard.type('Arrows')
  await press('Enter')
  await waitForItems(home, 'Arrows')
  await pick('Add to starred')
  await home.locator('.home-sidebar section').filter({ hasText: 'Starred' }).getByText('Arrows').waitFor()
  await pick('Duplicate')
  await waitForItems(home, 'Arrows (Copy)', 'Arrows')

  await press('Control+a', 'Delete')
  await home.getByText('2 items moved to Trash').waitFor()
  await home.getByText('This folder is empty').waitFor()
  await reach('Trash', 'Shift+Tab')
  await press('Enter')
  await waitUntil('both in Trash', async () => (await named(home)).length === 2)
  const [first, second] = await named(home)
  await reach(first!)
  await press('Space')
  await pick('Restore')
  // after a file is restored, the focus moves to the item that takes its position in the list
  await waitUntil('the focus on what is left', async () => (await focused()) === second)
  await press('ArrowRight')
  await pick('Restore')
  await home.getByText('Trash is empty').waitFor()

  await press('Control+f')
  await keyboard.type('copy')
  await waitForItems(home, 'Arrows (Copy)')
  // files in Trash have no star button, so its appearance shows that the search results are there
  await home.locator('.ds-card').getByRole('button', { name: 'Star', exact: true }).waitFor()
  await press('ArrowDown')
  await pick('Move to folder…')
  await home.getByRole('dialog').waitFor()
  await press('ArrowDown', 'Enter')
  await home.getByText('Moved to Drafts').waitFor()
  await press('Enter')
  await waitUntil('the copy in front', async () =>
    (await tabs()).some(({ title }) => title === 'Arrows (Copy)'),
  )
})
