/*
 * Sends team operations to the cloud service and keeps the cached organisation data in step. Reads
 * go through the service's `read`, while a change first waits for the server's answer and then
 * passes what it learned to `changed`. That updates the cache through `updateTeamInCache` and
 * emits events for the pages. A request that fails throws before the cache is touched, so cached
 * data never runs ahead of the server.
 */
import type { OrgTeam } from '../../shared/cloud/orgs/records.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type OrgMember,
  StoreError,
  type TeamRequest,
  type TeamsRepository,
} from '../../shared/store/index.ts'
import type { OrgCache } from './cache.ts'
import { requireField } from './cached-requests.ts'
import { checkMemberRole, checkOrgName, inviteeOf, matchingOption } from './check-arguments.ts'
import { checkIcon } from './icons.ts'
import type { OrgService } from './service.ts'

/** The new data of a team, as far as it is known after a change. */
interface TeamChange {
  team?: OrgTeam
  members?: OrgMember[]
  requests?: TeamRequest[]
  /**
   * Set when the team was deleted: its cached record is dropped and it disappears from both lists.
   */
  isRemoved?: boolean
  /**
   * Set when only this account has left: the team disappears from `mine`, but stays in `browse`
   * and keeps its cached record.
   */
  hasLeft?: boolean
}

const byName = (a: { name: string }, b: { name: string }) => a.name.localeCompare(b.name)

/**
 * Writes only into objects nested in the cache. The rest pattern makes a shallow copy, so
 * `cache.team[teamId] = …` reaches the real cache, but assigning a whole property such as
 * `cache.team` would be lost.
 */
function updateTeamInCache({ teams, ...cache }: OrgCache, teamId: string, teamChange: TeamChange): void {
  const { team, members, requests, isRemoved, hasLeft } = teamChange
  const without = (list: OrgTeam[] | undefined) => list?.filter((each) => each.id !== teamId)
  if (isRemoved) delete cache.team[teamId]
  if (isRemoved || hasLeft) {
    if (teams.mine) teams.mine = without(teams.mine)
    if (teams.browse && isRemoved) teams.browse = without(teams.browse)
  }
  if (team) {
    // Cloned for each place, so that the record, the lists and the object returned to the caller
    // share nothing and an edit of one can't leak into another.
    cache.team[teamId] = structuredClone(team)
    for (const filter of ['mine', 'browse'] as const) {
      const list = teams[filter]
      // A list that isn't cached stays missing, since a new list with just this team would look
      // complete.
      if (!list) continue
      const at = list.findIndex((each) => each.id === teamId)
      // A listed team is replaced where it stands. An unlisted one is added only to `mine`, and
      // only if `me` is set and not merely requested.
      if (at >= 0) list[at] = structuredClone(team)
      else if (filter === 'mine' && team.me && !team.me.requested) list.push(structuredClone(team))
      // A rename can change the position: 'Alpha' renamed to 'Zeta' must move behind 'Beta'.
      if (filter === 'mine') list.sort(byName)
    }
  }
  if (members) cache.teamMembers[teamId] = structuredClone(members)
  if (requests) cache.requests[teamId] = structuredClone(requests)
}

export function createTeamsRepository(service: OrgService): TeamsRepository {
  const { cloud } = service
  const { client } = cloud

  // Without `news` the cached entries stay as they are, but `markChanged` is still called and the
  // events are still sent.
  async function changed(id: string, news: TeamChange = {}): Promise<void> {
    const { account } = await service.loadSession()
    // A team record names its organisation itself. Other changes depend on the account knowing the
    // team; if it doesn't, no `teams.changed` follows.
    const orgId = news.team?.orgId ?? account.orgOfTeam(id)
    if (news.team && orgId) account.rememberTeams([news.team], orgId)
    service.markChanged(account, orgId, (cache) => updateTeamInCache(cache, id, news))
    service.emit({ type: 'team.updated', teamId: id })
    if (orgId) service.emit({ type: 'teams.changed', orgId })
  }
  const withRecord = async (answer: { team: OrgTeam }): Promise<OrgTeam> => {
    const team = requireField(answer.team)
    await changed(team.id, { team })
    return team
  }
  const withMembers = async (id: string, answer: { members: OrgMember[] }): Promise<OrgMember[]> => {
    const members = requireField(answer.members)
    await changed(id, { members })
    return members
  }
  const at = (id: unknown) => ({ params: { team: String(id) } })

  return {
    list: (org, filter) =>
      service.read((reads) => reads.teams(String(org), filter === 'browse' ? filter : 'mine')),
    get: (id) => service.read((reads) => reads.team(String(id))),
    page: (id) => service.read((reads) => reads.teamPage(String(id))),
    members: (id) => service.read((reads) => reads.members(String(id))),
    requests: (id) => service.read((reads) => reads.requests(String(id))),

    async create(org, input) {
      // A `workspaceId` of null is sent, as only undefined is left out, whereas an empty
      // `orgAccess` or `visibility` is left out.
      const { workspaceId, orgAccess, visibility } = input ?? {}
      const name = checkOrgName(input?.name, 'team')
      return withRecord(
        await client.call('POST /orgs/:org/teams', {
          params: { org: String(org) },
          body: {
            name,
            ...(workspaceId !== undefined && { workspaceId }),
            ...(orgAccess && { orgAccess }),
            ...(visibility && { visibility }),
          },
        }),
      )
    },
    update: async (id, patch) =>
      withRecord(await client.call('PATCH /teams/:team', { ...at(id), body: patch ?? {} })),
    async setIcon(id, image) {
      const bytes = checkIcon(image)
      return withRecord(await client.call('PUT /teams/:team/icon', { ...at(id), bytes }))
    },
    removeIcon: async (id) => withRecord(await client.call('DELETE /teams/:team/icon', at(id))),
    async remove(id) {
      await client.call('DELETE /teams/:team', at(id))
      await changed(String(id), { isRemoved: true })
    },
    restore: async (id) => withRecord(await client.call('POST /teams/:team/restore', at(id))),
    transfer: async (id, userId) =>
      withRecord(
        await client.call('POST /teams/:team/transfer', { ...at(id), body: { userId: String(userId) } }),
      ),

    async invite(id, invitation) {
      // Only exactly true makes the invitee an admin; a truthy value such as 'yes' is dropped.
      const body = {
        ...inviteeOf(invitation ?? {}),
        role: checkMemberRole(invitation?.role),
        ...(invitation?.admin === true && { admin: true }),
      }
      return withMembers(String(id), await client.call('PUT /teams/:team/members', { ...at(id), body }))
    },
    async setMember(id, principal, change) {
      const role = matchingOption(change?.role, 'editor', 'viewer')
      const { admin } = change ?? {}
      // Unlike an invitation, this also sends `admin: false`, so that the right can be taken away
      // again. A value that isn't a boolean is left out.
      const answer = await client.call('PATCH /teams/:team/members/:principal', {
        params: { team: String(id), principal: String(principal) },
        body: { ...(role && { role }), ...(typeof admin === 'boolean' && { admin }) },
      })
      return withMembers(String(id), answer)
    },
    async removeMember(id, principal) {
      const params = { team: String(id), principal: String(principal) }
      return withMembers(String(id), await client.call('DELETE /teams/:team/members/:principal', { params }))
    },
    async join(id) {
      const { status } = await client.call('POST /teams/:team/join', at(id))
      // Only the status is read from the answer, so there is no record to store here.
      await changed(String(id))
      return { status: status === 'requested' ? status : 'joined' }
    },
    async leave(id) {
      const { userId } = cloud
      if (userId === null) throw new StoreError('offline', t('Log in to leave a team'))
      // Leaving uses the same request as removing a member, with oneself as the principal: user 42
      // becomes `u:42`. That is why a null user id has to be refused first.
      const params = { team: String(id), principal: `u:${userId}` }
      await client.call('DELETE /teams/:team/members/:principal', { params })
      await changed(String(id), { hasLeft: true })
    },
    async answerRequest(id, userId, approve) {
      const { requests } = await client.call('POST /teams/:team/requests/:user', {
        params: { team: String(id), user: String(userId) },
        body: { approve: approve === true },
      })
      // The returned list replaces the cached requests as a whole.
      await changed(String(id), { requests: requireField(requests) })
      return requests
    },
  }
}
