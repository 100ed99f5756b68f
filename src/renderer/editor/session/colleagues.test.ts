import { afterEach, expect, test, vi } from 'vitest'
import { random, type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import { decodeMessage, encodeMessage, messageToKiwi } from '../../../shared/schema/index.ts'
import type { StoreClient } from '../../../shared/store/index.ts'
import { createDevStore, type DevStore } from '../../../store/page/dev-store.ts'
import { tableOf } from '../load/table.ts'
import { designSystemDocument } from '../samples/designSystem.ts'
import { Source } from '../source/store-source.ts'
import { RemoteApplier } from './remote-applier.ts'

let store: DevStore
afterEach(() => store.close())

const [ICON, LABEL] = ['I3:1;8:2', 'I3:1;8:3']
const gray = (r: number) => [{ type: 'SOLID', color: { r, g: r, b: r, a: 1 }, opacity: 1, visible: true }]

/** An editor on a slow line: what it sends and what it is sent waits until the test lets it through. */
interface Session {
  engine: TestEngine
  does(act: (engine: TestEngine) => unknown): void
  send(): Promise<void>
  receive(): void
}

/** Editors of one file, whose changes the store puts in one order. */
async function together(count: number) {
  store = createDevStore({ storage: 'memory', seed: false })
  const { client } = store
  const { files } = await store.ready
  const { fileKey } = await client.workspace.createFile({ name: 'Buttons' })
  const journal = (bytes: Uint8Array) => files.appendSystem(fileKey, bytes, { kind: 'remote' })
  await journal(encodeMessage(messageToKiwi(designSystemDocument())))
  const opened = await client.files.open(fileKey, { mode: 'view' })
  let head = opened.headSeq
  const lines: { out: (() => Promise<void>)[]; in: (() => void)[]; heard: number }[] = []

  const join = (sessionID: number): Session => {
    const line: (typeof lines)[number] = { out: [], in: [], heard: head }
    lines.push(line)
    const slow: Partial<StoreClient['files']> = {
      watchHeld: () => () => {},
      sendHeld: () => {},
      append: (_, { message }) =>
        new Promise((done) =>
          line.out.push(async () => {
            const answer = await journal(message)
            head = answer.seq
            await vi.waitUntil(() => lines.every(({ heard }) => heard === head), { interval: 1 })
            done(answer)
          }),
        ),
      subscribe: (key, from, listener) =>
        client.files.subscribe(key, from, (change) => {
          line.heard = change.seq
          line.in.push(() => listener({ ...change, sessionID: decodeMessage(change.message).sessionID! }))
        }),
    }
    const source = new Source({ ...client, files: slow } as StoreClient, { ...opened, sessionID })
    const engine = testEngine(undefined, sessionID)
    engine.loadKiwi(encodeMessage(tableOf(opened).toMessage()))
    const applier = new RemoteApplier({ ...engine, destroyed: false }, source, (error) => {
      throw error
    })
    source.onExternalChanges((change) => applier.push(change))
    return {
      engine,
      does(act) {
        act(engine)
        for (const event of engine.events())
          if (event.type === 'DOCUMENT_CHANGED') source.onChanges(event.message as never, event)
      },
      send: async () => line.out.shift()?.(),
      receive: () => line.in.shift()?.(),
    }
  }

  const sessions = Array.from({ length: count }, (_, i) => join(20 + i))
  /** Lets everything through; answers the editors and one more that opens the file afterwards. */
  async function settled(): Promise<TestEngine[]> {
    for (const [i, line] of lines.entries()) while (line.out.length) await sessions[i]!.send()
    for (const [i, line] of lines.entries()) while (line.in.length) sessions[i]!.receive()
    const later = testEngine()
    later.loadKiwi(encodeMessage(tableOf(await client.files.open(fileKey, { mode: 'view' })).toMessage()))
    return [...sessions.map(({ engine }) => engine), later]
  }
  return { sessions, settled }
}

test('two people change one instance at the same moment, and each can take back the own change', async () => {
  const { sessions, settled } = await together(2)
  const [ada, ben] = sessions as [Session, Session]
  const everybodySees = async (expected: unknown[]) => {
    for (const engine of await settled()) {
      const [icon, label] = [engine.readNode(ICON)!, engine.readNode(LABEL)!]
      const fills = [icon, label].map(({ fillPaints }) => fillPaints![0]!.color!.r)
      expect([...fills, icon.opacity ?? 1, icon.visible, label.textData!.characters]).toEqual(expected)
    }
  }
  ada.does((engine) => engine.setProps([ICON], { fillPaints: gray(0.25), opacity: 0.5 }))
  ben.does((engine) => engine.setProps([LABEL], { fillPaints: gray(0.5), textData: { characters: 'Buy' } }))
  // of one field of one layer the later change counts
  ben.does((engine) => engine.setProps([ICON], { opacity: 0.75 }))
  await everybodySees([0.25, 0.5, 0.75, true, 'Buy'])

  ada.does((engine) => engine.undo())
  await everybodySees([1, 0.5, 0.75, true, 'Buy'])

  // an undo that takes the whole list of values away meets a new value in it
  ada.does((engine) => engine.redo())
  ada.does((engine) => engine.setProps([ICON], { visible: false }))
  ben.does((engine) => engine.undo() && engine.undo())
  await everybodySees([0.25, 1, 1, false, 'Button'])
})

test('a value in one mode is taken back while somebody else sets another mode', async () => {
  const { sessions, settled } = await together(2)
  const [ada, ben] = sessions as [Session, Session]
  const everybodySees = async (light: string, dark: string) => {
    for (const engine of await settled())
      expect(engine.variable('5:24')!.valuesByMode).toEqual({ '5:200': light, '5:201': dark })
  }
  const set = (mode: string, value: string) => (engine: TestEngine) =>
    engine.runCommand('SET_VARIABLE_VALUE', { variable: '5:24', mode, value })
  ada.does(set('5:200', 'Mine'))
  ben.does(set('5:201', 'Theirs'))
  await everybodySees('Mine', 'Theirs')
  ada.does((engine) => engine.undo())
  await everybodySees('Sign up', 'Theirs')
})

test.each([1, 2, 3])('however changes of three people cross, the last of each stays (%i)', async (seed) => {
  const { sessions, settled } = await together(3)
  const next = random(seed)
  const own = [
    [ICON, 'opacity'],
    [LABEL, 'opacity'],
    [ICON, 'cornerSmoothing'],
  ] as const
  const last: unknown[] = []
  for (let turn = 0; turn < 150; turn++) {
    const who = Math.floor(next() * 3)
    const [session, [ref, field], luck] = [sessions[who]!, own[who]!, next()]
    if (luck < 0.3) await session.send()
    else if (luck < 0.7) session.receive()
    else {
      session.does((engine) => (luck < 0.8 ? engine.undo() : engine.setProps([ref], { [field]: next() })))
      last[who] = session.engine.readNode(ref)![field]
    }
  }
  const engines = await settled()
  for (const engine of engines) {
    expect(own.map(([ref, field]) => engine.readNode(ref)![field])).toEqual(last)
    expect(engine.readNodes(['3:1'], { subtree: true }).slice(1)).toEqual(
      engines[0]!.readNodes(['3:1'], { subtree: true }).slice(1),
    )
  }
})
