/*
 * Draws the same region and SVG export repeatedly and checks that the drawing module's heap
 * doesn't keep growing. It compares where a large block fits before and after twelve rounds.
 */
import { expect, it } from 'vitest'
import { createExampleSheet } from '../look/example-sheet.ts'
import { createTestEngine, startPaintingInNode } from '../look/fixture.ts'
import { hooks } from '../parts.ts'

it('gives back all it takes of the drawing module’s memory', async () => {
  const kit = await startPaintingInNode()
  const { _malloc, _free } = kit as unknown as { _malloc(bytes: number): number; _free(at: number): void }
  const sheet = createExampleSheet()
  const engine = createTestEngine(kit, sheet.layers, sheet.blobs)
  const refs = engine.doc.pages[0].nodes.map((n) => n.key)
  const draw = () => {
    hooks.calls.renderRegionPixels?.(engine, { x: 0, y: 0, w: 980, h: 980, width: 200, height: 200 })
    hooks.calls.exportNodes?.(engine, refs.slice(20, 24), { imageType: 'SVG' })
  }
  /** Returns the address at which a large block of memory fits. Memory leaks move it up. */
  const top = () => {
    // The block has 2 MB, so small gaps left by earlier drawing can't hold it. It is freed at once
    // so that measuring takes no memory itself.
    const at = _malloc(1 << 21)
    _free(at)
    return at
  }
  for (let i = 0; i < 3; i++) draw()
  const before = top()
  for (let i = 0; i < 12; i++) draw()
  expect(top() - before).toBeLessThan(100_000)
})
