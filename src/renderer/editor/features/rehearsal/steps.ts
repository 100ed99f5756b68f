import { type Engine, type NodeRecord, uncounted } from '../../../../../engine/index.ts'
import { EditorController } from '../../controller/controller.ts'
import { EngineStore } from '../../controller/engine-store.ts'
import { nodesSource } from '../../controller/hooks.ts'
import { editEach, type Fields } from '../../panel/handlers.ts'
import { memoryDocumentSource } from '../../source/memory-source.ts'

const PAGE = '0:1'
const MOST_LAYERS = 300
const FEWEST_LAYERS = 10
/** Engine, store and panel are compiled for speed once they went over so many layers. */
const ENOUGH = 40_000
/** Of each field, before it's the next one's turn. */
const VALUES = 4
const STEP_MS = 3

type Layer = Omit<NodeRecord, 'name'>

const place = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const fill = (at: number) => [
  { type: 'SOLID' as const, color: { r: (at % 9) / 9, g: 0, b: 0, a: 1 }, opacity: 1, visible: true },
]

/** Frames that hug a row of two shapes. */
function layersOf(at: number): Layer[] {
  const guid = `2:${at + 1}`
  const position = `a${String.fromCharCode(40 + Math.floor(at / 80), 40 + (at % 80))}`
  return [
    {
      ...{ guid, type: 'FRAME', parentIndex: { guid: PAGE, position }, fillPaints: fill(at) },
      ...{ size: { x: 40, y: 20 }, transform: place((at % 20) * 90, Math.floor(at / 20) * 90) },
      ...{ stackMode: 'HORIZONTAL', stackSpacing: at % 5, cornerRadius: at % 3, opacity: 1 },
    },
    ...['a', 'b'].map(
      (child, k): Layer => ({
        ...{ guid: `${3 + k}:${at + 1}`, type: 'ROUNDED_RECTANGLE', fillPaints: fill(at) },
        ...{ parentIndex: { guid, position: child }, size: { x: 16, y: 16 }, transform: place(0, 0) },
      }),
    ),
  ]
}

/** What fields of the panel write. */
const WRITES: ((node: NodeRecord, by: number) => Fields)[] = [
  (node, by) => ({ stackSpacing: (node.stackSpacing ?? 0) + by }),
  (node, by) => ({ transform: { ...node.transform, m02: (node.transform?.m02 ?? 0) + by } }),
  (node, by) => ({
    stackHorizontalPadding: (node.stackHorizontalPadding ?? 0) + by,
    stackPaddingRight: (node.stackPaddingRight ?? 0) + by,
  }),
  (node, by) => ({ opacity: (node.opacity ?? 1) - by / 200 }),
  (node, by) => ({ cornerRadius: (node.cornerRadius ?? 0) + by }),
  ({ size }, by) => ({ size: { x: (size?.x ?? 0) + by, y: size?.y ?? 0 } }),
]

/**
 * Steps and drags values of the panel over many layers of a document that nobody sees. Else the first steps over a
 * thousand layers would run code that was never compiled for speed, and each take a few frames. A `next()` takes a few
 * ms, however slow the computer is.
 */
export function* rehearseSteps(engine: Engine): Generator<void, void> {
  const store = new EngineStore(engine)
  const ed = new EditorController(engine, store, memoryDocumentSource({ nodeChanges: [] }))
  try {
    const layers = Array.from({ length: MOST_LAYERS }, (_, at) => layersOf(at))
    engine.load({
      type: 'NODE_CHANGES',
      sessionID: 0,
      nodeChanges: [
        { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT' },
        { guid: PAGE, phase: 'CREATED', type: 'CANVAS', parentIndex: { guid: '0:0', position: '!' } },
        ...layers.flat().map((layer) => ({ ...layer, name: '', phase: 'CREATED' as const })),
      ],
    })
    // the store would ask for the bytes
    engine.on('DOCUMENT_CHANGED', (event) => void event.bytes)
    yield
    let count = FEWEST_LAYERS
    for (let done = 0, turn = 0; done < ENOUGH; turn++) {
      const start = performance.now()
      const refs = layers.slice(0, count).map(([first]) => first!.guid)
      const write = WRITES[Math.floor(turn / VALUES) % WRITES.length]!
      // there and back again; half of the values are a drag's, which ends with the first of the others
      const by = turn % (2 * VALUES) < VALUES ? 1 : -1
      const info = { final: turn % VALUES >= VALUES / 2 }
      const shown = nodesSource(store, refs)
      const off = shown.subscribe(() => void shown.get())
      uncounted(() => {
        engine.setSelection(refs)
        editEach(ed, 'Rehearsal', info, refs, (node) => write(node, by))
        engine.prepareUndoHistory(0)
      })
      done += count
      const took = performance.now() - start
      yield
      off()
      count = Math.round(count * Math.min(2, STEP_MS / Math.max(took, 0.1)))
      count = Math.max(FEWEST_LAYERS, Math.min(MOST_LAYERS, count))
    }
  } finally {
    ed.dispose()
    store.dispose()
  }
}
