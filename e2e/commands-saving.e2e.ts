import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

test('changes that wait are told, and so is their end', async () => {
  app = await startApplication()
  const hands = await openEditor(app, 'Poster')
  const { page } = hands
  await page.waitForFunction(() => document.querySelector('[role=toolbar]'))
  const { keyboard } = app.window
  await hands.click(600, 500)
  await keyboard.press('r')
  await hands.drag([500, 300], [600, 400])
  await hands.saved()
  await page.locator('#engine-canvas').focus()
  await keyboard.press('Control+S')
  await page.getByText("You don't need to save.").waitFor()

  const store = (await app.state()).store.pid as number
  process.kill(store, 'SIGSTOP')
  try {
    await keyboard.press('5')
    await page.getByRole('img', { name: /taking long to save/ }).waitFor()
    await page.getByText('You have unsaved changes').waitFor()
    await page.getByRole('button', { name: 'Learn more' }).click()
    await page.getByRole('dialog', { name: 'Your changes are safe' }).waitFor()
    await keyboard.press('Enter')
  } finally {
    process.kill(store, 'SIGCONT')
  }
  await page.getByText('Changes saved').waitFor()
  expect(await page.getByRole('img', { name: /taking long to save/ }).count()).toBe(0)
})
