// Measures a board with social media posts. Goals: moving one of 200 posts takes at most 8 ms longer than in a design
// file, where nothing is arranged automatically. Checking a post with ten texts takes 100 ms without a graphics card.
// Creating 200 posts from a table with 100 rows takes 3 s.

import { chromium } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { waitForEditorOf } from '../../e2e/editor.ts'
import type { HomeBridge } from '../../src/shared/bridge.ts'
import { createGreyFill } from '../../src/shared/look/new-layer-defaults.ts'
import { createPostData, withPostData } from '../../src/shared/social/index.ts'
import { median, waitUntilRendered } from './_large-editor.ts'
import { buildAndServePage } from './_served-page.ts'
import { traceFrames, traceTime } from './_trace-frames.ts'

const POSTS = 200
const MOVES = 40
const print = (name: string, value: number) => console.log(`social.${name} ${value.toFixed(1)} ms`)

const place = (m02: number, m12: number) => ({ m00: 1, m01: 0, m02, m10: 0, m11: 1, m12 })
const pluginData = withPostData([], createPostData('instagram.post'))

// measure checking one post

const server = await buildAndServePage('_social-page.ts', {})
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
try {
  const page = await browser.newPage()
  page.on('pageerror', (error) => console.error(error))
  await page.goto(server.address)
  await page.waitForFunction('window.check')
  const looks: number[] = await page.evaluate('window.check()')
  print('check.first', looks[0]!)
  print('check', median(looks))
} finally {
  await browser.close()
  await server.stop()
}

// measure moving a post on a board, and in a design file for comparison

const app = await startApplication()
try {
  const home = await app.frame('files')
  const steps: Record<string, number> = {}
  // measure both kinds twice: the first time, the browser still compiles code
  for (const kind of ['design', 'buzz', 'design', 'buzz'] as const) {
    const fileKey = await home.evaluate(
      async (type) =>
        (
          await (window.quorix as HomeBridge).nav.newFile({
            name: type,
            editorType: type === 'buzz' ? type : undefined,
          })
        ).fileKey,
      kind,
    )
    const { page } = await waitForEditorOf(app, fileKey)
    await page.waitForSelector('.design-panel')
    const nodeChanges = Array.from({ length: POSTS }, (_, i) => ({
      guid: `7:${i + 1}`,
      phase: 'CREATED',
      type: 'FRAME',
      name: 'Post',
      size: { x: 1080, y: 1350 },
      transform: place(64 + (i % 3) * 1160, 224 + Math.floor(i / 3) * 1430),
      fillPaints: [createGreyFill(1)],
      pluginData,
    }))
    await page.evaluate((changes) => {
      const { engine, store } = window.__quorixEditor!
      const made = changes.map((change, i) => {
        const position = String.fromCharCode(40 + Math.floor(i / 80), 40 + (i % 80))
        return { ...change, parentIndex: { guid: store.page, position } }
      })
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges: made } as never, 'user')
      engine.command('ZOOM_TO_FIT')
    }, nodeChanges)
    // wait until the page has checked all 200 new posts
    await new Promise((done) => setTimeout(done, 12_000))
    const cdp = await app.window.context().newCDPSession(page)
    await cdp.send('Performance.enable')
    const stretches: [from: number, to: number][] = []
    const framesOf = await traceFrames(app.browser, page, async () => {
      for (let i = 0; i < MOVES; i++) {
        await waitUntilRendered(page)
        const from = await traceTime(cdp)
        // move the post past its neighbour and back
        await page.evaluate(
          (m02) => {
            const transform = { m00: 1, m01: 0, m02, m10: 0, m11: 1, m12: 224 + 1430 * 30 }
            window.__quorixEditor!.engine.setProps(['7:91'], { transform })
          },
          i % 2 ? 64 : 1300,
        )
        await waitUntilRendered(page)
        stretches.push([from, await traceTime(cdp)])
      }
    })
    const costs = stretches.map((step) => framesOf(...step).reduce((sum, { cpuMs }) => sum + cpuMs, 0))
    steps[kind] = median(costs)
  }
  print('step.design', steps.design!)
  print('step.board', steps.buzz!)
  print('step', steps.buzz! - steps.design!)

  // measure creating 200 posts from a table

  const fileKey = await home.evaluate(
    async () =>
      (await (window.quorix as HomeBridge).nav.newFile({ name: 'Many', editorType: 'buzz' })).fileKey,
  )
  const { page } = await waitForEditorOf(app, fileKey)
  const press = (name: string | RegExp) =>
    page.getByRole('button', { name, exact: typeof name === 'string' }).click()
  await press('Instagram post')
  await page.evaluate(() => {
    const { engine, store, ui } = window.__quorixEditor!
    const [post] = engine.readNode(store.page, { childIds: true })!.childIds!
    const words = ['Headline', 'Body', 'CTA', 'Label'].map((name, i) => ({
      guid: engine.newGuid(),
      phase: 'CREATED',
      type: 'TEXT',
      name,
      size: { x: 900, y: 60 },
      transform: { m00: 1, m01: 0, m02: 90, m10: 0, m11: 1, m12: 100 + i * 200 },
      fontSize: 80 - i * 10,
      textData: { characters: name },
      parentIndex: { guid: post, position: String.fromCharCode(40 + i) },
    }))
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges: words } as never, 'user')
    ui.set({ socialSaveTemplate: post })
  })
  await press('Add format')
  await page.getByRole('menuitem', { name: 'Instagram', exact: true }).hover()
  await page.getByRole('menuitem', { name: /^Instagram story/ }).click()
  await press('Save')
  await press('Table')
  await press('Import CSV…')
  const rows = Array.from({ length: 100 }, (_, i) => `Headline ${i};Body ${i};Buy ${i};New ${i};Caption ${i}`)
  const chooser = app.window.waitForEvent('filechooser')
  await press('Choose a CSV file…')
  const buffer = Buffer.from(['headline;body;cta;label;caption', ...rows].join('\n'))
  await (await chooser).setFiles({ name: 'posts.csv', mimeType: 'text/csv', buffer })
  await page.getByRole('dialog').getByRole('checkbox').last().click()
  const from = performance.now()
  await press('Make 200 posts')
  // wait until the dialog has closed. The message about the new posts isn't reliable, because it may have to wait for
  // an earlier message
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  print('import', performance.now() - from)
} finally {
  await app.stop()
}
