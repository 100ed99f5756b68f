import { expect, test } from 'vitest'
import type { Engine, NodeRecord } from '../engine/index.ts'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

test('after any change, cached pixels equal those of a page that is painted from scratch', async () => {
  const page = await web.open('playground')
  await page.waitForFunction(() => '__quorixEngine' in window)
  const wrong = await page.evaluate(async () => {
    const { __quorixEngine: engine } = window as unknown as { __quorixEngine: Engine }
    const canvas = document.querySelector('canvas') as HTMLCanvasElement
    const copy = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d', {
      willReadFrequently: true,
    }) as OffscreenCanvasRenderingContext2D
    const pixels = () => {
      engine.setSelection([])
      do engine.frameNow()
      while (engine.stats().unfinished)
      copy.drawImage(canvas, 0, 0)
      return copy.getImageData(0, 0, canvas.width, canvas.height).data
    }
    const shadow = {
      type: 'DROP_SHADOW',
      radius: 20,
      offset: { x: 12, y: 24 },
      color: { r: 0, g: 0, b: 0, a: 1 },
    }
    const at = (x: number, y: number) => ({ m00: 0.8, m01: -0.6, m02: x, m10: 0.6, m11: 0.8, m12: y })
    const changes: [string, Partial<NodeRecord>][] = [
      ['1:3', { opacity: 0.3 }],
      ['1:3', { effects: [shadow] } as Partial<NodeRecord>],
      ['1:1', { effects: [shadow] } as Partial<NodeRecord>],
      ['1:3', { transform: at(300, 200) }],
      ['1:1', { frameMaskDisabled: true }],
      ['1:5', { size: { x: 700, y: 90 } }],
      ['1:2', { mask: true }],
      ['1:2', { visible: false }],
      ['1:2', { visible: true, mask: false }],
      ['1:1', { mask: true }],
      ['1:1', { transform: at(500, 100) }],
      ['1:1', { mask: false, effects: [] }],
      ['1:5', { blendMode: 'MULTIPLY', strokeWeight: 30 }],
    ]
    const wrong: string[] = []
    const compare = (name: string) => {
      const kept = pixels()
      engine.purgeMemory()
      const fresh = pixels()
      let differing = 0
      // ignore small differences, which antialiasing causes at the edges of repainted areas
      for (let i = 0; i < kept.length; i++) if (Math.abs((kept[i] ?? 0) - (fresh[i] ?? 0)) > 90) differing++
      if (differing > 20) wrong.push(`${name}: ${differing}`)
    }
    // wait after zooming, because the engine only caches pixels when the zoom is at rest
    await new Promise((done) => setTimeout(done, 200))
    pixels()
    // test layers that show another layer in a distant place: a repeat and a pattern
    engine.command('ADD_TRANSFORM_MODIFIER', { refs: ['1:3'], modifier: { count: 4, axis: 'Y' } })
    const pattern = { type: 'PATTERN', sourceNodeId: '1:3', scale: 0.5 } as never
    changes.unshift(
      ['1:5', { fillPaints: [pattern] }],
      ['1:3', { fillPaints: [{ type: 'SOLID', color: { r: 0, g: 1, b: 0, a: 1 } }] }],
    )
    compare('a repeat')
    for (const [ref, fields] of changes) {
      if (engine.setProps([ref], fields) !== 0) wrong.push(`${ref} refused ${Object.keys(fields)}`)
      compare(`${ref} ${JSON.stringify(fields)}`)
    }
    for (const _ of changes) {
      engine.undo()
      compare('undo')
    }
    // changes under a panel are painted when the panel closes, or when the canvas is moved so that they become visible
    const { x, y, zoom } = engine.getCamera()
    for (const i of changes.keys()) {
      engine.setViewportInsets(500, 0, 200, 0)
      engine.redo()
      engine.frameNow()
      engine.setCamera({ x: x + (i % 3) * 90, y: y - (i % 2) * 60, zoom })
      engine.frameNow()
      engine.setViewportInsets(0, 0, 0, 0)
      compare('redo under a panel')
    }
    return wrong
  })
  expect(wrong).toEqual([])
  await page.context().close()
})

test('a Display P3 document is drawn on a Display P3 canvas with unconverted colour values', async () => {
  const page = await web.open('playground&gfx=webgl2')
  await page.waitForFunction(() => '__quorixEngine' in window)
  const seen = await page.evaluate(() => {
    const { __quorixEngine: engine } = window as unknown as { __quorixEngine: Engine }
    engine.setProps(['1:1'], { fillPaints: [{ type: 'SOLID', color: { r: 0, g: 1, b: 0, a: 1 } }] })
    const box = engine.pageBox(['1:1'])!
    engine.setCamera({ x: 400 - box.x - box.width, y: 400 - box.y - box.height / 2, zoom: 1 })
    const shown = () => {
      engine.frameNow()
      const gl = engine.canvas!.getContext('webgl2')!
      const pixel = new Uint8Array(4)
      gl.readPixels(396, gl.drawingBufferHeight - 400, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel)
      return [engine.colorProfile, gl.drawingBufferColorSpace, ...pixel.subarray(0, 3)]
    }
    const before = shown()
    engine.setProps(['0:0'], { documentColorProfile: 'DISPLAY_P3' })
    const assigned = shown()
    engine.undo()
    return [before, assigned, shown()]
  })
  const dull = ['SRGB', 'srgb', 0, 255, 0]
  expect(seen).toEqual([dull, ['DISPLAY_P3', 'display-p3', 0, 255, 0], dull])
  await page.context().close()
})
