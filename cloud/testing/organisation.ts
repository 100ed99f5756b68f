import type { TestCloud } from './service.ts'

export interface Place {
  org: string
  team: string
  project: string
  trashed: string
}

/**
 * An organisation of "owner" with a team, a folder in it and one in its trash. "editor" and "viewer" are members with
 * these roles in the team, "stranger" is a guest who looks at it. Whoever `leads` it owns the team.
 */
export async function organisation(
  cloud: TestCloud,
  leads?: { email: string; token: string },
): Promise<Place> {
  const { json: made } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const { id: org } = made.org
  const add = (emails: string[], role: 'member' | 'guest') =>
    cloud.call('owner', 'POST /orgs/:org/admin/people', { params: { org }, body: { emails, role } })
  await add(['editor@example.com', 'viewer@example.com', ...(leads ? [leads.email] : [])], 'member')
  await add(['stranger@example.com'], 'guest')
  const { json } = await cloud.call(leads ? null : 'owner', 'POST /orgs/:org/teams', {
    params: { org },
    body: { name: 'Design' },
    headers: leads && { authorization: `Bearer ${leads.token}` },
  })
  const team = json.team.id
  for (const [who, role] of [
    ['editor', 'editor'],
    ['viewer', 'viewer'],
    ['stranger', 'viewer'],
  ] as const)
    await cloud.call('owner', 'PUT /teams/:team/members', {
      params: { team },
      body: { email: `${who}@example.com`, role },
    })
  const folder = async (name: string) =>
    (await cloud.call('owner', 'POST /teams/:team/projects', { params: { team }, body: { name } })).json
      .project.id
  const [project, trashed] = [await folder('Website'), await folder('Old')]
  await cloud.call('owner', 'POST /projects/:project/trash', { params: { project: trashed } })
  return { org, team, project, trashed }
}
