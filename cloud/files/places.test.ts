/*
 * Checks to whom and to which place a file belongs, be it drafts, a project of an organisation or
 * a branch, while users change, files move and responses arrive late. One cloud and one
 * organisation serve all the tests, which start computers, sign in with tokens, and compare local
 * lists and link records with each other or with the service. Where timing matters, answerTo holds
 * back a response until the test has switched users. People of the shared cloud keep their files
 * from one test to the next, so their lists are searched by name, while newly created users can be
 * expected to have empty ones.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { createTestOrganisation, type TestOrganisation } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let place: TestOrganisation
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  // Needs the running cloud, so it can't start together with it.
  place = await createTestOrganisation(cloud)
})
afterAll(async () => {
  // No computer here takes over the folder of another, so they can end in the order in which they
  // started.
  for (const end of ends) await end()
  await cloud.stop()
})

/** Starts a computer. Only with `live` does it exchange changes with the service while a file is open. */
async function computer(token?: string, live = false) {
  const made = await newComputer(cloud.service.origin, { live })
  ends.push(made.end)
  // Without a token nobody is signed in, and a test can create files first and sign in later.
  if (token) await made.signIn(token)
  return made
}
type Computer = Awaited<ReturnType<typeof computer>>

/** Waits until a file's content was uploaded. */
const arrived = ({ links }: Computer, fileKey: string) =>
  expect
    .poll(async () => links.record(fileKey) !== null && !(await links.hasUnsentChanges(fileKey)))
    .toBe(true)

/** Creates a file in the organisation's folder, as its owner. */
async function fileInTeam(name: string) {
  // This computer serves just to create the file. Callers receive the key that the service knows,
  // and open the file with openShared to get a local key.
  const owner = await computer(cloud.people.owner.token)
  const { file } = await owner.api.projects.createFile(place.project, { name })
  return file.key
}

/**
 * Collects what the computer shows its present user: names from drafts, recents, a search and the
 * transfers, then the keys of libraries. A file can occur several times, so the result suits
 * checks for emptiness or for a name, but doesn't count files.
 */
const shown = async ({ api }: Computer) => {
  const lists = await Promise.all([
    api.workspace.listFiles({ in: 'drafts' }),
    api.workspace.listFiles({ in: 'recents' }),
    api.workspace.listFiles({ in: 'search', text: 'a' }),
  ])
  const libraries = await api.libraries.listAvailable()
  const transfers = await api.multiplayer.uploads()
  return [
    ...[...lists.flat(), ...transfers].map(({ name }) => name),
    ...libraries.map(({ libraryFileKey }) => libraryFileKey),
  ]
}

/**
 * Holds back the next response to a matching request. Resolves when it has arrived, with a function that releases it.
 */
const answerTo = ({ net }: Computer, call: RegExp) =>
  new Promise<() => void>((held) => {
    // Set as soon as answerTo is called, so call it before the action that sends the request.
    net.pass = async (url, answer) => {
      if (!call.test(url)) return answer
      // Lets everything pass after the first match, so a repeated request isn't held back.
      net.pass = async (_, answer) => answer
      // Passing held as the executor hands the inner resolve function to the outer promise. The
      // caller thereby receives the release function, and the response waits until it is called.
      await new Promise<void>(held)
      return answer
    }
  })

it('shows a user nothing of the previous one', async () => {
  const { editor, stranger } = cloud.people
  const [ada, here] = [await createTestUser(cloud), await computer(undefined, true)]
  const { api } = here
  // The folder, library and early branch are made while nobody is signed in. They must count as
  // the editor's after the sign-in, and be refused to the next user like the rest.
  const folder = await api.workspace.createFolder({ name: 'Atlas', parentId: null })
  const library = await api.workspace.createFile({ name: 'Palette', folderId: folder.id })
  await api.libraries.publish({ libraryFileKey: library.fileKey, assets: [] })
  await api.workspace.updateWorkspace({ defaultLibraries: [library.fileKey] })
  const early = await api.branches.create(library.fileKey, 'A darker palette')
  await here.signIn(editor.token)
  const draft = await api.workspace.createFile({ name: 'Draft of Ada' })
  const branch = await api.branches.create(draft.fileKey, 'Another way')
  const inTeam = await here.multiplayer.openShared(await fileInTeam('Website plan'))
  const giver = await computer(stranger.token)
  const gift = await giver.api.workspace.createFile({ name: 'A gift' })
  // The link record that supplies the key below exists only after the upload.
  await arrived(giver, gift.fileKey)
  await giver.multiplayer.setLinkAccess(gift.fileKey, 'editor')
  const given = await here.multiplayer.openShared(giver.links.record(gift.fileKey)!.key)
  const files = [
    ...[library, draft, inTeam, given].map(({ fileKey }) => fileKey),
    ...[early, branch].map(({ branchFileKey }) => branchFileKey),
  ]
  // Puts the files among the recents too, so that there is something to hide in each list.
  for (const fileKey of files) await api.workspace.recordViewed(fileKey)
  // Makes sure that the lists are well filled for the first user. Otherwise the empty result for
  // the next one would prove little.
  expect((await shown(here)).length).toBeGreaterThan(5)

  await here.signIn(await ada.login())
  expect(await shown(here)).toEqual([])
  // Hiding the files isn't enough: opening one by a known local key must be refused as well.
  for (const fileKey of files)
    await expect(api.files.open(fileKey, { mode: 'edit' })).rejects.toMatchObject({ code: 'forbidden' })
  const own = await api.workspace.createFile({ name: 'Draft of Eve' })
  // The first user made the library a default for new files, and that setting mustn't reach the
  // next user either.
  expect(own.enabledLibraries).toEqual([])

  await here.signIn(editor.token)
  expect(await shown(here)).toContain('Another way')
  expect(await shown(here)).not.toContain('Draft of Eve')
})

it('a draft whose author logs out during its upload stays theirs, and is uploaded later', async () => {
  const [ada, eve] = [await createTestUser(cloud), await createTestUser(cloud)]
  const here = await computer(await ada.login(), true)
  // Prepared before the file exists, because creating it is what leads to this request.
  const registered = answerTo(here, /\/me\/drafts$/)
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  // At this point the service has registered the draft, but the computer hasn't seen the response.
  const answer = await registered
  await here.signIn(await eve.login())
  answer()
  // The response arrives while Eve is signed in, and must still be recorded under the user who
  // made the draft.
  await expect.poll(() => here.links.record(fileKey)).toMatchObject({ uid: ada.id })
  expect(await shown(here)).toEqual([])
  await here.signIn(await ada.login())
  await arrived(here, fileKey)
  await expect.poll(() => here.links.connectionOf(fileKey)?.connection).toBe('live')
})

it.each(['draft', 'shared file'])(
  'a %s that is downloading when its user logs out isn’t given to the next user',
  async (kind) => {
    const [ada, eve, giver] = [
      await createTestUser(cloud),
      await createTestUser(cloud),
      await createTestUser(cloud),
    ]
    // As a draft, the file belongs to Ada and comes from her other computer. Otherwise it belongs
    // to a third user, who invites her to it.
    const owner = kind === 'draft' ? ada : giver
    const elsewhere = await computer(await owner.login())
    const made = await elsewhere.api.workspace.createFile({ name: 'Plan' })
    await arrived(elsewhere, made.fileKey)
    if (owner !== ada) await elsewhere.multiplayer.invite(made.fileKey, ada.email, 'editor')
    const { key } = elsewhere.links.record(made.fileKey)!

    const here = await computer(await ada.login(), true)
    const asked = answerTo(here, /\/snapshot/)
    // The change of user may make this fail, which is fine. The test cares about what the attempt
    // leaves behind, not how it ends.
    const opening = here.api.multiplayer.openShared(key).catch(() => null)
    const answer = await asked
    await here.signIn(await eve.login())
    answer()
    // Waits until the attempt has ended either way, so that it can't store a copy after the check
    // below.
    await opening
    const copies = await here.links.records()
    // A copy may remain on the computer, as long as it is recorded as Ada's.
    expect(copies.filter(([, { uid }]) => uid !== ada.id)).toEqual([])
    expect(await shown(here)).toEqual([])
    await here.signIn(await ada.login())
    const { fileKey } = await here.api.multiplayer.openShared(key)
    expect(await here.api.files.open(fileKey, { mode: 'edit' })).toMatchObject({ meta: { name: 'Plan' } })
    await expect.poll(() => here.links.connectionOf(fileKey)?.connection).toBe('live')
  },
)

it('everybody with access to a file receives its new name, and learns that it is in the trash', async () => {
  const { owner, editor } = cloud.people
  const key = await fileInTeam('Website')
  const [here, there] = [await computer(owner.token, true), await computer(editor.token, true)]
  const { fileKey } = await here.multiplayer.openShared(key)
  const copy = (await there.multiplayer.openShared(key)).fileKey
  // Reads both names from the local stores, the renaming computer first, so a pair such as Listed,
  // Listed means that both have caught up.
  const names = () => [here.store.ws.files.get(fileKey)!.name, there.store.ws.files.get(copy)!.name]
  const isLive = () => expect.poll(() => there.links.connectionOf(copy)?.connection).toBe('live')
  await isLive()
  await here.api.workspace.renameFile(fileKey, 'Web pages')
  await expect.poll(names).toEqual(['Web pages', 'Web pages'])

  // The other computer learns a new name from a list, then by connecting, and at last gives one itself while it is
  // offline.
  there.links.disconnect(copy)
  // The copy is disconnected now, so the new name can reach it only through the list that the loop
  // below requests.
  await here.api.workspace.renameFile(fileKey, 'Listed')
  await expect
    .poll(async () => {
      // Loads the page again in each attempt, since an early one may be answered before the
      // service has the new name.
      await there.api.projects.page(place.project)
      return names()
    })
    .toEqual(['Listed', 'Listed'])
  await here.api.workspace.renameFile(fileKey, 'Pages')
  // The copy is connected after this, with no list loaded in between, so the connection has to
  // bring the name.
  there.links.connect(copy)
  await expect.poll(names).toEqual(['Pages', 'Pages'])
  await isLive()
  there.net.isDown = true
  await there.api.workspace.renameFile(copy, 'Site')
  // Keeps the name given offline until the service has received it, and disappears after that.
  await expect.poll(() => there.links.record(copy)?.renamed).toEqual(['Site'])
  there.net.isDown = false
  there.links.reconnect(copy)
  await expect.poll(names).toEqual(['Site', 'Site'])
  await expect.poll(() => there.links.record(copy)?.renamed).toBeUndefined()

  // The state turns to undefined after restoring, not to false.
  const trashed = () => [here.links.state(fileKey).trashed, there.links.state(copy).trashed]
  await here.api.projects.trashFiles([key])
  await expect.poll(trashed).toEqual([true, true])
  // The trash is known from the link's state. The entry in this computer's own workspace stays as
  // it was.
  expect(there.store.ws.files.get(copy)?.trashedAt).toBe(null)
  await here.api.projects.restoreFiles([key])
  await expect.poll(trashed).toEqual([undefined, undefined])
})

it('an organisation’s rules apply in branches of its files, and to people outside it', async () => {
  const { org } = place
  const key = await fileInTeam('Ruled')
  // The plugin is private to an organisation other than the file's. It is allowed at first and
  // refused once approval is required.
  const plugin = {
    id: '1234567890123456789',
    name: 'Tidy',
    kind: 'plugin' as const,
    source: { type: 'private' as const, orgId: 'o_elsewhere', version: 1 },
    editorTypes: ['vuzir' as const],
  }
  const member = await computer(cloud.people.editor.token, true)
  const { fileKey: main } = await member.multiplayer.openShared(key)
  const { branchFileKey } = await member.api.branches.create(main, 'Another way')
  // the file was opened by its link, before any list was loaded
  expect(member.store.ws.getMeta(main).space).toMatchObject({ teamId: place.team, projectId: place.project })

  // Gives the outsider access through the link, without making them a member.
  await member.multiplayer.setLinkAccess(main, 'editor')
  const outsider = await computer(await (await createTestUser(cloud)).login())
  const { fileKey: given } = await outsider.multiplayer.openShared(key)
  // The outsider's copy knows the organisation from the invitation and has no project, yet the
  // organisation's rules must be found from it.
  expect(outsider.store.ws.getMeta(given)).toMatchObject({ invitedTo: { orgId: org, key } })
  expect(outsider.store.ws.getMeta(given).space).toBeUndefined()

  // Asked before the rule exists, so the refusal below can be put down to the rule.
  expect(await outsider.api.plugins.allowed(given, plugin)).toEqual({ ok: true })
  // Changes the organisation that all tests here share and isn't undone, so tests added after this
  // one run with the rule in force.
  await cloud.call('owner', 'PATCH /orgs/:org/admin/settings', {
    params: { org },
    body: { pluginApproval: 'approved' },
  })
  for (const [{ api }, fileKey] of [
    [member, branchFileKey],
    [outsider, given],
  ] as const)
    expect(await api.plugins.allowed(fileKey, plugin)).toMatchObject({ ok: false, reason: 'approval' })
})

/** Creates a draft, and waits until it was uploaded. */
async function draft(at: Computer, name: string) {
  const { fileKey } = await at.api.workspace.createFile({ name })
  await at.draw(fileKey, name)
  // The record, and with it the key, exists only after this wait.
  await arrived(at, fileKey)
  return { fileKey, key: at.links.record(fileKey)!.key }
}

it('a draft can’t be deleted after it was moved to an organisation or given to another user', async () => {
  const { editor, viewer } = cloud.people
  const [here, there] = [await computer(editor.token, true), await computer()]
  const [moved, given, trashed, listed] = [
    await draft(here, 'Moved'),
    await draft(here, 'Given'),
    await draft(here, 'Trashed'),
    await draft(here, 'Listed'),
  ]
  // Done before the other computer signs in, which therefore sees this draft in the trash.
  await here.api.workspace.trash({ files: [trashed.fileKey] })
  await there.signIn(editor.token)
  const entry = (name: string) => there.file(name)!.fileKey
  // Listed is left out, so the other computer has an entry for it but no document. That difference
  // decides what happens to it at the end.
  for (const name of ['Moved', 'Given', 'Trashed']) await there.drafts.ensureDownloaded(entry(name))

  // The other computer isn't told, and still regards the draft as trashed when it empties its
  // trash below.
  await here.api.workspace.restore({ files: [trashed.fileKey] })
  for (const { fileKey } of [moved, trashed, listed]) {
    // The move takes the content together with the number of the last change in it, so both are
    // read from the same host with no edit in between.
    const snapshot = await here.store.hosts.createPersonalDraftsHost().headSnapshot(fileKey)
    const headSeq = await here.store.hosts.createPersonalDraftsHost().lastChangeSeq(fileKey)
    await here.api.projects.moveLocalFile(fileKey, place.project, { snapshot, headSeq })
  }
  await here.multiplayer.invite(given.fileKey, viewer.email, 'editor')
  // The new owner was invited in the step before, and now takes over the file.
  await here.multiplayer.transferOwnership(given.fileKey, viewer.email)

  // the other computer doesn't know these changes yet
  for (const name of ['Moved', 'Given', 'Listed'])
    await expect(there.api.workspace.trash({ files: [entry(name)] })).rejects.toMatchObject({
      code: 'conflict',
    })
  // Trashed is in an organisation by now, so emptying an outdated trash mustn't delete it.
  await there.api.workspace.emptyTrash()
  const states = await cloud.service.db.all<{ name: string }>(
    `SELECT name FROM files WHERE key IN ($1, $2, $3, $4) AND trashed_at IS NULL AND deleted_at IS NULL`,
    [moved.key, given.key, trashed.key, listed.key],
  )
  // Four rows mean that the service neither trashed nor deleted any of the files.
  expect(states.length).toBe(4)

  for (const at of [here, there]) {
    await at.drafts.sync()
    await at.drafts.sync()
    // After the move the file is no draft any more: its cloud entry is null, and its space names
    // the project instead.
    expect(at.store.ws.getMeta(at.file('Moved')!.fileKey)).toMatchObject({
      cloud: null,
      space: { key: moved.key, projectId: place.project },
    })
    expect(at.file('Given')!.cloud).toBeNull()
  }
  // A draft that was listed without its document disappears, because the lists of its new location contain it.
  expect(there.file('Listed')).toBeUndefined()
})

it('lists a draft only once, however it was opened, and receives changes to it', async () => {
  const { token } = cloud.people.owner
  // The second computer isn't live, so it has to learn of changes through its lists and by
  // synchronising.
  const [here, there] = [await computer(token, true), await computer(token)]
  const { fileKey, key } = await draft(here, 'Once')
  const inTeam = await fileInTeam('Of the team')
  await there.drafts.sync()
  const { fileKey: copy } = await there.multiplayer.openShared(key)
  // simulates a list that arrived while the link was being opened
  await there.store.hosts.createPersonalDraftsHost().addRemote({
    ...there.store.ws.getMeta(copy),
    cloud: { uid: cloud.people.owner.id, key, remote: true },
  })
  const ofTeam = await there.multiplayer.openShared(inTeam)
  const { branchKey } = await here.api.branches.create(fileKey, 'Another way')
  const branch = await there.multiplayer.openShared(branchKey!)
  await there.drafts.sync()
  await there.drafts.sync()
  // The comparison also checks the length of the array, so a second entry called Once would make
  // it fail.
  expect([...there.store.ws.files.values()].filter(({ name }) => name === 'Once')).toMatchObject([
    { fileKey: copy, cloud: { key } },
  ])
  expect(there.store.ws.getMeta(ofTeam.fileKey)).toMatchObject({ space: { projectId: place.project } })
  expect(there.store.ws.getMeta(ofTeam.fileKey).cloud).toBeUndefined()

  // The branch of a draft isn't listed as a draft of its own.
  expect(there.store.ws.getMeta(branch.fileKey).cloud).toBeUndefined()

  // Listening starts after the earlier syncs, so the event must come from the trashing below.
  const events: string[] = []
  there.store.ws.events.on((event) => events.push(event.type))
  await here.api.workspace.trash({ files: [fileKey] })
  await there.drafts.sync()
  expect(events).toContain('file.trashed')
})

it('turns changes that a merged branch refuses into a draft of their author', async () => {
  const { editor, owner } = cloud.people
  // The author's computer isn't live, so the layer drawn below isn't exchanged with the service
  // while the file is open.
  const [member, author] = [await computer(editor.token, true), await computer(owner.token)]
  const key = await fileInTeam('Main')
  const { fileKey: main } = await member.multiplayer.openShared(key)
  const { branchKey } = await member.api.branches.create(main, 'Another way')
  const { fileKey: authorsMain } = await author.multiplayer.openShared(key)
  const { fileKey: old } = await author.multiplayer.openShared(branchKey!)
  await author.api.branches.list(authorsMain, 'active')
  await author.draw(old, 'Made offline')

  // Called directly with the reason, in place of a refusal by the service. The branch isn't really
  // merged in this test.
  await author.copies.updateOrReplaceCopy(old, 'read-only')
  // The branch's key now leads to a new local copy, while the old local key stays with the
  // author's changes.
  const fresh = author.links.localFileKeyOf(branchKey!)!
  expect(author.store.ws.getMeta(fresh)).toMatchObject({ branch: { mainFileKey: authorsMain } })
  expect(await author.api.branches.get(fresh)).toMatchObject({ branchKey })
  // The old copy no longer counts as a branch, although its local key is still valid for the
  // draft.
  await expect(author.api.branches.get(old)).rejects.toMatchObject({ code: 'not-found' })
  const drafts = await author.api.workspace.listFiles({ in: 'drafts' })
  // Filtered by name because the owner is shared with other tests and may have more drafts.
  expect(drafts.filter(({ name }) => name.startsWith('Another way'))).toMatchObject([
    { fileKey: old, name: 'Another way (your copy)', cloud: { uid: owner.id } },
  ])
  // The draft has to contain the author's layer and nothing else.
  expect(await author.layers(old)).toEqual(['Made offline'])
})
