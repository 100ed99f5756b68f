import { afterEach, expect, test } from 'vitest'
import { parseGuid } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, simulateColleagueChange } from './editor.ts'

/** The seed of the random sequence of steps. Another number gives another sequence. */
const SEED = Number(process.env.SOAK_SEED ?? 23)
const ROUNDS = 2
const STEPS = 60

let app: Application
afterEach(() => app?.stop())

function createRandom(seed: number) {
  let state = seed
  const next = () => {
    state = (state * 1103515245 + 12345) & 0x7fffffff
    return state / 0x7fffffff
  }
  const below = (end: number) => Math.floor(next() * end)
  return { below, of: <T>(list: readonly T[]) => list[below(list.length)] as T }
}

const { below, of } = createRandom(SEED)

const layersOf = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const nodes = engine.readNodes([store.page], { subtree: true, fields: [] })
    return nodes.map(({ guid }) => guid).filter((guid) => guid !== store.page)
  })

const set = ({ page }: EditorControls, layer: string, fields: Record<string, unknown>) =>
  page.evaluate(([id, values]) => window.__quorixEditor!.setProps([id], values, 'Set'), [
    layer,
    fields,
  ] as const)

const command = ({ page }: EditorControls, name: 'DELETE' | 'GROUP' | 'UNDO' | 'REDO', layers?: string[]) =>
  page.evaluate(
    ([id, refs]) => {
      const { engine } = window.__quorixEditor!
      if (refs) engine.setSelection(refs)
      engine.command(id)
    },
    [name, layers] as const,
  )

const at = () => ({ m00: 1, m01: 0, m02: below(500), m10: 0, m11: 1, m12: below(400) })

let theirs = 0
async function playRandomStep(editor: EditorControls) {
  const layers = await layersOf(editor)
  const layer = of(layers)
  const kind = layer ? below(20) : 0
  if (kind < 5) {
    const tool = of(['RECTANGLE', 'ELLIPSE', 'FRAME'] as const)
    await editor.page.evaluate((name) => window.__quorixEditor!.setTool(name), tool)
    const [x, y] = [300 + below(500), 100 + below(400)]
    await editor.drag([x, y], [x + 60, y + 50])
  } else if (kind < 7) await set(editor, layer, { transform: at() })
  else if (kind < 9) await set(editor, layer, { name: `Mine ${below(99)}`, opacity: below(9) / 9 })
  else if (kind < 10) await command(editor, 'DELETE', [layer])
  else if (kind < 12) await command(editor, 'UNDO')
  else if (kind < 13) await command(editor, 'REDO')
  else if (kind < 14) await command(editor, 'GROUP', [layer, of(layers)])
  else if (kind < 16)
    simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(layer), name: `Theirs ${below(99)}` })
  else if (kind < 18)
    simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(layer), phase: 'REMOVED' })
  else
    simulateColleagueChange(app, editor.fileKey, {
      guid: { sessionID: 77, localID: ++theirs },
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      name: 'New',
      size: { x: 50, y: 50 },
      transform: at(),
      parentIndex: { guid: parseGuid('0:1'), position: '~' },
    })
}

test('after any mix of own, undone and a colleague’s steps, and a dying store, a reopened file is as it was', async () => {
  app = await startApplication()
  let editor = await openEditor(app, 'Soak')
  for (let round = 0; round < ROUNDS; round++) {
    for (let i = 0; i < STEPS; i++) {
      await playRandomStep(editor)
      if (i % 25 === 24) process.kill((await app.state()).store.pid, 'SIGKILL')
    }
    await editor.waitUntilSaved()
    // The last changes of the colleague may still be arriving. This layer is sent after them, so wait for it
    const end = { sessionID: 78, localID: round + 1 }
    simulateColleagueChange(app, editor.fileKey, {
      guid: end,
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      name: 'Last',
      size: { x: 50, y: 50 },
      transform: at(),
      parentIndex: { guid: parseGuid('0:1'), position: '~' },
    })
    await waitUntil(
      'all that the colleague did',
      async () => `78:${round + 1}` in (await editor.readDocument()),
    )
    await editor.waitUntilSaved()
    const document = await editor.readDocument()
    await app.end('kill')
    app = await startApplication({ userData: app.userData })
    editor = await openEditor(app, 'Soak', editor.fileKey)
    expect(await editor.readDocument()).toEqual(document)
  }
})
