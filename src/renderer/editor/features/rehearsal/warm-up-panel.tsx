import { createRoot } from 'react-dom/client'
import { createEngine, type Engine, runPreservingWorkCounts } from '../../../../../engine/index.ts'
import { encodeMessage, messageToStoredForm } from '../../../../shared/schema/index.ts'
import { OverlayWindow } from '../../../design/index.ts'
import { EditorContext, EditorController } from '../../controller/controller.ts'
import { EngineStore } from '../../controller/engine-store.ts'
import { DesignPanel } from '../../panel/DesignPanel.tsx'
import { createMemorySource } from '../../source/memory-source.ts'
import { type SimulatedEvent, simulateFieldInput } from './simulated-input.ts'
import { LAYER_FACTORIES, PAGE } from './test-layers.ts'

const CANVAS_SIDE = 200
const FEW_LAYERS = 5
const MANY_LAYERS = 150
/**
 * How often each kind of input changes a field. The browser only optimises code after it has run for many layers and
 * values.
 */
const VALUES_PER_INPUT = 24
/** Number of microtasks in which React processes the changes after an event. */
const MICROTASKS_PER_EVENT = 8

/**
 * Simulates user input in the design panel of an invisible editor, so that the browser compiles and optimises the code.
 * Otherwise, when the user drags a field's value for a thousand layers, each of the first steps would take several
 * frames. The editor has an engine with a canvas in memory, and its panel is in a document without a window. Both are
 * destroyed when `signal` is aborted.
 */
export async function warmUpDesignPanel(whenIdle: () => Promise<void>, signal: AbortSignal): Promise<void> {
  const doc = document.implementation.createHTMLDocument('')
  const engine = await createEngine(doc.createElement('canvas'), { wire: 'kiwi', gfx: 'software' })
  if (signal.aborted) return engine.destroy()
  const store = new EngineStore(engine)
  const ed = new EditorController(engine, store, createMemorySource({ nodeChanges: [] }))
  const root = createRoot(doc.body)
  signal.addEventListener('abort', () => {
    // wait for the next microtask, because React can't unmount a root while another one is being rendered
    queueMicrotask(() => root.unmount())
    ed.dispose()
    store.dispose()
    engine.destroy()
  })
  // these properties are only computed when they are read, so read them here, as the store does in a real file
  engine.on('DOCUMENT_CHANGED', (event) => void (event.bytes && event.message))
  engine.setViewport(CANVAS_SIDE, CANVAS_SIDE, 1, CANVAS_SIDE, CANVAS_SIDE)
  loadSampleLayers(engine, FEW_LAYERS)
  await whenIdle()
  root.render(
    <EditorContext value={ed}>
      <OverlayWindow window={createFakeWindow(doc)}>
        <DesignPanel />
      </OverlayWindow>
    </EditorContext>,
  )
  // wait for some time after the panel was first rendered, because it doesn't react to changes before
  for (let due = 3; due > 0; await whenIdle()) if (doc.body.firstChild) due--

  const work = async (count: number, values: number) => {
    const had = new Set<string>()
    for (const layersOf of LAYER_FACTORIES) {
      const chosen = Array.from({ length: count }, (_, at) => layersOf(at)[0]!)
      engine.setSelection(chosen.map(({ guid }) => guid))
      // show the selected layers, because the engine doesn't paint layers outside the view
      engine.setCamera({ x: 0, y: -chosen[0]!.transform!.m12, zoom: 1 })
      ed.getTree().details.prefetch(engine.getSelection().refs)
      await ed.frameQueue.whenDone()
      await whenIdle()
      for (const act of simulateFieldInput(doc, values, had)) {
        await runAndSettle(act)
        await whenIdle()
      }
      runPreservingWorkCounts(() => engine.prepareUndoHistory(0))
      await whenIdle()
    }
  }
  // The first run, with few layers, compiles all code. The second one, with many layers, makes the browser optimise it,
  // as far as there is time.
  await work(FEW_LAYERS, 1)
  loadSampleLayers(engine, MANY_LAYERS)
  await work(MANY_LAYERS, VALUES_PER_INPUT)
}

/** Runs a simulated event, and waits until React has processed its changes. */
async function runAndSettle(act: SimulatedEvent) {
  runPreservingWorkCounts(act)
  for (let i = 0; i < MICROTASKS_PER_EVENT; i++) await null
}

/**
 * Loads half of the layers from a file, and creates the other half like new layers in the editor, because browsers
 * optimise code for both separately. Each layer must have exactly the same fields as a real one. With a missing or
 * additional field, the optimised code wouldn't work for real layers.
 */
function loadSampleLayers(engine: Engine, countPerKind: number) {
  const layers = LAYER_FACTORIES.flatMap((layersOf) =>
    Array.from({ length: countPerKind }, (_, at) => layersOf(at)),
  )
  const half = (which: number) => layers.filter((_, at) => at % 2 === which).flat()
  const nodeChanges = [
    { guid: '0:0', type: 'DOCUMENT' as const },
    { guid: PAGE, type: 'CANVAS' as const, parentIndex: { guid: '0:0', position: '!' } },
    ...half(0),
  ]
  engine.loadKiwi(encodeMessage(messageToStoredForm({ nodeChanges })))
  const made = half(1).map((layer) => ({ ...layer, phase: 'CREATED' as const }))
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: made }, 'user')
}

/** Creates a substitute for a window, with the properties that popovers and menus use. */
const createFakeWindow = (doc: Document) =>
  ({
    document: doc,
    Node,
    innerWidth: CANVAS_SIDE,
    innerHeight: CANVAS_SIDE,
    addEventListener() {},
    removeEventListener() {},
  }) as unknown as Window
