/*
 * Checks which users may do what with organisations, teams, folders, groups and files, by sending
 * requests to one test service that all tests share. The table `rows` gives each route a request
 * and seven statuses, and the last test sends that request as each user and compares the results.
 * The tests before it cover what one status per user can't show, such as seats that take away
 * rights which a role would give. Each test creates its own organisation, but the people are the
 * same throughout, so seats and notifications must be looked at per organisation or file.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { memberRoutes } from '../../src/shared/cloud/admin-routes.ts'
import { generateRoomKey } from '../../src/shared/cloud/keys.ts'
import type { orgRoutes } from '../../src/shared/cloud/org-routes.ts'
import type { Seat } from '../../src/shared/cloud/orgs/records.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { createTestOrganisation, type TestOrganisation } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'

let cloud: TestCloud
/** Users that are created in addition to the standard users of a test service */
const others: Record<string, { email: string; token: string }> = {}
beforeAll(async () => {
  cloud = await startTestCloud()
  for (const name of ['lead', 'outsider']) {
    const email = `${name}@example.com`
    const { json } = await cloud.call(null, 'POST /dev/token', { body: { email } })
    others[name] = { email, token: json.token }
  }
})
afterAll(() => cloud.stop())

/**
 * The users of these tests: the team's owner ("lead"), an admin of the organisation ("owner"), an editor, a viewer and
 * a guest of the team ("stranger"), a user outside the organisation, and one without an account ("guest")
 */
const ROLES = ['lead', 'owner', 'editor', 'viewer', 'stranger', 'outsider', 'guest'] as const

type Ids = TestOrganisation & { group: string }
/**
 * The request is a function, because the IDs change whenever the last test creates a new
 * organisation. `statuses` has one status per user, separated by spaces and in the order of
 * `ROLES`. A new role therefore needs another status in every row.
 */
type Row<R extends RouteName> = [sent: (ids: Ids) => TestRequest<R>, statuses: string]
type Routes = keyof typeof orgRoutes | keyof typeof memberRoutes

/**
 * Gives a new random key on each call, so that a request which is repeated for several users
 * doesn't name a file that an earlier user has already created.
 */
const newKey = () => generateRoomKey('file', (bytes) => crypto.getRandomValues(bytes))
/**
 * For the rows that restore a folder or delete it for good. They use the folder that was already
 * put in the trash, while other rows use `project`.
 */
const inTrash = ({ trashed }: Ids) => ({ params: { project: trashed } })
/**
 * Just enough bytes for the service to accept them as an image. It checks only how the content is
 * recognised, so no complete picture is needed.
 */
const ICON = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
/**
 * A function, because `cloud` is still unset while the module loads. The prefix `u:` marks a
 * single user as the principal. The viewer is the member whom many rows change, which is why the
 * viewer gets 200 for removing this principal from the team: they remove themselves.
 */
const viewer = () => `u:${cloud.people.viewer.id}`

/**
 * All routes about organisations, each with a request and the expected statuses for the users in `ROLES`. The type
 * requires an entry for every new route.
 */
const rows: { [R in Routes]: Row<R> } = {
  'GET /orgs': [() => ({}), '200 200 200 200 200 200 401'],
  'POST /orgs': [() => ({ body: { name: 'Second' } }), '200 200 200 200 200 200 401'],
  'GET /orgs/:org': [({ org }) => ({ params: { org } }), '200 200 200 200 200 404 401'],
  'PATCH /orgs/:org': [
    ({ org }) => ({ params: { org }, body: { name: 'New' } }),
    '403 200 403 403 403 404 401',
  ],
  'DELETE /orgs/:org': [
    ({ org }) => ({ params: { org }, body: { confirmName: 'Studio' } }),
    '403 200 403 403 403 404 401',
  ],
  // 400: the last admin can't leave the organisation
  'DELETE /orgs/:org/me': [({ org }) => ({ params: { org } }), '200 400 200 200 200 404 401'],
  'GET /orgs/:org/people': [({ org }) => ({ params: { org } }), '200 200 200 200 403 404 401'],
  'GET /orgs/:org/teams': [({ org }) => ({ params: { org } }), '200 200 200 200 200 404 401'],
  'POST /orgs/:org/teams': [
    ({ org }) => ({ params: { org }, body: { name: 'Brand' } }),
    '200 200 200 200 403 404 401',
  ],
  'GET /teams/:team': [({ team }) => ({ params: { team } }), '200 200 200 200 200 404 401'],
  'GET /teams/:team/page': [({ team }) => ({ params: { team } }), '200 200 200 200 200 404 401'],
  'PATCH /teams/:team': [
    ({ team }) => ({ params: { team }, body: { visibility: 'hidden' } }),
    '200 200 403 403 403 404 401',
  ],
  'DELETE /teams/:team': [({ team }) => ({ params: { team } }), '200 200 403 403 403 404 401'],
  // 404: the team wasn't deleted, so it can't be restored
  'POST /teams/:team/restore': [({ team }) => ({ params: { team } }), '404 404 404 404 404 404 401'],
  'POST /teams/:team/transfer': [
    ({ team }) => ({ params: { team }, body: { userId: cloud.people.viewer.id } }),
    '200 200 403 403 403 404 401',
  ],
  'POST /teams/:team/join': [({ team }) => ({ params: { team } }), '200 200 200 200 403 404 401'],
  'GET /teams/:team/members': [({ team }) => ({ params: { team } }), '200 200 200 200 200 404 401'],
  'PUT /teams/:team/members': [
    ({ team }) => ({ params: { team }, body: { email: 'viewer@example.com', role: 'editor' } }),
    '200 200 200 403 403 404 401',
  ],
  'PATCH /teams/:team/members/:principal': [
    ({ team }) => ({ params: { team, principal: viewer() }, body: { role: 'editor' } }),
    '200 200 403 403 403 404 401',
  ],
  'DELETE /teams/:team/members/:principal': [
    ({ team }) => ({ params: { team, principal: viewer() } }),
    '200 200 403 200 403 404 401',
  ],
  'GET /teams/:team/requests': [({ team }) => ({ params: { team } }), '200 200 403 403 403 404 401'],
  // 409: the user hasn't asked to join the team
  'POST /teams/:team/requests/:user': [
    ({ team }) => ({ params: { team, user: cloud.people.viewer.id }, body: { approve: true } }),
    '409 409 403 403 403 404 401',
  ],
  'GET /teams/:team/projects': [({ team }) => ({ params: { team } }), '200 200 200 200 200 404 401'],
  'POST /teams/:team/projects': [
    ({ team, project }) => ({ params: { team }, body: { name: 'Ideas', parentId: project } }),
    '200 200 200 403 403 404 401',
  ],
  'GET /projects/:project': [({ project }) => ({ params: { project } }), '200 200 200 200 200 404 401'],
  'PATCH /projects/:project': [
    ({ project }) => ({ params: { project }, body: { access: 'limited' } }),
    '200 200 200 403 403 404 401',
  ],
  'DELETE /projects/:project': [inTrash, '200 200 200 403 403 404 401'],
  'POST /projects/:project/move': [
    ({ project, team }) => ({ params: { project }, body: { teamId: team, parentId: null } }),
    '200 200 200 403 403 404 401',
  ],
  'GET /projects/:project/page': [({ project }) => ({ params: { project } }), '200 200 200 200 200 404 401'],
  'GET /projects/:project/files': [({ project }) => ({ params: { project } }), '200 200 200 200 200 404 401'],
  'POST /projects/:project/files': [
    ({ project }) => ({ params: { project }, body: { key: newKey(), name: 'Plan' } }),
    '200 200 200 403 403 404 401',
  ],
  'GET /orgs/:org/files': [({ org }) => ({ params: { org } }), '200 200 200 200 200 404 401'],
  'GET /orgs/:org/search': [({ org }) => ({ params: { org } }), '200 200 200 200 200 404 401'],
  'GET /orgs/:org/trash': [({ org }) => ({ params: { org } }), '200 200 200 200 200 404 401'],
  'GET /teams/:team/trash': [({ team }) => ({ params: { team } }), '200 200 200 200 200 404 401'],
  'GET /orgs/:org/drafts': [({ org }) => ({ params: { org } }), '200 200 200 200 403 404 401'],
  'POST /orgs/:org/drafts': [
    ({ org }) => ({ params: { org }, body: { key: newKey(), name: 'Plan' } }),
    '200 200 200 200 403 404 401',
  ],
  'POST /projects/:project/trash': [
    ({ project }) => ({ params: { project } }),
    '200 200 200 403 403 404 401',
  ],
  'POST /projects/:project/restore': [inTrash, '200 200 200 403 403 404 401'],
  'GET /projects/:project/members': [
    ({ project }) => ({ params: { project } }),
    '200 200 200 200 200 404 401',
  ],
  'PUT /projects/:project/members': [
    ({ project }) => ({ params: { project }, body: { email: 'viewer@example.com', role: 'editor' } }),
    '200 200 200 403 403 404 401',
  ],
  // 404: the user is a member of the team, but not of this folder
  'PATCH /projects/:project/members/:principal': [
    ({ project }) => ({ params: { project, principal: viewer() }, body: { role: 'editor' } }),
    '404 404 404 403 403 404 401',
  ],
  'DELETE /projects/:project/members/:principal': [
    ({ project }) => ({ params: { project, principal: viewer() } }),
    '404 404 404 404 403 404 401',
  ],
  'POST /orgs/:org/developer-logs/mcp': [
    ({ org }) => ({ params: { org }, body: { calls: [] } }),
    '200 200 200 200 200 404 401',
  ],
  'POST /orgs/:org/discovery/ai-prompt': [
    ({ org }) => ({ params: { org }, body: { fileKey: newKey(), text: 'Draw', feature: 'draw', at: 1 } }),
    '200 200 200 200 200 404 401',
  ],
  'POST /orgs/:org/seat-requests': [
    ({ org }) => ({ params: { org }, body: { seat: 'dev' } }),
    '200 200 200 200 200 404 401',
  ],
  'GET /orgs/:org/policies/pending': [({ org }) => ({ params: { org } }), '200 200 200 200 200 404 401'],
  // 404: the organisation has no such policy
  'POST /orgs/:org/policies/:policy/acknowledge': [
    ({ org }) => ({ params: { org, policy: 'care' } }),
    '404 404 404 404 404 404 401',
  ],
  'GET /orgs/:org/groups': [({ org }) => ({ params: { org } }), '200 200 200 200 403 404 401'],
  'POST /orgs/:org/groups': [
    ({ org }) => ({ params: { org }, body: { name: 'Writers' } }),
    '200 200 200 200 403 404 401',
  ],
  'PATCH /groups/:group': [
    ({ group }) => ({ params: { group }, body: { name: 'Editors' } }),
    '403 200 403 403 403 404 401',
  ],
  'DELETE /groups/:group': [({ group }) => ({ params: { group } }), '403 200 403 403 403 404 401'],
  'POST /groups/:group/members': [
    ({ group }) => ({ params: { group }, body: { add: [cloud.people.editor.id] } }),
    '403 200 403 403 403 404 401',
  ],
  'PUT /orgs/:org/icon': [({ org }) => ({ params: { org }, bytes: ICON }), '403 200 403 403 403 404 401'],
  'DELETE /orgs/:org/icon': [({ org }) => ({ params: { org } }), '403 200 403 403 403 404 401'],
  'PUT /teams/:team/icon': [({ team }) => ({ params: { team }, bytes: ICON }), '200 200 403 403 403 404 401'],
  'DELETE /teams/:team/icon': [({ team }) => ({ params: { team } }), '200 200 403 403 403 404 401'],
  // 404: the organisation has no icon
  'GET /icons/:id/:sha1': [
    ({ org }) => ({ params: { id: org, sha1: '0'.repeat(40) } }),
    '404 404 404 404 404 404 401',
  ],
}

/**
 * Adds a user group to the standard test organisation, for the rows about groups. Both the first
 * call and each replacement in the last test use it, so every user starts with the same data.
 */
async function createOrganisation(): Promise<Ids> {
  const ids = await createTestOrganisation(cloud, others.lead)
  // 'owner' creates the group, so nobody else in `ROLES` counts as its creator. That's why even
  // the team's lead gets 403 for changing it, although members may change groups of their own.
  const made = await cloud.call('owner', 'POST /orgs/:org/groups', {
    params: { org: ids.org },
    body: { name: 'Writers' },
  })
  return { ...ids, group: (made.json.group as { id: string }).id }
}

it('refuses changes to folders if the user’s seat doesn’t include editing the files in them', async () => {
  const { org, team, project } = await createTestOrganisation(cloud)
  const params = { project }
  // Changes only the editor's seat. Their role in the team stays the same, so the refusals below
  // are due to the seat.
  const seat = (seat: 'view' | 'collab') =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/people', {
      params: { org },
      body: { userIds: [cloud.people.editor.id], seat },
    })
  const inTrash = () => cloud.call('editor', 'POST /projects/:project/trash', { params })
  // With a 'view' seat, changing the folder or adding another one is refused before the test has
  // put any file of its own into it.
  await seat('view')
  const answers = [
    await inTrash(),
    await cloud.call('editor', 'PATCH /projects/:project', { params, body: { name: 'Mine' } }),
    await cloud.call('editor', 'POST /teams/:team/projects', { params: { team }, body: { name: 'New' } }),
  ]
  // Compares the codes and not the statuses, because a missing role would be refused as well, but
  // for another reason.
  expect(answers.map(({ json }) => json.code)).toEqual(Array(3).fill('seat_required'))
  await seat('collab')
  // A 'collab' seat doesn't include editing a file of the type that `addFile` uses by default.
  // This one file is enough to refuse both moving the folder and putting it in the trash.
  const design = await cloud.addFile({ org_id: org, folder_id: project })
  const moved = await cloud.call('editor', 'POST /projects/:project/move', { params, body: { teamId: team } })
  expect([moved.json.code, (await inTrash()).json.code]).toEqual(['seat_required', 'seat_required'])
  // Changes the type directly in the database, while seat, role and folder stay the same. The
  // request that was just refused now succeeds, which shows that the type of the file made the
  // difference.
  await cloud.service.db.all("UPDATE files SET editor_type = 'buzz' WHERE key = $1", [design])
  expect((await inTrash()).status).toBe(200)
})

it('lists files with the rights that the user’s seat includes', async () => {
  const { org, project } = await createTestOrganisation(cloud)
  // Each file is named after its type, so the names in the result tell which types the seat lets
  // the user edit.
  for (const editor_type of ['design', 'buzz'])
    await cloud.addFile({ org_id: org, folder_id: project, editor_type, name: editor_type })
  // Sets the editor's seat and returns the names of the files that they can then edit. Files
  // without `canEdit` are dropped, and the names are sorted so that the order of the list doesn't
  // matter.
  const edited = async (seat: Seat) => {
    const body = { userIds: [cloud.people.editor.id], seat }
    await cloud.call('owner', 'PATCH /orgs/:org/admin/people', { params: { org }, body })
    const { json } = await cloud.call('editor', 'GET /projects/:project/files', { params: { project } })
    return json.files.flatMap(({ name, access }) => (access.canEdit ? [name] : [])).sort()
  }
  // The calls must run one after the other, because each changes the seat of the same person. With
  // `Promise.all`, a list could be read with the seat of another call. The lists grow from no file
  // with 'dev' to 'buzz' with 'collab' and both files with 'full'.
  expect([await edited('dev'), await edited('collab'), await edited('full')]).toEqual([
    [],
    ['buzz'],
    ['buzz', 'design'],
  ])
})

it('sends requests for permission to edit only to people whose own seat includes editing', async () => {
  const { org } = await createTestOrganisation(cloud)
  const key = await cloud.addFile({ org_id: org })
  // Only the seat keeps the editor from editing here, so they shouldn't be asked to give others
  // that permission.
  const body = { userIds: [cloud.people.editor.id], seat: 'dev' as const }
  await cloud.call('owner', 'PATCH /orgs/:org/admin/people', { params: { org }, body })
  expect((await cloud.call('viewer', 'POST /files/:key/requests', { params: { key } })).status).toBe(200)
  const isAsked = async (who: Person) => {
    const { json } = await cloud.call(who, 'GET /notifications', { query: { filter: 'requests' } })
    const items = json.items as { kind: string; fileKey?: string }[]
    // The key is compared too, because the same people are used in all tests and may have requests
    // about other files.
    return items.some(({ kind, fileKey }) => kind === 'edit-request' && fileKey === key)
  }
  // The `true` for the owner shows that the request was sent at all. Without it, the `false` for
  // the editor would prove nothing.
  expect([await isAsked('owner'), await isAsked('editor')]).toEqual([true, false])
})

it('lists a user’s own file even in a team that they can’t see, until the file is in the trash', async () => {
  const { org, project } = await createTestOrganisation(cloud)
  const key = newKey()
  // The editor creates the file and so is its owner. Later, that's the only reason why they can
  // still find it.
  await cloud.call('editor', 'POST /files', { body: { key, name: 'Flow', orgId: org, projectId: project } })
  // The organisation has no access to this team, and nobody is added to it. The admin who creates
  // it can move the file there, but the editor can't see the place where it ends up.
  const { json: made } = await cloud.call('owner', 'POST /orgs/:org/teams', {
    params: { org },
    body: { name: 'Board', orgAccess: 'none', visibility: 'hidden' },
  })
  const params = { team: made.team.id }
  const { json } = await cloud.call('owner', 'POST /teams/:team/projects', {
    params,
    body: { name: 'Plans' },
  })
  const projectId = json.project.id
  const move = { params: { key }, body: { projectId } }
  expect((await cloud.call('owner', 'POST /files/:key/move', move)).status).toBe(200)
  // Joins the results of the file list and of the search. A file that both find appears twice, so
  // `['Flow', 'Flow']` means once in each. The search text is in lower case, so this also needs a
  // search that ignores case.
  const listed = async (who: Person) => {
    const all = await cloud.call(who, 'GET /orgs/:org/files', { params: { org } })
    const found = await cloud.call(who, 'GET /orgs/:org/search', { params: { org }, query: { text: 'flow' } })
    return [...all.json.files, ...found.json.files].map(({ name }) => name)
  }
  expect([await listed('editor'), await listed('viewer')]).toEqual([['Flow', 'Flow'], []])
  // The owner trashes the folder and not the file itself. The file must disappear from the
  // editor's lists all the same.
  await cloud.call('owner', 'POST /projects/:project/trash', { params: { project: projectId } })
  expect(await listed('editor')).toEqual([])
})

it('checks each route as each kind of user', async () => {
  // The loop below creates a new organisation after each change that succeeds, and the row for
  // 'POST /orgs' adds more. So the quota must be far higher than one test service would otherwise
  // need.
  cloud.service.faults.quota.orgs_created = 10_000
  let ids = await createOrganisation()
  for (const route of Object.keys(rows) as Routes[]) {
    // The type of a row depends on its route, which TypeScript can't follow for a key that is
    // known only while the loop runs. Hence the cast.
    const [sent, expected] = rows[route] as Row<typeof route>
    const statuses: number[] = []
    // Begin with the users who have the fewest rights. Refused requests don't change the organisation, so it can be
    // used again.
    for (const who of ROLES.toReversed()) {
      // Set only for 'lead' and 'outsider', who sign in with their own token. The standard users
      // are passed by name instead. So is 'guest', who has no account and gets 401.
      const other = others[who]
      const headers = other && { authorization: `Bearer ${other.token}` }
      const { status } = await cloud.call(other ? null : (who as Person), route, { ...sent(ids), headers })
      // The users are called in reverse order, so adding each status at the front restores the
      // order of `ROLES`. For deleting an organisation, the list starts with 401, becomes 404 401
      // after the outsider, and ends as 403 200 403 403 403 404 401.
      statuses.unshift(status)
      // A change that succeeded may have deleted or altered what the next user needs, so they get
      // a new organisation. Requests that only read keep the current one, which saves a lot of
      // time.
      if (status === 200 && !route.startsWith('GET')) ids = await createOrganisation()
    }
    // One comparison for all seven users shows the whole row if it fails, and `route` as the
    // message tells which row it is.
    expect(statuses.join(' '), route).toBe(expected)
  }
})
