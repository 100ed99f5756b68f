import { afterAll, beforeAll, expect, it } from 'vitest'
import type { fileRoutes } from '../../src/shared/cloud/file-routes.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { organisation } from '../testing/organisation.ts'
import { PEOPLE, type Sent, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

type Row<R extends RouteName> = [
  sent: (key: string) => Sent<R>,
  /** owner, editor, viewer, stranger, guest, suspended: with a link that lets everybody look */
  open: string,
  /** the same without a link */
  closed?: string,
  /** In a team's folder: its owner, whose file it is, an admin of the organisation, an editor, a viewer and a guest of the team. */
  inFolder?: string,
  /** Somebody who has nothing but a link that lets everybody edit. */
  editLink?: number,
]

/** Every route about files and people. A new one doesn't pass the types until it has its row. */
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
  // 409: it isn't in the trash
  'DELETE /files/:key': [
    (key) => ({ params: { key } }),
    '409 403 403 403 401 403',
    '409 403 403 404 401 403',
    '409 409 403 403 403',
    403,
  ],
  // 403: no organisation has it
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
  // 409: it isn't in the trash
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
  // 404: nobody has it by a team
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
  // 409: they can edit
  'POST /files/:key/requests': [
    (key) => ({ params: { key } }),
    '409 409 200 200 401 403',
    '409 409 200 404 401 403',
    '409 409 409 200 200',
    409,
  ],
  // 409: nobody asked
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

it('lets everybody do what they may, and nothing more', async () => {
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

it('lets who only has a link to edit change the file, and not whose it is or where', async () => {
  for (const route of Object.keys(rows) as (keyof typeof fileRoutes)[]) {
    const [sent, , , , editLink] = rows[route] as Row<typeof route>
    if (!editLink) continue
    const key = await cloud.addFile({ link_access: 'editor' })
    expect((await cloud.call('stranger', route, sent(key))).status, route).toBe(editLink)
  }
})

it('gives an organisation’s file to whom its folder is open', async () => {
  const email = 'lead@example.com'
  const { json } = await cloud.call(null, 'POST /dev/token', { body: { email } })
  const lead = { email, token: json.token }
  const { org, project } = await organisation(cloud, lead)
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
