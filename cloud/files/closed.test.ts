/*
 * Checks what a person can still do with somebody else's file while their access to it changes, by
 * running simulated computers against one test cloud. `shared` takes a draft from its owner's
 * computer to a second user's. `leaving` and `seen` then measure, on that second computer, which
 * copies succeed and what shows without opening the file. The owner's changes reach the other
 * computer with a delay, so the tests poll its state before they measure. The cloud and the list
 * `ends` serve the whole file, while each test creates a file of its own.
 */
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { CLIP_DIM, TEXT_DIM } from '../../src/shared/store/index.ts'
import { createTestDevice } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { createTestOrganisation } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
/**
 * How to end the computers, in the order they were made. Each is added before its computer signs
 * in, so that a failed sign-in doesn't leave it running.
 */
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
// A computer from `offline` works in the folder of an earlier one, so the later one ends first.
// The cloud stops after them, as they are its clients.
afterAll(async () => {
  for (const end of ends.toReversed()) await end()
  await cloud.stop()
})

type Computer = Awaited<ReturnType<typeof createTestDevice>>

async function at(who: Awaited<ReturnType<typeof createTestUser>>): Promise<Computer> {
  const made = await createTestDevice(cloud.service.origin, { live: true })
  ends.push(made.end)
  await made.signIn(await who.login())
  return made
}

/** Starts a computer again without a connection. */
async function offline(before: Computer, { id: userId, login }: Awaited<ReturnType<typeof createTestUser>>) {
  // `quit` hands over the folder of the computer that ended, and the new one starts on it. What it
  // knows of a file can therefore come from nowhere but that folder.
  const after = await createTestDevice(cloud.service.origin, { folder: await before.quit() })
  ends.push(after.end)
  // Has to come before `setSession`. With a connection, the session could fetch the current
  // access, and a test would no longer show what the computer remembers.
  after.net.isDown = true
  await after.setSession({ server: cloud.service.origin, token: await login(), userId })
  return after
}

/** Creates a draft of Ada's. `lets` gives Bob access to it, and he opens it on his computer. */
async function shared(lets: (owner: Computer['api'], fileKey: string, email: string) => Promise<unknown>) {
  const [ada, bob] = [await createTestUser(cloud), await createTestUser(cloud)]
  const [here, there] = [await at(ada), await at(bob)]
  const { fileKey: own } = await here.api.workspace.createFile({ name: 'Plan' })
  // Throws while the draft has no record or its upload is pending, so that `waitFor` tries again.
  // Once it passes, the record has the key that the other computer opens.
  const arrived = () => {
    const record = here.links.record(own)
    expect(record && !record.pendingUpload).toBe(true)
    return record!
  }
  const { key } = await vi.waitFor(arrived)
  await lets(here.api, own, bob.email)
  // The same file has two local keys: `own` on the owner's computer and `fileKey` on Bob's. Each
  // works only with the API of its computer; `key` is what links them.
  const { fileKey } = await there.api.multiplayer.openShared(key)
  await vi.waitFor(() => expect(there.links.connectionOf(fileKey)?.connection).toBe('live'))
  return { here, there, bob, own, fileKey }
}

/**
 * Tries to copy a file's content in all possible ways. Returns "left" for each that succeeds, otherwise the error code.
 */
async function leaving({ api }: Computer, fileKey: string) {
  // The file's key is part of the name, so tests with different files don't write to the same
  // path.
  const path = join(process.env.TMPDIR ?? '/tmp', `${fileKey}.out`)
  // The ways start together, and their order is that of the answers: the first test reads the
  // first one as the duplicate. A way added here also needs a larger count in `NONE`.
  const ways = [
    api.workspace.duplicateFile(fileKey),
    api.files.duplicateVersion(fileKey, 'none'),
    api.files.exportLocalCopy(fileKey, path),
    api.files.exportFigBytes(fileKey),
    api.previews.exportHtml(fileKey, { snapshot: new Uint8Array(), options: {} } as never, path),
  ]
  // With `allSettled`, a refused way doesn't hide how the others ended. A rejection without a code
  // gives undefined, which doesn't pass for "forbidden".
  const answers = await Promise.allSettled(ways)
  return answers.map((answer) => (answer.status === 'rejected' ? answer.reason.code : 'left'))
}
/** A PNG image of one pixel. */
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const NONE = Array(5).fill('forbidden')

/** Stores what an open editor stores: the file's thumbnail, and an entry with an image for the search. */
async function pictured({ api }: Computer, fileKey: string) {
  const png = new Uint8Array(Buffer.from(PIXEL, 'base64'))
  await api.files.saveThumbnail(fileKey, png)
  // `seen` depends on these values: it searches for "secret" and asks for the image of node 1:1.
  const doc = {
    fileKey,
    fileName: 'Plan',
    nodeId: '1:1',
    kind: 'frame',
    name: 'Secret',
    pageId: '0:1',
  } as const
  const more = { pageName: 'Page', version: '1', text: '', width: 1, height: 1, modifiedAt: 1 }
  const vectors = { clip: new Float32Array(CLIP_DIM), text: new Float32Array(TEXT_DIM) }
  await api.search.upsert([{ doc: { ...doc, ...more }, vectors, thumb: png }])
}

/**
 * Returns what can be seen of a file without opening it: whether it has a thumbnail, a search result and an image in
 * it.
 */
async function seen({ api }: Computer, fileKey: string) {
  const { thumbnail } = await api.workspace.getFile(fileKey)
  const hits = await api.search.query({ text: 'secret', sort: 'relevance' })
  const found = hits.some(({ doc }) => doc.fileKey === fileKey)
  return [thumbnail !== null, found, (await api.search.thumb(fileKey, '1:1')) !== null]
}

it('prevents copies of a file that viewers may not copy, also after a viewer is removed', async () => {
  const { here, there, bob, own, fileKey } = await shared(({ multiplayer }, own, email) =>
    multiplayer.invite(own, email, 'viewer'),
  )
  // Shows that copying worked before the owner forbids it; otherwise the refusals below would
  // prove nothing. The other four answers aren't compared.
  expect((await leaving(there, fileKey)).slice(0, 1)).toEqual(['left'])
  await here.api.multiplayer.setViewersCanCopy(own, false)
  await vi.waitFor(async () =>
    expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject({ canExport: false }),
  )
  expect(await leaving(there, fileKey)).toEqual(NONE)
  await pictured(there, fileKey)
  // Forbidding copies leaves the thumbnail and the search as they were. The same three values turn
  // false below, once Bob is removed.
  expect(await seen(there, fileKey)).toEqual([true, true, true])

  await here.api.multiplayer.removeMember(own, bob.email)
  await vi.waitFor(async () =>
    expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject({ blocked: { code: 'unshared' } }),
  )
  expect(await seen(there, fileKey)).toEqual([false, false, false])
  // The restart without a connection shows that the block is kept in the folder, not just in the
  // memory of the running program.
  const later = await offline(there, bob)
  expect(await leaving(later, fileKey)).toEqual(NONE)
  expect(await seen(later, fileKey)).toEqual([false, false, false])
})

it('knows without a connection that a user may only play the prototype', async () => {
  const { there, bob, fileKey } = await shared(({ devMode }, own, email) =>
    devMode.invitePrototype(own, email),
  )
  const later = await offline(there, bob)
  expect(await later.api.multiplayer.fileState(fileKey)).toMatchObject({ prototypeOnly: true })
  expect(await leaving(later, fileKey)).toEqual(NONE)
})

it('opens a file again as soon as the user is invited again, or the link’s password is removed', async () => {
  const { here, there, bob, own, fileKey } = await shared(async ({ multiplayer }, own, email) => {
    await multiplayer.invite(own, email, 'viewer')
    await multiplayer.setViewersCanCopy(own, false)
  })
  const { invite, removeMember, setLinkAccess, setLinkPassword } = here.api.multiplayer
  // Compares just the fields given, so each call names what matters at that step.
  const becomes = (state: object) =>
    vi.waitFor(async () => expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject(state))
  await removeMember(own, bob.email)
  await becomes({ blocked: { code: 'unshared' } })
  await invite(own, bob.email, 'editor')
  await becomes({ blocked: null, role: 'editor', connection: 'live' })

  // With a link that has a password, a removed member ends up locked out by the password instead
  // of "unshared", as above.
  await setLinkAccess(own, 'editor')
  await setLinkPassword(own, 'a long secret')
  await removeMember(own, bob.email)
  await becomes({ locked: true })
  await setLinkPassword(own, null)
  const { key } = here.links.record(own)!
  // Opening the link again leads to the local file that Bob already had, not to a second one.
  expect(await there.api.multiplayer.openShared(key)).toEqual({ fileKey })
  await becomes({ locked: false, connection: 'live' })
})

it('a removed viewer keeps a copy, which the next user of the computer doesn’t see', async () => {
  const { here, there, bob, own } = await shared(({ multiplayer }, own, email) =>
    multiplayer.invite(own, email, 'viewer'),
  )
  const drafts = async () => (await there.api.workspace.listFiles({ in: 'drafts' })).map(({ name }) => name)
  await here.api.multiplayer.removeMember(own, bob.email)
  await vi.waitFor(async () => expect(await drafts()).toEqual(['Plan (your copy)']))
  // Another user signs in on the same running computer, so the copy is still in its folder but
  // must not be listed.
  await there.signIn(await (await createTestUser(cloud)).login())
  expect(await drafts()).toEqual([])
})

it('after losing access through a team, an invited user can still play the prototype', async () => {
  const { editor, owner } = cloud.people
  const { org, team, project } = await createTestOrganisation(cloud)
  // These people come with the cloud and have a token already. Wrapping it as `login` lets `at`
  // treat them like new users.
  const ben = { ...editor, login: async () => editor.token }
  const [here, there] = [await at({ ...owner, login: async () => owner.token }), await at(ben)]
  const { file } = await here.api.projects.createFile(project, { name: 'Plan' })
  const { fileKey } = await there.api.multiplayer.openShared(file.key)
  const { email } = editor
  const params = { key: file.key, team, principal: `u:${editor.id}`, email }
  const invite = () => cloud.call('owner', 'PUT /files/:key/prototype-members', { params, body: { email } })
  const uninvite = () => cloud.call('owner', 'DELETE /files/:key/prototype-members/:email', { params })
  const join = () =>
    cloud.call('owner', 'PUT /teams/:team/members', { params, body: { email, role: 'editor' } })
  const leave = () => cloud.call('owner', 'DELETE /teams/:team/members/:principal', { params })
  const openTeam = (orgAccess: 'editor' | 'none') =>
    cloud.call('owner', 'PATCH /teams/:team', { params, body: { orgAccess } })

  const becomes = (state: object) =>
    vi.waitFor(async () => expect(await there.api.multiplayer.fileState(fileKey)).toMatchObject(state))
  const player = { connection: 'live', role: 'viewer', prototypeOnly: true, blocked: null }
  const drawing = { connection: 'live', role: 'editor', prototypeOnly: false, blocked: null }
  const closed = { blocked: { code: 'unshared' } }
  // Each step builds on the state that the one before left. After `join` and `invite` the user has
  // both kinds of access and the team's wins; `leave` then uncovers the invitation to the
  // prototype, and `uninvite` takes the last access away.
  const steps = [
    [join, drawing],
    [invite, drawing],
    [leave, player],
    [uninvite, closed],
    [invite, player],
    [uninvite, closed],
    [() => openTeam('editor'), drawing],
    [invite, drawing],
    [() => openTeam('none'), player],
    [uninvite, closed],
    [join, drawing],
  ] as const
  for (const [step, expected] of steps) {
    // Some steps, such as `invite` after `join`, expect the state that was there already. Only the
    // status shows that such a call did something.
    expect((await step()).status).toBe(200)
    await becomes(expected)
  }

  // While the user has the file open, move it to a team without access for the user, and back.
  await there.api.files.open(fileKey, { mode: 'edit' })
  const body = { name: 'Board', orgAccess: 'none', visibility: 'hidden' } as const
  const { json } = await cloud.call('owner', 'POST /orgs/:org/teams', { params: { org }, body })
  const inBoard = { params: { team: json.team.id }, body: { name: 'Plans' } }
  const { json: hidden } = await cloud.call('owner', 'POST /teams/:team/projects', inBoard)
  const move = (projectId: string) =>
    cloud.call('owner', 'POST /files/:key/move', { params, body: { projectId } })
  // The last step was `join`, so the user's access comes from the first team alone and doesn't
  // follow the file into the hidden one.
  await move(hidden.project.id)
  await becomes(closed)
  await move(project)
  await becomes(drawing)
})
