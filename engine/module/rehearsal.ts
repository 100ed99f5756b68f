import { counts } from '../counts.ts'
import { type EngineCalls, type EngineToolName, PointerType } from '../engine.ts'
import { CanvasInput } from '../input/input.ts'
import { EngineInstance } from '../instance.ts'
import { kit } from '../look/kit.ts'
import { CanvasPainter } from '../paint/canvas.ts'
import { hooks } from '../parts.ts'

const SIDE = 200

/**
 * Code is compiled when it first runs, which would be under the hand that draws the first layer: that stroke would
 * take three times as long as the next. So the commonest work is done once before, on a small canvas that nobody
 * sees. Each `next()` takes one short step; `return()` gives up.
 */
export function* rehearseEngine(): Generator<void, void> {
  const it = new EngineInstance({ sessionID: 1, theme: 'DARK', wire: 'kiwi' }, kit())
  const engine = callsOf(it)
  engine.load({
    type: 'NODE_CHANGES',
    sessionID: 0,
    nodeChanges: [
      { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT' },
      { guid: '0:1', phase: 'CREATED', type: 'CANVAS', parentIndex: { guid: '0:0', position: '!' } },
    ],
  })
  // in memory: a second context on the graphics card would share nothing with the first
  const painter = new CanvasPainter(it, document.createElement('canvas'), true)
  it.canvas = painter
  it.input = new CanvasInput(it)
  try {
    engine.setViewport(SIDE, SIDE, 1, SIDE, SIDE)
    for (const act of actsOf(engine)) {
      yield uncounted(act)
      yield uncounted(() => {
        // the store would ask for the bytes
        for (const event of it.takeEvents()) if (event.type === 'DOCUMENT_CHANGED') void event.bytes
        painter.render()
      })
    }
  } finally {
    painter.destroy()
  }
}

function actsOf(engine: EngineCalls): (() => unknown)[] {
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
    () => engine.textInput('Aa'),
    () => engine.key('down', 'Escape', 'Escape', 0),
    () => engine.runCommand('ADD_AUTO_LAYOUT'),
    () => (copy = engine.encodeSelectionKiwi()),
    () => copy && engine.pasteKiwi(copy),
    () => engine.undo(),
  ]
}

function callsOf(it: EngineInstance): EngineCalls {
  const calls = Object.entries(hooks.calls as Record<string, (...args: unknown[]) => unknown>)
  return Object.fromEntries(
    calls.map(([name, call]) => [name, call.bind(null, it)]),
  ) as unknown as EngineCalls
}

/** The counts tell of the work on people's documents. */
function uncounted(work: () => unknown): void {
  const before = { ...counts }
  work()
  Object.assign(counts, before)
}
