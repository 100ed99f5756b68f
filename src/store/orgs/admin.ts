/*
 * Turns the calls of the admin console into requests to the service, with loosely typed page input
 * converted on the way. Reads go through `call`, which requires a session; changes to the
 * organisation's data go through `write`, which runs `changed` once the service has accepted them,
 * so that cached copies are dropped before pages hear of the change. Routes for a workspace or
 * billing group also need the organisation, which pages don't send. `orgOf` supplies it: listing
 * or creating an item fills the map, and `orgOfThing` searches the user's organisations when an id
 * isn't there yet.
 */
import type { Answer, Query, RouteName } from '../../shared/cloud/routes.ts'
import { isObject } from '../../shared/json.ts'
import type { AdminRepository } from '../../shared/store/index.ts'
import type { Sent } from '../cloud/client.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { requireField } from './cached-requests.ts'
import { notFoundError, toStringList } from './check-arguments.ts'
import type { OrgService } from './service.ts'

/**
 * Converts the filters of a list to URL parameters. Empty values are left out, and arrays become comma-separated texts.
 */
export function toUrlQuery(filters: unknown): Query<'GET /orgs/:org/admin/people'> {
  // For example, `{ role: ['a', 'b'], active: true, page: 0, q: '' }` becomes `role=a,b`,
  // `active=1` and `page=0`. Zero is kept, since only null, undefined, the empty text and false
  // are skipped. An empty array joins to an empty text and is dropped by the last check. Filters
  // that aren't an object give an empty query.
  const query: Record<string, string> = {}
  for (const [name, value] of Object.entries(isObject(filters) ? filters : {})) {
    if (value == null || value === '' || value === false) continue
    const text = Array.isArray(value) ? value.map(String).join() : value === true ? '1' : String(value)
    if (text) query[name] = text
  }
  return query
}

/**
 * The lists that `exportCsv` can request. The keys are the values that a page may pass as `kind`,
 * so adding a route here makes it exportable.
 */
const LISTS = {
  people: 'GET /orgs/:org/admin/people',
  teams: 'GET /orgs/:org/admin/teams',
  activity: 'GET /orgs/:org/admin/activity',
} as const

/**
 * Creates the interface for the admin console. Responses aren't cached. After each change, cached data about the
 * organisation is loaded again.
 */
export function createAdminRepository(service: OrgService): AdminRepository {
  const { client } = service.cloud
  /**
   * The organisation of each workspace and billing group, by id. Pages only send the id of the workspace or billing
   * group itself.
   */
  const orgOf = new Map<string, string>()
  // Builds the path parameters. Without an `id` the parameter holds the text "undefined", so leave
  // it out only for routes that have no `:id`.
  const at = (org: unknown, id?: unknown) => ({ params: { org: String(org), id: String(id) } })
  // Being async, it turns an error thrown by the session check into a rejected promise, so callers
  // have a single way to handle failures.
  async function call<R extends RouteName>(route: R, sent: Sent<R>): Promise<Answer<R>> {
    service.requireSession()
    return client.call(route, sent)
  }

  /** Discards cached data that a change in the admin console may have made outdated, and notifies pages. */
  async function changed(org: unknown): Promise<void> {
    const orgId = String(org)
    const { account } = await service.loadSession()
    // The callback empties only the parts named here. Folders, files and single team records in
    // the same cache aren't touched by it.
    service.markChanged(account, orgId, (cache) =>
      Object.assign(cache, { info: null, people: null, teams: {} }),
    )
    // Sent after the cache has been changed. A page that reads again as soon as it gets the event
    // would otherwise still find the old entries.
    service.emit({ type: 'org.updated', orgId })
    service.emit({ type: 'teams.changed', orgId })
  }
  // If the request fails, `changed` isn't reached: the cache stays as it is and no event is sent.
  // The answer is returned only after `changed` has finished, so a caller that reads next does so
  // after the cache was marked.
  async function write<R extends RouteName>(org: unknown, route: R, sent: Sent<R>): Promise<Answer<R>> {
    const answer = await call(route, sent)
    await changed(org)
    return answer
  }

  /** Remembers which organisation the items of a list belong to, and returns the list. */
  function noted<T extends { id: string }>(org: unknown, list: T[]): T[] {
    // A missing list throws here, before anything is remembered, while an empty list passes and
    // adds nothing.
    for (const { id } of requireField(list)) orgOf.set(id, String(org))
    return list
  }
  // The keys serve twice: `orgOfThing` picks the list to load by them and also puts them into its
  // error message, so they have to read as plain words.
  const LISTED = {
    workspace: async (org: unknown) =>
      noted(org, (await call('GET /orgs/:org/admin/workspaces', at(org))).workspaces),
    'billing group': async (org: unknown) =>
      noted(org, (await call('GET /orgs/:org/admin/billing-groups', at(org))).billingGroups),
  }
  // Finds the organisation of an item by loading lists, which fill `orgOf` through `noted`. With
  // organisations A, B and C and an item of B, it loads the list of A, then that of B, and returns
  // B without asking for C. Later calls with the same id are answered from the map.
  async function orgOfThing(id: string, what: keyof typeof LISTED): Promise<string> {
    const known = orgOf.get(id)
    if (known) return known
    for (const org of await service.list()) {
      if (org.role === 'guest') continue
      // A list that can't be loaded counts as empty, so that one organisation that refuses the
      // request doesn't end the search in the others. The result is read from `orgOf`, not from
      // the returned list.
      await LISTED[what](org.id).catch(() => [])
      if (orgOf.has(id)) return org.id
    }
    throw notFoundError(`no such ${what}`)
  }

  return {
    dashboard: (org) => call('GET /orgs/:org/admin/dashboard', at(org)),
    people: (org, query) => call('GET /orgs/:org/admin/people', { ...at(org), query: toUrlQuery(query) }),
    async addPeople(org, input) {
      return requireField(
        (await write(org, 'POST /orgs/:org/admin/people', { ...at(org), body: input })).people,
      )
    },
    async updatePeople(org, patch) {
      return requireField(
        (await write(org, 'PATCH /orgs/:org/admin/people', { ...at(org), body: patch })).people,
      )
    },
    async removePeople(org, userIds) {
      await write(org, 'POST /orgs/:org/admin/people/remove', {
        ...at(org),
        body: { userIds: toStringList(userIds) },
      })
    },

    async seatRequests(org, state) {
      return requireField(
        (await call('GET /orgs/:org/admin/seat-requests', { ...at(org), query: toUrlQuery({ state }) }))
          .requests,
      )
    },
    async answerSeatRequest(org, id, approve) {
      // Only the value `true` approves. Anything else that a page sends, such as 1 or "true", is
      // sent as a refusal.
      const body = { approve: approve === true }
      return (await write(org, 'POST /orgs/:org/admin/seat-requests/:id', { ...at(org, id), body })).request
    },
    async guestRequests(org) {
      return requireField((await call('GET /orgs/:org/admin/guest-requests', at(org))).requests)
    },
    async answerGuestRequest(org, id, approve) {
      const body = { approve: approve === true }
      return (await write(org, 'POST /orgs/:org/admin/guest-requests/:id', { ...at(org, id), body })).request
    },

    async teams(org, query) {
      return requireField(
        (await call('GET /orgs/:org/admin/teams', { ...at(org), query: toUrlQuery(query) })).teams,
      )
    },
    activity: (org, query) => call('GET /orgs/:org/admin/activity', { ...at(org), query: toUrlQuery(query) }),
    async exportCsv(org, kind, query) {
      // This method needs the raw text of the answer and therefore uses `client.ask` instead of
      // `call`, so it has to check the session itself.
      service.requireSession()
      // Checks own keys only, so that names every object inherits, such as "toString", aren't
      // accepted as a kind.
      if (!Object.hasOwn(LISTS, kind)) throw invalidInputError(`can't export ${kind}`)
      // `format` comes after the filters, so a filter with the same name can't replace it.
      const answer = await client.ask(LISTS[kind], {
        ...at(org),
        query: { ...toUrlQuery(query), format: 'csv' },
      })
      return answer.text()
    },

    workspaces: LISTED.workspace,
    async createWorkspace(org, input) {
      const { workspace } = await write(org, 'POST /orgs/:org/admin/workspaces', { ...at(org), body: input })
      // Remembers the new workspace at once, so that changing it next needs no search through the
      // organisations.
      noted(org, [requireField(workspace)])
      return workspace
    },
    async updateWorkspace(id, patch) {
      const org = await orgOfThing(String(id), 'workspace')
      const sent = { ...at(org, id), body: patch ?? {} }
      return (await write(org, 'PATCH /orgs/:org/admin/workspaces/:id', sent)).workspace
    },
    async deleteWorkspace(id) {
      const org = await orgOfThing(String(id), 'workspace')
      await write(org, 'DELETE /orgs/:org/admin/workspaces/:id', at(org, id))
      // Forgotten only after the service has deleted it. If the request fails, the id can still be
      // resolved for another attempt.
      orgOf.delete(String(id))
    },
    billingGroups: LISTED['billing group'],
    async createBillingGroup(org, input) {
      const { billingGroup } = await write(org, 'POST /orgs/:org/admin/billing-groups', {
        ...at(org),
        body: input,
      })
      noted(org, [requireField(billingGroup)])
      return billingGroup
    },
    async updateBillingGroup(id, patch) {
      const org = await orgOfThing(String(id), 'billing group')
      const sent = { ...at(org, id), body: patch ?? {} }
      return (await write(org, 'PATCH /orgs/:org/admin/billing-groups/:id', sent)).billingGroup
    },
    async deleteBillingGroup(id) {
      const org = await orgOfThing(String(id), 'billing group')
      await write(org, 'DELETE /orgs/:org/admin/billing-groups/:id', at(org, id))
      orgOf.delete(String(id))
    },

    async settings(org) {
      return requireField((await call('GET /orgs/:org/admin/settings', at(org))).settings)
    },
    async updateSettings(org, patch) {
      return requireField(
        (await write(org, 'PATCH /orgs/:org/admin/settings', { ...at(org), body: patch ?? {} })).settings,
      )
    },

    async unassignedDrafts(org) {
      return requireField((await call('GET /orgs/:org/admin/unassigned', at(org))).unassigned)
    },
    async moveUnassigned(org, input) {
      await write(org, 'POST /orgs/:org/admin/unassigned/move', { ...at(org), body: input })
    },
    async deleteUnassigned(org, fileKeys) {
      await write(org, 'POST /orgs/:org/admin/unassigned/delete', {
        ...at(org),
        body: { fileKeys: toStringList(fileKeys) },
      })
    },

    async planTokens(org) {
      return requireField((await call('GET /orgs/:org/admin/plan-tokens', at(org))).tokens)
    },
    // Uses `call` and not `write`, as does `revokePlanToken`: neither discards cached data nor
    // sends events. The fields are picked one by one, so other properties of `input` aren't sent,
    // and a description that isn't a text becomes an empty one.
    async createPlanToken(org, input) {
      const { description, expiresInDays, scopes } = input ?? {}
      return call('POST /orgs/:org/admin/plan-tokens', {
        ...at(org),
        body: {
          description: typeof description === 'string' ? description : '',
          expiresInDays: Number(expiresInDays),
          scopes: toStringList(scopes),
        },
      })
    },
    async revokePlanToken(org, id) {
      await call('DELETE /orgs/:org/admin/plan-tokens/:id', at(org, id))
    },
  }
}
