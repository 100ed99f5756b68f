// Layout of the document that all benches share, and what single edits of it cost.
import { EngineInstance } from '../../engine/instance.ts'
import { hooks } from '../../engine/parts.ts'
import { startTextInNode } from '../../engine/text/fixture.ts'
import { encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'

const { fonts } = await startTextInNode()
const show = (name: string, value: number, unit: string) => console.log(name, Number(value.toFixed(3)), unit)
const timed = (run: () => void): number => {
  const start = performance.now()
  run()
  return performance.now() - start
}
const best = (times: number, run: () => void) => Math.min(...Array.from({ length: times }, () => timed(run)))

const it = new EngineInstance({ sessionID: 1, theme: 'DARK', wire: 'kiwi' })
const { calls } = hooks
calls.loadKiwi?.(it, encodeMessage(generateDocument({ layers: 50_000 })))
const page = it.page
if (!page) throw new Error('The document has no page')

const whole = best(5, () => {
  it.doc.marked.set(page, 255)
  it.settle()
})
show('layout.document', whole, 'ms for 50000 layers, texts known')

/** Counts shapings of one edit, after one like it has warmed everything. */
function edit(name: string, run: (turn: number) => void) {
  run(0)
  it.takeEvents()
  const before = fonts.stats.shapings
  let time = 0
  const turns = 20
  for (let turn = 1; turn <= turns; turn++) time += timed(() => run(turn))
  it.takeEvents()
  show(`layout.${name}`, time / turns, 'ms')
  show(`layout.${name}_shapings`, (fonts.stats.shapings - before) / turns, 'per edit')
}

const list: NodeChange[] = []
const id = (localID: number) => ({ sessionID: 9, localID })
const at = (parent: number, position: number) => ({
  guid: parent ? id(parent) : page.guid,
  position: `${String.fromCharCode(40 + (position >> 6))}${String.fromCharCode(40 + (position & 63))}`,
})
list.push({
  guid: id(1),
  phase: 'CREATED',
  type: 'FRAME',
  name: 'List',
  parentIndex: at(0, 4000),
  size: { x: 300, y: 100 },
  stackMode: 'VERTICAL',
  stackSpacing: 4,
})
for (let i = 0; i < 1000; i++)
  list.push({
    guid: id(i + 2),
    phase: 'CREATED',
    type: 'TEXT',
    name: 'Item',
    parentIndex: at(1, i),
    size: { x: 300, y: 20 },
    textAutoResize: 'HEIGHT',
    stackChildAlignSelf: 'STRETCH',
    textData: { characters: `Item ${i} says a few words that may need a second line` },
  })
calls.applyChangesKiwi?.(
  it,
  encodeMessage({ type: 'NODE_CHANGES', sessionID: 9, ackID: 0, nodeChanges: list, blobs: [] }),
  'peer',
)
it.settle()
edit('key_typed', (turn) =>
  calls.setProps?.(it, ['9:500'], { textData: { characters: `Typed ${'x'.repeat(turn)}` } }),
)
edit('colour', (turn) => calls.setProps?.(it, ['9:500'], { opacity: turn / 100 }))
it.steps.begin('gesture', 'Resize')
edit('resize_1000_texts', (turn) => {
  it.steps.write?.set(it.doc.node('9:1') as never, { size: { x: 300 - turn * 5, y: 100 } })
  it.settle()
})
edit('gap_of_1000', (turn) => {
  it.steps.write?.set(it.doc.node('9:1') as never, { stackSpacing: turn })
  it.settle()
})
it.steps.commit()
