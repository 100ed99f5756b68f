import { afterAll, beforeAll, expect, test } from 'vitest'
import type { TabbarBridge } from '../src/shared/bridge.ts'
import { connectExternalAgent, type ExternalAgent } from './agent-client.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, waitForEditorOf } from './editor.ts'

// A user and an agent work in the same file. Each test continues where the previous one ended.

let app: Application
let agent: ExternalAgent
let editor: EditorControls
beforeAll(async () => {
  app = await startApplication({ env: { QUORIX_TEST_KEY: '42'.repeat(32) } })
  agent = await connectExternalAgent(app)
})
afterAll(async () => {
  await agent?.close()
  await app?.stop()
})

const call: ExternalAgent['call'] = (...of) => agent.call(...of)
const json: ExternalAgent['json'] = (...of) => agent.json(...of)

/** Returns the current page, selection and camera, which an agent's work must not change. */
const currentView = () =>
  editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return { page: store.page, selection: [...store.selection.refs], camera: engine.getCamera() }
  })
const names = () =>
  editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const ids = engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []
    return engine.readNodes(ids, { fields: ['name'] }).map(({ name }) => name)
  })
const boxOf = (id: string) =>
  editor.page.evaluate((ref) => {
    const { x, y } = window.__quorixEditor!.engine.readNode(ref, { fields: ['size'] })!.size!
    return [x, y]
  }, id)

const photo = (color = '#3366cc') =>
  editor.page.evaluate((fill) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 350, height: 180 })
    const context = canvas.getContext('2d')!
    context.fillStyle = fill
    context.fillRect(0, 0, 175, 180)
    return canvas.toDataURL('image/png').split(',')[1]!
  }, color)
const entry = (title: string, note: string) => ({
  type: 'FRAME',
  name: title,
  layoutMode: 'HORIZONTAL',
  layoutSizingHorizontal: 'FILL',
  itemSpacing: 12,
  padding: 12,
  cornerRadius: 12,
  fills: '#FFFFFF',
  children: [
    { type: 'ELLIPSE', width: 40, height: 40, fills: '#F59E0B' },
    {
      type: 'FRAME',
      name: 'Words',
      layoutMode: 'VERTICAL',
      layoutSizingHorizontal: 'FILL',
      fills: [],
      children: [
        { type: 'TEXT', characters: title, fontStyle: 'Semi Bold', layoutSizingHorizontal: 'FILL' },
        { type: 'TEXT', characters: note, fontSize: 13, layoutSizingHorizontal: 'FILL' },
      ],
    },
  ],
})
const ICON = '<svg viewBox="0 0 24 24" width="24" height="24"><path d="M4 7h16v3H4zM4 14h10v3H4z"/></svg>'

let [phone, loose] = ['', '']

test('an agent creates a phone screen with one call, without moving the user’s view', async () => {
  editor = await openEditor(app, 'Screens')
  await editor.page.waitForSelector('[role=toolbar]')
  await editor.page.waitForFunction(() => document.hasFocus())
  await app.window.keyboard.press('r')
  await editor.drag([500, 300], [600, 400])
  const before = await currentView()
  expect(before.selection).toHaveLength(1)

  expect(await json('get_selection')).toMatchObject({ file: 'Screens', selection: [{ type: 'RECTANGLE' }] })
  const made = await json('create_nodes', {
    nodes: [
      {
        type: 'FRAME',
        name: 'Phone',
        layoutMode: 'VERTICAL',
        width: 390,
        padding: 20,
        itemSpacing: 16,
        LayoutMode: 'VERTICAL',
        fills: '#F3F4F6',
        children: [
          { type: 'TEXT', characters: 'Good morning', fontStyle: 'Bold', fontSize: 28 },
          { type: 'FRAME', name: 'Menu', svg: ICON },
          {
            type: 'RECTANGLE',
            name: 'Photo',
            height: 180,
            layoutSizingHorizontal: 'FILL',
            image: { data: await photo(), name: 'Photo' },
          },
          entry('Coffee with Ada', '9:30 · Kitchen'),
          entry('Review of the new screens', '11:00 · Room 4, with everybody who has time for it'),
        ],
      },
      { type: 'FRAME', name: 'Loose', width: 100, height: 100, layoutSizingHorizontal: 'FILL' },
    ],
  })
  const told = JSON.stringify(made)
  for (const reason of ['LayoutMode', 'layoutSizingHorizontal']) expect(told).toContain(reason)
  ;[phone, loose] = made.created.map(({ id }: { id: string }) => id)
  const [width, height] = await boxOf(phone)
  expect(width).toBe(390)
  expect(height).toBeGreaterThan(400)

  const mended = await json('update_nodes', {
    updates: [
      { nodeId: phone, layoutMode: 'VERTICAL', cornerRadius: 32 },
      { nodeId: loose, width: 120 },
    ],
  })
  expect(JSON.stringify(mended)).not.toContain('notApplied')
  expect(await boxOf(loose)).toEqual([120, 100])

  const shot = await call('get_screenshot', { nodeId: phone, maxSize: 2048 })
  const differing = await editor.page.evaluate(
    async ([id, data]) => {
      const { engine } = window.__quorixEditor!
      const settings = { imageType: 'PNG', constraint: { type: 'CONTENT_SCALE', value: 2 } }
      const exported = engine.exportNodes([id], settings)
      if (exported.status !== 'ok' || !('pixels' in exported)) throw new Error(exported.status)
      const { pixels, width, height } = exported.pixels as {
        pixels: Uint8ClampedArray<ArrayBuffer>
        width: number
        height: number
      }
      const picture = Object.assign(new Image(), { src: `data:image/png;base64,${data}` })
      await picture.decode()
      if (picture.width !== width || picture.height !== height) return `${picture.width}×${picture.height}`
      const context = new OffscreenCanvas(width, height).getContext('2d')!
      context.drawImage(picture, 0, 0)
      const shown = context.getImageData(0, 0, width, height).data
      return shown.filter((value, i) => Math.abs(value - pixels[i]!) > 2).length
    },
    [phone, shot.content[0]!.data!] as const,
  )
  expect(differing).toBe(0)
  expect(await currentView()).toEqual(before)
})

test('an agent’s changes can be undone by the user, and are still there when the file is reopened', async () => {
  const { keyboard } = app.window
  const all = await names()
  expect(all).toEqual(['Rectangle 1', 'Phone', 'Loose'])
  await keyboard.press('Control+z')
  await waitUntil('the change to be taken back', async () => (await boxOf(loose))[0] === 100)
  expect(await names()).toEqual(all)
  await keyboard.press('Control+z')
  await waitUntil('the layers’ end', async () => (await names()).length === 1)
  await keyboard.press('Control+Shift+Z')
  await keyboard.press('Control+Shift+Z')
  await waitUntil('the layers', async () => (await names()).length === 3)

  const { created: wall } = await json('run_command', {
    engineCommand: 'CREATE_PAGE',
    args: { name: 'Wall' },
  })
  const colors = ['#ff0000', '#00ff00', '#0000ff']
  const photos = await Promise.all(colors.map((color) => photo(color)))
  await json('create_nodes', {
    parentId: wall[0],
    nodes: photos.map((data, i) => ({
      type: 'RECTANGLE',
      x: i * 100,
      y: 0,
      width: 100,
      height: 100,
      image: { data },
    })),
  })
  const before = await editor.readDocument()
  await editor.waitUntilSaved()
  const { tabs } = (await app.state()).windows[0].state
  const { id } = tabs.find(({ fileKey }: { fileKey: string }) => fileKey === editor.fileKey)
  const strip = await app.frame('tabbar')
  await strip.evaluate((tabId) => (window.quorix as TabbarBridge).tabs.close({ tabId }), id)
  await waitUntil('the tab’s end', async () => (await app.state()).windows[0].state.tabs.length < tabs.length)
  await openEditor(app, 'Screens', editor.fileKey)
  editor = await waitForEditorOf(app, editor.fileKey)
  await editor.page.waitForSelector('[role=toolbar]')
  expect(await editor.readDocument()).toEqual(before)

  // a screenshot of a page that hasn't been opened yet includes all its photos
  const { content } = await call('get_screenshot', { nodeId: wall[0] })
  expect(content[1]!.text).toBe('600 × 200 px of the page Wall')
  const seen = await editor.page.evaluate(async (data) => {
    const picture = Object.assign(new Image(), { src: `data:image/png;base64,${data}` })
    await picture.decode()
    const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!
    context.drawImage(picture, 0, 0)
    return [20, 220, 420].map((x) => [...context.getImageData(x, 100, 1, 1).data.slice(0, 3)])
  }, content[0]!.data!)
  expect(seen).toEqual([
    [255, 0, 0],
    [0, 255, 0],
    [0, 0, 255],
  ])
})

/** Returns the centre of a layer, in coordinates of the editor's page. */
const middleOf = (id: string) =>
  editor.page.evaluate((ref): [number, number] => {
    const { engine, canvas } = window.__quorixEditor!
    const { x: left, y: top } = canvas!.getBoundingClientRect()
    const { x, y, zoom } = engine.getCamera()
    const { transform, size } = engine.readNode(ref, { fields: ['transform', 'size'] })!
    const { m02, m12 } = transform!
    return [left + x + (m02 + size!.x / 2) * zoom, top + y + (m12 + size!.y / 2) * zoom]
  }, id)

/**
 * Lets the agent resize a layer while the user does something else. Returns whether the change waited until the user
 * had finished.
 */
async function resizeDuring(width: number, start: () => Promise<unknown>, end: () => Promise<unknown>) {
  let answered = false
  const change = json('update_nodes', { updates: [{ nodeId: loose, width }] }).then(() => (answered = true))
  await start()
  const waited = !answered && (await boxOf(loose))[0] !== width
  await end()
  await change
  expect(await boxOf(loose)).toEqual([width, 100])
  return waited
}

const DRAG_MS = 1500

test('an agent’s change waits until the user has finished dragging or typing', async () => {
  const { keyboard, mouse } = app.window
  await editor.page.waitForFunction(() => document.hasFocus())
  const [own] = await editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    engine.setCamera({ x: 300, y: 100, zoom: 0.5 })
    return engine.readNode(store.page, { fields: [], childIds: true })!.childIds!
  })
  const frame = (await (await editor.page.frameElement()).boundingBox())!
  const from = await middleOf(own!)
  const at = (step: number) => [frame.x + from[0] + step, frame.y + from[1] + step] as const
  await mouse.move(...at(0))
  await mouse.down()
  await mouse.move(...at(20), { steps: 4 })
  const drag = async () => {
    for (const end = Date.now() + DRAG_MS; Date.now() < end; ) {
      await mouse.move(...at(20 + Math.random() * 20))
      await new Promise((done) => setTimeout(done, 30))
    }
    await mouse.move(...at(60))
  }
  expect(await resizeDuring(130, drag, () => mouse.up())).toBe(true)
  expect((await middleOf(own!)).map((to, i) => Math.round(to - from[i]!))).toEqual([60, 60])

  await keyboard.press('Escape')
  await keyboard.press('t')
  await editor.click(900, 700)
  await keyboard.type('While I ')
  const type = async () => {
    await keyboard.type('write, nobody', { delay: 40 })
  }
  await resizeDuring(140, type, async () => {
    await keyboard.type(' disturbs')
    await keyboard.press('Escape')
  })
  expect(await names()).toContain('While I write, nobody disturbs')

  // the user is editing the text that the agent formats
  const [text] = (await currentView()).selection
  await keyboard.press('Enter')
  await keyboard.press('ArrowRight')
  await json('update_nodes', { updates: [{ nodeId: text, fontSize: 40, fills: '#FF0000' }] })
  const styled = () =>
    editor.page.evaluate((id) => {
      const { fontSize, fillPaints, textData } = window.__quorixEditor!.engine.readNode(id!)!
      return [fontSize, fillPaints![0]!.color!.r, textData!.styleOverrideTable?.length ?? 0]
    }, text)
  expect(await styled()).toEqual([40, 1, 0])
  // an agent can't delete a text while the user is editing it
  const { content } = await call('delete_nodes', { nodeIds: [text] })
  expect(content[0]?.text).toContain('the user is writing')
  await keyboard.type('!')
  await keyboard.press('Escape')
  expect(await names()).toContain('While I write, nobody disturbs!')

  const { created } = await json('create_nodes', {
    nodes: [{ type: 'FRAME', width: 300, height: 300, children: [{ type: 'RECTANGLE', x: 10, y: 10 }] }],
  })
  const fitted = await json('run_command', { command: 'object.resize-to-fit', nodeId: created[0].id })
  expect(fitted.selection).toMatchObject([{ width: 100, height: 100 }])
  await call('delete_nodes', { nodeIds: [created[0].id] })
})

test('clicking an agent’s avatar follows it from page to page, until the user moves the view', async () => {
  const { keyboard, mouse } = app.window
  const face = editor.page.getByRole('button', { name: 'Follow Claude Code' })
  const bell = editor.page.getByText('Following Claude Code')
  const isFollowing = () => bell.isVisible()
  const follow = async () => {
    await face.click()
    await bell.waitFor()
  }
  const { page: ownPage } = await currentView()
  await follow()
  const { page } = await json('set_current_page', { pageId: 'Thumbnail' })
  const far = { type: 'FRAME', name: 'Far', x: 9000, y: 7000, width: 400, height: 300 }
  const { created } = await json('create_nodes', { nodes: [far] })
  await waitUntil('the agent’s page', async () => (await currentView()).page === page.id)
  const canvas = await editor.page.evaluate(() => {
    const { x, y, width, height } = window.__quorixEditor!.canvas!.getBoundingClientRect()
    return [x + width / 2, y + height / 2]
  })
  // Whether the layer is in the middle of the part of the canvas that panels don't cover
  const isInMiddle = async () =>
    (await middleOf(created[0].id)).every((at, i) => Math.abs(at - canvas[i]!) < 60)
  await waitUntil('its layer in the middle', isInMiddle)

  await editor.page.getByRole('textbox').first().focus()
  await keyboard.type('12')
  expect(await isFollowing()).toBe(true)
  const ends: Record<string, () => Promise<unknown>> = {
    escape: () => keyboard.press('Escape'),
    key: () => keyboard.press('v'),
    async wheel() {
      await editor.moveTo(canvas[0]!, canvas[1]!)
      await mouse.wheel(0, 40)
    },
    page: () => editor.page.getByText('Page 1', { exact: true }).click(),
  }
  for (const [how, end] of Object.entries(ends)) {
    if (!(await isFollowing())) await follow()
    await editor.page.evaluate(() => (document.activeElement as HTMLElement).blur())
    await end()
    await waitUntil(`the end of following by ${how}`, async () => !(await isFollowing()))
  }
  await json('update_nodes', { updates: [{ nodeId: created[0].id, width: 500 }] })
  expect((await currentView()).page).toBe(ownPage)
})

test('requests that would block the editor for long are refused with a reason and change nothing', async () => {
  const { page, yourPage } = await json('get_selection')
  expect([page.name, yourPage.name]).toEqual(['Page 1', 'Thumbnail'])
  const count = () =>
    editor.page.evaluate(
      (id) => window.__quorixEditor!.engine.readNodes([id], { fields: [], subtree: true }).length,
      yourPage.id,
    )
  const before = await count()
  const drawing = { svg: `<svg>${'<rect x="1" y="1" width="9" height="9"/>'.repeat(45_000)}</svg>` }
  const refused = await call('create_nodes', { nodes: [{ type: 'FRAME' }, drawing, drawing, drawing] })
  expect(refused.isError).toBe(true)
  expect(refused.content[0]!.text).toMatch(/^nodes\[1\]\.svg: a call makes at most 5000 layers/)
  expect(await count()).toBe(before)
  const effects = Array(2000).fill({ type: 'DROP_SHADOW' })
  const { nodes } = await json('create_nodes', {
    nodes: [{ type: 'RECTANGLE', name: 'long '.repeat(200_000), effects }],
  })
  expect(nodes[0].rejected).toEqual([
    { property: 'name', reason: 'at most 1000 characters' },
    { property: 'effects', reason: 'effects: at most 100' },
  ])
  expect(await count()).toBe(before + 1)
})
