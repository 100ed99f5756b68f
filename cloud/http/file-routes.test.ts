import { afterAll, beforeAll, expect, it } from 'vitest'
import type { fileRoutes } from '../../src/shared/cloud/file-routes.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { createTestOrganisation } from '../testing/organisation.ts'
import { PEOPLE, startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

type Row<R extends RouteName> = [
  sent: (key: string) => TestRequest<R>,
  /**
   * Expected statuses for the owner, editor, viewer, stranger, guest and suspended user, if anyone with the file's link
   * can view the file
   */
  open: string,
  /** Expected statuses for these six users if the file has no link; omitted if it isn't tested */
  closed?: string,
  /**
   * Expected statuses for a file in a team's folder, requested by the file's owner, an admin of the organisation, and
   * an editor, a viewer and a guest of the team
   */
  inFolder?: string,
  /** Expected status for a user who can edit the file only by its link */
  editLink?: number,
]

/** All routes about files and their members. The type requires an entry for every new route. */
const rows: { [R in keyof typeof fileRoutes]: Row<R> } = {
  'POST /files': [(key) => ({ body: { key: `${key}-2`, name: 'New' } }), '200 200 200 200 401 403'],
  'GET /me/drafts': [() => ({}), '200 200 200 200 401 403'],
  'POST /me/drafts': [(key) => ({ body: { key: `${key}-3`, name: 'New' } }), '200 200 200 200 401 403'],
  'GET /me/shared': [() => ({}), '200 200 200 200 401 403'],
  'GET /files/:key': [
    (key) => ({ params: { key } }),
    '200 200 200 200 200 403',
    '200 200 200 404 404 403',
    '200 200 200 200 200',
    200,
  ],
  'PATCH /files/:key': [
    (key) => ({ params: { key }, body: { name: 'Other' } }),
    '200 200 403 403 401 403',
    '200 200 403 404 401 403',
    '200 200 200 403 403',
    200,
  ],
  // 409: the file isn't in the trash, so it can't be deleted for good
  'DELETE /files/:key': [
    (key) => ({ params: { key } }),
    '409 403 403 403 401 403',
    '409 403 403 404 401 403',
    '409 409 403 403 403',
    403,
  ],
  // 403: the file isn't in an organisation, so it can't be moved within one
  'POST /files/:key/move': [
    (key) => ({ params: { key }, body: { projectId: null } }),
    '403 403 403 403 401 403',
    '403 403 403 404 401 403',
    '200 200 200 403 403',
    403,
  ],
  'POST /files/:key/trash': [
    (key) => ({ params: { key } }),
    '200 200 403 403 401 403',
    '200 200 403 404 401 403',
    '200 200 200 403 403',
    403,
  ],
  // 409: the file isn't in the trash, so it can't be restored
  'POST /files/:key/restore': [
    (key) => ({ params: { key } }),
    '409 409 403 403 401 403',
    '409 409 403 404 401 403',
    '409 409 409 403 403',
    403,
  ],
  'POST /files/:key/unlock': [
    (key) => ({ params: { key }, body: { password: 'any' } }),
    '200 200 200 200 200 403',
    '200 200 200 404 404 403',
    '200 200 200 200 200',
    200,
  ],
  'PATCH /files/:key/link': [
    (key) => ({ params: { key }, body: { linkAccess: 'none' } }),
    '200 200 403 403 401 403',
    '200 200 403 404 401 403',
    '200 200 200 403 403',
    200,
  ],
  'GET /files/:key/people': [
    (key) => ({ params: { key } }),
    '200 200 200 200 401 403',
    '200 200 200 404 401 403',
    '200 200 200 200 200',
    200,
  ],
  'GET /files/:key/members': [
    (key) => ({ params: { key } }),
    '200 200 200 200 401 403',
    '200 200 200 404 401 403',
    '200 200 200 200 200',
    200,
  ],
  'POST /files/:key/members': [
    (key) => ({ params: { key }, body: { email: 'new@example.com', role: 'viewer' } }),
    '200 200 403 403 401 403',
    '200 200 403 404 401 403',
    '200 200 200 403 403',
    200,
  ],
  'DELETE /files/:key/members/:email': [
    (key) => ({ params: { key, email: 'viewer@example.com' } }),
    '200 200 200 403 401 403',
    '200 200 200 404 401 403',
    '200 200 200 200 403',
    403,
  ],
  'GET /files/:key/exclusions': [
    (key) => ({ params: { key } }),
    '200 200 403 403 401 403',
    '200 200 403 404 401 403',
    '200 200 200 403 403',
    200,
  ],
  // 404: the user who is to be excluded has no access to the file through a team
  'PUT /files/:key/exclusions/:user': [
    (key) => ({ params: { key, user: 'somebody' } }),
    '404 404 403 403 401 403',
    '404 404 403 404 401 403',
    '404 404 404 403 403',
    403,
  ],
  'DELETE /files/:key/exclusions/:user': [
    (key) => ({ params: { key, user: 'somebody' } }),
    '404 404 403 403 401 403',
    '404 404 403 404 401 403',
    '404 404 404 403 403',
    404,
  ],
  'GET /files/:key/requests': [
    (key) => ({ params: { key } }),
    '200 200 403 403 401 403',
    '200 200 403 404 401 403',
    '200 200 200 403 403',
    200,
  ],
  // 409: the user can edit the file already
  'POST /files/:key/requests': [
    (key) => ({ params: { key } }),
    '409 409 200 200 401 403',
    '409 409 200 404 401 403',
    '409 409 409 200 200',
    409,
  ],
  // 409: the user hasn't requested permission to edit
  'POST /files/:key/requests/:user': [
    (key) => ({ params: { key, user: cloud.people.viewer.id }, body: { approve: true } }),
    '409 409 403 403 401 403',
    '409 409 403 404 401 403',
    '409 409 409 403 403',
    409,
  ],
  'POST /files/:key/transfer': [
    (key) => ({ params: { key }, body: { email: 'viewer@example.com' } }),
    '200 403 403 403 401 403',
    '200 403 403 404 401 403',
    '400 403 403 403 403',
    403,
  ],
  'GET /files/:key/report': [
    (key) => ({ params: { key } }),
    '200 200 200 200 401 403',
    '200 200 200 404 401 403',
    '200 200 200 200 200',
    200,
  ],
  'GET /files/:key/activity': [
    (key) => ({ params: { key } }),
    '200 200 200 200 401 403',
    '200 200 200 404 401 403',
    '200 200 200 200 200',
    200,
  ],
}

it('checks each route as each kind of user, with and without a link', async () => {
  const ask = async <R extends keyof typeof fileRoutes>(route: R, link_access: string) => {
    const [sent] = rows[route] as Row<R>
    const statuses = PEOPLE.map(async (who) => {
      const key = await cloud.addFile({ link_access })
      return (await cloud.call(who, route, sent(key))).status
    })
    return (await Promise.all(statuses)).join(' ')
  }
  for (const route of Object.keys(rows) as (keyof typeof fileRoutes)[]) {
    const [, open, closed] = rows[route]
    expect(await ask(route, 'viewer'), `${route} with a link`).toBe(open)
    if (closed) expect(await ask(route, 'none'), `${route} without a link`).toBe(closed)
  }
})

it('lets users with only a link for editing change a file, but not its owner or location', async () => {
  for (const route of Object.keys(rows) as (keyof typeof fileRoutes)[]) {
    const [sent, , , , editLink] = rows[route] as Row<typeof route>
    if (!editLink) continue
    const key = await cloud.addFile({ link_access: 'editor' })
    expect((await cloud.call('stranger', route, sent(key))).status, route).toBe(editLink)
  }
})

it('gives access to an organisation’s file according to its folder', async () => {
  const email = 'lead@example.com'
  const { json } = await cloud.call(null, 'POST /dev/token', { body: { email } })
  const lead = { email, token: json.token }
  const { org, project } = await createTestOrganisation(cloud, lead)
  const ask = async <R extends keyof typeof fileRoutes>(route: R) => {
    const [sent] = rows[route] as Row<R>
    const people = [null, 'owner', 'editor', 'viewer', 'stranger'] as const
    const statuses = people.map(async (who) => {
      const key = await cloud.addFile({ owner_id: json.user.id, org_id: org, folder_id: project })
      await cloud.service.db.all('DELETE FROM members WHERE file_key = $1', [key])
      const headers = who ? undefined : { authorization: `Bearer ${lead.token}` }
      return (await cloud.call(who, route, { ...sent(key), headers })).status
    })
    return (await Promise.all(statuses)).join(' ')
  }
  for (const route of Object.keys(rows) as (keyof typeof fileRoutes)[]) {
    const [, , , inFolder] = rows[route]
    if (inFolder) expect(await ask(route), route).toBe(inFolder)
  }
})
