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
 * Maximum time that a spare page spends on practice, in ms. Another spare page is created whenever a file is opened, so
 * this cost recurs.
 */
const BUDGET_MS = 3000
/**
 * Delay before the practice starts, in ms. A user who opens several files in a row gets the next page before it is
 * busy.
 */
const START_DELAY_MS = 1000

/**
 * Opens and draws sample documents in short steps, until this spare page gets a file. JavaScript runs slowly until the
 * browser has optimised it, and without practice the user's first file would be delayed by that. Also loads the fonts
 * that most texts use.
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
    // remove the practice document, so that it isn't there when a file arrives
    canvas.engine.loadKiwi(encodeSample('empty'))
  }
  // idle callbacks would run only 20 times per second, although the page has nothing else to do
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
