import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorBridge } from '../src/shared/bridge.ts'
import { decodeMessage } from '../src/shared/schema/index.ts'
import type { StoreClient } from '../src/shared/store/index.ts'
import { type Application, startApplication, waitUntil, waitUntilMouseReaches } from './application.ts'
import { type EditorControls, openEditor, switchToTab, waitForEditorOf } from './editor.ts'

let app: Application
let main: EditorControls
let branchKey: string
beforeAll(async () => {
  const { MIRELO_THEME: theme = 'dark', MIRELO_LOCALE: locale = 'en' } = process.env
  app = await startApplication({ env: { MIRELO_HEADLESS: '1440x900' }, settings: { theme, locale } })
  main = await openEditor(app, 'Shop')
})
afterAll(() => app?.stop())

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
const saveScreenshot = async (name: string) => {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}
const press = ({ page }: EditorControls, name: string) =>
  page.getByRole('button', { name, exact: true }).click()
const chooseInFileMenu = async (hands: EditorControls, item: string) => {
  await press(hands, 'Edit file menu')
  await hands.page.getByRole('menuitem', { name: item }).click()
}
const row = ({ page }: EditorControls, name: string) => page.getByRole('treeitem').filter({ hasText: name })

const BLUE = { r: 0.25, g: 0.5, b: 1, a: 1 }
const PINK = { r: 1, g: 0.2, b: 0.5, a: 1 }
const CARD = '7:1'
const BUTTON = '7:2'
const PROMO = '7:3'

/** Draws a card with a button in it, and a frame next to it. */
const drawShop = () =>
  main.page.evaluate(
    ([color, card, button, promo]) => {
      const { engine, store } = window.__quorixEditor!
      const layer = (guid: string, type: 'FRAME' | 'RECTANGLE', name: string, parent: string, x: number) => ({
        guid,
        phase: 'CREATED' as const,
        type,
        name,
        parentIndex: { guid: parent, position: name },
        size: type === 'FRAME' ? { x: 300, y: 200 } : { x: 120, y: 40 },
        transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: 40 },
        fillPaints: [
          {
            type: 'SOLID' as const,
            color: type === 'FRAME' ? { r: 1, g: 1, b: 1, a: 1 } : color,
            opacity: 1,
          },
        ],
      })
      const nodeChanges = [
        layer(card, 'FRAME', 'Card', store.page, 0),
        layer(button, 'RECTANGLE', 'Buy', card, 40),
        layer(promo, 'FRAME', 'Promo', store.page, 400),
      ]
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges } as never, 'user')
      engine.command('ZOOM_TO_FIT')
    },
    [BLUE, CARD, BUTTON, PROMO] as const,
  )
const read = ({ page }: EditorControls, layer: string) =>
  page.evaluate((ref) => {
    const node = window.__quorixEditor!.engine.readNode(ref)
    return node && { x: node.transform?.m02, red: node.fillPaints?.[0]?.color?.r }
  }, layer)

test('a branch is reviewed image by image and merged, and the merge is undone', async () => {
  const { keyboard } = app.window
  await drawShop()
  await main.waitUntilSaved()
  await chooseInFileMenu(main, 'Create branch…')
  await keyboard.type('Brighter')
  await saveScreenshot('create')
  await keyboard.press('Enter')
  const key = await waitUntil('the branch', () =>
    main.page.evaluate(async () => {
      const { source } = window.__quorixEditor!
      const { branches } = (source as unknown as { store: StoreClient }).store
      return (await branches.list(source.fileKey!, 'active'))[0]?.branchFileKey
    }),
  )
  branchKey = key
  const branch = await waitForEditorOf(app, key)
  await row(branch, 'Promo').click()
  await keyboard.press('Delete')
  await branch.page.evaluate(
    ([ref, color]) =>
      void window.__quorixEditor!.engine.setProps([ref], {
        fillPaints: [{ type: 'SOLID', color, opacity: 1 }],
      } as never),
    [BUTTON, PINK] as const,
  )
  await branch.waitUntilSaved()

  await switchToTab(app, 'Shop', main)
  await row(main, 'Promo').click()
  await keyboard.press('Shift+ArrowRight')
  await main.waitUntilSaved()
  await switchToTab(app, 'Brighter', branch)
  await branch.page.getByText('There are updates from the main file').waitFor()
  await saveScreenshot('notice')

  await chooseInFileMenu(branch, 'Review and merge changes…')
  const review = branch.page.getByRole('dialog', { name: 'Brighter' })
  await review.getByRole('button', { name: /Card/ }).click()
  await expect.poll(() => review.locator('figure img').count()).toBe(2)
  await saveScreenshot('review')
  await press(branch, 'Resolve conflicts')
  await expect.poll(() => review.locator('figure').getByText('Not in this version').count()).toBe(1)
  await saveScreenshot('conflict')
  await branch.page.getByText('Pick a side to see what comes out').waitFor()
  await press(branch, 'Keep main')
  await expect.poll(() => review.locator('figure img').count()).toBe(2)
  await saveScreenshot('outcome')
  await press(branch, 'Keep branch')
  await review.locator('figure').getByText('Deleted').waitFor()
  await press(branch, 'Next')
  await saveScreenshot('merge')
  await press(branch, 'Merge')
  await expect.poll(() => read(main, PROMO)).toBeNull()
  expect(await read(main, BUTTON)).toMatchObject({ red: 1 })
  await saveScreenshot('merged')
  // Undo doesn't go back past the merge
  await switchToTab(app, 'Shop', main)
  await keyboard.press('Control+z')
  await main.page.getByText('Undo doesn’t reach behind a merge').waitFor()
  await saveScreenshot('undo-end')
  expect([await read(main, PROMO), await read(main, CARD)]).toMatchObject([null, { x: 0 }])
  // the branch is still open in its tab, which warns that further changes there won't reach the main file
  await expect.poll(() => branch.page.getByText('won’t reach the main file').count()).toBe(1)

  await chooseInFileMenu(main, 'Show version history')
  const history = main.page.getByRole('region', { name: 'Version history' })
  await history.getByRole('option', { name: /Merged “Brighter”/ }).click({ button: 'right' })
  await saveScreenshot('history')
  await main.page.getByRole('menuitem', { name: 'Undo merge' }).click()
  await saveScreenshot('undo')
  await main.page.getByRole('dialog').getByRole('button', { name: 'Undo merge' }).click()
  await expect.poll(() => read(main, PROMO)).toMatchObject({ x: 410 })
  expect(await read(main, BUTTON)).toMatchObject({ red: BLUE.r })
  const status = () =>
    branch.page.evaluate(async () => {
      const { source } = window.__quorixEditor!
      const { branches } = (source as unknown as { store: StoreClient }).store
      return (await branches.get(source.fileKey!)).status
    })
  await expect.poll(status).toBe('active')
  await saveScreenshot('undone')
  await history.press('Escape')
  await keyboard.press('Control+z')
  await expect.poll(() => read(main, PROMO)).toBeNull()
  await expect.poll(status).toBe('merged')
  await keyboard.press('Control+Shift+z')
  await expect.poll(status).toBe('active')
})

test('a branch is updated with changes from the main file', async () => {
  const branch = await waitForEditorOf(app, branchKey)
  await switchToTab(app, 'Brighter', branch)
  await press(branch, 'Update')
  await branch.page.getByRole('button', { name: /Promo/ }).click()
  // the card isn't listed, because undoing the merge has restored it
  expect(await branch.page.getByRole('dialog').getByRole('button', { name: /Card/ }).count()).toBe(0)
  await branch.page.getByRole('dialog').locator('figure img').nth(1).waitFor()
  await saveScreenshot('update')
  await press(branch, 'Force update…')
  await saveScreenshot('force')
  await branch.page.getByRole('dialog', { name: 'Force update' }).getByText('Apply changes').click()
  await expect.poll(() => read(branch, PROMO)).toMatchObject({ x: 410 })
  expect(await read(branch, BUTTON)).toMatchObject({ red: 1 })
  await expect.poll(() => branch.page.getByText('There are updates from the main file').count()).toBe(0)
  expect(await branch.page.locator('canvas').count()).toBe(1)
  // A copied layer that exists in both files is stored as a copy from the main file
  const copied = await branch.page.evaluate((ref) => {
    const { engine } = window.__quorixEditor!
    return [...engine.encodeSelectionKiwi({ refs: [ref] })!]
  }, CARD)
  expect(decodeMessage(Uint8Array.from(copied)).pasteFileKey).toBe(main.fileKey)

  // after restoring an older version of the branch, the updates from the main file are missing and offered again
  const { keyboard } = app.window
  const news = branch.page.getByText('There are updates from the main file')
  await chooseInFileMenu(branch, 'Show version history')
  const history = branch.page.getByRole('region', { name: 'Version history' })
  await history
    .getByRole('option', { name: /Autosaved/ })
    .first()
    .click()
  await press(branch, 'Restore this version')
  await expect.poll(() => read(branch, PROMO)).toBeNull()
  await news.waitFor()
  await saveScreenshot('branch-restored')
  await history.press('Escape')
  await keyboard.press('Control+z')
  await expect.poll(() => read(branch, PROMO)).toMatchObject({ x: 410 })
  await expect.poll(() => news.count()).toBe(0)
  await switchToTab(app, 'Shop', main)
})

test('a version is named, previewed and restored, and restoring it is undone', async () => {
  const { keyboard } = app.window
  const history = main.page.getByRole('region', { name: 'Version history' })
  await chooseInFileMenu(main, 'Show version history')
  await press(main, 'Add to version history')
  await keyboard.type('Before the sale')
  // clicking outside the form closes it, and the typed text is still there when it opens again
  await main.click(60, 600)
  await press(main, 'Add to version history')
  await saveScreenshot('savepoint')
  await keyboard.press('Enter')
  const saved = history.getByRole('option', { name: /Before the sale/ })
  await saved.waitFor()
  await history.press('Escape')
  await row(main, 'Promo').click()
  await keyboard.press('Delete')
  await main.waitUntilSaved()

  await chooseInFileMenu(main, 'Show version history')
  await saved.click({ button: 'right' })
  await main.page.getByRole('menuitem', { name: 'Edit version info' }).click()
  await keyboard.type('Prices of May')
  await keyboard.press('Tab')
  await keyboard.type('All of them')
  await press(main, 'Save')
  const named = history.getByRole('option', { name: /Prices of May.*All of them/ })
  await named.click({ button: 'right' })
  await main.page.getByRole('menuitem', { name: 'Duplicate' }).click()
  await main.page.getByText('Duplicated to Drafts').waitFor()
  await press(main, 'Open')
  const copy = 'Shop (Prices of May)'
  await expect.poll(() => app.state().then((state) => JSON.stringify(state))).toContain(copy)
  await switchToTab(app, 'Shop', main)
  await named.click()
  await main.page.locator('.version-preview canvas').waitFor()
  await expect.poll(() => main.page.locator('.version-preview > [data-ds="Spinner"]').count()).toBe(0)
  // while a version is previewed, the layers panel lists the layers of that version
  await row(main, 'Promo').click()
  await saveScreenshot('preview')
  await press(main, 'Restore this version')
  await expect.poll(() => read(main, PROMO)).toMatchObject({ x: 410 })
  await expect.poll(() => main.page.locator('#version-preview-canvas').count()).toBe(0)
  await saveScreenshot('restored')
  await history.press('Escape')
  await keyboard.press('Control+z')
  await expect.poll(() => read(main, PROMO)).toBeNull()
})

test('the card of a file opens its branches', async () => {
  const home = await app.frame('files')
  await main.page.evaluate(() => (window.quorix as EditorBridge).nav.goHome())
  await waitUntilMouseReaches(app, home)
  await home.getByRole('button', { name: '1 branch' }).click()
  await saveScreenshot('card')
  await home.getByRole('menuitem', { name: 'See all branches' }).click()
  await saveScreenshot('all')
  await home.getByRole('dialog').getByText('Brighter').click()
  const active = () => app.state().then((state) => JSON.stringify(state))
  await expect.poll(active).toContain('Brighter')
})

test('a variable that was changed in both the main file and the branch shows both values', async () => {
  const { keyboard } = app.window
  const main = await openEditor(app, 'Spacing')
  const [variable, mode] = await main.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    const [made] = engine.runCommand('CREATE_VARIABLE', {
      collection,
      type: 'FLOAT',
      name: 'Gap',
      value: 10,
    }).created
    return [made!, engine.variableCollections()[0]!.modes[0]!.modeId] as const
  })
  const set = ({ page }: EditorControls, value: number) =>
    page.evaluate((args) => window.__quorixEditor!.engine.runCommand('SET_VARIABLE_VALUE', args).status, {
      variable,
      mode,
      value,
    })
  await main.waitUntilSaved()
  await chooseInFileMenu(main, 'Create branch…')
  await keyboard.type('Tighter')
  await keyboard.press('Enter')
  const key = await waitUntil('the branch', () =>
    main.page.evaluate(async () => {
      const { source } = window.__quorixEditor!
      const { branches } = (source as unknown as { store: StoreClient }).store
      return (await branches.list(source.fileKey!, 'active'))[0]?.branchFileKey
    }),
  )
  const branch = await waitForEditorOf(app, key)
  await set(branch, 40)
  await branch.waitUntilSaved()
  await set(main, 50)
  await main.waitUntilSaved()
  await switchToTab(app, 'Tighter', branch)
  await chooseInFileMenu(branch, 'Review and merge changes…')
  await press(branch, 'Resolve conflicts')
  const review = branch.page.getByRole('dialog', { name: 'Tighter' })
  await review.getByText('Main file: 50 · Branch: 40').waitFor()
  await saveScreenshot('variable-conflict')
  expect(await review.getByText('Not in this version').count()).toBe(0)
})
