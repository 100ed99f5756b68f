/*
 * Runs a store in a temporary folder and checks what it keeps of a shared file while some changes
 * are still unsent. The tests replace `lastSentSeqOf`, which compaction reads to decide how far
 * back snapshots and journals must reach. One test compacts after each change, moves that number
 * forward and restarts the store; the other switches a file to shared and back between changes.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { encodeMessage, type GUID, guidKey, type NodeChange } from '../../shared/schema/index.ts'
import { LocalStore } from '../root.ts'

const open = (workspaceDir: string) => LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })

test('unsent changes of a shared file survive compactions and a restart, with the layer tree before them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'unsent-'))
  let sent = 0
  // The replacement belongs to one store object, so a restart has to set it again. It reads `sent`
  // when called, so later assignments take effect.
  const start = async () => {
    const store = await open(folder)
    store.documents.store.lastSentSeqOf = () => sent
    return store
  }
  let store = await start()
  const { fileKey } = await store.api({}).workspace.createFile({ name: 'Shared' })
  // Adds one change and compacts, so the nth call makes change n. `localID` is always 1: only the
  // session number tells the layers apart.
  const draw = async () => {
    const owner = {}
    const { files } = store.api(owner)
    const { sessionID } = await files.open(fileKey, { mode: 'edit' })
    const guid = { sessionID, localID: 1 }
    const nodeChanges = [{ guid, phase: 'CREATED' as const, type: 'FRAME' as const, name: 'Card' }]
    const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges })
    await files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
    await files.close(fileKey, sessionID)
    await store.documents.snapshots.compactToSnapshot(fileKey)
    return guidKey(guid)
  }
  // Gives false instead of a list if the journal no longer reaches back to `sent`.
  const unsent = async () => {
    const { changes, complete } = await store.changesAfter(fileKey, sent)
    return complete && changes.map(({ seq }) => seq)
  }
  const drawn = [await draw(), await draw(), await draw(), await draw(), await draw()]
  expect(await unsent()).toEqual([1, 2, 3, 4, 5])
  sent = 2
  drawn.push(await draw())
  expect(await unsent()).toEqual([3, 4, 5, 6])

  await store.shutdown()
  store = await start()
  expect(await unsent()).toEqual([3, 4, 5, 6])
  // Starts from a snapshot older than change 3 and skips 3 to 6, so only the layers of changes 1
  // and 2 may appear.
  const before = await store.documents.store.on(fileKey, (head, actor) =>
    store.documents.snapshots.messagesWithout(actor, head, [3, 4, 5, 6]),
  )
  const made = [...before!].flatMap(({ nodeChanges = [] }) => nodeChanges.map(({ guid }) => guidKey(guid!)))
  expect(drawn.filter((key) => made.includes(key))).toEqual(drawn.slice(0, 2))

  // With 6 sent, compacting change 8 keeps nothing older than the snapshot at 6. Changes 3 to 6
  // can't be listed any more, but 7 and 8 can.
  sent = 6
  drawn.push(await draw(), await draw())
  expect((await store.changesAfter(fileKey, 2)).complete).toBe(false)
  expect(await unsent()).toEqual([7, 8])
  await store.shutdown()
  rmSync(folder, { recursive: true })
})

test('a file that isn’t shared any more knows its current layer tree', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'parted-'))
  const store = await open(folder)
  const { fileKey } = await store.api({}).workspace.createFile({ name: 'Shared' })
  const layer = (localID: number, parent: GUID) => ({
    guid: { sessionID: 5, localID },
    phase: 'CREATED' as const,
    type: 'FRAME' as const,
    parentIndex: { guid: parent, position: '!' },
  })
  const put = (...nodeChanges: NodeChange[]) =>
    store.documents.journal.appendStoreChange(
      fileKey,
      encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges }),
      { kind: 'merge' },
    )
  await put(layer(1, { sessionID: 0, localID: 1 }))
  store.documents.store.lastSentSeqOf = () => 0
  await put(layer(2, { sessionID: 0, localID: 1 }))
  store.documents.store.lastSentSeqOf = () => null
  // The parent, layer 2, was added while the file counted as shared.
  await put(layer(3, { sessionID: 5, localID: 2 }))
  const { table } = await store.documents.snapshots.readCurrentTable(fileKey)
  expect(table.get('5:3')?.parentIndex?.guid).toEqual({ sessionID: 5, localID: 2 })
  await store.shutdown()
  rmSync(folder, { recursive: true })
})
