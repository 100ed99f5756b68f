import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { openEditor, waitForEditorOf } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

test('the editor warns of unsaved changes and says when they are saved; a lost document is restored as a copy', async () => {
  app = await startApplication()
  const hands = await openEditor(app, 'Poster')
  const { page } = hands
  await page.waitForFunction(() => document.querySelector('[role=toolbar]'))
  const { keyboard } = app.window
  await hands.click(600, 500)
  await keyboard.press('r')
  await hands.drag([500, 300], [600, 400])
  // Save as a closing tab does. That stores a snapshot, so the document can't be restored from its journal alone
  await page.evaluate(() => window.__quorixEditor!.flush())
  const folder = join(app.userData, 'workspace/files', hands.fileKey)
  const snapshots = () => readdirSync(folder).filter((name) => name.startsWith('snapshot-'))
  await waitUntil('a snapshot with the change', () => snapshots().length > 1)
  await page.locator('#engine-canvas').focus()
  await keyboard.press('Control+S')
  await page.getByText("You don't need to save.").waitFor()

  const store = (await app.state()).store.pid as number
  process.kill(store, 'SIGSTOP')
  try {
    await keyboard.press('5')
    // the warning appears only after a long delay, since saving takes seconds on a busy machine
    await page.getByRole('img', { name: /taking long to save/ }).waitFor({ timeout: 60_000 })
    await page.getByText('You have unsaved changes').waitFor()
    await page.getByRole('button', { name: 'Learn more' }).click()
    await page.getByRole('dialog', { name: 'Your changes are safe' }).waitFor()
    await keyboard.press('Enter')
  } finally {
    process.kill(store, 'SIGCONT')
  }
  await page.getByText('Changes saved').waitFor()
  expect(await page.getByRole('img', { name: /taking long to save/ }).count()).toBe(0)

  const layers = Object.keys(await hands.readDocument())
  await app.end('kill')
  for (const name of snapshots()) rmSync(join(folder, name))
  app = await app.restart()
  const lost = await app.frame(hands.fileKey)
  await lost.getByRole('button', { name: 'Recover as a copy' }).click()
  const { active } = (await waitUntil('the copy', async () => {
    const { state } = (await app.state()).windows[0]
    return state.tabs.length > 1 && state
  })) as { active: string }
  const copy = (await app.state()).windows[0].state.tabs.find((tab: { id: string }) => tab.id === active)
  expect(Object.keys(await (await waitForEditorOf(app, copy.fileKey)).readDocument())).toEqual(layers)
})
