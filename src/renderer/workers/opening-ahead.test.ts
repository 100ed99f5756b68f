import { deflateRawSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { indexDocument } from '../../../engine/document-index.ts'
import { encodeMessage } from '../../shared/schema/index.ts'
import { type OpenOptions, StoreClient, type StoreRequest } from '../../shared/store/index.ts'
import { packJournal } from '../../shared/store/journal.ts'
import { inflateRaw } from '../../store/page/inflate.ts'
import { preloadFile } from './opening-ahead.ts'

const DOCUMENT = encodeMessage({
  nodeChanges: Array.from({ length: 500 }, (_, localID) => ({
    guid: { sessionID: 1, localID },
    type: 'FRAME',
  })),
})

/**
 * Connects a real `StoreClient` through `preloadFile` to a simulated store. The store has every file, but refuses the
 * first `refusals` requests to open one.
 */
function connectClient({ packed = new Uint8Array(deflateRawSync(DOCUMENT)), refusals = 0 } = {}) {
  const calls: string[] = []
  let sessions = 0
  let toClient: (message: unknown) => void = () => {}
  const toPage = (message: unknown) => toClient(message)
  const send = (message: unknown) => setTimeout(() => between.fromStore(message) || toPage(message))
  const toStore = (message: unknown) => {
    const { id, m, a } = message as StoreRequest
    const { mode, ahead } = a[1] as OpenOptions
    calls.push(`${m} ${a[0]} ${mode ?? a[1]}`)
    if (m !== 'files.open') return send({ t: 'res', id, ok: true })
    if (refusals-- > 0)
      return send({ t: 'res', id, ok: false, e: { code: 'already-open', message: 'Taken' } })
    send({ t: 'evt', topic: 'file.snapshot', d: { ahead, bytes: packed } })
    const sessionID = mode === 'edit' ? ++sessions : 0
    send({
      t: 'res',
      id,
      ok: true,
      v: { mode, sessionID, snapshot: new Uint8Array(), journal: packJournal([]) },
    })
  }
  const between = preloadFile('poster', 'tab', { toStore, toPage })
  const client = new StoreClient({ inflateRaw })
  client.attach({
    send: (message) => between.fromPage(message) || toStore(message),
    listen(onMessage) {
      toClient = onMessage
      onMessage({ t: 'hello', role: 'editor', generation: 1 })
    },
    close() {},
  })
  return { files: client.files, calls }
}

test('uses the session that was opened ahead only once, and asks the store for all others', async () => {
  const { files, calls } = connectClient()
  const opened = [
    await files.open('poster', { mode: 'view' }),
    await files.open('other', { mode: 'edit' }),
    await files.open('poster', { mode: 'edit' }),
    await files.open('poster', { mode: 'edit' }),
  ]
  expect(opened.map(({ sessionID }) => sessionID)).toEqual([0, 2, 1, 3])
  for (const { snapshot } of opened) expect(snapshot).toEqual(DOCUMENT)
  expect(opened[2]).toHaveProperty('index', indexDocument(DOCUMENT))
  expect(calls).toHaveLength(4)
})

test('asks the store again if it refused to open the file ahead', async () => {
  expect((await connectClient({ refusals: 1 }).files.open('poster', { mode: 'edit' })).snapshot).toEqual(
    DOCUMENT,
  )
  await expect(connectClient({ refusals: 2 }).files.open('poster', { mode: 'edit' })).rejects.toThrow('Taken')
})

test('reports a damaged document and closes its session', async () => {
  const { files, calls } = connectClient({ packed: new Uint8Array([7, 7, 7]) })
  await expect(files.open('poster', { mode: 'edit' })).rejects.toMatchObject({ code: 'corrupt' })
  expect(calls).toEqual(['files.open poster edit', 'files.close poster 1'])
})
