import { testEngine } from '../engine/fixture.ts'
import type { Engine } from '../engine/index.ts'
import { createEnlargedItalicFont, startTextInNode } from '../engine/text/fixture.ts'
import type { WebBuild } from './browser.ts'
import { createLargeDocument, TEST_LAYERS } from './large-document.ts'

const COUNTED = ['layouts', 'laidLayers', 'textShapings', 'shapedTexts', 'placedTexts'] as const

/** The average cost of one repetition of an action, including its frame. `changes` is the total for all repetitions. */
export type Cost = Record<(typeof COUNTED)[number] | 'changes' | 'ms', number>

/**
 * Returns a document whose font isn't available in the page. The document contains the outlines of its texts, as stored
 * by a device that has the font.
 */
export async function createDocumentWithTextOutlines(): Promise<Uint8Array> {
  const { fonts } = await startTextInNode()
  fonts.bind('Rare', 'Regular', fonts.add(await createEnlargedItalicFont()))
  const engine = testEngine()
  engine.loadKiwi(createLargeDocument('Rare'))
  while (engine.deriveNext(1000));
  return engine.encodeDocumentKiwi({ derived: true })
}

/** Performs everyday edits of the large document on a real canvas, and returns their costs. */
export async function measureEdits(web: WebBuild) {
  const page = await web.open('playground')
  await page.waitForFunction(() => '__quorixEngine' in window)
  const files = { plain: createLargeDocument(), outlined: await createDocumentWithTextOutlines() }
  for (const [name, bytes] of Object.entries(files))
    await page.route(`**/${name}.bin`, (route) => route.fulfill({ body: Buffer.from(bytes) }))
  // the benchmarks' build wraps named functions in the helper `__name`, which must therefore exist in the page
  await page.evaluate('window.__name = (named) => named')
  return page.evaluate(measureEditsInPage, [TEST_LAYERS, COUNTED] as const)
}

async function measureEditsInPage([refs, counted]: readonly [typeof TEST_LAYERS, typeof COUNTED]) {
  const { __quorixEngine: engine } = window as unknown as { __quorixEngine: Engine }
  const [plain, outlined] = await Promise.all(
    ['plain', 'outlined'].map(
      async (name) => new Uint8Array(await (await fetch(`${name}.bin`)).arrayBuffer()),
    ),
  )
  let changes = 0
  engine.on('DOCUMENT_CHANGED', () => changes++)
  const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]
  const cost = (turns: number, act: (turn: number) => void, end = () => {}): Cost => {
    const before = engine.stats()
    const times: number[] = []
    changes = 0
    for (let turn = 1; turn <= turns; turn++) {
      const start = performance.now()
      act(turn)
      engine.frameNow()
      times.push(performance.now() - start)
    }
    const after = engine.stats()
    end()
    const counts = counted.map((name) => [name, (Number(after[name]) - Number(before[name])) / turns])
    return { ...Object.fromEntries(counts), changes, ms: median(times) }
  }
  const rest = async () => {
    do {
      engine.frameNow()
      await new Promise((done) => setTimeout(done, 20))
    } while (engine.stats().unfinished)
  }
  const typeInto = async (ref: string, keys: string[]) => {
    engine.setSelection([ref])
    for (const key of ['Enter', ...keys]) engine.key('down', key, key, 0)
    engine.textInput('x')
    await rest()
    const typing = cost(20, () => engine.textInput('x'))
    engine.key('down', 'Escape', 'Escape', 0)
    return typing
  }
  const pointer = (type: 0 | 1 | 2, x: number, y: number) =>
    engine.pointer(type, x, y, 0, type === 2 ? 0 : 1, 0, 0.5, 1, 0, 0)
  const view = (x: number) => engine.setCamera({ x, y: 100, zoom: 1 })

  const firstFrameOutlined = cost(1, () => {
    engine.loadKiwi(outlined)
    view(100)
    do engine.frameNow()
    while (engine.stats().unfinished)
  })
  const firstPage = cost(1, () => {
    engine.loadKiwi(plain)
    view(100)
    engine.readNodes(['0:1'], { childIds: true, subtree: true, fields: ['size'] })
  })
  await rest()
  const key = await typeInto(refs.label, ['End'])
  const looks = cost(8, (turn) => {
    engine.setProps([refs.label], {
      fillPaints: [{ type: 'SOLID', color: { r: turn / 10, g: 0, b: 0, a: 1 } }],
    })
    engine.setProps([refs.screen], { opacity: 1 - turn / 100 })
    engine.setSelection([turn % 2 ? refs.screen : refs.label])
    view(100 + turn)
  })
  const foreign = cost(10, (turn) => {
    const nodeChanges = [{ guid: refs.label, textData: { characters: `Theirs ${turn}` } }]
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 9, nodeChanges }, 'peer')
  })

  engine.setCurrentPage(refs.longPage)
  view(100)
  engine.setSelection([refs.list])
  const first = engine.pageBox(['2:2'])!
  await rest()
  const bar = [100 + first.width / 2, 100 + first.height + 6] as const
  pointer(0, ...bar)
  const gap = cost(
    20,
    (turn) => pointer(1, bar[0], bar[1] + 3 + turn),
    () => pointer(2, bar[0], bar[1] + 23),
  )
  await rest()
  const edge = [100 + first.width, 400] as const
  pointer(0, ...edge)
  const resize = cost(
    20,
    (turn) => pointer(1, edge[0] - turn * 9, edge[1]),
    () => pointer(2, edge[0] - 180, edge[1]),
  )
  view(-1800)
  const longText = await typeInto(refs.book, ['ArrowLeft', 'ArrowDown'])
  return { firstFrameOutlined, firstPage, key, looks, foreign, gap, resize, longText }
}
