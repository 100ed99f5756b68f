// Measures painting without a canvas, in Node.js: recorded drawing commands, thumbnails and exported files.

import { EngineInstance } from '../../engine/instance.ts'
import {
  createTestEngine,
  createTestPaintSettings,
  solidPaint,
  startPaintingInNode,
} from '../../engine/look/fixture.ts'
import { hooks } from '../../engine/parts.ts'
import { generateDocument } from '../generate-document.ts'

const LAYERS = 50_000
const kit = await startPaintingInNode()
const printResult = (name: string, value: number, unit: string) =>
  console.log(`${name} ${value.toPrecision(3)} ${unit}`)
/**
 * Returns the milliseconds that `run` takes. It doesn't await anything, so for an asynchronous
 * function it would only count the part before the first `await`.
 */
const timed = (run: () => void): number => {
  const start = performance.now()
  run()
  return performance.now() - start
}

const message = generateDocument({ layers: LAYERS })
const engine = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
// A blob without bytes becomes an empty array instead of being left out, so the blobs after it
// keep their index.
engine.doc.load(
  message.nodeChanges ?? [],
  (message.blobs ?? []).map((b) => b.bytes ?? new Uint8Array()),
)
engine.resetAfterLoad(null)
const page = engine.doc.pages[0]

/**
 * Records each top-level layer into its own picture. CanvasKit objects live in WebAssembly memory,
 * which garbage collection doesn't free, so both are deleted by hand.
 */
const record = () => {
  for (const top of page.nodes) {
    const recorder = new kit.PictureRecorder()
    hooks.paint(recorder.beginRecording([-1e6, -1e6, 1e6, 1e6], true), top, createTestPaintSettings(kit))
    recorder.finishRecordingAsPicture().delete()
    recorder.delete()
  }
}
// Milliseconds times 1000, divided by the layers: 100 ms for 50,000 layers are 2 µs for each. The
// first pass is printed separately, because the next line takes the fastest of four later ones.
printResult('paint.record.first', (timed(record) * 1000) / LAYERS, 'µs/layer')
printResult('paint.record', (Math.min(...[1, 2, 3, 4].map(() => timed(record))) * 1000) / LAYERS, 'µs/layer')

const frames = page.nodes.filter((n) => n.type === 'FRAME').slice(0, 1000)
const thumbnails = timed(() => {
  for (const frame of frames)
    hooks.calls.renderNodeThumbnailPixels?.(engine, { node: frame.key, maxSize: 48 })
})
printResult('paint.thumbnail48', thumbnails / frames.length, 'ms (goal 2)')

const [screen] = frames
for (const imageType of ['PNG', 'SVG', 'PDF'] as const) {
  // `void` drops the result, so only the synchronous part of an export is timed.
  const run = () =>
    void hooks.calls.exportNodes?.(engine, [screen.key], { imageType }, { allowPending: true })
  run()
  printResult(`paint.export.${imageType.toLowerCase()}`, Math.min(...[1, 2, 3].map(() => timed(run))), 'ms')
}

/**
 * The circles are 60 wide but 40 apart, so neighbours overlap: the first spans 0 to 60, and the
 * second starts at 40.
 */
const circles = Array.from({ length: 100 }, (_, i) => ({
  type: 'ELLIPSE' as const,
  x: (i % 10) * 40,
  y: Math.floor(i / 10) * 40,
  w: 60,
  h: 60,
}))
/**
 * Creates a new engine on each call, so the measured time includes building the document.
 */
const union = () => {
  const joined = createTestEngine(kit, [
    { type: 'BOOLEAN_OPERATION', fillPaints: [solidPaint(0, 0, 0)], children: circles },
  ])
  hooks.paint(
    new kit.PictureRecorder().beginRecording([0, 0, 999, 999]),
    joined.doc.pages[0].nodes[0],
    createTestPaintSettings(kit),
  )
}
union()
printResult('paint.union100', Math.min(...[1, 2, 3].map(() => timed(union))), 'ms')
process.exit(0)
