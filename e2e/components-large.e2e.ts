/*
 * Checks in a browser that work on a large document of component instances stays proportional to
 * what changed, and that its memory is released. openTestDocument serves the document to the
 * playground page and defines two page functions, open and painted. The tests then run edits
 * inside the page and read the engine's counters. Painting has to finish before a counter is read,
 * because bodies and pictures are brought up to date by drawing.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  createLargeDocument,
  LARGE_DOCUMENT,
  LARGE_DOCUMENT_EDITS,
} from '../engine/components/rows-fixture.ts'
import type { Engine } from '../engine/index.ts'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

interface Playground {
  __quorixEngine: Engine
  /** Draws frames until the view is complete, and returns their number. */
  painted(): Promise<number>
  open(): Promise<void>
}
declare const window: Playground

async function openTestDocument(): Promise<Page> {
  const page = await web.open('playground')
  await page.waitForFunction(() => '__quorixEngine' in window)
  const body = Buffer.from(createLargeDocument())
  // The route must exist before the page fetches rows.bin below. The bytes come from this process,
  // so no such file has to be served by the build.
  await page.route('**/rows.bin', (route) => route.fulfill({ body }))
  await page.evaluate(async () => {
    const engine = window.__quorixEngine
    const bytes = new Uint8Array(await (await fetch('rows.bin')).arrayBuffer())
    // A view that completes in its first frame gives 1. The timeout between frames lets other
    // tasks of the page run, which a plain loop would block.
    window.painted = async () => {
      for (let frames = 1; ; frames++) {
        engine.frameNow()
        if (!engine.stats().unfinished) return frames
        await new Promise((done) => setTimeout(done))
      }
    }
    // Replaces the browser's own window.open. The bytes are fetched once and kept, so a test can
    // load the same document again without another request.
    window.open = async () => {
      engine.loadKiwi(bytes)
      engine.setCamera({ x: 0, y: -2000, zoom: 1 })
      // The body is empty on purpose: the call itself does the work and is repeated until it
      // returns a falsy value.
      while (engine.deriveNext(50));
      await window.painted()
    }
    await window.open()
  })
  return page
}

// this test compares counts instead of times, because they are the same on every machine
test('among 2,000 instances and 10,000 bound layers, the cost of a change depends only on what it affects', async () => {
  const page = await openTestDocument()
  expect(await page.evaluate(() => window.__quorixEngine.stats())).toMatchObject({
    bodiesBuilt: 1,
    pictures: 1,
  })
  // Runs one engine call, given as its name followed by its arguments, and returns what it caused.
  // The listeners stay on until painting ends, so changes announced during those frames count too.
  const costOf = (call: unknown[]) =>
    page.evaluate(async ([name, ...args]) => {
      const engine = window.__quorixEngine
      const before = engine.stats()
      const cost = { records: [] as string[], told: 0 }
      const offs = [
        engine.on('DOCUMENT_CHANGED', (event) => {
          // ignore `editInfo`, the time of the last edit, which is updated once a second
          for (const { guid, editInfo, ...fields } of engine.changesOf(event))
            if (Object.keys(fields).length) cost.records.push(guid!)
        }),
        engine.on('NODES_CHANGED', ({ refs }) => (cost.told += refs.length)),
      ]
      ;(engine[name as 'command'] as (...given: unknown[]) => unknown)(...args)
      await window.painted()
      for (const off of offs) off()
      const after = engine.stats()
      // These counters keep growing, so built, recorded and layouts are differences. In contrast,
      // bodies and pictures are returned as the totals after the call.
      const more = (count: string) => Number(after[count]) - Number(before[count])
      const [built, recorded, layouts] = ['bodiesBuilt', 'recorded', 'layouts'].map(more)
      return { ...cost, built, recorded, layouts, bodies: after.bodies, pictures: after.pictures }
    }, call)
  // The 1s are totals: the body and the picture that the instances share remain, while nothing new
  // is built.
  const nothing = { built: 0, recorded: 0, layouts: 0, bodies: 1, pictures: 1 }
  const one = { built: 1, recorded: 1 }
  const expected: Record<string, object> = {
    edit_main: { ...nothing, ...one, records: [LARGE_DOCUMENT.layer(0)] },
    switch_mode: { ...nothing, records: ['0:1'], told: LARGE_DOCUMENT.boxes / 2 + 1 },
    drag_style: { ...nothing, records: [LARGE_DOCUMENT.style], told: LARGE_DOCUMENT.boxes / 2 + 1 },
    one_override: { ...one, bodies: 2, pictures: 2, records: [LARGE_DOCUMENT.instance(1000)] },
  }
  for (const [name, call] of Object.entries(LARGE_DOCUMENT_EDITS))
    for (const turn of [1, 2]) expect(await costOf(call(turn)), name).toMatchObject(expected[name]!)
  await costOf(LARGE_DOCUMENT_EDITS.drag_style!(10))
  const redOfUser = await page.evaluate(() => {
    const engine = window.__quorixEngine
    const copy = new OffscreenCanvas(1, 1).getContext('2d')!
    engine.frameNow()
    // The copy is a single pixel, so this offset puts the canvas pixel at (170, 60) into it. The
    // expected red is 255 * 0.2 = 51.
    copy.drawImage(engine.canvas!, -170, -60)
    return copy.getImageData(0, 0, 1, 1).data[0]
  })
  expect(redOfUser).toBe(255 * 0.2)
  // Changes only the position, to (5, 2005), so the existing body and picture can be used again.
  const transform = { m00: 1, m01: 0, m02: 5, m10: 0, m11: 1, m12: 2005 }
  expect(await costOf(['setProps', [LARGE_DOCUMENT.instance(1000)], { transform }])).toMatchObject({
    built: 0,
    recorded: 0,
  })
  await page.context().close()
})

test('dragging a layer in a component updates visible instances with each move, and the others once at the end', async () => {
  const page = await openTestDocument()
  const inner = (n: number) => `I${LARGE_DOCUMENT.instance(n)};${LARGE_DOCUMENT.layer(1)}`
  // Every fifth instance gets an override: n runs from 0 to 399, which gives instances 0, 5, 10
  // and so on to 1995. Instance 0 is therefore the first changed one and `far` the last.
  const [changed, far] = [Array.from({ length: 400 }, (_, n) => inner(n * 5)), LARGE_DOCUMENT.instance(1995)]
  const corner = await page.evaluate(
    async ([refs, main, layer]) => {
      const engine = window.__quorixEngine
      // with this, the size of each instance depends on its visible layers
      engine.setProps([main], { stackPrimarySizing: 'RESIZE_TO_FIT' })
      engine.setProps(refs, { opacity: 0.5 })
      engine.setSelection([layer])
      engine.setCamera({ x: 100, y: 500, zoom: 4 })
      await window.painted()
      const [box, canvas] = [
        engine.pageBox([layer])!,
        document.querySelector('canvas')!.getBoundingClientRect(),
      ]
      // Converts the layer's lower right corner from page to window coordinates: canvas offset,
      // plus camera offset, plus page position times the zoom of 4.
      return { x: canvas.x + 100 + (box.x + box.width) * 4, y: canvas.y + 500 + (box.y + box.height) * 4 }
    },
    [changed, LARGE_DOCUMENT.main, LARGE_DOCUMENT.layer(0)] as const,
  )
  const look = (ref: string) =>
    page.evaluate(async (id) => {
      await window.painted()
      const engine = window.__quorixEngine
      return { built: Number(engine.stats().bodiesBuilt), width: engine.readNode(id)!.size!.x }
    }, ref)
  const start = await look(LARGE_DOCUMENT.instance(0))
  await page.mouse.move(corner.x, corner.y)
  await page.mouse.down()
  for (const step of [1, 2, 3, 4, 5]) {
    await page.mouse.move(corner.x + step * 16, corner.y)
    // At zoom 4, 16 px of pointer movement are 4 units on the page, so after step 3 the instance
    // is 12 wider.
    await expect.poll(async () => (await look(LARGE_DOCUMENT.instance(0))).width).toBe(start.width + step * 4)
  }
  // Updating the 400 changed instances even once during the drag would exceed this limit.
  expect((await look(LARGE_DOCUMENT.instance(0))).built - start.built).toBeLessThan(50)
  await page.mouse.up()
  const end = await look(far)
  expect(end.width).toBe(start.width + 20)
  // Counts from before the drag, so it allows one build for each of the 400 instances plus the 50
  // for the moves.
  expect(end.built - start.built).toBeLessThan(changed.length + 50)
  await page.context().close()
})

test('closing a page frees its memory, however often it is opened', async () => {
  const page = await openTestDocument()
  const { start, ends, closed, purged } = await page.evaluate(
    async ([empty, ref]) => {
      const engine = window.__quorixEngine
      const kept = async () => {
        await window.painted()
        const { nodes, bodies, pictures, tiles, objects } = engine.stats()
        return { nodes, bodies, pictures, tiles, objects }
      }
      // Each turn builds a body for one changed layer, undoes that change, then closes and opens
      // again. `closed` is declared further down, which works because nothing calls this function
      // before then.
      const tenTimes = async (close: () => unknown, open: () => unknown) => {
        for (let turn = 0; turn < 10; turn++) {
          engine.setProps([ref], { opacity: 0.5 })
          await kept()
          engine.undo()
          close()
          closed.push(await kept())
          await open()
          await kept()
        }
        return kept()
      }
      const [start, closed] = [await kept(), [] as Awaited<ReturnType<typeof kept>>[]]
      const ends = [
        await tenTimes(
          () => engine.setCurrentPage(empty),
          () => engine.setCurrentPage('0:1'),
        ),
        await tenTimes(() => {}, window.open),
        await tenTimes(
          () => engine.command('DELETE_PAGE', { page: '0:1' }),
          () => engine.undo(),
        ),
      ]
      engine.purgeMemory()
      // The last entry of `closed` comes from the rounds that delete the page. The purged counts
      // are read without painting again, since that would rebuild what was just released.
      return { start, ends, closed: closed.at(-1), purged: engine.stats() }
    },
    [LARGE_DOCUMENT.emptyPage, `I${LARGE_DOCUMENT.instance(1000)};${LARGE_DOCUMENT.layer(0)}`] as const,
  )
  // Anything left behind on each turn would show up here ten times over.
  expect(ends).toEqual([start, start, start])
  expect(closed).toMatchObject({ bodies: 0, pictures: 0 })
  expect(purged).toMatchObject({ bodies: 0, pictures: 0, tiles: 0 })
  await page.context().close()
})
