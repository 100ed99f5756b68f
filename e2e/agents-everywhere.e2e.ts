import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { createDevelopmentPluginId } from '../src/shared/plugins/plugin-manifest.ts'
import { connectExternalAgent, type ExternalAgent } from './agent-client.ts'
import { FakeAgentPrograms, type Step } from './agent-programs.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, publishAndEnableLibrary, waitForEditorOf } from './editor.ts'
import { currentScreenName } from './prototype-player.ts'

// Agents can do what the application's menus and panels offer. Each test continues where the previous one ended.

const userData = mkdtempSync(join(tmpdir(), 'mirelo-everywhere-'))
const home = join(userData, 'home')
const programs = new FakeAgentPrograms(join(home, 'standins'))
let app: Application
let agent: ExternalAgent
let editor: EditorControls
const json: ExternalAgent['json'] = (...of) => agent.json(...of)

/**
 * Writes a plugin that changes the opacity of the selected layers. It takes the opacity as a parameter, which its menu
 * would ask for.
 */
function writePlugin() {
  const folder = join(userData, 'made/paint')
  mkdirSync(folder, { recursive: true })
  const parameters = [{ name: 'Opacity', key: 'opacity' }]
  const manifest = { name: 'Fade', id: 'test-fade', api: '1.0.0', main: 'code.js', parameters }
  const path = join(folder, 'manifest.json')
  writeFileSync(path, JSON.stringify({ ...manifest, documentAccess: 'dynamic-page' }))
  writeFileSync(
    join(folder, 'code.js'),
    `vuzir.on('run', ({ parameters }) => {
      for (const layer of vuzir.currentPage.children) layer.opacity = Number(parameters.opacity)
      vuzir.closePlugin()
    })`,
  )
  mkdirSync(join(userData, 'plugins'))
  const entry = { path, id: createDevelopmentPluginId(path), name: 'Fade', addedAt: 1 }
  writeFileSync(join(userData, 'plugins/development.json'), JSON.stringify([entry]))
}

beforeAll(async () => {
  writePlugin()
  programs.install('claude')
  programs.setSignedIn('claude')
  app = await startApplication({
    userData,
    env: {
      ...programs.env,
      HOME: home,
      PATH: `${programs.bin}:/usr/bin:/bin`,
      QUORIX_TEST_KEY: '42'.repeat(32),
      MIRELO_HEADLESS: '1440x900',
    },
  })
  agent = await connectExternalAgent(app)
  editor = await openEditor(app, 'Harbour')
  await editor.page.waitForSelector('[role=toolbar]')
})
afterAll(async () => {
  await agent?.close()
  await app?.stop()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

const currentView = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return { page: store.page, selection: [...store.selection.refs], camera: engine.getCamera() }
  })
/** Returns the ids of a layer and all its descendants, by their names. */
const layersOf = ({ page }: EditorControls, id: string): Promise<Record<string, string>> =>
  page.evaluate((ref) => {
    const nodes = window.__quorixEditor!.engine.readNodes([ref], { subtree: true, fields: ['name'] })
    return Object.fromEntries(nodes.map(({ name, guid }) => [name, guid]))
  }, id)
const keepScreen = async (name: string) => {
  const folder = process.env.MIRELO_SHOTS
  if (folder) await app.window.screenshot({ path: join(folder, `${name}.png`) })
}

const INK = '#111827'
const word = (name: string, characters = name, more = {}) => ({
  type: 'TEXT',
  name,
  characters,
  fills: INK,
  ...more,
})
const button = (name: string, y: number) => ({
  type: 'FRAME',
  name,
  x: 40,
  y,
  width: 310,
  height: 60,
  fills: '#2563EB',
  children: [word('Word', name, { x: 20, y: 20, fills: '#FFFFFF' })],
})

let screen = ''
let layers: Record<string, string> = {}

test('an agent creates colours with a dark mode, a style, variants and a mask without disturbing the user', async () => {
  const { created } = await json('create_nodes', {
    nodes: [
      {
        type: 'FRAME',
        name: 'Home',
        layoutMode: 'VERTICAL',
        width: 390,
        padding: 24,
        itemSpacing: 16,
        fills: '#FFFFFF',
        children: [word('Title', 'Good morning', { fontSize: 28 }), word('Note')],
      },
      {
        type: 'FRAME',
        name: 'Card',
        x: 500,
        width: 200,
        height: 80,
        fills: '#F3F4F6',
        children: [word('Label')],
      },
      { type: 'ELLIPSE', name: 'Lens', x: 800, width: 100, height: 100 },
      { type: 'RECTANGLE', name: 'Photo', x: 780, width: 200, height: 120, fills: '#F59E0B' },
    ],
  })
  // the view moves to the first design on an empty page, and never again afterwards
  const before = await currentView(editor)
  const [home, card, lens, photo] = created.map(({ id }: { id: string }) => id) as string[]
  screen = home!
  layers = await layersOf(editor, screen)
  const { collection } = await json('create_variable_collection', {
    name: 'Colours',
    modes: ['Light', 'Dark'],
  })
  const variable = async (name: string, Light: string, Dark: string) =>
    (
      await json('create_variable', {
        collectionId: collection.id,
        type: 'COLOR',
        name,
        values: { Light, Dark },
      })
    ).variable.id
  const [ground, ink] = [await variable('ground', '#FFFFFF', INK), await variable('ink', INK, '#F9FAFB')]
  await expect(variable('half', '#FFFFFF', 'twelve')).rejects.toThrow('a colour')
  await json('bind_variable', { nodeId: screen, field: 'fills[0]', variableId: ground })
  await json('bind_variable', { nodeIds: [layers.Title], field: 'fills[0]', variableId: ink })
  await json('set_variable_mode', { collectionId: collection.id, mode: 'Dark', nodeId: before.page })
  const { style } = await json('create_text_style', { name: 'Heading', fromNodeId: layers.Title })
  await json('apply_style', { nodeIds: [layers.Note], slot: 'text', styleId: style.id })

  const run = (engineCommand: string, nodeIds: unknown[], args = {}) =>
    json('run_command', { engineCommand, nodeIds, args })
  const [component] = (await run('CREATE_COMPONENT', [card])).created
  const { selection } = await run('ADD_VARIANT', [component])
  const [masked] = (await run('USE_AS_MASK', [lens, photo])).created
  expect(selection).toMatchObject([{ type: 'COMPONENT' }])
  const refusals: Record<string, string> = {
    'edit.undo': 'for the user alone',
    'file.export': 'export_nodes',
    'edit.paste': 'duplicate_nodes',
  }
  for (const [command, instead] of Object.entries(refusals))
    await expect(json('run_command', { command, nodeIds: [card] })).rejects.toThrow(instead)

  const seen = await editor.page.evaluate(
    ([design, note, mask]) => {
      const { engine } = window.__quorixEditor!
      const exported = engine.exportNodes([design!], { imageType: 'PNG' })
      const pixels = exported.status === 'ok' && 'pixels' in exported && exported.pixels.pixels
      const { fontSize } = engine.readNode(note!, { fields: ['fontSize'] })!
      return {
        ground: pixels && [...pixels.slice(0, 3)],
        fontSize,
        mask: engine.readNode(mask!, { childIds: true })?.childIds?.length,
      }
    },
    [screen, layers.Note, masked] as const,
  )
  expect(seen).toEqual({ ground: [0x11, 0x18, 0x27], fontSize: 28, mask: 2 })
  const defs = JSON.stringify(await json('get_variable_defs', { all: true }))
  expect(defs).not.toContain('half')
  expect(await currentView(editor)).toEqual(before)
  await keepScreen('everywhere-dark')
})

test('an agent turns a page without auto layout into a readable phone version', async () => {
  const card = (name: string, x: number) => [
    { type: 'RECTANGLE', name: `${name} ground`, x, y: 560, width: 400, height: 240, fills: '#F3F4F6' },
    word(name, `${name} for everybody who ships`, { x: x + 32, y: 600, width: 336 }),
  ]
  const { created } = await json('create_nodes', {
    nodes: [
      {
        type: 'FRAME',
        name: 'Landing',
        x: 0,
        y: 2000,
        width: 1440,
        height: 900,
        fills: '#FFFFFF',
        children: [
          { type: 'RECTANGLE', name: 'Hero', width: 1440, height: 480, fills: '#FEF3C7' },
          word('Heading', 'Ship the boat, not the paperwork', { x: 80, y: 80, width: 700, fontSize: 64 }),
          { type: 'RECTANGLE', name: 'Button', x: 80, y: 360, width: 180, height: 52, fills: '#2563EB' },
          word('Start', 'Start', { x: 140, y: 376, fills: '#FFFFFF' }),
          ...['Papers', 'Crews', 'Cargo'].flatMap((name, i) => card(name, 80 + 440 * i)),
        ],
      },
    ],
  })
  const copies: { id: string; x: number; width: number }[] = []
  for (const width of [390, 768])
    copies.push((await json('create_responsive_variant', { nodeId: created[0].id, width })).created)
  expect(copies[1]!.x).toBeGreaterThanOrEqual(copies[0]!.x + copies[0]!.width)
  const wrong = await editor.page.evaluate(
    (ids) => {
      const { engine } = window.__quorixEditor!
      return ids.flatMap((id) => {
        const whole = engine.pageBox([id])!
        const texts = engine.readNodes([id], { subtree: true }).filter(({ type }) => type === 'TEXT')
        const boxes = texts.map((node) => ({ name: node.name, ...engine.pageBox([node.guid])! }))
        const cut = boxes.filter(
          (box) =>
            box.x < whole.x ||
            box.x + box.width > whole.x + whole.width ||
            box.y + box.height > whole.y + whole.height,
        )
        const over = boxes.filter((box, i) =>
          boxes.slice(i + 1).some((next) => box.y < next.y + next.height && next.y < box.y + box.height),
        )
        return [...cut, ...over].map(({ name }) => name)
      })
    },
    copies.map(({ id }) => id),
  )
  expect(wrong).toEqual([])
})

test('an agent uses comments, versions, exports, plugins, libraries and settings', async () => {
  const { created } = await json('create_nodes', {
    nodes: [
      {
        type: 'FRAME',
        name: 'Tilted',
        x: 1200,
        width: 300,
        height: 200,
        rotation: 30,
        children: [
          { type: 'RECTANGLE', name: 'Deep', x: 200, y: 120, width: 60, height: 40, fills: '#2563EB' },
        ],
      },
    ],
  })
  const { Deep: deep } = await layersOf(editor, created[0].id)
  await json('add_comment', { nodeId: deep, message: 'Is this blue ours?' })
  const { threads } = await json('get_comments')
  const inside = await editor.page.evaluate(
    ([ref, x, y]) => {
      const box = window.__quorixEditor!.engine.pageBox([ref as string])!
      return (
        Math.abs(box.x + box.width / 2 - Number(x)) < 50 && Math.abs(box.y + box.height / 2 - Number(y)) < 50
      )
    },
    [deep, threads[0].at.x, threads[0].at.y] as const,
  )
  expect(inside).toBe(true)

  const { saved } = await json('save_version', { title: 'Blue' })
  await json('update_nodes', { updates: [{ nodeId: deep, fills: '#DC2626' }] })
  await json('restore_version', { id: saved.id })
  expect(JSON.stringify(await json('get_design_context', { nodeIds: [deep] }))).toContain('#2563EB')

  const downloads = join(home, 'Downloads')
  await json('export_nodes', { nodeIds: [screen], format: 'PNG', scale: '2x' })
  const { page } = await json('set_current_page', { pageId: 'Thumbnail' })
  await json('create_nodes', { nodes: [{ type: 'FRAME', name: 'Cover', width: 600, height: 400 }] })
  await json('export_nodes', { nodeIds: [page.id], format: 'PDF' })
  await json('set_current_page', { pageId: 'Page 1' })
  expect(readdirSync(downloads).sort()).toEqual(['Home@2x.png', 'Thumbnail.pdf'])
  const invitation = { invite: { email: 'eve@example.com', role: 'editor' } }
  await expect(json('share_file', invitation)).rejects.toThrow('confirmation')

  await json('set_dev_status', { nodeIds: [screen], status: 'READY_FOR_DEV' })
  const { plugins } = await json('list_plugins')
  await json('run_plugin', { id: plugins[0].id, parameters: { opacity: '0.5' } })
  const opacity = () =>
    editor.page.evaluate((ref) => window.__quorixEditor!.engine.readNode(ref)!.opacity, screen)
  await waitUntil('what the plugin does', async () => (await opacity()) === 0.5)

  await json('set_app_setting', { key: 'theme', value: 'dark' })
  await json('set_app_setting', { key: 'language', value: 'tr' })
  await editor.page.getByRole('button', { name: 'Paylaş' }).waitFor()
  await keepScreen('everywhere-turkish')
  await json('set_app_setting', { key: 'language', value: 'en' })

  const user = await openEditor(app, 'User')
  await publishAndEnableLibrary(editor, user)
  await json('file_action', { action: 'open', fileKey: user.fileKey })
  const { assets } = await json('get_libraries', { assets: editor.fileKey })
  const { key } = assets.find(({ name }: { name: string }) => name === 'Card')
  await json('insert_library_component', { library: editor.fileKey, key })
  const kinds = await user.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine
      .readNodes(engine.readNode(store.page, { childIds: true })!.childIds!)
      .map(({ type }) => type)
  })
  expect(kinds).toEqual(['INSTANCE'])
})

type Player = { __quorixPresent?: Engine }

test('an agent links six screens, and the prototype plays all links', async () => {
  const { created: file } = await json('create_file', { name: 'Journey', open: true })
  const journey = await waitForEditorOf(app, file.fileKey)
  const { collection } = await json('create_variable_collection', {
    name: 'Language',
    modes: ['English', 'Türkçe'],
  })
  const hello = { English: 'Good morning', Türkçe: 'Günaydın' }
  const { variable } = await json('create_variable', {
    collectionId: collection.id,
    type: 'STRING',
    name: 'hello',
    values: hello,
  })
  const names = ['Start', 'Second', 'Third', 'Fourth', 'Fifth', 'Sheet']
  const buttons = [['Language', 'Help', 'Next'], ['Back', 'On'], ['On'], ['On'], ['Home'], ['Close']]
  const { created } = await json('create_nodes', {
    nodes: names.map((name, i) => ({
      type: 'FRAME',
      name,
      x: i * 500,
      width: 390,
      height: name === 'Sheet' ? 300 : 800,
      fills: '#FFFFFF',
      children: [
        word(`Title ${i}`, name, { x: 40, y: 40 }),
        ...buttons[i]!.map((label, n) => button(label, 120 + 80 * n)),
      ],
    })),
  })
  const screens = created.map(({ id }: { id: string }) => id) as string[]
  const inside = await Promise.all(screens.map((id) => layersOf(journey, id)))
  const go = (to: number) => ({ type: 'NAVIGATE', destinationId: screens[to] })
  const links: [from: number, label: string, action: object][] = [
    [
      0,
      'Language',
      { type: 'SET_VARIABLE_MODE', variableCollectionId: 'Language', variableModeId: 'Türkçe' },
    ],
    [0, 'Help', { type: 'OPEN_OVERLAY', destinationId: screens[5], overlay: { position: 'CENTER' } }],
    ...([
      [0, 'Next', go(1)],
      [1, 'Back', { type: 'BACK' }],
      [1, 'On', go(2)],
      [2, 'On', go(3)],
    ] as [number, string, object][]),
    ...([
      [3, 'On', go(4)],
      [4, 'Home', go(0)],
      [5, 'Close', { type: 'CLOSE' }],
    ] as [number, string, object][]),
  ]
  for (const [from, label, action] of links)
    await json('add_interaction', {
      nodeId: inside[from]![label],
      trigger: { type: 'ON_CLICK' },
      actions: [action],
    })
  await json('bind_variable', { nodeId: inside[0]!['Title 0'], field: 'characters', variableId: variable.id })
  await json('set_flow_starting_point', { nodeId: screens[0], name: 'Tour' })

  const { page } = journey
  await page.getByRole('button', { name: 'Present options' }).click()
  await page.getByRole('menuitem', { name: 'Present in this tab' }).click()
  await waitUntil('the first screen', async () => (await currentScreenName(page)) === 'Start')
  const seen = () =>
    page.evaluate((title) => {
      const player = (window as Player).__quorixPresent!
      const { screen: ref, overlays } = player.presentState({ peek: true })!
      const words = player.readNode(title!)?.textData?.characters
      return [player.readNode(ref!)?.name, overlays.length, words].join()
    }, inside[0]!['Title 0'])
  const press = async (on: number, label: string, then: string) => {
    const [x, y] = await page.evaluate(
      ([ref, around]) => {
        const player = (window as Player).__quorixPresent!
        const { viewScale } = player.presentState({ peek: true })!
        const [own, whole] = [player.pageBox([ref!])!, player.pageBox([around!])!]
        const canvas = player.canvas!.getBoundingClientRect()
        const middle = (start: number, room: number, size: number, at: number) =>
          start + Math.max(0, (room - size * viewScale) / 2) + at * viewScale
        return [
          middle(canvas.x, canvas.width, whole.width, own.x + own.width / 2 - whole.x),
          middle(canvas.y, canvas.height, whole.height, own.y + own.height / 2 - whole.y),
        ] as const
      },
      [inside[on]![label], screens[on]] as const,
    )
    await journey.click(x, y)
    await waitUntil(`${then} after ${label}`, async () => (await seen()) === then)
  }
  await press(0, 'Language', 'Start,0,Günaydın')
  await press(0, 'Help', 'Start,1,Günaydın')
  await press(5, 'Close', 'Start,0,Günaydın')
  await press(0, 'Next', 'Second,0,Günaydın')
  await press(1, 'Back', 'Start,0,Günaydın')
  await press(0, 'Next', 'Second,0,Günaydın')
  for (const [on, label, then] of [
    [1, 'On', 'Third'],
    [2, 'On', 'Fourth'],
    [3, 'On', 'Fifth'],
    [4, 'Home', 'Start'],
  ] as const)
    await press(on, label, `${then},0,Günaydın`)
  await app.window.keyboard.press('Escape')
})

test('an agent animates a title with sound in time, and exports it as a video', async () => {
  const bar = (i: number) => ({ type: 'RECTANGLE', name: `Bar ${i}`, x: 40 + i * 80, width: 60, height: 200 })
  const { created } = await json('create_nodes', {
    nodes: [
      {
        type: 'FRAME',
        name: 'Film',
        x: 0,
        y: 2000,
        width: 480,
        height: 480,
        fills: '#FFFFFF',
        children: [
          word('Title', 'Harbour', { x: 40, y: 40, fontSize: 64 }),
          { type: 'ELLIPSE', name: 'Ball', x: 380, y: 40, width: 60, height: 60, fills: '#F59E0B' },
          {
            type: 'FRAME',
            name: 'Bars',
            y: 240,
            width: 480,
            height: 240,
            fills: [],
            children: [0, 1, 2, 3, 4].map(bar),
          },
        ],
      },
    ],
  })
  const nodeId = created[0].id
  const jumps = Array.from({ length: 26 }, (_, i) => ({
    targets: `Bars/Bar ${i % 5}`,
    to: { y: i % 10 < 5 ? -40 : 0 },
    duration: 0.2,
    position: 2 + i * 0.05,
  }))
  const animated = await json('animate', {
    nodeId,
    tweens: [
      {
        targets: 'Title',
        from: { opacity: 0, y: 40 },
        duration: 0.6,
        split: 'chars',
        stagger: 0.05,
        label: 'title',
      },
      { targets: 'Bars/*', from: { scale: 0 }, duration: 0.4, stagger: 0.1, ease: 'back.out', label: 'bars' },
      { targets: 'Ball', from: { y: -200 }, duration: 1, ease: 'bounce.out', position: 'bars' },
      { targets: 'Title', to: { opacity: 0 }, duration: 0.4, position: 3.5 },
      ...jumps,
    ],
  })
  expect(animated).toMatchObject({ timeline: { frame: 'Film' }, tweens: { length: 30 } })
  expect(animated).not.toHaveProperty('warnings')
  const { content } = await agent.call('get_motion_frames', { nodeId, times: [0, 0.4, 2, 4] })
  expect(content.map(({ type }) => type)).toContain('image')
  const { cues } = await json('score_motion', { nodeId })
  const sounds = cues
    .slice(0, 3)
    .map(({ sound, t }: { sound: string; t: number }) => ({ type: sound, at: t }))
  expect((await json('generate_sound', { nodeId, sounds })).made).toHaveLength(3)
  await json('export_animation', { nodeId, format: 'MP4' })
  const film = readFileSync(join(home, 'Downloads/Film.mp4'), 'latin1')
  expect(['avc1', 'soun'].map((box) => film.includes(box))).toEqual([true, true])
})

const openAgents = async ({ page }: EditorControls) => {
  await page.waitForSelector('[role=toolbar]')
  await page.evaluate(() => window.__quorixEditor!.ui.set({ railTab: 'agents' }))
}

test('a manager agent assigns three tasks, two at a time, and each can be undone', async () => {
  const header = programs.gate()
  const draw = (name: string, last: Step): Step[] => [
    { call: 'create_nodes', args: { nodes: [{ type: 'FRAME', name, width: 100, height: 100 }] } },
    last,
    { say: `${name} is there.` },
  ]
  const hand = (title: string, prompt: string, dependsOn?: string[]): Step => ({
    call: 'delegate_task',
    args: { title, prompt, ...(dependsOn && { dependsOn }) },
  })
  programs.setScenario({
    turns: {
      'Draw the header now': draw('Header', header.step),
      'Draw the list now': draw('List', { wait: 600_000 }),
      'Look at both now': [{ call: 'get_metadata' }, { say: 'Fine.' }],
      'Build the screen': [
        hand('Header', 'Draw the header now'),
        hand('Check', 'Look at both now', ['{{delegate_task.taskId}}']),
        hand('List', 'Draw the list now'),
        { say: 'They are at work.' },
      ],
    },
  })
  const work = await openEditor(app, 'Work')
  const { page } = work
  await openAgents(work)
  const panel = page.locator('.agents-panel')
  await panel.getByRole('combobox', { name: 'Model' }).click()
  await page.getByRole('option', { name: 'Studio' }).click()
  await panel.getByRole('textbox', { name: 'Message' }).fill('Build the screen')
  await panel.getByRole('textbox', { name: 'Message' }).press('Enter')
  // the agent that waits for the header also counts as working
  await panel.getByText('3 agents working').waitFor()
  await page.getByRole('button', { name: /Follow Studio 2/ }).waitFor()
  await panel.getByText('They are at work.').waitFor()
  await keepScreen('everywhere-tasks')
  header.open()
  await waitUntil('the end of the third task', () =>
    programs.readLog().some(({ call }) => call === 'get_metadata'),
  )
  await panel.getByText('Claude Code is working').waitFor()
  // each task can be undone separately
  await panel.locator('.agent-task summary').first().click()
  await panel.getByRole('button', { name: 'Undo' }).click()
  await keepScreen('everywhere-undone')
  const names = () =>
    page.evaluate(() => {
      const { engine, store } = window.__quorixEditor!
      return engine
        .readNodes(engine.readNode(store.page, { childIds: true })!.childIds!)
        .map(({ name }) => name)
    })
  await waitUntil('the end of the header', async () => String(await names()) === 'List')
  // an undone task can also run again
  await panel.getByRole('button', { name: 'Run again' }).click()
  await waitUntil('the new header', async () => String(await names()) === 'List,Header')
  await waitUntil('its end', async () => (await panel.locator('.agent-task .ds-spinner').count()) === 1)
  // tasks that were running when the file was closed are shown as stopped when it is reopened
  await work.waitUntilSaved()
  await work.reload()
  await openAgents(work)
  await page.getByText('Build the screen').first().click()
  await page.getByText('3 agents finished, 1 stopped').waitFor()
})
