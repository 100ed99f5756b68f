import { cp, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { translation } from '../../src/shared/geometry/matrix.ts'
import { encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import type { FileQuery } from '../../src/shared/store/index.ts'
import { createTestDevice } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { createTestOrganisation } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

// Tests with data folders that are restored from a backup, although users have continued to work since.

let cloud: TestCloud
let scratch: string
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  scratch = await mkdtemp(join(tmpdir(), 'mirelo-backups-'))
})
afterAll(async () => {
  for (const end of ends.toReversed()) await end()
  await cloud.stop()
  await rm(scratch, { recursive: true, force: true })
})

type Computer = Awaited<ReturnType<typeof createTestDevice>>

async function start(folder?: string): Promise<Computer> {
  const made = await createTestDevice(cloud.service.origin, { live: true, folder })
  ends.push(() => made.end().catch(() => {}))
  return made
}

let copies = 0
async function copyOf(folder: string): Promise<string> {
  const copy = join(scratch, `${++copies}`)
  await cp(folder, copy, { recursive: true, preserveTimestamps: true })
  return copy
}

const inStep = ({ links }: Computer, fileKey: string) =>
  expect
    .poll(() => ({ ...links.connectionOf(fileKey), pending: links.connectionOf(fileKey)?.pendingCount }))
    .toMatchObject({ connection: 'live', pending: 0 })

async function change({ api }: Computer, fileKey: string, ...nodeChanges: NodeChange[]) {
  const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
  const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges })
  await api.files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
  await api.files.close(fileKey, sessionID)
}

async function layer({ store }: Computer, fileKey: string, name: string): Promise<NodeChange | undefined> {
  const { table } = await store.documents.snapshots.readCurrentTable(fileKey)
  return [...table.nodes.values()].find((node) => node.name === name)
}

it('doesn’t send changes twice that were unsent when the backup was made', async () => {
  const ada = await createTestUser(cloud)
  const [here, there] = [await start(), await start()]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  for (const name of ['Moved', 'Deleted']) await here.draw(fileKey, name)
  await here.signIn(await ada.login())
  await inStep(here, fileKey)
  const folder = await here.quit()

  const offline = await start(folder)
  const [moved, deleted] = [await layer(offline, fileKey, 'Moved'), await layer(offline, fileKey, 'Deleted')]
  await change(offline, fileKey, { guid: moved!.guid, transform: translation(100, 0) })
  await change(offline, fileKey, { guid: deleted!.guid, phase: 'REMOVED' })
  await offline.quit()
  const backup = await copyOf(folder)
  const again = await start(folder)
  await again.signIn(await ada.login())
  await inStep(again, fileKey)

  // another device continues to edit the file, and restores the deleted layer
  await there.signIn(await ada.login())
  const theirs = there.file('Plan')!.fileKey
  await change(there, theirs, { guid: moved!.guid, transform: translation(300, 0) })
  await change(there, theirs, { ...deleted!, phase: 'CREATED' })
  await inStep(there, theirs)

  const restored = await start(backup)
  await restored.signIn(await ada.login())
  await inStep(restored, fileKey)
  await restored.draw(fileKey, 'Later')
  await inStep(restored, fileKey)
  for (const [on, key] of [
    [restored, fileKey],
    [again, fileKey],
    [there, theirs],
  ] as const) {
    await expect.poll(() => on.layers(key)).toEqual(['Moved', 'Deleted', 'Later'])
    expect((await layer(on, key, 'Moved'))?.transform).toEqual(translation(300, 0))
  }
})

it.each([
  ['replaces the original folder', true],
  ['is copied over the original folder', false],
])('keeps changes since a backup that %s, and later changes without a connection', async (_, isEmptied) => {
  const ada = await createTestUser(cloud)
  const here = await start()
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.signIn(await ada.login())
  await inStep(here, fileKey)
  const folder = await here.quit()
  const backup = await copyOf(folder)

  const drawn: string[] = []
  const draw = async (on: Computer, names: string[]) => {
    for (const name of names) await on.draw(fileKey, name)
    drawn.push(...names)
  }
  const since = await start(folder)
  await since.signIn(await ada.login())
  await inStep(since, fileKey)
  await draw(since, ['Circle 1', 'Circle 2', 'Circle 3'])
  await inStep(since, fileKey)
  await since.quit()

  // empty the folder, but keep the folder itself
  if (isEmptied) for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true })
  else await new Promise((resolve) => setTimeout(resolve, 1100))
  await cp(backup, folder, { recursive: true, preserveTimestamps: true })
  const restored = await start(folder)
  await draw(restored, ['Text 1', 'Text 2', 'Text 3'])
  await restored.signIn(await ada.login())
  await inStep(restored, fileKey)
  const there = await start()
  await there.signIn(await ada.login())
  const theirs = there.file('Plan')!.fileKey
  await there.api.files.open(theirs, { mode: 'edit' })
  for (const [on, key] of [
    [restored, fileKey],
    [there, theirs],
  ] as const)
    await expect.poll(async () => (await on.layers(key)).sort()).toEqual(drawn.sort())
})

it.each([
  ['with no changes after restoring it', []],
  ['with offline changes after restoring it', ['Text 1', 'Text 2', 'Text 3', 'Text 4', 'Text 5']],
])('keeps everybody’s work if others drew while the backup was made, %s', async (_, own) => {
  const ada = await createTestUser(cloud)
  const [here, there] = [await start(), await start()]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.signIn(await ada.login())
  await inStep(here, fileKey)
  await there.signIn(await ada.login())
  const theirs = there.file('Plan')!.fileKey
  await there.draw(theirs, 'First')
  await inStep(there, theirs)
  await expect.poll(() => here.layers(fileKey)).toEqual(['First'])

  const folder = here.store.documents.store.parts.dirs.root
  const backup = await copyOf(folder)
  const drawn = ['Circle 1', 'Circle 2', 'Circle 3']
  for (const name of drawn) await there.draw(theirs, name)
  await expect.poll(() => here.layers(fileKey)).toEqual(['First', ...drawn])
  await here.quit()
  // The backup reached this file last, after the other device's changes.
  await cp(join(folder, 'multiplayer.json'), join(backup, 'multiplayer.json'))

  const restored = await start(backup)
  for (const name of own) await restored.draw(fileKey, name)
  await restored.signIn(await ada.login())
  const all = async () => {
    const files = await restored.api.workspace.listFiles({ in: 'drafts' })
    const layers = await Promise.all(
      files.map(async (file) => [file.name, (await restored.layers(file.fileKey)).sort()]),
    )
    return Object.fromEntries(layers)
  }
  await expect.poll(all).toEqual({
    Plan: [...drawn, 'First'],
    ...(own.length > 0 && { 'Plan (your copy)': ['First', ...own] }),
  })
})

/** The layers that the file must contain in the end. */
const drawn = ['Circle', 'Next', 'Offline', 'There']

/**
 * Creates the draft "Plan" and backs up its folder. Then calls `since` to do more work, and copies the backup over the
 * folder.
 */
async function withBackupCopiedOver(
  ada: Awaited<ReturnType<typeof createTestUser>>,
  since: (computer: Computer, plan: string) => Promise<string>,
) {
  const here = await start()
  await here.signIn(await ada.login())
  const { fileKey: plan } = await here.api.workspace.createFile({ name: 'Plan' })
  await inStep(here, plan)
  const folder = await here.quit()
  const backup = await copyOf(folder)

  const next = await start(folder)
  await next.signIn(await ada.login())
  const later = await since(next, plan)
  const { key } = next.links.record(later)!
  await next.quit()
  // another device continues to edit the file
  const there = await start()
  await there.signIn(await ada.login())
  const { fileKey: theirs } = await there.api.multiplayer.openShared(key)
  await there.draw(theirs, 'There')
  await inStep(there, theirs)
  await there.quit()

  await new Promise((resolve) => setTimeout(resolve, 1100))
  await cp(backup, folder, { recursive: true, preserveTimestamps: true })
  return { restored: await start(folder), plan, later }
}

it('lists a draft only once that was created after the backup', async () => {
  const ada = await createTestUser(cloud)
  const { restored, later: fileKey } = await withBackupCopiedOver(ada, async (since) => {
    const { fileKey } = await since.api.workspace.createFile({ name: 'Later' })
    await inStep(since, fileKey)
    await since.draw(fileKey, 'Circle')
    await inStep(since, fileKey)
    return fileKey
  })
  await restored.draw(fileKey, 'Offline')
  await restored.signIn(await ada.login())
  await inStep(restored, fileKey)
  await restored.draw(fileKey, 'Next')
  await inStep(restored, fileKey)
  const there = await start()
  await there.signIn(await ada.login())
  for (const on of [restored, there]) {
    const files = await on.api.workspace.listFiles({ in: 'drafts' })
    expect(files.map(({ name }) => name).sort()).toEqual(['Later', 'Plan'])
  }
  const theirs = there.file('Later')!.fileKey
  await there.api.files.open(theirs, { mode: 'edit' })
  await expect.poll(async () => (await there.layers(theirs)).sort()).toEqual(drawn)
})

it('keeps a branch that was created after the backup', async () => {
  const ada = await createTestUser(cloud)
  const {
    restored,
    plan,
    later: branch,
  } = await withBackupCopiedOver(ada, async (since, plan) => {
    await inStep(since, plan)
    const { branchFileKey } = await since.api.branches.create(plan, 'Try')
    await since.draw(branchFileKey, 'Circle')
    await inStep(since, branchFileKey)
    return branchFileKey
  })
  await restored.api.branches.list(plan, 'active')
  await restored.draw(branch, 'Offline')
  await restored.signIn(await ada.login())
  await inStep(restored, branch)
  await restored.draw(branch, 'Next')
  await inStep(restored, branch)
  const there = await start()
  await there.signIn(await ada.login())
  const theirPlan = there.file('Plan')!.fileKey
  await there.api.files.open(theirPlan, { mode: 'view' })
  for (const [on, main] of [
    [restored, plan],
    [there, theirPlan],
  ] as const) {
    const files = await on.api.workspace.listFiles({ in: 'drafts' })
    expect(files.map(({ name }) => name)).toEqual(['Plan'])
    const [listed, ...others] = await on.api.branches.list(main, 'active')
    expect(others).toEqual([])
    const { fileKey } = await on.api.multiplayer.openShared(listed!.branchKey!)
    expect(fileKey === branch).toBe(on === restored)
    await expect.poll(async () => (await on.layers(fileKey)).sort()).toEqual(drawn)
  }
})

it.each([
  ['copied over the original folder', true],
  ['restored on another computer', false],
])('lists a file only once that was uploaded after the backup, which is %s', async (_, isOver) => {
  const ada = await createTestUser(cloud)
  const here = await start()
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'First')
  const folder = await here.quit()
  const backup = await copyOf(folder)

  const since = await start(folder)
  await since.draw(fileKey, 'Before the log-in')
  await since.signIn(await ada.login())
  await inStep(since, fileKey)
  await since.draw(fileKey, 'Behind it')
  await inStep(since, fileKey)
  await since.quit()

  await new Promise((resolve) => setTimeout(resolve, 1100))
  if (isOver) await cp(backup, folder, { recursive: true, preserveTimestamps: true })
  const restored = await start(isOver ? folder : backup)
  await restored.draw(fileKey, 'Offline')
  await restored.signIn(await ada.login())
  await inStep(restored, fileKey)
  const there = await start()
  await there.signIn(await ada.login())
  const theirs = there.file('Plan')!.fileKey
  await there.api.files.open(theirs, { mode: 'edit' })
  for (const [on, key] of [
    [restored, fileKey],
    [there, theirs],
  ] as const) {
    const files = await on.api.workspace.listFiles({ in: 'drafts' })
    expect(files.map(({ name }) => name)).toEqual(['Plan'])
    await expect
      .poll(async () => (await on.layers(key)).sort())
      .toEqual(['Before the log-in', 'Behind it', 'First', 'Offline'])
  }
})

it.each([
  ['a colleague’s file', {}],
  ['a team’s file', { isInTeam: true }],
  ['a colleague’s file after a crash', { hasCrashed: true }],
])(
  'keeps %s connected, and closed to other accounts, after an older backup was copied over the folder',
  async (_, { isInTeam, hasCrashed }: { isInTeam?: boolean; hasCrashed?: boolean }) => {
    const { owner, editor } = cloud.people
    const [ben, ada] = isInTeam
      ? [owner, editor].map((person) => ({ ...person, login: async () => person.token }))
      : [await createTestUser(cloud), await createTestUser(cloud)]
    const eve = await createTestUser(cloud)
    const there = await start()
    await there.signIn(await ben!.login())
    const { projects, workspace, multiplayer } = there.api
    const made = isInTeam
      ? await projects.createFile((await createTestOrganisation(cloud)).project, { name: 'Plan' })
      : await workspace.createFile({ name: 'Plan' })
    const theirs = made.fileKey!
    await inStep(there, theirs)
    if (!isInTeam) await multiplayer.invite(theirs, ada!.email, 'editor')
    const { key } = there.links.record(theirs)!

    const here = await start()
    await here.signIn(await ada!.login())
    const folder = await here.quit()
    const backup = await copyOf(folder)
    const since = await start(folder)
    await since.signIn(await ada!.login())
    const { fileKey } = await since.api.multiplayer.openShared(key)
    await inStep(since, fileKey)
    const link = join(folder, 'files', fileKey, 'link.json')
    const early = await readFile(link)
    await since.draw(fileKey, 'Circle')
    await inStep(since, fileKey)
    since.net.cut()
    await since.draw(fileKey, 'Offline')
    await since.quit()
    // simulate a crash before this file was updated
    if (hasCrashed) await writeFile(link, early)
    await cp(backup, folder, { recursive: true, preserveTimestamps: true })

    const restored = await start(folder)
    const signIn = async ({ id, login }: { id: string; login(): Promise<string> }) => {
      await restored.setSession({ server: cloud.service.origin, token: await login(), userId: id })
      await restored.drafts.sync()
    }
    await signIn(eve)
    expect(await restored.api.workspace.listFiles({ in: 'drafts' })).toEqual([])
    const opening = restored.api.files.open(fileKey, { mode: 'view' })
    await expect(opening).rejects.toMatchObject({ code: 'forbidden' })
    expect((await restored.links.client.call('GET /me/drafts', {})).drafts).toEqual([])

    await signIn(ada!)
    expect(await restored.api.multiplayer.openShared(key)).toEqual({ fileKey })
    await inStep(restored, fileKey)
    await restored.draw(fileKey, 'Next')
    await expect.poll(() => there.layers(theirs)).toEqual(['Circle', 'Offline', 'Next'])
    expect(await restored.layers(fileKey)).toEqual(['Circle', 'Offline', 'Next'])
  },
)

it.each([
  ['a colleague’s file', {}],
  ['a draft', { isOwn: true }],
])(
  'lists %s only once whose local copy was replaced after the backup',
  async (_, { isOwn }: { isOwn?: boolean }) => {
    const [ada, ben] = [await createTestUser(cloud), await createTestUser(cloud)]
    const there = await start()
    await there.signIn(await ben.login())
    const here = await start()
    await here.signIn(await ada.login())
    const [author, guest, guestDevice] = isOwn ? [here, ben, there] : [there, ada, here]
    const { fileKey: original } = await author.api.workspace.createFile({ name: 'Plan' })
    await inStep(author, original)
    await author.api.multiplayer.invite(original, guest.email, 'editor')
    const { key } = author.links.record(original)!
    const { fileKey: invited } = await guestDevice.api.multiplayer.openShared(key)
    const [old, theirs] = isOwn ? [original, invited] : [invited, original]
    await inStep(here, old)
    await here.draw(old, 'First')
    await inStep(here, old)
    await here.api.workspace.setStarred({ fileKey: old }, true)
    await here.api.workspace.recordViewed(old)
    const folder = await here.quit()
    const backup = await copyOf(folder)

    const since = await start(folder)
    await since.signIn(await ada.login())
    await inStep(since, old)
    await since.copies.updateOrReplaceCopy(old, 'parted')
    const fresh = since.links.localFileKeyOf(key)!
    expect(fresh).not.toBe(old)
    const list = async ({ api }: Computer, query: FileQuery) =>
      (await api.workspace.listFiles(query)).map(({ name, fileKey }) => `${name}: ${fileKey}`).sort()
    expect(await list(since, { in: 'starred' })).toEqual([`Plan: ${fresh}`])
    expect(await list(since, { in: 'recents' })).toEqual([`Plan (your copy): ${old}`, `Plan: ${fresh}`])
    await inStep(since, fresh)
    await since.draw(fresh, 'Circle')
    await inStep(since, fresh)
    since.net.cut()
    await since.draw(fresh, 'Offline')
    await since.quit()
    await new Promise((resolve) => setTimeout(resolve, 1100))
    await cp(backup, folder, { recursive: true, preserveTimestamps: true })

    const restored = await start(folder)
    const listed = () => list(restored, { in: 'search', text: 'Plan' })
    // a restored tab may still show the old copy
    await restored.api.workspace.recordViewed(old)
    expect(await listed()).toEqual([`Plan: ${fresh}`])
    for (const section of ['starred', 'recents'] as const)
      expect(await list(restored, { in: section })).toEqual([`Plan: ${fresh}`])
    await restored.draw(old, 'Tab')
    await restored.signIn(await ada.login())
    const all = ['Circle', 'First', 'Offline', 'Tab']
    for (const [on, fileKey] of [
      [restored, fresh],
      [restored, old],
      [there, theirs],
    ] as const)
      await expect.poll(async () => (await on.layers(fileKey)).sort()).toEqual(all)

    await restored.copies.updateOrReplaceCopy(old, 'parted')
    await restored.drafts.sync()
    await expect.poll(listed).toEqual([`Plan (your copy): ${old}`, `Plan: ${fresh}`])
    expect(await restored.layers(old)).toEqual(expect.arrayContaining(['First', 'Tab']))
    expect((await restored.layers(fresh)).sort()).toEqual(all)
  },
)

it('keeps a draft’s star and entry in Recents if the cache is cleared while the draft has two copies', async () => {
  const ada = await createTestUser(cloud)
  const {
    restored,
    plan,
    later: fresh,
  } = await withBackupCopiedOver(ada, async (since, plan) => {
    await inStep(since, plan)
    const { key } = since.links.record(plan)!
    await since.copies.updateOrReplaceCopy(plan, 'parted')
    return since.links.localFileKeyOf(key)!
  })
  await restored.signIn(await ada.login())
  for (const fileKey of [plan, fresh]) await inStep(restored, fileKey)
  await restored.cloud.clearCache()
  // the next synchronisation deletes one of the two records
  const { workspace } = restored.api
  const [first, second] = [...restored.store.ws.files.keys()].filter((key) => [plan, fresh].includes(key))
  await workspace.setStarred({ fileKey: first! }, true)
  await workspace.recordViewed(second!)
  await restored.drafts.sync()
  for (const section of ['starred', 'recents'] as const)
    expect((await workspace.listFiles({ in: section })).map(({ name }) => name)).toEqual(['Plan'])
})

/**
 * Replaces a folder by a copy of it in the way an image of the disk would: the files keep their identity on the disk,
 * which `store.json` contains.
 */
async function restoreImage(image: string, folder: string) {
  for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true })
  await cp(image, folder, { recursive: true, preserveTimestamps: true })
  for (const fileKey of await readdir(join(folder, 'files'))) {
    const path = join(folder, 'files', fileKey, 'store.json')
    const { birthtimeNs, ino } = await stat(path, { bigint: true })
    const state = JSON.parse(await readFile(path, 'utf8'))
    await writeFile(path, JSON.stringify({ ...state, writtenTo: String(birthtimeNs || ino) }))
  }
}

it.each([
  ['before connecting', {}],
  ['after connecting', { isOnline: true }],
  ['in a draft that wasn’t uploaded then', { isPending: true }],
])(
  'keeps changes since a disk image was made, with more changes %s',
  async (_, { isOnline, isPending }: { isOnline?: boolean; isPending?: boolean }) => {
    const [ada, ben] = [await createTestUser(cloud), await createTestUser(cloud)]
    const here = await start()
    await here.signIn(await ada.login())
    const { deviceOrdinal } = here.store.documents.files
    if (isPending) here.net.cut()
    const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
    await here.draw(fileKey, 'First')
    if (!isPending) await inStep(here, fileKey)
    const folder = await here.quit()
    const image = await copyOf(folder)

    const since = await start(folder)
    await since.signIn(await ada.login())
    await inStep(since, fileKey)
    await since.api.multiplayer.invite(fileKey, ben.email, 'editor')
    const circles = ['Circle 1', 'Circle 2', 'Circle 3']
    for (const name of circles) await since.draw(fileKey, name)
    await inStep(since, fileKey)
    const { key } = since.links.record(fileKey)!
    await since.quit()
    await restoreImage(image, folder)

    const restored = await start(folder)
    // the disk image also contains the device's number
    await restored.store.setDeviceOrdinal(deviceOrdinal)
    const signIn = async () => {
      await restored.signIn(await ada.login())
      await inStep(restored, fileKey)
    }
    if (isOnline) await signIn()
    const texts = ['Text 1', 'Text 2', 'Text 3']
    for (const name of texts) await restored.draw(fileKey, name)
    if (!isOnline) await signIn()
    await restored.draw(fileKey, 'Next')
    await inStep(restored, fileKey)
    const there = await start()
    await there.signIn(await ben.login())
    const { fileKey: theirs } = await there.api.multiplayer.openShared(key)
    for (const layers of [() => restored.layers(fileKey), () => there.layers(theirs)])
      await expect.poll(async () => (await layers()).sort()).toEqual([...circles, 'First', 'Next', ...texts])
  },
)

it('keeps changes from before the first log-in though a disk image is older than them', async () => {
  const ada = await createTestUser(cloud)
  const here = await start()
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'First')
  const folder = await here.quit()
  const image = await copyOf(folder)

  const since = await start(folder)
  await since.draw(fileKey, 'Circle')
  await since.signIn(await ada.login())
  await inStep(since, fileKey)
  await since.quit()
  await restoreImage(image, folder)

  const restored = await start(folder)
  await restored.draw(fileKey, 'Text')
  await restored.signIn(await ada.login())
  await inStep(restored, fileKey)
  expect((await restored.layers(fileKey)).sort()).toEqual(['Circle', 'First', 'Text'])
})
