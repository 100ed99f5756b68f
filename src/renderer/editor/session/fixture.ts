import { type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import type { NodeTable } from '../../../shared/document/index.ts'
import {
  decodeMessage,
  type EngineMessage,
  encodeMessage,
  messageToKiwi,
} from '../../../shared/schema/index.ts'
import type { StoreClient } from '../../../shared/store/index.ts'
import { createDevStore } from '../../../store/page/dev-store.ts'
import { tableOf } from '../load/table.ts'
import { Source } from '../source/store-source.ts'
import { RemoteApplier } from './remote-applier.ts'

/** An editor on a slow line: what it sends and what it is sent waits until the test lets it through. */
export interface Session {
  engine: TestEngine
  does(act: (engine: TestEngine) => unknown): void
  send(): Promise<void>
  receive(): void
}

/** Editors of one file, whose changes the store puts in one order. */
export async function together(count: number, document: EngineMessage) {
  const store = createDevStore({ storage: 'memory', seed: false })
  const { client } = store
  const { files } = await store.ready
  const { fileKey } = await client.workspace.createFile({ name: 'Buttons' })
  const journal = (bytes: Uint8Array) => files.appendSystem(fileKey, bytes, { kind: 'remote' })
  await journal(encodeMessage(messageToKiwi(document)))
  const opened = await client.files.open(fileKey, { mode: 'view' })
  const lines: { out: (() => Promise<void>)[]; in: (() => void)[] }[] = []

  const join = (sessionID: number): Session => {
    const line: (typeof lines)[number] = { out: [], in: [] }
    lines.push(line)
    const slow: Partial<StoreClient['files']> = {
      watchHeld: () => () => {},
      sendHeld: () => {},
      append: (_, { message }) =>
        new Promise((done) =>
          line.out.push(async () => {
            const answer = await journal(message)
            // behind everything that the store told meanwhile
            await client.files.flush(fileKey)
            done(answer)
          }),
        ),
      subscribe: (key, from, listener) =>
        client.files.subscribe(key, from, (change) =>
          line.in.push(() => listener({ ...change, sessionID: decodeMessage(change.message).sessionID! })),
        ),
    }
    const source = new Source({ ...client, files: slow } as StoreClient, { ...opened, sessionID })
    const engine = testEngine(undefined, sessionID)
    engine.loadKiwi(encodeMessage(tableOf(opened).toMessage()))
    const applier = new RemoteApplier({ ...engine, destroyed: false }, source, (error) => {
      throw error
    })
    source.onExternalChanges((change) => applier.push(change))
    const tell = () => {
      for (const event of engine.events())
        if (event.type === 'DOCUMENT_CHANGED') source.onChanges(event.message as never, event)
    }
    return {
      engine,
      does(act) {
        act(engine)
        tell()
      },
      send: async () => line.out.shift()?.(),
      receive() {
        line.in.shift()?.()
        tell()
      },
    }
  }

  const sessions = Array.from({ length: count }, (_, i) => join(20 + i))
  const stored = async (): Promise<NodeTable> => tableOf(await client.files.open(fileKey, { mode: 'view' }))
  /** Lets everything through; answers the editors and one more that opens the file afterwards. */
  async function settled(): Promise<TestEngine[]> {
    while (lines.some((line) => line.out.length + line.in.length > 0)) {
      for (const [i, line] of lines.entries()) while (line.out.length) await sessions[i]!.send()
      for (const [i, line] of lines.entries()) while (line.in.length) sessions[i]!.receive()
    }
    const later = testEngine()
    later.loadKiwi(encodeMessage((await stored()).toMessage()))
    return [...sessions.map(({ engine }) => engine), later]
  }
  return { sessions, settled, stored, close: () => store.close() }
}
