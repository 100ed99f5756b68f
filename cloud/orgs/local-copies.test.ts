/*
 * Tests what a device keeps of an organisation's files and pages, and how that copy follows
 * changes made elsewhere. Nearly the same steps recur: Ada and Bob share a team and a folder, one
 * device goes offline, logs out or restarts, the other changes something, and the test checks what
 * both then see. Local data must stay usable offline, must reach the service later, and must stay
 * hidden from other users of the same device. What a device shows offline depends on what it read
 * before, so several tests open a page first just to have it stored.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { OrgEvent } from '../../src/shared/store/index.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { sayYes } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // Stop the latest first. A restarted device uses the folder of its first start, which is deleted here.
  for (const end of ends.reverse()) await end()
  await cloud.stop()
})

/**
 * A `folder` from another device's `quit()` restarts that device with its stored data. `events`
 * collects the organisation events, and tests empty it with `events.length = 0` when only later
 * ones count.
 */
async function computer(folder?: string) {
  const made = await newComputer(cloud.service.origin, { live: true, folder })
  ends.push(made.end)
  const events: OrgEvent[] = []
  made.store.serviceEvents.on(({ topic, d }) => topic === 'org' && events.push(d as OrgEvent))
  return { ...made, store: made.store, events }
}

/** Creates an organisation of Ada's with a team, and adds Bob to it. `here` is Ada's device, and `there` is Bob's. */
async function createOrgWithTwoUsers() {
  const [here, there, ada, bob] = [
    await computer(),
    await computer(),
    await createTestUser(cloud),
    await createTestUser(cloud),
  ]
  await here.signIn(await ada.login())
  await there.signIn(await bob.login())
  const { orgs, teams, projects, admin } = here.api
  const org = await orgs.create({ name: 'Studio' })
  const team = await teams.create(org.id, { name: 'Brand' })
  const folder = await projects.create(team.id, { name: 'Spring' })
  await admin.addPeople(org.id, { emails: [bob.email], role: 'member' })
  await sayYes(cloud, org.id)
  // Makes Bob an editor of the team itself, besides being in the organisation. Tests that shut him
  // out must therefore undo both ways in.
  await teams.invite(team.id, { email: bob.email, role: 'editor' })
  // The membership reaches Bob's device with a delay. Without this wait, his first calls could
  // come too early.
  await vi.waitFor(async () => expect(await there.api.orgs.list()).toMatchObject([{ name: 'Studio' }]))
  return { here, there, ada, bob, org, team, folder }
}

it('shows a local file to others after it was moved into an organisation, also offline', async () => {
  const { here, there, org, team, folder } = await createOrgWithTwoUsers()
  // Also stores the team's page on Bob's device, which the offline check at the end of this test
  // relies on.
  expect(await there.api.teams.page(team.id)).toMatchObject({ folders: [{ name: 'Spring' }] })

  const { fileKey } = await here.api.workspace.createFile({ name: 'Poster' })
  await here.draw(fileKey, 'Card')
  const host = here.store.hosts.createPersonalDraftsHost()
  // The snapshot and the number of its last change are read from the local host after drawing, so
  // the layer "Card" is part of what is moved.
  const content = { snapshot: await host.headSnapshot(fileKey), headSeq: await host.lastChangeSeq(fileKey) }
  const moved = await here.api.projects.moveLocalFile(fileKey, folder.id, content)
  // The moved file keeps its local `fileKey` for Ada and gets a `key` that others use.
  expect(moved).toMatchObject({ name: 'Poster', projectId: folder.id, teamId: team.id, fileKey })
  expect(here.file('Poster')?.space).toEqual({
    orgId: org.id,
    key: moved.key,
    teamId: team.id,
    projectId: folder.id,
  })

  const page = () => there.api.projects.page(folder.id)
  await vi.waitFor(async () => expect((await page()).files).toMatchObject([{ name: 'Poster' }]))
  // Opening the shared file creates a copy on Bob's device. Its `fileKey` is local to that device,
  // and layers are read by that key.
  const copy = (await there.multiplayer.openShared(moved.key, undefined, undefined, {})) as {
    fileKey: string
  }
  await vi.waitFor(async () => expect(await there.layers(copy.fileKey)).toEqual(['Card']))
  // The user's own drafts contain no files of the organisation.
  expect(await there.api.workspace.listFiles({ in: 'drafts' })).toEqual([])
  // The page now leads to the local copy, so opening the file from there doesn't need a second
  // one.
  expect((await page()).files).toMatchObject([{ fileKey: copy.fileKey }])

  // The local copy on Bob's device notices that the file was moved.
  const archive = await here.api.projects.create(team.id, { name: 'Archive' })
  await here.api.projects.moveFiles([moved.key], { projectId: archive.id })
  await vi.waitFor(() => expect(there.file('Poster')?.space).toMatchObject({ projectId: archive.id }))
  await vi.waitFor(async () => expect((await page()).files).toEqual([]))

  there.net.isDown = true
  expect(await there.api.teams.page(team.id)).toMatchObject({ team: { name: 'Brand' } })
})

it('creates a file in a shared folder while offline, and uploads it later as the same user', async () => {
  const { here, there, ada, bob, org, team, folder } = await createOrgWithTwoUsers()
  const inFolder = (at: typeof here) => at.api.projects.files(folder.id)
  // Opened while online, so that the device knows the folder when it creates a file in it offline.
  await there.api.projects.page(folder.id)
  there.net.isDown = true
  const { fileKey } = await there.api.projects.createFile(folder.id, { name: 'Poster' })
  await there.draw(fileKey, 'Card')
  expect(await inFolder(there)).toMatchObject([{ name: 'Poster', fileKey }])

  // Bob's device restarts with a file that was never uploaded, and Ada logs in on it first,
  // offline and then online. The file must neither show up among her drafts nor be uploaded in her
  // name.
  const again = await computer(await there.quit())
  again.net.isDown = true
  const listed = () => again.api.workspace.listFiles({ in: 'drafts' })
  await again.signIn(await ada.login())
  expect(await listed()).toEqual([])
  again.net.isDown = false
  await again.signIn(await ada.login())
  expect(await listed()).toEqual([])
  // Read on Ada's own device, to show that the service has received nothing so far.
  expect(await inFolder(here)).toEqual([])
  await again.signIn(await bob.login())
  // Bob's login is what starts the upload.
  await vi.waitFor(async () => expect(await inFolder(here)).toMatchObject([{ name: 'Poster' }]))
  const [{ key }] = await inFolder(here)
  // `cloud` is null because the file belongs to the organisation's folder and not to Bob's own
  // drafts.
  expect(again.file('Poster')).toMatchObject({
    cloud: null,
    space: { orgId: org.id, key, teamId: team.id, projectId: folder.id },
  })
  // One entry carries both keys, so the uploaded file isn't listed a second time beside the local
  // one.
  expect(await inFolder(again)).toMatchObject([{ key, fileKey }])
  const copy = await here.api.multiplayer.openShared(key)
  await vi.waitFor(async () => expect(await here.layers(copy.fileKey)).toEqual(['Card']))
})

// Both cases make the upload into the folder impossible while Bob is offline, one by removing the
// folder and one by removing his access.
it.each([
  ['its folder is gone', 'folder'],
  ['its person left the team', 'person'],
] as const)(
  'keeps a file that was created offline among the drafts if %s, and reports it',
  async (_, what) => {
    const { here, there, bob, team, folder } = await createOrgWithTwoUsers()
    await there.api.projects.page(folder.id)
    there.net.isDown = true
    const { fileKey } = await there.api.projects.createFile(folder.id, { name: 'Poster' })
    await there.draw(fileKey, 'Card')
    if (what === 'folder') await here.api.projects.trash(folder.id)
    else {
      // Removing the member isn't enough while the team is open to the whole organisation, so that
      // access is closed too. Member IDs of users have the prefix `u:`.
      await here.api.teams.update(team.id, { orgAccess: 'none' })
      await here.api.teams.removeMember(team.id, `u:${bob.id}`)
    }
    // Drops earlier events, since a `files.changed` from the set-up would satisfy the check below.
    there.events.length = 0
    there.net.isDown = false
    // Awaits one full sync, so the checks that follow don't need to poll.
    await there.drafts.sync()
    expect(there.events).toContainEqual(
      expect.objectContaining({ type: 'files.changed', projectId: folder.id }),
    )
    // The file is now tied to Bob's own account under the key that his device has linked to it.
    expect(there.file('Poster')?.cloud).toEqual({ uid: bob.id, key: there.links.record(fileKey)!.key })
    expect(await there.api.workspace.listFiles({ in: 'drafts' })).toMatchObject([{ fileKey }])
    expect(await there.layers(fileKey)).toEqual(['Card'])
    // The upload counts as done because the file did reach the service, though in another place.
    // The error text tells the user about that.
    expect(await there.api.multiplayer.uploads()).toMatchObject([
      {
        fileKey,
        state: 'done',
        destination: 'Drafts',
        error: expect.stringContaining('kept in your drafts'),
      },
    ])
  },
)

// The counterpart to the test above: the device is online, so the refusal arrives at once and no
// file has to be rescued.
it('creates no file if the service refuses it immediately', async () => {
  const { here, there, folder } = await createOrgWithTwoUsers()
  await there.api.projects.page(folder.id)
  await here.api.projects.trash(folder.id)
  await expect(there.api.projects.createFile(folder.id, { name: 'Poster' })).rejects.toThrow()
  // Nothing may remain on the device, or the user would find a file that they were told doesn't
  // exist.
  expect(there.file('Poster')).toBeUndefined()
})

it('lists a file by the name that it was given offline', async () => {
  const { here, there, folder } = await createOrgWithTwoUsers()
  const { fileKey } = await here.api.projects.createFile(folder.id, { name: 'Poster' })
  const names = async (at: typeof here) => (await at.api.projects.files(folder.id)).map(({ name }) => name)
  // The file must have reached the service before Ada goes offline, since Bob's list is read from
  // there at the end.
  await vi.waitFor(async () => expect(await names(here)).toEqual(['Poster']))
  here.net.isDown = true
  await here.api.workspace.renameFile(fileKey, 'Flyer')
  // Ada's list prefers the name on her own device, while Bob still gets the one that the service
  // knows.
  expect(await names(here)).toEqual(['Flyer'])
  expect(await names(there)).toEqual(['Poster'])
})

it('doesn’t delete a file that a colleague has restored from the trash', async () => {
  const { here, there, org, folder } = await createOrgWithTwoUsers()
  const { file } = await here.api.projects.createFile(folder.id, { name: 'Poster' })
  await here.api.projects.trashFiles([file.key])
  // Ada's device may still believe that the file is in the trash. The service decides, so her
  // request to delete it has to fail.
  await there.api.projects.restoreFiles([file.key])
  here.events.length = 0
  await expect(here.api.projects.deleteFilesForever([file.key])).rejects.toThrow('isn’t in the trash')
  // The failed request still announces a change, so that open pages reload their outdated list.
  expect(here.events).toContainEqual(expect.objectContaining({ type: 'files.changed', orgId: org.id }))
  await vi.waitFor(async () =>
    expect(await here.api.projects.files(folder.id)).toMatchObject([{ name: 'Poster' }]),
  )
})

it.each([
  ['deleted for good', 'delete'],
  ['closed to them', 'close'],
] as const)('keeps unsent changes to a file that is %s as a draft', async (_, how) => {
  const { here, there, bob, team, folder } = await createOrgWithTwoUsers()
  const { file } = await here.api.projects.createFile(folder.id, { name: 'Poster' })
  const { fileKey } = (await there.multiplayer.openShared(file.key, undefined, undefined, {})) as {
    fileKey: string
  }
  // Log out instead of setting `isDown`. The open connection to the file's room would still send the change.
  await there.setSession(null)
  // Drawn without a session, so the change exists only on this device when access ends.
  await there.draw(fileKey, 'Unsent')
  if (how === 'delete') {
    await here.api.projects.trashFiles([file.key])
    await here.api.projects.deleteFilesForever([file.key])
  } else {
    await here.api.teams.update(team.id, { orgAccess: 'none' })
    await here.api.teams.removeMember(team.id, `u:${bob.id}`)
  }
  // With the login, the device finds that it can't send the change any more and turns the copy
  // into a draft of Bob's.
  await there.signIn(await bob.login())
  const drafts = () => there.api.workspace.listFiles({ in: 'drafts' })
  // The draft keeps its `fileKey`, and the new name sets it apart from the colleague's file.
  await vi.waitFor(async () =>
    expect(await drafts()).toMatchObject([{ fileKey, name: 'Poster (your copy)' }]),
  )
  expect(await there.layers(fileKey)).toEqual(['Unsent'])
  // The next user who logs in on this device doesn't get the file.
  const carol = await createTestUser(cloud)
  await there.signIn(await carol.login())
  expect(await drafts()).toEqual([])
})

it('reports a file that a colleague has deleted as deleted, not as closed', async () => {
  const { here, there, folder } = await createOrgWithTwoUsers()
  const { file } = await there.api.projects.createFile(folder.id, { name: 'Poster' })
  const { fileKey } = (await there.multiplayer.openShared(file.key, undefined, undefined, {})) as {
    fileKey: string
  }
  await here.api.projects.trashFiles([file.key])
  await here.api.projects.deleteFilesForever([file.key])
  // Bob's device must learn the reason, not just that access ended: "gone" here, unlike
  // "place_closed" for a deleted team or folder.
  await vi.waitFor(async () =>
    expect(await there.multiplayer.fileState(fileKey)).toMatchObject({ blocked: { code: 'gone' } }),
  )
})

it.each(['team', 'folder'] as const)(
  'closes the files of a deleted %s for everybody until it is restored',
  async (what) => {
    const { here, there, org, team, folder } = await createOrgWithTwoUsers()
    const { file } = await here.api.projects.createFile(folder.id, { name: 'Poster' })
    const open = async (at: typeof here) =>
      ((await at.multiplayer.openShared(file.key, undefined, undefined, {})) as { fileKey: string }).fileKey
    // Both copies are opened before the deletion, because opening is refused afterwards.
    const copies = [
      { at: here, fileKey: await open(here) },
      { at: there, fileKey: await open(there) },
    ]
    // Gives teams and folders the same two method names, so that `places[what]` works for both
    // cases. Folders call their removal `trash`.
    const places = {
      team: here.api.teams,
      folder: { remove: here.api.projects.trash, restore: here.api.projects.restore },
    }
    const id = what === 'team' ? team.id : folder.id
    // Ada owns the organisation and created the file, yet her copy is closed just like Bob's.
    await places[what].remove(id)
    for (const { at, fileKey } of copies)
      await vi.waitFor(async () =>
        expect(await at.multiplayer.fileState(fileKey)).toMatchObject({
          blocked: { code: 'place_closed' },
        }),
      )
    // Duplicating would be a way to go on using the content, so the copies on the devices refuse
    // it as well.
    for (const { at, fileKey } of copies)
      await expect(at.api.workspace.duplicateFile(fileKey)).rejects.toMatchObject({ code: 'forbidden' })
    // A device without a copy can't open the file either.
    await expect(open(await computer())).rejects.toThrow()
    await places[what].restore(id)
    for (const { at, fileKey } of copies)
      await vi.waitFor(async () =>
        expect(await at.multiplayer.fileState(fileKey)).toMatchObject({ blocked: null }),
      )
    // Unblocking alone could be cosmetic. A change that travels from Bob's copy to Ada's proves
    // that the connection works again.
    await there.draw(copies[1]!.fileKey, 'Again')
    await vi.waitFor(async () => expect(await here.layers(copies[0]!.fileKey)).toEqual(['Again']))
    expect(await here.api.orgs.files(org.id, { from: 0, count: 9 })).toMatchObject([{ name: 'Poster' }])
  },
)

it('shows the organisation offline after a restart, but only to the same user', async () => {
  const { there, bob, org, team } = await createOrgWithTwoUsers()
  // Stores the page for the restarted device, which never gets online in this test.
  await there.api.teams.page(team.id)
  const again = await computer(await there.quit())
  again.net.isDown = true
  await again.setSession({ server: cloud.service.origin, token: await bob.login(), userId: bob.id })
  expect(await again.api.orgs.list()).toMatchObject([{ id: org.id, name: 'Studio' }])
  expect(await again.api.teams.page(team.id)).toMatchObject({ folders: [{ name: 'Spring' }] })

  // Same device and same stored data, but another user: the list is empty, and the page fails as
  // "offline" rather than showing Bob's team.
  const carol = await createTestUser(cloud)
  await again.setSession({ server: cloud.service.origin, token: await carol.login(), userId: carol.id })
  expect(await again.api.orgs.list()).toEqual([])
  await expect(again.api.teams.page(team.id)).rejects.toMatchObject({ code: 'offline' })
})

it('shows the last known state while offline, even if it was changed since', async () => {
  const { here, there, org, team, folder } = await createOrgWithTwoUsers()
  const { file } = await here.api.projects.createFile(folder.id, { name: 'Poster' })
  const page = () => there.api.projects.page(folder.id)
  await vi.waitFor(async () => expect((await page()).files).toMatchObject([{ name: 'Poster' }]))
  // Reads the list without a range. The offline request at the end asks for a range and has to be
  // answered from this stored list.
  await there.api.orgs.files(org.id)
  // These changes come from the same device after its last read. They may make the stored pages
  // outdated but must not remove them.
  await there.api.projects.trashFiles([file.key])
  await there.api.projects.restoreFiles([file.key])
  await there.api.projects.create(team.id, { name: 'Archive' })
  there.net.isDown = true
  expect((await page()).project).toMatchObject({ name: 'Spring' })
  expect(await there.api.orgs.files(org.id, { from: 0, count: 9 })).toMatchObject([{ name: 'Poster' }])
})

it('lists an organisation’s files in parts, with the number of their branches', async () => {
  const { here, org } = await createOrgWithTwoUsers()
  for (const name of ['First', 'Second', 'Third']) {
    const { file } = await here.api.orgs.createDraft(org.id, { name })
    // Fixed times replace the real ones, which could be too close together to give a certain
    // order. The newest is listed first, so Third (3) comes before Second (2) and First (1).
    await cloud.service.db.all('UPDATE files SET updated_at = $2 WHERE key = $1', [
      file.key,
      { First: 1, Second: 2, Third: 3 }[name]!,
    ])
  }
  const { db } = cloud.service
  const [third] = await db.all<{ key: string }>("SELECT key FROM files WHERE name = 'Third'", [])
  // A branch is itself a row in `files` that points to its main file through `main_key`. It is
  // written straight to the database, together with its entries in `branches` and `branch_bases`.
  const branch = await cloud.addFile({ main_key: third!.key, org_id: org.id, name: 'Try' })
  await db.all(
    "INSERT INTO branches (key, created_by, created_at, status, base_seq) VALUES ($1, $2, 1, 'active', 0)",
    [branch, cloud.people.owner.id],
  )
  await db.all("INSERT INTO branch_bases (branch, seq, object, size) VALUES ($1, 0, 'none', 0)", [branch])
  const part = async (from: number) =>
    (await here.api.orgs.files(org.id, { from, count: 2 })).map(({ name, branchCount }) => [
      name,
      branchCount,
    ])
  // With two files per part, offset 0 gives Third and Second, and offset 2 gives the remaining
  // First. The branch "Try" belongs to the organisation too but appears only in Third's count, not
  // as a file.
  expect([await part(0), await part(2)]).toEqual([
    [
      ['Third', 1],
      ['Second', 0],
    ],
    [['First', 0]],
  ])
})
