import { encodeMessage, messageToStoredForm } from '../../../shared/schema/index.ts'
import { inflateRaw } from '../../../store/page/index.ts'
import { fonts } from '../fonts/index.ts'
import { builtInSample } from '../samples/index.ts'
import type { PreparedCanvas } from '../shell/prepared-canvas.ts'
import { generateLargeDocument } from './warm-up-document.ts'

const SAMPLES = ['components', 'text', 'paints', 'variables', 'types', 'sample']
const LARGE_ROUNDS = 5
const FRAMES = 3
/**
 * Maximum time that `warmUpEngine` works in one spare page, in ms. It is limited because a new spare page is created,
 * and warmed up, whenever a file is opened.
 */
const BUDGET_MS = 3000
/**
 * Delay before the warm-up starts, in ms. If the user opens several files in a row, the next spare page isn't busy yet
 * when it gets its file.
 */
const START_DELAY_MS = 1000

/**
 * Warms up a spare page, which is loaded in advance and doesn't have a file yet. Opens and draws sample documents in
 * short steps until the page gets its file. JavaScript is slow until the browser has optimised it, which would
 * otherwise delay the opening of this file. Also loads the fonts that most texts use.
 */
export function warmUpEngine(canvas: PreparedCanvas, isFileAssigned: () => boolean): void {
  for (const style of ['Semi Bold', 'Bold', 'Italic']) fonts.request('Inter', style)
  const steps = warmUpSteps(canvas)
  let left = BUDGET_MS
  const go = () => {
    if (isFileAssigned() || canvas.engine.destroyed) return
    const began = performance.now()
    const { done } = steps.next()
    left -= performance.now() - began
    if (done) return
    if (left > 0) return void setTimeout(go)
    // replace the sample document with an empty one, so that it isn't visible when the page gets its file
    canvas.engine.loadKiwi(encodeSample('empty'))
  }
  // use timers, because idle callbacks run only 20 times per second, even if the page has nothing else to do
  setTimeout(go, START_DELAY_MS)
}

const encodeSample = (name: string) => encodeMessage(messageToStoredForm(builtInSample(name).document))

function* warmUpSteps({ engine }: PreparedCanvas): Generator<void> {
  const ratio = devicePixelRatio
  engine.setViewport(
    innerWidth,
    innerHeight,
    ratio,
    Math.round(innerWidth * ratio),
    Math.round(innerHeight * ratio),
  )
  const camera = engine.getCamera()
  function* open(bytes: Uint8Array, frames: number) {
    engine.loadKiwi(bytes)
    for (let frame = 0; frame < frames; frame++) {
      yield
      engine.command('ZOOM_TO_FIT')
      engine.frameNow()
      // reset the view, because `ZOOM_TO_FIT` wouldn't change it for an empty document
      engine.setCamera(camera)
    }
    yield
  }
  for (const name of SAMPLES) yield* open(encodeSample(name), 1)
  const large = generateLargeDocument()
  void warmUpDecompression(large).catch(() => {})
  yield
  for (let round = 0; round < LARGE_ROUNDS; round++) yield* open(large, FRAMES)
  engine.loadKiwi(encodeSample('empty'))
}

async function warmUpDecompression(bytes: Uint8Array) {
  const packing = new Blob([bytes as BlobPart]).stream().pipeThrough(new CompressionStream('deflate-raw'))
  const packed = new Uint8Array(await new Response(packing).arrayBuffer())
  for (let round = 0; round < LARGE_ROUNDS; round++) await inflateRaw(packed)
}
