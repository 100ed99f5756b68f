/*
 * Follows longer sequences of requests, in which one user changes something and others then look
 * at the result. Covered are limited and nested folders, files that move between drafts and
 * folders, invitations, user groups, the activity log and imported files. Each test creates its
 * own organisation in a shared test service, and small helpers turn the answers of several people
 * into a short string or list. The steps within a test build on each other, so moving or removing
 * one changes what the later expectations mean.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { generateRoomKey } from '../../src/shared/cloud/keys.ts'
import { collectNotifications } from '../testing/inbox.ts'
import { createTestOrganisation as newOrganisation } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

const organisation = () => newOrganisation(cloud)
const newKey = () => generateRoomKey('file', (bytes) => crypto.getRandomValues(bytes))
const viewer = () => `u:${cloud.people.viewer.id}`

it('shows a limited folder and its contents only to its own members', async () => {
  const { team, project } = await organisation()
  // The subfolder is created before its parent is limited, and `see` is called only for the
  // subfolder. The test thus checks that the limit is inherited.
  const inside = await cloud.call('editor', 'POST /teams/:team/projects', {
    params: { team },
    body: { name: 'Inside', parentId: project },
  })
  await cloud.call('editor', 'PATCH /projects/:project', { params: { project }, body: { access: 'limited' } })
  // Returns one word for each person, in the order of `people`: their role in the folder, or the
  // error code if they can't see it. `Promise.all` keeps this order even if the answers arrive in
  // another one.
  const see = async (id: string) => {
    const people = ['owner', 'editor', 'viewer', 'stranger'] as const
    const calls = people.map((who) => cloud.call(who, 'GET /projects/:project', { params: { project: id } }))
    return (await Promise.all(calls)).map(({ json }) => json.project?.me ?? json.code).join(' ')
  }
  // The viewer and the stranger belong to the team but lose the folder. The owner keeps access as
  // an admin of the organisation, the editor as the person who limited it.
  expect(await see(inside.json.project.id)).toBe('editor editor not_found not_found')
  // The viewer is invited to the parent folder, and this also opens the subfolder. The stranger
  // wasn't invited and still gets `not_found`.
  await cloud.call('editor', 'PUT /projects/:project/members', {
    params: { project },
    body: { email: 'viewer@example.com', role: 'viewer' },
  })
  expect(await see(inside.json.project.id)).toBe('editor editor viewer not_found')
  // The team's page now lists the limited folder for the viewer as well, and the 1 is the
  // subfolder 'Inside'.
  const { json } = await cloud.call('viewer', 'GET /teams/:team/page', { params: { team } })
  expect(json.folders.map(({ name, folderCount }) => [name, folderCount])).toEqual([['Website', 1]])
})

it('moves folders with their contents, but not into themselves or too deep', async () => {
  const { org, team, project } = await organisation()
  const add = async (parentId: string) =>
    cloud.call('owner', 'POST /teams/:team/projects', { params: { team }, body: { name: 'Next', parentId } })
  // `chain[0]` is at depth 1 and the loop adds the depths 2 to 12, so `chain[11]` is the deepest
  // folder that is allowed. One more folder in it would be at depth 13 and is refused.
  const chain = [project]
  for (let depth = 2; depth <= 12; depth++) chain.push((await add(chain.at(-1)!)).json.project.id)
  expect((await add(chain[11])).json.field).toBe('parentId')
  const move = (id: string, teamId: string, parentId: string | null) =>
    cloud.call('owner', 'POST /projects/:project/move', {
      params: { project: id },
      body: { teamId, parentId },
    })
  // `chain[3]` lies inside `project`. Moving the folder there would cut the whole chain off from
  // the team and close it into a ring.
  expect((await move(project, team, chain[3])).json.field).toBe('parentId')
  const other = await cloud.call('owner', 'POST /orgs/:org/teams', {
    params: { org },
    body: { name: 'Other' },
  })
  // Moves the second folder with the ten below it to the top level of another team. `chain[0]`
  // stays behind.
  expect((await move(chain[1], other.json.team.id, null)).json.project.parentId).toBeNull()
  // The deepest folder has a new team but still its old parent. So the move must update the team
  // of all folders below, and the parent only of the folder that was moved.
  const last = await cloud.call('owner', 'GET /projects/:project', { params: { project: chain[11] } })
  expect(last.json.project).toMatchObject({ teamId: other.json.team.id, parentId: chain[10] })
})

it('gives access to a file through its folder, until the file is moved', async () => {
  const { org, team, project } = await organisation()
  const key = newKey()
  // First create a private draft, which is moved into the organisation later.
  await cloud.call('editor', 'POST /files', { body: { key, name: 'Plan' } })
  // One word for each person: the role in the file, with a plus sign if they can also manage it,
  // or the error code. `editor+ owner+ viewer viewer` means that the admin may edit and manage a
  // file that belongs to the editor.
  const roles = async () => {
    const people = ['owner', 'editor', 'viewer', 'stranger'] as const
    const calls = people.map((who) => cloud.call(who, 'GET /files/:key', { params: { key } }))
    return (await Promise.all(calls))
      .map(({ json }) => (json.access ? `${json.role}${json.access.canManage ? '+' : ''}` : json.code))
      .join(' ')
  }
  expect(await roles()).toBe('not_found owner+ not_found not_found')
  // Reads the number that is stored for the rights of this file. Its value doesn't matter, only
  // whether it grows.
  const rev = async () =>
    (await cloud.service.db.all<{ n: number }>('SELECT n FROM revs WHERE scope = $1', [`file:${key}`]))[0].n
  // Uses the key of the existing draft again, this time with an organisation and a folder. This
  // moves the draft instead of creating a second file.
  await cloud.call('editor', 'POST /files', { body: { key, name: 'Plan', orgId: org, projectId: project } })
  expect(await roles()).toBe('editor+ owner+ viewer viewer')
  const { json } = await cloud.call('viewer', 'GET /projects/:project/files', { params: { project } })
  expect(json.files).toMatchObject([{ key, teamId: team, projectId: project, access: { role: 'viewer' } }])
  const report = await cloud.call('viewer', 'GET /files/:key/report', { params: { key } })
  const place = { kind: 'org', orgName: 'Studio', teamName: 'Design', projectName: 'Website' }
  expect(report.json.place).toEqual(place)
  expect((await cloud.call('editor', 'GET /me/drafts')).json.drafts.map((draft) => draft.key)).not.toContain(
    key,
  )

  // The search text has a space in front and mixed upper and lower case. It must still find
  // 'Plan', so the search has to ignore both and accept the start of a word.
  const found = async () => {
    const people = ['viewer', 'stranger'] as const
    const query = { text: ' pLa' }
    const calls = people.map((who) => cloud.call(who, 'GET /orgs/:org/search', { params: { org }, query }))
    return (await Promise.all(calls)).map((answer) => answer.json.files.length)
  }
  expect(await found()).toEqual([1, 1])

  // Exclude a member of the team from this one file.
  const person = { key, user: cloud.people.viewer.id }
  const excluded = await cloud.call('editor', 'PUT /files/:key/exclusions/:user', { params: person })
  expect(excluded.json.people.map(({ name, excluded }) => [name, excluded])).toContainEqual(['viewer', true])
  // Only the viewer loses the file. The stranger still has access through the folder, and the
  // search gives the same result for both.
  expect(await roles()).toBe('editor+ owner+ not_found viewer')
  expect(await found()).toEqual([0, 1])
  await cloud.call('editor', 'DELETE /files/:key/exclusions/:user', { params: person })
  expect(await roles()).toBe('editor+ owner+ viewer viewer')

  // Removing a member marks the file's rights as changed, so that the service checks the rights of all users who have
  // the file open.
  const before = await rev()
  await cloud.call('owner', 'DELETE /teams/:team/members/:principal', {
    params: { team, principal: viewer() },
  })
  expect(await rev()).toBeGreaterThan(before)
  expect(await roles()).toBe('editor+ owner+ not_found viewer')
  expect(await found()).toEqual([0, 1])
  // Without a folder, the file becomes one of its owner's drafts in the organisation. Even the
  // admin, who could edit it in the folder, can't see it any more.
  await cloud.call('owner', 'POST /files/:key/move', { params: { key }, body: { projectId: null } })
  expect(await roles()).toBe('not_found owner+ not_found not_found')
  const drafts = await cloud.call('editor', 'GET /orgs/:org/drafts', { params: { org } })
  expect(drafts.json.files.map((file) => file.key)).toEqual([key])

  // After a member was removed, their files stay in the organisation.
  const userIds = [cloud.people.editor.id]
  // The draft belonged to the editor who is removed here. Afterwards the admin who removed them is
  // its owner, so the file isn't lost with the member.
  await cloud.call('owner', 'POST /orgs/:org/admin/people/remove', { params: { org }, body: { userIds } })
  expect(await roles()).toBe('owner+ not_found not_found not_found')
  // When the organisation is deleted, the file remains as a private draft of its new owner.
  await cloud.call('owner', 'DELETE /orgs/:org', { params: { org }, body: { confirmName: 'Studio' } })
  expect((await cloud.call('owner', 'GET /me/drafts')).json.drafts.map((draft) => draft.key)).toContain(key)
})

it('adds invited people to the team when they sign up, and ends all access when they are removed', async () => {
  const { org, team } = await organisation()
  const email = 'Later@example.com'
  const members = await cloud.call('owner', 'PUT /teams/:team/members', {
    params: { team },
    body: { email, role: 'editor' },
  })
  expect(members.json.members).toContainEqual(
    expect.objectContaining({ principal: 'e:later@example.com', pending: true, role: 'editor' }),
  )
  // Signing up with the invited address is enough. There is no separate step to accept the
  // invitation before the team is visible.
  const { json } = await cloud.call(null, 'POST /dev/token', { body: { email } })
  const headers = { authorization: `Bearer ${json.token}` }
  const look = () => cloud.call(null, 'GET /teams/:team', { params: { team }, headers })
  expect((await look()).json.team.me).toMatchObject({ role: 'editor', admin: false })

  const remove = (who: 'owner' | 'editor', id: string) =>
    cloud.call(who, 'POST /orgs/:org/admin/people/remove', { params: { org }, body: { userIds: [id] } })
  expect((await remove('owner', json.user.id)).status).toBe(200)
  // 404 and not 403, so the answer doesn't tell a removed person whether the team still exists.
  expect((await look()).status).toBe(404)
  expect((await remove('owner', cloud.people.owner.id)).json.error).toBe("You can't remove yourself")
  // The last admin of an organisation can't get a lower role.
  const lower = { userIds: [cloud.people.owner.id], role: 'member' as const }
  const { status } = await cloud.call('owner', 'PATCH /orgs/:org/admin/people', {
    params: { org },
    body: lower,
  })
  expect(status).toBe(400)
  const log = await cloud.service.db.all<{ event: string }>(
    'SELECT event FROM org_log WHERE org_id = $1 ORDER BY id',
    [org],
  )
  const types = log.map(({ event }) => JSON.parse(event).action.type)
  // The refused attempts to remove the owner and to lower their role came after the removal of the
  // invited person. Since that removal is still the last entry, refused requests aren't logged.
  expect([types[0], types.at(-1)]).toEqual(['org_create', 'org_user_delete_external'])
})

it('gives access to teams and folders through user groups', async () => {
  const { org, team, project } = await organisation()
  const params = { org }
  // Remove "viewer" from the team, so that they have access only through the user group.
  await cloud.call('owner', 'DELETE /teams/:team/members/:principal', {
    params: { team, principal: viewer() },
  })
  const { json } = await cloud.call('owner', 'POST /orgs/:org/groups', {
    params,
    body: { name: 'Writers', userIds: [cloud.people.viewer.id] },
  })
  const { id: groupId } = json.group as { id: string }
  const page = { params: { team } }
  // Lists the teams that count as the viewer's own, each with their role in it and the number of
  // members. An empty list means that they have no part in any team.
  const mine = async () => {
    const query = { filter: 'mine' as const }
    const { teams } = (await cloud.call('viewer', 'GET /orgs/:org/teams', { params, query })).json
    return teams.map(({ me, memberCount }) => [me?.role, memberCount])
  }
  // The group exists and the viewer is in it, but it hasn't been added to the team yet.
  expect(await mine()).toEqual([])
  const added = await cloud.call('editor', 'PUT /teams/:team/members', {
    ...page,
    body: { groupId, role: 'viewer' },
  })
  const principal = `g:${groupId}`
  expect(added.json.members[0]).toMatchObject({ principal, group: { name: 'Writers', memberCount: 1 } })
  expect(await mine()).toEqual([['viewer', 4]])
  // The viewer has no membership of their own that could be removed. Their access ends only if
  // they leave the group or the group leaves the team, so the request is refused with an
  // explanation.
  const leave = { params: { team, principal: viewer() } }
  expect((await cloud.call('viewer', 'DELETE /teams/:team/members/:principal', leave)).json.error).toContain(
    'through a user group',
  )

  // A user group can have more rights in a folder than in its team. This also applies if the folder is limited to
  // invited people.
  const inFolder = { params: { project } }
  await cloud.call('editor', 'PATCH /projects/:project', { ...inFolder, body: { access: 'limited' } })
  const role = async () => (await cloud.call('viewer', 'GET /projects/:project', inFolder)).json.project?.me
  // In a limited folder, the role that the group has in the team no longer counts. The group must
  // be added to the folder itself.
  expect(await role()).toBeUndefined()
  await cloud.call('editor', 'PUT /projects/:project/members', {
    ...inFolder,
    body: { groupId, role: 'editor' },
  })
  // The group has the role 'viewer' in the team and 'editor' in the folder, and the higher one
  // applies in the folder.
  expect(await role()).toBe('editor')
  const change = (body: TestRequest<'POST /groups/:group/members'>['body']) =>
    cloud.call('owner', 'POST /groups/:group/members', { params: { group: groupId }, body })
  // Changes only who is in the group. Access to the team and the folder must end, and return
  // below, without any change to their own member lists.
  await change({ remove: [cloud.people.viewer.id] })
  expect([await role(), await mine()]).toEqual([undefined, []])
  await change({ add: [cloud.people.viewer.id] })
  expect(await role()).toBe('editor')

  // Guests can't add user groups, because they can't see who is in the organisation. Deleting a group ends all access
  // through it.
  const byGuest = { ...page, body: { groupId, role: 'viewer' as const } }
  expect((await cloud.call('stranger', 'PUT /teams/:team/members', byGuest)).status).toBe(403)
  const unknown = { ...page, body: { groupId: 'nobody', role: 'viewer' as const } }
  expect((await cloud.call('owner', 'PUT /teams/:team/members', unknown)).status).toBe(404)
  await cloud.call('owner', 'DELETE /groups/:group', { params: { group: groupId } })
  expect([await role(), await mine()]).toEqual([undefined, []])
  const { members } = (await cloud.call('owner', 'GET /teams/:team/page', page)).json
  // Deleting the group must also remove its entry from the team, or the page would show a member
  // that no longer exists.
  expect(members.map((member) => member.principal)).not.toContain(principal)
})

it('logs for the organisation when members share, move or delete files', async () => {
  const { org, team, project, trashed } = await organisation()
  const key = newKey()
  const params = { key }
  // A draft has no folder, so the move that follows is logged with `from: null`.
  await cloud.call('editor', 'POST /orgs/:org/drafts', { params: { org }, body: { key, name: 'Plan' } })
  await cloud.call('editor', 'POST /files/:key/move', { params, body: { projectId: project } })
  await cloud.call('editor', 'PATCH /files/:key/link', { params, body: { linkAccess: 'viewer' } })
  // The log doesn't contain new link passwords, because they don't give any user more access. It doesn't contain
  // refused requests either.
  await cloud.call('editor', 'PATCH /files/:key/link', { params, body: { linkPassword: 'secret word' } })
  // The viewer isn't allowed to do this. The expected log has just one 'fig_file_trash', the one
  // by the editor.
  await cloud.call('viewer', 'POST /files/:key/trash', { params })
  // The requests run one after the other, because the log is compared in this order.
  for (const route of ['POST /files/:key/trash', 'POST /files/:key/restore', 'DELETE /files/:key'] as const)
    await cloud.call('editor', route, { params })
  // Deleting a folder deletes the files in it, which is logged for each file.
  const last = newKey()
  await cloud.call('editor', 'POST /projects/:project/files', {
    params: { project },
    body: { key: last, name: 'Last' },
  })
  await cloud.call('editor', 'POST /projects/:project/trash', { params: { project } })
  await cloud.call('editor', 'DELETE /projects/:project', { params: { project } })
  // This folder adds no entry about a file to the expected list, unlike the folder above, which
  // still contained 'Last'.
  await cloud.call('editor', 'DELETE /projects/:project', { params: { project: trashed } })

  const { json } = await cloud.call('owner', 'GET /orgs/:org/admin/activity', { params: { org } })
  // The log starts with the newest entry, so it is reversed to match the order of the steps above.
  // Entries about folders and other things are left out.
  const told = json.activity_logs.filter(({ entity }) => entity.type === 'file').reverse()
  expect(told.map(({ action, entity, context }) => [action.type, entity.name, context.team_id])).toEqual([
    ['fig_file_move', 'Plan', team],
    ['fig_file_link_access_change', 'Plan', team],
    ['fig_file_trash', 'Plan', team],
    ['fig_file_restore', 'Plan', team],
    ['fig_file_permanent_delete', 'Plan', team],
    ['fig_file_permanent_delete', 'Last', team],
  ])
  expect(told[0]).toMatchObject({
    actor: { email: 'editor@example.com' },
    action: { details: { from: null, to: 'Website' } },
  })
  expect(told[1].action.details).toMatchObject({ link_access: 'viewer', org_link_access: 'none' })
})

it('notifies people whose shared files were imported into a new organisation', async () => {
  await cloud.addFile()
  // Starts to listen before the organisation is created, because a notification that is sent
  // earlier would be missed.
  const { heard, close } = await collectNotifications(cloud, 'viewer')
  const body = { name: 'Studio', importSharedFiles: true }
  const { json } = await cloud.call('owner', 'POST /orgs', { body })
  // The notification travels separately from the answer to the request and can arrive later, so
  // the test waits for it.
  await vi.waitFor(() => expect(heard).toContainEqual({ t: 'org', what: 'orgs', orgId: json.org.id }))
  const own = await cloud.call('viewer', 'GET /orgs')
  // The import makes people with access to a shared file guests of the new organisation, not
  // members.
  expect(own.json.orgs).toContainEqual(expect.objectContaining({ id: json.org.id, role: 'guest' }))
  close()
})
