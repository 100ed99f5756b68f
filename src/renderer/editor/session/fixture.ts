import { type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import { NodeTable } from '../../../shared/document/index.ts'
import {
  decodeMessage,
  type EngineMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  IDENTITY_MATRIX,
  type Message,
  messageToStoredForm,
  type NodeChange,
} from '../../../shared/schema/index.ts'
import type { OpenedFile, StoreClient } from '../../../shared/store/index.ts'
import { createDevStore } from '../../../store/page/dev-store.ts'
import { readNodeTable } from '../load/engine-document.ts'
import { StoreSource } from '../source/store-source.ts'
import { RemoteChangeApplier } from './remote-applier.ts'

/** An editor with a slow connection: changes from the store wait until the test delivers them with `receiveChange`. */
export interface SlowEditor {
  engine: TestEngine
  source: StoreSource
  does(act: (engine: TestEngine) => unknown): void
  receiveChange(): void
  /** Returns the number of changes that haven't been delivered yet. */
  waitingCount(): number
}

/** A slow editor whose own changes have to wait as well. The test passes them on to the store with `send`. */
export interface SendingEditor extends SlowEditor {
  send(): Promise<void>
}

/** Opens a file in an editor that is set up as in a page. `fileOverrides` replaces methods of `client.files`. */
export function createSlowTestEditor(
  client: StoreClient,
  openedFile: OpenedFile,
  sessionID: number,
  fileOverrides: Partial<StoreClient['files']> = {},
): SlowEditor {
  const inbox: (() => void)[] = []
  let own = 0
  const slow: Partial<StoreClient['files']> = {
    ...fileOverrides,
    subscribe: (key, from, listener, onGap) =>
      client.files.subscribe(
        key,
        from,
        (change) => {
          // the journal has no author for changes of other people, but the message does
          const author = change.sessionID || decodeMessage(change.message).sessionID!
          const batchSeq = change.batchSeq || (author === sessionID ? ++own : 0)
          inbox.push(() => listener({ ...change, sessionID: author, batchSeq }))
        },
        onGap,
      ),
  }
  const source = new StoreSource({ ...client, files: { ...client.files, ...slow } } as StoreClient, {
    ...openedFile,
    sessionID,
  })
  const engine = testEngine(undefined, sessionID)
  engine.loadKiwi(encodeMessage(readNodeTable(openedFile).toMessage()))
  const fail = (error: unknown) => {
    throw error
  }
  const applier = new RemoteChangeApplier({ ...engine, destroyed: false }, source, fail)
  source.onExternalChanges(
    (change) => applier.push(change),
    () => fail(new Error('a gap')),
  )
  const does: SlowEditor['does'] = (act) => {
    act(engine)
    for (const event of engine.events())
      if (event.type === 'DOCUMENT_CHANGED') {
        const { kind, label, bytes, plain, message } = event
        source.onChanges(message as never, { kind, label, bytes, plain, decoded: () => message as Message })
      }
  }
  return {
    engine,
    source,
    does,
    receiveChange: () => does(() => inbox.shift()?.()),
    waitingCount: () => inbox.length,
  }
}

/** Opens a document in several editors. The store puts their changes into one order. */
export async function createTestEditors(count: number, document: EngineMessage) {
  const store = createDevStore({ storage: 'memory', seed: false })
  const { client } = store
  const { files } = await store.ready
  const { fileKey } = await client.workspace.createFile({ name: 'Buttons' })
  const journal = (bytes: Uint8Array) => files.appendSystem(fileKey, bytes, { kind: 'remote' })
  await journal(encodeMessage(messageToStoredForm(document)))
  const view = () => client.files.open(fileKey, { mode: 'view' })
  const opened = await view()

  const outboxes: (() => Promise<void>)[][] = []
  const sessions = Array.from({ length: count }, (_, i): SendingEditor => {
    const outbox: (typeof outboxes)[number] = []
    outboxes.push(outbox)
    const editor = createSlowTestEditor(client, opened, 20 + i, {
      watchHeld: () => () => {},
      sendHeld: () => {},
      append: (_, { message }) =>
        new Promise((done) =>
          outbox.push(async () => {
            const answer = await journal(message)
            // acknowledge the change only after the store has delivered everything that it sent before
            await client.files.flush(fileKey)
            done(answer)
          }),
        ),
    })
    return { ...editor, send: async () => outbox.shift()?.() }
  })
  const stored = async (): Promise<NodeTable> => readNodeTable(await view())
  /**
   * Delivers all waiting changes. Returns the engines of all editors, and of one more that opens the file afterwards.
   */
  async function settled(): Promise<TestEngine[]> {
    while (outboxes.some(({ length }) => length) || sessions.some((session) => session.waitingCount())) {
      for (const [i, session] of sessions.entries()) while (outboxes[i]!.length) await session.send()
      for (const session of sessions) while (session.waitingCount()) session.receiveChange()
    }
    const later = testEngine()
    later.loadKiwi(encodeMessage((await stored()).toMessage()))
    return [...sessions.map(({ engine }) => engine), later]
  }
  return { sessions, settled, stored, close: () => store.close() }
}

export const drawLayer =
  (parent: GuidText, fields: NodeChange = {}) =>
  (engine: TestEngine) =>
    engine.it.write('Draw', (write) =>
      write.create(engine.it.doc.node(parent)!, {
        type: 'ELLIPSE',
        name: 'New',
        transform: IDENTITY_MATRIX,
        size: { x: 10, y: 10 },
        ...fields,
      }),
    )

export const deleteLayer = (ref: GuidText) => (engine: TestEngine) => {
  engine.setSelection([ref])
  engine.runCommand('DELETE')
}

const COMMANDS = [
  'DUPLICATE',
  'GROUP',
  'UNGROUP',
  'CREATE_COMPONENT',
  'DETACH_INSTANCE',
  'FRAME_SELECTION',
  'ADD_AUTO_LAYOUT',
  'SEND_TO_BACK',
  'WRAP_IN_SECTION',
  'REMOVE_KEEP_CONTENTS',
] as const
const HOLDERS = new Set(['FRAME', 'CANVAS', 'SYMBOL', 'SECTION'])

/** Returns a function that makes a random change to an editor's layer tree. */
export function createRandomTreeEditor(random: () => number) {
  const below = (count: number) => Math.floor(random() * count)
  const pick = (engine: TestEngine, fits: (type: string) => boolean): GuidText | undefined => {
    const refs = [...engine.it.doc.all()].flatMap(({ page, type, key }) =>
      page && !page.rec.internalOnly && fits(type) ? [key] : [],
    )
    return refs.sort()[below(refs.length)]
  }
  return (engine: TestEngine): unknown => {
    const [ref, home] = [pick(engine, (type) => type !== 'CANVAS'), pick(engine, (type) => HOLDERS.has(type))]
    const luck = random()
    if (luck < 0.1) return engine.undo()
    if (luck < 0.2) return engine.redo()
    if (luck < 0.23) return engine.runCommand(random() < 0.5 ? 'CREATE_PAGE' : 'DELETE_PAGE')
    if (!ref || !home) return
    if (luck < 0.45) return engine.moveNodes([ref], home, below(3))
    if (luck < 0.6) return drawLayer(home, { type: random() < 0.5 ? 'FRAME' : 'ELLIPSE' })(engine)
    if (luck < 0.68) return deleteLayer(ref)(engine)
    if (luck < 0.75) return engine.setProps([ref], { opacity: random() })
    const main = luck < 0.82 && pick(engine, (type) => type === 'SYMBOL')
    if (main) {
      const { guid } = engine.it.doc.node(main)!
      const page = pick(engine, (type) => type === 'CANVAS')!
      const copy = drawLayer(page, { type: 'INSTANCE', symbolData: { symbolID: guid } })(engine)
      return engine.moveNodes([copy.key], home, 0)
    }
    engine.setSelection([ref])
    engine.runCommand(COMMANDS[below(COMMANDS.length)]!)
  }
}

/**
 * Returns the faults in a document's layer tree: layers that aren't connected to its root, and instances without a
 * component.
 */
export function findTreeFaults({ nodes }: NodeTable): string[] {
  return [...nodes].flatMap(([key, { symbolData }]) => {
    let up: GuidText | undefined = key
    for (let depth = 0; up && up !== '0:0' && depth < 100; depth++) {
      const parent: NodeChange['parentIndex'] = nodes.get(up)?.parentIndex
      up = parent && guidKey(parent.guid)
    }
    if (up !== '0:0') return [`${key} hangs under ${up}`]
    const main = symbolData?.symbolID && nodes.get(guidKey(symbolData.symbolID))
    return symbolData?.symbolID && main?.type !== 'SYMBOL' ? [`${key} shows nothing`] : []
  })
}

/** Returns all nodes as the engine saves them, by their ids. */
export const savedNodesOf = (engine: TestEngine) =>
  new Map(NodeTable.fromMessage(decodeMessage(engine.encodeDocumentKiwi())).nodes)
