/*
 * Plays through the life of a branch against a test cloud, with one or two simulated computers per
 * test that each have their own store. A test draws named layers, signs the computers in, and then
 * compares the layer names that each computer sees. Edits travel between the computers through the
 * cloud in the background, so results that depend on them are polled rather than read once. All
 * tests share one cloud, and each test creates its own users and computers.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

type Computer = Awaited<ReturnType<typeof newComputer>>

let cloud: TestCloud
/**
 * Holds the shutdown function of every computer that was created, so that the cloud can be stopped
 * after its clients.
 */
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  for (const end of ends) await end()
  await cloud.stop()
})

/**
 * Registers the shutdown as soon as the computer exists, so it's cleaned up even if the test fails
 * halfway.
 */
async function computer() {
  const made = await newComputer(cloud.service.origin, { live: true })
  ends.push(made.end)
  return made
}

/** Changes a layer that was drawn on another computer. */
async function change({ api, store }: Computer, fileKey: string, name: string, fields: NodeChange) {
  const { table } = await store.documents.snapshots.readCurrentTable(fileKey)
  // The node's GUID is looked up by name in this computer's own copy. The layer must therefore
  // have arrived here already, or there is nothing to destructure and the test fails.
  const { guid } = [...table.nodes.values()].find((node) => node.name === name)!
  const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
  const message = encodeMessage({
    type: 'NODE_CHANGES',
    sessionID,
    ackID: 0,
    nodeChanges: [{ guid, ...fields }],
  })
  // The session was opened for this one edit, so its batch is number 1. The same session ID must
  // be used in the message, the append and the close.
  await api.files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
  await api.files.close(fileKey, sessionID)
}

it('a branch is created on one computer, edited on both, updated, and merged on the other', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  // The file is created and drawn before anyone signs in, so the test also covers a file that
  // starts without an account.
  const { fileKey: main } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(main, 'Card')
  await here.draw(main, 'Old')
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  await there.api.files.open(there.file('Plan')!.fileKey)
  // `otherMain` is the main file's key on the second computer, as `main` is on the first. Each key
  // is used only with its own computer.
  const otherMain = there.file('Plan')!.fileKey

  const made = await here.api.branches.create(main, 'Try')
  expect(made).toMatchObject({ status: 'active', branchKey: expect.any(String) })
  await here.draw(made.branchFileKey, 'Here')

  // open the branch by its key, as the list of branches does
  expect(await there.cloud.clearCache()).toMatchObject({ files: 0 })
  const [listed] = await there.api.branches.list(otherMain, 'active')
  expect(listed).toMatchObject({ name: 'Try', branchFileKey: '' })
  // The branch key is what the two computers have in common. Opening it returns the file key of
  // this computer's copy, which the later calls on `there` need.
  const branch = await there.copies.open(made.branchKey!)
  await there.api.branches.list(otherMain, 'active')
  expect(await there.api.branches.get(branch)).toMatchObject({ mainFileKey: otherMain, name: 'Try' })
  await there.draw(branch, 'There')
  // Both computers drew on the branch: it started with the main file's Card and Old, then got Here
  // from one and There from the other.
  await expect.poll(() => here.layers(made.branchFileKey)).toEqual(['Card', 'Old', 'Here', 'There'])

  // A user edits the main file, and the first computer updates the branch with these changes.
  await there.draw(otherMain, 'New')
  await change(there, otherMain, 'Old', { phase: 'REMOVED' })
  await expect.poll(() => here.layers(main)).toEqual(['Card', 'New'])
  // the branch can be updated even if the main file's document was removed from this device
  expect(await here.cloud.clearCache()).toMatchObject({ files: 0 })
  expect(here.store.ws.files.get(main)?.cloud?.remote).toBe(true)
  expect(await here.api.branches.list(main, 'active')).toMatchObject([{ name: 'Try' }])
  const update = await here.api.branches.preview(made.branchFileKey, 'update')
  await here.api.branches.applyUpdate(made.branchFileKey, { previewId: update.previewId })
  // The branch had Card, Old, Here and There. The main file lost Old and gained New, so the update
  // leaves Card, Here, New and There. The names are sorted because only the set matters here.
  await expect.poll(async () => (await there.layers(branch)).sort()).toEqual(['Card', 'Here', 'New', 'There'])

  // The merge is refused because the main file was edited after the preview. It succeeds with a new preview.
  const early = await there.api.branches.preview(branch, 'merge')
  // The preview lists only what the branch itself added. New and the removal of Old came from the
  // main file, so they aren't changes to merge.
  expect(early.chunks.map(({ displayName, phase }) => [displayName, phase]).sort()).toEqual([
    ['Here', 'created'],
    ['There', 'created'],
  ])
  await here.draw(main, 'Late')
  await expect(there.api.branches.merge(branch, { previewId: early.previewId })).rejects.toMatchObject({
    code: 'stale',
  })
  const { previewId } = await there.api.branches.preview(branch, 'merge')
  const { version } = await there.api.branches.merge(branch, { previewId, title: 'Spring' })
  expect(version).toMatchObject({ kind: 'merge', title: 'Spring' })
  const all = ['Card', 'Here', 'Late', 'New', 'There']
  for (const [each, fileKey] of [
    [here, main],
    [there, otherMain],
  ] as const)
    await expect.poll(async () => (await each.layers(fileKey)).sort()).toEqual(all)
  // The merge ran on the other computer, so this one has to learn the new status from the cloud.
  await expect.poll(async () => here.store.ws.files.get(made.branchFileKey)?.branch?.status).toBe('merged')
})

it.each([
  'its main file’s local copy was replaced',
  'its main file’s local copy was replaced by an earlier build',
])('a branch can be merged after %s', async (how) => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  const { fileKey: old } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(old, 'Card')
  await here.signIn(await ada.login())
  const { branchFileKey } = await here.api.branches.create(old, 'Try')
  await here.draw(branchFileKey, 'Button')
  here.links.disconnect(old)
  // While `connect` does nothing, drawing can't bring the connection back. The layer stays on this
  // computer, which makes the local copy differ from the cloud's file.
  const joining = vi.spyOn(here.links, 'connect').mockReturnValue()
  await here.draw(old, 'Not sent')
  joining.mockRestore()
  const { key } = here.links.record(old)!
  // Only the second title ends in "build". In that case the record of replaced copies is cleared
  // before the copy is replaced.
  if (how.endsWith('build')) here.branches.replaced = null
  await here.copies.updateOrReplaceCopy(old, 'parted')
  // The cloud key stays the same, but it now leads to a new local file.
  const fresh = here.links.localFileKeyOf(key)!
  expect(fresh).not.toBe(old)
  // The branch must follow its main file to the new copy, or the merge below would have the wrong
  // target.
  await expect.poll(async () => (await here.api.branches.get(branchFileKey)).mainFileKey).toBe(fresh)
  const { previewId } = await here.api.branches.preview(branchFileKey, 'merge')
  await here.api.branches.merge(branchFileKey, { previewId, title: 'Spring' })
  await expect.poll(() => here.layers(fresh)).toEqual(['Card', 'Button'])
  // The replaced copy keeps the layer that was never sent, and doesn't receive the merged Button.
  expect(await here.layers(old)).toEqual(['Card', 'Not sent'])
})

it('restoring a branch to a version before an update removes nothing from its main file', async () => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  const { fileKey: main } = await here.api.workspace.createFile({ name: 'Shop' })
  await here.draw(main, 'Card')
  await here.signIn(await ada.login())
  const { branchFileKey: branch } = await here.api.branches.create(main, 'Old')
  await here.draw(main, 'New')
  const update = await here.api.branches.preview(branch, 'update')
  await here.api.branches.applyUpdate(branch, { previewId: update.previewId })
  await expect.poll(() => here.layers(branch)).toEqual(['Card', 'New'])
  // Applying an update first stores the branch as an autosave version. That version has Card but
  // not New.
  const old = (await here.api.files.listVersions(branch)).find(({ kind }) => kind === 'autosave')!
  const { sessionID } = await here.api.files.open(branch, { mode: 'edit' })
  const message = await here.api.files.restoreDiff(branch, old.id)
  await here.api.files.append(branch, { sessionID, batchSeq: 1, kind: 'restore', message })
  await here.api.files.close(branch, sessionID)
  expect(await here.layers(branch)).toEqual(['Card'])
  const { previewId, chunks } = await here.api.branches.preview(branch, 'merge')
  // The branch no longer has New, but this must not count as a deletion: New came from the main
  // file, not from the branch.
  expect(chunks).toEqual([])
  await here.api.branches.merge(branch, { previewId })
  expect(await here.layers(main)).toEqual(['Card', 'New'])
})

it('recognises a branch that is opened by its link, and reports that its main file is in the trash', async () => {
  const [here, there, ada, bob] = [
    await computer(),
    await computer(),
    await createTestUser(cloud),
    await createTestUser(cloud),
  ]
  await here.signIn(await ada.login())
  await there.signIn(await bob.login())
  const { fileKey: main } = await here.api.workspace.createFile({ name: 'Menu' })
  await here.draw(main, 'Card')
  await here.drafts.sync()
  // The members request needs the file's cloud key, which exists only once the draft was uploaded.
  await expect.poll(() => here.links.record(main)?.key).toBeDefined()
  const { key } = here.links.record(main)!
  await here.links.client.call('POST /files/:key/members', {
    params: { key },
    body: { email: bob.email, role: 'editor' },
  })
  const { branchKey, branchFileKey } = await here.api.branches.create(main, 'Try')
  await here.api.branches.requestReview(branchFileKey, { reviewerIds: [bob.id] })

  const heard: unknown[] = []
  // The listener is added before the branch is opened, because the event is sent while opening it.
  there.store.branches.onEvent((event) => heard.push(event))
  const { fileKey: copy } = await there.multiplayer.openShared(branchKey!, undefined, undefined, {})
  await expect.poll(() => there.store.ws.files.get(copy)?.branch).toMatchObject({ name: 'Try' })
  expect(heard).toContainEqual({
    type: 'branch.updated',
    branch: expect.objectContaining({ branchFileKey: copy, review: expect.objectContaining({}) }),
  })
  // Bob was made an editor of the main file only, and this also lets him preview the branch's
  // merge.
  const { previewId } = await there.api.branches.preview(copy, 'merge')
  expect(previewId).toBeDefined()

  await here.api.workspace.trash({ files: [main] })
  const told = async () => (await there.multiplayer.fileState(copy)).mainTrashed
  await expect.poll(told).toBe(true)
  await here.api.workspace.restore({ files: [main] })
  // After the restore, the field is absent rather than false.
  await expect.poll(told).toBeUndefined()
})
