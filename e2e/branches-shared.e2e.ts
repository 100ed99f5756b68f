import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { CloudProcess, createFakeBrowser, signUpAndOpenLink, signUpAndShareByLink } from './cloud-users.ts'
import { type EditorControls, openEditor, switchToTab, waitForEditorOf } from './editor.ts'

const cloud = new CloudProcess()
let ada: Application
let ben: Application
let first: EditorControls
let second: EditorControls
beforeAll(async () => {
  await cloud.start()
  const [adasBrowser, bensBrowser] = [createFakeBrowser(), createFakeBrowser()]
  const screen = { MIRELO_HEADLESS: '1280x800' }
  ada = await startApplication({ env: { ...adasBrowser.env, ...screen } })
  first = await openEditor(ada, 'Plan')
  await drawFrame(ada, first, 300)
  const link = await signUpAndShareByLink(ada, first, adasBrowser, cloud.origin, 'can edit')
  const settings = { theme: 'dark', locale: process.env.MIRELO_LOCALE ?? 'en' }
  ben = await startApplication({
    env: { ...bensBrowser.env, ...screen, MIRELO_SERVER: cloud.origin },
    settings,
  })
  second = await signUpAndOpenLink(ben, bensBrowser, 'Ben', link)
})
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
})

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(app: Application, name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}
/** Draws a frame whose left edge is at `x`. */
async function drawFrame(app: Application, hands: EditorControls, x: number) {
  await app.window.keyboard.press('f')
  await hands.drag([x, 200], [x + 80, 300])
  await hands.waitUntilSaved()
}
const countFrames = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNodes([store.page], { subtree: true }).filter(({ type }) => type === 'FRAME').length
  })
const button = ({ page }: EditorControls, name: string) => page.getByRole('button', { name, exact: true })
async function chooseInFileMenu(hands: EditorControls, item: string) {
  await button(hands, 'Edit file menu').click()
  await hands.page.getByRole('menuitem', { name: item }).click()
}
/** Waits for a branch to open in a new tab, and returns its editor. `known` are the editors that were open before. */
async function waitForBranch(app: Application, ...known: EditorControls[]): Promise<EditorControls> {
  const keys = known.map(({ fileKey }) => fileKey)
  const key = await waitUntil('the branch', async () => {
    const { tabs } = (await app.state()).windows[0].state
    return tabs.find(({ fileKey }: { fileKey?: string }) => fileKey && !keys.includes(fileKey))?.fileKey
  })
  return waitForEditorOf(app, key)
}

test('one user creates a branch, and another one edits, updates and merges it', async () => {
  await chooseInFileMenu(first, 'Create branch…')
  await ada.window.keyboard.type('Try')
  await ada.window.keyboard.press('Enter')
  const adasBranch = await waitForBranch(ada, first)
  await drawFrame(ada, adasBranch, 420)

  await chooseInFileMenu(second, 'See all branches')
  await saveScreenshot(ben, 'shared-branches')
  await second.page.getByRole('dialog').getByText('Try').click()
  const branch = await waitForBranch(ben, second)
  await expect.poll(() => countFrames(branch)).toBe(2)
  await drawFrame(ben, branch, 540)
  await expect.poll(() => countFrames(adasBranch)).toBe(3)

  await switchToTab(ada, 'Plan', first)
  await drawFrame(ada, first, 660)
  await button(branch, 'Update').click()
  await branch.page.getByRole('dialog').getByRole('button', { name: 'Apply changes' }).click()
  await expect.poll(() => countFrames(branch)).toBe(4)
  await saveScreenshot(ben, 'shared-updated')

  // the description that Ben writes with his review request is shown in the review window
  await chooseInFileMenu(branch, 'Review and merge changes…')
  await button(branch, 'Request review').click()
  await button(branch, 'Add').click()
  await button(branch, 'Request review').click()
  const words = 'Is the row wide enough?\nI moved the last one.'
  await branch.page.getByRole('textbox', { name: 'Description' }).fill(words)
  await button(branch, 'Send to 1 reviewer').click()
  await branch.page.getByRole('region', { name: 'Review' }).getByText('Is the row wide').waitFor()
  await saveScreenshot(ben, 'shared-words')

  // Ben closes the request while Ada is writing her review
  const home = await ada.frame('files')
  await ada.command('file.open-file-browser')
  await home.getByRole('button', { name: /^Notifications/ }).click()
  await home.getByText('Requested your review of a branch').click()
  await button(adasBranch, 'Add your review').click()
  const answer = adasBranch.page.getByRole('textbox', { name: 'Comment' })
  await answer.fill('Wider, please')
  await button(branch, 'Close request').click()
  await button(branch, 'Close request').waitFor({ state: 'detached' })
  await adasBranch.page.getByText('This review was closed.', { exact: true }).waitFor()
  await saveScreenshot(ada, 'shared-closed')
  expect(await button(adasBranch, 'Submit').isDisabled()).toBe(true)
  expect(await answer.inputValue()).toBe('Wider, please')
  await button(adasBranch, 'Cancel').click()

  // Ada approves the next request without a comment
  await button(branch, 'Request review').click()
  await button(branch, 'Request review').click()
  await button(branch, 'Send to 1 reviewer').click()
  await button(adasBranch, 'Add your review').click()
  await button(adasBranch, 'Submit').click()
  const said = branch.page.getByRole('region', { name: 'Review' })
  await expect.poll(() => said.textContent().catch(() => '')).toMatch(/Ada.*Approved/)
  await saveScreenshot(ben, 'shared-approved')
  await button(adasBranch, 'Withdraw review').waitFor()
  for (const app of [ada, ben]) await app.window.keyboard.press('Escape')
  // wait for the dialog to close, or the canvas would miss the next drag on a slow machine
  await button(adasBranch, 'Withdraw review').waitFor({ state: 'detached' })

  // Ada continues offline until her application crashes
  await cloud.kill()
  await switchToTab(ada, 'Try', adasBranch)
  await drawFrame(ada, adasBranch, 780)
  expect(await countFrames(adasBranch)).toBe(5)
  await ada.end('kill')
  await cloud.start()

  await chooseInFileMenu(branch, 'Review and merge changes…')
  await saveScreenshot(ben, 'shared-review')
  await button(branch, 'Merge branch').click()
  await button(branch, 'Merge').click()
  await expect.poll(() => countFrames(second)).toBe(4)
  await saveScreenshot(ben, 'shared-main')

  // Ada's changes after the merge stay in a local copy, which says so. The merged branch itself is read-only
  ada = await ada.restart()
  const copy = await waitForEditorOf(ada, adasBranch.fileKey)
  await copy.page.getByText('Your copy of “Try”').waitFor()
  expect(await countFrames(copy)).toBe(5)
  await saveScreenshot(ada, 'shared-copy')
  await button(copy, 'Open shared file').click()
  const merged = await waitForBranch(ada, first, copy)
  await merged.page.getByText('This branch is merged or archived').waitFor()
  await saveScreenshot(ada, 'shared-over')
  first = await openEditor(ada, 'Plan', first.fileKey)
  await expect.poll(() => countFrames(first)).toBe(4)
  await saveScreenshot(ada, 'shared-merged')
})
