import { createSession } from '../accounts/sessions.ts'
import { readStatePart, storeStatePart } from '../orgs/org-state.ts'
import { hashSecret } from '../secrets.ts'
import type { TestCloud } from './service.ts'

/** Marks a domain as verified for an organisation, without the DNS record that this usually needs. */
export async function addVerifiedDomain(
  { service }: TestCloud,
  orgId: string,
  domain: string,
): Promise<void> {
  await service.db.tx(async (t) => {
    const identity = await readStatePart(t, orgId, 'identity')
    const now = service.now()
    identity.domains.push({ domain, verified: true, verifiedAt: now, txtRecord: '', createdAt: now })
    await storeStatePart(t, orgId, 'identity', identity)
    await t.all("INSERT INTO org_names (kind, name, org_id) VALUES ('domain', $1, $2)", [domain, orgId])
  })
}

/** Accepts all open invitations to an organisation on behalf of the invited users. */
export async function sayYes(cloud: TestCloud, orgId: string): Promise<void> {
  const { service } = cloud
  const { db } = service
  const asked = await db.all<{ id: string; user_id: string }>(
    "SELECT id, user_id FROM notifications WHERE kind = 'org_invite' AND thread_id = $1 AND state IS NULL",
    [orgId],
  )
  for (const { id, user_id: userId } of asked) {
    const { token } = await createSession(service, db, { userId, client: 'test', ip: '127.0.0.1' })
    const { status, text } = await cloud.call(null, 'POST /notifications/:id/answer', {
      params: { id },
      body: { approve: true },
      headers: { authorization: `Bearer ${token}` },
    })
    if (status !== 200) throw new Error(text)
    await db.all('DELETE FROM auth_sessions WHERE hash = $1', [hashSecret(token)])
  }
}

export interface TestOrganisation {
  org: string
  team: string
  project: string
  trashed: string
}

/**
 * Creates an organisation of "owner" with a team, a folder in the team and another folder in its trash. "editor" and
 * "viewer" are members of the organisation with these roles in the team. "stranger" is a guest who can view the team.
 * `teamOwner` is the user who creates the team and owns it; without it, this is "owner".
 */
export async function createTestOrganisation(
  cloud: TestCloud,
  teamOwner?: { email: string; token: string },
): Promise<TestOrganisation> {
  const { json: made } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const { id: org } = made.org
  const add = (emails: string[], role: 'member' | 'guest') =>
    cloud.call('owner', 'POST /orgs/:org/admin/people', { params: { org }, body: { emails, role } })
  await add(['editor@example.com', 'viewer@example.com', ...(teamOwner ? [teamOwner.email] : [])], 'member')
  await add(['stranger@example.com'], 'guest')
  await sayYes(cloud, org)
  const { json } = await cloud.call(teamOwner ? null : 'owner', 'POST /orgs/:org/teams', {
    params: { org },
    body: { name: 'Design' },
    headers: teamOwner && { authorization: `Bearer ${teamOwner.token}` },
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
