/*
 * Tests branches against real stores in a temporary folder, mainly for what is left on disk after
 * an interruption. The usual path is to create a main file and a branch, write changes into their
 * journals, run a branch operation, shut the store down and open the same subfolder again, which
 * stands for a restart. Kills are imitated by replacing methods of the branch service's host with
 * ones that fail. Two tests need no store and check `selectVersionsToKeep` alone.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { createRestoreMessage, type NodeTable } from '../../shared/document/index.ts'
import { encodeMessage, type GuidText, type NodeChange, parseGuid } from '../../shared/schema/index.ts'
import { LocalStore } from '../root.ts'
import { createVersionRecord, selectVersionsToKeep } from '../versions.ts'
import type { BranchHost } from './host.ts'

const folder = mkdtempSync(join(tmpdir(), 'branches-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * The name picks a subfolder. Opening the same name a second time therefore loads what the earlier
 * store left on disk.
 */
const open = (name: string) =>
  LocalStore.open({ workspaceDir: join(folder, name), gcDelayMs: null, log: () => {} })

const FRAME = parseGuid('5:1')
/**
 * Writes to the journal directly, so a test can change a file without opening an editing session
 * for it.
 */
const edit = (store: LocalStore, fileKey: string, ...nodeChanges: NodeChange[]) =>
  store.documents.journal.appendStoreChange(
    fileKey,
    encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges }),
    { kind: 'remote' },
  )
const nameIn = async (store: LocalStore, fileKey: string) =>
  (await store.documents.snapshots.readCurrentTable(fileKey)).table.get('5:1')?.name

/** Creates a main file with a frame, and a branch in which the frame has another name. */
async function parted(name: string) {
  const store = await open(name)
  const { fileKey: main } = await store.api({}).workspace.createFile({ name: 'Main' })
  const parentIndex = { guid: parseGuid('0:1'), position: 'a' }
  // The frame is created before the branch, so the branch starts with the name "Old" too. The
  // rename below is then a change made in the branch alone.
  await edit(store, main, { guid: FRAME, phase: 'CREATED', type: 'FRAME', name: 'Old', parentIndex })
  const { branchFileKey: branch } = await store.branches.create(main, 'Try')
  await edit(store, branch, { guid: FRAME, name: 'New' })
  return { store, main, branch }
}

/** Makes the given write and all later ones fail, as if the process had been killed there. */
function dyingAt({ branches }: LocalStore, step: number) {
  // The host is private in the type, hence the casts. The methods must be replaced on this very
  // object, because it is the one that the branch service calls.
  const host = (branches as unknown as { host: BranchHost }).host as unknown as Record<string, unknown>
  const writes = [
    'addVersion',
    'appendSystem',
    'saveRecord',
    'patchMeta',
    'writeBase',
    'writeBaseFromVersion',
  ]
  // Counts down over the calls of all wrapped methods together. With step 3, the first two calls
  // go through (3 to 2, 2 to 1) and the third reaches 0 and fails. The count stays at or below 0
  // after that, so later writes fail as well.
  let left = step
  for (const name of [...writes, 'createBranchFile', 'reserveSessionBlock', 'deleteBranchFile']) {
    // The original method is called without its object. This works because the methods of the host
    // in disk.ts don't use `this`.
    const write = host[name] as (...args: unknown[]) => Promise<unknown>
    host[name] = async (...args: unknown[]) => {
      if (--left <= 0) throw new Error('killed')
      return write(...args)
    }
  }
}

/**
 * Turns success or failure into a boolean, so that an expected "killed" error doesn't fail the
 * test.
 */
const ended = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )

it('is either merged or unchanged after a kill at any step of a merge, and can undo it after a restart', async () => {
  const outcomes = new Set<string>()
  // Step 1 fails the first write, and each round lets one more through. The loop ends with the
  // first merge that finishes, so the number of writes in a merge needn't be known here.
  for (let step = 1, done = false; !done; step++) {
    const name = `merge-${step}`
    const { store, main, branch } = await parted(name)
    const { previewId } = await store.branches.preview(branch, 'merge')
    // Comes after the preview, so that only the writes of the merge itself are counted.
    dyingAt(store, step)
    done = await ended(store.branches.merge(branch, { previewId }))
    await store.shutdown()

    const again = await open(name)
    // The document decides what is expected: the main file has the branch's name for the frame
    // only if the merge reached it. The branch's status must then agree.
    const isMerged = (await nameIn(again, main)) === 'New'
    const { status, preMergeVersionId } = await again.branches.get(branch)
    expect(status, `step ${step}`).toBe(isMerged ? 'merged' : 'active')
    if (isMerged) {
      // Opening the version proves that the state from before the merge was really saved, and not
      // just noted in the branch's record.
      await again.documents.versions.open(main, preMergeVersionId!)
      expect((await again.branches.undoMerge(branch)).status).toBe('active')
    }
    outcomes.add(status)
    await again.shutdown()
  }
  // Both results must have occurred. Otherwise the loop could pass without having tested a kill on
  // each side of the point where the merge takes effect.
  expect(outcomes).toEqual(new Set(['active', 'merged']))
}, 60_000)

it('loses nothing when updating or creating a branch is interrupted', async () => {
  for (let step = 1, done = false; !done; step++) {
    const name = `update-${step}`
    const { store, main, branch } = await parted(name)
    // Main changes the opacity and the branch changed the name. These are different fields of one
    // frame, so they can be combined without a conflict.
    await edit(store, main, { guid: FRAME, opacity: 0.5 })
    const { previewId } = await store.branches.preview(branch, 'update')
    dyingAt(store, step)
    done = (await ended(store.branches.applyUpdate(branch, { previewId }))) && step > 1
    // The countdown isn't reset after the update. If a write was already refused there, the
    // wrapped writes that this call makes are refused too.
    const made = await ended(store.branches.create(main, 'Other'))
    await store.shutdown()

    const again = await open(name)
    const listed = await again.branches.list(main, 'active')
    // The branch from `parted` must still be listed, and "Other" counts only if its creation
    // finished.
    expect(listed.length, `step ${step}`).toBe(made ? 2 : 1)
    // Looks at the workspace's own records, to find a half-made branch that is marked as a branch
    // but missing from the list.
    const hidden = [...again.ws.files.values()].filter((file) => file.branch)
    expect(hidden.length, `step ${step}`).toBe(listed.length)
    const next = await again.branches.preview(branch, 'merge')
    expect(next.conflicts, `step ${step}`).toEqual([])
    await again.branches.merge(branch, { previewId: next.previewId })
    const { table } = await again.documents.snapshots.readCurrentTable(main)
    // Both changes must arrive in the main file, whether the interrupted update was applied or
    // not.
    expect(table.get('5:1')).toMatchObject({ name: 'New', opacity: 0.5 })
    await again.shutdown()
  }
}, 60_000)

it('turns a branch into a separate file, even if the process ended right after its main file was deleted', async () => {
  const { store, main, branch } = await parted('deleted')
  const { host } = store.branches as unknown as { host: BranchHost }
  // Deleting the main file would normally turn the branch into a separate file. Making that step
  // fail leaves the work for the next start.
  host.turnIntoSeparateFile = () => Promise.reject(new Error('killed'))
  const { workspace } = store.api({})
  await workspace.trash({ files: [main] })
  await workspace.deleteForever({ files: [main] })
  await store.shutdown()

  const again = await open('deleted')
  // Polls because the conversion may still be running when `open` has returned.
  await expect.poll(() => again.ws.files.get(branch)?.branch).toBeNull()
  expect((await again.api({}).files.open(branch, { mode: 'edit' })).sessionID).toBeGreaterThan(0)
  expect(await nameIn(again, branch)).toBe('New')
  await again.shutdown()
})

it('keeps a branch with its main file, even if the folder where it was created is deleted', async () => {
  const store = await open('moved')
  const { workspace, files, branches } = store.api({})
  const [old, other] = await Promise.all(['Old', 'Other'].map((name) => workspace.createFolder({ name })))
  const { fileKey: main } = await workspace.createFile({ name: 'Main', folderId: old!.id })
  const { branchFileKey: branch } = await branches.create(main, 'Try')
  const { branchFileKey: second } = await branches.create(main, 'Second')
  const opens = (fileKey: string) => files.open(fileKey, { mode: 'edit' })

  // The main file leaves the folder in which the branch was created. The branch has to follow it,
  // so putting the old folder in Trash mustn't affect the branch, while trashing the new one must.
  await workspace.moveFiles([main], other!.id)
  await workspace.trash({ folders: [old!.id] })
  const { sessionID } = await opens(branch)
  await files.close(branch, sessionID)
  await workspace.trash({ folders: [other!.id] })
  await expect(opens(branch)).rejects.toMatchObject({ code: 'trashed' })
  await workspace.restore({ folders: [other!.id] })

  // without its main file, the branch is a separate file, which was never in Trash
  await workspace.trash({ files: [main] })
  // The old folder is still in Trash here. Both branches must therefore appear in the drafts, and
  // emptying Trash mustn't take them along.
  await workspace.deleteForever({ files: [main] })
  await expect.poll(async () => (await workspace.listFiles({ in: 'drafts' })).length).toBe(2)
  await workspace.emptyTrash()
  for (const fileKey of [branch, second]) expect((await opens(fileKey)).sessionID).toBeGreaterThan(0)
  await store.shutdown()
})

it('leaves nothing behind when a branch can’t be created', async () => {
  const store = await open('refused')
  const { workspace, files, branches } = store.api({})
  const { fileKey } = await workspace.createFile({ name: 'Main' })
  const { host } = store.branches as unknown as { host: BranchHost }
  // Fails late enough that earlier steps have something to clean up: neither a version in the main
  // file nor the new branch file may remain.
  host.writeBaseFromVersion = () => Promise.reject(new Error('refused'))
  await expect(branches.create(fileKey, 'Try')).rejects.toThrow('refused')
  expect(await files.listVersions(fileKey)).toEqual([])
  expect([...store.ws.files.keys()]).toEqual([fileKey])
  await store.shutdown()
})

/** Restores a version of a file as an editor does. Returns functions that undo and redo this. */
async function restored(store: LocalStore, fileKey: string, versionId: string) {
  const { files } = store.api({})
  const { sessionID } = await files.open(fileKey, { mode: 'edit' })
  const table = () => store.documents.snapshots.readCurrentTable(fileKey).then((head) => head.table)
  let batchSeq = 0
  const write = async (kind: 'restore' | 'undo' | 'redo', message: Uint8Array) => {
    await files.append(fileKey, { sessionID, batchSeq: ++batchSeq, kind, message, wallClock: 0 })
    // wait until the branch's record matches its document again
    await store.branches.idle()
  }
  // Undo and redo don't replay messages. The tables before and after the restore are remembered,
  // and each turn writes the difference between the current table and one of them. A turn
  // therefore also reverts edits made in between.
  const before = await table()
  await write('restore', await files.restoreDiff(fileKey, versionId))
  const after = await table()
  const turn = async (kind: 'undo' | 'redo', to: NodeTable) =>
    write(kind, encodeMessage(createRestoreMessage(await table(), to)))
  return { undo: () => turn('undo', before), redo: () => turn('redo', after) }
}

/**
 * Uses the id as name and position too, so that nodes with different ids also differ in both.
 */
const added = (guid: GuidText): NodeChange => ({
  guid: parseGuid(guid),
  phase: 'CREATED',
  type: 'FRAME',
  name: guid,
  parentIndex: { guid: parseGuid('0:1'), position: guid },
})
/**
 * Leaves out keys that start with 0, such as the parent "0:1", and sorts the rest so that the
 * order of the table doesn't matter.
 */
const holdsOf = async (store: LocalStore, fileKey: string) =>
  [...(await store.documents.snapshots.readCurrentTable(fileKey)).table.nodes.keys()]
    .filter((key) => key[0] !== '0')
    .sort()
const merge = async (store: LocalStore, branch: string) => {
  const { previewId, conflicts } = await store.branches.preview(branch, 'merge')
  expect(conflicts).toEqual([])
  return store.branches.merge(branch, { previewId })
}

it('restoring a version from before an update doesn’t delete the update’s layers from the main file', async () => {
  const { store, main, branch } = await parted('back')
  await edit(store, main, added('5:2'), added('5:3'))
  const { previewId } = await store.branches.preview(branch, 'update')
  await store.branches.applyUpdate(branch, { previewId })
  const versions = await store.documents.versions.list(branch)
  // The autosave holds the branch as it was before the update. The check below confirms this,
  // since restoring it leaves only 5:1.
  const old = versions.find(({ kind }) => kind === 'autosave')!
  const step = await restored(store, branch, old.id)
  expect(await holdsOf(store, branch)).toEqual(['5:1'])
  // The branch lacks the update's layers again, so the main file must count as changed, as it did
  // before the update.
  expect(await store.branches.mainStatus(branch)).toMatchObject({ changed: true })
  // The rename is the only change to merge. If the missing layers 5:2 and 5:3 counted as deleted
  // in the branch, there would be further chunks with the phase "removed".
  expect((await store.branches.preview(branch, 'merge')).chunks.map(({ phase }) => phase)).toEqual([null])

  await step.undo()
  expect(await store.branches.mainStatus(branch)).toMatchObject({ changed: false })
  // from now on, deleting this layer is a change made in the branch
  await edit(store, branch, { guid: parseGuid('5:3'), phase: 'REMOVED' })
  const { chunks } = await store.branches.preview(branch, 'merge')
  expect(chunks.map(({ displayNode, phase }) => [displayNode, phase])).toContainEqual(['5:3', 'removed'])

  await edit(store, branch, added('5:3'))
  // Takes the branch back to the restored content without 5:2 and 5:3. The restart that follows
  // shows that the meaning of this step was saved and isn't just held in memory.
  await step.redo()
  await store.shutdown()
  const again = await open('back')
  await merge(again, branch)
  expect(await holdsOf(again, main)).toEqual(['5:1', '5:2', '5:3'])
  await again.shutdown()
}, 30_000)

it('undoing a merge also undoes later merges, and undoing that marks all as merged again', async () => {
  const { store, main, branch } = await parted('undone')
  const { branchFileKey: other } = await store.branches.create(main, 'Other')
  await edit(store, other, added('5:2'))
  const { branch: first } = await merge(store, branch)
  await merge(store, other)
  const statuses = () =>
    Promise.all([branch, other].map(async (each) => (await store.branches.get(each)).status))
  // The version is from before the first merge, so restoring it takes the second merge out of the
  // document as well.
  const step = await restored(store, main, first.preMergeVersionId!)
  await store.branches.undoMerge(branch)
  expect(await statuses()).toEqual(['active', 'active'])
  await step.undo()
  expect(await statuses()).toEqual(['merged', 'merged'])
  // The branch must get its earlier merge back, with the same version id, and not be recorded as a
  // new merge.
  expect((await store.branches.get(branch)).mergeVersionId).toBe(first.mergeVersionId)
  await step.redo()
  expect(await statuses()).toEqual(['active', 'active'])
  await merge(store, other)
  // Only "Other" was merged again. Its layer 5:2 is back, while the frame keeps the name "Old"
  // because the first branch is still undone.
  expect([await holdsOf(store, main), await nameIn(store, main)]).toEqual([['5:1', '5:2'], 'Old'])
  await store.shutdown()
}, 30_000)

it('finishes or cancels undoing a merge that was interrupted by a kill', async () => {
  for (const isRestored of [false, true]) {
    const name = `undo-${isRestored}`
    const { store, main, branch } = await parted(name)
    const { branchFileKey: other } = await store.branches.create(main, 'Other')
    await edit(store, other, added('5:2'))
    const { branch: first } = await merge(store, branch)
    await merge(store, other)
    // Only begins the undo. Whether the main file's document is restored before the shutdown
    // decides the outcome after the restart: undone if it was, still merged if it wasn't.
    await store.branches.undoMerge(branch, 'begin')
    if (isRestored) await restored(store, main, first.preMergeVersionId!)
    await store.shutdown()

    const again = await open(name)
    await again.branches.idle()
    const statuses = [branch, other].map(async (each) => (await again.branches.get(each)).status)
    expect(await Promise.all(statuses)).toEqual(isRestored ? ['active', 'active'] : ['merged', 'merged'])
    await again.shutdown()
  }
}, 30_000)

it('never deletes the autosave from before a merge', () => {
  const DAY = 86_400_000
  const autosave = (id: string, createdAt: number, isKept?: true) => ({
    ...createVersionRecord({ kind: 'autosave' }, { now: createdAt, seq: 1, sizeBytes: 0, blobRefs: [] }),
    id,
    isKept,
  })
  // The three autosaves are two milliseconds apart at most and about 31 days old, so their age
  // hardly differs. The mark `isKept` is what sets the second one apart from the first, which is
  // dropped.
  const all = [autosave('first', 1), autosave('before the merge', 2, true), autosave('last', 3)]
  expect(selectVersionsToKeep(all, 31 * DAY).drop.map(({ id }) => id)).toEqual(['first'])
})

it('lists versions in the order of their creation, even if the clock was a day ahead for a while', async () => {
  const DAY = 86_400_000
  const made = (id: string, seq: number, now: number) => ({
    ...createVersionRecord({ kind: 'named' }, { now, seq, sizeBytes: 0, blobRefs: [] }),
    id,
  })
  // By time, "ahead" (day 101) would come before "right again" (day 100). The expected order
  // follows `seq` instead: 9, 5, 2.
  const all = [made('right again', 9, 100 * DAY), made('ahead', 5, 101 * DAY), made('before', 2, 99 * DAY)]
  expect(selectVersionsToKeep(all, 100 * DAY).keep.map(({ id }) => id)).toEqual([
    'right again',
    'ahead',
    'before',
  ])
})

it('gives branches session numbers that the main file never uses, even if its state is lost', async () => {
  const { store, main, branch } = await parted('numbers')
  const owner = {}
  const { files } = store.api(owner)
  const own = await files.open(branch, { mode: 'edit' })
  await store.shutdown()
  // Removes the main file's saved state, so the store can't read there which session numbers were
  // given to the branch.
  rmSync(join(folder, 'numbers', 'files', main, 'store.json'))
  const again = await open('numbers')
  const other = await again.api(owner).files.open(main, { mode: 'edit' })
  // A number just above the branch's own isn't enough. The main file has to continue more than 200
  // beyond it.
  expect(other.sessionID).toBeGreaterThan(own.sessionID + 200)
  await again.shutdown()
})
