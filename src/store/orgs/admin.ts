import type {
  ActivityPage,
  AdminDashboard,
  GuestRequest,
  OrgBillingGroup,
  OrgPerson,
  OrgSettings,
  OrgTeam,
  OrgWorkspace,
  PlanTokenInfo,
  SeatRequest,
  UnassignedDrafts,
} from '../../shared/cloud/orgs/records.ts'
import { isObject } from '../../shared/json.ts'
import type { AdminRepository } from '../../shared/store/index.ts'
import { invalid } from '../workspace/rules.ts'
import { notFound, texts } from './arguments.ts'
import { passOn } from './host.ts'
import { given } from './reads.ts'
import type { OrgService } from './service.ts'

/** A listing's filters as a query: fields by their names, lists with commas. */
export function queryOf(given: unknown): Record<string, string> {
  const query: Record<string, string> = {}
  for (const [name, value] of Object.entries(isObject(given) ? given : {})) {
    if (value == null || value === '' || value === false) continue
    const text = Array.isArray(value) ? value.map(String).join() : value === true ? '1' : String(value)
    if (text) query[name] = text
  }
  return query
}

const LISTS = { people: 'people', teams: 'teams', activity: 'activity' } as const
type Things = 'workspaces' | 'billing-groups'

/** The repository "admin": what the service says is passed on; what it keeps of the organisation is read again. */
export function adminRepository(service: OrgService): AdminRepository {
  const ask = passOn(service.cloud)
  /** Whose workspaces and billing groups these are: pages name only the thing itself. */
  const orgOf = new Map<string, string>()
  const under = (org: unknown, path: string, params: Record<string, string> = {}) => ({
    route: `/orgs/:org/admin/${path}`,
    params: { org: String(org), ...params },
  })
  const read = <T>(org: unknown, path: string, query?: unknown) => {
    const { route, params } = under(org, path)
    service.requireSession()
    return ask<T>(`GET ${route}`, { params, query: queryOf(query) })
  }

  /** What a person sees of the organisation may be another by now. */
  async function changed(org: unknown): Promise<void> {
    const orgId = String(org)
    const { account } = await service.session()
    service.drop(account, orgId, (cache) => Object.assign(cache, { info: null, people: null, teams: {} }))
    service.emit({ type: 'org.updated', orgId })
    service.emit({ type: 'teams.changed', orgId })
  }
  async function write<T>(
    method: 'POST' | 'PATCH' | 'DELETE',
    org: unknown,
    path: string,
    body?: object,
    ids: Record<string, string> = {},
  ): Promise<T> {
    service.requireSession()
    const { route, params } = under(org, path, ids)
    const answer = await ask<T>(`${method} ${route}`, { params, ...(body && { body }) })
    await changed(org)
    return answer
  }

  async function things<T extends { id: string }>(org: unknown, what: Things): Promise<T[]> {
    const answer = await read<Record<string, T[]>>(org, what)
    const list = given(answer[what === 'workspaces' ? what : 'billingGroups'])
    for (const { id } of list) orgOf.set(id, String(org))
    return list
  }
  async function orgOfThing(id: string, what: Things): Promise<string> {
    const known = orgOf.get(id)
    if (known) return known
    for (const org of await service.list()) {
      if (org.role === 'guest') continue
      await things(org.id, what).catch(() => [])
      if (orgOf.has(id)) return org.id
    }
    throw notFound(`no such ${what === 'workspaces' ? 'workspace' : 'billing group'}`)
  }
  const known = <T extends { id: string }>(org: unknown, thing: T): T => {
    orgOf.set(given(thing).id, String(org))
    return thing
  }

  return {
    dashboard: (org) => read<AdminDashboard>(org, 'dashboard'),
    people: (org, query) => read<{ items: OrgPerson[] }>(org, 'people', query),
    async addPeople(org, input) {
      const { people } = await write<{ people: OrgPerson[] }>('POST', org, 'people', input)
      return given(people)
    },
    async updatePeople(org, patch) {
      return given((await write<{ people: OrgPerson[] }>('PATCH', org, 'people', patch)).people)
    },
    async removePeople(org, userIds) {
      await write('POST', org, 'people/remove', { userIds: texts(userIds) })
    },

    async seatRequests(org, state) {
      return given((await read<{ requests: SeatRequest[] }>(org, 'seat-requests', { state })).requests)
    },
    async answerSeatRequest(org, id, approve) {
      const body = { approve: approve === true }
      const { request } = await write<{ request: SeatRequest }>('POST', org, 'seat-requests/:id', body, {
        id: String(id),
      })
      return request
    },
    async guestRequests(org) {
      return given((await read<{ requests: GuestRequest[] }>(org, 'guest-requests')).requests)
    },
    async answerGuestRequest(org, id, approve) {
      const body = { approve: approve === true }
      const { request } = await write<{ request: GuestRequest }>('POST', org, 'guest-requests/:id', body, {
        id: String(id),
      })
      return request
    },

    async teams(org, query) {
      return given((await read<{ teams: OrgTeam[] }>(org, 'teams', query)).teams)
    },
    activity: (org, query) => read<ActivityPage>(org, 'activity', query),
    async exportCsv(org, kind, query) {
      service.requireSession()
      if (!Object.hasOwn(LISTS, kind)) throw invalid(`can't export ${kind}`)
      const { route, params } = under(org, LISTS[kind])
      const answer = await service.cloud.client.ask(`GET ${route}` as 'GET /health', {
        ...({ params, query: { ...queryOf(query), format: 'csv' } } as object),
      })
      return answer.text()
    },

    workspaces: (org) => things<OrgWorkspace>(org, 'workspaces'),
    async createWorkspace(org, input) {
      const answer = await write<{ workspace: OrgWorkspace }>('POST', org, 'workspaces', input)
      return known(org, answer.workspace)
    },
    async updateWorkspace(id, patch) {
      const org = await orgOfThing(String(id), 'workspaces')
      const answer = await write<{ workspace: OrgWorkspace }>('PATCH', org, 'workspaces/:id', patch ?? {}, {
        id: String(id),
      })
      return answer.workspace
    },
    async deleteWorkspace(id) {
      const org = await orgOfThing(String(id), 'workspaces')
      await write('DELETE', org, 'workspaces/:id', undefined, { id: String(id) })
      orgOf.delete(String(id))
    },
    billingGroups: (org) => things<OrgBillingGroup>(org, 'billing-groups'),
    async createBillingGroup(org, input) {
      const answer = await write<{ billingGroup: OrgBillingGroup }>('POST', org, 'billing-groups', input)
      return known(org, answer.billingGroup)
    },
    async updateBillingGroup(id, patch) {
      const org = await orgOfThing(String(id), 'billing-groups')
      const answer = await write<{ billingGroup: OrgBillingGroup }>(
        'PATCH',
        org,
        'billing-groups/:id',
        patch ?? {},
        { id: String(id) },
      )
      return answer.billingGroup
    },
    async deleteBillingGroup(id) {
      const org = await orgOfThing(String(id), 'billing-groups')
      await write('DELETE', org, 'billing-groups/:id', undefined, { id: String(id) })
      orgOf.delete(String(id))
    },

    async settings(org) {
      return given((await read<{ settings: OrgSettings }>(org, 'settings')).settings)
    },
    async updateSettings(org, patch) {
      return given((await write<{ settings: OrgSettings }>('PATCH', org, 'settings', patch ?? {})).settings)
    },

    async unassignedDrafts(org) {
      return given((await read<{ unassigned: UnassignedDrafts[] }>(org, 'unassigned')).unassigned)
    },
    async moveUnassigned(org, input) {
      await write('POST', org, 'unassigned/move', input)
    },
    async deleteUnassigned(org, fileKeys) {
      await write('POST', org, 'unassigned/delete', { fileKeys: texts(fileKeys) })
    },

    async planTokens(org) {
      return given((await read<{ tokens: PlanTokenInfo[] }>(org, 'plan-tokens')).tokens)
    },
    async createPlanToken(org, input) {
      const { description, expiresInDays, scopes } = input ?? {}
      service.requireSession()
      const { route, params } = under(org, 'plan-tokens')
      return ask(`POST ${route}`, {
        params,
        body: {
          description: typeof description === 'string' ? description : '',
          expiresInDays: Number(expiresInDays),
          scopes: texts(scopes),
        },
      })
    },
    async revokePlanToken(org, id) {
      const { route, params } = under(org, 'plan-tokens/:id', { id: String(id) })
      service.requireSession()
      await ask(`DELETE ${route}`, { params })
    },
  }
}
