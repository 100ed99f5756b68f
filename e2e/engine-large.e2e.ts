import { expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { generateDocument } from '../scripts/generate-document.ts'
import { encodeMessage } from '../src/shared/schema/index.ts'
import { webBuild } from './web.ts'

const web = webBuild()

// counts, not times: they say the same on every computer
test('on a page of 50,000 layers a frame costs what changed in it', async () => {
  const page = await web.open('playground')
  await page.waitForFunction(() => '__quorixEngine' in window)
  const body = Buffer.from(encodeMessage(generateDocument({ layers: 50_000 })))
  await page.route('**/large.bin', (route) =>
    route.fulfill({ body, contentType: 'application/octet-stream' }),
  )
  const seen = await page.evaluate(async () => {
    const { __quorixEngine: engine } = window as unknown as { __quorixEngine: Engine }
    engine.loadKiwi(new Uint8Array(await (await fetch('large.bin')).arrayBuffer()))
    engine.command('ZOOM_TO_FIT')
    const settle = async () => {
      let frames = 0
      do {
        engine.frameNow()
        await new Promise((done) => setTimeout(done))
      } while (engine.stats().unfinished && ++frames < 2000)
      return frames
    }
    const frames = await settle()
    const drawn = () => {
      engine.frameNow()
      return engine.stats().layers
    }
    const rest = drawn()
    const { x, y, zoom } = engine.getCamera()
    engine.setCamera({ x: x - 3, y, zoom })
    const pan = drawn()

    engine.setCamera({ x: 100, y: 100, zoom: 1 })
    await settle()
    const [top] = engine.hitTest(400, 400).slice(-1)
    if (!top) throw new Error('nothing in the middle of the view')
    const before = engine.pageBox([top])
    engine.setSelection([top])
    let events = 0
    const off = engine.on('NODES_CHANGED', () => events++)
    engine.pointer(0, 400, 400, 0, 1, 0, 0.5, 1, 0, 0)
    const steps: { events: number; layers: number }[] = []
    for (let i = 1; i <= 10; i++) {
      events = 0
      engine.pointer(1, 400 + i * 10, 400, 0, 1, 0, 0.5, 1, 0, 0)
      steps.push({ layers: drawn() ?? 0, events })
    }
    engine.pointer(2, 500, 400, 0, 0, 0, 0.5, 1, 0, 0)
    off()
    const moved = engine.pageBox([top])
    engine.setProps([top], { name: 'Renamed' })
    const labels = [engine.undoState().undoLabel]
    engine.undo()
    labels.push(engine.undoState().undoLabel)
    engine.undo()
    return { frames, rest, pan, steps, before, moved, back: engine.pageBox([top]), labels }
  })
  expect(seen.frames).toBeLessThan(2000)
  expect(seen.rest).toBe(0)
  expect(seen.pan).toBeLessThan(600)
  for (const step of seen.steps.slice(1)) {
    expect(step.events).toBeLessThanOrEqual(1)
    expect(step.layers).toBeLessThan(50)
  }
  expect(seen.moved?.x).not.toBe(seen.before?.x)
  expect(seen.back).toEqual(seen.before)
  expect(seen.labels[1]).toBe('Move')
  await page.context().close()
})
