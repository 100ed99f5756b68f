// Measures the layout of whole documents in Node.js, and of single edits of a large document in a browser.
import { launchWebBuild } from '../../e2e/browser.ts'
import { createDocumentWithTextOutlines, measureEdits } from '../../e2e/edit-costs.ts'
import { createLargeDocument } from '../../e2e/large-document.ts'
import { testEngine } from '../../engine/fixture.ts'
import { startTextInNode } from '../../engine/text/fixture.ts'
import { encodeMessage } from '../../src/shared/schema/index.ts'
import { buildAll } from '../build.mjs'
import { generateDocument } from '../generate-document.ts'

/** Limit for the layout of a whole page, in ms. */
const WHOLE_MS = 51

await startTextInNode()
const show = (name: string, value: number, unit: string) =>
  console.log(`layout.${name}`, Number(value.toFixed(3)), unit)
const timed = (run: () => void): number => {
  const start = performance.now()
  run()
  return performance.now() - start
}
/**
 * Returns the median time of several runs, in ms. The median hides the first run, which takes longer because it also
 * compiles code and frees earlier memory.
 */
const medianTime = (times: number, run: () => void): number =>
  Array.from({ length: times }, () => timed(run)).sort((a, b) => a - b)[times >> 1]!

/** Measures the layout of a whole page. The first time is printed separately, because it also shapes the texts. */
function measurePageLayout(name: string, bytes: Uint8Array, pageDescription: string) {
  const engine = testEngine()
  engine.loadKiwi(bytes)
  const { it } = engine
  const layOut = () => {
    it.doc.pendingForLayout.add(it.page!, 255)
    it.updateDerivedState()
  }
  const first = timed(layOut)
  // free the memory from reading the file first, so that this isn't measured
  globalThis.gc?.()
  const median = medianTime(9, layOut)
  show(`${name}_first`, first, 'ms, reading and shaping included')
  show(name, median, `ms for 50000 layers, ${pageDescription}`)
  show(`${name}_to_limit`, median / WHOLE_MS, 'ratio')
}
measurePageLayout('document', createLargeDocument(), '20000 texts known')
measurePageLayout(
  'mixed_document',
  encodeMessage(generateDocument({ layers: 50_000 })),
  'texts in fixed boxes',
)

for (const [name, bytes] of Object.entries({
  built_in: createLargeDocument(),
  own_font: await createDocumentWithTextOutlines(),
})) {
  let engine = testEngine()
  const load = () => {
    engine = testEngine()
    engine.loadKiwi(bytes)
  }
  show(`load_${name}`, medianTime(5, load), `ms for ${(bytes.length / 1e6).toFixed(1)} MB`)
  while (engine.deriveNext(1000));
  show(
    `snapshot_${name}`,
    medianTime(5, () => engine.encodeDocumentKiwi({ derived: true })),
    'ms',
  )
}

await buildAll()
const web = await launchWebBuild()
try {
  for (const [action, cost] of Object.entries(await measureEdits(web))) {
    const name = action.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
    show(name, cost.ms, 'ms with its frame')
    show(`${name}_layouts`, cost.layouts, `of ${cost.laidLayers} layers`)
    show(`${name}_shapings`, cost.textShapings, `in ${cost.shapedTexts} texts`)
    show(`${name}_texts_placed`, cost.placedTexts, 'texts')
    show(`${name}_changes`, cost.changes, 'in all')
  }
} finally {
  await web.stop()
}
