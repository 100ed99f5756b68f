import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { createAndSelectLayers, readColorsAt, solidPaint, translation } from './paints.ts'

let app: Application
let editor: EditorControls
let page: Frame
beforeAll(async () => {
  app = await startApplication()
  editor = await openEditor(app, 'Design system')
  page = editor.page
})
afterAll(() => app?.stop())

const type = async (text: string) => {
  await app.window.keyboard.type(text)
  await app.window.keyboard.press('Enter')
}
const press = (keys: string) => app.window.keyboard.press(keys)
const choose = (label: string) => page.locator(`[role^=menuitem]:has-text("${label}")`).first().click()
async function open() {
  if (await page.locator('.variables-window').count()) return
  await page.click('[aria-label="Variables"]:not([role=dialog])')
}
const row = (name: string) => page.locator(`[data-variable-row]:has([data-variable-name="${name}"])`)
const name = (of: string) => page.locator(`[data-variable-name="${of}"]`)
const cell = (name: string, mode: number) => row(name).locator('[data-value-mode]').nth(mode)
const names = () =>
  page
    .locator('[data-variable-name]')
    .evaluateAll((all) => all.map((each) => each.getAttribute('data-variable-name')))
const shown = (name: string) => page.click(`[data-collection="${name}"] button`)

async function make(kind: string, name: string) {
  await page.click('button:has-text("Create variable")')
  await choose(kind)
  await type(name)
  await row(name).waitFor()
}
async function makeCollection(name: string) {
  await page.click('[aria-label="Create collection"]')
  await type(name)
  await page.locator(`[data-collection="${name}"][data-shown]`).waitFor()
}
async function setValue(name: string, mode: number, value: string) {
  await cell(name, mode).locator('.variables-text').click()
  await type(value)
}

/** Returns a collection's modes and its variables, with all properties that token files can contain. */
const readCollection = (of: Frame, collection: string) =>
  of.evaluate((wanted) => {
    const { engine } = window.__quorixEditor!
    const set = engine.variableCollections().find(({ name }) => name === wanted)!
    const nodes = engine.readNodes(set.variableIds as string[])
    const nameOf = new Map(nodes.map(({ guid, name }) => [guid as string, name]))
    return {
      modes: set.modes.map(({ name }) => name),
      variables: nodes.map(
        ({ name, variableResolvedType: kind, variableScopes: scopes, variableDataValues }) => {
          const values = set.modes.map((mode) => {
            const held = variableDataValues!.entries!.find(({ modeID }) => String(modeID) === mode.id)
            const { alias, ...literal } = (held?.variableData?.value ?? {}) as { alias?: { guid: string } }
            return alias ? { alias: nameOf.get(alias.guid) ?? 'elsewhere' } : literal
          })
          return { name, kind, scopes: scopes ?? ['ALL_SCOPES'], values }
        },
      ),
    }
  }, collection)

test('two collections with modes, aliases and an extension are created and switch the colours of a screen', async () => {
  const [frame] = await createAndSelectLayers(editor, [
    {
      type: 'FRAME',
      size: { x: 200, y: 200 },
      transform: translation(0, 0),
      fillPaints: [solidPaint('#888888')],
    },
  ])
  await open()
  // a click on the window's edge gives the window the focus, so that the next keys don't choose tools
  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await page.locator('.variables-edge[data-edge="s"]').click()
  await press('r')
  expect(await page.evaluate(() => window.__quorixEditor!.store.tool)).toBe('MOVE')
  await makeCollection('Primitives')
  await make('Color', 'white')
  await make('Color', 'blue')
  await setValue('blue', 0, '0000ff')
  await makeCollection('Theme')
  await page.dblclick('[data-mode="Mode 1"]')
  await type('Light')
  await page.click('[aria-label="New mode"] button')
  await type('Dark')
  await make('Color', 'surface')
  await cell('surface', 0).locator('.variables-text').click()
  await app.window.keyboard.type('00ff00')
  await press('Tab')
  await type('ffff00')
  expect(await row('surface').locator('.variables-text').allTextContents()).toEqual(['00FF00', 'FFFF00'])
  for (const [mode, name] of ['white', 'blue'].entries()) {
    await cell('surface', mode).click({ button: 'right' })
    await choose('Create alias')
    await page.click(`[data-variable="${name}"]`)
  }
  expect(await cell('surface', 1).locator('[data-alias]').getAttribute('data-alias')).toBe('blue')

  // an extended collection has the same variables, and can override their values
  await page.click('[data-collection="Theme"]', { button: 'right' })
  await choose('Extend collection')
  await type('Brand')
  await cell('surface', 1).locator('[data-alias]').hover()
  await cell('surface', 1).locator('[aria-label="Clear alias"]').click()
  await setValue('surface', 1, 'ff0000 50%')
  expect(await cell('surface', 1).textContent()).toBe('FF0000 50%')
  await row('surface').click({ button: 'right' })
  await choose('Reset change')
  expect(await cell('surface', 1).locator('[data-alias]').getAttribute('data-alias')).toBe('blue')
  await page.click('section [aria-label="Close"]')

  await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), frame!)
  await page.click('[data-styles-button="fill"]')
  await page.click('[data-variable="surface"]')
  const color = async () => (await readColorsAt(page, [100, 100]))[0]
  const mode = async (name: string) => {
    await page.click('[aria-label="Apply variable mode"]')
    await page.locator('[role=menuitem]:has-text("Theme")').hover()
    await page.click(`[role^=menuitem]:has-text("${name}")`)
  }
  expect(await color()).toEqual([255, 255, 255])
  await mode('Dark')
  expect(await color()).toEqual([0, 0, 255])
  await page.click('[aria-label="Remove variable mode"]')
  expect(await color()).toEqual([255, 255, 255])
  await page.evaluate(() => window.__quorixEditor!.engine.setSelection([]))
  await mode('Dark')
  expect(await color()).toEqual([0, 0, 255])
})

test('several variables are edited at once with keys and by dragging, each in one undo step', async () => {
  await open()
  await shown('Theme')
  await make('Number', 'gap')
  await make('Number', 'size')
  const before = await names()
  expect(before).toEqual(['surface', 'gap', 'size'])
  const undone = async () => {
    await press('Control+z')
    await waitUntil('the step back', async () => (await names()).join() === before.join())
  }
  const became = (...wanted: string[]) =>
    waitUntil(wanted.join(), async () => (await names()).join() === wanted.join())

  await name('gap').click()
  await press('Control+a')
  await press('Shift+Enter')
  await became('surface', 'surface 2', 'gap', 'gap 2', 'size', 'size 2')
  await undone()
  await name('gap').click()
  await name('size').click({ modifiers: ['Shift'] })
  await press('Control+c')
  await press('Control+v')
  await became('surface', 'gap', 'size', 'gap 2', 'size 2')
  // the pasted variables are selected
  await press('Delete')
  await became(...(before as string[]))
  await press('Control+z')
  await became('surface', 'gap', 'size', 'gap 2', 'size 2')
  await undone()

  await name('gap').click()
  await name('size').click({ modifiers: ['Shift'] })
  await name('size').click({ button: 'right' })
  await choose('New group with selection')
  await type('layout')
  await became('surface', 'layout/gap', 'layout/size')
  await name('surface').dragTo(name('layout/size'), { targetPosition: { x: 60, y: 4 } })
  await became('layout/gap', 'layout/surface', 'layout/size')
  await press('Control+z')
  await became('surface', 'layout/gap', 'layout/size')
  await name('layout/gap').click()
  await name('layout/size').click({ modifiers: ['Control'] })
  await name('layout/size').click({ button: 'right' })
  await choose('Edit variables')
  await page.click('label:has-text("Show in all supported properties")')
  await page.click('label:has-text("Gap")')
  await press('Escape')
  const { variables } = await readCollection(page, 'Theme')
  expect(variables.map(({ scopes }) => scopes)).toEqual([['ALL_SCOPES'], ['GAP'], ['GAP']])
})

test('modes are exported to token files, and importing these in another file gives the same variables', async () => {
  await open()
  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection = '', light] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {
      name: 'Tokens',
    }).created
    engine.runCommand('RENAME_VARIABLE_MODE', { collection, mode: light, name: 'Light' })
    const [dark] = engine.runCommand('ADD_VARIABLE_MODE', { collection, name: 'Dark' }).created
    const white = { r: 1, g: 1, b: 1, a: 0.5 }
    for (const [type, name, value, other] of [
      ['COLOR', 'color/white', white, { r: 0, g: 0, b: 0, a: 1 }],
      ['FLOAT', 'size/100', 4.25, -3],
      ['STRING', '__proto__/greeting', 'Hello', '12'],
      ['BOOLEAN', 'badge', true, false],
    ] as const) {
      const [variable] = engine.runCommand('CREATE_VARIABLE', { collection, type, name, value }).created
      engine.runCommand('SET_VARIABLE_VALUE', { variable, mode: dark, value: other })
      if (type === 'FLOAT')
        engine.runCommand('SET_VARIABLE_SCOPES', { variables: [variable!], scopes: ['GAP'] })
      if (type === 'COLOR')
        engine.runCommand('CREATE_VARIABLE', {
          collection,
          type,
          name: 'surface',
          value: { alias: variable },
        })
    }
  })
  const folder = join(app.userData, 'tokens')
  mkdirSync(folder)
  const saved: string[] = []
  app.window.on('download', async (download) => {
    const path = join(folder, download.suggestedFilename())
    await download.saveAs(path)
    saved.push(path)
  })
  await page.click('[data-collection="Tokens"]', { button: 'right' })
  await choose('Export modes')
  await waitUntil('both files', () => saved.length === 2)
  const sent = await readCollection(page, 'Tokens')
  // Sort the files by mode, since they may be written in any order, and importing them creates the modes in their order
  const files = sent.modes.map((mode) => saved.find((path) => path.includes(mode))!)

  editor = await openEditor(app, 'Empty')
  page = editor.page
  await open()
  await makeCollection('Tokens')
  const bring = async (...files: string[]) => {
    const choosing = app.window.waitForEvent('filechooser')
    await page.click('button:has-text("Import modes")')
    await (await choosing).setFiles(files)
  }
  const broken = join(folder, 'Broken.json')
  writeFileSync(broken, '{ "color": ')
  await bring(...files, broken)
  await page.locator("text=Couldn't import “Broken.json”").waitFor()
  expect(await readCollection(page, 'Tokens')).toEqual({ modes: ['Mode 1'], variables: [] })

  await bring(...files)
  await row('surface').waitFor()
  const byName = (a: { name?: string }, b: { name?: string }) => (a.name! < b.name! ? -1 : 1)
  const got = await readCollection(page, 'Tokens')
  expect(got.modes).toEqual(sent.modes)
  expect(got.variables.sort(byName)).toEqual(sent.variables.sort(byName))
  await press('Control+z')
  await waitUntil('an empty collection', async () => (await names()).length === 0)
})
