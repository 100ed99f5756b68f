import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, blockMainThread, startApplication } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'

let app: Application
let ed: EditorControls
beforeAll(async () => {
  app = await startApplication({ env: { MIRELO_HEADLESS: '1440x900' } })
  ed = await openEditor(app, 'Notes')
})
afterAll(() => app?.stop())

const pressKeys = async (...names: string[]) => {
  for (const name of names) await app.window.keyboard.press(name)
}
const pins = () => ed.page.locator('.comment-pin:not([data-draft])')
const placeOf = async (index = 0) => {
  const { x, y } = (await pins().nth(index).boundingBox())!
  return [Math.round(x), Math.round(y)]
}
/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
const saveScreenshot = async (name: string) => {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}

test('a comment on a frame moves with it, gets a reply, and is still there after a restart', async () => {
  await pressKeys('f')
  await ed.drag([400, 200], [800, 600])
  await pressKeys('c')
  await ed.page.getByRole('dialog', { name: 'Comments panel' }).waitFor()
  await ed.click(600, 400)
  const field = ed.page.getByRole('textbox', { name: 'Add a comment' })
  await field.waitFor()
  await app.window.keyboard.type('Is this ')
  await pressKeys('Control+b')
  await app.window.keyboard.type('wide')
  await pressKeys('Control+b')
  await app.window.keyboard.type(' enough?')
  await pressKeys('Shift+Enter', 'Control+Shift+Digit8')
  await app.window.keyboard.type('on phones')
  await pressKeys('Shift+Enter')
  await app.window.keyboard.type('on tablets')
  await saveScreenshot('composer')
  await pressKeys('Enter')
  await expect.poll(() => pins().count()).toBe(1)
  // The frame is still selected. But right after a comment Backspace must not delete it
  await pressKeys('Backspace')
  expect(await ed.page.evaluate(() => window.__quorixEditor!.selectedNodes().length)).toBe(1)
  await saveScreenshot('posted')

  const before = await placeOf()
  await ed.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const [frame] = engine.readNodes([store.page], { subtree: true }).filter(({ type }) => type === 'FRAME')
    engine.setProps([frame!.guid], { transform: { ...frame!.transform!, m02: frame!.transform!.m02 + 50 } })
  })
  await expect.poll(() => placeOf()).toEqual([before[0]! + 50, before[1]])

  await pins().first().click()
  const thread = ed.page.getByRole('dialog', { name: 'Comment thread' })
  expect(await thread.locator('.comment-text b').innerText()).toBe('wide')
  expect(await thread.locator('.comment-text li').allInnerTexts()).toEqual(['on phones', 'on tablets'])
  await app.window.keyboard.type('It is')
  await pressKeys('Enter')
  await expect.poll(() => thread.locator('.comment').count()).toBe(2)
  await thread.locator('.comment').first().hover()
  await thread.getByRole('button', { name: 'Add reaction' }).first().click()
  await saveScreenshot('emoji')
  await ed.page.getByRole('button', { name: 'tada party' }).first().click()
  await thread.getByRole('button', { name: '🎉 1 reaction' }).waitFor()
  await saveScreenshot('thread')
  // Removing the reaction removes its button, which had the focus. The next key must not delete the frame
  await ed.page.evaluate(() => window.__quorixEditor!.engine.command('SELECT_ALL'))
  await thread.getByRole('button', { name: '🎉 1 reaction' }).click()
  await thread.getByRole('button', { name: '🎉 1 reaction' }).waitFor({ state: 'detached' })
  await pressKeys('Backspace')
  expect(await ed.page.evaluate(() => window.__quorixEditor!.selectedNodes().length)).toBe(1)

  app = await app.restart()
  ed = await openEditor(app, 'Notes', ed.fileKey)
  await expect.poll(() => pins().count()).toBe(1)
  // click instead of pressing a key, because right after a start the previous page may still have the focus
  await ed.page.getByRole('button', { name: 'Comment', exact: true }).click()
  await ed.page.getByRole('button', { name: /on phones|wide enough/ }).click()
  await ed.page.getByRole('button', { name: 'Resolve' }).click()
  await expect.poll(() => pins().count()).toBe(0)
  await saveScreenshot('resolved')
})

test('keys pressed in a comment or its menus never reach the canvas', async () => {
  const tool = () => ed.page.evaluate(() => window.__quorixEditor!.store.tool)
  const selected = () => ed.page.evaluate(() => window.__quorixEditor!.selection.length)
  const dialog = (name: string) => ed.page.getByRole('dialog', { name })
  await pressKeys('v', 'c')
  await ed.page.evaluate(() => window.__quorixEditor!.engine.setSelection([]))
  await ed.click(600, 500)
  await dialog('New comment').click({ position: { x: 3, y: 3 } })
  await pressKeys('r')
  expect(await tool()).toBe('COMMENT')
  await ed.page.getByRole('textbox', { name: 'Add a comment' }).click()
  await app.window.keyboard.type('As')
  // When the draft is moved right after a keystroke, typing continues in it, also after an extra click
  await ed.page.evaluate(() => {
    document.execCommand('insertText', false, ' ')
    const canvas = window.__quorixEditor!.canvas!
    canvas.focus()
    for (const type of ['pointerdown', 'pointerup'])
      canvas.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX: 560, clientY: 460 }))
  })
  await ed.click(562, 458)
  await app.window.keyboard.type('here')
  expect(await ed.page.getByRole('textbox', { name: 'Add a comment' }).innerText()).toBe('As here')
  await pressKeys('Control+a', 'Backspace')
  await saveScreenshot('emptied')
  await pressKeys('Control+z')
  expect(await ed.page.getByRole('textbox', { name: 'Add a comment' }).innerText()).toBe('As here')
  const picture = { name: 'here.png', mimeType: 'image/png', buffer: await app.window.screenshot() }
  await ed.page.locator('.comment-composer input[type=file]').setInputFiles(picture)
  await ed.page.locator('.comment-composer .comment-thumb').waitFor()
  await pressKeys('Enter')
  await pins().first().click()

  const thread = dialog('Comment thread')
  const words = thread.locator('.comment-text')
  const steps: [string, () => Promise<void>][] = [
    ['words', () => words.click()],
    ['a picture', () => thread.getByRole('button', { name: 'here.png' }).click()],
    ['the picture’s name', () => dialog('here.png').getByText('here.png').click()],
    ['beside the picture', () => dialog('here.png').click({ position: { x: 5, y: 450 } })],
    ['a heading of the emoji', () => thread.getByRole('button', { name: 'Add reaction' }).click()],
    ['beside the emoji', () => words.click()],
  ]
  for (const [what, press] of steps) {
    await press()
    if (what === 'a heading of the emoji') await ed.page.getByText('Frequently used').click()
    await pressKeys('r', 'Control+a')
    expect([what, await tool(), await selected()]).toEqual([what, 'COMMENT', 0])
  }
  await thread.getByRole('button', { name: 'More options' }).click()
  await ed.page.getByRole('menuitem', { name: 'Delete thread…' }).click()
  await dialog('Delete comment').waitFor()
  await app.window.mouse.click(300, 800)
  await dialog('Delete comment').waitFor({ state: 'detached' })
  await pressKeys('r', 'Control+a')
  expect([await tool(), await selected()]).toEqual(['COMMENT', 0])
  await words.click()
  await pressKeys('Escape')
  await thread.waitFor({ state: 'detached' })

  // shortcuts in the list of threads don't change layers either
  await ed.page.evaluate(() => window.__quorixEditor!.engine.command('SELECT_ALL'))
  const drawing = await ed.readDocument()
  await ed.page.locator('.comments-row').first().focus()
  await pressKeys('ArrowDown', 'ArrowRight', 'Control+d', '5')
  expect(await ed.readDocument()).toEqual(drawing)

  // after a choice in the panel's menu, shortcuts choose tools again
  await ed.page.getByRole('button', { name: 'Sort/Filter' }).click()
  await ed.page.getByRole('menuitemradio', { name: 'Sort by unread' }).click()
  await pressKeys('r')
  expect(await tool()).toBe('RECTANGLE')
})

test('a comment receives keys and clicks as soon as its tab is in front again', async () => {
  await pressKeys('v', 'c')
  await ed.click(600, 300)
  const field = ed.page.getByRole('textbox', { name: 'Add a comment' })
  await field.waitFor()
  await app.window.keyboard.type('abx')
  const { x, y } = (await field.boundingBox())!
  const other = await openEditor(app, 'Other')
  // until the blocked page responds, it is unknown whether it has received more input that was meant for this page
  const end = await blockMainThread(app, other.page)
  try {
    await app.command('window.previous-tab')
    await ed.page.waitForFunction(() => !document.hidden && document.hasFocus())
    await pressKeys('Backspace')
    await app.window.keyboard.type('d')
    await app.window.mouse.click(x + 5, y + 10)
    await app.window.keyboard.type('e')
    expect(await field.innerText()).toBe('eabd')
  } finally {
    await end()
  }
  expect(await field.boundingBox()).toMatchObject({ x, y })
})
