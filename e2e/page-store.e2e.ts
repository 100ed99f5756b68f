import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { build } from 'esbuild'
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser, root } from '../scripts/setup.mjs'
import type { encodeMessage } from '../src/shared/schema/index.ts'
import type { StoreClient } from '../src/shared/store/index.ts'

declare const store: StoreClient
declare const encode: typeof encodeMessage

const server = createServer()
let browser: Browser
let address = ''

beforeAll(async () => {
  const bundle = await build({
    stdin: {
      contents: `import { getStoreClient } from './src/store/page/index.ts'
        import { encodeMessage } from './src/shared/schema/index.ts'
        Object.assign(window, { store: getStoreClient(), encode: encodeMessage })`,
      resolveDir: root,
    },
    bundle: true,
    splitting: true,
    format: 'esm',
    outdir: join(root, 'virtual'),
    write: false,
  })
  const files = new Map(bundle.outputFiles.map((file) => [`/${file.path.split('/').at(-1)}`, file.text]))
  server.on('request', (request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://x')
    const script = files.get(pathname)
    response.setHeader('content-type', script ? 'text/javascript' : 'text/html')
    const store = pathname === '/' ? '<script type="module" src="/stdin.js"></script>' : ''
    response.end(script ?? `<!doctype html>${store}`)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
})
afterAll(async () => {
  await browser?.close()
  server.close()
})

async function tab(context: BrowserContext): Promise<Page> {
  const page = await context.newPage()
  await page.goto(address)
  await page.waitForFunction('window.store')
  return page
}

const draw = (page: Page, key: string, count: number, size = 10) =>
  page.evaluate(
    async ([key, count, size]) => {
      const { sessionID } = await store.files.open(key, { mode: 'edit', tabId: 'a' })
      const layer = (localID: number) =>
        encode({
          type: 'NODE_CHANGES',
          sessionID,
          ackID: 0,
          nodeChanges: [
            { guid: { sessionID, localID }, phase: 'CREATED', type: 'FRAME', name: 'x'.repeat(size) },
          ],
        })
      const sent = Array.from({ length: count }, (_, i) =>
        store.files.append(key, { sessionID, batchSeq: i + 1, kind: 'edit', message: layer(i + 1) }),
      )
      return (await Promise.all(sent)).at(-1)!.seq
    },
    [key, count, size] as const,
  )

test('two browser tabs share one workspace: one draws, the other follows, and a reload keeps everything', async () => {
  const context = await browser.newContext()
  const [first, second] = await Promise.all([tab(context), tab(context)])
  const names = (page: Page) =>
    page.evaluate(async () => (await store.workspace.listFiles({ in: 'drafts' })).map((file) => file.name))
  expect(await names(first)).toEqual(['Landing page', 'Wireframes'])
  expect(await names(second)).toEqual(['Landing page', 'Wireframes'])

  const key = await first.evaluate(async () => (await store.workspace.createFile({ name: 'Poster' })).fileKey)
  await expect.poll(() => names(second)).toContain('Poster')
  const heard = await second.evaluateHandle(async (key) => {
    const { headSeq } = await store.files.open(key)
    const heard: number[] = []
    store.files.subscribe(key, headSeq, (change) => heard.push(change.seq))
    return heard
  }, key)
  expect(await draw(first, key, 40)).toBe(40)
  await expect.poll(() => heard.jsonValue()).toEqual(Array.from({ length: 40 }, (_, i) => i + 1))
  const refused = await second.evaluate(
    (key) => store.files.open(key, { mode: 'edit' }).catch((error) => error.code),
    key,
  )
  expect(refused).toBe('already-open')

  await first.reload()
  await first.waitForFunction('window.store')
  const opened = await first.evaluate(async (key) => {
    const { headSeq, journal } = await store.files.open(key, { mode: 'edit' })
    return [headSeq, journal.length]
  }, key)
  expect(opened).toEqual([40, 40])
  await context.close()
})
