import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PostData } from '../src/shared/social/index.ts'
import { type Application, startApplication, until } from './application.ts'
import { type EditorHands, editorOf } from './editor.ts'

// A board of posts. Each test begins where the one before ended.

let app: Application
let board: EditorHands
beforeAll(async () => {
  app = await startApplication({ env: { MIRELO_HEADLESS: '1440x900' } })
  const home = await app.frame('files')
  await home.getByRole('button', { name: 'New Social file' }).click()
  const file = await until('the new file’s tab', async () => {
    const [tab] = (await app.state()).windows[0].state.tabs as { fileKey: string }[]
    return tab?.fileKey
  })
  board = await editorOf(app, file)
})
afterAll(() => app?.stop())

interface Post {
  id: string
  name: string
  /** On the page: left, top, width, height. */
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
/** A part of a post, on the canvas. */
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
  // an item's name ends with the format's size
  await board.page
    .getByRole('menuitem', { name: path.at(-1)! })
    .first()
    .click()
}

test('posts stand in the grids of their formats, wherever they are dragged', async () => {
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

  // before another
  await board.drag(await at(c), await at(a, 0.2))
  await expect.poll(boxes).toMatchObject({ [c.id]: a.box, [a.id]: b.box, [b.id]: c.box })
  await undo()
  expect(await boxes()).toEqual(before)

  // two of them into another format
  await select(a.id, b.id)
  await board.drag(await at(a), await at(story, 0.9))
  await expect
    .poll(async () => (await posts()).filter(({ data }) => data.formatId === story.data.formatId))
    .toHaveLength(3)
  expect((await boxes())[a.id]!.slice(2)).toEqual([1080, 1920])
  await undo()
  expect(await boxes()).toEqual(before)

  // a copy covers nothing
  await select()
  await app.window.keyboard.down('Alt')
  await board.drag(await at(b), await at(a, 0.2))
  await app.window.keyboard.up('Alt')
  await expect.poll(async () => (await posts()).length).toBe(5)
  await expect.poll(async () => new Set(Object.values(await boxes()).map(String)).size).toBe(5)
  await undo()
  expect(await boxes()).toEqual(before)
})

test('what is typed stays with its post, whichever is chosen next', async () => {
  const [first, second] = (await posts()) as [Post, Post]
  await select(first.id)
  const caption = board.page.getByRole('textbox', { name: 'Caption' })
  await caption.fill('Yaz geldi 👨‍👩‍👧')
  await board.page.getByText('11 / 2,200').waitFor()
  await board.click(...(await at(second)))
  await expect.poll(async () => (await posts())[0]!.data.caption).toBe('Yaz geldi 👨‍👩‍👧')
  await expect.poll(() => caption.inputValue()).toBe('')
  await board.page.getByRole('textbox', { name: 'Add hashtag' }).click()
  await app.window.keyboard.type('#yaz#şölen ')
  await expect.poll(async () => (await posts())[1]!.data.hashtags).toEqual(['yaz', 'şölen'])
})

test('a post alone shows what is wrong with it, and what can be mended is', async () => {
  const story = (await posts()).at(-1)!
  await board.page.evaluate((id) => {
    const { engine } = window.__quorixEditor!
    const white = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true }
    const guid = engine.newGuid()
    const text = {
      ...{ guid, phase: 'CREATED', type: 'TEXT', name: 'Headline', fillPaints: [white], fontSize: 90 },
      ...{ parentIndex: { guid: id, position: '!' }, size: { x: 800, y: 110 } },
      transform: { m00: 1, m01: 0, m02: 100, m10: 0, m11: 1, m12: 60 },
      textData: { characters: 'Summer sale' },
    }
    engine.setProps([id], { fillPaints: [{ ...white, color: { r: 0.9, g: 0.9, b: 0.8, a: 1 } }] } as never)
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [text] } as never, 'user')
  }, story.id)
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

test('posts leave as the files that their platforms take', async () => {
  const all = await posts()
  await select(...all.slice(0, 3).map(({ id }) => id))
  await board.page.getByRole('combobox', { name: 'Status' }).click()
  await board.page.getByRole('option', { name: 'Approved' }).click()
  await select()
  await button('Export approved…').click()
  const zip = join(app.userData, 'Posts.zip')
  await app.chooseFiles([zip])
  await button('Export').click()
  await expect.poll(() => existsSync(zip)).toBe(true)
  expect(execFileSync('unzip', ['-Z1', zip], { encoding: 'utf8' }).trim().split('\n')).toEqual([
    ...['Instagram post.jpg', 'Instagram post1.jpg', 'Instagram post2.jpg'],
  ])
  await expect
    .poll(async () => (await posts()).map(({ data }) => data.status))
    .toEqual(['exported', 'exported', 'exported', 'draft'])
})
