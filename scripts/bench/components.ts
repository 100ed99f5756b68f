// Measures components, variables and styles on a page with 50,000 layers. 40,000 of them are in 2,000 equal instances.
// Prints the time for opening the page and for single changes. For each change, also prints how many records were
// written, and how many instances and images were computed again. Everything is painted in software.
import { contentHashOf, serializeContent } from '../../engine/assets/content-hash.ts'
import { sha1Hex } from '../../engine/assets/sha1.ts'
import { createTestCards } from '../../engine/components/fixture.ts'
import {
  createLargeDocument,
  LARGE_DOCUMENT,
  LARGE_DOCUMENT_EDITS,
} from '../../engine/components/rows-fixture.ts'
import { documentOf, layer, testEngine } from '../../engine/fixture.ts'
import { EngineInstance } from '../../engine/instance.ts'
import { startPaintingInNode } from '../../engine/look/fixture.ts'
import { PagePainter } from '../../engine/paint/page-painter.ts'
import { hooks } from '../../engine/parts.ts'
import { decodeMessage, encodeMessage, type Message } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'

const show = (name: string, value: number, unit: string) =>
  console.log(`components.${name}`, Number(value.toFixed(3)), unit)
const timed = (run: () => void): number => {
  const start = performance.now()
  run()
  return performance.now() - start
}
/** Runs `measure` several times and returns the median of its results. */
const medianOf = (measure: (turn: number) => number, turns = 9) =>
  Array.from({ length: turns }, (_, turn) => measure(turn + 1)).sort((a, b) => a - b)[turns >> 1]!

const kit = await startPaintingInNode()
const VIEW = { x: 0, y: 2000, width: 1280, height: 800 }
const surface = kit.MakeSurface(VIEW.width, VIEW.height)!
const it = new EngineInstance({ sessionID: 9, theme: 'DARK', wire: 'kiwi' }, kit)
it.viewport = { width: VIEW.width, height: VIEW.height, ratio: 1, pixelWidth: 0, pixelHeight: 0 }
it.camera = { x: -VIEW.x, y: -VIEW.y, zoom: 1 }
const painter = new PagePainter(it)
painter.raster = true
const call = (name: string, ...args: unknown[]): any => (hooks.calls as any)[name](it, ...args)
const count = (name: string): number => call('stats')[name]

function paintFrame() {
  const events = it.takeEvents()
  painter.dropRecordingsWhere((layer) => !!layer.isDiscarded)
  painter.paint(surface.getCanvas(), it.page!, VIEW, {
    m00: 1,
    m01: 0,
    m02: -VIEW.x,
    m10: 0,
    m11: 1,
    m12: -VIEW.y,
  })
  return events
}

// measure opening the page, resolving its instances and indexing their references

const bytes = createLargeDocument()
function reloadAndPaint() {
  painter.dropAllRecordings()
  call('loadKiwi', bytes)
  paintFrame()
}
const finishPendingWork = () => {
  while (call('deriveNext', 1000));
}
const opening = medianOf(() => timed(reloadAndPaint))
show('open', opening, 'ms from the bytes to the first picture')
finishPendingWork()
show('open_bodies', count('bodiesBuilt'), 'bodies for 2000 equal instances (1)')
const bodyTime = medianOf(() => {
  call('loadKiwi', bytes)
  const instances = it.page!.nodes.filter(({ type }) => type === 'INSTANCE')
  // decode the instances' records before measuring, because opening the page needs them anyway
  for (const instance of instances) instance.rec
  return timed(() => {
    for (const instance of instances) hooks.sharedLayerOf(instance)
  })
})
show('bodies_share', bodyTime / opening, 'of opening, for all 2000 instances (under 0.05)')

function measureIndexing(name: string, documentBytes: Uint8Array, documentDescription: string) {
  const decoding = medianOf(() => timed(() => decodeMessage(documentBytes)))
  const indexing = medianOf(() => {
    call('loadKiwi', documentBytes)
    const atLoad = timed(() => hooks.onDocumentLoaded(it.doc))
    // decode all records first, because that isn't part of creating the index
    for (const node of it.doc.all()) node.rec
    return atLoad + timed(() => hooks.index(it.doc, Number.POSITIVE_INFINITY))
  })
  show(
    name,
    indexing / decoding,
    `of decoding ${documentDescription}, which takes ${decoding.toFixed(1)} ms (at most 0.2)`,
  )
}
measureIndexing('index_share', bytes, 'this file, where every record refers to something')
measureIndexing(
  'index_share_mixed',
  encodeMessage(generateDocument({ layers: 50_000 })),
  '50,000 mixed layers',
)

// measure single changes, until they are painted

reloadAndPaint()
finishPendingWork()
for (const [name, action] of Object.entries(LARGE_DOCUMENT_EDITS)) {
  const turns = 15
  const cost = { records: 0, told: 0 }
  const before = [count('bodiesBuilt'), painter.totalRecorded, count('layouts')]
  const time = medianOf((turn) => {
    let events: ReturnType<typeof paintFrame> = []
    const took = timed(() => {
      call(...action(turn))
      events = paintFrame()
    })
    for (const event of events) {
      if (event.type === 'NODES_CHANGED') cost.told += event.refs.length
      if (event.type !== 'DOCUMENT_CHANGED') continue
      // ignore records that only say when a design was last edited. They are written once a second
      const written = (event.message as Message).nodeChanges!.filter(
        (each) => !each.editInfo || Object.keys(each).length > 2,
      )
      cost.records += written.length
    }
    return took
  }, turns)
  const [bodies, pictures, layouts] = [count('bodiesBuilt'), painter.totalRecorded, count('layouts')].map(
    (now, i) => now - before[i]!,
  )
  show(name, time / 16.7, `frames of 16.7 ms to the next picture`)
  for (const [what, total] of Object.entries({ ...cost, bodies, pictures, layouts }))
    show(`${name}_${what}`, total! / turns, 'a change')
}

// measure a drag inside the main component, while every instance has an override

const own = Array.from(
  { length: LARGE_DOCUMENT.instances },
  (_, n) => `I${LARGE_DOCUMENT.instance(n)};${LARGE_DOCUMENT.layer(1)}`,
)
call('setProps', own, { opacity: 0.5 })
// let the size of each instance depend on its content
call('setProps', [LARGE_DOCUMENT.main], { stackPrimarySizing: 'RESIZE_TO_FIT' })
paintFrame()
const write = it.steps.begin('gesture', 'Resize')
let built = count('bodiesBuilt')
const move = medianOf((turn) =>
  timed(() => {
    write.set(it.doc.node(LARGE_DOCUMENT.layer(0))!, { size: { x: 12 + turn, y: 12 } })
    paintFrame()
  }),
)
show('gesture', move / 16.7, 'frames of 16.7 ms a move, every instance with a change of its own')
show('gesture_bodies', (count('bodiesBuilt') - built) / 9, 'a move, for those in and near the view')
built = count('bodiesBuilt')
it.steps.commit()
paintFrame()
show('gesture_end_bodies', count('bodiesBuilt') - built, 'once, for the others')
it.freeSharedLayers('all')
show('purged_bodies', count('bodies'), 'left (0)')

// measure functions that return information about components and libraries

/** Returns how many bytes a call allocates, and its time in µs. */
function measureCall(read: () => unknown) {
  const often = (times: number) => {
    for (let i = 0; i < times; i++) read()
  }
  often(500)
  const allocated = medianOf(() => {
    globalThis.gc?.()
    const before = process.memoryUsage().heapUsed
    often(20)
    return (process.memoryUsage().heapUsed - before) / 20
  }, 3)
  return { allocated, time: medianOf(() => timed(() => often(200))) * 5 }
}

/** Measures how much more a call costs in a document with 2,000 instances than in one with 5. */
function measureGrowth(name: string, read: (engine: typeof small) => unknown) {
  const [few, many] = [small, large].map((engine) => measureCall(() => read(engine)))
  show(name, many!.time, 'µs')
  show(
    `${name}_growth`,
    many!.allocated / few!.allocated,
    'of what it allocates on a page of 5 instances (1)',
  )
}

const library = testEngine(undefined, 3)
const { card } = createTestCards(library)
const payloads = library.encodeAssetsKiwi([library.ensureAssetKeys([card])[0]!.key]).assets
const [small, large] = [5, LARGE_DOCUMENT.instances].map((instances) => {
  const engine = testEngine()
  const message = decodeMessage(bytes)
  const last = 1000 + instances
  if (instances < LARGE_DOCUMENT.instances)
    message.nodeChanges = message.nodeChanges!.filter(({ guid }) => guid!.localID < last)
  engine.loadKiwi(message)
  const main = engine.importAssets(payloads, { libraryKey: 'library' }).assets.at(-1)!.id
  const symbolData = { symbolID: main }
  const users = Array.from({ length: instances }, (_, n) =>
    layer(`41:${n}`, LARGE_DOCUMENT.emptyPage, '!', { type: 'INSTANCE', symbolData }),
  )
  engine.applyChanges({ nodeChanges: users } as never, 'load')
  while (engine.deriveNext(1000));
  return engine
}) as [typeof library, typeof library]
const sublayer = `I${LARGE_DOCUMENT.instance(3)};${LARGE_DOCUMENT.layer(3)}`
measureGrowth('component_info', (engine) => engine.componentInfo(sublayer))
measureGrowth('read_sublayer', (engine) => engine.readNode(sublayer))
measureGrowth('library_usage', (engine) => engine.libraryUsage())

// measure finding out which of 1,000 components have changed since they were published

const MAINS = 1000
const row = decodeMessage(bytes).nodeChanges!.filter(
  ({ parentIndex }) => parentIndex?.guid.localID === 1 && parentIndex.guid.sessionID === 40,
)
const draft = testEngine(
  documentOf(
    ...Array.from({ length: MAINS }, (_, n) => layer(`${100 + n}:1`, '0:1', '!', { type: 'SYMBOL' })),
  ),
)
const file = decodeMessage(draft.encodeDocumentKiwi())
for (let n = 0; n < MAINS; n++)
  for (const { guid, parentIndex, ...fields } of row)
    file.nodeChanges!.push({
      ...fields,
      guid: { ...guid!, sessionID: 100 + n },
      parentIndex: { ...parentIndex!, guid: { sessionID: 100 + n, localID: 1 } },
    })
const hashing = medianOf(() => {
  draft.loadKiwi(file)
  return timed(() => {
    for (const main of draft.it.page!.nodes) contentHashOf(main)
  })
}, 5)
const texts = draft.it.page!.nodes.map((root) => serializeContent(root))
const blocks = texts.reduce((sum, text) => sum + text.length, 0) / 8192
show('hash', medianOf(() => timed(() => texts.forEach(sha1Hex))) / blocks, 'ms for 8 KB (about 0.15)')
show(
  'draft',
  hashing / blocks,
  `ms for 8 KB with writing the text, ${hashing.toFixed(0)} ms for 1000 components`,
)
