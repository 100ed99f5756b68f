// Runs in the browser. Measures how much time the editor itself needs for AI features. A simulated model responds
// immediately, so that waiting for a real one isn't included.
import { createEngine, type Engine } from '../../engine/index.ts'
import { createNodes } from '../../src/renderer/editor/agents/tools/create-nodes.ts'
import { EditorController } from '../../src/renderer/editor/controller/controller.ts'
import { EngineStore } from '../../src/renderer/editor/controller/engine-store.ts'
import { AiActionsController } from '../../src/renderer/editor/features/ai/controller.ts'
import { buildDraft } from '../../src/renderer/editor/features/ai/draft/build.ts'
import { KITS } from '../../src/renderer/editor/features/ai/draft/kits.ts'
import { createMemorySource } from '../../src/renderer/editor/source/memory-source.ts'
import type { AiEvent } from '../../src/shared/ai/runs.ts'
import { DEFAULT_AI_SETTINGS } from '../../src/shared/ai/settings.ts'

/**
 * Counts the rectangles without the frame around them. A rename must report exactly this number.
 */
const LAYERS = 499
const TIMES = 9

const at = (guid: string, position: string) => ({ parentIndex: { guid, position } })
/**
 * One page with a frame full of rectangles. Their two-character positions sort in creation order:
 * index 0 gives "!!", 89 gives "!z", 90 moves the first character on by one, and 498 ends at "&Q".
 */
const document_ = {
  nodeChanges: [
    { guid: '0:0', type: 'DOCUMENT' },
    { guid: '0:1', type: 'CANVAS', name: 'Page 1', ...at('0:0', '!') },
    { guid: '1:0', type: 'FRAME', name: 'Screen', size: { x: 390, y: 800 }, ...at('0:1', '!') },
    ...Array.from({ length: LAYERS }, (_, i) => ({
      guid: `1:${i + 1}`,
      type: 'ROUNDED_RECTANGLE',
      name: `Rectangle ${i}`,
      size: { x: 20, y: 20 },
      ...at('1:0', String.fromCharCode(33 + Math.floor(i / 90), 33 + (i % 90))),
    })),
  ],
}

async function openEditorWithFakeAi() {
  const canvas = document.createElement('canvas')
  canvas.style.cssText = 'width:1200px;height:800px'
  document.body.append(canvas)
  const engine = await createEngine(canvas, { gfx: 'software' })
  engine.setViewport(1200, 800, 1, 1200, 800)
  const source = createMemorySource(document_ as never)
  engine.load((await source.load()) as Parameters<Engine['load']>[0])
  const ed = new EditorController(engine, new EngineStore(engine), source)
  // Does nothing until the controller subscribes through onEvent. As run looks it up at call time,
  // it reaches the listener registered last.
  let hear: (told: { runId: string; event: AiEvent }) => void = () => {}
  const ai = new AiActionsController(ed, {
    api: {
      settings: async () => DEFAULT_AI_SETTINGS,
      cancel: async () => {},
      onEvent(listener) {
        hear = listener
        return () => {}
      },
      async run({ runId, prompt }) {
        // Takes the id from a prompt line shaped like "7 box [rename]", which gives id 7 and the
        // name "Dot 7". A line of another shape gets no name.
        const names = [...prompt.matchAll(/(\S+) \w+ .*\[rename\]/g)].map(([, id]) => ({
          id,
          name: `Dot ${id}`,
        }))
        const tell = (event: AiEvent) => hear({ runId, event })
        const text = JSON.stringify({ names })
        // Nothing is awaited in run, so the three events reach the listener before the caller has
        // its promise.
        tell({ type: 'delta', text })
        tell({ type: 'result', text, json: { names } })
        tell({ type: 'done' })
      },
    },
    policy: async () => ({ disabled: false, limit: null }),
    balance: async () => null,
    record: async () => {},
  })
  return { ed, ai }
}

async function measureAiActions() {
  const { ed, ai } = await openEditorWithFakeAi()
  const rename: number[] = []
  for (let time = 0; time < TIMES; time++) {
    const start = performance.now()
    const count = await ai.renameLayers({ refs: ['1:0'] })
    rename.push(performance.now() - start)
    // A run that skipped layers would look fast, so it ends the benchmark instead of adding a
    // time.
    if (count !== LAYERS) throw new Error(`${count} layers were renamed`)
    ed.engine.undo()
  }
  const kit = KITS[0]!
  // Cycles through the kit's blocks: with 10 of them, entries 10 and 20 are the first block again.
  // An empty kit would fail here.
  const blocks = Array.from({ length: 24 }, (_, i) => ({
    block: kit.blocks[i % kit.blocks.length]!.id,
    props: {},
  }))
  const draft: number[] = []
  for (let time = 0; time < TIMES; time++) {
    const start = performance.now()
    // Building the spec and writing its nodes are timed together. Undoing comes after the time is
    // taken, so it isn't included.
    const spec = buildDraft({ name: 'Draft', platform: 'web', blocks }, kit, kit.themes[0]!)
    ai.writeAsUser('First Draft', (env) => createNodes(env, { nodes: [spec] }))
    draft.push(performance.now() - start)
    ed.engine.undo()
  }
  return { rename, draft }
}

// Lets code outside this module start the benchmark. It gets the single times in ms, not a median.
Object.assign(window, { measure: measureAiActions })
