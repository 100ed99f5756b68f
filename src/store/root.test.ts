/*
 * Runs a real `LocalStore` on temporary folders and checks what a user would find again after
 * crashes, damage, restored backups and full disks. `open` starts a store and hands out its API,
 * `edit` begins an edit session that sends numbered batches, and `layers` replays an opened file
 * into the names of its rectangles, on which many of the checks rest. To imitate a crash, tests
 * copy the folder of a store that is still running and open the copy as a workspace of its own.
 * Stores and folders go into two shared lists, which are emptied after each test.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import {
  copyFile,
  cp,
  link,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  rmdir,
  stat,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import { afterEach, expect, test, vi } from 'vitest'
import { createSmallDisk } from '../../scripts/bench/_small-disk.ts'
import { skipTestWithout } from '../../scripts/needs.ts'
import type { AgentChat } from '../shared/agents/chats.ts'
import { encodeOwnCanvas } from '../shared/container/index.ts'
import { NodeTable, newDocumentMessage } from '../shared/document/index.ts'
import {
  decodeMessage,
  encodeMessage,
  type NodeChange,
  readBinarySchema,
  SCHEMA_BINARY,
  SchemaCodec,
  writeBinarySchema,
} from '../shared/schema/index.ts'
import type { FileMeta, OpenedFile, StoreRepositories } from '../shared/store/index.ts'
import { encodeFrame, encodeHeader, HEADER_SIZE } from './disk/journal-format.ts'
import { sha1Of } from './disk/schemas.ts'
import { SegmentWriter } from './disk/segment-writer.ts'
import { readPackedSnapshot } from './disk/snapshot-file.ts'
import { type Compactor, inlineCompactor } from './files/compactor.ts'
import { LocalStore, type LocalStoreOptions } from './root.ts'

const folders: string[] = []
const stores: LocalStore[] = []
// Stores are closed before the folders are removed, so that none of them still writes into a
// folder that is being deleted. `splice(0)` hands over the entries and empties the list at once,
// so the next test starts with nothing. Many tests have closed their store by then, so `shutdown`
// has to cope with a second call.
afterEach(async () => {
  for (const store of stores.splice(0)) await store.shutdown()
  for (const folder of folders.splice(0)) await rm(folder, { recursive: true, force: true })
})

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'store-'))
  folders.push(folder)
  return folder
}

/**
 * The caller's options come last and can replace the defaults. The fresh `owner` object stands for
 * one page: edit sessions belong to the owner whose API opened them, so a test that needs a second
 * page calls `store.api({})` on the same store.
 */
async function open(workspaceDir = newFolder(), options: Partial<LocalStoreOptions> = {}) {
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {}, ...options })
  stores.push(store)
  const owner = {}
  return { ...store.api(owner), store, workspaceDir }
}

const change = (...nodeChanges: NodeChange[]) =>
  encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: [] })

/** Opens a file for editing. Each call of `draw` adds a rectangle. */
async function edit(files: StoreRepositories['files'], fileKey: string) {
  // `batchSeq` numbers the batches of this session and also supplies the local ids of the layers:
  // the first `draw` sends batch 1 and creates layer 1 of the session. A test that appends a batch
  // by itself after one `draw` therefore has to number it 2, and can address the drawn layer with
  // `localID: 1`. The counter doesn't notice such batches, so calling `draw` after them would
  // repeat a number.
  const { sessionID } = await files.open(fileKey, { mode: 'edit' })
  let batchSeq = 0
  return {
    sessionID,
    draw(name: string, extra: Partial<NodeChange> = {}) {
      const guid = { sessionID, localID: ++batchSeq }
      const message = change({ guid, phase: 'CREATED', type: 'RECTANGLE', name, ...extra })
      return files.append(fileKey, { sessionID, batchSeq, kind: 'edit', message })
    },
  }
}

/**
 * Replays the journal on top of the snapshot, in the order of the journal, as an editor would.
 * Only rectangles count, so the nodes that every new document has don't show up. A rectangle
 * without a name yields undefined in the list, in spite of the `!`.
 */
function layers({ snapshot, journal }: OpenedFile): string[] {
  const table = NodeTable.fromMessage(decodeMessage(snapshot))
  for (const { message } of journal) table.apply(decodeMessage(message))
  return [...table.nodes.values()].filter((node) => node.type === 'RECTANGLE').map((node) => node.name!)
}

/**
 * An image paint holds the hash as raw bytes, while the blob repository names blobs by the
 * hexadecimal text.
 */
const picture = (sha1: string): Partial<NodeChange> => ({
  fillPaints: [{ type: 'IMAGE', image: { hash: Buffer.from(sha1, 'hex') } }],
})

test('a workspace can’t be opened twice, whatever its path, and closing it releases the lock', async () => {
  const { workspaceDir, store } = await open()
  const elsewhere = newFolder()
  // A bind mount shows the same folder under a second path, which comparing path strings can't
  // detect.
  const bound = spawnSync('mount', ['--bind', workspaceDir, elsewhere]).status === 0
  // without the right to mount a folder, hard links lead to the same lock file
  if (!bound)
    for (const name of ['.owner', '.lock']) await link(join(workspaceDir, name), join(elsewhere, name))
  try {
    // Both attempts come from the process that already holds the lock, which is why the message
    // names this process's own pid.
    for (const path of [workspaceDir, elsewhere]) {
      await expect(LocalStore.open({ workspaceDir: path, log: () => {} })).rejects.toThrow(
        `The workspace is in use by another process (pid ${process.pid})`,
      )
    }
    // only the owner may open this file, because opening it is enough to lock the workspace
    expect((await stat(join(workspaceDir, '.owner'))).mode & 0o777).toBe(0o600)
    // After the first store has closed, the second path must open. That store is closed as well
    // before the folder is unmounted, since its files lie on the mount.
    await store.shutdown()
    await (await open(elsewhere)).store.shutdown()
  } finally {
    // Has to happen before `afterEach` runs, because the recursive deletion of `elsewhere` would
    // otherwise reach through the mount into the workspace folder.
    if (bound) spawnSync('umount', [elsewhere])
  }
})

test('copies of a file and of its version are independent files, and new layers get unused ids', async () => {
  const { workspace, files } = await open()
  const { fileKey } = await workspace.createFile({ name: 'Source' })
  const source = await edit(files, fileKey)
  await source.draw('old')
  const version = await files.createVersion(fileKey, { title: 'First' })
  const copies = [await workspace.duplicateFile(fileKey), await files.duplicateVersion(fileKey, version.id)]
  expect(copies.map((copy) => copy.name)).toEqual(['Source (Copy)', 'Source (First)'])
  // If a copy gave its new session an id that the copied layers already use, the new layer would
  // get the guid of "old" and take its place, and the list would be just "new".
  for (const copy of copies) {
    const editor = await edit(files, copy.fileKey)
    await editor.draw('new')
    expect(layers(await files.open(copy.fileKey))).toEqual(['old', 'new'])
  }
  expect(layers(await files.open(fileKey))).toEqual(['old'])
})

// The device delivers bytes without end, so an import that tried to read it to its end would never
// return.
test('importing from a device such as /dev/zero fails at once', async () => {
  const { files } = await open()
  await expect(files.importLocalCopy('/dev/zero', null)).rejects.toMatchObject({ code: 'not-found' })
})

test('a version contains all changes acknowledged before its request, also during compaction', async () => {
  const { workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const editor = await edit(files, fileKey)
  await editor.draw('1')
  // The compaction is deliberately not awaited here, so that change 2, the version and change 3
  // are all requested while it may still be running. The version must then hold 1 and 2 but not 3,
  // and the file itself must hold all three.
  const folding = store.documents.snapshots.compact(store.documents.store.getOrCreateFile(fileKey))
  await editor.draw('2')
  const version = await files.createVersion(fileKey, {})
  await editor.draw('3')
  await folding
  expect(layers(await files.openVersion(fileKey, version.id))).toEqual(['1', '2'])
  expect(layers(await files.open(fileKey))).toEqual(['1', '2', '3'])
})

test('saves a batch once, in order, and only from the page that has the edit session', async () => {
  const { workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const { sessionID } = await files.open(fileKey, { mode: 'edit', tabId: 'tab' })
  // `after` names the batch that directly precedes this one. It is needed only where the numbers
  // have a gap, as with batch 4 after batch 2.
  const batch = (batchSeq: number, after?: number) =>
    ({
      sessionID,
      batchSeq,
      after,
      kind: 'edit',
      message: change({ guid: { sessionID, localID: batchSeq } }),
    }) as const
  // The label takes 210,000 bytes in UTF-8, three for each character, and must not make the batch
  // fail.
  const first = await files.append(fileKey, { ...batch(1), label: '長'.repeat(70_000) })
  await files.append(fileKey, batch(2))
  // A page that missed the response sends its batch again. It gets the first response once more,
  // and nothing is stored twice: batch 4 below receives seq 3, which it couldn't if the repeated
  // batch 1 had been counted.
  expect(await files.append(fileKey, batch(1))).toEqual(first)
  // Batch 4 is refused because 3 is missing, and accepted once it says that it follows 2. From
  // then on batch 3 comes too late. The refused attempts use up no seq, so the saved batches 1, 2
  // and 4 have the seqs 1, 2 and 3.
  await expect(files.append(fileKey, batch(4))).rejects.toMatchObject({ code: 'stale' })
  expect(await files.append(fileKey, batch(4, 2))).toMatchObject({ seq: 3 })
  await expect(files.append(fileKey, batch(3))).rejects.toMatchObject({ code: 'stale' })
  // Bytes that can't be decoded are refused without using up batch number 5, which is accepted
  // below with a valid message.
  const garbage = { ...batch(5), message: new Uint8Array([1, 2, 3]) }
  await expect(files.append(fileKey, garbage)).rejects.toMatchObject({ code: 'invalid' })

  // Another page can't write with a session id that it merely knows, and the refusal to open a
  // second edit session names the tab that has the first. Only after `reattach`, which passes 4 as
  // the last batch, may this page continue with batch 5.
  const other = store.api({}).files
  await expect(other.append(fileKey, batch(5))).rejects.toMatchObject({ code: 'forbidden' })
  await expect(other.open(fileKey, { mode: 'edit' })).rejects.toMatchObject({ detail: { tabId: 'tab' } })
  await other.close(fileKey, sessionID)
  await other.reattach(fileKey, sessionID, 4)
  expect(await other.append(fileKey, batch(5))).toMatchObject({ seq: 4 })
})

test('refuses new changes while the disk doesn’t save earlier ones', async () => {
  const { workspace, files } = await open()
  const { fileKey } = await workspace.createFile({})
  const editor = await edit(files, fileKey)
  await editor.draw('1')
  // With both mocks in place, the writer reports that it is failing and each attempt to sync is
  // rejected. `draw` must pass this error on instead of acknowledging a change that the disk may
  // never hold.
  const failing = vi.spyOn(SegmentWriter.prototype, 'failing', 'get').mockReturnValue(true)
  const sync = vi.spyOn(SegmentWriter.prototype, 'sync').mockRejectedValue(new Error('EIO'))
  await expect(editor.draw('2')).rejects.toThrow('EIO')
  // The mocks sit on the prototype and so affect the writers of all stores, including those that
  // `afterEach` closes. They have to be removed before anything else is saved.
  for (const mock of [failing, sync]) mock.mockRestore()
  expect(layers(await files.open(fileKey))).toEqual(['1'])
})

test('a first change survives a kill on a slow disk, and a refused one isn’t left in the journal', async () => {
  const { workspace, files, store, workspaceDir } = await open()
  const { fileKey } = await workspace.createFile({})
  const refused = vi.spyOn(SegmentWriter.prototype, 'sync')
  // The two rounds let a different step of the first save fail: syncing the journal, then saving
  // the file's state. Each round needs a session of its own, and the change is refused in both.
  for (const step of [refused, vi.spyOn(store.documents.store, 'saveState')]) {
    const editor = await edit(files, fileKey)
    step.mockRejectedValueOnce(new Error('EIO'))
    await expect(editor.draw('refused')).rejects.toThrow('EIO')
    await files.close(fileKey, editor.sessionID)
  }
  // the next session saves the file's state again
  await edit(files, fileKey).then(({ sessionID }) => files.close(fileKey, sessionID))
  const left = newFolder()
  await cp(workspaceDir, left, { recursive: true })
  // An empty journal together with `recovery: null` means that the refused changes left no trace,
  // not even one that would be reported as damage.
  expect(await (await open(left)).files.open(fileKey)).toMatchObject({ journal: [], recovery: null })

  const killed = newFolder()
  // Copies the workspace in place of the sync, at the moment when the store waits for the disk.
  // The copy therefore holds what a kill at this point would leave behind, and the drawn layer
  // must already be in it.
  refused.mockImplementationOnce(() => cp(workspaceDir, killed, { recursive: true }))
  await (await edit(files, fileKey)).draw('drawn')
  refused.mockRestore()
  for (const place of [files, (await open(killed)).files])
    expect(layers(await place.open(fileKey))).toEqual(['drawn'])
})

test('an edit right before the store closes still updates the file’s date', async () => {
  const { workspace, files, store, workspaceDir } = await open()
  const { fileKey, updatedAt } = await workspace.createFile({})
  const editor = await edit(files, fileKey)
  // The comparison below is strict, so the clock must have moved on since the file was created.
  // Without the pause, both dates could fall into the same millisecond.
  await new Promise((done) => setTimeout(done, 5))
  await editor.draw('quick')
  await store.shutdown()
  const again = await open(workspaceDir)
  expect((await again.workspace.getFile(fileKey)).updatedAt).toBeGreaterThan(updatedAt)
})

test('unloads files that were closed long ago, and continues them when they are opened again', async () => {
  const { workspace, files, store } = await open()
  const keys: string[] = []
  for (let i = 0; i < 12; i++) {
    const { fileKey } = await workspace.createFile({ name: `File ${i}` })
    const editor = await edit(files, fileKey)
    await editor.draw('first')
    // this file stays open
    if (i !== 1) await files.close(fileKey, editor.sessionID)
    keys.push(fileKey)
  }
  await store.documents.store.waitUntilIdle()
  const loaded = store.documents.store.listLoadedFiles().map(({ fileKey }) => fileKey)
  // Of the twelve files, number 1 is still open and stays loaded for that reason. Of the eleven
  // closed ones, the eight closed last stay, numbers 4 to 11, while 0, 2 and 3 are unloaded.
  expect(loaded).toEqual([keys[1], ...keys.slice(4)])

  // File 0 is one of the unloaded ones. Its earlier layer must be read from disk again, and the
  // new session must not reuse that layer's id.
  await (await edit(files, keys[0]!)).draw('second')
  expect(layers(await files.open(keys[0]!, { mode: 'view' }))).toEqual(['first', 'second'])
})

test('keeps used images after a crash, even if the list of them is lost', async () => {
  const { workspaceDir, blobs, workspace, files, chats, store } = await open()
  const { fileKey } = await workspace.createFile({})
  // Each of the four blobs has another reason to live: `used` is in the current document, `undone`
  // was in a layer that has since been removed, `waiting` is named only by a chat, and `unused` is
  // named nowhere.
  const [used, undone, waiting, unused] = await Promise.all(
    [1, 2, 3, 4].map((n) => blobs.put(new Uint8Array([n]))),
  )
  const posts = [{ waitingBlob: waiting!.sha1 }]
  await chats.save(fileKey, { id: 'c', messages: [], posts } as unknown as AgentChat)
  const editor = await edit(files, fileKey)
  await editor.draw('undone', picture(undone!.sha1))
  await files.append(fileKey, {
    sessionID: editor.sessionID,
    batchSeq: 2,
    kind: 'edit',
    message: change({ guid: { sessionID: editor.sessionID, localID: 1 }, phase: 'REMOVED' }),
  })
  await files.createVersion(fileKey, {})
  // Without the folder of versions, no version can account for an image any more, so the
  // references have to be found elsewhere.
  await rm(join(workspaceDir, 'files', fileKey, 'versions'), { recursive: true })
  await files.append(fileKey, {
    sessionID: editor.sessionID,
    batchSeq: 3,
    kind: 'edit',
    message: change({
      guid: { sessionID: editor.sessionID, localID: 9 },
      phase: 'CREATED',
      ...picture(used!.sha1),
    }),
  })
  const crashed = newFolder()
  await cp(workspaceDir, crashed, { recursive: true, filter: (path) => !path.endsWith('.lock') })
  await store.shutdown()

  const after = await open(crashed)
  const ids = [used!, undone!, waiting!, unused!].map((blob) => blob.sha1)
  // Dates the blobs back to 1970, so that none of them can be kept merely for being recent.
  const longAgo = new Date(0)
  for (const id of ids) await utimes(after.store.blobs.path(id), longAgo, longAgo)
  // A lone brace isn't valid JSON, so the state with its list of used blobs can't be read. The
  // cleanup has to find the references without it, and may delete only the fourth blob.
  await writeFile(join(crashed, 'files', fileKey, 'store.json'), '{')
  expect(await after.store.operations.deleteUnusedBlobs()).toMatchObject({ deleted: 1 })
  expect(await after.blobs.has(ids)).toEqual([true, true, true, false])
})

test('keeps audio of timelines, even if the lists of used blobs don’t contain it yet', async () => {
  const { blobs, workspace, files, store, workspaceDir } = await open()
  const { fileKey } = await workspace.createFile({})
  const [now, before] = await Promise.all([1, 2].map((byte) => blobs.put(new Uint8Array([byte]))))
  const audioFills = [{ mediaHash: before!.sha1 }]
  const editor = await edit(files, fileKey)
  await editor.draw('a', { audioFills })
  await files.createVersion(fileKey, {})
  // A change without a phase alters an existing layer. It replaces the audio of layer 1, so that
  // `before` is used only by the version and `now` only by the current document.
  const clear = { guid: { sessionID: editor.sessionID, localID: 1 }, audioFills: [{ mediaHash: now!.sha1 }] }
  await files.append(fileKey, {
    sessionID: editor.sessionID,
    batchSeq: 2,
    kind: 'edit',
    message: change(clear),
  })
  await store.shutdown()
  const forget = async (name: string, edited: (value: any) => unknown) => {
    const path = join(workspaceDir, 'files', fileKey, name)
    await writeFile(path, JSON.stringify(edited(JSON.parse(await readFile(path, 'utf8')))))
  }
  // Empties the lists of used blobs and removes `countedMedia`, in the file's state and in the
  // record of its version. Both lists then claim that nothing is used, so the cleanup finds the
  // audio only if it doesn't take them as complete.
  await forget('store.json', ({ countedMedia: _, ...state }) => ({ ...state, blobRefs: [] }))
  await forget('versions/index.json', ([{ countedMedia: _, ...record }]) => [{ ...record, blobRefs: [] }])

  const after = await open(workspaceDir)
  for (const { sha1 } of [now!, before!]) await utimes(after.store.blobs.path(sha1), new Date(0), new Date(0))
  // while a version can't be read, it isn't known which images it uses, so none may be deleted
  const [first] = await after.files.listVersions(fileKey)
  // A folder in the place of the version's file makes reading fail with EISDIR, which is different
  // from a missing file. The whole cleanup must stop with this error. Once the file is back, both
  // blobs count as live.
  const version = join(workspaceDir, 'files', fileKey, 'versions', `${first!.id}.kiwi`)
  await rename(version, `${version}-away`)
  await mkdir(version)
  await expect(after.store.operations.deleteUnusedBlobs()).rejects.toThrow('EISDIR')
  await rmdir(version)
  await rename(`${version}-away`, version)
  expect(await after.store.operations.deleteUnusedBlobs()).toMatchObject({ live: 2, deleted: 0 })
})

test('keeps a version and its images when the list of versions is lost', async () => {
  const { blobs, workspace, files, store, workspaceDir } = await open()
  const { fileKey } = await workspace.createFile({})
  const { sha1 } = await blobs.put(new Uint8Array([1]))
  await (await edit(files, fileKey)).draw('a', picture(sha1))
  const { id } = await files.createVersion(fileKey, {})
  // Only the list is removed, while the version's own file stays. The references, the entry in the
  // list and the content must all be recovered from that file.
  await rm(join(workspaceDir, 'files', fileKey, 'versions', 'index.json'))
  expect(await store.documents.versions.blobRefs(fileKey)).toEqual([sha1])
  expect(await files.listVersions(fileKey)).toMatchObject([{ id }])
  expect(layers(await files.openVersion(fileKey, id))).toEqual(['a'])
})

test('lists the first version once, and reports a damaged one without technical details', async () => {
  const { workspace, files, workspaceDir } = await open()
  const { fileKey } = await workspace.createFile({})
  await (await edit(files, fileKey)).draw('a')
  const { id } = await files.createVersion(fileKey, { title: 'First' })
  // `files` would list a second entry here if the store had also created a version of its own for
  // the first edit.
  expect((await files.listVersions(fileKey)).map(({ title }) => title)).toEqual(['First'])
  const path = join(workspaceDir, 'files', fileKey, 'versions', `${id}.kiwi`)
  // Both kinds of damage hit the same file one after the other: first it is cut to 900 bytes, then
  // it is gone. The user must see the same plain message in both cases.
  for (const damage of [() => truncate(path, 900), () => rm(path)]) {
    await damage()
    // The methods are called detached from `files`, so they must not depend on `this`.
    for (const use of [files.openVersion, files.duplicateVersion, files.restoreDiff]) {
      await expect(use(fileKey, id)).rejects.toMatchObject({
        code: 'corrupt',
        message: "This file couldn't be read",
      })
    }
  }
})

test('keeps the image of a deleted layer, which an undo can bring back', async () => {
  const { blobs, workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const { sha1 } = await blobs.put(new Uint8Array([1]))
  const editor = await edit(files, fileKey)
  await editor.draw('a', picture(sha1))
  const remove = change({ guid: { sessionID: editor.sessionID, localID: 1 }, phase: 'REMOVED' })
  await files.append(fileKey, { sessionID: editor.sessionID, batchSeq: 2, kind: 'edit', message: remove })
  const actor = store.documents.store.getOrCreateFile(fileKey)
  // Folds the removal into a new snapshot, which no longer shows the layer. Its image must still
  // count as used, even though the blob looks old.
  await store.documents.snapshots.compact(actor)
  await utimes(store.blobs.path(sha1), new Date(0), new Date(0))
  expect(await store.operations.deleteUnusedBlobs()).toMatchObject({ deleted: 0 })
})

/**
 * Creates a file with six changes, of which snapshots cover the first two and the first four. Its store is closed
 * again.
 */
async function damagedFile() {
  const { workspaceDir, workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({ name: 'Precious' })
  await workspace.setEditorType(fileKey, 'buzz')
  const editor = await edit(files, fileKey)
  const actor = store.documents.store.getOrCreateFile(fileKey)
  for (const name of ['1', '2', '3', '4', '5', '6']) {
    await editor.draw(name)
    // Compacting after changes 2 and 4 gives the file two generations. The newest snapshot covers
    // 1 to 4 and the previous one 1 to 2; changes 3 and 4 are in the journal that starts at 3, and
    // changes 5 and 6 in the one that starts at 5.
    if (name === '2' || name === '4') await store.documents.snapshots.compact(actor)
  }
  await files.setUndoHistory(fileKey, { headSeq: 6, bytes: new Uint8Array([1]) })
  await store.shutdown()
  const dir = join(workspaceDir, 'files', fileKey)
  return { workspaceDir, fileKey, dir, path: (name: string) => join(dir, name), sessionID: editor.sessionID }
}

/**
 * The number in a snapshot's name is the last change that it covers, and the number in a journal's
 * name is the first change that it contains. Journal 5 thus continues snapshot 4.
 */
const HEAD = 'snapshot-000000000004.kiwi'
const TAIL = 'journal-000000000005.log'

// Each row gives the damage, the layers that must survive it, and the fields expected in the
// recovery report. Null in the last column means that the file must open without any report,
// either because nothing is wrong or because everything could be restored.
test.each<[string, (path: (name: string) => string) => Promise<unknown>, string[], object | null]>([
  ['nothing', async () => {}, ['1', '2', '3', '4', '5', '6'], null],
  [
    'a last change that a crash tore',
    async (path) => {
      // an editor that crashed hasn't saved its undo history
      await rm(path('undo.history'))
      // Three bytes less leave change 6 incomplete, as when the process dies while writing. This
      // isn't counted as a dropped frame, unlike damage to a change that was written in full.
      await truncate(path(TAIL), (await stat(path(TAIL))).size - 3)
    },
    ['1', '2', '3', '4', '5'],
    { fellBackTo: null, droppedFrames: 0 },
  ],
  ['an emptied journal', (path) => truncate(path(TAIL), 0), ['1', '2', '3', '4'], { droppedFrames: 2 }],
  [
    'a journal cut between two changes',
    async (path) => truncate(path(TAIL), ((await stat(path(TAIL))).size + HEADER_SIZE) / 2),
    ['1', '2', '3', '4', '5'],
    { droppedFrames: 1 },
  ],
  [
    'a damaged change in the middle',
    async (path) => {
      const bytes = await readFile(path(TAIL))
      // Flips one bit shortly after the header, inside the frame of change 5. Change 6 behind it
      // is intact and must still be found, so reading can't simply end at the first bad frame.
      bytes[HEADER_SIZE + 30]! ^= 1
      await writeFile(path(TAIL), bytes)
    },
    ['1', '2', '3', '4', '6'],
    { droppedFrames: 1 },
  ],
  [
    'a truncated snapshot and a lost journal',
    async (path) => {
      // The store has to go back to snapshot 2, but the journal with changes 3 and 4 is gone.
      // Changes 5 and 6 are still applied, and the two lost ones are reported as dropped.
      await truncate(path(HEAD), 900)
      await rm(path('journal-000000000003.log'))
    },
    ['1', '2', '5', '6'],
    { fellBackTo: 'previous', droppedFrames: 2 },
  ],
  [
    'a truncated snapshot',
    (path) => truncate(path(HEAD), 900),
    ['1', '2', '3', '4', '5', '6'],
    { fellBackTo: 'previous' },
  ],
  [
    'a flipped bit in the snapshot',
    async (path) => {
      const bytes = await readFile(path(HEAD))
      // The file keeps its length, so the damage shows only when the content is checked.
      bytes[bytes.length - 40]! ^= 4
      await writeFile(path(HEAD), bytes)
    },
    ['1', '2', '3', '4', '5', '6'],
    { fellBackTo: 'previous' },
  ],
  [
    'a truncated snapshot and a journal that both generations name',
    async (path) => {
      await truncate(path(HEAD), 900)
      const state = JSON.parse(await readFile(path('store.json'), 'utf8'))
      // Adds journal 5 to the list of the previous generation, while the newest one names it too.
      // After the fallback, its changes must be applied once, and the second mention must not be
      // reported as cut-off data.
      state.head.previous.segments.push(TAIL)
      await writeFile(path('store.json'), JSON.stringify(state))
    },
    ['1', '2', '3', '4', '5', '6'],
    { fellBackTo: 'previous', truncatedBytes: 0 },
  ],
  [
    'a state that lacks half of its fields',
    async (path) => {
      const { head, blobRefs } = JSON.parse(await readFile(path('store.json'), 'utf8'))
      // Keeps just `head` and `blobRefs`, so each other field of the state has to be replaced by a
      // usable value when it is loaded.
      await writeFile(path('store.json'), JSON.stringify({ head, blobRefs }))
    },
    ['1', '2', '3', '4', '5', '6'],
    null,
  ],
  [
    'a damaged journal header',
    async (path) => {
      const bytes = await readFile(path(TAIL))
      // Byte 20 lies in the header, before the first frame. The changes themselves are intact, so
      // they must be read in full and without a report.
      bytes[20]! ^= 1
      await writeFile(path(TAIL), bytes)
    },
    ['1', '2', '3', '4', '5', '6'],
    null,
  ],
  ['no store.json', (path) => rm(path('store.json')), ['1', '2', '3', '4', '5', '6'], null],
  [
    'no readable meta.json',
    (path) => writeFile(path('meta.json'), 'x'),
    ['1', '2', '3', '4', '5', '6'],
    null,
  ],
])('a file with %s opens with everything that isn’t damaged', async (_name, damage, expected, recovery) => {
  const { workspaceDir, fileKey, dir, path, sessionID } = await damagedFile()
  await damage(path)
  const before = await readdir(dir)
  const { files, workspace } = await open(workspaceDir)
  const opened = await files.open(fileKey, { mode: 'edit' })
  expect(layers(opened)).toEqual(expected)
  // `toMatchObject` compares only the fields that the row gives, so a row with `droppedFrames`
  // alone says nothing about the rest of the report.
  if (recovery) expect(opened.recovery).toMatchObject(recovery)
  else expect(opened.recovery).toBeNull()
  // Layer ids contain the session id. A session number that was used before could give new layers
  // the ids of existing ones, even where the state that recorded it is lost.
  expect(opened.sessionID).toBeGreaterThan(sessionID)
  expect((await workspace.getFile(fileKey)).name).toBe('Precious')
  // Damaged files may be renamed with one of these two endings, but not deleted. With the endings
  // removed, each name from before must still be there.
  const after = (await readdir(dir)).map((name) => name.replace(/\.(damaged|dropped)$/, ''))
  expect(before.filter((name) => !after.includes(name))).toEqual([])
})

test('a folder that was copied during editing opens with everything in its journal', async () => {
  const { workspaceDir, workspace, files, blobs } = await open()
  const { fileKey } = await workspace.createFile({})
  const state = join(workspaceDir, 'files', fileKey, 'store.json')
  await copyFile(state, `${state}.early`)
  const editor = await edit(files, fileKey)
  await editor.draw('1')
  const { sha1 } = await blobs.put(new Uint8Array([1]))
  await editor.draw('2', picture(sha1))
  const copy = newFolder()
  await cp(workspaceDir, copy, { recursive: true })
  // on a slow disk, the state can arrive seconds after the journal
  await new Promise((resolve) => setTimeout(resolve, 1100))
  // Puts the state from before the first edit into the copy, which also gives that file a newer
  // date than the journal. The state knows neither the session nor the image, so both have to be
  // found in the journal.
  await copyFile(join(copy, 'files', fileKey, 'store.json.early'), join(copy, 'files', fileKey, 'store.json'))
  const other = await open(copy)
  // The image is named only by a journal that the outdated state doesn't account for. It is dated
  // back and must survive the cleanup all the same.
  await utimes(other.store.blobs.path(sha1), new Date(0), new Date(0))
  expect(await other.store.operations.deleteUnusedBlobs()).toMatchObject({ deleted: 0 })
  // the outdated state doesn't name the session that created these layers; the next session must still not reuse their
  // ids
  await (await edit(other.files, fileKey)).draw('3')
  expect(layers(await other.files.open(fileKey))).toEqual(['1', '2', '3'])
})

test('layers drawn after an older copy replaced the folder survive a crash', async () => {
  const { workspaceDir, workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const first = await edit(files, fileKey)
  await first.draw('1')
  await files.flush(fileKey)
  const backup = newFolder()
  await cp(workspaceDir, backup, { recursive: true })
  await first.draw('2')
  // Moves layers 1 and 2 into a new snapshot, so that the journal after it holds only layer 3. The
  // backup was taken before and knows only layer 1.
  await store.documents.snapshots.compact(store.documents.store.getOrCreateFile(fileKey))
  await first.draw('3')
  await files.flush(fileKey)
  const folder = join(workspaceDir, 'files', fileKey)
  // The folder is exchanged while the store is running and the session is still open. Layer 4 must
  // then be written in such a way that the replaced folder can be read after a crash.
  await rm(folder, { recursive: true })
  await cp(join(backup, 'files', fileKey), folder, { recursive: true })
  await first.draw('4')
  await files.flush(fileKey)
  const crashed = newFolder()
  await cp(workspaceDir, crashed, { recursive: true })
  const opened = await (await open(crashed)).files.open(fileKey)
  // layer 2 was only in the snapshot that the older copy replaced
  expect(layers(opened)).toEqual(['1', '3', '4'])
  expect(opened.recovery).not.toBeNull()
})

test('a backup copied over the workspace opens as it was, and later changes become a version', async () => {
  const workspaceDir = newFolder()
  let fileKey = ''
  /** Starts the store, opens the file, adds layers with these names, and closes everything again. */
  const run = async (names: string[], meanwhile = async () => {}) => {
    const { workspace, files, store } = await open(workspaceDir)
    const isNew = !fileKey
    // Only the first run creates the file. The later runs find its key in the enclosing variable
    // and continue with the same file, and the version "Empty" is made once, before there is any
    // layer.
    fileKey ||= (await workspace.createFile({})).fileKey
    if (isNew) await files.createVersion(fileKey, { title: 'Empty' })
    const editor = await edit(files, fileKey)
    // Opens the file a second time, for viewing, to see the layers and the recovery report before
    // this run adds anything.
    const opened = await files.open(fileKey)
    const before = layers(opened)
    for (const name of names) await editor.draw(name)
    await files.flush(fileKey)
    // Runs while the file is still open but already flushed, so Tuesday's backup is a copy of a
    // workspace in use. Monday's is taken after its store has closed.
    await meanwhile()
    const versions = await Promise.all(
      (await files.listVersions(fileKey)).map(async ({ id, title }) => [
        title,
        layers(await files.openVersion(fileKey, id)).join(' '),
      ]),
    )
    await files.close(fileKey, editor.sessionID)
    await store.shutdown()
    return { before, versions, isSetBack: opened.recovery?.isSetBack ?? false }
  }
  const [monday, tuesday] = [newFolder(), newFolder()]
  const copyTo = (backup: string) => () => cp(workspaceDir, backup, { recursive: true })
  /** Copies a backup over the workspace. Files that the backup lacks stay in the workspace. */
  const putBack = (backup: string) => cp(backup, workspaceDir, { recursive: true })
  await run(['1'])
  await copyTo(monday)()
  // files that arrived within the same second count as parts of one copy
  await new Promise((resolve) => setTimeout(resolve, 1100))
  await run(['2'], copyTo(tuesday))
  await run(['3'])
  await putBack(monday)
  const title = 'Before a backup was restored'
  const empty = ['Empty', '']
  const kept = [[title, '1 2 3'], empty]
  // Monday's backup holds only layer 1, but the newer files that it didn't overwrite still hold 1,
  // 2 and 3. The backup wins as the current document, and the later state is kept as a version.
  expect(await run(['4'])).toEqual({ before: ['1'], versions: kept, isSetBack: true })
  // The next start must not take the same leftovers for another restored backup: layer 4 stays,
  // and no second version appears.
  expect(await run(['5'])).toEqual({ before: ['1', '4'], versions: kept, isSetBack: false })
  // the first backup was the wrong one, so the user restores another
  await putBack(tuesday)
  // Draws nothing, so the version "1 4 5" has to come from opening the file and not from a new
  // edit.
  const { before, versions } = await run([])
  expect(before).toEqual(['1', '2'])
  // the restored list of versions doesn't know the version "1 2 3", which has therefore lost its title
  expect(versions).toEqual([[title, '1 4 5'], [null, '1 2 3'], empty])
})

test('a file whose document is lost shows its newest undamaged version', async () => {
  const { workspaceDir, workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const editor = await edit(files, fileKey)
  await editor.draw('kept')
  await files.createVersion(fileKey, { title: 'Good' })
  await editor.draw('later')
  // This file has a change in its journal but no version. Once its snapshots are gone, nothing is
  // left to which the change could be applied.
  const bare = await workspace.createFile({})
  const { sessionID } = await files.open(bare.fileKey, { mode: 'edit' })
  const named = change({ guid: { sessionID: 0, localID: 1 }, name: 'Cover' })
  await files.append(bare.fileKey, { sessionID, batchSeq: 1, kind: 'edit', message: named })
  await store.shutdown()
  for (const key of [fileKey, bare.fileKey]) {
    const dir = join(workspaceDir, 'files', key)
    for (const name of await readdir(dir)) if (name.startsWith('snapshot-')) await rm(join(dir, name))
  }
  const again = await open(workspaceDir)
  // must fail, since an empty copy would look like a success
  await expect(again.workspace.duplicateFile(bare.fileKey)).rejects.toMatchObject({ code: 'corrupt' })
  // Viewing falls back to the version, whereas editing is refused. The version lacks "later", so
  // it isn't the document that the remaining journal belongs to.
  const opened = await again.files.open(fileKey)
  expect(layers(opened)).toEqual(['kept'])
  expect(opened.recovery).toMatchObject({ fellBackTo: 'version' })
  await expect(again.files.open(fileKey, { mode: 'edit' })).rejects.toMatchObject({ code: 'corrupt' })

  const [version] = await again.files.listVersions(fileKey)
  // A copy of the version holds what the version held. A copy of the file also gets "later", which
  // is still in the journal although the fallback view doesn't show it. Both copies can be edited
  // again.
  const copies: [FileMeta, string[]][] = [
    [await again.files.duplicateVersion(fileKey, version!.id), ['kept', 'more']],
    [await again.workspace.duplicateFile(fileKey), ['kept', 'later', 'more']],
  ]
  for (const [copy, expected] of copies) {
    await (await edit(again.files, copy.fileKey)).draw('more')
    expect(layers(await again.files.open(copy.fileKey))).toEqual(expected)
  }
})

test('files can be read and deleted on a full disk', async () => {
  const disk = createSmallDisk(8) ?? skipTestWithout('the right to mount a disk')
  try {
    const first = await open(disk.path)
    const { fileKey } = await first.workspace.createFile({ name: 'Plan' })
    const other = await first.workspace.createFile({ name: 'Ballast' })
    const editor = await edit(first.files, fileKey)
    for (const name of ['1', '2', '3']) await editor.draw(name)
    await first.workspace.recordViewed(other.fileKey)
    await first.workspace.trash({ files: [other.fileKey] })
    await first.store.shutdown()
    const tail = join(disk.path, 'files', fileKey, 'journal-000000000001.log')
    // Leaves change 3 incomplete, so the file needs repair when it is next opened. Viewing must
    // show the first two layers even though the disk has no room to write a repair.
    await truncate(tail, (await stat(tail)).size - 3)
    disk.fill(0)

    const again = await open(disk.path)
    expect(layers(await again.files.open(fileKey))).toEqual(['1', '2'])
    await expect(again.files.open(fileKey, { mode: 'edit' })).rejects.toMatchObject({ code: 'ENOSPC' })
    await again.workspace.emptyTrash()
    expect(await again.workspace.listFiles({ in: 'trash' })).toEqual([])

    disk.free()
    // The same store continues as soon as there is room, without a restart. Layer 4 follows layer
    // 2, since the torn change 3 can't be recovered.
    const late = await edit(again.files, fileKey)
    await late.draw('4')
    await again.files.createVersion(fileKey, {})
    expect(layers(await again.files.open(fileKey))).toEqual(['1', '2', '4'])
  } finally {
    // The stores must be closed before their disk is removed, so this can't wait for `afterEach`.
    // Emptying the list also keeps `afterEach` from closing them again.
    for (const store of stores.splice(0)) await store.shutdown()
    disk.remove()
  }
})

test('adopts a snapshot that an editor sends, unless layers are missing in it', async () => {
  const compactor: Compactor = {
    ...inlineCompactor,
    // Delays each compaction by 20 ms, so that the store's own snapshots are slower to appear than
    // those the editor sends.
    async compact(input) {
      await new Promise((done) => setTimeout(done, 20))
      return inlineCompactor.compact(input)
    },
  }
  const { workspace, files, store, workspaceDir } = await open(newFolder(), { compactor })
  const { fileKey } = await workspace.createFile({})
  const editor = await edit(files, fileKey)
  await editor.draw('a')
  const { seq: headSeq } = await editor.draw('b')
  const opened = await files.open(fileKey)
  const table = NodeTable.fromMessage(decodeMessage(opened.snapshot))
  for (const { message } of opened.journal) table.apply(decodeMessage(message))
  const { sessionID } = editor
  const whole = encodeMessage(table.toMessage())
  const { nodeChanges = [], ...rest } = table.toMessage()
  // Leaves out layer "a", which the store knows from the first change. The snapshot is refused
  // with a count of what would be lost, although its `headSeq` is right.
  const lacking = encodeMessage({ ...rest, nodeChanges: nodeChanges.filter((node) => node.name !== 'a') })

  // The store already has change 2, so a snapshot that claims to cover only change 1 is outdated.
  // The response isn't an error but gives the current seq.
  expect(await files.saveSnapshot(fileKey, { sessionID, headSeq: 1, message: whole })).toEqual({
    adopted: false,
    seq: 2,
  })
  expect(await files.saveSnapshot(fileKey, { sessionID, headSeq, message: lacking })).toMatchObject({
    refused: 'loses-data',
    losses: { missingNodes: 1 },
  })
  expect(await files.saveSnapshot(fileKey, { sessionID, headSeq, message: whole })).toEqual({
    adopted: true,
    seq: 2,
  })
  await editor.draw('c')
  const again = await files.open(fileKey)
  // The adopted snapshot covers changes 1 and 2, so only "c" is left in the journal.
  expect([again.snapshotSeq, again.journal.length, layers(again)]).toEqual([2, 1, ['a', 'b', 'c']])

  // an editor that closes sends its document and doesn't wait for the response
  for (const { message } of again.journal) table.apply(decodeMessage(message))
  // The promise is dropped on purpose. Flushing, closing and shutting down right afterwards must
  // not overtake the snapshot, which the next start has to find with seq 3.
  void files.saveSnapshot(fileKey, { sessionID, headSeq: 3, message: encodeMessage(table.toMessage()) })
  await files.flush(fileKey)
  await files.close(fileKey, sessionID)
  await store.shutdown()
  const next = await open(workspaceDir)
  expect((await next.files.open(fileKey)).snapshotSeq).toBe(3)
})

/** Builds the schema of an earlier version of the application, in which a layer's name had another field number. */
function earlierSchema(called = 'name') {
  const definitions = readBinarySchema(SCHEMA_BINARY)
  const name = definitions
    .find((definition) => definition.name === 'NodeChange')!
    .fields.find((field) => field.name === 'name')!
  // Changes the number, and on request also the name, of the field. Bytes written with this schema
  // carry the layer's name under 3999, so reading them with the current schema would not find it.
  // With another name in `called`, the current schema has no counterpart for the field at all.
  Object.assign(name, { name: called, value: 3999 })
  const binary = writeBinarySchema(definitions)
  return { binary, codec: SchemaCodec.fromBinary(binary), sha1: sha1Of(binary) }
}

/**
 * Writes a journal as the earlier version would have. The header names the schema only by its
 * hash, so a reader must get the schema itself from elsewhere. Changes are numbered from
 * `baseSeq`: two changes with a `baseSeq` of 2 become 2 and 3.
 */
function earlierJournal(codec: SchemaCodec, schemaSha1: string, baseSeq: number, changes: NodeChange[]) {
  const header = { formatVersion: 1, documentFormatVersion: 1, schemaSha1, baseSeq, createdAt: 1 }
  const meta = { sessionID: 0, batchSeq: 0, wallClock: 1, hlc: '000000001.000.01', label: '' }
  const frames = changes.map((node, i) =>
    encodeFrame(
      { ...meta, seq: baseSeq + i, kind: 'remote' },
      codec.encode('Message', { type: 'NODE_CHANGES', nodeChanges: [node] }),
    ),
  )
  return Buffer.concat([encodeHeader(header), ...frames])
}

test.each<[string, (dir: string) => Promise<unknown>]>([
  [
    'a journal that was damaged',
    async (dir) => {
      const journal = join(dir, 'journal-000000000001.log')
      const bytes = await readFile(journal)
      // Damages the first change on disk behind the back of the running store, which has already
      // acknowledged it.
      bytes[HEADER_SIZE + 30]! ^= 1
      await writeFile(journal, bytes)
    },
  ],
  ['a folder that was deleted', (dir) => rm(dir, { recursive: true })],
])('an open editor’s document replaces %s', async (_name, disturb) => {
  const { workspace, files, workspaceDir, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const table = NodeTable.fromMessage(decodeMessage((await files.open(fileKey)).snapshot))
  // Applies each change that the store announces, so the table plays the document that an open
  // editor has in memory. It still has "a" and "b" when the disk no longer does.
  store.fileChanges.on(({ message }) => void table.apply(decodeMessage(message)))
  const editor = await edit(files, fileKey)
  for (const name of ['a', 'b']) await editor.draw(name)
  await disturb(join(workspaceDir, 'files', fileKey))
  // Drawing has to go on working despite the disturbance, and the numbering continues with 3. The
  // complete document that follows then repairs what the disk lost.
  const { seq: headSeq } = await editor.draw('c')
  const save = { sessionID: editor.sessionID, headSeq, message: encodeMessage(table.toMessage()) }
  expect(await files.saveSnapshot(fileKey, save)).toEqual({ adopted: true, seq: 3 })
  await store.shutdown()
  expect(layers(await (await open(workspaceDir)).files.open(fileKey))).toEqual(['a', 'b', 'c'])
})

test('reads the journal of an earlier version with the schema it was written with', async () => {
  const { workspaceDir, workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const editor = await edit(files, fileKey)
  await editor.draw('1')
  await store.shutdown()
  const { binary, codec, sha1 } = earlierSchema()
  // The workspace keeps schemas under their hash, which is how the hash in the journal's header
  // leads to this one.
  await writeFile(join(workspaceDir, 'schemas', `${sha1}.kiwi`), binary)
  const guid = { sessionID: editor.sessionID, localID: 1 }
  const path = join(workspaceDir, 'files', fileKey, 'journal-000000000002.log')
  // The first change has no phase and renames the existing layer 1, and the second creates a
  // layer. Both names are readable only with the earlier schema, so the result shows which one was
  // used.
  const changes: NodeChange[] = [
    { guid, name: 'renamed long ago' },
    { guid: { ...guid, localID: 2 }, phase: 'CREATED', type: 'RECTANGLE', name: 'old' },
  ]
  await writeFile(path, earlierJournal(codec, sha1, 2, changes))
  const again = await open(workspaceDir)
  expect(layers(await again.files.open(fileKey))).toEqual(['renamed long ago', 'old'])
  const late = await edit(again.files, fileKey)
  await late.draw('new')
  // Creating a version must work with the mixed history as well, where changes in the earlier
  // schema are followed by one in the current schema.
  await again.files.createVersion(fileKey, {})
  expect(layers(await again.files.open(fileKey))).toEqual(['renamed long ago', 'old', 'new'])
})

/** Creates a file whose snapshot was written by an earlier version of the application. */
async function earlierFile(field: string) {
  const { workspaceDir, workspace, files, store } = await open()
  const { fileKey } = await workspace.createFile({})
  const document = decodeMessage((await files.open(fileKey)).snapshot)
  await store.shutdown()
  const { binary, codec, sha1 } = earlierSchema(field)
  // Adds a layer whose text is stored in the given field. With "nickname", the current schema
  // doesn't know that field, so encoding the document anew would lose the text.
  document.nodeChanges!.push({
    guid: { sessionID: 9, localID: 1 },
    phase: 'CREATED',
    type: 'RECTANGLE',
    [field]: 'old',
  })
  const dir = join(workspaceDir, 'files', fileKey)
  const state = JSON.parse(await readFile(join(dir, 'store.json'), 'utf8'))
  const path = join(dir, state.head.snapshot)
  const bytes = encodeOwnCanvas(binary, codec.encode('Message', document), 1, {
    deflateRaw: deflateRawSync,
    inflateRaw: inflateRawSync,
  })
  // The state records the hash of its snapshot, so it has to be brought in line with the new
  // bytes. Otherwise they wouldn't match the record.
  state.head.sha1 = sha1Of(bytes)
  await writeFile(path, bytes)
  await writeFile(join(dir, 'store.json'), JSON.stringify(state))
  return { workspaceDir, fileKey, dir, path, codec, sha1 }
}

test.each([
  ['is written anew soon after it was opened', 'name', true],
  ['stays as it is while it holds what this build would lose', 'nickname', false],
])('a snapshot of another build %s', async (_, field, rewritten) => {
  const { workspaceDir, fileKey, path } = await earlierFile(field)
  const again = await open(workspaceDir)
  // Opening the file for editing is what may start the rewriting. The layers are remembered as
  // they look now, because with "nickname" the layer has no name that this build can read.
  const before = layers(await again.files.open(fileKey, { mode: 'edit' }))
  // creating a version waits until the running compaction has finished
  await again.files.createVersion(fileKey, {})
  await again.store.shutdown()
  // The first row must end with a snapshot in the current schema, the second with the earlier one
  // untouched. In both cases the file has to look the same as before.
  expect((await readPackedSnapshot(path)).hasCurrentSchema).toBe(rewritten)
  expect(layers(await (await open(workspaceDir)).files.open(fileKey))).toEqual(before)
})

test('reads the journal of a file from another workspace with the schema in its snapshot', async () => {
  const { workspaceDir, fileKey, dir, codec, sha1 } = await earlierFile('name')
  const late: NodeChange = { guid: { sessionID: 9, localID: 2 }, phase: 'CREATED', type: 'RECTANGLE' }
  // The earlier schema was never put into the folder `schemas` of this workspace. It exists only
  // inside the snapshot, and the journal's header refers to it by hash.
  await writeFile(join(dir, 'journal-000000000001.log'), earlierJournal(codec, sha1, 1, [late]))
  const { files } = await open(workspaceDir)
  // One rectangle comes from the snapshot and one from the journal. The second has no name, so
  // they are counted instead of compared.
  expect(layers(await files.open(fileKey, { mode: 'edit' }))).toHaveLength(2)
  await files.createVersion(fileKey, {})
})

test('reads damaged workspace records from their backups, and keeps those without a backup', async () => {
  const first = await open()
  const { workspaceDir, workspace } = first
  const work = await workspace.createFolder({ name: 'Work' })
  const file = await workspace.createFile({ name: 'Plan', folderId: work.id })
  // This second save leaves the previous record, with the name "Work", as the backup. The file is
  // renamed for the same reason.
  await workspace.updateFolder(work.id, { name: 'Works' })
  await workspace.renameFile(file.fileKey, 'Plans')
  await expect(workspace.createFile({ name: 'x'.repeat(513) })).rejects.toThrow('at most 512 characters')
  await workspace.setStarred({ fileKey: file.fileKey }, true)
  await first.store.shutdown()

  const paths = await readdir(workspaceDir, { recursive: true })
  // Takes the first path that ends with the name, which is unambiguous as long as the workspace
  // has a single file and a single folder.
  const pathOf = (name: string) => join(workspaceDir, paths.find((path) => path.endsWith(name))!)
  await writeFile(pathOf(`${work.id}.json`), '{"id":')
  await writeFile(pathOf('meta.json'), '')
  await writeFile(pathOf('prefs.json'), 'prefs')
  // The folder and the file keep their backups, but the preferences lose theirs, so they can't be
  // restored and must be set aside instead.
  await rm(`${pathOf('prefs.json')}.bak`, { force: true })

  const again = await open(workspaceDir)
  // The backup is one save older than the damaged record, so the folder is called "Work" again and
  // not "Works".
  expect(await again.workspace.listFolders()).toMatchObject([{ id: work.id, name: 'Work' }])
  const listed = await again.workspace.listFiles({ in: 'folder', folderId: work.id })
  expect(listed.map(({ fileKey }) => fileKey)).toEqual([file.fileKey])
  expect(await readFile(`${pathOf('prefs.json')}.damaged`, 'utf8')).toBe('prefs')
})

test('deletes incomplete files at the next start, and rebuilds a lost record', async () => {
  const { store, workspace, workspaceDir } = await open()
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  // an import that was interrupted before the workspace had a record of its file
  await store.documents.files.create('unfinished0123456789ab', newDocumentMessage())
  const folder = newFolder()
  await cp(workspaceDir, folder, { recursive: true, filter: (path) => !path.endsWith('.lock') })
  // Removes the record together with its backup, so that it has to be rebuilt from what else the
  // workspace holds.
  await rm(join(folder, 'files', fileKey, 'meta.json'))
  await rm(join(folder, 'files', fileKey, 'meta.json.bak'), { force: true })
  const again = await open(folder)
  // Of the two files, only the complete one may remain, both in the list and on disk. Losing its
  // record must not make it look like the interrupted import.
  expect([...again.store.ws.files.keys()]).toEqual([fileKey])
  expect(await readdir(join(folder, 'files'))).toEqual([fileKey])
})
