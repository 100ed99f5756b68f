/*
 * Runs the plugin routes against one test service that both tests share, with an owner, two
 * members and a guest in one organisation. The first test follows a plugin from its announced
 * parts through upload, commit, a second version, lost data and deletion. The second test checks
 * who may change workspaces, approve plugins and answer requests, and which notifications follow.
 * Both depend on the order of their calls, because each step builds on what the earlier ones
 * stored. The notification lists are compared in full, so a further step that notifies the owner
 * or the viewer changes the expected result.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { deleteUnfinishedPluginVersions } from '../orgs/published-plugins.ts'
import { sayYes } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'

let cloud: TestCloud
let org = ''
beforeAll(async () => {
  cloud = await startTestCloud()
  org = (await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })).json.org.id
  const add = (emails: string[], role: 'member' | 'guest') =>
    cloud.call('owner', 'POST /orgs/:org/admin/people', { params: { org }, body: { emails, role } })
  // The roles decide the expected answers below: the editor and the viewer are members, while the
  // stranger is only a guest, whom the routes for members refuse.
  await add(['editor@example.com', 'viewer@example.com'], 'member')
  await add(['stranger@example.com'], 'guest')
  await sayYes(cloud, org)
})
afterAll(() => cloud.stop())

/**
 * Describes a part the way a client announces it before the upload. The size is in bytes, not
 * characters: '<p>Ğ</p>' has 8 characters but 9 bytes in UTF-8.
 */
const part = (name: string, text: string) => ({
  name,
  sha1: createHash('sha1').update(text).digest('hex'),
  size: Buffer.byteLength(text),
})
/**
 * Announces a version with the hashes and sizes of its parts, but without their data. Without
 * `pluginId` this creates a new plugin, with it the next version of an existing one.
 */
const start = (who: Person, parts: Record<string, string>, pluginId?: string, ui?: object) =>
  cloud.call(who, 'POST /orgs/:org/plugins', {
    params: { org },
    body: {
      manifest: { id: 'mine', name: 'Tidy', api: '1.0.0', main: 'code.js', ...(ui && { ui }) },
      parts: Object.entries(parts).map(([name, text]) => part(name, text)),
      ...(pluginId && { pluginId }),
    },
  })
/**
 * Encodes the text as UTF-8, which is also what `part` hashes and counts, so the same text always
 * matches its announcement.
 */
const send = (who: Person, id: string, version: number, name: string, text: string) =>
  cloud.call(who, 'PUT /plugins/:id/parts/:version/:part', {
    params: { id, version: String(version), part: name },
    bytes: new TextEncoder().encode(text),
  })
const commit = (who: Person, id: string, version: number) =>
  cloud.call(who, 'POST /plugins/:id/versions/:version/commit', { params: { id, version: String(version) } })
const list = async (who: Person) =>
  (await cloud.call(who, 'GET /orgs/:org/plugins', { params: { org } })).json.plugins

it('publishes a plugin to its organisation after all parts were uploaded', async () => {
  const ui = { main: 'main.html' }
  // Both manifests declare an entry in `ui` for which no part is announced, so they are refused
  // before anything can be uploaded.
  expect((await start('editor', { code: 'a' }, undefined, ui)).status).toBe(400)
  expect((await start('editor', { code: 'a' }, undefined, { '../x': 'x.html' })).status).toBe(400)
  const parts = { code: 'run()', 'ui:main': '<p>Ğ</p>' }
  const { plugin, version, missing } = (await start('editor', parts, undefined, ui)).json
  // The ID is compared as a string, because a number with 19 digits is beyond the integers that
  // JavaScript represents exactly.
  expect([plugin.id, version, missing]).toEqual([expect.stringMatching(/^\d{19}$/), 1, ['code', 'ui:main']])
  const { id } = plugin

  // The wrong text has 5 bytes, just like 'run()', so only the hash can reveal the difference.
  expect((await send('editor', id, 1, 'code', 'run!!')).json.code).toBe('hash_mismatch')
  // The viewer is a member but didn't start this version. The route looks for the part among the
  // caller's own versions, hence 404 and not 403.
  expect((await send('viewer', id, 1, 'code', 'run()')).status).toBe(404)
  await send('editor', id, 1, 'code', 'run()')
  // The part 'ui:main' is still missing, so the version can't be published and the list stays
  // empty.
  expect((await commit('editor', id, 1)).status).toBe(400)
  expect(await list('viewer')).toEqual([])
  await send('editor', id, 1, 'ui:main', '<p>Ğ</p>')
  expect((await commit('editor', id, 1)).json.plugin).toMatchObject({ name: 'Tidy', version: 1 })
  // `toMatchObject` also compares the length of arrays, so two empty objects check that there are
  // exactly two parts.
  expect(await list('viewer')).toMatchObject([{ id, kind: 'plugin', canManage: false, parts: [{}, {}] }])

  const get = (name: string, version = '1') => ({ params: { id, version, part: name } })
  const read = await cloud.call('viewer', 'GET /plugins/:id/parts/:version/:part', get('ui:main'))
  expect(read.text).toBe('<p>Ğ</p>')
  expect(await cloud.statusForEveryUser('GET /plugins/:id/parts/:version/:part', get('code'))).toEqual([
    ...[200, 200, 200, 403, 401, 403],
  ])

  // Parts that haven't changed aren't uploaded again.
  expect((await start('viewer', { code: 'run(2)' }, id)).status).toBe(403)
  // The owner may continue a plugin that the editor started. Only 'code' is missing, because
  // 'ui:main' has the same hash as in version 1.
  const next = (await start('owner', { code: 'run(2)', 'ui:main': '<p>Ğ</p>' }, id, ui)).json
  expect(next).toMatchObject({ version: 2, missing: ['code'] })
  await send('owner', id, 2, 'code', 'run(2)')
  // The data of version 2 is complete, but the published version is still 1, and later versions
  // can't be read before their commit.
  expect((await cloud.call('viewer', 'GET /plugins/:id/parts/:version/:part', get('code', '2'))).status).toBe(
    404,
  )
  await commit('owner', id, 2)
  expect(await list('editor')).toMatchObject([{ version: 2 }])
  // The previous version can still be read, because a client may be loading it at this moment.
  const old = await cloud.call('viewer', 'GET /plugins/:id/parts/:version/:part', get('code'))
  expect(old.text).toBe('run()')

  // A part whose data was lost can't be read, and is uploaded again with the next version.
  await cloud.damageStoredObject('plugin_parts', "name = 'ui:main' AND version = 1 AND plugin_id = $1", id)
  // Only the object of version 1 was damaged, yet version 2 can't be read either, because it took
  // over this part without an upload of its own.
  const lost = await cloud.call('viewer', 'GET /plugins/:id/parts/:version/:part', get('ui:main', '2'))
  expect(lost.status).toBe(404)
  const mending = (await start('owner', { code: 'run(2)', 'ui:main': '<p>Ğ</p>' }, id, ui)).json
  expect(mending.missing).toEqual(['ui:main'])
  await send('owner', id, 3, 'ui:main', '<p>Ğ</p>')
  // Versions 2 and 3 announce the same hash for this part. The upload for version 3 therefore also
  // repairs version 2, although version 3 isn't committed.
  const mended = await cloud.call('viewer', 'GET /plugins/:id/parts/:version/:part', get('ui:main', '2'))
  expect(mended.text).toBe('<p>Ğ</p>')

  // A plugin's manifest also counts as used storage.
  const { db } = cloud.service
  const { id: editor } = cloud.people.editor
  // The editor may store 1000 bytes. The two parts below have one byte each, but the file name in
  // the manifest alone has 1005 characters, so the manifest exceeds the limit.
  await db.all("INSERT INTO quotas (user_id, kind, most) VALUES ($1, 'storage_bytes', 1000)", [editor])
  const large = await start('editor', { code: 'x', 'ui:main': 'x' }, undefined, {
    main: `${'x'.repeat(1000)}.html`,
  })
  expect(large.json.code).toBe('quota_exceeded')

  const left = (await start('editor', { code: 'left' })).json.plugin.id
  // The time is one past the present, so that the version that was started just now already counts
  // as old enough to be deleted.
  await deleteUnfinishedPluginVersions(cloud.service.db, cloud.service.now() + 1)
  expect((await send('editor', left, 1, 'code', 'left')).status).toBe(404)
  expect((await cloud.call('viewer', 'DELETE /plugins/:id', { params: { id } })).status).toBe(403)
  await cloud.call('owner', 'DELETE /plugins/:id', { params: { id } })
  expect(await list('editor')).toEqual([])
})

it('lets a workspace’s admins approve plugins only for their own workspace', async () => {
  const params = { org }
  const workspace = async (name: string, admin: Person) =>
    (
      await cloud.call('owner', 'POST /orgs/:org/admin/workspaces', {
        params,
        body: { name, adminIds: [cloud.people[admin].id] },
      })
    ).json.workspace.id as string
  // The editor has only the role of a member in the organisation, but administers Brand. Lab
  // belongs to the owner and serves as the foreign workspace in the checks below.
  const [brand, lab] = [await workspace('Brand', 'editor'), await workspace('Lab', 'owner')]
  const seen = await cloud.call('editor', 'GET /orgs/:org/admin/workspaces', { params })
  expect(seen.json.workspaces).toMatchObject([{ id: brand }])
  const change = (id: string, body: TestRequest<'PATCH /orgs/:org/admin/workspaces/:id'>['body']) =>
    cloud.call('editor', 'PATCH /orgs/:org/admin/workspaces/:id', { params: { org, id }, body })
  const viewer = [cloud.people.viewer.id]
  // The calls run one after the other, so the viewer is added before being removed. The editor may
  // change the members of Brand, but neither those of Lab nor the admins of Brand itself.
  const changes = [
    await change(brand, { members: { add: viewer } }),
    await change(lab, { members: { add: viewer } }),
    await change(brand, { adminIds: viewer }),
    await change(brand, { members: { remove: viewer } }),
  ]
  expect(changes.map(({ status }) => status)).toEqual([200, 403, 403, 200])

  // `null` asks for an approval for the whole organisation instead of single workspaces.
  const approve = (who: Person, ids: string[] | null) =>
    cloud.call(who, 'POST /orgs/:org/admin/plugins/approvals', {
      params,
      body: {
        pluginId: '1234',
        kind: 'plugin',
        name: 'Tidy',
        scope: ids ? { type: 'workspace', ids } : { type: 'org' },
      },
    })
  // Refused are a member who administers no workspace, an approval for a foreign workspace, and
  // one for the whole organisation. Only the editor's approval for Brand passes.
  const statuses = [
    await approve('viewer', [brand]),
    await approve('editor', [lab]),
    await approve('editor', null),
    await approve('editor', [brand]),
  ]
  expect(statuses.map(({ status }) => status)).toEqual([403, 403, 403, 200])
  // Approved plugins can be read by guests too, unlike the list of published plugins.
  const approved = await cloud.call('stranger', 'GET /orgs/:org/plugins/approved', { params })
  expect(approved.json.approved).toMatchObject([{ pluginId: '1234', scope: { id: brand } }])

  const ask = (who: Person) =>
    cloud.call(who, 'POST /orgs/:org/plugins/requests', {
      params,
      body: {
        pluginId: '99',
        kind: 'plugin',
        name: 'Chart',
        manifest: null,
        reason: ' please ',
        workspaceId: lab,
      },
    })
  // Guests can't request plugins, since operations on the organisation's plugins require a member.
  expect((await ask('stranger')).status).toBe(403)
  const { id } = (await ask('viewer')).json.request
  // Asking again for the same plugin returns the open request with its ID instead of a second one.
  // The spaces around the reason are removed.
  expect((await ask('viewer')).json.request).toMatchObject({ id, reason: 'please' })
  // Open requests don't count as anybody's storage, so their total size is limited.
  const manifest = { notes: 'x'.repeat(600_000) }
  // Each call has its own plugin ID, so that the second one isn't taken for a repetition of the
  // first. One manifest of 600,000 characters is accepted, two together are too much.
  const large = (pluginId: string) =>
    cloud.call('editor', 'POST /orgs/:org/plugins/requests', {
      params,
      body: { pluginId, kind: 'plugin', name: 'Large', manifest, reason: '' },
    })
  expect([(await large('1')).status, (await large('2')).status]).toEqual([200, 400])
  const answer = (who: Person) =>
    cloud.call(who, 'POST /orgs/:org/admin/plugins/requests/:id', {
      params: { org, id },
      body: { approve: false, reason: 'No' },
    })
  // The request names Lab, which the editor doesn't administer.
  expect((await answer('editor')).status).toBe(403)
  expect((await answer('owner')).json.request).toMatchObject({ state: 'declined', declineReason: 'No' })
  const bell = (who: Person) => cloud.call(who, 'GET /notifications')
  // The newest comes first. The viewer's repeated request and the refused second large one left no
  // notification.
  expect((await bell('owner')).json.items).toMatchObject([
    { kind: 'plugin_request', text: 'Large' },
    { kind: 'plugin_request', text: 'Chart' },
  ])
  // The request has the state 'declined', but its notification says 'denied'.
  expect((await bell('viewer')).json.items).toMatchObject([
    { kind: 'plugin_request_answer', state: 'denied' },
    { kind: 'org_invite' },
  ])
})
