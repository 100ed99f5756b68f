import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { type DocumentOptions, generateDocument } from '../scripts/generate-document.ts'
import { encodeMessage } from '../src/shared/schema/index.ts'
import { measureLargePage, measureMemoryOfTenPages } from './large-page.ts'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

async function openWith(gfx: string, options: DocumentOptions): Promise<Page> {
  const page = await web.open(`playground&gfx=${gfx}`)
  await page.waitForFunction(() => '__quorixEngine' in window)
  const body = Buffer.from(encodeMessage(generateDocument(options)))
  await page.route('**/large.bin', (route) =>
    route.fulfill({ body, contentType: 'application/octet-stream' }),
  )
  return page
}

/** Runs a function in the page, with its engine and the bytes of the test document. */
const runWithDocument = <T>(page: Page, run: (engine: Engine, bytes: Uint8Array) => Promise<T>): Promise<T> =>
  page.evaluate(
    `fetch('large.bin').then((file) => file.arrayBuffer()).then((bytes) => (${run})(window.__quorixEngine, new Uint8Array(bytes)))`,
  )

// this test compares counts instead of times, because they are the same on every machine
test('on a page of 50,000 layers the cost of a frame depends only on what changed', async () => {
  const page = await openWith('auto', { layers: 50_000 })
  const costs = await runWithDocument(page, measureLargePage)
  const nothing = { layers: 0, chunks: 0, tiles: 0 }
  expect(costs).toMatchObject({ pan: nothing, zoom: nothing, chrome: nothing, thumbnails: nothing })
  expect(costs.firstFrame.covered).toBeGreaterThan(0.9)
  expect(costs.drag.layers).toBeGreaterThan(0)
  expect(costs.drag.layers).toBeLessThanOrEqual(costs.drag.meeting)
  expect(costs.drag.chunks).toBeLessThanOrEqual(1)
  expect(costs.drag).toMatchObject({ label: 'Move', events: 1, undone: true })
  expect(costs.drag.by).toBeGreaterThan(100)
  expect(costs.colour.chunks).toBeLessThanOrEqual(1)
  expect(costs.colour.outlines).toBe(0)
  expect(costs.fit.layers).toBeLessThanOrEqual(costs.fit.tops)
  expect(costs.dragAll).toMatchObject({ layers: 0 })
  expect(costs.dragAll.astray).toBeLessThan(0.01)
  await page.context().close()
})

test('after the graphics context is lost during a drag of 50,000 layers, the canvas looks the same', async () => {
  const page = await openWith('webgl2', { layers: 50_000 })
  const problems: string[] = []
  page.on(
    'console',
    (message) =>
      /webgl|engine/i.test(message.text()) && message.type() === 'error' && problems.push(message.text()),
  )
  await runWithDocument(page, async (engine, bytes) => {
    engine.loadKiwi(bytes)
    engine.deriveNext(Number.POSITIVE_INFINITY)
    engine.setCamera({ x: -1000, y: -1000, zoom: 0.4 })
  })
  await page.mouse.move(500, 300)
  await page.mouse.wheel(30, 20)
  await page.mouse.down()
  await page.mouse.move(540, 330, { steps: 4 })
  const seen = await runWithDocument(page, async (engine) => {
    const canvas = engine.canvas!
    const gl = canvas.getContext('webgl2')!
    const picture = async () => {
      do {
        await new Promise((done) => setTimeout(done))
        engine.frameNow()
      } while (engine.stats().unfinished)
      const pixels = new Uint8Array(canvas.width * canvas.height * 4)
      gl.readPixels(0, 0, canvas.width, canvas.height, gl.RGBA, gl.UNSIGNED_BYTE, pixels)
      return pixels
    }
    const heard = (type: string) =>
      new Promise((done) => canvas.parentElement!.addEventListener(type, done, true))
    const before = await picture()
    const { tiles } = engine.stats()
    const loser = gl.getExtension('WEBGL_lose_context')!
    loser.loseContext()
    await heard('webglcontextlost')
    await new Promise((done) => setTimeout(done))
    const lost = {
      tiles: engine.stats().tiles,
      exports: engine.exportNodes(engine.getSelection().refs, {}, { allowPending: true }).status,
    }
    loser.restoreContext()
    await heard('webglcontextrestored')
    const after = await picture()
    // ignore small differences, which antialiasing causes at the edges of repainted areas
    const differing = after.filter((value, i) => Math.abs(value - before[i]!) > 24).length
    return { tiles, lost, differing, colours: new Set(after).size }
  })
  await page.mouse.up()
  expect(seen.tiles).toBeGreaterThan(0)
  expect(seen.colours).toBeGreaterThan(200)
  expect(seen).toMatchObject({ lost: { tiles: 0, exports: 'ok' }, differing: 0 })
  expect(await runWithDocument(page, async (engine) => engine.undoState().undoLabel)).toBe('Move')
  expect(problems).toEqual([])
  await page.context().close()
})

test('after showing ten pages the engine uses as much memory as before', async () => {
  const page = await openWith('auto', { layers: 8800, pages: 11 })
  const { pages, start, rounds } = await runWithDocument(page, measureMemoryOfTenPages)
  expect(pages).toBe(10)
  expect(start.pictures).toBeGreaterThan(0)
  expect(rounds.map(({ held }) => held)).toEqual([start, start])
  expect(rounds[1]!.memory).toBe(rounds[0]!.memory)
  await page.context().close()
})
