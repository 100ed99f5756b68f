/*
 * Tests the store's calls end to end: a store in a new temporary directory is connected to the
 * cloud, and files are made and used through `store.api`. Where an answer of the service matters,
 * the test replaces a method of the cloud or of its client, so the answer is fixed and can come at
 * a chosen moment. Some tests write the store's own JSON files directly to set up a state on disk.
 * Each test shuts its store down before it removes the directory.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { encodeMessage } from '../../shared/schema/index.ts'
import { LocalStore } from '../root.ts'
import { connectCloud } from './connect.ts'

test('emptying the trash skips files that were trashed or restored during the request', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { drafts } = await connectCloud(store)
  const { workspace } = store.api({})
  const make = async (name: string) => (await workspace.createFile({ name })).fileKey
  const [old, back, late] = [await make('Old'), await make('Back'), await make('Late')]
  await workspace.trash({ files: [old, back] })
  // Runs in the middle of `emptyTrash`, so Back leaves the trash and Late enters it after the
  // emptying has begun.
  drafts.deleteAtService = async () => {
    await workspace.restore({ files: [back] })
    await workspace.trash({ files: [late] })
    return new Map()
  }
  await workspace.emptyTrash()
  // Only Old was in the trash both before and after the request, so it alone is gone.
  expect([...store.ws.files.keys()].sort()).toEqual([back, late].sort())
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})

test('shared files stay shared when the list of them is damaged', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const start = async () => {
    const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
    return { store, links: (await connectCloud(store)).links }
  }
  const { store, links } = await start()
  const { fileKey } = await store.api({}).workspace.createFile({ name: 'Plan' })
  // The two numbers differ from each other and from 0, so a record that was made anew or mixed
  // them up would fail the check below.
  await links.link(fileKey, { key: 'k'.repeat(22), role: 'editor', since: 3, acked: 2 })
  await links.saveLinks()
  await store.shutdown()

  // The text breaks off inside a string, so it can't be parsed as JSON.
  writeFileSync(join(workspaceDir, 'multiplayer.json'), '{ "links": { "')
  // The second store shares nothing with the first but the directory, so the link has to come from
  // what is on disk.
  const again = await start()
  expect(again.links.record(fileKey)).toMatchObject({ since: 3, acked: 2 })
  await again.store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})

test('a shared file tells when it opens that the user can only view it', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { links } = await connectCloud(store)
  const { workspace, files } = store.api({})
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  const said = [(await files.open(fileKey)).viewOnly]
  // Linking the same file again changes its role, and the next `open` has to follow it.
  for (const role of ['viewer', 'editor'] as const) {
    await links.link(fileKey, { key: 'k'.repeat(22), role, since: 0, acked: 0 })
    said.push((await files.open(fileKey)).viewOnly)
  }
  // Without a link and as an editor the field is missing, not false.
  expect(said).toEqual([undefined, true, undefined])
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})

test('a request of an external program is answered correctly although its page closes', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { renderers } = await connectCloud(store)
  const page = {}
  const { workspace, files } = store.api(page)
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  const { sessionID } = await files.open(fileKey, { mode: 'edit' })
  const heard: unknown[] = []
  // The list gets the promise itself, not its result, as the change isn't stored yet at this
  // point.
  renderers.trackRequestedChange = (file, owner, saved) => void heard.push(file, owner === page, saved)
  const message = encodeMessage({
    type: 'NODE_CHANGES',
    nodeChanges: [{ guid: { sessionID: 0, localID: 1 } }],
  })
  const batch = { sessionID, batchSeq: 1, kind: 'edit', message, wallClock: 0 } as const
  const { seq } = await files.append(fileKey, batch)
  // Waits for the promise in the list. It must resolve to the same `seq` that the page got, and
  // the owner must be the very object given to `store.api`.
  expect(await Promise.all(heard)).toMatchObject([fileKey, true, { seq }])
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})

test("a file's details include its previews, with images that only these use", async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  await connectCloud(store)
  const { workspace, files } = store.api({})
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  // No node of the file uses this blob, so its 7 bytes can only be counted through the previews.
  const { sha1 } = await store.blobs.put(new Uint8Array(7))
  const preview = { fileKey, updatedAt: 5, blobRefs: [sha1] }
  // Two previews of the file share one blob, and the third belongs to another file.
  const records = [
    { ...preview, previewId: 'a' },
    { ...preview, previewId: 'b' },
    { ...preview, previewId: 'c', fileKey: 'other' },
  ]
  writeFileSync(join(workspaceDir, 'previews.json'), JSON.stringify(records))
  const { storage, activity } = await files.details(fileKey)
  // The shared blob counts once, so 2 previews take 7 bytes and not 14.
  expect(storage).toContainEqual({ kind: 'previews', bytes: 7, count: 2 })
  // Each of the file's two previews adds an entry at its `updatedAt`.
  expect(activity.filter(({ kind }) => kind === 'preview').map(({ at }) => at)).toEqual([5, 5])
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})

test('a branch of an organisation’s file is offered the libraries of its main file', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { links } = await connectCloud(store)
  const { workspace, branches, libraries } = store.api({})
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  const { branchFileKey } = await branches.create(fileKey, 'Try')
  // The main file belongs to no organisation yet, so there is nothing to offer.
  expect(await libraries.listAvailable(branchFileKey)).toEqual([])
  // Only the main file gets a space. The branch has to find the key `room` through it.
  await store.ws.setFileSpace(fileKey, { orgId: 'studio', key: 'room', teamId: 't', projectId: 'p' })
  const icons = { libraryFileKey: 'icons' }
  // Calls with a query get the list of libraries, which is empty unless they ask for `room`. Calls
  // without one get the enabled libraries.
  links.client.call = (async (_: string, { query }: { query?: { file: string } }) =>
    query ? { libraries: query.file === 'room' ? [icons] : [] } : { enabled: ['icons'] }) as never
  expect(await libraries.listAvailable(branchFileKey)).toEqual([icons])
  expect((await workspace.getFile(branchFileKey)).enabledLibraries).toEqual(['icons'])
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})

test('versions from before a file was shared are listed as its oldest, even if the clock was a day ahead', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  // 86,400,000 ms is one day, so Draft gets a time that is later than that of the shared version.
  const clock = { now: () => Date.now() + 86_400_000 }
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {}, clock })
  const { links } = await connectCloud(store)
  const { workspace, files } = store.api({})
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  const { seq: acked } = await files.createVersion(fileKey, { title: 'Draft' })
  // `acked` is the `seq` of Draft, which puts that version before the sharing.
  await links.link(fileKey, { key: 'k'.repeat(22), role: 'owner', since: 0, acked })
  // Takes the computer's real time and not the store's clock, as a version from the service would.
  const shared = { title: 'Final', createdAt: Date.now(), seq: 1, editors: [] }
  links.client.call = (async () => ({ versions: [shared] })) as never
  // Newest first. Sorting by time alone would put Draft on top, as its time is a day ahead.
  expect((await files.listVersions(fileKey)).map(({ title }) => title)).toEqual(['Final', 'Draft'])
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})
