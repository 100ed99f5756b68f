/*
 * Tests the AI actions from the request to the resulting document, undo history and toasts, with a
 * real test editor and a scripted model in place of the backend. `withModel` builds both: the
 * controller calls `run`, the script gets the request and can send partial text, and its return
 * value becomes the closing events. Tests typically send JSON that is cut off, wait until the
 * partial value is visible in the document, then interfere by stopping, dragging or editing. Most
 * of the checks concern what remains afterwards, including after undoing.
 */
import { expect, test, vi } from 'vitest'
import type { AiEvent, AiRunRequest } from '../../../../shared/ai/runs.ts'
import { DEFAULT_AI_SETTINGS } from '../../../../shared/ai/settings.ts'
import type { EngineNodeChange } from '../../../../shared/schema/index.ts'
import { createAliasData } from '../../../../shared/variables/values.ts'
import { agentsOf } from '../../agents/index.ts'
import { createTestEditor, takeToastMessages } from '../../controller/fixture.ts'
import type { AiBackend } from './backend.ts'
import { AiActionsController } from './controller.ts'
import { revertUnfinishedEdits } from './writing/restore-after-crash.ts'

const DOCUMENT = [
  { guid: '0:0', type: 'DOCUMENT' },
  { guid: '0:1', type: 'CANVAS', name: 'Page 1', parentIndex: { guid: '0:0', position: '!' } },
]
const INTER = { fontName: { family: 'Inter', style: 'Regular', postscript: '' }, fontSize: 16 }
/**
 * Shared counter that keeps siblings in the order in which they are created.
 */
let position = 0
/**
 * Positions are single characters that sort by code: counter 0 gives code 34, right after the "!"
 * (33) of the page. The longest list here has 91 layers and ends at code 124, still within
 * printable ASCII.
 */
const layer = (guid: string, parent: string, more: Partial<EngineNodeChange> = {}) => ({
  guid,
  type: 'FRAME',
  name: 'Frame 1',
  size: { x: 100, y: 40 },
  parentIndex: { guid: parent, position: String.fromCharCode(34 + position++) },
  ...more,
})
/**
 * The name equals the characters and `autoRename` is on, so tests can see the name follow the text
 * until a rename sets it for good.
 */
const words = (guid: string, parent: string, characters: string, more: Partial<EngineNodeChange> = {}) =>
  layer(guid, parent, {
    type: 'TEXT',
    name: characters,
    autoRename: true,
    textData: { characters },
    textAutoResize: 'WIDTH_AND_HEIGHT',
    ...INTER,
    ...more,
  })

/**
 * Simulates a model. It can send parts of its response and wait in between, so that a test can do something else before
 * the response is complete.
 */
type Script = (request: AiRunRequest, say: (text: string) => void) => Promise<object | null> | object | null

/** Creates an editor whose AI actions are answered by a simulated model. */
async function withModel(layers: object[], script: Script) {
  // The layers passed in were numbered before this call, so the reset serves the layers that are
  // built next. Without it, the character codes would keep growing from test to test.
  position = 0
  const ed = await createTestEditor({ nodeChanges: [...DOCUMENT, ...layers] } as never)
  const asked: AiRunRequest[] = []
  const listeners = new Set<(told: { runId: string; event: AiEvent }) => void>()
  // Runs that were cancelled. A script can't be interrupted, so it continues, but what it says or
  // returns afterwards is dropped.
  const stopped = new Set<string>()
  const api: AiBackend['api'] = {
    settings: async () => DEFAULT_AI_SETTINGS,
    onEvent(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    async cancel({ runId }) {
      stopped.add(runId)
      tell(runId, { type: 'done', cancelled: true })
    },
    // Resolves without waiting for the script. The answer reaches the controller solely through
    // the listeners, as it would with a streaming backend.
    async run(request) {
      asked.push(request)
      void answer(request)
    },
  }
  const tell = (runId: string, event: AiEvent) => {
    // Iterates over a copy, so a listener that is added during an event doesn't receive that same
    // event.
    for (const listener of [...listeners]) listener({ runId, event })
  }
  const answer = async (request: AiRunRequest) => {
    const { runId } = request
    tell(runId, { type: 'status', text: 'Asking…' })
    const json = await script(request, (text) => !stopped.has(runId) && tell(runId, { type: 'delta', text }))
    if (stopped.has(runId)) return
    // An object completes the answer, while null stands for a lost connection. Either way a `done`
    // event follows.
    if (json) tell(runId, { type: 'result', text: '', json })
    else tell(runId, { type: 'error', code: 'network', message: 'gone' })
    tell(runId, { type: 'done' })
  }
  const recorded: object[] = []
  const ai = new AiActionsController(ed, {
    api,
    policy: async () => ({ disabled: false, limit: null }),
    balance: async () => null,
    record: async (entry) => void recorded.push(entry),
  })
  const read = (id: string) => ed.engine.readNode(id)!
  const said = (id: string) => read(id).textData?.characters
  return { ed, ai, asked, recorded, read, said }
}
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
/**
 * Binds the characters of a text to a string variable. Writing a text has to give this up for the
 * moment, so tests compare against it to prove that a rollback restores the binding and not just
 * the visible characters.
 */
const BOUND = {
  parameterConsumptionMap: {
    entries: [{ variableField: 'TEXT_DATA', variableData: createAliasData('STRING', '5:1') }],
  },
} as EngineNodeChange
/**
 * The first text is bound to a variable and the second is plain, so both kinds go through the same
 * run.
 */
const CARD = [words('1:2', '1:1', 'Old title', BOUND), words('1:3', '1:1', 'Old text')]
const card = () => [layer('1:1', '0:1', { size: { x: 300, y: 200 } }), ...CARD]

test('writes texts while the answer arrives, as one undo step', async () => {
  const seen: (string | undefined)[] = []
  const { ed, ai, asked, recorded, said, read } = await withModel(card(), async (_request, say) => {
    // The JSON ends in the middle of a string, so "New ti" can only show up if incomplete answers
    // are parsed and written.
    say('{"texts":[{"id":"1:2","characters":"New ti')
    await expect.poll(() => said('1:2')).toBe('New ti')
    seen.push(said('1:2'), read('1:2').name)
    // saving the file doesn't stop the action
    await ed.flush('save')
    // The second text appears here for the first time, so it comes from the complete answer rather
    // than from the stream.
    const texts = [
      { id: '1:2', characters: 'New title' },
      { id: '1:3', characters: 'New text' },
    ]
    return { texts }
  })
  ed.engine.setSelection(['1:1'])
  expect(await ai.editTexts({ kind: 'rewrite', prompt: 'Fresh' })).toBe(2)
  expect(seen).toEqual(['New ti', 'New ti'])
  expect([said('1:2'), said('1:3'), read('1:2').name]).toEqual(['New title', 'New text', 'New title'])
  expect(asked[0]!.prompt).toContain('1:2 TEXT "Old title"')
  expect(recorded).toMatchObject([{ action: 'rewrite', ok: true }])
  ed.engine.undo()
  expect([said('1:2'), said('1:3'), read('1:2').name]).toEqual(['Old title', 'Old text', 'Old title'])
  // The document started without history, so an empty undo stack after one undo proves that
  // partial and final writes share a step.
  expect(ed.engine.undoState().canUndo).toBe(false)
})

test('changes that another AI makes meanwhile are an undo step of their own', async () => {
  const { ed, ai, said, read } = await withModel(card(), async (_request, say) => {
    say('{"texts":[{"id":"1:2","characters":"New')
    await expect.poll(() => said('1:2')).toBe('New')
    // Changes a different layer under another author's label while the rewrite is still open,
    // which splits the rewrite into a step before and a step after it.
    const fade = () => void ed.engine.setProps(['1:3'], { opacity: 0.5 })
    agentsOf(ed).turns.writeAction('Studio', fade)
    return { texts: [{ id: '1:2', characters: 'New title' }] }
  })
  ed.engine.setSelection(['1:2'])
  expect(await ai.editTexts({ kind: 'rewrite', prompt: 'Fresh' })).toBe(1)
  const state = () => [ed.engine.undoState().undoLabel, said('1:2'), read('1:3').opacity ?? 1]
  // The history is now "New", then the fade, then "New title". Each undo removes one of them, so
  // the first one returns to the partial "New" and not to "Old title".
  expect(state()).toEqual(['Rewrite text', 'New title', 0.5])
  ed.engine.undo()
  expect(state()).toEqual(['Studio', 'New', 0.5])
  ed.engine.undo()
  expect(state()).toEqual(['Rewrite text', 'New', 1])
})

// Each row names the interruption, performs it, and gives the texts expected in 1:2 and 1:3
// afterwards. Only the user's own edit may survive.
test.each<[string, (page: Awaited<ReturnType<typeof withModel>>) => void, string, string]>([
  ['is stopped', ({ ai }) => ai.stop(), 'Old title', 'Old text'],
  ['is still arriving when the file is closed', ({ ed }) => void ed.flush(), 'Old title', 'Old text'],
  ['breaks off', () => {}, 'Old title', 'Old text'],
  [
    'arrives after the user has changed a text',
    ({ ed }) => ed.setProps(['1:2'], { textData: { characters: 'Mine' } }, 'Type'),
    'Mine',
    'Old text',
  ],
])('an answer that %s leaves all other texts unchanged', async (_how, interfere, title, text) => {
  const page = await withModel(card(), async (_request, say) => {
    say('{"texts":[{"id":"1:3","characters":"Half a te')
    // Completes 1:3 and begins 1:2, so at the moment of the interruption one text is finished and
    // the other is half written. Both have to be taken back.
    say('xt"},{"id":"1:2","characters":"Half')
    await expect.poll(() => page.said('1:2')).toBe('Half')
    interfere(page)
    // Leaves time for the interruption to take effect before null ends the run with a network
    // error.
    await pause(50)
    return null
  })
  const { ed, ai, said, read } = page
  // Puts a known step beneath the run. If the label on top is "Size" again afterwards, the run has
  // left no step behind.
  ed.setProps(['1:2', '1:3'], { fontSize: 18 }, 'Size')
  ed.engine.setSelection(['1:2', '1:3'])
  expect(await ai.editTexts({ kind: 'translate', language: 'Turkish' })).toBeNull()
  expect([said('1:2'), said('1:3')]).toEqual([title, text])
  if (title === 'Old title') expect(read('1:2')).toMatchObject(BOUND)
  // A lost connection is reported to the user. Stopping, closing the file and typing over a text
  // are not.
  expect(takeToastMessages()).toHaveLength(_how === 'breaks off' ? 1 : 0)
  expect(ed.engine.undoState().undoLabel).toBe(title === 'Mine' ? 'Type' : 'Size')
  // Walks back through the whole history, because a half-written text could also hide in an older
  // step.
  while (ed.engine.undo()) expect(said('1:3')).toBe('Old text')
  expect(said('1:2')).toBe('Old title')
})

test.each([
  ['is whole', ['New title', 'New text'], 'Rewrite text'],
  ['breaks off', ['Old title', 'Old text'], 'Drag'],
  ['is stopped', ['Old title', 'Old text'], 'Drag'],
])('an answer that %s during a drag leaves no incomplete text', async (how, texts, step) => {
  const page = await withModel([...card(), layer('1:4', '0:1')], async (_request, say) => {
    say('{"texts":[{"id":"1:2","characters":"New ti')
    await expect.poll(() => page.said('1:2')).toBe('New ti')
    page.ed.engine.txnBegin('Drag')
    page.ed.engine.setProps(['1:4'], { opacity: 0.5 })
    // The script returns at once, so the answer ends while the drag's transaction is still open
    // for up to 300 ms. The final texts or the rollback have to come out right despite that.
    setTimeout(() => page.ed.engine.txnCommit(), 300)
    if (how === 'is stopped') page.ai.stop()
    if (how !== 'is whole') return null
    return {
      texts: [
        { id: '1:2', characters: 'New title' },
        { id: '1:3', characters: 'New text' },
      ],
    }
  })
  const { ed, ai, said, read } = page
  const kept: Record<string, unknown> = {}
  // Replaces the store for UI state with a plain object, to observe the record of unfinished texts
  // that is kept for a crash. It has to end as null, whether the run succeeds or not.
  Object.assign(ed.source, { setUiState: (patch: object) => void Object.assign(kept, patch) })
  ed.engine.setSelection(['1:1'])
  expect(await ai.editTexts({ kind: 'rewrite', prompt: 'Fresh' })).toBe(how === 'is whole' ? 2 : null)
  const now = () => [said('1:2'), said('1:3')]
  expect([now(), read('1:4').opacity]).toEqual([texts, 0.5])
  expect(kept).toEqual({ unfinishedTexts: null })
  expect(ed.engine.undoState().undoLabel).toBe(step)
  // Checks before the first undo as well as after each one, so "New ti" may not appear in any
  // state of the history.
  do expect(['New title', 'Old title']).toContain(said('1:2'))
  while (ed.engine.undo())
  expect([now(), read('1:4').opacity ?? 1]).toEqual([['Old title', 'Old text'], 1])
})

test('names that arrive during a drag are written when it ends', async () => {
  const page = await withModel([layer('1:1', '0:1'), layer('1:2', '0:1')], async (_request, say) => {
    // Cut off before the second name, so "Photo" can come only from the complete answer, which
    // arrives during the drag.
    say('{"names":[{"id":"1:1","name":"Card"},{"id":"1:2","na')
    await expect.poll(() => page.read('1:1').name).toBe('Card')
    page.ed.engine.txnBegin('Drag')
    page.ed.engine.setProps(['1:2'], { opacity: 0.5 })
    setTimeout(() => page.ed.engine.txnCommit(), 200)
    const names = [
      { id: '1:1', name: 'Card' },
      { id: '1:2', name: 'Photo' },
    ]
    return { names }
  })
  const { ed, ai, read } = page
  const names = () => ['1:1', '1:2'].map((id) => read(id).name)
  expect(await ai.renameLayers()).toBe(2)
  expect(names()).toEqual(['Card', 'Photo'])
  // "Card" was written before the drag and "Photo" after it began, yet a single undo takes back
  // both.
  ed.engine.undo()
  expect(names()).toEqual(['Frame 1', 'Frame 1'])
})

test('after a cancellation, a text in an instance follows its component again', async () => {
  const page = await withModel(card(), async ({ prompt }, say) => {
    // Takes the id from the prompt, because layers inside an instance have ids of their own, here
    // starting with "I".
    const [, id] = /^(I\S+): "Old title"/m.exec(prompt)!
    say(`{"texts":[{"id":"${id}","characters":"Half`)
    await expect.poll(() => page.said(id!)).toBe('Half')
    page.ai.stop()
    return null
  })
  const { ed, ai, read } = page
  ed.engine.setSelection(['1:1'])
  ed.engine.command('CREATE_COMPONENT')
  // Duplicating the new component leaves its instance selected, which the next line relies on.
  ed.engine.command('DUPLICATE')
  const [instance] = ed.selection
  const before = read(instance!).symbolData
  const inner = ed.engine.readNode(instance!, { fields: [], childIds: true })!.childIds![0]!
  expect(read(inner)).toMatchObject(BOUND)
  const step = ed.engine.undoState().undoLabel
  expect(await ai.editTexts({ kind: 'rewrite', prompt: 'Fresh' })).toBeNull()
  // Compares all overrides of the instance. Writing "Old title" back as an override would look the
  // same on the canvas but would fail here, as the text would no longer follow its component.
  expect(read(instance!).symbolData).toEqual(before)
  expect(read(inner)).toMatchObject(BOUND)
  expect(ed.engine.undoState().undoLabel).toBe(step)
})

test('texts that a crash left incomplete are restored when the file is opened again', async () => {
  const kept: Record<string, unknown> = {}
  const setUiState = (patch: object) => void Object.assign(kept, patch)
  let atCrash = {}
  const page = await withModel(card(), async (_request, say) => {
    say('{"texts":[{"id":"1:3","characters":"Half a text"},{"id":"1:2","characters":"Half')
    await expect.poll(() => page.said('1:2')).toBe('Half')
    // A copy is needed, because stopping the run clears the record in `kept` to null. The copy is
    // what a crash at this moment would have left.
    atCrash = structuredClone(kept)
    page.ai.stop()
    return null
  })
  Object.assign(page.ed.source, { setUiState })
  page.ed.engine.setSelection(['1:1'])
  await page.ai.editTexts({ kind: 'rewrite', prompt: 'Fresh' })
  expect(kept).toEqual({ unfinishedTexts: null })

  // The file as it is found after the crash: 1:2 still has the partial text and no binding, while
  // 1:3 has since been changed by someone else.
  const found = [layer('1:1', '0:1'), words('1:2', '1:1', 'Half'), words('1:3', '1:1', 'A colleague’s')]
  const { ed, said, read } = await withModel(found, () => null)
  Object.assign(ed.source, { uiState: atCrash, setUiState })
  revertUnfinishedEdits(ed)
  expect(read('1:2')).toMatchObject(BOUND)
  // Since 1:3 no longer reads "Half a text", which the run had written, it is left alone.
  // Restoring it would destroy the colleague's change.
  expect([said('1:2'), said('1:3')]).toEqual(['Old title', 'A colleague’s'])
  expect(ed.engine.undoState().canUndo).toBe(false)
})

test('names that a crash left incomplete are restored when the file is opened again', async () => {
  const kept: Record<string, unknown> = {}
  const setUiState = (patch: object) => void Object.assign(kept, patch)
  let atCrash = {}
  const names = [{ id: '1:2', name: 'Title' }]
  // "Card" is not a default name, so two of the three layers get renamed.
  const found = [layer('1:1', '0:1', { name: 'Card' }), words('1:2', '1:1', 'Lorem'), layer('1:3', '1:1')]
  const page = await withModel(found, async (_request, say) => {
    say(`{"names":[${JSON.stringify(names[0])},{"id":"1:3","na`)
    await expect.poll(() => page.read('1:2').name).toBe('Title')
    atCrash = structuredClone(kept)
    return { names: [...names, { id: '1:3', name: 'Photo' }] }
  })
  Object.assign(page.ed.source, { setUiState })
  expect(await page.ai.renameLayers()).toBe(2)
  expect(kept).toEqual({ unfinishedNames: null })

  // The title has its new name with `autoRename` off, as if the crash had come before the second
  // name.
  const left = [found[0]!, words('1:2', '1:1', 'Lorem', { name: 'Title', autoRename: false }), found[2]!]
  const { ed, read } = await withModel(left, () => null)
  Object.assign(ed.source, { uiState: atCrash, setUiState })
  revertUnfinishedEdits(ed)
  // Both fields have to return: with the old name alone, the layer would stop following its text.
  expect(read('1:2')).toMatchObject({ name: 'Lorem', autoRename: true })
  expect(ed.engine.undoState().canUndo).toBe(false)
})

test('copies get the same name from one request; texts keep theirs; afterwards nothing is left to rename', async () => {
  const cards = ['1', '2'].flatMap((n) => [
    layer(`${n}:1`, '0:1', { name: `Card ${n}` }),
    layer(`${n}:2`, `${n}:1`, { type: 'ROUNDED_RECTANGLE', name: 'Rectangle 12 copy' }),
    words(`${n}:3`, `${n}:1`, 'Lorem'),
  ])
  // Answers from the prompt itself: each line marked [rename] gives an id and a type, and the type
  // becomes the name, such as "The TEXT".
  const { ed, ai, asked, read } = await withModel(cards, ({ prompt }) => ({
    names: [...prompt.matchAll(/(\S+) (\w+) .*\[rename\]/g)].map(([, id, type]) => ({
      id,
      name: `The ${type}`,
    })),
  }))
  // Two cards with a rectangle and a text each make four renamed layers, but only two questions,
  // since matching layers share one. The cards keep their own names.
  expect(await ai.renameLayers()).toBe(4)
  expect(asked[0]!.prompt.match(/\[rename\]/g)).toHaveLength(2)
  const names = () => ['1:2', '2:2', '1:3', '2:3'].map((id) => read(id).name)
  expect(names()).toEqual(['The RECTANGLE', 'The RECTANGLE', 'The TEXT', 'The TEXT'])
  // A text edit no longer changes the name once the layer has been renamed.
  ed.setProps(['1:3'], { textData: { characters: 'Other' } }, 'Type')
  expect(read('1:3').name).toBe('The TEXT')
  // Removes the text edit, so that the next undo reaches the rename.
  ed.engine.undo()
  expect(await ai.renameLayers()).toBe(0)
  expect(takeToastMessages()).toEqual(['No layers need renaming'])
  ed.engine.undo()
  expect(names()).toEqual(['Rectangle 12 copy', 'Rectangle 12 copy', 'Lorem', 'Lorem'])
  expect(read('1:3').autoRename).toBe(true)
})

test('all entries of a long list get different texts, even if several requests are needed', async () => {
  const ids = Array.from({ length: 90 }, (_, i) => `1:${i + 2}`)
  const list = [layer('1:1', '0:1'), ...ids.map((id) => words(id, '1:1', 'Lorem'))]
  // A prompt that already mentions "Item 0" gets "More 1:91" and the like, otherwise the number is
  // the index in the list, so 1:2 becomes "Item 0".
  const { ed, ai, asked, said } = await withModel(list, ({ prompt }) => ({
    texts: [...prompt.matchAll(/^(\S+): "Lorem"/gm)].map(([, id]) => ({
      id,
      characters: prompt.includes('"Item 0"') ? `More ${id}` : `Item ${ids.indexOf(id!)}`,
    })),
  }))
  ed.engine.setSelection(['1:1'])
  expect(await ai.replaceContent()).toBe(90)
  expect(asked).toHaveLength(2)
  // A set drops duplicates, so a size of 90 means that no two entries are equal.
  expect(new Set(ids.map(said)).size).toBe(90)
})

test('links screens in stages; the banner offers undo only while the links are the newest step', async () => {
  const screens = ['1', '2', '3'].flatMap((n) => [
    layer(`${n}:1`, '0:1', { name: `Screen ${n}`, size: { x: 390, y: 800 } }),
    layer(`${n}:2`, `${n}:1`, { name: 'Menu button' }),
    layer(`${n}:3`, `${n}:1`, { name: 'Other' }),
  ])
  // Five links come back but four are expected: 1:2 occurs twice, and its first entry leads to the
  // screen it is on.
  const found = [
    { sourceId: '1:2', action: 'NAVIGATE', destinationId: '1:1' },
    { sourceId: '1:2', action: 'NAVIGATE', destinationId: '2:1' },
    { sourceId: '2:2', action: 'OVERLAY', destinationId: '3:1' },
    { sourceId: '3:2', action: 'OVERLAY', destinationId: '1:1' },
    { sourceId: '3:3', action: 'CLOSE' },
  ]
  const { ed, ai, read } = await withModel(screens, () => ({ interactions: found }))
  ed.engine.setSelection(['1:1'])
  // A single screen has nothing to connect to, so the action is refused with a hint.
  expect(await ai.addInteractions()).toBeNull()
  expect(takeToastMessages()).toEqual(['Select two or more top-level frames to connect.'])
  ed.engine.setSelection(['1:1', '2:1', '3:1'])
  const labels = new Set<string>()
  ai.subscribe(() => labels.add(ai.get().run?.label ?? ''))
  expect(await ai.addInteractions()).toBe(4)
  // Progress labels are collected during the run, and the two matching ones show that navigation
  // and overlays are separate stages.
  expect([...labels].filter((label) => / (navigate|overlay) /.test(label))).toHaveLength(2)
  const kinds = ['1:2', '2:2', '3:2', '3:3'].map((id) => read(id).prototypeInteractions?.[0]?.actions?.[0])
  // Screen 3:1 is itself opened as an overlay from 2:2, so its own overlay link from 3:2 is
  // expected to swap rather than to stack another one.
  expect(kinds).toMatchObject([
    { navigationType: 'NAVIGATE' },
    { navigationType: 'OVERLAY' },
    { navigationType: 'SWAP' },
    { connectionType: 'CLOSE' },
  ])
  expect(ai.get().banner).toMatchObject({ count: 4, start: '1:1', isNewest: true })
  // Closing with true takes the links back, which leaves neither interactions nor an undo step.
  ai.closeBanner(true)
  expect(read('1:2').prototypeInteractions ?? []).toEqual([])
  expect(ed.engine.undoState().canUndo).toBe(false)

  expect(await ai.addInteractions()).toBe(4)
  // An edit by the user becomes the newest step. Undoing from the banner would now hit this edit
  // instead of the links, so `isNewest` has to turn false.
  ed.setProps(['1:3'], { name: 'Mine' }, 'Rename')
  await vi.waitFor(() => expect(ai.get().banner).toMatchObject({ isNewest: false }))
})
