import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import type { EditorBridge } from '../src/shared/bridge.ts'
import type { PostData } from '../src/shared/social/index.ts'
import type { StoreClient } from '../src/shared/store/index.ts'
import { type Application, startApplication, waitUntil, waitUntilMouseReaches } from './application.ts'
import {
  createAndOpenSocialFile,
  type EditorControls,
  openEditor,
  switchToTab,
  waitForEditorOf,
} from './editor.ts'

// Social media posts on a page. Each test continues where the previous one ended.

let app: Application
let board: EditorControls
beforeAll(async () => {
  app = await startApplication({ env: { MIRELO_HEADLESS: '1440x900' } })
  board = await createAndOpenSocialFile(app)
})
afterAll(() => app?.stop())

interface Post {
  id: string
  name: string
  /** The position and size on the page: left, top, width, height. */
  box: [number, number, number, number]
  data: PostData
}
const posts = (): Promise<Post[]> =>
  board.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const ids = engine.readNode(store.page, { childIds: true })!.childIds!
    return engine.readNodes(ids).flatMap((node) => {
      const record = node.pluginData?.find(({ key }) => key === 'post')?.value
      const { transform, size, name = '' } = node
      if (!record || !transform || !size) return []
      return {
        id: node.guid,
        name,
        box: [transform.m02, transform.m12, size.x, size.y],
        data: JSON.parse(record),
      }
    })
  })
const boxes = async () => Object.fromEntries((await posts()).map(({ id, box }) => [id, box]))
const undo = () => board.page.evaluate(() => window.__quorixEditor!.engine.undo())
const select = (...ids: string[]) =>
  board.page.evaluate((refs) => window.__quorixEditor!.engine.setSelection(refs), ids)
const button = (name: string) => board.page.getByRole('button', { name, exact: true })
/** Returns a point of a post on the canvas. `part` is the fraction of the post's width. */
const at = ({ box: [x, y, width, height] }: Post, part = 0.5): Promise<[number, number]> =>
  board.page.evaluate(
    (point) => {
      const camera = window.__quorixEditor!.engine.getCamera()
      return [point.x * camera.zoom + camera.x, point.y * camera.zoom + camera.y]
    },
    { x: x + width * part, y: y + height / 2 },
  )
async function choose(...path: string[]) {
  const item = (name: string): Locator => board.page.getByRole('menuitem', { name, exact: true })
  for (const name of path.slice(0, -1)) await item(name).hover()
  // the accessible name of the item also contains the size of the format
  await board.page
    .getByRole('menuitem', { name: path.at(-1)! })
    .first()
    .click()
}

test('the suggestions for an empty board are next to the list of posts, also in a small window', async () => {
  await app.window.setViewportSize({ width: 1280, height: 800 })
  await button('Asset view').click()
  const list = await board.page.locator('.social-posts').boundingBox()
  const suggestions = await board.page.getByRole('region', { name: 'Start the board' }).boundingBox()
  expect(suggestions!.x).toBeGreaterThanOrEqual(list!.x + list!.width)
  await button('Grid view').click()
  await app.window.setViewportSize({ width: 1440, height: 900 })
})

test('posts stay in the grid of their format, wherever they are dragged', async () => {
  await button('Instagram post').click()
  await expect.poll(async () => (await posts()).map(({ name }) => name)).toEqual(['Instagram post'])
  for (let count = 2; count <= 3; count++) {
    await board.page.getByRole('button', { name: /^New post in/ }).click()
    await expect.poll(async () => (await posts()).length).toBe(count)
  }
  await board.page.locator('.social-slot .social-new-post').click()
  await choose('Instagram', 'Instagram story')
  await expect.poll(async () => (await posts()).length).toBe(4)
  await board.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    engine.setSelection([])
    engine.setCamera({ x: 320, y: 80, zoom: 0.1 })
  })
  const [a, b, c, story] = (await posts()) as [Post, Post, Post, Post]
  const before = await boxes()

  // drag a post before another one
  await board.drag(await at(c), await at(a, 0.2))
  await expect.poll(boxes).toMatchObject({ [c.id]: a.box, [a.id]: b.box, [b.id]: c.box })
  await undo()
  expect(await boxes()).toEqual(before)

  // drag two posts into the group of another format
  await select(a.id, b.id)
  await board.drag(await at(a), await at(story, 0.9))
  await expect
    .poll(async () => (await posts()).filter(({ data }) => data.formatId === story.data.formatId))
    .toHaveLength(3)
  expect((await boxes())[a.id]!.slice(2)).toEqual([1080, 1920])
  await undo()
  expect(await boxes()).toEqual(before)

  // a duplicated post doesn't cover another one
  await select()
  await app.window.keyboard.down('Alt')
  await board.drag(await at(b), await at(a, 0.2))
  await app.window.keyboard.up('Alt')
  await expect.poll(async () => (await posts()).length).toBe(5)
  await expect.poll(async () => new Set(Object.values(await boxes()).map(String)).size).toBe(5)
  await undo()
  expect(await boxes()).toEqual(before)
})

test('typed text stays with its post when another one is selected', async () => {
  const [first, second] = (await posts()) as [Post, Post]
  await select(first.id)
  const caption = board.page.getByRole('textbox', { name: 'Caption' })
  const captionOf = async (n: number) => (await posts())[n]!.data.caption
  // a pause in typing stores the caption, but Escape still restores the previous one
  await caption.fill('Yaz')
  await expect.poll(() => captionOf(0)).toBe('Yaz')
  await caption.press('Escape')
  await expect.poll(() => captionOf(0)).toBe('')
  await caption.fill('Yaz geldi 👨‍👩‍👧')
  await board.page.getByText('11 / 2,200').waitFor()
  await board.click(...(await at(second)))
  await expect.poll(() => captionOf(0)).toBe('Yaz geldi 👨‍👩‍👧')
  await expect.poll(() => caption.inputValue()).toBe('')
  await board.page.getByRole('textbox', { name: 'Add hashtag' }).click()
  await app.window.keyboard.type('#yaz#şölen ')
  const tags = async () => (await posts())[1]!.data.hashtags
  await expect.poll(tags).toEqual(['yaz', 'şölen'])
  // After a hashtag is removed, the focus stays in the field. Backspace removes the next hashtag and not the post
  await board.page.getByRole('button', { name: 'Remove #yaz' }).click()
  await expect.poll(tags).toEqual(['şölen'])
  await app.window.keyboard.press('Backspace')
  await expect.poll(tags).toEqual([])
  await app.window.keyboard.type('yaz şölen ')
  await expect.poll(tags).toEqual(['yaz', 'şölen'])
  // If the field contains no typed text, Undo applies to the hashtags. Escape leaves the field and discards the typed
  // text
  await app.window.keyboard.press('Control+z')
  await expect.poll(tags).toEqual(['yaz'])
  await app.window.keyboard.type('half')
  await app.window.keyboard.press('Escape')
  const isLeft = () => board.page.evaluate(() => document.activeElement?.localName !== 'input')
  await expect.poll(isLeft).toBe(true)
  expect(await tags()).toEqual(['yaz'])
  // date and time can be typed without a pause, since the year ends after four digits
  await board.page.getByLabel('Scheduled for').focus()
  await app.window.keyboard.type('123120360930a')
  await app.window.keyboard.press('Enter')
  await expect
    .poll(async () => (await posts())[1]!.data.scheduledAt)
    .toBe(new Date(2036, 11, 31, 9, 30).getTime())
})

test('a single post lists its problems, and some can be fixed automatically', async () => {
  const story = (await posts()).at(-1)!
  const headline = await board.page.evaluate((id) => {
    const { engine } = window.__quorixEditor!
    const white = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true }
    const guid = engine.newGuid()
    const text = {
      guid,
      phase: 'CREATED',
      type: 'TEXT',
      name: 'Headline',
      fillPaints: [white],
      fontSize: 90,
      parentIndex: { guid: id, position: '!' },
      size: { x: 800, y: 110 },
      transform: { m00: 1, m01: 0, m02: 100, m10: 0, m11: 1, m12: 60 },
      textData: { characters: 'Summer sale' },
    }
    engine.setProps([id], { fillPaints: [{ ...white, color: { r: 0.9, g: 0.9, b: 0.8, a: 1 } }] } as never)
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [text] } as never, 'user')
    return guid
  }, story.id)
  // selecting a post opens the Post tab, and selecting a layer in it opens the Design tab
  for (const [id, fitting] of [
    [story.id, 'Post'],
    [headline, 'Design'],
  ] as const) {
    await select(id)
    await board.page.getByRole('tab', { name: fitting, selected: true }).waitFor()
  }
  await board.page.getByRole('tab', { name: 'Post' }).click()
  await board.page.getByRole('textbox', { name: 'Caption' }).waitFor()
  // a click on a post also selects it when the page is zoomed out
  const zoomTo = (zoom: number) =>
    board.page.evaluate((to) => window.__quorixEditor!.engine.setCamera({ x: 320, y: 80, zoom: to }), zoom)
  await zoomTo(0.02)
  await board.moveTo(...(await at(story)))
  await board.click(...(await at(story)))
  await expect.poll(() => board.page.evaluate(() => window.__quorixEditor!.selection)).toEqual([story.id])
  await zoomTo(0.1)
  await board.moveTo(...(await at(story)))
  const badge = (await board.page.locator('[data-hovered] > button').boundingBox())!
  await app.window.mouse.click(badge.x + 14, badge.y + 14)
  const pins = board.page.locator('.social-pin')
  await expect.poll(() => pins.count()).toBe(2)
  for (const left of [1, 0]) {
    await pins.first().click()
    await board.page.locator('.social-problem-card').getByRole('button', { name: 'Fix' }).click()
    await expect.poll(() => pins.count()).toBe(left)
  }
  await button('Grid view').click()
})

test('a comment is shown at its post, and hidden while another post is shown alone', async () => {
  const { keyboard } = app.window
  const [first, second] = (await posts()) as [Post, Post]
  await board.page.evaluate(() => window.__quorixEditor!.engine.command('ZOOM_TO_FIT'))
  await select()
  await keyboard.press('c')
  await board.click(...(await at(first)))
  await board.page.getByRole('textbox', { name: 'Add a comment' }).waitFor()
  await keyboard.type('More sun')
  await keyboard.press('Enter')
  const pins = board.page.locator('.comment-pin')
  await expect.poll(() => pins.count()).toBe(1)
  await board.page.evaluate((id) => {
    const { engine, ui } = window.__quorixEditor!
    engine.setSelection([id])
    ui.set({ socialView: 'asset' })
  }, second.id)
  await expect.poll(() => pins.count()).toBe(0)
  // clicking the comment in the panel opens the post
  await board.page.getByRole('button', { name: /More sun/ }).click()
  await expect.poll(() => board.page.evaluate(() => window.__quorixEditor!.selection)).toEqual([first.id])
  await board.page.getByRole('dialog', { name: 'Comment thread' }).waitFor()
  await keyboard.press('Escape')
  await keyboard.press('v')
  await button('Grid view').click()
})

test('posts are exported in the file formats of their platforms', async () => {
  needs('unzip')
  const all = await posts()
  await select(...all.slice(0, 3).map(({ id }) => id))
  await board.page.getByRole('combobox', { name: 'Status' }).click()
  await board.page.getByRole('option', { name: 'Approved' }).click()
  await select()
  await button('Export approved…').click()
  const zip = join(app.userData, 'Posts.zip')
  await app.setChosenFiles([zip])
  await button('Export').click()
  await expect.poll(() => existsSync(zip)).toBe(true)
  expect(execFileSync('unzip', ['-Z1', zip], { encoding: 'utf8' }).trim().split('\n')).toEqual([
    ...['Instagram post.jpg', 'Instagram post1.jpg', 'Instagram post2.jpg'],
  ])
  await expect
    .poll(async () => (await posts()).map(({ data }) => data.status))
    .toEqual(['exported', 'exported', 'exported', 'draft'])
})

/** Returns the size of an image in px. */
const sizeOf = (picture: Buffer) =>
  board.page.evaluate(
    async (bytes) => {
      const { width, height } = await createImageBitmap(new Blob([Uint8Array.from(bytes)]))
      return [width, height]
    },
    [...picture],
  )

test('the slides of a carousel are exported in order, and a copy of it into a separate folder', async () => {
  needs('unzip')
  const kept = await posts()
  const slides = async () =>
    (await posts())
      .filter(({ data }) => data.formatId === 'instagram.carousel')
      .sort((a, b) => a.box[1] - b.box[1] || a.box[0] - b.box[0])
  await board.page.locator('.social-slot .social-new-post').click()
  await choose('Instagram', 'Instagram carousel')
  for (let count = 2; count <= 3; count++) {
    await board.page.evaluate(() => window.__quorixEditor!.engine.command('ZOOM_TO_FIT'))
    await button('New post in Instagram carousel').click()
    await expect.poll(async () => (await slides()).length).toBe(count)
  }
  const [first, second, last] = (await slides()) as [Post, Post, Post]
  await board.page.evaluate((id) => {
    const shadow = { type: 'DROP_SHADOW', visible: true, radius: 90, offset: { x: 0, y: 40 }, spread: 0 }
    const effects = [{ ...shadow, color: { r: 0, g: 0, b: 0, a: 1 } }]
    window.__quorixEditor!.engine.setProps([id], { name: 'Cover', effects } as never)
  }, last.id)
  await select()
  await board.drag(await at(last), await at(first, 0.2))
  const ids = [last, first, second].map(({ id }) => id)
  await expect.poll(async () => (await slides()).map(({ id }) => id)).toEqual(ids)
  await select(...ids)
  await app.window.keyboard.press('Control+C')
  await app.window.keyboard.press('Control+V')
  await expect.poll(async () => (await slides()).length).toBe(6)

  await button('Export Instagram carousel').click()
  const zip = join(app.userData, 'Carousels.zip')
  await app.setChosenFiles([zip])
  await button('Export').click()
  await expect.poll(() => existsSync(zip)).toBe(true)
  const unzip = (...args: string[]) => execFileSync('unzip', args)
  const names = unzip('-Z1', zip).toString().trim().split('\n')
  expect(names).toEqual(
    ['Cover - Instagram carousel', 'Cover - Instagram carousel 2'].flatMap((folder) =>
      ['01 Cover.jpg', '02.jpg', '03.jpg'].map((name) => `${folder}/${name}`),
    ),
  )
  for (const name of names) expect(await sizeOf(unzip('-p', zip, name))).toEqual([1080, 1350])
  await select(...(await slides()).map(({ id }) => id))
  await board.page.evaluate(() => window.__quorixEditor!.engine.command('DELETE'))
  await expect.poll(async () => (await posts()).map(({ id }) => id)).toEqual(kept.map(({ id }) => id))
})

// ---------------------------------------------------------------- brands

/** Returns an image file of a single colour. */
const picture = (name: string, mimeType = 'image/png', color = '#d7263d') =>
  board.page
    .evaluate(
      async ([fill, type]) => {
        const canvas = new OffscreenCanvas(60, 30)
        const context = canvas.getContext('2d')!
        context.fillStyle = fill
        context.fillRect(0, 0, 60, 30)
        return [...new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer())]
      },
      [color, mimeType] as const,
    )
    .then((bytes) => ({ name, mimeType, buffer: Buffer.from(bytes) }))

let library: EditorControls

test('brands are shared by all windows, which update at once, and their forms lose no input', async () => {
  await button('Brands').click()
  await board.page.getByText('No brands yet').waitFor()
  const home = await app.frame('files')
  const press = (name: string) => home.getByRole('button', { name, exact: true }).last().click()
  const field = (name: string) => home.getByRole('textbox', { name, exact: true })
  await board.page.evaluate(() => (window.quorix as EditorBridge).nav.goHome())
  await waitUntilMouseReaches(app, home)
  await press('Brands')
  await press('New brand')
  await field('Name').fill('Ada')
  for (const [at, hex] of ['#D7263D', '#F46036', '#2E294E'].entries()) await field('Hex').nth(at).fill(hex)
  await field('Fonts').fill('Inter, Inter')
  const logo = home.locator('input[type=file]').first()
  await logo.setInputFiles({ name: 'logo.gif', mimeType: 'image/gif', buffer: Buffer.from('GIF89a') })
  await home.getByText("logo.gif isn't a PNG, JPEG or WebP picture").waitFor()
  // SVG logos are converted to PNG
  const mark = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 20"><path d="M0 0h40v20z"/></svg>'
  await logo.setInputFiles({ name: 'mark.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(mark) })
  const drawn = home.getByRole('img', { name: 'mark.png' })
  await drawn.waitFor()
  const sizeOfDrawn = () =>
    drawn.evaluate((image: HTMLImageElement) => image.naturalWidth / image.naturalHeight)
  await expect.poll(sizeOfDrawn).toBe(2)
  await press('Remove mark.png')
  await logo.setInputFiles([
    await picture('logo.png'),
    {
      name: 'broken.jpg',
      mimeType: 'image/jpeg',
      buffer: Buffer.from('\xff\xd8 no picture at all', 'latin1'),
    },
  ])
  await press('Save')
  await home.getByText('Only PNG, JPEG and WebP pictures can be added').waitFor()
  await press('Remove broken.jpg')
  await press('Save')
  await home.getByText('No products yet.').waitFor()
  await press('New product')
  await field('Name').fill('Klasik Humus')
  await home
    .locator('input[type=file]')
    .first()
    .setInputFiles(await picture('jar.png', 'image/png', '#f4d35e'))
  await press('Add text')
  await field('Label text').fill('250 g')
  await press('Save')
  await home.getByText('No shape +1').waitFor()
  // a form that was closed with Escape has its texts and images again when it is reopened
  await press('New product')
  await home
    .locator('input[type=file]')
    .first()
    .setInputFiles(await picture('lid.png'))
  const lid = home.getByRole('img', { name: 'lid.png' })
  await lid.waitFor()
  await field('Notes').fill('With a lid')
  await press('Add text')
  await field('Label text').fill('500 g')
  // the first Escape leaves the field, and the second one closes the form
  for (let i = 0; i < 2; i++) await app.window.keyboard.press('Escape')
  await field('Notes').waitFor({ state: 'detached' })
  await press('New product')
  expect([await field('Notes').inputValue(), await field('Label text').inputValue()]).toEqual([
    'With a lid',
    '500 g',
  ])
  await lid.waitFor()
  await press('Cancel')
  await press('New product')
  expect(await lid.count()).toBe(0)
  expect(await field('Notes').inputValue()).toBe('')
  await press('Cancel')
  await press('Back')
  await field('Search brands and products').or(home.getByRole('searchbox')).last().fill('klasik')
  expect(await home.locator('.brands-card').count()).toBe(1)
  expect(await board.page.getByText('1 product · 1 logo · Inter').count()).toBe(1)
  await board.page.evaluate(async () => {
    const { brands } = (window.__quorixEditor!.source as unknown as { store: StoreClient }).store
    await brands.saveBrand({ name: 'Bora', colors: [{ name: 'Primary', hex: '#1B998B' }] })
  })
  await board.page.locator('.brands-name', { hasText: 'Bora' }).waitFor()
})

test('templates can use the brands library, and every post can use any brand', async () => {
  const home = await app.frame('files')
  await home.getByRole('searchbox').last().fill('')
  await home.getByRole('button', { name: 'Create brands library' }).click()
  const fileKey = await waitUntil('the library', async () => {
    const { tabs } = (await app.state()).windows[0].state as { tabs: { fileKey?: string; title: string }[] }
    return tabs.find(({ title }) => title === 'Brands')?.fileKey
  })
  library = await waitForEditorOf(app, fileKey)
  const { page } = library
  // the brands library fills itself with content, and then offers to be published
  await page.getByRole('button', { name: 'Create folder and move' }).click()
  await page.getByRole('button', { name: /^Publish \d+ changes/ }).click()
  await page.getByText('Library published').waitFor()

  await page
    .getByRole('button', { name: 'Social', exact: true })
    .or(page.getByRole('radio', { name: 'Social' }))
    .first()
    .click()
  await page.evaluate(() => window.__quorixEditor!.engine.setCamera({ x: -20_000, y: 0, zoom: 1 }))
  await page.getByRole('button', { name: 'Instagram post' }).click()
  // the first post scrolls into view, even if the posts are far away from other designs
  const left = () =>
    page.evaluate(() => {
      const { engine, selection } = window.__quorixEditor!
      const { x, zoom } = engine.getCamera()
      return (engine.pageBox(selection)?.x ?? Number.NaN) * zoom + x
    })
  await expect.poll(left).toBeGreaterThan(0)
  await page.evaluate(fillPostWithBrand)
  await page.evaluate(() => {
    const { ui, selection } = window.__quorixEditor!
    ui.set({ socialSaveTemplate: selection[0] })
  })
  await page.getByRole('button', { name: 'Add format' }).click()
  await page.getByRole('menuitem', { name: 'Instagram', exact: true }).hover()
  await page.getByRole('menuitem', { name: /^Instagram story/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByText('Saved as a template').waitFor()
  await page.getByRole('button', { name: 'Publish…' }).click()
  await page.getByRole('button', { name: /^Publish 1 change/ }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  await switchToTab(app, 'Untitled', board)
  await board.page.evaluate(async (key) => {
    const { source } = window.__quorixEditor!
    const { libraries } = (source as unknown as { store: StoreClient }).store
    await libraries.setEnabled(source.fileKey!, key, true)
  }, library.fileKey)
  await button('Templates').click()
  const card = board.page.locator('.template')
  const { x, y } = (await waitUntil('the template', () => card.boundingBox()))!
  const before = (await posts()).length
  await app.window.mouse.move(x + 30, y + 30)
  await app.window.mouse.down()
  await app.window.mouse.move(800, 400, { steps: 5 })
  await app.window.mouse.up()
  await expect.poll(async () => (await posts()).length).toBe(before + 1)
  const made = (await posts()).at(-1)!
  const look = () =>
    board.page.evaluate((id) => {
      const { engine } = window.__quorixEditor!
      const layers = engine.readNodes([id], { subtree: true })
      const { r, g, b } = layers[0]!.fillPaints![0]!.color!
      const logo = layers.find(({ name }) => name === 'Logo')!
      return {
        fill: [r, g, b].map((part) => Math.round(part * 255)),
        logo: engine.componentInfo(logo.guid)!.properties[0]!.value,
        words: layers.find(({ name }) => name === 'Title')!.textData!.characters,
        photo: layers.find(({ name }) => name === 'Photo')!.fillPaints![0]!.image?.name,
      }
    }, made.id)
  const choose = async (label: string, option: string) => {
    await board.page.getByRole('combobox', { name: label, exact: true }).last().click()
    await board.page.getByRole('option', { name: option, exact: true }).click()
  }
  await choose('Brand', 'Ada')
  await expect.poll(look).toMatchObject({ fill: [0xd7, 0x26, 0x3d], logo: 'Ada' })
  await choose('Product', 'Klasik Humus')
  await expect.poll(async () => (await look()).photo).toMatch(/Klasik Humus/)
  await choose('Brand', 'Bora')
  await expect.poll(look).toMatchObject({ fill: [0x1b, 0x99, 0x8b], logo: 'Bora', words: 'Summer' })
})

/** Fills the new post with the brand's colour and logo, a headline and a photo. The post stays selected. */
function fillPostWithBrand() {
  const { engine, store } = window.__quorixEditor!
  const post = engine.readNode(store.page, { childIds: true })!.childIds!.at(-1)!
  const put = (type: string, name: string, y: number, more: object) => {
    const change = {
      guid: engine.newGuid(),
      phase: 'CREATED',
      type,
      name,
      size: { x: 800, y: 200 },
      transform: { m00: 1, m01: 0, m02: 100, m10: 0, m11: 1, m12: y },
      parentIndex: { guid: post, position: String.fromCharCode(40 + y / 10) },
      ...more,
    }
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [change] } as never, 'user')
  }
  const variable = engine.variables().find(({ name }) => name === 'Color/Primary')!.id
  engine.runCommand('BIND_VARIABLE', { refs: [post], target: 'fillPaints[0].color', variable })
  const fontName = { family: 'Inter', style: 'Bold', postscript: '' }
  put('TEXT', 'Title', 100, { textData: { characters: 'Summer' }, fontSize: 90, fontName })
  const image = { type: 'IMAGE', image: { hash: new Uint8Array(20).fill(7) }, imageScaleMode: 'FILL' }
  put('ROUNDED_RECTANGLE', 'Photo', 400, { fillPaints: [{ ...image, opacity: 1, visible: true }] })
  const logos = engine.pages().find(({ name }) => name === 'Logos')!.guid
  const [main] = engine.readNode(logos, { childIds: true })!.childIds!
  engine.runCommand('INSERT_INSTANCE', { main, parent: post, x: 100, y: 900 })
  engine.setSelection([post])
}

test('a spreadsheet creates many posts in one undo step, and its cells can be pasted into the table', async () => {
  const before = (await posts()).length
  await button('Table').click()
  await button('Import CSV…').click()
  const rows = Array.from(
    { length: 100 },
    (_, at) => `Şölen ${at};"İki\nsatır; ${at}";${at % 2 ? 'ADA' : 'Yok'}`,
  )
  const chooseCsv = async (...lines: string[]) => {
    const chooser = app.window.waitForEvent('filechooser')
    await board.page
      .getByRole('dialog')
      .getByRole('button', { name: /Choose a CSV file|\.csv/ })
      .click()
    const buffer = Buffer.from(`\uFEFFheadline;caption;brand\r\n${lines.join('\r\n')}`)
    await (await chooser).setFiles({ name: 'Yaz.csv', mimeType: 'text/csv', buffer })
  }
  await chooseCsv('Şölen;"Yaz;', ...rows)
  await board.page.getByText('A quote in row 2 never closes').waitFor()
  // spreadsheets save deleted rows as empty cells
  await chooseCsv(...rows, ...Array.from({ length: 600 }, () => ';;'))
  await board.page.getByText('50 rows name a brand').waitFor()
  await board.page.getByRole('dialog').getByRole('checkbox').last().click()
  await button('Make 200 posts').click()
  await expect.poll(async () => (await posts()).length).toBe(before + 200)
  const made = (await posts()).filter(({ data }) => data.caption.startsWith('İki\nsatır'))
  expect(new Set(made.map(({ data }) => data.campaignId)).size).toBe(1)
  expect(new Set(made.map(({ box }) => String(box))).size).toBe(200)
  await undo()
  expect(await posts()).toHaveLength(before)

  const cells = async () => (await posts()).map(({ data }) => [data.caption, ...data.hashtags])
  const beforePaste = await cells()
  const captions = board.page.locator('.posts-table').getByRole('textbox', { name: 'Caption' })
  await captions.first().click()
  await captions.first().evaluate((field) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'bir\t#a\r\n"iki\nsatır"\t#b\r\nüç\t#c\r\n')
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await expect.poll(cells).toEqual(
    expect.arrayContaining([
      ['bir', 'a'],
      ['iki\nsatır', 'b'],
      ['üç', 'c'],
    ]),
  )
  await app.window.keyboard.press('Control+Z')
  await expect.poll(cells).toEqual(beforePaste)
  // Enter goes to the next cell of the column, as in a spreadsheet
  await captions.first().click()
  await app.window.keyboard.press('Control+A')
  for (const word of ['dört', 'beş']) {
    await app.window.keyboard.type(word)
    await app.window.keyboard.press('Enter')
  }
  await expect
    .poll(async () => (await cells()).map(([caption]) => caption))
    .toEqual(expect.arrayContaining(['dört', 'beş']))
  // After Enter in the last cell, the keys must not select and delete the posts
  await captions.last().click()
  for (const key of ['Enter', 'Control+A', 'Delete']) await app.window.keyboard.press(key)
  expect(await posts()).toHaveLength(before)
  await undo()
  await undo()
  expect(await cells()).toEqual(beforePaste)
  await button('Table').click()
})

test('frames with the size of posts in a design file become a new social file', async () => {
  const design = await openEditor(app, 'Campaign')
  await design.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const first = store.page
    const frame = (parent: string, name: string, x: number, [width, height]: [number, number]) => {
      const guid = engine.newGuid()
      const change = {
        guid,
        phase: 'CREATED',
        type: 'FRAME',
        name,
        size: { x: width, y: height },
        transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: 0 },
        parentIndex: { guid: parent, position: String.fromCharCode(40 + x / 1200) },
      }
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [change] } as never, 'user')
      return guid
    }
    const row = frame(first, 'Row', 0, [6000, 1400])
    for (const at of [0, 1, 2, 3, 4]) frame(row, `Slide ${5 - at}`, (4 - at) * 1200, [1080, 1350])
    const [second] = engine.runCommand('CREATE_PAGE', { name: 'Ada Stories' }).created
    frame(second!, 'Story', 0, [1080, 1920])
    engine.setCurrentPage(first)
  })
  const before = await design.readDocument()
  await design.page.evaluate(() => window.__quorixEditor!.ui.set({ socialConvertDialog: true }))
  await design.page.getByText('→ brand: Ada').waitFor()
  await design.page.getByText('6 designs move to Social').waitFor()
  await design.page.getByRole('button', { name: 'Convert', exact: true }).click()
  const copy = await waitUntil('the copy', async () => {
    const { tabs } = (await app.state()).windows[0].state as { tabs: { fileKey?: string; title: string }[] }
    return tabs.find(({ title, fileKey }) => title === 'Campaign' && fileKey !== design.fileKey)?.fileKey
  })
  board = await waitForEditorOf(app, copy)
  const inOrder = async () =>
    (await posts()).sort((a, b) => a.box[1] - b.box[1] || a.box[0] - b.box[0]).map(({ name }) => name)
  await expect.poll(inOrder).toEqual([1, 2, 3, 4, 5].map((n) => `Slide ${n}`))
  expect(await design.readDocument()).toEqual(before)
})
