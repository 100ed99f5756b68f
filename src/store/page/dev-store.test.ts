/*
 * Checks the store that runs inside the page by calling it through its client, as the user
 * interface would. Tests that need to look behind the client pass in their own storage: two stores
 * on one storage act as a reload, two linked storages act as two pages, and a flush that throws
 * acts as a full disk. File contents are compared by rebuilding the document from its snapshot and
 * journal.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { NodeTable } from '../../shared/document/index.ts'
import {
  base64ToBytes,
  bytesToBase64,
  decodeMessage,
  encodeMessage,
  type Message,
  readBinarySchema,
  SCHEMA_BINARY,
  SCHEMA_SHA1,
  SchemaCodec,
  writeBinarySchema,
} from '../../shared/schema/index.ts'
import type { FileChange, OpenedFile } from '../../shared/store/index.ts'
import { createDevStore, type InPageStore } from './dev-store.ts'
import { KEYS } from './records.ts'
import { type KeyValueStorage, memoryStorage } from './storage.ts'

/**
 * Collects each store that start() creates, so that it's closed even when its test fails halfway.
 */
const open: InPageStore[] = []
/**
 * Unless a test passes seed: false, the store begins with the demo workspace. Given options
 * replace the default storage.
 */
const start = (options: Parameters<typeof createDevStore>[0] = {}) => {
  const store = createDevStore({ storage: 'memory', ...options })
  open.push(store)
  return store
}
afterEach(() => {
  // splice(0) empties the list while handing out its entries, so the next test doesn't close them
  // again. Stores that a test has closed itself are closed a second time here.
  for (const store of open.splice(0)) store.close()
})

/**
 * Sends just the id and the new name, which changes an existing node without touching its other
 * fields.
 */
const rename = (guid: { sessionID: number; localID: number }, name: string): Uint8Array =>
  encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges: [{ guid, name }] } as Message)

const PAGE = { sessionID: 0, localID: 1 }

/**
 * The snapshot alone may lack recent edits. The journal has to be applied on top of it, in its
 * order, to get the current state.
 */
function document(file: OpenedFile): NodeTable {
  const table = NodeTable.fromMessage(decodeMessage(file.snapshot))
  for (const { message } of file.journal) table.apply(decodeMessage(message))
  return table
}

test('a page without a store process shows the demo workspace', async () => {
  const { client, thumbnailUrl } = start()
  // "Scratch" has no folder either, but it's missing here because the seeding put it in Trash.
  const drafts = await client.workspace.listFiles({ in: 'drafts' })
  expect(drafts.map((file) => file.name)).toEqual(['Landing page', 'Wireframes'])
  const folders = await client.workspace.listFolders()
  expect(folders.map((folder) => folder.name)).toEqual(['Client work', 'Archive', 'Personal'])
  expect((await client.workspace.listFiles({ in: 'trash' })).map((file) => file.name)).toEqual(['Scratch'])
  expect((await client.workspace.listFiles({ in: 'recents' })).map((file) => file.name)).toEqual([
    'Landing page',
    'Mobile app',
    'Logo explorations',
    'Wireframes',
  ])
  expect(thumbnailUrl(drafts[0]!.fileKey)).toMatch(/^blob:/)
})

test('edits survive reloading the page, and session numbers aren’t used twice', async () => {
  // The storage outlives the first store, so opening a second store on it acts like reloading the
  // page.
  const storage = memoryStorage()
  const first = start({ storage, seed: false })
  const { fileKey } = await first.client.workspace.createFile({ name: ' Poster ' })
  const opened = await first.client.files.open(fileKey, { mode: 'edit', tabId: 't1' })
  const { sessionID } = opened
  const append = (batchSeq: number, name: string) =>
    first.client.files.append(fileKey, { sessionID, batchSeq, kind: 'edit', message: rename(PAGE, name) })
  expect((await append(1, 'One')).seq).toBe(1)
  expect((await append(2, 'Two')).seq).toBe(2)
  // The file is still open for editing in t1, and the error names that tab, so that a caller can
  // point to it.
  await expect(first.client.files.open(fileKey, { mode: 'edit' })).rejects.toMatchObject({
    code: 'already-open',
    detail: { tabId: 't1' },
  })
  first.close()

  const second = start({ storage, seed: false })
  const again = await second.client.files.open(fileKey, { mode: 'edit' })
  expect(again.meta.name).toBe('Poster')
  expect(again.headSeq).toBe(2)
  expect(document(again).get('0:1')?.name).toBe('Two')
  // The first session's number stays used up after closing. New layers carry the session number in
  // their ids, so giving it out again could produce the same id twice.
  expect(again.sessionID).toBe(sessionID + 1)
})

test('keeps the changes of both pages that change a file’s record at the same time', async () => {
  // Each simulated page has its own copy of the storage, and a change reaches the other copy when
  // the test calls hear(). That lets the test decide which page learns what and when.
  const page = () => {
    const storage = memoryStorage()
    const listeners: ((key: string, value: string | null) => void)[] = []
    const hear = (from: KeyValueStorage, key: string) => {
      const value = from.get(key)
      // An unchanged or missing value isn't announced, so listeners hear about real changes only.
      if (value === storage.get(key) || value === null) return
      storage.set(key, value)
      for (const listener of listeners) listener(key, value)
    }
    const watch: KeyValueStorage['watch'] = (listener) => {
      listeners.push(listener)
      return () => {}
    }
    return { storage: { ...storage, watch }, hear }
  }
  const [home, editor] = [page(), page()]
  const first = start({ storage: home.storage, seed: false })
  const { fileKey } = await first.client.workspace.createFile({ name: 'Poster' })
  // Gives both pages the same starting point before their records diverge.
  for (const key of home.storage.keys('')) editor.storage.set(key, home.storage.get(key)!)
  const second = start({ storage: editor.storage, seed: false })
  const record = ({ client }: InPageStore) => client.workspace.getFile(fileKey)
  // The second page reads the record before the other one changes it, so its rename starts from a
  // state without the trashing.
  await record(second)

  await first.client.workspace.trash({ files: [fileKey] })
  await second.client.workspace.renameFile(fileKey, 'Flyer')
  // the second page has overwritten the first one's record in the storage
  home.hear(editor.storage, KEYS.meta(fileKey))
  // The first page must take over the new name and still keep its own trashing, although the
  // record it received knows nothing of it. Polling is needed because the merge isn't awaited
  // anywhere.
  await expect.poll(() => record(first)).toMatchObject({ name: 'Flyer', trashedAt: expect.any(Number) })
  editor.hear(home.storage, KEYS.meta(fileKey))
  // After hearing back, both pages have to agree on the whole record.
  await expect.poll(() => record(second)).toEqual(await record(first))
})

test('reads documents of an earlier version with the schema that it saved', async () => {
  const storage = memoryStorage()
  const first = start({ storage, seed: false })
  const { fileKey } = await first.client.workspace.createFile({})
  const { sessionID } = await first.client.files.open(fileKey, { mode: 'edit' })
  const append = (batchSeq: number, name: string) =>
    first.client.files.append(fileKey, { sessionID, batchSeq, kind: 'edit', message: rename(PAGE, name) })
  await append(1, 'One')
  // The version is saved between the two edits, so "One" can come from the version alone and "Two"
  // from the current document.
  await first.client.files.createVersion(fileKey, { title: 'Old' })
  await append(2, 'Two')
  first.close()

  // in the earlier version, a layer's name had another field number
  const definitions = readBinarySchema(SCHEMA_BINARY)
  // Under the changed number, today's schema wouldn't find the name. The expectations at the end
  // therefore hold only if the saved schema is used for decoding.
  definitions
    .find(({ name }) => name === 'NodeChange')!
    .fields.find(({ name }) => name === 'name')!.value = 3999
  const binary = writeBinarySchema(definitions)
  const codec = SchemaCodec.fromBinary(binary)
  // Has the length of a real SHA-1 digest in hex, 40 characters, so that digest and colon together
  // still take up 41.
  const digest = 'e'.repeat(40)
  const earlier = (base64: string) =>
    bytesToBase64(codec.encode('Message', decodeMessage(base64ToBytes(base64)) as Record<string, unknown>))
  // Rewrites the storage as the earlier version would have left it. Today's schema is removed,
  // texts that start with its digest are encoded anew behind the other digest, and frames, which
  // are JSON, get both a new digest and a new message.
  for (const key of storage.keys('')) {
    const text = storage.get(key)!
    if (key === `mirelo.schema.${SCHEMA_SHA1}`) storage.remove(key)
    else if (text.startsWith(SCHEMA_SHA1)) storage.set(key, `${digest}:${earlier(text.slice(41))}`)
    else if (key.includes('.frame.')) {
      const frame = JSON.parse(text)
      storage.set(
        key,
        JSON.stringify({ ...frame, schema: digest, message: { $bytes: earlier(frame.message.$bytes) } }),
      )
    }
  }
  // The bytes refer to their schema by digest, so it has to be stored under the same one.
  storage.set(`mirelo.schema.${digest}`, bytesToBase64(binary))

  const { client } = start({ storage, seed: false })
  expect(document(await client.files.open(fileKey)).get('0:1')?.name).toBe('Two')
  const [version] = await client.files.listVersions(fileKey)
  expect(document(await client.files.openVersion(fileKey, version!.id)).get('0:1')?.name).toBe('One')
})

test('a viewer receives every change once, in order', async () => {
  const { client } = start({ seed: false })
  const { fileKey } = await client.workspace.createFile({})
  const { sessionID } = await client.files.open(fileKey, { mode: 'edit' })
  const heard: FileChange[] = []
  for (let batchSeq = 1; batchSeq <= 6; batchSeq++) {
    // Subscribes when changes 1 and 2 already exist and says that it knows the first. Change 2
    // must be delivered from the past and 3 to 6 as they happen, without a gap or repetition where
    // the two meet.
    if (batchSeq === 3) client.files.subscribe(fileKey, 1, (change) => heard.push(change))
    await client.files.append(fileKey, {
      sessionID,
      batchSeq,
      kind: 'edit',
      message: rename(PAGE, `${batchSeq}`),
    })
  }
  expect(heard.map((change) => change.seq)).toEqual([2, 3, 4, 5, 6])
})

test('a copy continues its source’s session numbers, so that new layers get unused ids', async () => {
  const { client } = start()
  const [landing] = await client.workspace.listFiles({ in: 'drafts' })
  const source = await client.files.open(landing!.fileKey, { mode: 'edit' })
  const copy = await client.workspace.duplicateFile(landing!.fileKey)
  expect(copy.name).toBe('Landing page (Copy)')
  const opened = await client.files.open(copy.fileKey, { mode: 'edit' })
  // If the copy started counting anew, a layer added to it could get the id of one that was
  // copied.
  expect(opened.sessionID).toBeGreaterThan(source.sessionID)
  expect(document(opened).size).toBe(document(source).size)
})

test('restores a version by adding a change', async () => {
  const { client } = start({ seed: false })
  const { fileKey } = await client.workspace.createFile({})
  const { sessionID } = await client.files.open(fileKey, { mode: 'edit' })
  const append = (batchSeq: number, message: Uint8Array) =>
    client.files.append(fileKey, { sessionID, batchSeq, kind: 'edit', message })
  await append(1, rename(PAGE, 'Before'))
  const version = await client.files.createVersion(fileKey, { title: 'Mine' })
  await append(2, rename(PAGE, 'After'))
  // The difference is appended like any other edit, as batch 3, so "After" stays in the history
  // instead of being cut off.
  await append(3, await client.files.restoreDiff(fileKey, version.id))
  expect(document(await client.files.open(fileKey)).get('0:1')?.name).toBe('Before')
})

test('acknowledges a change only when the full storage has space again', async () => {
  const storage = memoryStorage()
  let full = false
  // Replaces just the flush of the memory storage. Creating and opening the file below succeed
  // because the storage isn't full yet.
  const flush = async () => {
    if (full) throw new DOMException('full', 'QuotaExceededError')
  }
  const { client } = start({ storage: { ...storage, flush }, seed: false })
  const { fileKey } = await client.workspace.createFile({})
  const { sessionID } = await client.files.open(fileKey, { mode: 'edit' })
  full = true
  // A rename reports the full storage to its caller at once, unlike the edit below, which stays
  // pending.
  await expect(client.workspace.renameFile(fileKey, 'x')).rejects.toMatchObject({ code: 'disk-full' })
  let saved = false
  // Not awaited, since it can't settle while the storage is full. The flag shows whether it was
  // acknowledged too early.
  const append = client.files
    .append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message: rename(PAGE, 'late') })
    .then((ack) => {
      saved = true
      return ack
    })
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(saved).toBe(false)
  full = false
  expect((await append).seq).toBe(1)
  // One entry proves that the attempts made while waiting didn't store the edit several times.
  expect((await client.files.open(fileKey)).journal).toHaveLength(1)
})

test('calls to services that this store doesn’t run fail as unavailable', async () => {
  const { client } = start({ seed: false })
  await expect(client.branches.list('x', 'active')).rejects.toMatchObject({ code: 'unavailable' })
  // The cloud status is an exception: it answers that the service is offline instead of failing.
  expect(await client.cloud.status()).toMatchObject({ online: false })
})

test('saves changes made right before closing the page once and in order, even if it stays open', async () => {
  // Replaces the global listener functions before the store starts, so that what it registers
  // through them lands on this target and the test can fire the event itself.
  const page = new EventTarget()
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  vi.stubGlobal('removeEventListener', page.removeEventListener.bind(page))
  onTestFinished(() => void vi.unstubAllGlobals())
  const storage = memoryStorage()
  const { client } = start({ storage, seed: false })
  const { fileKey } = await client.workspace.createFile({ name: 'Poster' })
  const { sessionID } = await client.files.open(fileKey, { mode: 'edit', tabId: 't1' })
  const names = ['a', 'b', 'c', 'd']
  const type = (batchSeq: number) =>
    client.files.append(fileKey, {
      sessionID,
      batchSeq,
      kind: 'edit',
      message: rename(PAGE, names[batchSeq - 1]!),
    })
  // Both edits are still on their way when the event fires, as nothing has been awaited since
  // sending them.
  const sent = [type(1), type(2)]
  page.dispatchEvent(new Event('beforeunload'))
  // a closing page receives no more messages through ports, so none are processed here either
  for (let i = 0; i < 200; i++) await null
  expect(storage.keys('mirelo.frame.')).toHaveLength(2)
  // The page stays open after all, for example because the user cancels leaving, and later edits
  // have to continue the sequence.
  sent.push(type(3), type(4))
  expect((await Promise.all(sent)).map(({ seq }) => seq)).toEqual([1, 2, 3, 4])
  const { journal } = await client.files.open(fileKey)
  // Four names in order show that the first two edits weren't stored again when their messages
  // arrived through the port after all.
  expect(journal.map(({ message }) => decodeMessage(message).nodeChanges![0]!.name)).toEqual(names)
})
