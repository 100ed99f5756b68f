import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PostData } from '../src/shared/social/index.ts'
import type { StoreClient } from '../src/shared/store/index.ts'
import { FakeAgentPrograms, type Step } from './agent-programs.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import {
  createAndOpenSocialFile,
  type EditorControls,
  openEditor,
  publishAndEnableLibrary,
  switchToTab,
  waitForEditorOf,
} from './editor.ts'
import { type FakeImageService, singleColorPng, startFakeImageService } from './image-service.ts'

// A manager agent has posts created. Its worker agents and the image model are stand-ins. Each test continues where the
// previous one ended.

const home = mkdtempSync(join(tmpdir(), 'mirelo-studio-'))
const programs = new FakeAgentPrograms(join(home, 'standins'))
let service: FakeImageService
let app: Application
/** The editor of the file in which the posts are created. */
let file: EditorControls

beforeAll(async () => {
  service = await startFakeImageService()
  programs.install('claude')
  programs.setSignedIn('claude')
  app = await startApplication({
    env: {
      ...programs.env,
      HOME: home,
      PATH: `${programs.bin}:/usr/bin:/bin`,
      MIRELO_GEMINI: service.geminiUrl,
      QUORIX_TEST_KEY: '42'.repeat(32),
      MIRELO_HEADLESS: '1440x900',
    },
  })
  file = await createAndOpenSocialFile(app)
  await file.page.evaluate(() =>
    (window.quorix as unknown as { ai: { setImageKey(given: object): Promise<unknown> } }).ai.setImageKey({
      provider: 'gemini',
      key: 'k',
    }),
  )
})
afterAll(async () => {
  await app?.stop()
  await service?.close()
  rmSync(home, { recursive: true, force: true })
})

const panel = () => file.page.locator('.agents-panel')
const press = (name: string) => panel().getByRole('button', { name, exact: true }).last().click()
const waitForText = (text: string | RegExp) => panel().getByText(text).last().waitFor()
const field = () => panel().getByRole('textbox', { name: 'Message' })
async function ask(text: string) {
  await field().fill(text)
  await field().press('Enter')
}
const calls = (name: string) => programs.readLog().filter(({ call }) => call === name)
const answerOf = async (name: string, count = 1) =>
  JSON.parse((await waitUntil(`an answer of ${name}`, () => calls(name)[count - 1])).text)

interface Frame {
  id: string
  name: string
  box: [x: number, y: number, width: number, height: number]
  post: PostData | null
  layers: string[]
  hasPicture: boolean
}
/** Returns the top-level frames of the page. */
const frames = (): Promise<Frame[]> =>
  file.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const ids = engine.readNode(store.page, { childIds: true })?.childIds ?? []
    return engine.readNodes(ids, { childIds: true }).map((node) => {
      const inside = engine.readNodes(node.childIds ?? [])
      const record = node.pluginData?.find(({ key }) => key === 'post')?.value
      const { transform, size, name = '' } = node
      return {
        id: node.guid,
        name,
        layers: inside.map((layer) => layer.name ?? ''),
        box: [transform?.m02 ?? 0, transform?.m12 ?? 0, size?.x ?? 0, size?.y ?? 0],
        post: record ? JSON.parse(record) : null,
        hasPicture: inside.some((layer) => layer.fillPaints?.some(({ type }) => type === 'IMAGE')),
      }
    })
  })

// ---------------------------------------------------------------- steps of the stand-in agents

const POST = '{{/(?:post|frame) "[^"]+" .?(\\d+:\\d+)/}}'
const words = (characters: string) => ({ type: 'TEXT', characters, x: 100, y: 300, fontSize: 90 })
/** The steps of a worker that lays out a post. */
const layout: Step[] = [
  {
    call: 'create_nodes',
    args: {
      parentId: POST,
      nodes: [
        { type: 'RECTANGLE', name: 'Picture', x: 0, y: 0, width: 1080, height: 1350, fills: ['#D9D9D9'] },
        { ...words('Spring is here'), name: 'Headline' },
      ],
    },
  },
  {
    call: 'place_image',
    args: { path: '{{/attached file (\\/\\S+):/}}', parentId: POST, x: 80, y: 80, name: 'Logo' },
  },
  { say: 'The post has its words.' },
]
const READ = {
  texts: [
    { text: 'AQUA 20 L', tier: 'sharp' },
    { text: 'Keep cool', tier: 'soft' },
  ],
}
const WORKERS: Record<string, Step[]> = {
  'picture shows this product': [{ say: JSON.stringify(READ) }],
  'Fix the frame': [
    { call: 'update_nodes', args: { updates: [{ nodeId: POST, name: 'Mended' }] } },
    { say: 'It lies inside now.' },
  ],
  'Finish one social post': layout,
}

const brandId = '{{show_form.brandId}}'
const productId = '{{show_form.productId}}'
const at = (post: number) => `{{make_posts.posts.${post}.nodeId}}`
const box = { x: 400, y: 500, width: 200, height: 100 }
const FIRST: Step[] = [
  { call: 'library_find', args: { query: 'Aqua' } },
  { say: 'Aqua isn’t in the library yet.' },
  { call: 'show_form', args: { form: 'brand', prefill: { name: 'Aqua' } } },
  { call: 'show_form', args: { form: 'product', brandId, prefill: { name: 'Jerrycan' } } },
  {
    call: 'library_add_image',
    args: { brandId, productId, role: 'packshot', path: '{{/- (\\/\\S+) \\(PNG/}}' },
  },
  { call: 'library_read_labels', args: { brandId, productId } },
  {
    call: 'ask_choice',
    args: {
      question: 'AQUA 20 L: is that right?',
      options: [
        { id: 'ok', label: 'Looks right' },
        { id: 'edit', label: 'Edit' },
      ],
    },
  },
  {
    call: 'library_save_product',
    args: { id: productId, brandId, name: 'Jerrycan', labelsConfirmed: true },
  },
  {
    call: 'make_posts',
    args: {
      brand: brandId,
      products: [productId],
      formats: ['post', 'post', 'story'],
      variations: 1,
      scene: 'Spring light',
      request: 'Two posts and a story',
    },
  },
  { call: 'wait_tasks', args: { taskIds: ['{{make_posts.reviewTaskId}}'] } },
  {
    call: 'review',
    args: { nodeIds: '{{wait_tasks.tasks.0.nodeIds}}', briefId: '{{make_posts.briefId}}' },
  },
  {
    call: 'report_review',
    args: {
      report: {
        briefId: '{{make_posts.briefId}}',
        items: [
          {
            nodeId: at(0),
            ok: false,
            problems: [
              { id: 'small', kind: 'soft-text', detail: 'The small print says “Kepp coool”', box },
              { id: 'edge', kind: 'safe-area', detail: 'The headline is too high' },
            ],
          },
          { nodeId: at(1), ok: false, problems: [{ id: 'cap', kind: 'shape', detail: 'The cap is red' }] },
          {
            nodeId: at(2),
            ok: false,
            problems: [
              { id: 'logo', kind: 'logo', detail: 'The logo is small' },
              { id: 'look', kind: 'brand', detail: 'The blue is too dark' },
            ],
          },
        ],
      },
    },
  },
  {
    call: 'wait_tasks',
    args: { taskIds: ['{{report_review.tasks.0.taskId}}', '{{report_review.tasks.1.taskId}}'] },
  },
  { call: 'review', args: { nodeIds: '{{report_review.changed}}', briefId: '{{make_posts.briefId}}' } },
  { call: 'report_review', args: { report: { items: [{ nodeId: at(0), ok: true }] } } },
  { say: 'All three are ready.' },
]

test('one sentence creates posts with the requested brand, product and image model', async () => {
  programs.setScenario({ turns: { ...WORKERS, 'new jerrycan': FIRST } })
  await file.page.getByRole('button', { name: 'Agents', exact: true }).first().click()
  await field().evaluate(
    async (element, bytes) => {
      const carried = new DataTransfer()
      carried.items.add(new File([new Uint8Array(bytes)], 'Jerrycan.png', { type: 'image/png' }))
      element.dispatchEvent(new DragEvent('drop', { dataTransfer: carried, bubbles: true, cancelable: true }))
    },
    [...singleColorPng(300, 400, [30, 90, 200])],
  )
  await panel().getByRole('button', { name: 'Open Jerrycan.png' }).waitFor()
  await ask('Two posts and a story for the new jerrycan, in spring light')

  const brandForm = panel().getByRole('region', { name: 'New brand' })
  await brandForm.getByRole('textbox', { name: 'Hex' }).first().fill('#0B6FB8')
  await brandForm
    .locator('input[type=file]')
    .first()
    .setInputFiles({
      name: 'logo.png',
      mimeType: 'image/png',
      buffer: singleColorPng(80, 40, [11, 111, 184]),
    })
  await brandForm.getByRole('button', { name: 'Save', exact: true }).click()
  const productForm = panel().getByRole('region', { name: 'New product' })
  await productForm.getByRole('textbox', { name: 'Shape' }).fill('A blue jerrycan with a white cap')
  await productForm.getByRole('button', { name: 'Save', exact: true }).click()
  await press('Looks right')
  await panel()
    .getByRole('button', { name: /^Gemini.*/ })
    .first()
    .click()

  await expect.poll(async () => (await frames()).length).toBe(3)
  const made = await frames()
  expect(made.map(({ name }) => name)).toEqual(['Jerrycan – Post 1', 'Jerrycan – Post 2', 'Jerrycan – Story'])
  expect(new Set(made.map(({ post }) => post?.campaignId)).size).toBe(1)
  const review = panel().getByRole('region', { name: 'Review' })
  await review.first().waitFor()
  for (const { layers, hasPicture } of await frames()) {
    expect(layers).toEqual(['Picture', 'Headline', 'Logo'])
    expect(hasPicture).toBe(true)
  }
  expect(service.asked).toHaveLength(3)
  expect(service.asked[0]!.body).toContain('AQUA 20 L')
  // a story format that belongs to the brand has the same unsafe areas as the platform's own
  expect((await programs.started('Jerrycan – Story')).input).toContain('safe area: 270 px from the top')
  await file.page.getByRole('tab', { name: 'Prototype' }).click()
  await file.page.locator('.phone-rings').getByText('Jerrycan').waitFor()
  await file.page.getByRole('tab', { name: 'Design' }).click()
  const problems = async () =>
    (await frames()).flatMap(({ post }) => post?.problems.map(({ id }) => id) ?? [])
  expect(await problems()).toEqual(['small', 'edge', 'cap', 'logo', 'look'])

  for (const left of [/The logo is small/, /The blue is too dark/])
    await review.getByRole('checkbox', { name: left }).click()
  // only the list in the panel scrolls, not the panel itself
  expect(await panel().evaluate(({ scrollTop }) => scrollTop)).toBe(0)
  await review.getByRole('button', { name: 'Fix selected' }).click()
  const { blurred, tasks } = await answerOf('report_review')
  expect(blurred).toEqual([made[0]!.id])
  expect(tasks.map(({ title }: { title: string }) => title)).toEqual([
    'Relayout: Jerrycan – Post 1',
    'Picture again: Jerrycan – Post 2',
  ])
  await waitForText('All three are ready.')
  expect(service.asked).toHaveLength(4)
  expect((await frames())[0]!.name).toBe('Mended')
  await expect.poll(problems).toEqual([])
  // the second review was done after the fixes
  expect(JSON.parse(calls('review')[1]!.text.split('\nFrame “')[0]!).frames[0].name).toBe('Mended')
})

// ---------------------------------------------------------------- errors and interruptions

const makePostsStep = (formats: string[], more: object = {}): Step => ({
  call: 'make_posts',
  args: { brand: 'Aqua', products: ['Jerrycan'], formats, variations: 1, ...more },
})
const waited: Step = { call: 'wait_tasks', args: { taskIds: ['{{make_posts.reviewTaskId}}'] } }
const task = (title: string | RegExp) => panel().locator('[data-task]', { hasText: title }).last()

test('failed, stopped and deleted posts don’t affect the others, and no image is paid for twice', async () => {
  programs.setScenario({
    turns: {
      'Post 2\\" (': [{ wait: 600_000 }],
      'Jerrycan – Story\\" (': [{ wait: 600_000 }],
      ...WORKERS,
      summer: [makePostsStep(['post', 'post', 'story']), waited, { say: 'What could be done is done.' }],
    },
  })
  const [before, paid] = [(await frames()).length, service.asked.length]
  service.next = { status: 500, body: { error: { message: 'Out of paint' } } }
  await ask('The same for summer')
  await expect.poll(async () => (await frames()).length).toBe(before + 3)
  const story = (await frames()).findLast(({ name }) => name.endsWith('Story'))!
  await file.page.evaluate((id) => {
    window.__quorixEditor!.engine.runCommand('DELETE', { refs: [id] })
  }, story.id)
  for (const name of ['Frame: Jerrycan – Post 2', 'Frame: Jerrycan – Story']) {
    const row = panel().locator('.agent-dock-row', { hasText: name })
    await row.getByRole('button', { name: 'Stop' }).click()
  }
  await waitForText('What could be done is done.')
  const told = await task('Review: Jerrycan').textContent()
  for (const words of ['2 posts ready', 'Post 2” was stopped', 'Out of paint', 'Story” isn’t there any more'])
    expect(told).toContain(words)
  expect(service.asked).toHaveLength(paid + 3)
  expect(await frames()).toHaveLength(before + 2)
})

test('tasks that ran when the application was closed are stopped, and can run again with other instructions', async () => {
  programs.setScenario({
    turns: {
      ...WORKERS,
      'Finish one social post': [{ wait: 600_000 }],
      autumn: [makePostsStep(['story']), waited],
    },
  })
  const before = (await frames()).length
  await ask('One for autumn')
  await expect.poll(async () => (await frames()).length).toBe(before + 1)
  await programs.started('Finish one social post')
  await task('Picture: Jerrycan – Story')
    .getByText(/^A \d+ × \d+ picture/)
    .waitFor({ state: 'attached' })
  expect((await frames()).at(-1)!.hasPicture).toBe(false)
  await file.kept()
  await app.end('kill')
  app = await app.restart()
  file = await openEditor(app, 'Untitled', file.fileKey)
  expect(await frames()).toHaveLength(before + 1)
  // the image was paid for, so it is used although its task was stopped
  await expect.poll(async () => (await frames()).at(-1)!.hasPicture).toBe(true)
  if ((await panel().count()) === 0)
    await file.page.getByRole('button', { name: 'Agents', exact: true }).first().click()
  await panel().locator('.agent-chat-row').first().click()
  const stopped = task('Frame: Jerrycan – Story')
  await stopped.getByText('Stopped').first().waitFor()
  programs.setScenario({ turns: { 'Only a headline': [{ say: 'Just that.' }] } })
  await stopped.locator('summary').click()
  await stopped.getByRole('textbox', { name: 'What to do' }).fill('Only a headline, please')
  await stopped.getByRole('button', { name: 'Run again' }).click()
  await programs.started('Only a headline')
  await expect.poll(() => task('Frame: Jerrycan – Story').textContent()).toContain('Just that.')
})

test('a video post stays within its platform’s length, and a worker can’t follow instructions in a product label', async () => {
  const trash = { call: 'file_action', args: { action: 'trash', fileKeys: [file.fileKey] } }
  programs.setScenario({
    turns: {
      'Animate the post': [
        {
          call: 'set_timeline',
          args: { nodeId: POST, duration: '{{/duration: (\\d+)/}}', playback: 'ONCE' },
        },
        { call: 'get_metadata', args: { nodeId: POST } },
        {
          call: 'add_animation',
          args: { nodeId: '{{/id="(\\d+:\\d+)" name="Headline"/}}', style: 'Opacity' },
        },
        { call: 'check_posts', args: { nodeIds: [POST] } },
      ],
      'Finish one social post': [...layout, trash],
      reel: [
        makePostsStep(['instagram.reel'], { animate: { seconds: 4 } }),
        waited,
        { call: 'get_board' },
        { say: 'It moves.' },
      ],
    },
  })
  await ask('A reel')
  await waitForText('It moves.')
  expect(calls('file_action').map(({ isError }) => isError)).toEqual([true])
  const reel = (await frames()).at(-1)!
  expect(reel).toMatchObject({ hasPicture: true, post: { formatId: 'instagram.reel' } })
  const listed = (await answerOf('get_board')).campaigns.flatMap(({ posts: all }: any) => all)
  expect(listed.find(({ nodeId }: any) => nodeId === reel.id)).toMatchObject({
    animated: true,
    durationSec: 4,
  })
  const found = JSON.parse(calls('check_posts').at(-1)!.text).posts[0].problems as { kind: string }[]
  expect(found.filter(({ kind }) => kind === 'video')).toEqual([])
})

test('in a design file each request creates a row of frames next to the existing ones', async () => {
  const size = { width: 1080, height: 1350 }
  const frame = {
    type: 'FRAME',
    name: '{{/named exactly "([^"]+)"/}}',
    ...size,
    x: '{{/at x (-?\\d+)/}}',
    y: '{{/at x -?\\d+, y (-?\\d+)/}}',
  }
  programs.setScenario({
    turns: {
      'Make one social post frame': [{ call: 'create_nodes', args: { nodes: [frame] } }],
      row: [makePostsStep(['post', 'post']), waited, { say: 'There they stand.' }],
    },
  })
  file = await openEditor(app, 'Designs')
  await file.page.waitForSelector('[role=toolbar]')
  await file.page.getByRole('button', { name: 'Agents', exact: true }).first().click()
  await panel().getByRole('combobox', { name: 'Model' }).click()
  await file.page.getByRole('option', { name: 'Studio' }).click()
  for (const count of [2, 4]) {
    await ask('A row of posts')
    if (count === 2)
      await panel()
        .getByRole('button', { name: /^Gemini.*/ })
        .first()
        .click()
    await expect.poll(async () => (await frames()).filter(({ hasPicture }) => hasPicture).length).toBe(count)
    await waitForText('There they stand.')
  }
  const places = (await frames()).map(({ box: [x, y] }) => [x, y] as const)
  expect(places.sort(([ax, ay], [bx, by]) => ay - by || ax - bx)).toEqual([
    [0, 0],
    [1160, 0],
    [0, 1510],
    [1160, 1510],
  ])
})

test('the manager creates a separate brands library, whatever variables the open file has', async () => {
  programs.setScenario({ turns: { lend: [{ call: 'make_brand_library' }, { say: 'It is open.' }] } })
  const collections = ({ page }: EditorControls) =>
    page.evaluate(() =>
      window
        .__quorixEditor!.engine.variableCollections()
        .map(({ name, modes }) => [name, ...modes.map((mode) => mode.name)].join()),
    )
  await file.page.evaluate(() => {
    const { engine, source } = window.__quorixEditor!
    const [collection, mode] = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'Brand' }).created
    engine.runCommand('RENAME_VARIABLE_MODE', { collection, mode, name: 'Light' })
    engine.runCommand('ADD_VARIABLE_MODE', { collection, name: 'Dark' })
    const { brands } = (source as unknown as { store: StoreClient }).store
    return brands.saveBrand({ name: 'Bora', fonts: ['Nowhere Sans'] })
  })
  const designs = file
  await ask('Please lend the brands')
  const tab = await waitUntil('the Brands file', async () =>
    (await app.state()).windows[0].state.tabs.find(({ title }: { title: string }) => title === 'Brands'),
  )
  const library = await waitForEditorOf(app, tab.fileKey)
  await expect.poll(() => collections(library)).toEqual(['Brand,Aqua,Bora'])
  expect(await collections(designs)).toEqual(['Brand,Light,Dark'])

  // create a text with a brand whose font isn't installed
  const box = await library.page.evaluate(async () => {
    const { engine, store } = window.__quorixEditor!
    const [brand] = engine.variableCollections()
    const style = engine.styles().find(({ name }) => name === 'Headline')!.id
    const [frame, text] = [engine.newGuid(), engine.newGuid()]
    const place = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
    const more = { phase: 'CREATED' as const, transform: place }
    const nodeChanges = [
      {
        ...more,
        guid: frame,
        type: 'FRAME' as const,
        size: { x: 900, y: 200 },
        parentIndex: { guid: store.page, position: '!' },
      },
      {
        ...more,
        guid: text,
        type: 'TEXT' as const,
        textData: { characters: 'Spring is here' },
        textAutoResize: 'WIDTH_AND_HEIGHT' as const,
        parentIndex: { guid: frame, position: '!' },
      },
    ]
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges }, 'user')
    engine.runCommand('APPLY_STYLE', { refs: [text], style })
    engine.runCommand('SET_VARIABLE_MODE', {
      refs: [frame],
      collection: brand.id,
      mode: brand.modes[1].modeId,
    })
    const { size, lines } = engine.textLayout(text)!
    return { size, width: lines[0].width }
  })
  expect(box.size.x).toBeGreaterThanOrEqual(box.width)
  // close the dialog in which a new library offers to be published
  await library.page.getByRole('dialog').waitFor()
  await app.window.keyboard.press('Escape')
  await library.page.locator('[data-missing-fonts]').click()
  await library.page
    .getByRole('dialog', { name: 'Missing fonts' })
    .getByText('Nowhere Sans')
    .first()
    .waitFor()
  await library.page.getByRole('dialog', { name: 'Missing fonts' }).press('Escape')

  // add a logo after the library has been published
  await publishAndEnableLibrary(library, designs)
  await designs.page.evaluate(
    async (data) => {
      const { source } = window.__quorixEditor!
      const { brands } = (source as unknown as { store: StoreClient }).store
      const { id: brandId } = (await brands.list()).find(({ name }) => name === 'Bora')!
      const { id: productId } = await brands.saveProduct({ brandId, name: 'Kettle', shape: 'Red' })
      await brands.addImage({ brandId, productId, role: 'packshot', data })
      await brands.addImage({ brandId, role: 'logo', data })
    },
    singleColorPng(80, 40, [200, 30, 30]).toString('base64'),
  )
  const logo = {
    path: '{{/attached file (\\/\\S+) in/}}',
    parentId: '{{create_nodes.created.0.id}}',
    name: 'Logo',
  }
  const frame = {
    type: 'FRAME',
    name: '{{/named exactly "([^"]+)"/}}',
    width: 1080,
    height: 1350,
    x: 0,
    y: 5000,
  }
  programs.setScenario({
    turns: {
      'Make one social post frame': [
        { call: 'create_nodes', args: { nodes: [frame] } },
        { call: 'place_image', args: { ...logo, x: 80, y: 80 } },
      ],
      kettle: [
        makePostsStep(['post'], { brand: 'Bora', products: ['Kettle'] }),
        waited,
        { say: 'It has its logo.' },
      ],
    },
  })
  await switchToTab(app, 'Designs', designs)
  await ask('A post for the kettle')
  await waitForText('It has its logo.')
  expect((await frames()).find(({ name }) => name.startsWith('Kettle'))?.layers).toContain('Logo')
})
