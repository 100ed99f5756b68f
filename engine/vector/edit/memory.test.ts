/*
 * Checks that many small changes to a large path don't pile up stored copies of it. Both tests
 * edit the same kind of circle, built anew for each, and compare the document's blob bytes with a
 * limit of 2 MB. The first makes separate key presses and also undoes and redoes them, while the
 * second writes repeatedly within one open gesture.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, it } from 'vitest'
import { emptyNetwork } from '../../../src/shared/look/network.ts'
import type { EngineInstance } from '../../instance.ts'
import { createTestEngine, startPaintingInNode } from '../../look/fixture.ts'
import { networkOf } from '../../look/outline.ts'
import { networkLayerFields } from '../network.ts'
import { VectorEdit } from './vector-edit.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const MB = 1 << 20
const POINTS = 3000

/** Creates a circle with 3000 points and a vector edit for it. */
function drawing(): { engine: EngineInstance; edit: VectorEdit } {
  const engine = createTestEngine(kit, [{ x: 100, y: 100, w: 100, h: 100 }])
  const [node] = engine.doc.pages[0].nodes
  const net = emptyNetwork()
  for (let i = 0; i < POINTS; i++) {
    const angle = (i / POINTS) * 2 * Math.PI
    net.vertices.push({ x: 500 + 500 * Math.cos(angle), y: 500 + 500 * Math.sin(angle), style: 0 })
    // The remainder closes the ring: segment 2999 runs from point 2999 back to point 0.
    net.segments.push({ a: i, b: (i + 1) % POINTS, ax: 0, ay: 0, bx: 0, by: 0, style: 0 })
  }
  engine.steps.run('Draw', (write) =>
    write.set(node, { type: 'VECTOR', ...networkLayerFields(engine.doc, net, node.laid.transform) }),
  )
  const edit = new VectorEdit(engine, [node])
  engine.setMode(edit)
  return { engine, edit }
}

const keys = { shift: false, alt: false, primary: false, ctrl: false }

// Point 400 lies at 48°, at x ≈ 835 of 1000, so 60 steps to the right stay inside the box. Point
// 1500 is the leftmost, at x = 0, so its first step left already leaves it.
it.each([
  ['inside its box', 400, 'ArrowRight', 1],
  ['out of it, which moves all others in it', POINTS / 2, 'ArrowLeft', -1],
] as const)('undoing many small moves of a point needs little memory: %s', (_, point, key, by) => {
  const { engine, edit } = drawing()
  const [path] = edit.paths
  path.vertices.add(point)
  // Adds the layer's own offset, because a box that grows to the left shifts the layer's origin
  // and with it the stored coordinates.
  const x = () => path.node.laid.transform.m02 + networkOf(path.node)!.vertices[point].x
  const begin = x()
  const nudges = 60
  // Keeping all 60 versions would take about 6.6 MB, well over the limit.
  for (let i = 0; i < nudges; i++) edit.handleKey({ phase: 'down', code: key, key, ...keys, repeat: false })
  expect(x()).toBeCloseTo(begin + by * nudges)
  // Each stored version of the path takes about 0.11 MB, so only a few may stay in memory.
  expect(engine.doc.blobBytes).toBeLessThan(2 * MB)

  // Expects one undo step for each key press, so the position is checked before each step back.
  for (let i = nudges; i > 0; i--) {
    expect(x()).toBeCloseTo(begin + by * i)
    engine.steps.undo()
  }
  for (let i = 0; i < nudges; i++) engine.steps.undo(0, true)
  expect(x()).toBeCloseTo(begin + by * nudges)
})

it('keeps few of a path’s intermediate versions during a drag', () => {
  const { engine, edit } = drawing()
  const [path] = edit.paths
  const write = engine.steps.begin('gesture', 'Move')
  let most = 0
  for (let frame = 0; frame < 60; frame++) {
    path.net.vertices[400].x++
    path.writeToLayer(write, false)
    // Measured in each frame, since a peak during the gesture could be gone after the commit.
    most = Math.max(most, engine.doc.blobBytes)
  }
  engine.steps.commit()
  expect(most).toBeLessThan(2 * MB)
})
