import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AgentChat } from '../src/shared/agents/chats.ts'
import type { AiCalls } from '../src/shared/ai/calls.ts'
import type { StoreClient } from '../src/shared/store/index.ts'
import { FakeAgentPrograms } from './agent-programs.ts'
import { type Application, pressKeysThatClose, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, switchToTab } from './editor.ts'
import { FakeModelServer, portOfTestRun } from './model-server.ts'

// Users talk with agents in a panel next to the canvas. Each test continues where the previous one ended.

const OLLAMA = portOfTestRun()
const home = mkdtempSync(join(tmpdir(), 'mirelo-talk-'))
const programs = new FakeAgentPrograms(join(home, 'standins'))
const server = new FakeModelServer()
let app: Application
let editor: EditorControls

beforeAll(async () => {
  const env = { ...programs.env, HOME: home, PATH: `${programs.bin}:/usr/bin:/bin` }
  app = await startApplication({
    env: { ...env, QUORIX_TEST_KEY: '42'.repeat(32), QUORIX_TEST_OLLAMA: `${OLLAMA}` },
  })
  editor = await openEditor(app, 'Cards')
  await editor.page.waitForSelector('[role=toolbar]')
})
afterAll(async () => {
  await app?.stop()
  await server.stop()
  rmSync(home, { recursive: true, force: true })
})

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await new Promise((done) => setTimeout(done, 300))
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}

const panel = () => editor.page.locator('.agents-panel')
const field = () => panel().getByRole('textbox', { name: 'Message' })
const press = (name: string) => panel().getByRole('button', { name, exact: true }).click()
const waitForText = (text: string | RegExp) => panel().getByText(text).last().waitFor()
const layers = () =>
  editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const ids = engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []
    return engine.readNodes(ids, { fields: ['name'] }).map(({ name }) => name)
  })
async function ask(text: string) {
  await field().fill(text)
  await field().press('Enter')
}
const waitForAnswerToEnd = () =>
  panel().getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' })
/** Returns the paths of the attachments of messages that are stored on disk. */
const attachmentPaths = () =>
  readdirSync(join(app.userData, 'agents/work'), { recursive: true, encoding: 'utf8' }).filter((path) =>
    /attachments\/./.test(path),
  )
/** Returns the log entry of the latest message that the stand-in agent received. */
const lastRequest = () => programs.readLog().findLast(({ input }) => input !== undefined)!

async function openPanel() {
  await editor.page.waitForSelector('[role=toolbar]')
  if ((await panel().count()) === 0)
    await editor.page.getByRole('button', { name: 'Agents', exact: true }).click()
}

test('while AI is off, the panel says so, starts no agent and links to the setting', async () => {
  const setAiEnabled = (enabled: boolean) =>
    editor.page.evaluate((isEnabled) => {
      const { ai } = window.quorix as unknown as { ai: AiCalls }
      return ai.setSettings({ patch: { enabled: isEnabled } })
    }, enabled)
  await setAiEnabled(false)
  try {
    programs.install('claude')
    await openPanel()
    await waitForText('AI features are turned off')
    expect(await field().count()).toBe(0)
    await saveScreenshot('ai-off')
    await press('Settings › AI')
    const dialog = editor.page.locator('[data-settings-modal]')
    await dialog.getByRole('switch').first().waitFor()
    // a program needs a moment to start and write its log
    await new Promise((done) => setTimeout(done, 1000))
    expect(programs.readLog()).toEqual([])
    programs.remove('claude')
    await dialog.getByRole('switch').first().click()
    await editor.page.locator('[data-settings-close]').click()
    await field().waitFor()
  } catch (error) {
    // all other tests need AI and the panel, and would fail, too
    await setAiEnabled(true)
    await editor.reload()
    await openPanel()
    throw error
  }
})

test('a user without agents starts a model server, and the message that they typed is still there', async () => {
  await waitForText('Set up an agent to send messages.')
  await ask('Merhaba İstanbul')
  await press('Set up an agent')
  await waitForText('Ollama')
  await server.start(OLLAMA)
  await panel().locator('.agent-row', { hasText: 'Ollama' }).locator('.agent-on').waitFor()
  await press('Back')
  await press('Back')
  await field().press('Enter')
  await waitForText('Hello')
  await waitForAnswerToEnd()
  const { messages } = server.requests.findLast(({ body }) => body)!.body
  expect(JSON.stringify(messages.at(-1))).toContain('Merhaba İstanbul')
})

const card = (name: string, x: number) => ({ type: 'RECTANGLE', name, x, y: 200, width: 100, height: 140 })

test('an answer’s changes can be undone separately while the user continues to work', async () => {
  const last = programs.gate()
  programs.install('claude')
  programs.setSignedIn('claude')
  programs.setScenario({
    turns: {
      'three cards': [
        { say: 'Three **cards**.' },
        { call: 'create_nodes', args: { nodes: [card('One', 300), card('Two', 420)] } },
        last.step,
        { call: 'create_nodes', args: { nodes: [{ ...card('Three', 540), type: 'FRAME' }] } },
        {
          call: 'set_dev_status',
          args: { nodeId: '{{create_nodes.created.0.id}}', status: 'READY_FOR_DEV' },
        },
        { say: 'There they are.' },
      ],
    },
  })
  await press('Agent settings')
  await panel().locator('.agent-row', { hasText: 'Agents' }).click()
  await panel().locator('.agent-row', { hasText: 'Claude Code' }).locator('.agent-on').waitFor()
  await press('Back')
  await press('Back')
  await panel().getByRole('combobox', { name: 'Model' }).click()
  await editor.page.getByRole('option', { name: 'Opus' }).click()
  await press('New chat')

  await editor.page.evaluate(() => window.__quorixEditor!.setTool('RECTANGLE'))
  await editor.drag([900, 600], [960, 660])
  // These buttons disappear when they are pressed. The next key must not reach the selected layer
  for (const name of ['Agent settings', 'Back']) {
    await press(name)
    await app.window.keyboard.press('Delete')
  }
  expect(await layers()).toHaveLength(1)
  await ask('Make three cards')
  const { mouse } = app.window
  const box = (await (await editor.page.frameElement()).boundingBox())!
  await mouse.move(box.x + 930, box.y + 630)
  await mouse.down()
  for (let step = 0; step < 20; step++) await mouse.move(box.x + 930 + step * 2, box.y + 630, { steps: 2 })
  await mouse.up()
  await panel()
    .locator('.agent-elapsed')
    .getByText(/^(\d+m )?\d+s$/)
    .waitFor()
  last.open()
  await waitForAnswerToEnd()
  await waitForText('Changed 3 layers')
  expect(await layers()).toEqual(['Rectangle 1', 'One', 'Two', 'Three'])
  // the timestamp that is stored with a status change belongs to the answer, so it doesn't count as a later edit
  expect(await panel().getByText('Partly edited since').count()).toBe(0)
  await press('Undo')
  await waitForText('Undone')
  expect(await layers()).toEqual(['Rectangle 1'])
  await press('Apply')
  await waitForText('Changed 3 layers')
  // if the canvas had the keyboard focus before the click on Undo, it gets the focus back
  await editor.click(930 + 38, 630)
  await press('Undo')
  await waitForText('Undone')
  await app.window.keyboard.press('o')
  expect(await editor.page.evaluate(() => window.__quorixEditor!.store.tool)).toBe('ELLIPSE')
  await app.window.keyboard.press('v')
  await press('Apply')
  await waitForText('Changed 3 layers')
  await editor.click(930 + 38, 630)
  await app.window.keyboard.press('Control+z')
  expect(await layers()).toEqual(['Rectangle 1', 'One', 'Two', 'Three'])

  await editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const ids = engine.readNode(store.page, { fields: [], childIds: true })!.childIds!
    engine.setSelection([ids[2]!])
  })
  await app.window.keyboard.press('ArrowRight')
  await waitForText('Partly edited since')
  await press('Undo')
  await waitUntil('the other cards’ end', async () => (await layers()).join() === 'Rectangle 1,Two')
})

/** Creates rectangles as if a user had drawn them. `drawn` has their fields, such as positions on the page. */
const draw = (...drawn: object[]) =>
  editor.page.evaluate((all) => {
    const { engine, store } = window.__quorixEditor!
    const nodeChanges = all.map((fields, i) => ({
      guid: engine.newGuid(),
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      size: { x: 100, y: 60 },
      parentIndex: { guid: store.page, position: `~${i}` },
      fillPaints: [{ type: 'SOLID', color: { r: 0.3, g: 0.5, b: 1, a: 1 } }],
      ...fields,
    }))
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges } as never, 'user')
    return nodeChanges.map(({ guid }) => guid)
  }, drawn)
const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const set = (id: string, fields: object) =>
  editor.page.evaluate(([ref, given]) => window.__quorixEditor!.setProps([ref], given, 'Edit'), [
    id,
    fields,
  ] as const)
const placesOf = (...ids: string[]) =>
  editor.page.evaluate(
    (refs) =>
      refs.map((ref) => {
        const { x, y } = window.__quorixEditor!.engine.pageBox([ref])!
        return `${x} ${y}`
      }),
    ids,
  )
const select = (id: string) =>
  editor.page.evaluate((ref) => {
    const ed = window.__quorixEditor!
    ed.engine.setSelection([ref])
    ed.focusCanvas()
  }, id)

test('undoing an answer keeps the user’s own layers in place and restores their texts', async () => {
  const [one, two, three, title] = (await draw(
    { name: 'Photo', ...at(40, 640) },
    { name: 'Caption', ...at(220, 700) },
    { name: 'Badge', ...at(420, 640) },
    {
      type: 'TEXT',
      ...at(40, 560),
      name: 'Sign up',
      autoRename: true,
      textData: { characters: 'Sign up' },
      textAutoResize: 'WIDTH_AND_HEIGHT',
    },
  )) as [string, string, string, string]
  const rewrite = (characters: string, fills: string) => ({
    call: 'update_nodes',
    args: { updates: [{ nodeId: title, characters, fills }] },
  })
  const last = programs.gate()
  const column = { type: 'FRAME', name: 'Column', x: 3000, y: 0, layoutMode: 'VERTICAL', padding: 8 }
  const into = (nodeIds: string[], parentId: string) => ({
    call: 'reparent_nodes',
    args: { nodeIds, parentId },
  })
  programs.setScenario({
    turns: {
      'in a column': [
        {
          call: 'create_nodes',
          args: { nodes: [column, { ...column, name: 'Frame', layoutMode: 'NONE', x: 4000 }] },
        },
        into([one, two], '{{create_nodes.created.0.id}}'),
        into([three], '{{create_nodes.created.1.id}}'),
        rewrite('Create an account', '#FF0000'),
        { say: 'Your turn.' },
        last.step,
        rewrite('Join us today', '#00FF00'),
        { say: 'All in a column.' },
      ],
    },
  })
  await press('New chat')
  await ask('Put them in a column')
  await waitForText('Your turn.')
  await select(title)
  await app.window.keyboard.press('Enter')
  await app.window.keyboard.press('Control+a')
  await app.window.keyboard.type('Join us')
  await app.window.keyboard.press('Escape')
  // the message will include the selected text, which is shown under its new name
  await waitForText('Join us')
  await set(title, { fillPaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 1, a: 1 } }] })
  last.open()
  await waitForText('All in a column.')
  await waitForAnswerToEnd()

  const [parent] = await editor.page.evaluate(
    (refs) => window.__quorixEditor!.engine.readNodes(refs).map(({ parentIndex }) => parentIndex!.guid),
    [one],
  )
  await set(parent!, { stackHorizontalPadding: 40, stackVerticalPadding: 40 })
  await set(one, { size: { x: 100, y: 200 } })
  await select(three)
  await app.window.keyboard.press('ArrowRight')
  const [nudged] = await placesOf(three)
  await press('Undo')
  await waitForText('Undone')
  expect(await placesOf(one, two, three)).toEqual(['40 640', '220 700', nudged])
  const text = await editor.page.evaluate((ref) => {
    const { name, textData, fillPaints } = window.__quorixEditor!.engine.readNode(ref)!
    return [name, textData?.characters, fillPaints?.[0]?.color]
  }, title)
  expect(text).toEqual(['Join us', 'Join us', { r: 0, g: 0, b: 1, a: 1 }])
})

test('files that a chat exported stay in the downloads folder when the chat is deleted', async () => {
  const [badge] = (await draw({ name: 'Exported', ...at(40, 900) })) as [string]
  programs.setScenario({
    turns: {
      'as a picture': [
        { call: 'export_nodes', args: { nodeIds: [badge], format: 'PNG' } },
        { call: 'place_image', args: { path: '{{/Saved: (\\S+)/}}', name: 'Placed' } },
        { say: 'Exported and placed.' },
      ],
    },
  })
  await press('New chat')
  await ask('Export it as a picture')
  await waitForText('Exported and placed.')
  await waitForAnswerToEnd()
  expect(await layers()).toContain('Placed')
  const downloads = join(home, 'Downloads')
  expect(existsSync(join(downloads, 'Exported.png'))).toBe(false)
  await press('Back')
  await panel().locator('.agent-chat-row').first().click({ button: 'right' })
  await editor.page.getByRole('menuitem', { name: 'Delete' }).click()
  await waitUntil('the picture', () => existsSync(join(downloads, 'Exported.png')))
  expect(readdirSync(downloads)).toEqual(['Exported.png'])
})

test('quick steps share one line, images appear in order, and the list doesn’t scroll while the user reads', async () => {
  const data = await editor.page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 60, height: 30 })
    canvas.getContext('2d')!.fillRect(0, 0, 30, 30)
    return canvas.toDataURL('image/png').split(',')[1]!
  })
  const look = { call: 'get_selection' }
  programs.setScenario({
    turns: {
      photo: [
        { say: 'Looking around.' },
        ...Array.from({ length: 30 }, (_, i) => (i % 2 ? look : { call: 'get_metadata' })),
        { say: `A long story.${'\n\nAnd on it goes.'.repeat(30)}` },
        { call: 'place_image', args: { data, name: 'Photo' } },
        { say: 'It is there.' },
      ],
    },
  })
  await editor.page.evaluate(() => {
    const times: number[] = []
    Object.assign(window, { times })
    new MutationObserver((all) => {
      if (all.some(({ target }) => target.parentElement?.closest('[data-active] .agent-steps-label')))
        times.push(performance.now())
    }).observe(document.querySelector('.agents-panel')!, { characterData: true, subtree: true })
  })
  await press('New chat')
  await ask('Place a photo')
  await waitForText('A long story.')
  const list = panel().locator('.agent-scroller .ds-scroll-viewport')
  await list.evaluate((element) => {
    element.scrollTop = 40
  })
  await panel().locator('.agent-image img').waitFor()
  await waitForAnswerToEnd()
  expect(await list.evaluate(({ scrollTop }) => scrollTop)).toBe(40)
  const times = await editor.page.evaluate(() => (window as unknown as { times: number[] }).times)
  // each step is visible for 700 ms. The first and the last one are left out, since a busy page may draw them late
  expect((times.length - 2) * 700).toBeLessThanOrEqual((times.at(-1) ?? 0) - (times[0] ?? 0))
  const head = panel().getByRole('button', { name: /· 30 steps/ })
  await head.click()
  expect(await head.getAttribute('aria-expanded')).toBe('false')
})

test('a message is written with the keyboard, a skill, files and an input method', async () => {
  const { keyboard } = app.window
  programs.setScenario({ turns: { kutu: [{ say: 'Tamam.' }] } })
  await press('Agent settings')
  await panel().locator('.agent-row', { hasText: 'Skills' }).click()
  await press('New skill')
  await panel().getByRole('textbox').nth(0).fill('tidy-up')
  await panel().getByRole('textbox').nth(1).fill('Use it to tidy up')
  await panel().getByRole('textbox').nth(2).fill('Put every layer on the grid.')
  await panel()
    .getByRole('button', { name: /^(Save|Add)/ })
    .click()
  await waitUntil('the skill', async () => (await panel().getByText('/tidy-up').count()) > 0)
  while ((await field().count()) === 0) await press('Back')

  const before = await layers()
  await field().focus()
  await keyboard.type('/ti')
  await panel()
    .getByRole('option', { name: /tidy-up/ })
    .waitFor()
  await keyboard.press('Enter')
  await keyboard.type('Iğdır’da şu kutuyu ')
  const cdp = await app.window.context().newCDPSession(app.window)
  await cdp.send('Input.imeSetComposition', { text: 'にほん', selectionStart: 3, selectionEnd: 3 })
  // the Enter key that ends a composition of the input method doesn't send the message
  await field().evaluate((element) => {
    const enter = { key: 'Enter', isComposing: true, bubbles: true, cancelable: true }
    element.dispatchEvent(new KeyboardEvent('keydown', enter))
  })
  await cdp.send('Input.insertText', { text: '日本' })
  expect(await field().inputValue()).toBe('/tidy-up Iğdır’da şu kutuyu 日本')

  const file = join(home, 'Brief.pdf')
  writeFileSync(file, '%PDF-1.4 brief')
  await app.setChosenFiles([file])
  await panel()
    .getByRole('button', { name: /^Add files, skills/ })
    .press('Enter')
  await editor.page.getByRole('menuitem', { name: 'Add files and photos' }).click()
  await waitForText('Brief.pdf')
  await field().evaluate(async (element) => {
    const picture = async (name: string) => {
      const canvas = new OffscreenCanvas(20, 20)
      canvas.getContext('2d')!.fillRect(0, 0, 9, 9)
      return new File([await canvas.convertToBlob()], name, { type: 'image/png' })
    }
    const carrying = async (name: string) => {
      const carried = new DataTransfer()
      carried.items.add(await picture(name))
      return carried
    }
    const paste = { clipboardData: await carrying('image.png'), bubbles: true, cancelable: true }
    element.dispatchEvent(new ClipboardEvent('paste', paste))
    const drop = { dataTransfer: await carrying('Photo.png'), bubbles: true, cancelable: true }
    element.dispatchEvent(new DragEvent('drop', drop))
  })
  for (const name of ['image.png', 'Photo.png'])
    await panel()
      .getByRole('button', { name: `Open ${name}` })
      .waitFor()
  expect(attachmentPaths()).toHaveLength(3)
  await panel().getByRole('button', { name: 'Open image.png' }).click()
  await editor.page.getByRole('dialog', { name: 'image.png' }).waitFor()
  await keyboard.press('Escape')
  await editor.page.getByRole('dialog', { name: 'image.png' }).waitFor({ state: 'detached' })

  await field().press('Enter')
  await waitForText('Tamam.')
  const { input } = lastRequest()
  for (const words of ['Iğdır’da şu kutuyu 日本', 'Put every layer on the grid.', 'Brief.pdf', 'Photo.png'])
    expect(input).toContain(words)
  expect(await layers()).toEqual(before)
})

test('an agent continues after a refused permission, and acts after a granted one', async () => {
  const trash = (fileKey: string) => ({ call: 'file_action', args: { action: 'trash', fileKeys: [fileKey] } })
  const old = await openEditor(app, 'Old')
  const older = await openEditor(app, 'Older')
  await switchToTab(app, 'Cards', editor)
  // the third call asks for a permission that has already been given or refused
  const calls = [trash(old.fileKey), trash(old.fileKey), trash(older.fileKey)]
  programs.setScenario({ turns: { clean: [...calls, { say: 'Clean.' }] } })
  await press('New chat')
  // Clicks the button as soon as the card appears, like a user who was about to click something else. The click must be
  // ignored
  const pressed = editor.page.evaluate(
    () =>
      new Promise<void>((done) => {
        const observer = new MutationObserver(() => {
          const allow = document.querySelector<HTMLElement>('.agents-panel [role=alertdialog] button')
          if (!allow) return
          observer.disconnect()
          allow.click()
          done()
        })
        observer.observe(document.body, { childList: true, subtree: true })
      }),
  )
  await ask('clean up')
  const question = panel().getByRole('alertdialog')
  await pressed
  await question.getByText('1 file: “Old”').waitFor()
  await press('New chat')
  expect(await question.count()).toBe(0)
  await press('Back')
  await panel().locator('.agent-chat-row', { hasText: 'Clean up' }).click()
  await waitUntil('the card to listen', async () => (await question.getAttribute('data-deaf')) === null)
  // the message field gets the focus back after a question has been answered, also with the keyboard
  const { keyboard } = app.window
  await field().fill('And ')
  await question.getByRole('button', { name: 'Deny' }).click()
  await waitForText(/^Denied/)
  await keyboard.type('then')
  await question.getByText('1 file: “Older”').waitFor()
  await waitUntil('the card to listen', async () => (await question.getAttribute('data-deaf')) === null)
  await question.getByRole('button', { name: 'Allow' }).press('Enter')
  await waitForText('Clean.')
  await keyboard.type(' text')
  expect(await field().inputValue()).toBe('And then text')
  await field().fill('')
  const answers = programs.readLog().filter(({ call }) => call === 'file_action')
  expect(answers.map(({ isError }) => isError)).toEqual([true, true, false])
  // the collapsed steps still show that one of them failed
  await panel()
    .getByRole('button', { name: /· 3 steps/ })
    .click()
  await panel()
    .getByRole('button', { name: /· 3 steps Failed/ })
    .waitFor()
})

test('after switching agents the new one knows the conversation, and an answer can be stopped', async () => {
  programs.setScenario({
    turns: {
      again: [{ say: 'Again.' }],
      first: [{ say: 'The colour is teal.' }],
      wait: [{ say: 'One moment' }, { wait: 60_000 }],
      silence: [],
    },
  })
  await press('New chat')
  await ask('first')
  await waitForText('The colour is teal.')
  // after starting a chat the user can type the next message at once
  expect(await field().evaluate((element) => element === document.activeElement)).toBe(true)
  await waitForAnswerToEnd()
  const choose = async (name: string) => {
    await panel().getByRole('combobox', { name: 'Model' }).click()
    await editor.page.getByRole('option', { name }).click()
  }
  await choose('llama3')
  await ask('Which colour?')
  await waitForText('Hello')
  await waitForAnswerToEnd()
  expect(JSON.stringify(server.requests.at(-1)!.body.messages)).toContain('teal')
  await choose('Opus')
  // after choosing a model the user can type at once
  await app.window.keyboard.type('again')
  await press('Send')
  // after a click on Send the user can type at once
  expect(await field().evaluate((element) => element === document.activeElement)).toBe(true)
  await waitForText('Again.')
  await waitForAnswerToEnd()
  expect(lastRequest().input).toContain('Hello')
  expect(lastRequest().args).not.toContain('--resume')
  await ask('again, please')
  await waitUntil('the second answer', () => lastRequest().args.includes('--resume'))
  await waitForAnswerToEnd()
  await ask('wait')
  await waitForText('One moment')
  await ask('Meanwhile')
  await waitForText('The answer goes first. Your message stays here.')
  // without Stop the answer would take a minute
  await press('Stop')
  await waitForAnswerToEnd()
  await waitForText('Stopped')
  await waitForText('One moment')
  expect(await field().inputValue()).toBe('Meanwhile')
  await ask('silence')
  await waitForText('No answer came')

  // The server reported the cost of the first half of the answer, which is counted even if the rest is stopped
  await choose('llama3')
  const half = [{ calls: [{ name: 'get_selection', args: {} }] }, { words: ['Half'], silent: true as const }]
  server.replies = [...half]
  const used = () =>
    editor.page.evaluate(async () => {
      const { store } = window.__quorixEditor!.source as unknown as { store: StoreClient }
      return (await store.ai.balance(0)).used
    })
  const before = await used()
  await ask('count')
  await waitForText('Half')
  await press('Stop')
  await waitForAnswerToEnd()
  await panel()
    .getByRole('article')
    .last()
    .getByRole('img', { name: /1\.3K tokens/ })
    .waitFor()
  const stopped = await used()
  expect(stopped).toBeGreaterThan(before)

  // the cost is also counted if the file's tab is closed during the answer
  const other = await openEditor(app, 'Other')
  await other.page.getByRole('button', { name: 'Agents', exact: true }).click()
  server.replies = [...half]
  const message = other.page.locator('.agents-panel').getByRole('textbox', { name: 'Message' })
  await other.page.locator('.agents-panel').getByText('llama3').waitFor()
  await message.fill('count')
  await message.press('Enter')
  await other.page.getByText('Half').waitFor()
  pressKeysThatClose(app.window, 'Control+w')
  await waitUntil('its credits', async () => (await used()) > stopped)
  await switchToTab(app, 'Cards', editor)
  await choose('Opus')
})

test('after a restart a search finds a chat among 200, and the chat still works', async () => {
  await ask('wait')
  await waitForText('One moment')
  const sent = attachmentPaths().length
  const chosen = ['Never sent.pdf', 'Taken out.pdf'].map((name) => join(home, name))
  for (const file of chosen) writeFileSync(file, '%PDF-1.4')
  await app.setChosenFiles(chosen)
  await panel()
    .getByRole('button', { name: /^Add files, skills/ })
    .press('Enter')
  await editor.page.getByRole('menuitem', { name: 'Add files and photos' }).click()
  await waitUntil('both files', () => attachmentPaths().length === sent + 2)
  await panel().getByRole('button', { name: 'Remove Taken out.pdf' }).click()
  await waitUntil('one file less', () => attachmentPaths().length === sent + 1)
  await field().fill('Half a thought')
  await editor.kept()
  await waitUntil('the unsent text on disk', () =>
    readFileSync(join(app.userData, 'pages.json'), 'utf8').includes('Half a thought'),
  )
  // the next start deletes only attachments that are older than a second
  await new Promise((done) => setTimeout(done, 1000))
  const { fileKey } = editor
  await app.end('kill')
  const folder = join(app.userData, 'workspace/files', fileKey, 'chats')
  mkdirSync(folder, { recursive: true })
  for (let i = 0; i < 200; i++) {
    const say = (text: string) => ({ id: text, role: 'user' as const, text })
    const messages = [say(`Number ${i}`), say(i === 77 ? 'İzmir’de bir vapur' : 'Nothing')]
    const chat: AgentChat = { id: `c${i}`, title: `Chat ${i}`, updatedAt: i, providerId: null, messages }
    writeFileSync(join(folder, `c${i}.json`), JSON.stringify(chat))
  }
  app = await app.restart()
  editor = await openEditor(app, 'Cards', fileKey)
  await openPanel()
  await waitUntil('the end of a file that nobody sent', () => attachmentPaths().length === sent)
  const search = panel().getByRole('searchbox')
  const rows = panel().locator('.agent-chat-row')
  await search.fill('izmir number')
  await waitUntil('one chat', async () => (await rows.count()) === 1)
  expect(await rows.locator('mark').allTextContents()).toEqual(['İzmir'])
  // the row of the chat has the focus, so Delete must not delete the layer that is selected on the canvas
  const before = await layers()
  await editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    engine.setSelection(engine.readNode(store.page, { fields: [], childIds: true })!.childIds!.slice(0, 1))
  })
  await rows.press('Delete')
  expect([before.length > 0, await layers()]).toEqual([true, before])
  await rows.click({ button: 'right' })
  await editor.page.getByRole('menuitem', { name: 'Rename' }).click()
  await app.window.keyboard.type('Gemi')
  await app.window.keyboard.press('Enter')
  await rows.getByText('Gemi').waitFor()
  await rows.click({ button: 'right' })
  await editor.page.getByRole('menuitem', { name: 'Delete' }).click()
  await waitForText('No chats found')
  await search.fill('first again')
  // nothing was typed in the message field, so Undo there must not change the search field
  await field().press('Control+z')
  expect(await search.inputValue()).toBe('first again')
  await rows.click()
  await waitForText('Stopped')
  expect(await field().inputValue()).toBe('Half a thought')
  expect(
    await panel()
      .getByRole('button', { name: /^(Undo|Apply|Allow|Stop)$/ })
      .count(),
  ).toBe(0)
})
