/*
 * Runs the library routes over HTTP against one test cloud, from the first upload to recovery
 * after stored data is lost. The setup gives the editor and the viewer a team, a folder and a file
 * each; the editor's file becomes the library and the viewer's file uses it. The tests share this
 * state and depend on their order: the first publishes version 1 and turns the library on in the
 * viewer's file, a later one narrows the scope to "team", another publishes version 2, and the
 * last one damages the stored lists of both versions.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { request } from 'node:http'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { packFrames, unpackFrames } from '../../src/shared/cloud/frames.ts'
import { generateRoomKey } from '../../src/shared/cloud/keys.ts'
import type { LibraryCommit } from '../../src/shared/cloud/library-routes.ts'
import { SIZES } from '../../src/shared/cloud/limits.ts'
import { deleteExpiredData } from '../jobs/clean-up.ts'
import { collectNotifications } from '../testing/inbox.ts'
import { sayYes } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let org: string
/**
 * The folders of "editor" and "viewer". Each of them has their own team and a file; `teams` and `files` are in the same
 * order.
 */
const folders: string[] = []
const teams: string[] = []
const files: string[] = []

const newKey = () => generateRoomKey('file', (bytes) => crypto.getRandomValues(bytes))
const text = (value: string) => new TextEncoder().encode(value)
/**
 * Serves for asset keys, version hashes and blobs. The server compares a blob's bytes with its
 * hash, so a blob must be uploaded with exactly the text that was hashed here. Payloads get by
 * with bytes that don't match their version hash.
 */
const hash = (value: string) => createHash('sha1').update(value).digest('hex')
/**
 * The client chooses a file's key, so the helper can return it without reading the response. The
 * status check makes a failed creation show up here instead of in a later request.
 */
const add = async (who: Person, project: string) => {
  const key = newKey()
  const body = { key, name: 'Plan' }
  expect((await cloud.call(who, 'POST /projects/:project/files', { params: { project }, body })).status).toBe(
    200,
  )
  return key
}

beforeAll(async () => {
  cloud = await startTestCloud()
  org = (await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })).json.org.id
  // The order matters: index 0 of `folders`, `teams` and `files` belongs to the editor and index 1
  // to the viewer, and the tests below rely on these positions.
  const people = ['editor', 'viewer'] as const
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params: { org },
    body: { emails: people.map((who) => cloud.people[who].email), role: 'member', seat: 'full' },
  })
  await sayYes(cloud, org)
  for (const who of people) {
    const made = await cloud.call(who, 'POST /orgs/:org/teams', { params: { org }, body: { name: who } })
    const { id } = made.json.team
    teams.push(id)
    // With "none", membership of the organisation doesn't let one person into the other's team.
    // What the viewer can read of the editor's library then depends on the library's scope and on
    // the files that use it.
    await cloud.call(who, 'PATCH /teams/:team', { params: { team: id }, body: { orgAccess: 'none' } })
    const body = { name: 'Work' }
    const folder = await cloud.call(who, 'POST /teams/:team/projects', { params: { team: id }, body })
    folders.push(folder.json.project.id)
    // `folders.at(-1)` is the folder pushed just before. The loop waits for each request in turn,
    // which keeps the three arrays in step.
    files.push(await add(who, folders.at(-1)!))
  }
})
afterAll(() => cloud.stop())

/**
 * The key depends on the name alone and the version hash on name and state. `asset('Button')` has
 * the key `hash('Button')` and the version hash `hash('Button1')`, so a hash of "Button2" stands
 * for a changed Button under the same key. `more` is spread last and can replace any of these
 * values.
 */
const asset = (name: string, state = '1', more = {}) => ({
  key: hash(name),
  versionHash: hash(`${name}${state}`),
  kind: 'COMPONENT' as const,
  name,
  description: '',
  guid: '1:2',
  dependencies: [],
  thumbnail: null,
  ...more,
})
/**
 * Base version 0 fits a library that has no version yet; later commits must name the latest
 * version or they are refused. The scope "org" differs from the "team" that the route assumes for
 * a new library, so the first publisher also needs the right to share the file.
 */
const commit = (assets: LibraryCommit['assets'], more: Partial<LibraryCommit> = {}): LibraryCommit => ({
  baseVersion: 0,
  description: '',
  scope: 'org',
  assets,
  collections: [],
  ...more,
})
/**
 * The bytes contain the version hash, so a test can tell from the contents alone which payload
 * came back.
 */
const payload = ({ key, versionHash }: { key: string; versionHash: string }) => ({
  head: { type: 'payload', key, versionHash },
  bytes: text(`payload of ${versionHash}`),
})
const picture = text('a picture')
const sha1 = hash('a picture')
/**
 * Publishing Button needs more than its own payload: its dependency is the key of Blue, and its
 * thumbnail names the picture by hash.
 */
const button = asset('Button', '1', {
  dependencies: [hash('Blue')],
  thumbnail: { sha1, width: 1, height: 1 },
})
const blue = asset('Blue', '1', { kind: 'STYLE', dependencyOnly: true })
/**
 * No asset lists Red as a dependency, unlike Blue. It is uploaded and committed like the others,
 * but the published version leaves it out.
 */
const useless = asset('Red', '1', { kind: 'STYLE', dependencyOnly: true })

const publish = (who: Person, key: string, body: LibraryCommit) =>
  cloud.call(who, 'POST /libraries/:key/versions', { params: { key }, body })
/**
 * An empty list of frames is a valid bundle too. The access checks below use one to try the route
 * without adding a part.
 */
const send = (who: Person, key: string, frames: Parameters<typeof packFrames>[0]) =>
  cloud.call(who, 'POST /libraries/:key/bundle', {
    params: { key },
    bytes: packFrames(frames) as Uint8Array<ArrayBuffer>,
  })

it('publishes a library once all its parts are uploaded, and offers it to the organisation’s files', async () => {
  const [library, other] = files
  const all = [button, blue, useless]
  const lacks = await cloud.call('editor', 'POST /libraries/:key/missing', {
    params: { key: library },
    body: { payloads: all.map(({ key, versionHash }) => ({ key, versionHash })), blobs: [sha1] },
  })
  // Nothing has been uploaded yet, so all three payloads are missing, Red included, and so is the
  // picture. Publishing in this state is refused as invalid.
  expect([lacks.json.payloads.length, lacks.json.blobs]).toEqual([3, [sha1]])
  expect((await publish('editor', library, commit(all))).json).toMatchObject({ code: 'invalid' })
  // The head claims the hash of a different text than the bytes hold, so the server must compute
  // the hash itself to notice.
  const fake = { head: { type: 'blob', sha1: hash('another') }, bytes: picture }
  expect((await send('editor', library, [fake])).json.code).toBe('hash_mismatch')
  const frames = [...[button, blue, useless].map(payload), { head: { type: 'blob', sha1 }, bytes: picture }]
  expect((await send('editor', library, frames)).status).toBe(200)

  // Two users publish at the same time. The slower one gets an error and must load the new version first.
  const both = await Promise.all([1, 2].map(() => publish('editor', library, commit(all))))
  // Both commits build on version 0 and either can win the race, so the statuses are sorted before
  // they are compared.
  expect(both.map(({ status }) => status).sort()).toEqual([200, 409])
  expect(both.find(({ status }) => status === 409)?.json.code).toBe('head_moved')
  const { version } = both.find(({ status }) => status === 200)!.json
  expect(version.assets.map(({ name, userFacingVersion }) => [name, userFacingVersion])).toEqual([
    ['Button', '1'],
    ['Blue', '1'],
  ])

  // The viewer isn't in the editor's team, so the library is offered through the scope "org"
  // alone. Its name is that of the file, and the team is named after the person who made it.
  const listed = await cloud.call('viewer', 'GET /libraries', { query: { file: other } })
  expect(listed.json.libraries).toMatchObject([
    { libraryFileKey: library, latestVersion: 1, org: { name: 'Plan', teamName: 'editor', via: ['org'] } },
  ])
  const on = { params: { key: other, library }, body: { enabled: true } }
  expect((await cloud.call('viewer', 'PUT /files/:key/libraries/:library', on)).json).toEqual({
    enabled: [library],
  })
  // Setting `at` to 0 makes the stored objects look old to the clean-up job. The reads below then
  // show that the job keeps the parts which a published version uses.
  await cloud.service.db.all('UPDATE objects SET at = 0')
  await deleteExpiredData(cloud.service)
  const { key, versionHash } = button
  const got = await cloud.call('viewer', 'POST /libraries/:library/payloads', {
    params: { library },
    body: { wants: [{ key, versionHash }], withDependencies: true },
  })
  expect(unpackFrames(got.bytes)?.map(({ bytes }) => new TextDecoder().decode(bytes))).toEqual([
    `payload of ${button.versionHash}`,
    `payload of ${blue.versionHash}`,
  ])
  const shown = { params: { library, sha1 } }
  expect((await cloud.call('viewer', 'GET /libraries/:library/blobs/:sha1', shown)).bytes).toEqual(picture)
})

it('returns the remaining parts of a library if others were lost, and accepts the lost ones again', async () => {
  const [library] = files
  const wants = [button, blue].map(({ key, versionHash }) => ({ key, versionHash }))
  // Returns the asset keys in the order of the answer. It reads `wants` anew on each call, so the
  // entry pushed below is part of the later requests.
  const read = async () => {
    const got = await cloud.call('viewer', 'POST /libraries/:library/payloads', {
      params: { library },
      body: { wants },
    })
    return unpackFrames(got.bytes)?.map(({ head }) => head.key)
  }
  // This payload travels in a bundle of its own, so damaging its stored object doesn't touch
  // Button and the first Blue.
  await send('editor', library, [payload({ ...blue, versionHash: hash('Blue2') })])
  // The list now has Blue's key twice with different version hashes. Parts are told apart by both
  // values, so both are returned.
  wants.push({ key: blue.key, versionHash: hash('Blue2') })
  expect(await read()).toHaveLength(3)
  await cloud.damageStoredObject('library_parts', 'hash = $1', hash('Blue2'))
  expect(await read()).toEqual([button.key, blue.key])
  const { json } = await cloud.call('editor', 'POST /libraries/:key/missing', {
    params: { key: library },
    body: { payloads: wants, blobs: [] },
  })
  // The damaged part counts as missing although it was uploaded before, which lets the client find
  // out that it has to send it again. It is the last entry of `wants`.
  expect(json.payloads).toEqual(wants.slice(-1))
  // A lost part can be uploaded in a different bundle than before.
  await send('editor', library, [useless, { ...blue, versionHash: hash('Blue2') }].map(payload))
  expect(await read()).toHaveLength(3)
})

it('shows a library only to users who can use it', async () => {
  const [library] = files
  // Makes three reads and one upload. The reads need the right to use the library and the upload
  // needs the right to publish it, so the last status can differ from the others, as it does for
  // the viewer.
  const statuses = async (who: Person) => [
    (await cloud.call(who, 'GET /libraries/:library', { params: { library } })).status,
    (
      await cloud.call(who, 'GET /libraries/:library/versions/:version', {
        params: { library, version: 'latest' },
      })
    ).status,
    (await cloud.call(who, 'GET /libraries/:library/blobs/:sha1', { params: { library, sha1 } })).status,
    (await send(who, library, [])).status,
  ]
  expect(await statuses('stranger')).toEqual([404, 404, 404, 404])
  expect(await statuses('guest')).toEqual([401, 401, 401, 401])
  expect(await statuses('editor')).toEqual([200, 200, 200, 200])
  expect(await statuses('viewer')).toEqual([200, 200, 200, 404])

  // Users who can edit a file only by its link can't add the organisation's libraries to it, because that would let
  // them read the libraries.
  const open = await add('editor', folders[0])
  const link = { params: { key: open }, body: { linkAccess: 'editor' as const } }
  expect((await cloud.call('editor', 'PATCH /files/:key/link', link)).status).toBe(200)
  const choose = { params: { key: open, library }, body: { enabled: true } }
  // The stranger can open the file by its link, so the request itself succeeds, but the list
  // offers no library.
  expect((await cloud.call('stranger', 'GET /libraries', { query: { file: open } })).json.libraries).toEqual(
    [],
  )
  expect((await cloud.call('stranger', 'PUT /files/:key/libraries/:library', choose)).status).toBe(404)
  // Asks again after the refused attempt, to show that it left the stranger no way to read the
  // library.
  expect(await statuses('stranger')).toEqual([404, 404, 404, 404])

  // With the scope "team", other teams can't add the library to files. Files that use it already keep it.
  const scoped = await cloud.call('editor', 'PATCH /libraries/:key', {
    params: { key: library },
    body: { scope: 'team' },
  })
  expect(scoped.json.library).toMatchObject({ key: library, scope: 'team' })
  // The viewer still has access because the first test turned the library on in `files[1]`. The
  // new file `second` gives no such claim, so the library is neither listed for it nor can it be
  // turned on there.
  expect((await cloud.call('viewer', 'GET /libraries/:library', { params: { library } })).status).toBe(200)
  const second = await add('viewer', folders[1])
  const found = await cloud.call('viewer', 'GET /libraries', { query: { file: second } })
  expect(found.json.libraries).toEqual([])
  const on = { params: { key: second, library }, body: { enabled: true } }
  expect((await cloud.call('viewer', 'PUT /files/:key/libraries/:library', on)).status).toBe(404)
  // Turning the library off in the one file of the viewer that used it ends the viewer's access,
  // and the next read gives 404.
  const off = { params: { key: files[1], library }, body: { enabled: false } }
  await cloud.call('viewer', 'PUT /files/:key/libraries/:library', off)
  expect((await cloud.call('viewer', 'GET /libraries/:library', { params: { library } })).status).toBe(404)
})

it('says why a file can’t be published as a library', async () => {
  const draft = newKey()
  await cloud.call('editor', 'POST /orgs/:org/drafts', {
    params: { org },
    body: { key: draft, name: 'Plan' },
  })
  // An empty commit is enough here, because the draft is refused before the list of assets
  // matters.
  expect((await publish('editor', draft, commit([]))).json.code).toBe('draft_cannot_publish')
  const seat = (seat: 'full' | 'dev') =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/people', {
      params: { org },
      body: { userIds: [cloud.people.editor.id], seat },
    })
  await seat('dev')
  // Base version 0 is outdated for this library, which is at version 1. The answer is still about
  // the seat, so the seat is checked first.
  expect((await publish('editor', files[0], commit([]))).json.code).toBe('seat_required')
  // Later tests publish as the editor, so the full seat has to be given back.
  await seat('full')
})

it('reports changed components to files, and accepts moved ones only from files that the user can edit', async () => {
  const [library, other] = files
  const newer = { ...button, versionHash: hash('Button2') }
  await send('editor', library, [payload(newer)])
  // The scope "org" that `commit` fills in also reopens the library to the viewer, who lost access
  // when the scope was "team". Without it the viewer's comparisons below would get 404.
  const next = await publish('editor', library, commit([newer], { baseVersion: 1, description: 'Rounder' }))
  // Button keeps its key and gets a new hash, so it counts as modified. Blue is missing from this
  // commit, but version 1 held it just as a dependency, and it isn't reported as removed.
  expect(next.json.version.changes).toMatchObject({ modified: [button.key], removed: [] })
  // Describes a file that still has the first Button and an asset "Gone" that the library doesn't
  // contain. The first must come back as updated and the second as removed.
  const have = [button, asset('Gone')].map(({ key, versionHash }) => ({ key, versionHash }))
  const diff = () =>
    cloud.call('viewer', 'POST /libraries/:library/diff', { params: { library }, body: { have } })
  expect((await diff()).json).toMatchObject({
    latestVersion: 2,
    updated: [{ key: button.key, userFacingVersion: '2' }],
    removed: [hash('Gone')],
    publishes: [{ version: 2, description: 'Rounder' }],
  })

  const taken = asset('Taken')
  // The viewer's own library claims that "Gone" now lives there as "Taken". Such a claim affects
  // files that use the editor's library, so it has no effect until the viewer can edit that
  // library's file.
  const move = { key: taken.key, fromLibraryFileKey: library, fromKey: hash('Gone'), mode: 'move' as const }
  await send('viewer', other, [payload(taken)])
  await publish('viewer', other, commit([taken], { moves: [move] }))
  expect((await diff()).json.moved).toEqual([])
  await cloud.call('owner', 'PUT /teams/:team/members', {
    params: { team: teams[0] },
    body: { email: cloud.people.viewer.email, role: 'editor' },
  })
  // The claim is published again with the new rights. The viewer's library got version 1 from the
  // attempt above, so this commit builds on 1.
  await publish('viewer', other, commit([taken], { moves: [move], baseVersion: 1 }))
  expect((await diff()).json.moved).toMatchObject([{ toLibraryFileKey: other, toKey: taken.key }])
})

it('notifies guests of libraries in their team', async () => {
  const [library] = files
  const { email } = cloud.people.stranger
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params: { org },
    body: { emails: [email], role: 'guest' },
  })
  await sayYes(cloud, org)
  await cloud.call('editor', 'PUT /teams/:team/members', {
    params: { team: teams[0] },
    body: { email, role: 'viewer' },
  })
  // Listening has to start before the scope is changed, or the notification could be missed. It
  // arrives independently of the response, so the check below is repeated until it passes.
  const { heard, close } = await collectNotifications(cloud, 'stranger')
  await cloud.call('editor', 'PATCH /libraries/:key', { params: { key: library }, body: { scope: 'team' } })
  await vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ t: 'library', libraryKey: library }))
  close()
})

it('adds a library to new files if the organisation’s settings say so', async () => {
  const [library] = files
  const scope = { type: 'org' as const, id: org }
  const set = (who: Person) =>
    cloud.call(who, 'PUT /orgs/:org/libraries/:library/settings', {
      params: { org, library },
      body: { scope, approved: true, defaults: { design: true } },
    })
  // A setting with the scope "org" applies to the whole organisation, and the editor is an
  // ordinary member of it.
  expect((await set('editor')).status).toBe(403)
  // The previous test left the library with the scope "team". After the owner's approval the
  // record says "org" again.
  expect((await set('owner')).json.library).toMatchObject({ scope: 'org', approved: { org: true } })
  const listed = await cloud.call('editor', 'GET /orgs/:org/libraries', {
    params: { org },
    query: { default: '1' },
  })
  expect(listed.json.libraries).toMatchObject([{ key: library, defaultIn: { org: ['design'] } }])
  // The file is created after the default was set, so it starts with the library turned on without
  // a request for it.
  const file = await add('viewer', folders[1])
  expect((await cloud.call('viewer', 'GET /files/:key/libraries', { params: { key: file } })).json).toEqual({
    enabled: [library],
  })
  const { libraries } = (await cloud.call('viewer', 'GET /libraries', { query: { file } })).json
  // The viewer joined the library's team in an earlier test, so the library is now available
  // through the team as well as the organisation.
  expect(libraries.find((each) => each.libraryFileKey === library)?.org).toMatchObject({
    approved: 'org',
    via: ['org', 'team'],
  })
  const own = await cloud.call('viewer', 'GET /teams/:team/libraries', { params: { team: teams[1] } })
  // Two files are published as libraries by now: the editor's, and the viewer's own from the test
  // about moved components.
  expect(own.json.libraries.length).toBe(2)

  // The organisation's admins are notified if a workspace turns off a library that they add to all files.
  const made = await cloud.call('owner', 'POST /orgs/:org/admin/workspaces', {
    params: { org },
    body: { name: 'Lab', adminIds: [cloud.people.viewer.id] },
  })
  const off = await cloud.call('viewer', 'PUT /orgs/:org/libraries/:library/settings', {
    params: { org, library },
    body: { scope: { type: 'workspace', id: made.json.workspace.id }, defaults: { design: false } },
  })
  // The second argument is the message of a failed assertion, so the response text shows why the
  // request was refused.
  expect(off.status, off.text).toBe(200)
  const { items } = (await cloud.call('owner', 'GET /notifications')).json
  // The array must match in length too, so the owner has exactly one notification. Its text is the
  // name of the workspace.
  expect(items).toMatchObject([{ kind: 'library_default_override', text: 'Lab', actor: { name: 'viewer' } }])
})

it('refuses requests without a session before reading their large bodies', async () => {
  for (const [path, type] of [
    ['diff', 'json'],
    ['bundle', 'octet-stream'],
  ]) {
    // A plain request is needed because the body must stay unfinished. The header promises a full
    // bundle while one character is sent, so a server that waited for the body would never answer.
    // The key belongs to no library, yet the answer is 401, so the session is checked before the
    // library is looked up.
    const call = request(`${cloud.service.origin}/libraries/${newKey()}/${path}`, {
      method: 'POST',
      headers: { 'content-type': `application/${type}`, 'content-length': SIZES.bundle },
    })
    // Breaking off a half-sent request can raise an error on it, and without a listener Node would
    // throw that error.
    call.on('error', () => {})
    // Send only the first character of the body.
    call.write('[')
    const [answer] = await once(call, 'response')
    expect(answer.statusCode).toBe(401)
    call.destroy()
  }
})

it('refuses a body with hundreds of thousands of empty lists, which would block all other requests', async () => {
  const [library] = files
  const diff = async (have: unknown[]) => {
    const { json } = await cloud.call('viewer', 'POST /libraries/:library/diff', {
      params: { library },
      body: { have } as never,
    })
    // A successful comparison has neither value, so two times `undefined` means that the list was
    // accepted.
    return [json.code, json.field]
  }
  // The refusal names no field, unlike the one for a malformed entry below: it concerns the size
  // of the body as a whole.
  expect(await diff(Array(600_000).fill([]))).toEqual(['too_large', undefined])
  // A list of this length is accepted, because large libraries need it.
  const pair = { key: hash('a'), versionHash: hash('b') }
  expect(await diff(Array(50_000).fill(pair))).toEqual([undefined, undefined])
  expect(await diff([pair, []])).toEqual(['invalid', 'have'])
})

it('can publish after the lists of assets were lost, and removes nothing from files in the meantime', async () => {
  const [library] = files
  const newer = { ...button, versionHash: hash('Button2') }
  const latest = async () =>
    (
      await cloud.call('viewer', 'GET /libraries/:library/versions/:version', {
        params: { library, version: 'latest' },
      })
    ).json
  const names = async () => (await latest()).assets.map(({ versionHash }) => versionHash)
  // Version 2 still exists, but its list of assets can't be read. The answer falls back to the
  // list of version 1, which has the first Button.
  await cloud.damageStoredObject('library_versions', 'n = 2 AND library_key = $1', library)
  expect(await names()).toContain(button.versionHash)
  // The file already has Button from version 2. Compared with the older list it would look
  // different, so the comparison must report nothing while the newest list is lost.
  const have = [{ key: button.key, versionHash: newer.versionHash }]
  const diff = await cloud.call('viewer', 'POST /libraries/:library/diff', {
    params: { library },
    body: { have },
  })
  expect(diff.json).toEqual({ latestVersion: 2, updated: [], removed: [], moved: [] })
  await cloud.damageStoredObject('library_versions', 'n = 1 AND library_key = $1', library)
  // With both lists gone there is nothing to fall back to. The version number survives, so the
  // next commit can still build on 2.
  expect(await latest()).toMatchObject({ version: 2, assets: [] })
  expect((await publish('editor', library, commit([newer], { baseVersion: 2 }))).status).toBe(200)
  expect(await names()).toEqual([newer.versionHash])
})
