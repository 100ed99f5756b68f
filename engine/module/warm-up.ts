import { type EngineCalls, type EngineToolName, PointerType } from '../engine.ts'
import { CanvasInput } from '../input/input.ts'
import { EngineInstance } from '../instance.ts'
import { kit } from '../look/kit.ts'
import { CanvasPainter } from '../paint/canvas.ts'
import { hooks } from '../parts.ts'
import { workCounts } from '../work-counts.ts'

const PAGE = '0:1'
const CANVAS_SIZE = 200
/**
 * Number of layers to duplicate. There must be several, because browsers optimise code only after it has run a few
 * times.
 */
const DUPLICATES = 8
const PASTES = 4

/**
 * Runs the most common editing work on a small hidden canvas, so that the browser compiles its code in advance.
 * Otherwise the user's first drawn layer would take three times as long as the next. Each `next()` runs one short step;
 * `return()` stops early.
 */
export function* warmUpEngine(): Generator<void, void> {
  const it = new EngineInstance({ sessionID: 1, theme: 'DARK', wire: 'kiwi' }, kit())
  const engine = bindCalls(it)
  engine.load({
    type: 'NODE_CHANGES',
    sessionID: 0,
    nodeChanges: [
      { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT' },
      { guid: PAGE, phase: 'CREATED', type: 'CANVAS', parentIndex: { guid: '0:0', position: '!' } },
    ],
  })
  // Draws in memory: a second graphics context shares no compiled code with the first, so using one would gain nothing.
  const canvas = new OffscreenCanvas(CANVAS_SIZE, CANVAS_SIZE) as unknown as HTMLCanvasElement
  const painter = new CanvasPainter(it, canvas, true)
  it.canvas = painter
  it.input = new CanvasInput(it)
  try {
    engine.setViewport(CANVAS_SIZE, CANVAS_SIZE, 1, CANVAS_SIZE, CANVAS_SIZE)
    for (const act of editingSteps(engine)) {
      yield runPreservingWorkCounts(act)
      yield runPreservingWorkCounts(() => {
        // Reading `bytes` encodes the change, as happens when the store receives it.
        for (const event of it.takeEvents()) if (event.type === 'DOCUMENT_CHANGED') void event.bytes
        painter.render()
      })
    }
  } finally {
    painter.destroy()
  }
}

function editingSteps(engine: EngineCalls): (() => unknown)[] {
  const { DOWN, MOVE, UP } = PointerType
  const point = (type: PointerType, at: number) => () =>
    engine.pointer(type, at, at, 0, type === UP ? 0 : 1, 0, 0.5, 1, 0, performance.now())
  const drag = (tool: EngineToolName, from: number, to: number) => [
    () => engine.setTool(tool),
    point(DOWN, from),
    ...(from === to ? [] : [point(MOVE, to)]),
    point(UP, to),
  ]
  let copy: Uint8Array | null = null
  return [
    ...drag('FRAME', 30, 160),
    ...drag('RECTANGLE', 40, 70),
    ...drag('MOVE', 50, 60),
    ...drag('TEXT', 100, 100),
    ...[...'A line'].map((letter) => () => engine.textInput(letter)),
    () => engine.key('down', 'Escape', 'Escape', 0),
    () => engine.runCommand('ADD_AUTO_LAYOUT'),
    ...Array.from({ length: DUPLICATES }, () => () => engine.runCommand('DUPLICATE')),
    () => engine.runCommand('SELECT_ALL'),
    () => engine.runCommand('ADD_AUTO_LAYOUT'),
    () => (copy = engine.encodeSelectionKiwi()),
    ...Array.from({ length: PASTES }, () => [
      () => engine.setSelection([]),
      () => copy && engine.pasteKiwi(copy),
      () => engine.undo(),
    ]).flat(),
    ...instanceEditingSteps(engine),
    () => engine.renderThumbnailPixels({ page: PAGE, maxSize: CANVAS_SIZE }),
  ]
}

/** Changes layers inside an instance and reads them back, as the layers panel does. */
function instanceEditingSteps(engine: EngineCalls): (() => unknown)[] {
  let inner: string[] = []
  const change = (fields: Record<string, unknown>) => () => {
    const { version } = engine.layerRows(PAGE, inner)
    engine.setProps(inner.slice(0, 1), fields)
    engine.layerChanges(PAGE, version)
    engine.readNodes(inner.slice(0, 1))
  }
  return [
    () => engine.setSelection(engine.readNode(PAGE, { childIds: true })?.childIds?.slice(0, 1) ?? []),
    () => engine.runCommand('CREATE_COMPONENT'),
    () => engine.runCommand('INSERT_INSTANCE', { main: engine.getSelection().refs[0], x: 0, y: 0 }),
    () => (inner = engine.readNode(engine.getSelection().refs[0]!, { childIds: true })?.childIds ?? []),
    ...[false, true, false, true].flatMap((visible) => [change({ visible }), change({ name: `${visible}` })]),
  ]
}

function bindCalls(engine: EngineInstance): EngineCalls {
  const calls = Object.entries(hooks.calls as Record<string, (...args: unknown[]) => unknown>)
  return Object.fromEntries(
    calls.map(([name, call]) => [name, call.bind(null, engine)]),
  ) as unknown as EngineCalls
}

/** Runs work without changing the performance counters, which are meant to measure only work on users' documents. */
export function runPreservingWorkCounts(work: () => unknown): void {
  const before = { ...workCounts }
  work()
  Object.assign(workCounts, before)
}
