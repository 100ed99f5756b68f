import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { StoreClient } from '../src/shared/store/index.ts'
import { connectExternalAgent, type ExternalAgent } from './agent-client.ts'
import { FakeAgentPrograms } from './agent-programs.ts'
import { type Application, startApplication } from './application.ts'
import { type EditorControls, waitForEditorOf } from './editor.ts'

// Agents create social media posts: one from a terminal, and others in the panel next to the posts. Each test continues
// where the previous one ended.

const home = mkdtempSync(join(tmpdir(), 'mirelo-posts-'))
const programs = new FakeAgentPrograms(join(home, 'standins'))
let app: Application
let agent: ExternalAgent
let board: EditorControls
beforeAll(async () => {
  programs.install('claude')
  programs.setSignedIn('claude')
  const env = { ...programs.env, HOME: home, PATH: `${programs.bin}:/usr/bin:/bin` }
  app = await startApplication({
    env: { ...env, MIRELO_HEADLESS: '1440x900', QUORIX_TEST_KEY: '42'.repeat(32) },
  })
  agent = await connectExternalAgent(app, 'codex')
})
afterAll(async () => {
  await agent?.close()
  await app?.stop()
  rmSync(home, { recursive: true, force: true })
})

async function answers(name: string, args: object = {}): Promise<string[]> {
  const { content, isError } = await agent.call(name, args)
  const texts = content.map(({ text = '' }) => text)
  if (isError) throw new Error(texts[0])
  return texts
}
const json = async (name: string, args?: object) => JSON.parse((await answers(name, args))[0]!)
const currentView = () =>
  board.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return { page: store.page, selection: [...store.selection.refs], camera: engine.getCamera() }
  })

let autumn: string
let posts: string[]

test('an agent creates a campaign from a template, fills, checks and exports it in the background', async () => {
  const { created } = await json('create_file', { name: 'Posts', kind: 'social', open: true })
  board = await waitForEditorOf(app, created.fileKey)
  autumn = await board.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const own = store.page
    const [made] = engine.runCommand('CREATE_PAGE', { name: 'Autumn' }).created
    engine.setCurrentPage(own)
    return made!
  })
  const before = await currentView()
  await json('set_current_page', { pageId: autumn })
  const formatId = 'instagram.post'
  const { nodeId: first } = await json('new_post', { formatId })
  const line = (name: string, y: number, fontSize: number) => ({
    type: 'TEXT',
    name,
    characters: name,
    x: 120,
    y,
    fontSize,
    fills: '#111111',
  })
  await json('create_nodes', { parentId: first, nodes: [line('Title', 200, 96), line('More', 500, 40)] })
  const { templateKey } = await json('save_as_template', { nodeId: first, name: 'News' })
  expect(await json('list_templates', { formatId })).toMatchObject([{ key: templateKey, source: 'local' }])

  const made = await json('new_post', { formatId, templateKey, campaign: 'Opening' })
  const { campaignId } = made
  posts = [made.nodeId]
  for (const name of ['Two', 'Three'])
    posts.push((await json('new_post', { formatId, templateKey, campaignId, name })).nodeId)
  for (const [at, nodeId] of posts.entries())
    await json('fill_slots', { nodeId, values: { headline: `Day ${at + 1}`, body: 'We open' } })
  const many = Array.from({ length: 40 }, (_, at) => `tag${at}`)
  await json('set_post', { nodeIds: posts, caption: 'We open', hashtags: many })
  const wrong = await json('check_posts', { nodeIds: posts })
  expect(wrong).toMatchObject({ ok: false, posts: posts.map(() => ({ problems: [{ kind: 'caption' }] })) })
  await json('set_post', { nodeIds: posts, hashtags: many.slice(0, 3) })
  expect(await json('check_posts', { nodeIds: posts })).toMatchObject({ ok: true })

  const [told, saved = ''] = await answers('export_posts', { campaignId })
  expect(JSON.parse(told!).files).toMatchObject([{ file: 'Opening.zip' }])
  const archive = readFileSync(saved.replace('Saved: ', ''))
  expect(archive.toString('latin1').match(/PK\x01\x02/g)).toHaveLength(3)

  const states = async () =>
    (await json('get_board')).campaigns.map((campaign: { posts: { status: string }[] }) =>
      campaign.posts.map(({ status }) => status),
    )
  expect(await states()).toEqual([['exported', 'exported', 'exported']])
  expect(await currentView()).toEqual(before)
  // the agent's latest call is the latest step of the user's undo history
  await board.page.evaluate(() => window.__quorixEditor!.engine.undo())
  expect(await states()).toEqual([['draft', 'draft', 'draft']])
  await expect(json('new_post', { formatId: 'post' })).rejects.toThrow('no format post (list_formats')
  const values = { cta: 'Go' }
  await expect(json('fill_slots', { nodeId: posts[0], values })).rejects.toThrow('it has headline, body')
})

const button = (name: string | RegExp) => board.page.getByRole('button', { name, exact: true })
const panel = () => board.page.locator('.agents-panel')
const message = () => panel().getByRole('textbox', { name: 'Message' })
const waitForAnswerToEnd = () =>
  panel().getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' })

test('commands for brands and posts start the right agent with a suitable message', async () => {
  programs.setScenario({
    turns: {
      'Design posts for Ada': [{ say: 'On it.' }],
      'List every text': [{ say: '{"texts":[{"text":"ADA 20 L","tier":"sharp"}]}' }],
      'Fix the frame': [{ say: 'Moved.' }],
    },
  })
  await board.page.evaluate(async () => {
    const { ui, source } = window.__quorixEditor!
    const { brands } = (source as unknown as { store: StoreClient }).store
    const { id: brandId } = await brands.saveBrand({ name: 'Ada', colors: [{ name: '', hex: '#D7263D' }] })
    const { id: productId } = await brands.saveProduct({ brandId, name: 'Bidon' })
    const canvas = Object.assign(document.createElement('canvas'), { width: 60, height: 90 })
    const data = canvas.toDataURL('image/png').split(',')[1]!
    await brands.addImage({ brandId, productId, role: 'packshot', data })
    ui.set({ railTab: 'brands' })
  })
  await button('Open Ada').click()
  await board.page.getByRole('checkbox', { name: 'Select Bidon' }).check({ force: true })
  await button('Read labels').click()
  await board.page.getByText('Read the label of 1 product: check the texts').waitFor()
  await button('Open Bidon').click()
  expect(await board.page.getByRole('textbox', { name: 'Label text' }).inputValue()).toBe('ADA 20 L')
  await button('Back').click()
  await button('Design posts').click()
  await expect.poll(() => message().inputValue()).toBe('Design posts for Ada: ')
  await message().press('End')
  await app.window.keyboard.type('two stories')
  await app.window.keyboard.press('Enter')
  await panel().getByText('On it.').waitFor()
  await waitForAnswerToEnd()
  const { input } = programs.findStart('Design posts for Ada: two stories')!
  expect(input).toContain('You are the MANAGER of this chat')

  await board.page.evaluate((page) => window.__quorixEditor!.engine.setCurrentPage(page), autumn)
  await board.page.evaluate((ids) => window.__quorixEditor!.engine.setSelection(ids), posts.slice(0, 2))
  await button('Ask agent…').click()
  await expect.poll(() => message().inputValue()).toBe('About these 2 posts: ')
  await message().fill('')
})

test('a problem that is pinned to a post can be given to an agent without opening a chat', async () => {
  await panel().getByRole('button', { name: 'New chat' }).click()
  await board.page.evaluate((id) => {
    const { engine, ui } = window.__quorixEditor!
    const { pluginData = [] } = engine.readNode(id)!
    const box = { x: 100, y: 100, width: 200, height: 80 }
    const problem = { id: 'r1', kind: 'layout', detail: 'The title is cut "off"', fix: 'relayout', box }
    const entries = pluginData.map((entry) =>
      entry.key === 'post'
        ? { ...entry, value: JSON.stringify({ ...JSON.parse(entry.value!), problems: [problem] }) }
        : entry,
    )
    engine.setProps([id], { pluginData: entries })
    engine.setSelection([id])
    ui.set({ socialView: 'asset', socialAsset: id })
  }, posts[2]!)
  await button(/^Problem 1/).click()
  await button('Fix with agent').click()
  await panel()
    .getByText(/^Started a relayout task/)
    .waitFor()
  const { input } = await programs.started('Fix the frame')
  expect(input).toContain('The title is cut')
  expect(input).not.toContain('You are the MANAGER')
  await expect.poll(() => button(/^Problem 1/).count()).toBe(0)
})
