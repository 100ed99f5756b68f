/*
 * Checks what becomes of people who are removed from an organisation or turned into guests, by
 * calling the service's routes as owner, editor and viewer. The setup gives the organisation the
 * verified domain `example.com`, domain capture and a guest expiry of 30 days. Both tests act on
 * the same `viewer` account and run in order: the second starts from the membership that the first
 * one ends with.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import { createUser } from '../accounts/users.ts'
import { addVerifiedDomain, createTestOrganisation, type TestOrganisation } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let place: TestOrganisation
let params: { org: string }
beforeAll(async () => {
  cloud = await startTestCloud()
  place = await createTestOrganisation(cloud)
  params = { org: place.org }
  await addVerifiedDomain(cloud, place.org, 'example.com')
  const on = { params, body: { governancePlus: true } }
  await cloud.call('owner', 'PUT /orgs/:org/admin/governance', on)
  const settings = { guestMembership: 'allowed', guestExpiryDays: 30, domainCapture: true } as const
  await cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params, body: settings })
})
afterAll(() => cloud.stop())

const people = async () =>
  (await cloud.call('owner', 'GET /orgs/:org/admin/people', { params })).json.items as OrgPerson[]
const viewer = async () => (await people()).find(({ email }) => email === 'viewer@example.com')
const remove = (id: string) =>
  cloud.call('owner', 'POST /orgs/:org/admin/people/remove', { params, body: { userIds: [id] } })

it('keeps removed people out of the organisation until an admin adds them again', async () => {
  const { id } = cloud.people.viewer
  const body = { name: 'Brand', adminIds: [cloud.people.owner.id, id] }
  await cloud.call('owner', 'POST /orgs/:org/admin/workspaces', { params, body })
  await cloud.call('owner', 'POST /orgs/:org/admin/billing-groups', { params, body })
  // Counts the workspaces and billing groups that the viewer administers, as the viewer's own
  // request shows them. If the answer has no organisation, there are no counts.
  const managed = async () => {
    const { json } = await cloud.call('viewer', 'GET /orgs/:org', { params })
    return json.org && [json.org.workspaceAdminOf.length, json.org.billingGroupAdminOf.length]
  }
  expect(await managed()).toEqual([1, 1])
  await remove(id)

  const share = { email: 'viewer@example.com', role: 'editor' as const }
  const { team, project } = place
  const asked = [
    await cloud.call('editor', 'PUT /teams/:team/members', { params: { team }, body: share }),
    await cloud.call('editor', 'PUT /projects/:project/members', { params: { project }, body: share }),
  ]
  // Neither invitation takes effect at once; `asked` says that it waits for an admin instead.
  expect(asked.map(({ json }) => json.asked)).toEqual([true, true])
  // A file that was also shared with the removed person is moved into the organisation. They lose access to it.
  const key = await cloud.addFile({ owner_id: cloud.people.editor.id })
  const moved = { key, name: 'Plan', orgId: place.org, projectId: project }
  expect((await cloud.call('editor', 'POST /files', { body: moved })).status).toBe(200)
  expect((await cloud.call('viewer', 'GET /files/:key', { params: { key } })).status).toBe(404)
  const { service } = cloud
  // The part after the plus sign makes this another address of the removed person. With domain
  // capture, a new confirmed account at `example.com` would otherwise join by itself, as Carol's
  // does below.
  const again = { email: 'viewer+2@example.com', name: '', provider: 'dev', confirmed: true } as const
  await createUser(service, service.db, again)
  expect((await people()).filter(({ email }) => email.startsWith('viewer'))).toEqual([])
  // Removing a person's second account doesn't exclude their first one.
  const trial = { ...again, email: 'carol+trial@example.com' } as const
  await remove((await createUser(service, service.db, trial)).id)
  // `carol+trial` already has an account, so creating it again may fail. The error is ignored
  // because only the resulting list of people counts.
  for (const email of ['carol@example.com', 'carol+trial@example.com'])
    await createUser(service, service.db, { ...again, email }).catch(() => {})
  expect((await people()).flatMap(({ email }) => (email.startsWith('carol') ? email : []))).toEqual([
    'carol@example.com',
  ])

  // An admin can add the removed person again. They don't get their former roles back.
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: ['viewer@example.com'], role: 'member' },
  })
  expect(await viewer()).toMatchObject({ role: 'member', pending: false })
  expect(await managed()).toEqual([0, 0])
})

it('limits the access of members who become guests like that of other guests', async () => {
  // The time is computed at each call, as the clock moves on. 30 days are 2,592,000,000 ms, and a
  // precision of -5 accepts a difference below 10 ** 5 / 2 = 50,000 ms.
  const end = () => expect.closeTo(cloud.service.now() + 30 * 86_400_000, -5)
  const { id } = cloud.people.viewer
  const become = (role: 'guest' | 'member') =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/people', { params, body: { userIds: [id], role } })
  await become('guest')
  expect(await viewer()).toMatchObject({ role: 'guest', guestExpiresAt: end() })
  // The second way to become a guest is to be removed, invited by an editor and approved by the
  // owner. The expiry must be set here too, not only on a change of role.
  await remove(id)
  await cloud.call('editor', 'PUT /teams/:team/members', {
    params: { team: place.team },
    body: { email: 'viewer@example.com', role: 'viewer' },
  })
  const { json } = await cloud.call('owner', 'GET /orgs/:org/admin/guest-requests', { params })
  await cloud.call('owner', 'POST /orgs/:org/admin/guest-requests/:id', {
    params: { ...params, id: json.requests[0].id },
    body: { approve: true },
  })
  expect(await viewer()).toMatchObject({ role: 'guest', guestExpiresAt: end() })
})
