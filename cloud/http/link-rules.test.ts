/*
 * Checks that an organisation's sharing rules apply to a file's public link and to its preview,
 * both when they are created and each time they are opened. The tests share one organisation, one
 * file and one preview id. They switch a rule on, look at the link or preview as someone outside,
 * and set the rule back so that the next check has a single cause. The last test deletes the
 * organisation, so it has to stay at the end.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Body } from '../../src/shared/cloud/routes.ts'
import { PREVIEW_FORMAT } from '../../src/shared/preview/preview-package.ts'
import { createTestOrganisation, type TestOrganisation } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let place: TestOrganisation
let key: string
beforeAll(async () => {
  cloud = await startTestCloud()
  place = await createTestOrganisation(cloud)
  key = `file-${'k'.repeat(22)}`
  const { org: orgId, project: projectId } = place
  await cloud.call('editor', 'POST /files', { body: { key, name: 'Poster', orgId, projectId } })
})
afterAll(() => cloud.stop())

/**
 * In milliseconds, the unit of `cloud.service.now()`.
 */
const HOUR = 3_600_000
const changeOrgSettings = (body: Body<'PATCH /orgs/:org/admin/settings'>) =>
  cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params: { org: place.org }, body })
const changeLink = async (body: Body<'PATCH /files/:key/link'>) =>
  cloud.call('editor', 'PATCH /files/:key/link', { params: { key }, body })
/** Requests the file as a user who only has its link. Returns the status. */
const statusOfOpening = async (who: Person = 'guest') =>
  (await cloud.call(who, 'GET /files/:key', { params: { key } })).status

it('neither stores nor opens public links that break the organisation’s rules', async () => {
  // Clears both values, since a password or an expiry date from an earlier case would otherwise
  // stay on the link.
  const none = { linkPassword: null, linkExpiresAt: null }
  expect((await changeLink({ linkAccess: 'viewer' })).json).toMatchObject({
    linkAccess: 'viewer',
    org: { id: place.org, name: 'Studio' },
    policy: { publicLinks: true },
  })
  expect(await statusOfOpening()).toBe(200)

  const now = cloud.service.now()
  const generated = 'k3JxQ9mVbT2wZ8Ra'
  // Under each rule the wrong link must be refused with 403 and the right one accepted. The expiry
  // of 24 hours is counted from `now`, which is read before the request, so it lies within the
  // limit when the server checks it.
  const cases: [
    rule: Parameters<typeof changeOrgSettings>[0],
    wrong: Parameters<typeof changeLink>[0],
    right: Parameters<typeof changeLink>[0],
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
    // The free link must be made before the rule is set, because the server would refuse it
    // afterwards.
    await changeLink({ linkAccess: 'viewer', ...none })
    await changeOrgSettings(rule)
    // A link from before the new rule no longer works, and the sharing dialog shows that it is off.
    const isKept = !('passwordMode' in rule)
    if (isKept) expect([await statusOfOpening(), (await readFileInfo()).linkAccess]).toEqual([404, 'none'])
    expect((await changeLink({ linkAccess: 'viewer', ...wrong })).status).toBe(403)
    expect((await changeLink({ linkAccess: 'viewer', ...right })).status).toBe(200)
    expect(await statusOfOpening()).toBe(200)
    // Lifts all the rules, or the next case would be checked against two of them at once.
    await changeOrgSettings({ linkExpiryMaxHours: null, passwordRequired: false, passwordMode: 'free' })
  }

  await changeLink({ linkAccess: 'viewer', ...none })
  await changeOrgSettings({ publicLinks: false })
  expect([
    await statusOfOpening(),
    await statusOfOpening('suspended'),
    (await readFileInfo()).linkAccess,
  ]).toEqual([404, 403, 'none'])
  expect((await changeLink({ linkAccess: 'editor' })).json.error).toBe(
    'This organization allows no public links',
  )
  // A link to the prototype counts as a public link as well.
  expect((await changeLink({ protoLinkAccess: 'viewer' })).status).toBe(403)
  // Settings that don't concern public links can still be changed.
  expect((await changeLink({ viewersCanCopy: true })).status).toBe(200)
  expect((await changeLink({ orgLinkAccess: 'viewer' })).json).toMatchObject({ orgLinkAccess: 'viewer' })
})
const readFileInfo = async () => (await cloud.call('editor', 'GET /files/:key', { params: { key } })).json

const preview = { id: 'q'.repeat(22) }
/**
 * Uploads the page first and then the manifest, whose `fileKey` ties the preview to the file. That
 * tie is what lets the file's rules and its deletion close the preview. The status is that of the
 * manifest, where a forbidden preview is refused.
 */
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
/**
 * `null` sends the request without any user.
 */
const statusOfPreview = async () =>
  (await cloud.call(null, 'GET /previews/:id/doc', { params: preview })).status

it('applies the rules for links to previews, and closes them together with their file', async () => {
  await changeOrgSettings({ publicLinks: false })
  expect(await publish()).toBe(403)
  await changeOrgSettings({ publicLinks: true })
  // The items of an array are evaluated in order, so the preview is published before it is opened.
  expect([await publish(), await statusOfPreview()]).toEqual([200, 200])
  await changeOrgSettings({ publicLinks: false })
  expect(await statusOfPreview()).toBe(404)
  await changeOrgSettings({ publicLinks: true, passwordRequired: true })
  // The manifest contains no password. With a required password the preview can't be published
  // again, and the one published before stays closed.
  expect([await publish(), await statusOfPreview()]).toEqual([403, 404])
  await changeOrgSettings({ passwordRequired: false })

  const { id: userId } = cloud.people.editor
  // Writes to the database directly. Any time marks the user as suspended, even the 1 used below,
  // and null lifts the suspension.
  const suspend = (at: number | null) =>
    cloud.service.db.all('UPDATE users SET suspended_at = $2 WHERE id = $1', [userId, at])
  await suspend(1)
  expect(await statusOfPreview()).toBe(404)
  await suspend(null)
  expect(await statusOfPreview()).toBe(200)
  // Only the user who published the preview can delete it.
  expect((await cloud.call('viewer', 'DELETE /previews/:id', { params: preview })).status).toBe(403)

  const { team, project } = place
  await cloud.call('owner', 'DELETE /teams/:team', { params: { team } })
  expect(await statusOfPreview()).toBe(404)
  // Not even the file's owner can move it out of the deleted team.
  const out = await cloud.call('editor', 'POST /files', { body: { key, name: 'Poster', orgId: place.org } })
  expect(out.json.code).toBe('place_closed')
  await cloud.call('owner', 'POST /teams/:team/restore', { params: { team } })
  expect(await statusOfPreview()).toBe(200)
  await cloud.call('owner', 'POST /projects/:project/trash', { params: { project } })
  expect(await statusOfPreview()).toBe(404)
  await cloud.call('owner', 'POST /projects/:project/restore', { params: { project } })
  expect(await statusOfPreview()).toBe(200)
  // Works like `suspend`, for the deletion of the file. The file must be brought back at the end
  // because the next test uses it.
  const remove = (at: number | null) =>
    cloud.service.db.all('UPDATE files SET deleted_at = $2 WHERE key = $1', [key, at])
  await remove(1)
  expect(await statusOfPreview()).toBe(404)
  await remove(null)
})

it('keeps forbidden links closed when files change workspaces or the organisation is deleted', async () => {
  const { org } = place
  const params = { org }
  const workspace = await cloud.call('owner', 'POST /orgs/:org/admin/workspaces', {
    params,
    body: { name: 'Lab', adminIds: [cloud.people.owner.id], hidden: true },
  })
  const { id } = workspace.json.workspace
  const create = (who: Person) =>
    cloud.call(who, 'POST /orgs/:org/teams', { params, body: { name: 'Way round', workspaceId: id } })
  // The workspace is hidden, so to the editor it looks as if it didn't exist. The owner can create
  // a team in it, which later serves as the target for moving the folder.
  expect((await create('editor')).status).toBe(404)
  const { team: other } = (await create('owner')).json

  const change = (body: Body<'PATCH /orgs/:org/admin/workspaces/:id'>) =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/workspaces/:id', { params: { org, id }, body })
  const shown = async () => [await statusOfOpening(), await statusOfPreview()]
  const free = { publicLinks: true, passwordRequired: false }
  // The workspace gets sharing rules of its own that allow everything. They apply instead of the
  // organisation's rules to files inside it.
  await change({ sharing: { ...free, linkExpiryMaxHours: null } })
  // Creates the link and the preview anew. Each round needs this, because a link that a rule has
  // closed doesn't open again by itself.
  const share = async () => {
    await changeLink({ linkAccess: 'editor', linkPassword: null, linkExpiresAt: null })
    await publish()
  }
  const moveFolder = (teamId: string) =>
    cloud.call('owner', 'POST /projects/:project/move', {
      params: { project: place.project },
      body: { teamId },
    })
  // Two ways to bring the file under the workspace's rules: adding its team to the workspace, or
  // moving its folder to a team that is already there. `back` undoes the move so that each round
  // starts outside.
  const ways = [
    {
      go: () => change({ teams: { add: [place.team] } }),
      back: () => change({ teams: { remove: [place.team] } }),
    },
    { go: () => moveFolder(other.id), back: () => moveFolder(place.team) },
  ]
  // Links and previews that broke the rules stay closed when their team or folder moves to a workspace that would allow
  // them.
  for (const { go, back } of ways)
    for (const rule of [{ publicLinks: false }, { passwordRequired: true }]) {
      // Has to come before sharing, since the rule from the previous round is still set and would
      // refuse the link.
      await changeOrgSettings(free)
      await share()
      expect(await shown()).toEqual([200, 200])
      await changeOrgSettings(rule)
      await go()
      // The file's policy is already the free one of the workspace, so the 404s show that the
      // closing was stored and isn't worked out from the current rules alone.
      expect([(await readFileInfo()).policy, await shown()]).toMatchObject([free, [404, 404]])
      await back()
    }

  await change({ teams: { add: [place.team] } })
  // The organisation still requires passwords after the last round. Sharing without one works
  // because the team is in the workspace now.
  await share()
  expect(await shown()).toEqual([200, 200])
  await cloud.call('owner', 'DELETE /orgs/:org', { params, body: { confirmName: 'Studio' } })
  expect(await shown()).toEqual([404, 404])
  // The editor, who created the file, keeps it as its owner after the organisation is gone, but
  // with the link turned off.
  expect(await readFileInfo()).toMatchObject({ role: 'owner', linkAccess: 'none' })
  const { items } = (await cloud.call('viewer', 'GET /notifications')).json
  expect(items[0]).toMatchObject({ kind: 'org_deleted', text: 'Studio' })
})
