import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Body } from '../../src/shared/cloud/routes.ts'
import { PREVIEW_FORMAT } from '../../src/shared/preview/package.ts'
import { organisation, type Place } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let place: Place
let key: string
beforeAll(async () => {
  cloud = await startTestCloud()
  place = await organisation(cloud)
  key = `file-${'k'.repeat(22)}`
  const { org: orgId, project: projectId } = place
  await cloud.call('editor', 'POST /files', { body: { key, name: 'Poster', orgId, projectId } })
})
afterAll(() => cloud.stop())

const HOUR = 3_600_000
const settle = (body: Body<'PATCH /orgs/:org/admin/settings'>) =>
  cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params: { org: place.org }, body })
const link = async (body: Body<'PATCH /files/:key/link'>) =>
  cloud.call('editor', 'PATCH /files/:key/link', { params: { key }, body })
/** Somebody who has nothing but the address. */
const open = async (who: Person = 'guest') =>
  (await cloud.call(who, 'GET /files/:key', { params: { key } })).status

it('saves and opens no public link that the organisation forbids', async () => {
  const none = { linkPassword: null, linkExpiresAt: null }
  expect((await link({ linkAccess: 'viewer' })).json).toMatchObject({
    linkAccess: 'viewer',
    org: { id: place.org, name: 'Studio' },
    policy: { publicLinks: true },
  })
  expect(await open()).toBe(200)

  const now = cloud.service.now()
  const generated = 'k3JxQ9mVbT2wZ8Ra'
  const cases: [
    rule: Parameters<typeof settle>[0],
    wrong: Parameters<typeof link>[0],
    right: Parameters<typeof link>[0],
  ][] = [
    [
      { linkExpiryMaxHours: 24 },
      { linkExpiresAt: now + 10 * 365 * 24 * HOUR },
      { linkExpiresAt: now + 24 * HOUR },
    ],
    [{ passwordRequired: true }, { linkPassword: null }, { linkPassword: 'hunter2' }],
    [{ passwordMode: 'generated' }, { linkPassword: 'aaaaaaaaaaaaaaaa' }, { linkPassword: generated }],
  ]
  for (const [rule, wrong, right] of cases) {
    await link({ linkAccess: 'viewer', ...none })
    await settle(rule)
    // a link from before the rule opens nothing, and the dialog says so
    const isKept = !('passwordMode' in rule)
    if (isKept) expect([await open(), (await info()).linkAccess]).toEqual([404, 'none'])
    expect((await link({ linkAccess: 'viewer', ...wrong })).status).toBe(403)
    expect((await link({ linkAccess: 'viewer', ...right })).status).toBe(200)
    expect(await open()).toBe(200)
    await settle({ linkExpiryMaxHours: null, passwordRequired: false, passwordMode: 'free' })
  }

  await link({ linkAccess: 'viewer', ...none })
  await settle({ publicLinks: false })
  expect([await open(), await open('suspended'), (await info()).linkAccess]).toEqual([404, 403, 'none'])
  expect((await link({ linkAccess: 'editor' })).json.error).toBe('This organization allows no public links')
  expect((await link({ protoLinkAccess: 'viewer' })).status).toBe(403)
  // to close it, or to change something else, is always right
  expect((await link({ viewersCanCopy: true })).status).toBe(200)
  expect((await link({ orgLinkAccess: 'viewer' })).json).toMatchObject({ orgLinkAccess: 'viewer' })
})
const info = async () => (await cloud.call('editor', 'GET /files/:key', { params: { key } })).json

const preview = { id: 'q'.repeat(22) }
const publish = async () => {
  const doc = new TextEncoder().encode('a page')
  await cloud.call('editor', 'PUT /previews/:id/doc', { params: preview, bytes: doc })
  const manifest = {
    format: PREVIEW_FORMAT,
    previewId: preview.id,
    fileName: 'Poster',
    pages: [],
    images: [],
  }
  const body = { manifest: { ...manifest, expiresAt: null }, fileKey: key }
  return (await cloud.call('editor', 'PUT /previews/:id/manifest', { params: preview, body })).status
}
const read = async () => (await cloud.call(null, 'GET /previews/:id/doc', { params: preview })).status

it('keeps previews to the same rules, and closes them with what closes their file', async () => {
  await settle({ publicLinks: false })
  expect(await publish()).toBe(403)
  await settle({ publicLinks: true })
  expect([await publish(), await read()]).toEqual([200, 200])
  await settle({ publicLinks: false })
  expect(await read()).toBe(404)
  await settle({ publicLinks: true, passwordRequired: true })
  expect([await publish(), await read()]).toEqual([403, 404])
  await settle({ passwordRequired: false })

  const { id: userId } = cloud.people.editor
  const suspend = (at: number | null) =>
    cloud.service.db.all('UPDATE users SET suspended_at = $2 WHERE id = $1', [userId, at])
  await suspend(1)
  expect(await read()).toBe(404)
  await suspend(null)
  expect(await read()).toBe(200)
  // somebody else can't take it back, and hears that it is there
  expect((await cloud.call('viewer', 'DELETE /previews/:id', { params: preview })).status).toBe(403)

  const { team, project } = place
  await cloud.call('owner', 'DELETE /teams/:team', { params: { team } })
  expect(await read()).toBe(404)
  // nor does the file's owner take it out of there
  const out = await cloud.call('editor', 'POST /files', { body: { key, name: 'Poster', orgId: place.org } })
  expect(out.json.code).toBe('place_closed')
  await cloud.call('owner', 'POST /teams/:team/restore', { params: { team } })
  expect(await read()).toBe(200)
  await cloud.call('owner', 'POST /projects/:project/trash', { params: { project } })
  expect(await read()).toBe(404)
  await cloud.call('owner', 'POST /projects/:project/restore', { params: { project } })
  expect(await read()).toBe(200)
  const remove = (at: number | null) =>
    cloud.service.db.all('UPDATE files SET deleted_at = $2 WHERE key = $1', [key, at])
  await remove(1)
  expect(await read()).toBe(404)
  await remove(null)
})

it('opens nothing by way of another workspace, or of the organisation’s end', async () => {
  const { org } = place
  const params = { org }
  const workspace = await cloud.call('owner', 'POST /orgs/:org/admin/workspaces', {
    params,
    body: { name: 'Lab', adminIds: [cloud.people.owner.id], hidden: true },
  })
  const { id } = workspace.json.workspace
  const create = (who: Person) =>
    cloud.call(who, 'POST /orgs/:org/teams', { params, body: { name: 'Way round', workspaceId: id } })
  expect((await create('editor')).status).toBe(404)
  const { team: other } = (await create('owner')).json

  const change = (body: Body<'PATCH /orgs/:org/admin/workspaces/:id'>) =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/workspaces/:id', { params: { org, id }, body })
  const shown = async () => [await open(), await read()]
  const free = { publicLinks: true, passwordRequired: false }
  await change({ sharing: { ...free, linkExpiryMaxHours: null } })
  const share = async () => {
    await link({ linkAccess: 'editor', linkPassword: null, linkExpiresAt: null })
    await publish()
  }
  const moveFolder = (teamId: string) =>
    cloud.call('owner', 'POST /projects/:project/move', {
      params: { project: place.project },
      body: { teamId },
    })
  const ways = [
    {
      go: () => change({ teams: { add: [place.team] } }),
      back: () => change({ teams: { remove: [place.team] } }),
    },
    { go: () => moveFolder(other.id), back: () => moveFolder(place.team) },
  ]
  // forbidden where they lay, links and previews stay closed where their team or folder goes
  for (const { go, back } of ways)
    for (const rule of [{ publicLinks: false }, { passwordRequired: true }]) {
      await settle(free)
      await share()
      expect(await shown()).toEqual([200, 200])
      await settle(rule)
      await go()
      expect([(await info()).policy, await shown()]).toMatchObject([free, [404, 404]])
      await back()
    }

  await change({ teams: { add: [place.team] } })
  await share()
  expect(await shown()).toEqual([200, 200])
  await cloud.call('owner', 'DELETE /orgs/:org', { params, body: { confirmName: 'Studio' } })
  expect(await shown()).toEqual([404, 404])
  expect(await info()).toMatchObject({ role: 'owner', linkAccess: 'none' })
  const { items } = (await cloud.call('viewer', 'GET /notifications')).json
  expect(items[0]).toMatchObject({ kind: 'org_deleted', text: 'Studio' })
})
