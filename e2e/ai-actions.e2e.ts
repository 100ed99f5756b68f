import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { FakeModelServer, portOfTestRun, type Reply } from './model-server.ts'

// AI features for routine work in an open file. At first no model is connected. Each test continues where the previous
// one ended.

const OLLAMA = portOfTestRun()
const [locale = 'en', theme] = process.env.MIRELO_LOOK?.split(' ') ?? []
const home = mkdtempSync(join(tmpdir(), 'mirelo-dull-'))
const server = new FakeModelServer()
let app: Application
let editor: EditorControls
let call: (name: string, args: object) => Promise<any>

beforeAll(async () => {
  app = await startApplication({
    settings: { locale, theme },
    env: {
      HOME: home,
      PATH: '/usr/bin:/bin',
      MIRELO_HEADLESS: '1440x900',
      QUORIX_TEST_KEY: '42'.repeat(32),
      QUORIX_TEST_OLLAMA: `${OLLAMA}`,
    },
  })
  const discovery = join(app.userData, 'agents/server.json')
  await waitUntil('the agents’ server', () => existsSync(discovery))
  const { url, token } = JSON.parse(readFileSync(discovery, 'utf8'))
  call = async (name, args) => {
    const headers = { Authorization: `Bearer ${token}` }
    const body = JSON.stringify({
      jsonrpc: '2.0',
      id: 1,
      method: 'tools/call',
      params: { name, arguments: args },
    })
    const { result } = (await (await fetch(url, { method: 'POST', headers, body })).json()) as any
    return JSON.parse(result.content[0].text)
  }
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
  await new Promise((done) => setTimeout(done, 400))
  await app.window.screenshot({ path: join(folder, `${name}-${locale}-${theme ?? 'light'}.png`) })
}

type Node = { name?: string; type: string; characters?: string; flows: number }
/** Returns the name, text and number of prototype links of layers. */
const read = (ids: readonly string[]) =>
  editor.page.evaluate((refs) => {
    const { engine } = window.__quorixEditor!
    return refs.map((ref): Node | null => {
      const node = engine.readNode(ref)
      const { name, type, textData, prototypeInteractions = [] } = node ?? {}
      return (
        node && { name, type: type!, characters: textData?.characters, flows: prototypeInteractions.length }
      )
    })
  }, ids)
const textOfLayers = async (ids: readonly string[]) => (await read(ids)).map((node) => node?.characters)
const select = (ids: readonly string[]) =>
  editor.page.evaluate((refs) => window.__quorixEditor!.engine.setSelection(refs), ids)
const inside = (ids: readonly string[]) =>
  editor.page.evaluate((refs) => {
    const { engine } = window.__quorixEditor!
    return engine
      .readNodes(refs, { fields: [], subtree: true })
      .map(({ guid, type }) => [guid, type] as const)
  }, ids)
const textsIn = async (ids: readonly string[]) =>
  (await inside(ids)).flatMap(([id, type]) => (type === 'TEXT' ? id : []))
const undo = () => editor.page.evaluate(() => window.__quorixEditor!.engine.undo())
const make = async (...nodes: object[]): Promise<string[]> =>
  (await call('create_nodes', { nodes })).created.map(({ id }: { id: string }) => id)

const TR: Record<string, string> = {
  'Rewrite text': 'Metni yeniden yaz',
  'Rename layers': 'Katmanları yeniden adlandır',
  Stop: 'Durdur',
  'Shorten text': 'Metni kısalt',
  'First draft': 'İlk taslak',
  Back: 'Geri',
  Rewrite: 'Yeniden yaz',
  'Replace content': 'İçeriği değiştir',
  'Add interactions': 'Etkileşim ekle',
  Preview: 'Önizleme',
  'Make it': 'Oluştur',
  Dark: 'Koyu',
  Warm: 'Sıcak',
  'Change it': 'Değiştir',
  Undo: 'Geri al',
}
const words = (english: string) => (locale === 'tr' ? (TR[english] ?? english) : english)
const menu = () => editor.page.locator('.actions')
const press = (name: string) =>
  menu()
    .getByRole('button', { name: words(name), exact: true })
    .click()
const pill = () => editor.page.locator('[data-ai-pill]')
const pressPill = (name: string) =>
  pill()
    .getByRole('button', { name: words(name), exact: true })
    .click()
const closed = () => menu().waitFor({ state: 'detached' })
async function start(action: string) {
  if (!(await menu().isVisible()))
    await editor.page.evaluate(() => window.__quorixEditor!.ui.set({ actionsOpen: true }))
  await menu().getByRole('combobox').fill(words(action))
  await menu()
    .getByRole('option', { name: words(action), exact: true })
    .first()
    .click()
}

/** Returns a model's reply with this JSON, streamed in parts of `piece` characters. */
const streamedReply = (json: object, piece = 400, pause?: number): Reply => {
  const text = JSON.stringify(json).replace(
    /[^ -~]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
  return { words: text.match(new RegExp(`.{1,${piece}}`, 'g'))!, ...(pause && { pause }) }
}
/** Returns the ids of the layers that the request to the model mentions. */
const idsInRequest = ({ messages }: any, pattern: RegExp): string[] =>
  [...JSON.stringify(messages.at(-1)).replaceAll('\\n', '\n').matchAll(pattern)].map(([, id]) => id!)
const texts = (ids: readonly string[], of: (id: string, i: number) => string) => ({
  texts: ids.map((id, i) => ({ id, characters: of(id, i) })),
})

type Player = { __quorixPresent?: Engine }
/** Waits until the preview shows these screens: the main one, then the open overlays. */
const waitForPreview = (names: string[]) =>
  waitUntil(`the preview of ${names}`, () =>
    editor.page.evaluate((wanted) => {
      const player = (window as Player).__quorixPresent
      const state = player?.presentState({ peek: true })
      const now = state?.screen ? [state.screen, ...state.overlays] : []
      return now.map((ref) => player!.readNode(ref)?.name).join() === wanted
    }, names.join()),
  )
/** Clicks the preview's screen in its horizontal centre, `y` units below its top. */
async function clickInPreview(y: number) {
  const [left, top] = await editor.page.evaluate((down) => {
    const player = (window as Player).__quorixPresent!
    const { viewScale, screen } = player.presentState({ peek: true })!
    const { height } = player.pageBox([screen!])!
    const canvas = player.canvas!.getBoundingClientRect()
    const start = canvas.y + Math.max(0, (canvas.height - height * viewScale) / 2)
    return [canvas.x + canvas.width / 2, start + down * viewScale] as const
  }, y)
  await editor.click(left, top)
}

const words3 = (characters: string, more = {}) => ({
  type: 'TEXT',
  characters,
  layoutSizingHorizontal: 'FILL',
  ...more,
})
const card = (name: string, x = 0) => ({
  type: 'FRAME',
  name,
  x,
  y: 0,
  width: 280,
  layoutMode: 'VERTICAL',
  padding: 20,
  itemSpacing: 12,
  fills: '#FFFFFF',
  cornerRadius: 12,
  strokes: '#E5E7EB',
  children: [
    words3('Card title', { fontSize: 24, fontStyle: 'Bold' }),
    words3('Lorem ipsum dolor sit amet'),
    {
      type: 'FRAME',
      layoutMode: 'HORIZONTAL',
      padding: [10, 16],
      cornerRadius: 8,
      fills: '#2563EB',
      children: [{ type: 'TEXT', characters: 'Button', fills: '#FFFFFF' }],
    },
  ],
})
const WORDS = ['Ekmek 🥐 sıcacık', 'Her sabah taş fırından çıkar', 'Şimdi sipariş ver']

let [first, own]: [string, string[]] = ['', []]

test('without a connected model the forms say so, and duplicates get no suggestions', async () => {
  ;[first] = (await make(card('Card'))) as [string]
  own = await textsIn([first])
  await select([first])
  await editor.page.evaluate(() => window.__quorixEditor!.engine.command('DUPLICATE'))
  await start('Rewrite text')
  await menu().locator('.ai-nobody').waitFor()
  expect(await pill().count()).toBe(0)
  await saveScreenshot('nobody')
  await undo()
  await server.start(OLLAMA)
  await press('Back')
  await start('Rewrite text')
  await menu().locator('.ai-nobody').waitFor({ state: 'detached' })
})

test('three texts appear on the canvas while the answer streams in, and one undo restores them', async () => {
  await select([first])
  server.replies = [
    streamedReply(
      texts(own, (_id, i) => WORDS[i]!),
      3,
      50,
    ),
  ]
  await menu().getByRole('textbox').fill('Bir fırın için')
  await saveScreenshot('rewrite')
  await menu().getByRole('textbox').press('Control+Enter')
  const partly = await waitUntil('a part of the words', async () =>
    (await textOfLayers(own)).find((text = '', i) => text && text !== WORDS[i] && WORDS[i]!.startsWith(text)),
  )
  expect(partly).not.toMatch(/\p{Surrogate}/u)
  await saveScreenshot('rewriting')
  await closed()
  expect(await textOfLayers(own)).toEqual(WORDS)
  await undo()
  expect(await textOfLayers(own)).toEqual(['Card title', 'Lorem ipsum dolor sit amet', 'Button'])
})

test('in a text that is being edited, only the selected word changes', async () => {
  const [x, y] = await editor.page.evaluate((id) => {
    const { engine } = window.__quorixEditor!
    engine.command('ZOOM_TO_FIT')
    const [box, camera] = [engine.pageBox([id])!, engine.getCamera()]
    return [box.x * camera.zoom + camera.x + 8, (box.y + box.height / 2) * camera.zoom + camera.y] as const
  }, own[1]!)
  await select([own[1]!])
  await editor.click(x, y)
  await app.window.keyboard.press('Enter')
  for (const keys of ['Home', 'Shift+Control+ArrowRight']) await app.window.keyboard.press(keys)
  await editor.page.locator('[data-tool="actions"]').click()
  server.replies = [streamedReply(texts([own[1]!], () => 'Ekmek'))]
  await start('Rewrite text')
  await menu().getByRole('textbox').fill('Anders')
  await press('Rewrite')
  await closed()
  expect(server.requests.at(-1)!.body.messages[1].content).toContain(': "Lorem"\n')
  expect((await textOfLayers(own))[1]).toBe('Ekmek ipsum dolor sit amet')
  await undo()
  await editor.page.evaluate(() => window.__quorixEditor!.engine.setSelection([]))
})

test('stopping the answer or typing on restores everything else', async () => {
  const before = await textOfLayers(own)
  for (const how of ['stop', 'type'] as const) {
    await select([first])
    server.replies = [
      {
        ...streamedReply(
          texts(own, (_id, i) => WORDS[i]!),
          9,
          30,
        ),
        silent: true,
      },
    ]
    await start('Rewrite text')
    await menu().getByRole('textbox').fill('Anders')
    await press('Rewrite')
    await waitUntil('words in the last text', async () => (await textOfLayers(own))[2]?.startsWith('Ş'))
    if (how === 'stop') await press('Stop')
    else
      await editor.page.evaluate((id) => {
        window.__quorixEditor!.setProps([id], { textData: { characters: 'Mine' } }, 'Type')
      }, own[1]!)
    await waitUntil('the old texts', async () => (await textOfLayers(own))[0] === before[0])
    expect(await textOfLayers(own)).toEqual(how === 'stop' ? before : [before[0], 'Mine', before[2]])
    expect(await menu().getByRole('textbox').inputValue()).toBe('Anders')
    await press('Back')
  }
  await undo()
  expect((await textOfLayers(own))[2]).toBe(before[2])
  await undo()
  expect(await textOfLayers(own)).toEqual(before)
  await editor.page.evaluate(() => window.__quorixEditor!.ui.set({ actionsOpen: false }))
})

test('texts that are generated while another layer is dragged end up complete or unchanged', async () => {
  const before = await textOfLayers(own)
  const evaluate = editor.page.evaluate.bind(editor.page)
  // an area of the canvas that the menu doesn't cover
  const place = await evaluate(() => {
    const { x, y, zoom } = window.__quorixEditor!.engine.getCamera()
    return { x: (320 - x) / zoom, y: (120 - y) / zoom, width: 80 / zoom, height: 80 / zoom }
  })
  const [other] = (await make({ type: 'RECTANGLE', name: 'Other', ...place })) as [string]
  const { mouse } = app.window
  const frame = (await (await editor.page.frameElement()).boundingBox())!
  let x = frame.x + 360
  for (const how of ['pressed away', 'broken off', 'whole'] as const) {
    const isFromMenu = how === 'pressed away'
    await select([first])
    if (!isFromMenu) await evaluate(() => window.__quorixEditor!.engine.command('DUPLICATE'))
    const asked = await evaluate(() => [...window.__quorixEditor!.selection])
    const layers = await textsIn(asked)
    const half = `{"texts":[{"id":"${layers[0]}","characters":"Ekm`
    const whole = texts(layers, (_id, i) => WORDS[i]!)
    let breakOff = () => {}
    const held = new Promise<void>((done) => {
      breakOff = done
    })
    server.replies = [how === 'whole' ? streamedReply(whole, 9, 60) : { words: [half], held, error: 'gone' }]
    if (isFromMenu) {
      await start('Rewrite text')
      await menu().getByRole('textbox').fill('Anders')
      await press('Rewrite')
    } else await pressPill('Replace content')
    await waitUntil('words in the first text', async () => (await textOfLayers(layers))[0]?.startsWith('Ekm'))
    await mouse.move(x, frame.y + 160)
    await mouse.down()
    for (let step = 0; step < 20; step++) {
      await mouse.move(++x, frame.y + 160)
      if (step === 8) breakOff()
      await new Promise((done) => setTimeout(done, 100))
    }
    await saveScreenshot(`dragging-${how}`)
    await mouse.up()
    const after = how === 'whole' ? WORDS : before
    await waitUntil(`the texts, ${how}`, async () => (await textOfLayers(layers)).join() === after.join())
    await saveScreenshot(`dragged-${how}`)
    if (!isFromMenu) await call('delete_nodes', { nodeIds: asked })
  }
  const moved = await evaluate((id) => window.__quorixEditor!.engine.pageBox([id])!.x, other)
  expect(moved).toBeGreaterThan(place.x)
  await call('delete_nodes', { nodeIds: [other] })
})

test('a model without image input names 400 layers in one undo step, and identical layers get the same name', async () => {
  const rows = (name: string) => ({
    type: 'FRAME',
    name,
    width: 300,
    layoutMode: 'VERTICAL',
    children: Array.from({ length: 66 }, () => ({
      type: 'FRAME',
      name: 'Frame 3',
      layoutMode: 'HORIZONTAL',
      layoutSizingHorizontal: 'FILL',
      children: [
        { type: 'RECTANGLE', name: 'Rectangle 12', width: 20, height: 20 },
        { type: 'ELLIPSE', name: 'Ellipse 4 copy', width: 20, height: 20 },
      ],
    })),
  })
  const lists = await make(rows('List'), rows('Copy'))
  await select(lists)
  const refusal = { status: 400, text: '{"error":{"message":"image input is not supported"}}' }
  const questions = () => server.requests.filter(({ body }) => body).length
  const asked = questions()
  server.replies = [
    { refuse: refusal },
    (body) =>
      streamedReply({
        names: idsInRequest(body, /(\d+:\d+) [A-Z]+ [^\n]*\[rename\]/g).map((id) => ({
          id,
          name: 'Row part',
        })),
      }),
  ]
  await start('Rename layers')
  await closed()
  const names = (await read((await inside(lists)).map(([id]) => id))).map((node) => node?.name)
  expect(names.filter((name) => name === 'Row part')).toHaveLength(396)
  expect(questions() - asked).toBeLessThan(5)
  await start('Rename layers')
  await editor.page
    .getByText(locale === 'tr' ? 'Adlandırılacak katman yok' : 'No layers need renaming')
    .waitFor()
  await undo()
  expect((await read([(await inside(lists))[1]![0]]))[0]?.name).toBe('Frame 3')
  await call('delete_nodes', { nodeIds: lists })
})

test('new duplicates are offered varied content, and a repetitive answer changes nothing', async () => {
  const cards = [first, ...(await make(card('Card', 320), card('Card', 640)))]
  await select(cards)
  await editor.page.evaluate(() => window.__quorixEditor!.engine.command('DUPLICATE'))
  const copies = await editor.page.evaluate(() => window.__quorixEditor!.selection)
  const inCopies = await textsIn(copies)
  await pill().waitFor()
  await saveScreenshot('offer')
  const answer = (same: boolean) => (body: any) =>
    streamedReply(texts(idsInRequest(body, /(\d+:\d+): \\"/g), (id) => (same ? 'Ekmek' : `Ekmek ${id}`)))
  server.replies = [answer(true)]
  const before = await textOfLayers(inCopies)
  await pressPill('Replace content')
  await editor.page.getByText(/Something went wrong|Bir şeyler ters gitti/).waitFor()
  expect(await textOfLayers(inCopies)).toEqual(before)
  server.replies = [answer(false)]
  await select(copies)
  await start('Replace content')
  await press('Replace content')
  await closed()
  expect(new Set(await textOfLayers(inCopies)).size).toBe(9)
  await call('delete_nodes', { nodeIds: [...copies, ...cards] })
})

test('five screens become a prototype that plays in the preview', async () => {
  const screen = (name: string, i: number) => ({
    type: 'FRAME',
    name,
    x: i * 440,
    y: 0,
    width: 390,
    height: 700,
    fills: ['#F9FAFB', '#FDE68A', '#A7F3D0', '#BFDBFE', '#FBCFE8'][i],
    children: [
      {
        type: 'FRAME',
        name: 'Next button',
        x: 40,
        y: 40,
        width: 310,
        height: 56,
        fills: '#111827',
        children: [{ type: 'TEXT', characters: 'Next', x: 20, y: 18, fills: '#FFFFFF' }],
      },
      { type: 'RECTANGLE', name: 'Back', x: 40, y: 140, width: 310, height: 56 },
    ],
  })
  const screens = await make(...['Home', 'List', 'Menu', 'Options', 'Done'].map(screen))
  const parts = await Promise.all(screens.map(async (id) => (await inside([id])).map(([each]) => each)))
  const button = (i: number) => parts[i]!.find((id, at) => at > 0 && id)!
  const backs = (await Promise.all(parts.map(read))).map(
    (nodes, i) => parts[i]![nodes.findIndex((node) => node?.name === 'Back')]!,
  )
  const buttons = (await Promise.all(parts.map(read))).map(
    (nodes, i) => parts[i]![nodes.findIndex((node) => node?.name === 'Next button')]!,
  )
  expect(button(0)).toBeTruthy()
  const link = (sourceId: string, action: string, to?: number) => ({
    sourceId,
    trigger: 'ON_CLICK',
    action,
    ...(to !== undefined && { destinationId: screens[to] }),
  })
  server.replies = [
    streamedReply({
      interactions: [
        ...[
          link(buttons[0]!, 'NAVIGATE', 1),
          link(buttons[1]!, 'OVERLAY', 2),
          link(buttons[2]!, 'OVERLAY', 3),
        ],
        ...[link(backs[3]!, 'CLOSE'), link(backs[1]!, 'BACK'), link(buttons[4]!, 'NAVIGATE', 4)],
      ],
    }),
  ]
  await select(screens)
  await editor.page.evaluate(() => window.__quorixEditor!.ui.set({ rightTab: 'prototype' }))
  await editor.page.locator('.ai-add-interactions button').click()
  await pill().getByText(/5/).waitFor()
  await saveScreenshot('linked')
  expect((await read(buttons)).map((node) => node?.flows)).toEqual([1, 1, 1, 0, 0])
  await pressPill('Preview')
  await waitForPreview(['Home'])
  await clickInPreview(68)
  await waitForPreview(['List'])
  await clickInPreview(68)
  await waitForPreview(['List', 'Menu'])
  await saveScreenshot('preview')
  await clickInPreview(68)
  await waitForPreview(['List', 'Options'])
  await clickInPreview(168)
  await waitForPreview(['List'])
  await editor.page.evaluate(() => window.__quorixEditor!.ui.set({ preview: null }))
  await pressPill('Undo')
  expect((await read([...buttons, ...backs])).every((node) => node?.flows === 0)).toBe(true)
  await call('delete_nodes', { nodeIds: screens })
})

test('a sentence becomes a screen, which keeps its position while its style and texts change', async () => {
  const plan = (...blocks: [string, object][]) =>
    streamedReply({
      name: 'Fiyatlar',
      platform: 'web',
      blocks: blocks.map(([block, props]) => ({ block, props })),
    })
  const page: [string, object][] = [
    ['nav', { brand: 'Taş Fırın', links: ['Ekmekler', 'Fiyatlar', 'Biz'], cta: 'Sipariş ver' }],
    [
      'pricing',
      {
        title: 'Her sofraya bir ekmek',
        plans: ['Hafta sonu', 'Her gün'],
        prices: ['₺120', '₺390'],
        cta: 'Seç',
      },
    ],
    ['footer', { brand: 'Taş Fırın', links: ['İletişim', 'Gizlilik'], legal: '© 2027 Taş Fırın' }],
  ]
  server.replies = [
    plan(...page),
    plan(...page.toSpliced(2, 0, ['table', { columns: ['Ekmek', 'Fiyat'], rows: ['Çavdar, ₺90'] }])),
  ]
  await start('First draft')
  await menu().getByRole('textbox').fill('A pricing page for a bakery')
  await saveScreenshot('draft-form')
  await press('Make it')
  const designs = () =>
    editor.page.evaluate(() => {
      const { engine, store } = window.__quorixEditor!
      const ids = engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []
      return engine.readNodes(ids).map(({ guid, name, size, transform }) => ({
        guid,
        name,
        width: size?.x,
        x: transform?.m02,
        y: transform?.m12,
      }))
    })
  await menu().locator('.ai-styling').waitFor()
  const [draft] = await designs()
  expect(draft).toMatchObject({ name: 'Fiyatlar', width: 1440 })
  await saveScreenshot('draft')
  const changed = async (how: () => Promise<unknown>) => {
    const [before] = await designs()
    await how()
    await waitUntil('the draft built anew', async () => (await designs())[0]?.guid !== before?.guid)
    const now = await designs()
    expect(now).toHaveLength(1)
    expect(now[0]).toMatchObject({ x: draft!.x, y: draft!.y })
  }
  await changed(() =>
    menu()
      .getByRole('radio', { name: words('Dark') })
      .click(),
  )
  await changed(() =>
    menu()
      .getByRole('radio', { name: words('Warm') })
      .click(),
  )
  await saveScreenshot('draft-warm')
  await changed(async () => {
    await menu().getByRole('textbox').last().fill('add a table')
    await press('Change it')
  })
  await saveScreenshot('draft-table')
  for (const _ of [1, 2, 3]) await undo()
  expect(await designs()).toEqual([draft])
  await undo()
  expect(await designs()).toEqual([])
})

test('a crash in the middle of an answer leaves no layers partly renamed', async () => {
  const [page] = await make({
    type: 'FRAME',
    name: 'Shelf',
    x: 0,
    y: 9000,
    width: 400,
    height: 100,
    children: [0, 1, 2].map((i) => ({ type: 'RECTANGLE', name: `Rectangle ${i}`, x: i * 120, width: 100 })),
  })
  const ids = (await inside([page!])).flatMap(([id, type]) => (type === 'FRAME' ? [] : id))
  const names = async () => (await read(ids)).map((node) => node?.name)
  const before = await names()
  server.replies = [{ words: [`{"names":[{"id":"${ids[0]}","name":"Book"},{"id":`], silent: true }]
  await editor.page.evaluate(() => window.__quorixEditor!.ui.set({ actionsOpen: false }))
  await closed()
  await select([page!])
  await start('Rename layers')
  await waitUntil('the first name', async () => (await names())[0] === 'Book')
  await editor.waitUntilSaved()
  await app.end('kill')
  app = await app.restart()
  editor = await openEditor(app, 'Cards', editor.fileKey)
  await expect.poll(names).toEqual(before)
})
