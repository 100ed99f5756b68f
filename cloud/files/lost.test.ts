import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { computer } from '../../src/store/cloud/computer.ts'
import { newcomer } from '../testing/newcomer.ts'
import { organisation, type Place, sayYes } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

// What becomes of the copies on a computer when access to their files ends, or another person sits there.

let cloud: TestCloud
let place: Place
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  place = await organisation(cloud)
})
afterAll(async () => {
  for (const end of ends.toReversed()) await end()
  await cloud.stop()
})

type Computer = Awaited<ReturnType<typeof computer>>
type Newcomer = Awaited<ReturnType<typeof newcomer>>

async function at({ login }: Pick<Newcomer, 'login'>, folder?: string): Promise<Computer> {
  const made = await computer(cloud.service.origin, { live: true, folder })
  ends.push(made.end)
  await made.signIn(await login())
  return made
}
const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check)
const live = ({ links }: Computer, fileKey: string) =>
  soon(() => expect(links.live(fileKey)?.connection).toBe('live'))

/** All that somebody finds on a computer. */
async function found({ api }: Computer): Promise<string[]> {
  const lists = await Promise.all(
    (['drafts', 'recents', 'starred', 'trash'] as const).map((each) => api.workspace.listFiles({ in: each })),
  )
  return [...new Set(lists.flat().map(({ name }) => name))].sort()
}

/** A file of Ada's, or of the organisation's folder, that Bob has open and edits. */
async function edited(where: 'hers' | 'team') {
  const { owner } = cloud.people
  const [ada, bob] = [await newcomer(cloud), await newcomer(cloud)]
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
    await here.api.multiplayer.invite(own, bob.email, 'editor')
  }
  const { fileKey } = await there.api.multiplayer.openShared(here.links.record(own)!.key)
  const { sessionID } = await there.api.files.open(fileKey, { mode: 'edit' })
  await there.api.workspace.recordViewed(fileKey)
  await live(there, fileKey)
  const remove = () => here.api.multiplayer.removeMember(own, bob.email)
  const draw = async (name: string) => {
    await there.api.files.close(fileKey, sessionID)
    await there.draw(fileKey, name)
  }
  return { here, there, bob, own, fileKey, remove, draw }
}

it('closes an organisation’s file for whoever is taken out, though they have it open', async () => {
  const { there, fileKey, remove, draw } = await edited('team')
  expect(await found(there)).toEqual(['Plan'])
  const lists = vi.fn()
  there.store.ws.events.on(lists)
  await remove()
  await soon(async () =>
    expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject({ blocked: { code: 'unshared' } }),
  )
  expect(await found(there)).toEqual([])
  expect(lists).toHaveBeenCalled()
  // what their hand was still drawing comes a moment later
  await draw('Last stroke')
  await soon(async () => expect(await found(there)).toEqual(['Plan (your copy)']))
  expect(await there.layers(fileKey)).toEqual(['Last stroke'])
  await live(there, fileKey)
})

it('gives everybody a draft of an organisation’s file that a restored service never heard of', async () => {
  const { here, there, own, fileKey, draw } = await edited('team')
  await draw('Card')
  await soon(async () => expect(await here.layers(own)).toEqual(['Card']))
  const { key } = here.links.record(own)!
  for (const computer of [here, there]) computer.links.part(computer === here ? own : fileKey)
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
    await computer.access.check(copy)
    expect(computer.store.ws.getMeta(copy)).toMatchObject({
      space: null,
      cloud: { uid: computer.links.userId },
    })
    expect(await computer.layers(copy)).toEqual(['Card'])
    await live(computer, copy)
  }
})

it('leaves an editor their copy of somebody’s file, unless viewers may not copy it', async () => {
  const open = await edited('hers')
  await open.remove()
  await soon(async () => expect(await found(open.there)).toEqual(['Plan (your copy)']))

  const kept = await edited('hers')
  await kept.here.api.multiplayer.setViewersCanCopy(kept.own, false)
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

/** Bob has a file of Ada's on two computers. */
async function onTwoComputers() {
  const [ada, bob] = [await newcomer(cloud), await newcomer(cloud)]
  const [here, one, two] = [await at(ada), await at(bob), await at(bob)]
  const { fileKey: own } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, own)
  await here.api.multiplayer.invite(own, bob.email, 'editor')
  const { key } = here.links.record(own)!
  const copies = [await one.copies.open(key), await two.copies.open(key)] as const
  await here.draw(own, 'Card')
  for (const [i, each] of [one, two].entries())
    await soon(async () => expect(await each.layers(copies[i]!)).toEqual(['Card']))
  return { here, own, bob, one, two, copies }
}

it.each([
  ['one copy where nobody drew in either', false, 1],
  ['one copy though one of them comes back later', true, 1],
  ['a copy of each where they drew in one', true, 2],
])('leaves whoever had somebody’s file on two computers %s', async (_, isLater, count) => {
  const { here, own, bob, one, two, copies } = await onTwoComputers()
  let other = two
  if (isLater) {
    if (count > 1) {
      two.links.part(copies[1])
      await two.draw(copies[1], 'Last stroke')
    }
    const folder = await two.quit()
    await here.api.multiplayer.removeMember(own, bob.email)
    await soon(async () => expect(await found(one)).toEqual(['Plan (your copy)']))
    await soon(() => expect(one.links.live(copies[0])?.connection).toBe('live'))
    other = await at(bob, folder)
  } else await here.api.multiplayer.removeMember(own, bob.email)
  await soon(async () => {
    const { drafts } = await one.links.client.call('GET /me/drafts', {})
    expect(drafts).toHaveLength(count)
    for (const each of [one, other]) {
      await each.drafts.refresh()
      expect(await each.api.workspace.listFiles({ in: 'drafts' })).toHaveLength(count)
    }
    expect(other.links.live(copies[1])?.connection).toBe('live')
  })
  expect(await other.layers(copies[1])).toEqual(count > 1 ? ['Card', 'Last stroke'] : ['Card'])
})

it('keeps what somebody draws in the copy that another computer made, though theirs is still here', async () => {
  const { here, own, bob, two, copies } = await onTwoComputers()
  const { sessionID } = await two.api.files.open(copies[1], { mode: 'edit' })
  two.net.refuse = /POST .*me\/drafts/
  await here.api.multiplayer.removeMember(own, bob.email)
  const other = await soon(async () => {
    await two.drafts.refresh()
    const drafts = await two.api.workspace.listFiles({ in: 'drafts' })
    expect(drafts).toHaveLength(2)
    return drafts.find(({ fileKey }) => fileKey !== copies[1])!.fileKey
  })
  await soon(() => two.draw(other, 'First'))
  two.links.part(other)
  await two.draw(other, 'Unsent')
  await two.api.files.close(copies[1], sessionID)
  two.net.refuse = /^$/
  await two.drafts.sync()
  expect(await two.layers(other)).toEqual(['Card', 'First', 'Unsent'])
  await live(two, copies[1])
})

it('leaves a copy the name that somebody gave it before the one of another computer came', async () => {
  const { here, own, bob, one, two, copies } = await onTwoComputers()
  two.net.refuse = /me\/drafts/
  await here.api.multiplayer.removeMember(own, bob.email)
  await soon(() => expect(one.links.record(copies[0])?.role).toBe('owner'))
  await soon(() => expect(two.file('Plan (your copy)')?.cloud).toBeTruthy())
  await two.api.workspace.renameFile(copies[1], 'Mine')
  two.net.refuse = /^$/
  await two.drafts.sync()
  await live(two, copies[1])
  await two.drafts.refresh()
  expect(await found(two)).toEqual(['Mine', 'Plan (your copy)'])
})

it('makes a copy its person’s own when the link that they had it by expires, and what they drew in a branch of it', async () => {
  const [ada, bob] = [await newcomer(cloud), await newcomer(cloud)]
  const [here, there] = [await at(ada), await at(bob)]
  const { fileKey: own } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, own)
  await here.api.multiplayer.setLinkAccess(own, 'editor')
  const { fileKey } = await there.api.multiplayer.openShared(here.links.record(own)!.key)
  await live(there, fileKey)
  const { branchFileKey } = await there.api.branches.create(fileKey, 'Try')
  await live(there, branchFileKey)
  await here.api.multiplayer.updateLink(own, { linkExpiresAt: Date.now() + 500 })
  await soon(async () => expect(await found(there)).toEqual(['Plan (your copy)', 'Try (your copy)']))
  await there.draw(branchFileKey, 'Later')
  await live(there, branchFileKey)
  await soon(() => expect(there.links.live(branchFileKey)?.pendingCount).toBe(0))
})

it('keeps refused work with its author, whoever logs in while the fresh copy comes', async () => {
  const { here, there, bob, own, fileKey, draw } = await edited('hers')
  const carol = await newcomer(cloud)
  there.links.part(fileKey)
  await here.api.multiplayer.invite(own, bob.email, 'viewer')
  const ask = there.links.link.bind(there.links)
  vi.spyOn(there.links, 'link').mockImplementationOnce(async (...given) => {
    await ask(...given)
    // at the very moment at which the room has another copy
    await there.signIn(await carol.login())
  })
  // its room hears of it when it is too late
  await draw('Not sent')
  await soon(() => expect(there.drafts.status.uid).toBe(carol.id))
  await there.drafts.sync()
  expect(there.store.ws.getMeta(fileKey)).toMatchObject({ name: 'Plan (your copy)', cloud: { uid: bob.id } })
  expect(await found(there)).toEqual([])
  await there.signIn(await bob.login())
  expect(await found(there)).toContain('Plan (your copy)')
  await live(there, fileKey)
  const drafts = async () => (await there.links.client.call('GET /me/drafts', {})).drafts
  await soon(async () => expect((await drafts()).map(({ name }) => name)).toEqual(['Plan (your copy)']))
})

it('shows nobody’s files after a log-out, and those of who only lost their session', async () => {
  const [ada, eve] = [await newcomer(cloud), await newcomer(cloud)]
  const here = await at(ada)
  const { api, multiplayer } = here
  const { fileKey } = await api.workspace.createFile({ name: 'Plan' })
  await api.workspace.recordViewed(fileKey)
  await live(here, fileKey)

  await multiplayer.setSession(null)
  // it never was anybody's
  await api.workspace.createFile({ name: 'Loose' })
  expect(await found(here)).toEqual(['Loose'])
  for (const taking of [api.files.open(fileKey, { mode: 'edit' }), api.workspace.duplicateFile(fileKey)])
    await expect(taking).rejects.toMatchObject({ code: 'forbidden' })

  await multiplayer.setSession({ userId: ada.id })
  expect(await found(here)).toEqual(['Loose', 'Plan'])
  await api.workspace.duplicateFile(fileKey)
  await here.signIn(await eve.login())
  expect(await found(here)).toEqual(['Loose'])
  await here.signIn(await ada.login())
  expect(await found(here)).toEqual(['Plan', 'Plan (Copy)'])
})

it('closes a file for whoever looked at it without an account, once its link is closed', async () => {
  const here = await at(await newcomer(cloud))
  const { fileKey: own } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, own)
  await here.api.multiplayer.setLinkAccess(own, 'viewer')
  const answer = await fetch(`${cloud.service.origin}/auth/guest`, { method: 'POST' })
  const { token, user } = (await answer.json()) as { token: string; user: { id: string } }
  const there = await computer(cloud.service.origin, { live: true })
  ends.push(there.end)
  const session = { server: cloud.service.origin, token, userId: user.id, isGuest: true }
  await there.api.multiplayer.setSession(session)
  const { fileKey } = await there.api.multiplayer.openShared(here.links.record(own)!.key)
  await live(there, fileKey)
  await here.api.multiplayer.setLinkAccess(own, 'none')
  await soon(async () =>
    expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject({ blocked: { code: 'unshared' } }),
  )
})

it('leaves whoever deletes their account the files of their computer, also under a new one', async () => {
  const { there, bob, fileKey } = await edited('hers')
  const { api } = there
  const { fileKey: own } = await api.workspace.createFile({ name: 'Mine' })
  await there.draw(own, 'Card')
  await live(there, own)
  // that is said of others
  await api.multiplayer.setViewersCanCopy(own, false)
  await soon(() => expect(there.links.record(own)?.viewersCanCopy).toBe(false))
  await api.branches.create(own, 'Try')
  await there.links.client.call('DELETE /me', { body: { confirm: bob.email } })
  await api.multiplayer.setSession({ userId: bob.id, isDeleted: true })
  const all = ['Mine', 'Plan (your copy)', 'Try']
  await soon(async () => expect(await found(there)).toEqual(all))
  await there.signIn(await (await newcomer(cloud)).login())
  expect(await found(there)).toEqual(all)
  expect(await there.layers(own)).toEqual(['Card'])
  for (const each of [own, fileKey]) await live(there, each)
})

it('gives all files of a deleted account to the computer, though somebody goes on at once and the computer stops', async () => {
  const ada = await newcomer(cloud)
  const here = await at(ada)
  const names = Array.from({ length: 20 }, (_, n) => `Draft ${n}`).sort()
  const files = await Promise.all(names.map((name) => here.api.workspace.createFile({ name })))
  for (const { fileKey } of files) await live(here, fileKey)

  await here.links.client.call('DELETE /me', { body: { confirm: ada.email } })
  const isDeleted = { userId: ada.id, isDeleted: true }
  const unlink = here.links.unlink.bind(here.links)
  let left = 5
  vi.spyOn(here.links, 'unlink').mockImplementation(async (fileKey) => {
    if (--left < 0) throw new Error('the computer stopped')
    await unlink(fileKey)
  })
  const told = here.api.multiplayer.setSession(isDeleted).catch((error) => error)
  await here.api.multiplayer.setSession(null)
  await here.api.workspace.createFile({ name: 'New' })
  expect(await found(here)).toEqual([...names, 'New'])
  const folder = await here.quit()
  expect(await told).toMatchObject({ message: 'the computer stopped' })

  const again = await computer(cloud.service.origin, { live: true, folder })
  ends.push(again.end)
  await again.api.multiplayer.setSession(isDeleted)
  const after = await again.quit()
  const later = await at(await newcomer(cloud), after)
  expect(await found(later)).toEqual([...names, 'New'])
  for (const { fileKey } of files) await later.api.files.open(fileKey, { mode: 'edit' })
})

it('brings what other devices drew before an account is deleted, and says what it couldn’t get', async () => {
  const ada = await newcomer(cloud)
  const [here, there] = [await at(ada), await at(ada)]
  const make = async (name: string) => {
    const { fileKey } = await there.api.workspace.createFile({ name })
    await live(there, fileKey)
    return fileKey
  }
  const [known, , lost] = [await make('Known'), await make('Empty'), await make('Lost')]
  await here.drafts.sync()
  // a full cache is about to make room
  vi.spyOn(here.drafts.cache, 'limit').mockResolvedValue(1)
  const evict = vi.spyOn(here.drafts.cache, 'evict')
  await here.drafts.ensureLocal(here.file('Known')!.fileKey)
  here.links.part(here.file('Known')!.fileKey)
  const photo = await make('Photo')
  const { sha1 } = await there.api.blobs.put(new Uint8Array(5000).fill(9))
  await there.draw(photo, 'Picture', sha1)
  await there.draw(known, 'Drawn since')
  await soon(() => expect([known, photo].map((key) => there.links.live(key)?.pendingCount)).toEqual([0, 0]))

  const { key } = there.links.record(lost)!
  here.net.fail = new RegExp(`/files/${key}`)
  evict.mockClear()
  expect(await here.cloud.bringAll()).toEqual({ missing: ['Lost'] })
  // it was to happen within two seconds
  await new Promise((done) => setTimeout(done, 2100))
  expect(evict).not.toHaveBeenCalled()
  await here.links.client.call('DELETE /me', { body: { confirm: ada.email } })
  await here.api.multiplayer.setSession({ userId: ada.id, isDeleted: true })
  await soon(async () => expect(await found(here)).toEqual(['Empty', 'Known', 'Photo']))
  expect(await here.layers(here.file('Known')!.fileKey)).toEqual(['Drawn since'])
  expect(await here.layers(here.file('Photo')!.fileKey)).toEqual(['Picture'])
  expect(await here.store.blobs.has([sha1])).toEqual([true])
})

it('makes a file for who is logged in, however slow the service is', async () => {
  const [ada, eve] = [await newcomer(cloud), await newcomer(cloud)]
  const here = await at(ada)
  let answer = () => {}
  const late = new Promise<void>((done) => {
    answer = done
  })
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
  expect(here.store.ws.getMeta(fileKey).cloud).toMatchObject({ uid: eve.id })
  answer()
  await signingIn
  await live(here, fileKey)
  const { drafts } = await here.links.client.call('GET /me/drafts', {})
  expect(drafts.map(({ name }) => name)).toEqual(['Eve’s'])
})

it('takes nobody’s copies for lost before the service has said who logged in', async () => {
  const { there, bob, fileKey } = await edited('hers')
  const token = await (await newcomer(cloud)).login()
  there.net.pass = async (url, answer) => {
    if (url.endsWith('/me')) await new Promise((later) => setTimeout(later, 300))
    return answer
  }
  const signingIn = there.setSession({ server: cloud.service.origin, token })
  await Promise.all([signingIn, there.access.checkOthers(), there.access.check(fileKey)])
  expect(there.links.record(fileKey)).toMatchObject({ uid: bob.id, role: 'editor' })
})

it('takes what a person lost while their computer was off out of its lists, too', async () => {
  const { email, id, login } = await newcomer(cloud)
  const team = { team: place.team, principal: `u:${id}`, email }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params: { org: place.org },
    body: { emails: [email], role: 'member' },
  })
  await sayYes(cloud, place.org)
  await cloud.call('owner', 'PUT /teams/:team/members', { params: team, body: { email, role: 'editor' } })
  const owner = await at({ login: async () => cloud.people.owner.token })
  const there = await at({ login })
  // more than a computer keeps in step
  for (let n = 0; n < 10; n++) {
    const { file } = await owner.api.projects.createFile(place.project, { name: `Page ${n}` })
    const { fileKey } = await there.api.multiplayer.openShared(file.key)
    await there.api.workspace.recordViewed(fileKey)
  }
  expect(await found(there)).toHaveLength(10)
  const folder = await there.quit()
  await cloud.call('owner', 'DELETE /teams/:team/members/:principal', { params: team })
  const again = await at({ login }, folder)
  await soon(async () => expect(await found(again)).toEqual([]))
})

it('gives people what they drew in copies that earlier builds left in no list, and closes the others', async () => {
  const ada = await newcomer(cloud)
  const here = await computer(cloud.service.origin, { live: true })
  ends.push(here.end)
  const { ws } = here.store
  const leave = async (name: string) => {
    const { fileKey } = await here.api.workspace.createFile({ name })
    const space = { orgId: place.org, key: 'left-behind', teamId: place.team, projectId: place.project }
    await ws.patchFile(fileKey, { space, cloud: { uid: ada.id, key: null, onlyHere: true } })
    await here.api.workspace.recordViewed(fileKey)
    return fileKey
  }
  const [drawn, other] = [await leave('Drawn (your copy)'), await leave('Other (your copy)')]
  await ws.patchFile(drawn, { updatedAt: Date.now() + 1 })
  await here.signIn(await ada.login())
  expect(await found(here)).toEqual(['Drawn (your copy)'])
  await live(here, drawn)
  await expect(here.api.files.open(other, { mode: 'edit' })).rejects.toMatchObject({ code: 'forbidden' })
})

it('makes a draft of a guest’s unsent work when their time is over, and of an upload that is cancelled', async () => {
  const { here, there, bob, fileKey, draw } = await edited('team')
  there.links.part(fileKey)
  // opening the file would connect it, and the work might arrive
  const joining = vi.spyOn(there.links, 'join').mockReturnValue()
  await draw('Not sent')
  // the service says it to whoever comes back
  there.net.pass = async (url, answer) =>
    /\/files\/[^/]+$/.test(url)
      ? Response.json({ code: 'guest_expired', error: 'Your guest access has ended' }, { status: 403 })
      : answer
  await there.access.check(fileKey)
  there.net.pass = async (_, answer) => answer
  joining.mockRestore()
  expect(await found(there)).toEqual(['Plan (your copy)'])
  expect(there.store.ws.getMeta(fileKey)).toMatchObject({ space: null, cloud: { uid: bob.id } })

  here.net.refuse = /\/snapshot/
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
  await here.signIn(await (await newcomer(cloud)).login())
  expect(await found(here)).toEqual([])
})

it('closes a guest’s file at once when their time is over: an answer that comes late would close it again behind them', async () => {
  const { there, fileKey } = await edited('team')
  let answered = () => {}
  const late = new Promise<void>((done) => {
    answered = done
  })
  there.net.pass = async (url, answer) => {
    if (/\/files\/[^/]+$/.test(url)) await late
    return answer
  }
  const closing = there.links.refuse(fileKey, { code: 'guest_expired' })
  await soon(() => expect(there.links.isClosed(fileKey)).toBe(true))
  there.links.knock(fileKey)
  answered()
  await closing
  await live(there, fileKey)
})

it('gives the files of a deleted organisation back to their owners, and closes them for everybody else', async () => {
  const { owner, editor } = cloud.people
  const own = await organisation(cloud)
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
  expect(drafts.map((each) => each.fileKey)).toContain(fileKey)
})

it('goes on after a start where a computer stopped while work was becoming a draft', async () => {
  const { there, bob, fileKey, remove, draw } = await edited('team')
  there.links.part(fileKey)
  await remove()
  const stopped = vi.spyOn(there.links, 'unlink').mockRejectedValue(new Error('the computer stopped'))
  await draw('Not sent')
  await soon(() => expect(stopped).toHaveBeenCalled())
  const again = await at(bob, await there.quit())
  await soon(() => expect(again.links.record(fileKey)).toMatchObject({ role: 'owner', uid: bob.id }))
  expect([await found(again), await again.layers(fileKey)]).toEqual([['Plan (your copy)'], ['Not sent']])
})

it('tells nobody of the transfers of who sat here before, though they fail later', async () => {
  const [ada, eve] = [await newcomer(cloud), await newcomer(cloud)]
  const here = await at(ada)
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, fileKey)
  let fail = () => {}
  const late = new Promise<never>((_, reject) => {
    fail = () => reject(new TypeError('fetch failed'))
  })
  let asked = 0
  here.net.pass = async (url, answer) => (url.includes('/blobs') && ++asked ? late : answer)
  const { sha1 } = await here.api.blobs.put(new Uint8Array(5003))
  await here.draw(fileKey, 'Photo', sha1)
  await soon(() => expect(asked).toBeGreaterThan(0))
  await here.signIn(await eve.login())
  const told = vi.fn()
  here.tracker.on(told)
  const warned = vi.spyOn(here.tracker, 'failed')
  fail()
  await soon(() => expect(warned).toHaveBeenCalled())
  expect([here.tracker.list(), told.mock.calls]).toEqual([[], []])
})

it('opens a shared file as the copy of who sits here, also once their session is lost', async () => {
  const [ada, eve] = [await newcomer(cloud), await newcomer(cloud)]
  const here = await at(ada)
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await live(here, fileKey)
  await here.api.multiplayer.invite(fileKey, eve.email, 'editor')
  const { key } = here.links.record(fileKey)!
  await here.signIn(await eve.login())
  const own = await here.api.multiplayer.openShared(key)
  await here.multiplayer.setSession({ userId: eve.id })
  expect(await here.api.multiplayer.openShared(key)).toEqual(own)
})

it('keeps what is made while a session is lost, and copies that name nobody, from whoever logs in next', async () => {
  const { there, bob, fileKey } = await edited('hers')
  const carol = await newcomer(cloud)
  // as earlier builds left them
  delete there.links.record(fileKey)!.uid
  await there.links.keep()
  const again = await at(bob, await there.quit())
  await live(again, fileKey)
  await again.multiplayer.setSession({ userId: bob.id })
  await again.draw(fileKey, 'Not sent')
  const { fileKey: made } = await again.api.workspace.createFile({ name: 'New' })
  expect(await found(again)).toEqual(['New', 'Plan'])
  await again.signIn(await carol.login())
  expect(await found(again)).toEqual([])
  await again.signIn(await bob.login())
  expect(await found(again)).toEqual(['New', 'Plan'])
  await live(again, made)
})

it('lists a person’s drafts at once, though an upload of who sat here before goes on', async () => {
  const [ada, eve] = [await newcomer(cloud), await newcomer(cloud)]
  const elsewhere = await at(eve)
  const { fileKey } = await elsewhere.api.workspace.createFile({ name: 'Eve’s' })
  await live(elsewhere, fileKey)

  const here = await computer(cloud.service.origin, { live: true })
  ends.push(here.end)
  await here.api.workspace.createFile({ name: 'Ada’s' })
  let arrive = () => {}
  const arrived = new Promise<void>((done) => {
    arrive = done
  })
  let sent = 0
  here.net.pass = async (url, answer) => {
    if (url.includes('/snapshot') && ++sent) await arrived
    return answer
  }
  const token = await ada.login()
  void here.signIn(token)
  await soon(() => expect(sent).toBeGreaterThan(0))
  await here.signIn(await eve.login())
  expect(await found(here)).toEqual(['Eve’s'])
  arrive()
})

it('sends a person’s pictures, though the service never answered for those of who sat here before', async () => {
  const [ada, eve] = [await newcomer(cloud), await newcomer(cloud)]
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
  here.net.pass = async (_, answer) => answer
  await here.signIn(await eve.login())
  const own = await here.api.workspace.createFile({ name: 'Eve’s' })
  await live(here, own.fileKey)
  await add(own.fileKey, 5)
  await soon(() => expect(here.links.live(own.fileKey)?.pendingCount).toBe(0))
  await soon(() => expect(here.links.record(own.fileKey)).not.toHaveProperty('owed'))
})
