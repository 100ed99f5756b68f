/*
 * Takes access away in many ways, such as removing a member, letting a link expire, deleting an
 * account or switching users, and checks which files the computer then lists, keeps as drafts or
 * closes. `edited` and `onTwoComputers` build the starting position, and `found` shows what the
 * current user can see afterwards. The computers react in the background, so most checks are
 * retried through `soon`. Settings on `net` and spies delay or fail single steps to reach a
 * particular moment. All tests share one service and one organisation, so those that use its owner
 * or editor mostly look for single names instead of comparing whole lists.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { createTestDevice } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { createTestOrganisation, sayYes, type TestOrganisation } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

// Tests what happens to local copies when a user loses access to their files, or another user signs in on the computer.

let cloud: TestCloud
/**
 * Shared by the tests that need a team file. Files created in its project stay there for the tests
 * that follow.
 */
let place: TestOrganisation
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  place = await createTestOrganisation(cloud)
})
afterAll(async () => {
  // Computers are stopped in reverse order, so one that was restarted from another's folder ends
  // before the one that used the folder first.
  for (const end of ends.toReversed()) await end()
  await cloud.stop()
})

type Computer = Awaited<ReturnType<typeof createTestDevice>>
type Newcomer = Awaited<ReturnType<typeof createTestUser>>

/**
 * Only `login` is needed, so a fixed token of an existing person can be passed as well as a new
 * user. The computer is registered before it signs in, so that it's also stopped if signing in
 * fails.
 */
async function at({ login }: Pick<Newcomer, 'login'>, folder?: string): Promise<Computer> {
  const made = await createTestDevice(cloud.service.origin, { live: true, folder })
  ends.push(made.end)
  await made.signIn(await login())
  return made
}
/**
 * Repeats the check until it no longer throws, and returns its result. The check therefore needs
 * an `expect` or a call that can fail: one that merely returns false would pass at once.
 */
const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check)
const live = ({ links }: Computer, fileKey: string) =>
  soon(() => expect(links.connectionOf(fileKey)?.connection).toBe('live'))

/** Returns the names of all files that the current user finds on a computer. */
async function found({ api }: Computer): Promise<string[]> {
  // The trash is included, so an empty result means that the user's files aren't even listed
  // there.
  const lists = await Promise.all(
    (['drafts', 'recents', 'starred', 'trash'] as const).map((each) => api.workspace.listFiles({ in: each })),
  )
  // A file can be in several lists, such as drafts and recents, and is counted once. Two files
  // with the same name also appear as one.
  return [...new Set(lists.flat().map(({ name }) => name))].sort()
}

/** Creates a file that belongs to Ada ("hers") or to the organisation ("team"). Bob has it open and can edit it. */
async function edited(where: 'hers' | 'team') {
  const { owner } = cloud.people
  const [ada, bob] = [await createTestUser(cloud), await createTestUser(cloud)]
  // The organisation's owner already has a token, so no login is needed for a team file.
  const here = await at(where === 'hers' ? ada : { login: async () => owner.token })
  const there = await at(bob)
  let own: string
  if (where === 'hers') {
    own = (await here.api.workspace.createFile({ name: 'Plan' })).fileKey
    await live(here, own)
    await here.api.multiplayer.invite(own, bob.email, 'editor')
  } else {
    const made = await here.api.projects.createFile(place.project, { name: 'Plan' })
    own = made.fileKey!
    await live(here, own)
    // Bob is invited to this one file and isn't added to the team, so removing him from the file
    // takes away all the access that he was given here.
    await here.api.multiplayer.invite(own, bob.email, 'editor')
  }
  // `own` is the file's key on the first computer and `fileKey` its key on Bob's. The key in the
  // link record is the one with which the service is asked for the file.
  const { fileKey } = await there.api.multiplayer.openShared(here.links.record(own)!.key)
  const { sessionID } = await there.api.files.open(fileKey, { mode: 'edit' })
  // Records a view so that the file can turn up in the recents, one of the lists that `found`
  // reads.
  await there.api.workspace.recordViewed(fileKey)
  await live(there, fileKey)
  const remove = () => here.api.multiplayer.removeMember(own, bob.email)
  // Closes the session that was opened above before it draws, so it's meant to be called once for
  // each setup. Tests that never call it leave the file open.
  const draw = async (name: string) => {
    await there.api.files.close(fileKey, sessionID)
    await there.draw(fileKey, name)
  }
  return { here, there, bob, own, fileKey, remove, draw }
}

it('closes an organisation’s file for a removed user who has it open', async () => {
  const { there, fileKey, remove, draw } = await edited('team')
  expect(await found(there)).toEqual(['Plan'])
  // Registered only now, so that events from the setup aren't counted and a call means that the
  // lists were told about the removal.
  const lists = vi.fn()
  there.store.ws.events.on(lists)
  await remove()
  await soon(async () =>
    expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject({ blocked: { code: 'unshared' } }),
  )
  expect(await found(there)).toEqual([])
  expect(lists).toHaveBeenCalled()
  // the user's last change arrives a moment after the file was closed
  await draw('Last stroke')
  // The file had vanished from all lists, but the late change brings it back as Bob's own draft.
  // It keeps its local key, which is why the checks below still use `fileKey`.
  await soon(async () => expect(await found(there)).toEqual(['Plan (your copy)']))
  expect(await there.layers(fileKey)).toEqual(['Last stroke'])
  await live(there, fileKey)
})

it('turns an organisation’s file into drafts if a restored service doesn’t know it', async () => {
  const { here, there, own, fileKey, draw } = await edited('team')
  await draw('Card')
  // The layer has to reach the other computer before the service loses the file, because both
  // copies are expected to contain it afterwards.
  await soon(async () => expect(await here.layers(own)).toEqual(['Card']))
  const { key } = here.links.record(own)!
  // Each computer knows the file by its own local key, so the right one has to be chosen for each.
  for (const computer of [here, there]) computer.links.disconnect(computer === here ? own : fileKey)
  // Removes all that these tables hold about this one file, with the file's own row last. To the
  // computers, the service then looks as if it had been restored from a time before the file
  // existed.
  for (const [table, column] of [
    ['frames', 'room'],
    ['rooms', 'key'],
    ['members', 'file_key'],
    ['files', 'key'],
  ])
    await cloud.service.db.all(`DELETE FROM ${table} WHERE ${column} = $1`, [key])
  for (const [computer, copy] of [
    [here, own],
    [there, fileKey],
  ] as const) {
    // Starts the check directly instead of waiting for the next attempt to connect. Each computer
    // then makes a draft of its own, for its own user, from the same team file.
    await computer.access.closeIfInaccessible(copy)
    expect(computer.store.ws.getMeta(copy)).toMatchObject({
      space: null,
      cloud: { uid: computer.links.userId },
    })
    expect(await computer.layers(copy)).toEqual(['Card'])
    await live(computer, copy)
  }
})

it('a removed editor keeps a copy of a file, unless viewers may not copy it', async () => {
  // Bob has changed nothing here and still keeps a copy, because the file belongs to a person. An
  // unchanged file of an organisation disappears instead, as the first test shows.
  const open = await edited('hers')
  await open.remove()
  await soon(async () => expect(await found(open.there)).toEqual(['Plan (your copy)']))

  const kept = await edited('hers')
  await kept.here.api.multiplayer.setViewersCanCopy(kept.own, false)
  // The new setting must have arrived before Bob is removed. Otherwise his computer could handle
  // the removal with the old setting and keep a copy.
  await soon(() => expect(kept.there.links.record(kept.fileKey)?.viewersCanCopy).toBe(false))
  await kept.remove()
  await soon(async () =>
    expect(await kept.there.api.multiplayer.fileState(kept.fileKey)).toMatchObject({
      blocked: { code: 'unshared' },
      locked: false,
    }),
  )
  expect(await found(kept.there)).toEqual([])
})

/** Opens a file that belongs to Ada on two computers of Bob's. */
async function onTwoComputers() {
  const [ada, bob] = [await createTestUser(cloud), await createTestUser(cloud)]
  const [here, one, two] = [await at(ada), await at(bob), await at(bob)]
  const { fileKey: own } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, own)
  await here.api.multiplayer.invite(own, bob.email, 'editor')
  const { key } = here.links.record(own)!
  // The position in `copies` matters: the first key is valid on `one` and the second on `two`,
  // although both stand for the same file.
  const copies = [await one.copies.open(key), await two.copies.open(key)] as const
  await here.draw(own, 'Card')
  for (const [i, each] of [one, two].entries())
    await soon(async () => expect(await each.layers(copies[i]!)).toEqual(['Card']))
  return { here, own, bob, one, two, copies }
}

// The values are the title, whether the second computer is off during the removal, and the number
// of drafts expected. In the last row the count of 2 also makes the second computer draw something
// first.
it.each([
  ['one copy if neither has changes', false, 1],
  ['one copy although one of them connects later', true, 1],
  ['both copies if one has changes', true, 2],
])('leaves a removed user with two computers %s', async (_, isLater, count) => {
  const { here, own, bob, one, two, copies } = await onTwoComputers()
  let other = two
  if (isLater) {
    if (count > 1) {
      // Disconnecting before drawing keeps the change unsent, so it exists only in this computer's
      // folder when it quits.
      two.links.disconnect(copies[1])
      await two.draw(copies[1], 'Last stroke')
    }
    const folder = await two.quit()
    await here.api.multiplayer.removeMember(own, bob.email)
    // The first computer must have made and connected its copy before the second starts again.
    // Only then does the second one find a draft that already exists.
    await soon(async () => expect(await found(one)).toEqual(['Plan (your copy)']))
    await soon(() => expect(one.links.connectionOf(copies[0])?.connection).toBe('live'))
    // Starts from the folder of the computer that has quit, so `copies[1]` is still its key for
    // the file.
    other = await at(bob, folder)
  } else await here.api.multiplayer.removeMember(own, bob.email)
  // The count has to agree in three places: at the service and in the lists of both computers.
  // Either way the second computer goes on using its old key, now connected to a draft.
  await soon(async () => {
    const { drafts } = await one.links.client.call('GET /me/drafts', {})
    expect(drafts).toHaveLength(count)
    for (const each of [one, other]) {
      await each.drafts.refresh()
      expect(await each.api.workspace.listFiles({ in: 'drafts' })).toHaveLength(count)
    }
    expect(other.links.connectionOf(copies[1])?.connection).toBe('live')
  })
  expect(await other.layers(copies[1])).toEqual(count > 1 ? ['Card', 'Last stroke'] : ['Card'])
})

it('keeps changes to the copy of another computer while this computer has its own', async () => {
  const { here, own, bob, two, copies } = await onTwoComputers()
  const { sessionID } = await two.api.files.open(copies[1], { mode: 'edit' })
  // Refuses only requests that create drafts. The computer can still list them, so it learns of
  // the other computer's copy while it can't register its own.
  two.net.refuse = /POST .*me\/drafts/
  await here.api.multiplayer.removeMember(own, bob.email)
  const other = await soon(async () => {
    await two.drafts.refresh()
    const drafts = await two.api.workspace.listFiles({ in: 'drafts' })
    expect(drafts).toHaveLength(2)
    // Of the two drafts, the one with a different key came from the other computer. `soon` passes
    // the key on once both are listed.
    return drafts.find(({ fileKey }) => fileKey !== copies[1])!.fileKey
  })
  await soon(() => two.draw(other, 'First'))
  // From here on the draft can't send changes, so 'Unsent' exists only on this computer when the
  // upload of its own copy becomes possible.
  two.links.disconnect(other)
  await two.draw(other, 'Unsent')
  await two.api.files.close(copies[1], sessionID)
  // This pattern matches only an empty text, so requests are no longer refused. The sync can now
  // register the computer's own copy, and must not drop the other one with its unsent layer.
  two.net.refuse = /^$/
  await two.drafts.sync()
  expect(await two.layers(other)).toEqual(['Card', 'First', 'Unsent'])
  await live(two, copies[1])
})

it('a renamed copy keeps its name when the copy of another computer arrives', async () => {
  const { here, own, bob, one, two, copies } = await onTwoComputers()
  // Without a method in the pattern, listing drafts is refused as well as creating them. This
  // computer therefore can't know yet that the other one has registered a copy.
  two.net.refuse = /me\/drafts/
  await here.api.multiplayer.removeMember(own, bob.email)
  await soon(() => expect(one.links.record(copies[0])?.role).toBe('owner'))
  await soon(() => expect(two.file('Plan (your copy)')?.cloud).toBeTruthy())
  // The rename is made after the other copy exists but before this computer can see it. It counts
  // as a change, so both drafts remain and each keeps its own name.
  await two.api.workspace.renameFile(copies[1], 'Mine')
  two.net.refuse = /^$/
  await two.drafts.sync()
  await live(two, copies[1])
  await two.drafts.refresh()
  expect(await found(two)).toEqual(['Mine', 'Plan (your copy)'])
})

it('turns the copies of a file and its branch into drafts when the file’s link expires', async () => {
  const [ada, bob] = [await createTestUser(cloud), await createTestUser(cloud)]
  const [here, there] = [await at(ada), await at(bob)]
  const { fileKey: own } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, own)
  await here.api.multiplayer.setLinkAccess(own, 'editor')
  const { fileKey } = await there.api.multiplayer.openShared(here.links.record(own)!.key)
  await live(there, fileKey)
  // Bob creates the branch with the rights that the link gives him. It must be connected before
  // the link expires, so that both copies lose access together.
  const { branchFileKey } = await there.api.branches.create(fileKey, 'Try')
  await live(there, branchFileKey)
  // The link expires half a second from now, without any further request from Ada. The copies must
  // therefore react to the time itself and not to an event such as a removal.
  await here.api.multiplayer.updateLink(own, { linkExpiresAt: Date.now() + 500 })
  await soon(async () => expect(await found(there)).toEqual(['Plan (your copy)', 'Try (your copy)']))
  await there.draw(branchFileKey, 'Later')
  await live(there, branchFileKey)
  await soon(() => expect(there.links.connectionOf(branchFileKey)?.pendingCount).toBe(0))
})

it('keeps refused changes with their author if another user signs in while the copy is replaced', async () => {
  const { here, there, bob, own, fileKey, draw } = await edited('hers')
  const carol = await createTestUser(cloud)
  // Disconnected first, so that the computer doesn't learn at once that Bob becomes a viewer, and
  // his next change is made as if he could still edit.
  there.links.disconnect(fileKey)
  await here.api.multiplayer.invite(own, bob.email, 'viewer')
  // Keeps the real method, because the spy below replaces it on the object. The replacement
  // applies to one call, and later calls reach the real method again.
  const ask = there.links.link.bind(there.links)
  vi.spyOn(there.links, 'link').mockImplementationOnce(async (...given) => {
    await ask(...given)
    // another user signs in exactly when the new copy replaces the old one
    await there.signIn(await carol.login())
  })
  // the change is sent only after Bob has lost the right to edit
  await draw('Not sent')
  await soon(() => expect(there.drafts.status.uid).toBe(carol.id))
  // Carol's sync must leave the copy alone: it still belongs to Bob, and Carol doesn't see it.
  await there.drafts.sync()
  expect(there.store.ws.getMeta(fileKey)).toMatchObject({ name: 'Plan (your copy)', cloud: { uid: bob.id } })
  expect(await found(there)).toEqual([])
  await there.signIn(await bob.login())
  expect(await found(there)).toContain('Plan (your copy)')
  await live(there, fileKey)
  const drafts = async () => (await there.links.client.call('GET /me/drafts', {})).drafts
  // Exactly one draft at the service shows that the interrupted replacement was completed once Bob
  // was back, and that it didn't create a second one.
  await soon(async () => expect((await drafts()).map(({ name }) => name)).toEqual(['Plan (your copy)']))
})

it('hides a user’s files after logging out, but not after a lost session', async () => {
  const [ada, eve] = [await createTestUser(cloud), await createTestUser(cloud)]
  const here = await at(ada)
  const { api, multiplayer } = here
  const { fileKey } = await api.workspace.createFile({ name: 'Plan' })
  await api.workspace.recordViewed(fileKey)
  await live(here, fileKey)

  // A session of null means that the user has logged out, so the files are hidden. The session
  // with only a user ID further down stands for a lost session, in which they remain visible.
  await multiplayer.setSession(null)
  // this file never belonged to an account
  await api.workspace.createFile({ name: 'Loose' })
  expect(await found(here)).toEqual(['Loose'])
  for (const taking of [api.files.open(fileKey, { mode: 'edit' }), api.workspace.duplicateFile(fileKey)])
    await expect(taking).rejects.toMatchObject({ code: 'forbidden' })

  await multiplayer.setSession({ userId: ada.id })
  expect(await found(here)).toEqual(['Loose', 'Plan'])
  await api.workspace.duplicateFile(fileKey)
  await here.signIn(await eve.login())
  // Eve is the first to sign in after 'Loose' was created, so it becomes hers. That is why Ada no
  // longer finds it afterwards.
  expect(await found(here)).toEqual(['Loose'])
  await here.signIn(await ada.login())
  expect(await found(here)).toEqual(['Plan', 'Plan (Copy)'])
})

it('closes a file for a guest without an account when its link is closed', async () => {
  const here = await at(await createTestUser(cloud))
  const { fileKey: own } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, own)
  await here.api.multiplayer.setLinkAccess(own, 'viewer')
  const answer = await fetch(`${cloud.service.origin}/auth/guest`, { method: 'POST' })
  const { token, user } = (await answer.json()) as { token: string; user: { id: string } }
  const there = await createTestDevice(cloud.service.origin, { live: true })
  ends.push(there.end)
  // A guest has no login, so `at` can't be used. The session is put together from the service's
  // answer and marked as a guest's.
  const session = { server: cloud.service.origin, token, userId: user.id, isGuest: true }
  await there.api.multiplayer.setSession(session)
  const { fileKey } = await there.api.multiplayer.openShared(here.links.record(own)!.key)
  await live(there, fileKey)
  await here.api.multiplayer.setLinkAccess(own, 'none')
  await soon(async () =>
    expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject({ blocked: { code: 'unshared' } }),
  )
})

it('after an account is deleted, its files stay on the computer, also for a new account', async () => {
  const { there, bob, fileKey } = await edited('hers')
  const { api } = there
  const { fileKey: own } = await api.workspace.createFile({ name: 'Mine' })
  await there.draw(own, 'Card')
  await live(there, own)
  // this setting concerns only other users
  await api.multiplayer.setViewersCanCopy(own, false)
  await soon(() => expect(there.links.record(own)?.viewersCanCopy).toBe(false))
  await api.branches.create(own, 'Try')
  await there.links.client.call('DELETE /me', { body: { confirm: bob.email } })
  // The account is deleted by a direct request, so the computer has to be told separately. This is
  // what releases the files from Bob's account instead of hiding them.
  await api.multiplayer.setSession({ userId: bob.id, isDeleted: true })
  const all = ['Mine', 'Plan (your copy)', 'Try']
  await soon(async () => expect(await found(there)).toEqual(all))
  await there.signIn(await (await createTestUser(cloud)).login())
  expect(await found(there)).toEqual(all)
  expect(await there.layers(own)).toEqual(['Card'])
  // The released files are connected again, now for the newly created account, including the one
  // that was only shared with Bob.
  for (const each of [own, fileKey]) await live(there, each)
})

it('releases all files of a deleted account, even if the computer stops meanwhile', async () => {
  const ada = await createTestUser(cloud)
  const here = await at(ada)
  // Sorted as text, like the result of `found`, so 'Draft 10' comes before 'Draft 2'.
  const names = Array.from({ length: 20 }, (_, n) => `Draft ${n}`).sort()
  const files = await Promise.all(names.map((name) => here.api.workspace.createFile({ name })))
  for (const { fileKey } of files) await live(here, fileKey)

  await here.links.client.call('DELETE /me', { body: { confirm: ada.email } })
  const isDeleted = { userId: ada.id, isDeleted: true }
  const unlink = here.links.unlink.bind(here.links)
  // Five files are released, counting down from 4 to 0. The sixth call gets -1 and throws, so the
  // release stops partway through the 20 files.
  let left = 5
  vi.spyOn(here.links, 'unlink').mockImplementation(async (fileKey) => {
    if (--left < 0) throw new Error('the computer stopped')
    await unlink(fileKey)
  })
  // Not awaited, so that the next session arrives while files are still being released. The error
  // becomes the result, which avoids an unhandled rejection and lets the test check it later.
  const told = here.api.multiplayer.setSession(isDeleted).catch((error) => error)
  await here.api.multiplayer.setSession(null)
  await here.api.workspace.createFile({ name: 'New' })
  expect(await found(here)).toEqual([...names, 'New'])
  const folder = await here.quit()
  expect(await told).toMatchObject({ message: 'the computer stopped' })

  const again = await createTestDevice(cloud.service.origin, { live: true, folder })
  ends.push(again.end)
  // Nobody signs in on the restarted computer. Telling it again that the account is deleted has to
  // be enough to release the files that were left.
  await again.api.multiplayer.setSession(isDeleted)
  const after = await again.quit()
  const later = await at(await createTestUser(cloud), after)
  expect(await found(later)).toEqual([...names, 'New'])
  // Being listed isn't enough: opening a file that still belonged to another user would be
  // rejected.
  for (const { fileKey } of files) await later.api.files.open(fileKey, { mode: 'edit' })
})

it('downloads all files before an account is deleted, and reports those that are missing', async () => {
  const ada = await createTestUser(cloud)
  const [here, there] = [await at(ada), await at(ada)]
  const make = async (name: string) => {
    const { fileKey } = await there.api.workspace.createFile({ name })
    await live(there, fileKey)
    return fileKey
  }
  // The key of 'Empty' isn't needed, so its place is skipped.
  const [known, , lost] = [await make('Known'), await make('Empty'), await make('Lost')]
  await here.drafts.sync()
  // Simulate a full cache, which is about to delete local documents.
  vi.spyOn(here.drafts.cache, 'limit').mockResolvedValue(1)
  const evict = vi.spyOn(here.drafts.cache, 'evict')
  await here.drafts.ensureDownloaded(here.file('Known')!.fileKey)
  // Disconnected right after the download, so this copy becomes out of date when 'Drawn since' is
  // added on the other computer. It must be downloaded again, although it's already here.
  here.links.disconnect(here.file('Known')!.fileKey)
  // Created after the sync above, so `here` may not know this file yet. Its layer also needs an
  // image, which has to be downloaded with it.
  const photo = await make('Photo')
  const { sha1 } = await there.api.blobs.put(new Uint8Array(5000).fill(9))
  await there.draw(photo, 'Picture', sha1)
  await there.draw(known, 'Drawn since')
  await soon(() =>
    expect([known, photo].map((key) => there.links.connectionOf(key)?.pendingCount)).toEqual([0, 0]),
  )

  const { key } = there.links.record(lost)!
  here.net.fail = new RegExp(`/files/${key}`)
  // Forgets calls made during the preparation, so that the check below concerns only the download
  // of all files and the time after it.
  evict.mockClear()
  expect(await here.cloud.bringAll()).toEqual({ missing: ['Lost'] })
  // the cache would have been emptied within two seconds
  await new Promise((done) => setTimeout(done, 2100))
  expect(evict).not.toHaveBeenCalled()
  await here.links.client.call('DELETE /me', { body: { confirm: ada.email } })
  await here.api.multiplayer.setSession({ userId: ada.id, isDeleted: true })
  await soon(async () => expect(await found(here)).toEqual(['Empty', 'Known', 'Photo']))
  expect(await here.layers(here.file('Known')!.fileKey)).toEqual(['Drawn since'])
  expect(await here.layers(here.file('Photo')!.fileKey)).toEqual(['Picture'])
  expect(await here.store.blobs.has([sha1])).toEqual([true])
})

it('a new file belongs to the current user, however slowly the service responds', async () => {
  const [ada, eve] = [await createTestUser(cloud), await createTestUser(cloud)]
  const here = await at(ada)
  let answer = () => {}
  const late = new Promise<void>((done) => {
    answer = done
  })
  // Holds back the service's answer about who is signed in, so the file below is created while the
  // sign-in is still unfinished.
  here.net.pass = async (url, given) => {
    if (url.endsWith('/me')) await late
    return given
  }
  const signingIn = here.setSession({
    server: cloud.service.origin,
    token: await eve.login(),
    userId: eve.id,
  })
  const { fileKey } = await here.api.workspace.createFile({ name: 'Eve’s' })
  // The owner is taken from the session that was just set, before the service has confirmed it.
  // Otherwise the file could go to Ada, who was signed in before.
  expect(here.store.ws.getMeta(fileKey).cloud).toMatchObject({ uid: eve.id })
  answer()
  await signingIn
  await live(here, fileKey)
  const { drafts } = await here.links.client.call('GET /me/drafts', {})
  expect(drafts.map(({ name }) => name)).toEqual(['Eve’s'])
})

it('keeps the copies of other users until the service has confirmed who signed in', async () => {
  const { there, bob, fileKey } = await edited('hers')
  const token = await (await createTestUser(cloud)).login()
  // Delays the answer by 300 ms, which leaves time for the two access checks below to run while
  // the new user is still unknown.
  there.net.pass = async (url, answer) => {
    if (url.endsWith('/me')) await new Promise((later) => setTimeout(later, 300))
    return answer
  }
  // No user ID is given, unlike in the previous test, so the computer can't tell yet whether Bob
  // or somebody else is signing in.
  const signingIn = there.setSession({ server: cloud.service.origin, token })
  await Promise.all([
    signingIn,
    there.access.closeInaccessibleFiles(),
    there.access.closeIfInaccessible(fileKey),
  ])
  expect(there.links.record(fileKey)).toMatchObject({ uid: bob.id, role: 'editor' })
})

it('removes files from the lists to which access was lost while the computer was off', async () => {
  const { email, id, login } = await createTestUser(cloud)
  // These values serve both to add and to remove the member. The removal identifies the person by
  // `principal`.
  const team = { team: place.team, principal: `u:${id}`, email }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params: { org: place.org },
    body: { emails: [email], role: 'member' },
  })
  await sayYes(cloud, place.org)
  await cloud.call('owner', 'PUT /teams/:team/members', { params: team, body: { email, role: 'editor' } })
  const owner = await at({ login: async () => cloud.people.owner.token })
  const there = await at({ login })
  // more files than a computer keeps synchronised
  for (let n = 0; n < 10; n++) {
    const { file } = await owner.api.projects.createFile(place.project, { name: `Page ${n}` })
    const { fileKey } = await there.api.multiplayer.openShared(file.key)
    await there.api.workspace.recordViewed(fileKey)
  }
  expect(await found(there)).toHaveLength(10)
  // The computer is off before the user leaves the team, so no connection can report the loss. It
  // has to be discovered after the restart, for all ten files.
  const folder = await there.quit()
  await cloud.call('owner', 'DELETE /teams/:team/members/:principal', { params: team })
  const again = await at({ login }, folder)
  await soon(async () => expect(await found(again)).toEqual([]))
})

it('lists changed copies that earlier versions have hidden, and closes unchanged ones', async () => {
  const ada = await createTestUser(cloud)
  const here = await createTestDevice(cloud.service.origin, { live: true })
  ends.push(here.end)
  const { ws } = here.store
  // Builds the state of a leftover copy by hand: it names an organisation's project as its place,
  // has a user but no key at the service, and is marked as existing only here.
  const leave = async (name: string) => {
    const { fileKey } = await here.api.workspace.createFile({ name })
    const space = { orgId: place.org, key: 'left-behind', teamId: place.team, projectId: place.project }
    await ws.patchFile(fileKey, { space, cloud: { uid: ada.id, key: null, onlyHere: true } })
    await here.api.workspace.recordViewed(fileKey)
    return fileKey
  }
  const [drawn, other] = [await leave('Drawn (your copy)'), await leave('Other (your copy)')]
  // One millisecond ahead, so that the file counts as changed even if all the steps above happened
  // within the same millisecond.
  await ws.patchFile(drawn, { updatedAt: Date.now() + 1 })
  await here.signIn(await ada.login())
  expect(await found(here)).toEqual(['Drawn (your copy)'])
  await live(here, drawn)
  await expect(here.api.files.open(other, { mode: 'edit' })).rejects.toMatchObject({ code: 'forbidden' })
})

it('turns unsent work into a draft when a guest’s access ends or an upload is cancelled', async () => {
  const { here, there, bob, fileKey, draw } = await edited('team')
  there.links.disconnect(fileKey)
  // Don't connect the file when it is opened, so that the change stays unsent.
  const joining = vi.spyOn(there.links, 'connect').mockReturnValue()
  await draw('Not sent')
  // the service reports this to a guest who connects again
  there.net.pass = async (url, answer) =>
    /\/files\/[^/]+$/.test(url)
      ? Response.json({ code: 'guest_expired', error: 'Your guest access has ended' }, { status: 403 })
      : answer
  // The check receives the 403 prepared above, so the unsent layer must be turned into a draft of
  // Bob's own.
  await there.access.closeIfInaccessible(fileKey)
  there.net.pass = async (_, answer) => answer
  joining.mockRestore()
  expect(await found(there)).toEqual(['Plan (your copy)'])
  expect(there.store.ws.getMeta(fileKey)).toMatchObject({ space: null, cloud: { uid: bob.id } })

  here.net.refuse = /\/snapshot/
  // Storing the content is refused, so creating the file may fail, which is ignored. What matters
  // is the local file, which still waits to be uploaded.
  await here.api.projects.createFile(place.project, { name: 'Poster' }).catch(() => {})
  const made = here.file('Poster')!
  expect(here.links.record(made.fileKey)?.pendingUpload).toBe(true)
  await here.uploads.cancel(made.fileKey)
  const { owner } = cloud.people
  await soon(() =>
    expect(here.store.ws.getMeta(made.fileKey)).toMatchObject({ space: null, cloud: { uid: owner.id } }),
  )
  here.net.refuse = /^$/
  expect(await found(here)).toContain('Poster')
  await here.signIn(await (await createTestUser(cloud)).login())
  // The cancelled upload now belongs to the organisation's owner, so the next user of this
  // computer doesn't see it.
  expect(await found(here)).toEqual([])
})

it('closes a guest’s file only once when access ends, even if the service responds late', async () => {
  const { there, fileKey } = await edited('team')
  let answered = () => {}
  const late = new Promise<void>((done) => {
    answered = done
  })
  there.net.pass = async (url, answer) => {
    if (/\/files\/[^/]+$/.test(url)) await late
    return answer
  }
  // Not awaited, because the answer that it needs is held back until the file is seen as closed.
  const closing = there.links.handleRefusal(fileKey, { code: 'guest_expired' })
  await soon(() => expect(there.links.isClosed(fileKey)).toBe(true))
  // Tries to connect during the wait, when the file is closed but the service hasn't answered.
  // This mustn't disturb the closing that is under way. Bob's invitation still stands, so the file
  // ends up connected.
  there.links.retryConnection(fileKey)
  answered()
  await closing
  await live(there, fileKey)
})

it('returns the files of a deleted organisation to their owners, and closes them for everybody else', async () => {
  const { owner, editor } = cloud.people
  // A separate organisation, because this test deletes it and the others still need the shared
  // one.
  const own = await createTestOrganisation(cloud)
  const [here, there] = [
    await at({ login: async () => owner.token }),
    await at({ login: async () => editor.token }),
  ]
  const { fileKey, file } = await here.api.projects.createFile(own.project, { name: 'Brochure' })
  await live(here, fileKey!)
  const { fileKey: copy } = await there.api.multiplayer.openShared(file.key)
  await there.api.workspace.recordViewed(copy)
  await live(there, copy)
  await here.api.orgs.remove(own.org, 'Studio')
  await soon(async () => expect(await found(there)).not.toContain('Brochure'))
  await here.drafts.sync()
  const drafts = await here.api.workspace.listFiles({ in: 'drafts' })
  // The owner's file keeps its local key when it becomes a draft, so it can be found by key and
  // not by name.
  expect(drafts.map((each) => each.fileKey)).toContain(fileKey)
})

it('finishes turning work into a draft if the computer stopped meanwhile', async () => {
  const { there, bob, fileKey, remove, draw } = await edited('team')
  there.links.disconnect(fileKey)
  await remove()
  // Makes each attempt to release the file fail, as if the computer stopped at that step. The spy
  // belongs to this computer's object, so the one that is started from its folder works normally
  // and can finish.
  const stopped = vi.spyOn(there.links, 'unlink').mockRejectedValue(new Error('the computer stopped'))
  await draw('Not sent')
  await soon(() => expect(stopped).toHaveBeenCalled())
  const again = await at(bob, await there.quit())
  await soon(() => expect(again.links.record(fileKey)).toMatchObject({ role: 'owner', uid: bob.id }))
  expect([await found(again), await again.layers(fileKey)]).toEqual([['Plan (your copy)'], ['Not sent']])
})

it('doesn’t show failed transfers of the previous user', async () => {
  const [ada, eve] = [await createTestUser(cloud), await createTestUser(cloud)]
  const here = await at(ada)
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, fileKey)
  let fail = () => {}
  const late = new Promise<never>((_, reject) => {
    fail = () => reject(new TypeError('fetch failed'))
  })
  let asked = 0
  // The counter is raised before it's tested, so it's at least 1 and every request for images gets
  // the unfinished promise. Other requests pass.
  here.net.pass = async (url, answer) => (url.includes('/blobs') && ++asked ? late : answer)
  const { sha1 } = await here.api.blobs.put(new Uint8Array(5003))
  await here.draw(fileKey, 'Photo', sha1)
  await soon(() => expect(asked).toBeGreaterThan(0))
  await here.signIn(await eve.login())
  const told = vi.fn()
  here.tracker.on(told)
  // The spy still runs the real method. Its call proves that the late failure was processed,
  // without which an empty list of transfers would say nothing.
  const warned = vi.spyOn(here.tracker, 'markFailed')
  fail()
  await soon(() => expect(warned).toHaveBeenCalled())
  expect([here.tracker.list(), told.mock.calls]).toEqual([[], []])
})

it('opens the current user’s own copy of a shared file, also after a lost session', async () => {
  const [ada, eve] = [await createTestUser(cloud), await createTestUser(cloud)]
  const here = await at(ada)
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, fileKey)
  await here.api.multiplayer.invite(fileKey, eve.email, 'editor')
  const { key } = here.links.record(fileKey)!
  await here.signIn(await eve.login())
  const own = await here.api.multiplayer.openShared(key)
  // The session has a user but no token, as after a lost session. The same key must still lead to
  // Eve's copy and not to Ada's, which is on this computer too.
  await here.multiplayer.setSession({ userId: eve.id })
  expect(await here.api.multiplayer.openShared(key)).toEqual(own)
})

it('hides files from the next user that were created during a lost session, and copies without a user', async () => {
  const { there, bob, fileKey } = await edited('hers')
  const carol = await createTestUser(cloud)
  // earlier versions stored no user for a local copy
  delete there.links.record(fileKey)!.uid
  // The changed record has to be written to disk, because the test continues on a computer that is
  // started from this folder.
  await there.links.saveLinks()
  const again = await at(bob, await there.quit())
  await live(again, fileKey)
  await again.multiplayer.setSession({ userId: bob.id })
  await again.draw(fileKey, 'Not sent')
  // Created while no session is valid, though the user is known. The file must be hidden from
  // Carol, and be uploaded once Bob signs in again.
  const { fileKey: made } = await again.api.workspace.createFile({ name: 'New' })
  expect(await found(again)).toEqual(['New', 'Plan'])
  await again.signIn(await carol.login())
  expect(await found(again)).toEqual([])
  await again.signIn(await bob.login())
  expect(await found(again)).toEqual(['New', 'Plan'])
  await live(again, made)
})

it('lists a user’s drafts at once, while an upload of the previous user continues', async () => {
  const [ada, eve] = [await createTestUser(cloud), await createTestUser(cloud)]
  const elsewhere = await at(eve)
  const { fileKey } = await elsewhere.api.workspace.createFile({ name: 'Eve’s' })
  await live(elsewhere, fileKey)

  const here = await createTestDevice(cloud.service.origin, { live: true })
  ends.push(here.end)
  await here.api.workspace.createFile({ name: 'Ada’s' })
  let arrive = () => {}
  const arrived = new Promise<void>((done) => {
    arrive = done
  })
  let sent = 0
  here.net.pass = async (url, answer) => {
    // Counts the upload and then holds it back. Other requests aren't affected, so Eve can sign in
    // meanwhile.
    if (url.includes('/snapshot') && ++sent) await arrived
    return answer
  }
  const token = await ada.login()
  // Not awaited, because signing in may take as long as the upload that is being held back.
  void here.signIn(token)
  await soon(() => expect(sent).toBeGreaterThan(0))
  await here.signIn(await eve.login())
  expect(await found(here)).toEqual(['Eve’s'])
  // Releases Ada's upload, so that it doesn't hang when the computer is stopped.
  arrive()
})

it('uploads a user’s images even if the service never responded for those of the previous user', async () => {
  const [ada, eve] = [await createTestUser(cloud), await createTestUser(cloud)]
  const here = await at(ada)
  const { fileKey } = await here.api.workspace.createFile({ name: 'Ada’s' })
  await live(here, fileKey)
  let sent = 0
  here.net.pass = async (url, answer) =>
    /\/blobs\/\w{40}$/.test(url) && ++sent ? new Promise<never>(() => {}) : answer
  const add = async (fileKey: string, fill: number) => {
    const { sha1 } = await here.api.blobs.put(new Uint8Array(5003).fill(fill))
    await here.draw(fileKey, `Photo ${fill}`, sha1)
  }
  for (const fill of [1, 2, 3, 4]) await add(fileKey, fill)
  await soon(() => expect(sent).toBe(4))
  // Affects only new requests. The four transfers of Ada's images keep hanging, and Eve's image
  // must get through although they never finish.
  here.net.pass = async (_, answer) => answer
  await here.signIn(await eve.login())
  const own = await here.api.workspace.createFile({ name: 'Eve’s' })
  await live(here, own.fileKey)
  await add(own.fileKey, 5)
  await soon(() => expect(here.links.connectionOf(own.fileKey)?.pendingCount).toBe(0))
  await soon(() => expect(here.links.record(own.fileKey)).not.toHaveProperty('owed'))
})
