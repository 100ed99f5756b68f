import { createRoot } from 'react-dom/client'
import { createEngine, type Engine, uncounted } from '../../../../../engine/index.ts'
import { encodeMessage, messageToKiwi } from '../../../../shared/schema/index.ts'
import { OverlayWindow } from '../../../design/index.ts'
import { EditorContext, EditorController } from '../../controller/controller.ts'
import { EngineStore } from '../../controller/engine-store.ts'
import { DesignPanel } from '../../panel/DesignPanel.tsx'
import { memoryDocumentSource } from '../../source/memory-source.ts'
import { type Act, actsOn } from './hands.ts'
import { KINDS, PAGE } from './layers.ts'

const SIDE = 200
const FEW = 5
const MANY = 150
/** Of each way to change a field: code is compiled for speed once it went over so many layers. */
const VALUES = 24
/** React works off what one event changed in as many microtasks. */
const FOLLOW_UPS = 8

/**
 * A whole editor that nobody sees: an engine with a canvas in memory, and the design panel in a document without a
 * window, worked by the events that hands would cause. So the code of a first drag or step over a thousand layers was
 * compiled for speed, with the kinds of objects that it meets then; else each of these steps would take a few frames.
 *
 * Its engine and panel go when the signal says so.
 */
export async function rehearseFields(rest: () => Promise<void>, signal: AbortSignal): Promise<void> {
  const doc = document.implementation.createHTMLDocument('')
  const engine = await createEngine(doc.createElement('canvas'), { wire: 'kiwi', gfx: 'software' })
  if (signal.aborted) return engine.destroy()
  const store = new EngineStore(engine)
  const ed = new EditorController(engine, store, memoryDocumentSource({ nodeChanges: [] }))
  const root = createRoot(doc.body)
  signal.addEventListener('abort', () => {
    // a root can't be taken down while another one renders
    queueMicrotask(() => root.unmount())
    ed.dispose()
    store.dispose()
    engine.destroy()
  })
  // the store would ask for both
  engine.on('DOCUMENT_CHANGED', (event) => void (event.bytes && event.message))
  engine.setViewport(SIDE, SIDE, 1, SIDE, SIDE)
  load(engine, FEW)
  await rest()
  root.render(
    <EditorContext value={ed}>
      <OverlayWindow window={windowOf(doc)}>
        <DesignPanel />
      </OverlayWindow>
    </EditorContext>,
  )
  // it hears of changes only a little after it is there
  for (let due = 3; due > 0; await rest()) if (doc.body.firstChild) due--

  const work = async (count: number, values: number) => {
    const had = new Set<string>()
    for (const layersOf of KINDS) {
      const chosen = Array.from({ length: count }, (_, at) => layersOf(at)[0]!)
      engine.setSelection(chosen.map(({ guid }) => guid))
      // what isn't in view isn't painted
      engine.setCamera({ x: 0, y: -chosen[0]!.transform!.m12, zoom: 1 })
      ed.getTree().details.prefetch(engine.getSelection().refs)
      await ed.frameQueue.done()
      await rest()
      for (const act of actsOn(doc, values, had)) {
        await follow(act)
        await rest()
      }
      uncounted(() => engine.prepareUndoHistory(0))
      await rest()
    }
  }
  // first everything is compiled, then for speed, as far as the time goes
  await work(FEW, 1)
  load(engine, MANY)
  await work(MANY, VALUES)
}

/** With what it brings about. */
async function follow(act: Act) {
  uncounted(act)
  for (let i = 0; i < FOLLOW_UPS; i++) await null
}

/**
 * Half of the layers come from a file, half are made in the editor: their records are of different kinds. Each is
 * just what a real one is, since a field more or less makes another kind.
 */
function load(engine: Engine, count: number) {
  const layers = KINDS.flatMap((layersOf) => Array.from({ length: count }, (_, at) => layersOf(at)))
  const half = (which: number) => layers.filter((_, at) => at % 2 === which).flat()
  const nodeChanges = [
    { guid: '0:0', type: 'DOCUMENT' as const },
    { guid: PAGE, type: 'CANVAS' as const, parentIndex: { guid: '0:0', position: '!' } },
    ...half(0),
  ]
  engine.loadKiwi(encodeMessage(messageToKiwi({ nodeChanges })))
  const made = half(1).map((layer) => ({ ...layer, phase: 'CREATED' as const }))
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: made }, 'user')
}

/** As much of a window as overlays ask for. */
const windowOf = (doc: Document) =>
  ({
    document: doc,
    Node,
    innerWidth: SIDE,
    innerHeight: SIDE,
    addEventListener() {},
    removeEventListener() {},
  }) as unknown as Window
