/*
 * Turns calls from pages into requests to an organisation's admin routes, through two repositories
 * that share one pair of request helpers. A method that takes settings checks them first, so bad
 * input fails before anything is sent. The request helper then requires a signed-in user, turns
 * the ids into text and calls the service. Some changes are also wrapped in `told`, which runs the
 * `changed` hook after the service has accepted them and before the caller gets its answer.
 * Nothing is cached here.
 */
import type { Answer, Params, RouteName } from '../../shared/cloud/routes.ts'
import { t } from '../../shared/i18n/index.ts'
import { type GovernanceRepository, type IdentityRepository, StoreError } from '../../shared/store/index.ts'
import type { Sent } from '../cloud/client.ts'
import { matchingOption, toStringList } from './check-arguments.ts'
import {
  invalidFieldError,
  parseDomain,
  parseNamedProvider,
  parsePolicy,
  parseProviderSettings,
  toLogQuery,
} from './check-security-settings.ts'
import type { OrgCloud } from './host.ts'

export interface GovernanceHooks {
  /** Called after a change to an organisation, or to the user's own account (null). */
  changed(orgId: string | null): Promise<unknown>
  /** Called when the user has met a rule, so that refused files can connect again. */
  retry(orgId: string | null): void
}

/**
 * Makes the last argument of `call` optional only where a route allows it. If all fields besides
 * `params` are optional, {} fits the type and the argument may be left out; if one is required,
 * such as a body, the compiler demands it.
 */
type Rest<R extends RouteName> =
  {} extends Omit<Sent<R>, 'params'> ? [rest?: Omit<Sent<R>, 'params'>] : [rest: Omit<Sent<R>, 'params'>]

/** Returns helpers for requests to the admin console's routes. */
function createAdminRequests(cloud: OrgCloud, hooks: Pick<GovernanceHooks, 'changed'>) {
  // Reads `cloud.userId` at each request, not once at creation, so a login or logout counts from
  // the next call on. Guests have a null id too and get the same error.
  const requireAccount = () => {
    if (cloud.userId === null) throw new StoreError('offline', t('Log in to manage your organization'))
  }
  /** Sends a request. `ids` are the values for the placeholders in the route's path. */
  async function call<R extends RouteName>(
    route: R,
    ids: { [N in keyof Params<R>]: unknown },
    ...[rest]: Rest<R>
  ): Promise<Answer<R>> {
    // Because `call` is async, this error reaches callers as a rejected promise, also in methods
    // that just return `call(...)`.
    requireAccount()
    // The ids come from pages as unknown values, so each is made text: { org: 7 } becomes { org:
    // '7' }. `Object.fromEntries` loses the parameter names from the type, hence the cast below.
    const params = Object.fromEntries(Object.entries(ids).map(([name, value]) => [name, String(value)]))
    return cloud.client.call(route, { params, ...rest } as unknown as Sent<R>)
  }
  /**
   * Waits for a change to be saved and then reports it. The change is valid even if the report fails, so that error is
   * ignored.
   */
  async function withChangeReport<T>(orgId: unknown, answer: Promise<T>): Promise<T> {
    // If the request fails, this throws and the hook isn't called.
    const done = await answer
    // Null stands for the user's own account and must stay null; `String(null)` would give an
    // organisation id of 'null'. The hook is awaited, so its work has ended when the caller gets
    // the answer.
    await hooks.changed(orgId === null ? null : String(orgId)).catch(() => {})
    return done
  }
  return { call, told: withChangeReport }
}

/** Creates the interface for an organisation's login settings: identity provider, verified domains and data region. */
export function createIdentityRepository(
  cloud: OrgCloud,
  hooks: Pick<GovernanceHooks, 'changed'>,
): IdentityRepository {
  const { call, told } = createAdminRequests(cloud, hooks)
  return {
    overview: (org) => call('GET /orgs/:org/admin/identity', { org }),
    async saveIdp(org, input) {
      const body = parseProviderSettings(input)
      return (await told(org, call('PUT /orgs/:org/admin/identity/saml', { org }, { body }))).idp
    },
    refreshIdpMetadata: async (org) =>
      (await call('POST /orgs/:org/admin/identity/saml/refresh', { org })).idp,
    deleteIdp: async (org) => void (await told(org, call('DELETE /orgs/:org/admin/identity/saml', { org }))),
    generateScimToken: (org) => call('POST /orgs/:org/admin/identity/scim-token', { org }),
    revokeScimToken: async (org) => void (await call('DELETE /orgs/:org/admin/identity/scim-token', { org })),
    // Adding a domain doesn't run the `changed` hook; verifying or removing one does.
    async addDomain(org, typed) {
      const body = { domain: parseDomain(typed) }
      return (await call('POST /orgs/:org/admin/domains', { org }, { body })).domain
    },
    verifyDomain: async (org, domain) =>
      (await told(org, call('POST /orgs/:org/admin/domains/:name/verify', { org, name: domain }))).domain,
    removeDomain: async (org, domain) =>
      void (await told(org, call('DELETE /orgs/:org/admin/domains/:name', { org, name: domain }))),
    domainAccounts: async (org, domain) =>
      (await call('GET /orgs/:org/admin/domains/:name/accounts', { org, name: domain })).people,
    dataRegion: (org) => call('GET /orgs/:org/admin/data-region', { org }),
    async setDataRegion(org, region) {
      // `matchingOption` returns the matched text or undefined. Both options are non-empty, so a
      // falsy result can only mean no match: 'eu' passes and 'us' throws.
      if (!matchingOption(region, 'default', 'eu'))
        throw invalidFieldError('region', 'region is default or eu')
      return told(org, call('PUT /orgs/:org/admin/data-region', { org }, { body: { region } }))
    },
    moveNext: (org) => call('POST /orgs/:org/admin/data-region/move', { org }),
  }
}

/**
 * Creates the interface for an organisation's security settings. The calls for the user's own two-factor login are
 * added elsewhere.
 */
export function createGovernanceRepository(
  cloud: OrgCloud,
  hooks: GovernanceHooks,
): Omit<
  GovernanceRepository,
  'twoFactor' | 'setupTwoFactor' | 'enableTwoFactor' | 'regenerateRecoveryCodes' | 'disableTwoFactor'
> {
  const { call, told } = createAdminRequests(cloud, hooks)
  // Accepts real booleans only. Text such as 'false' is refused, since converting it by truthiness
  // would switch the setting on.
  const isFlag = (value: unknown, field: string) => {
    if (typeof value !== 'boolean') throw invalidFieldError(field, `${field} is true or false`)
    return value
  }
  return {
    overview: (org) => call('GET /orgs/:org/admin/governance', { org }),
    async setGovernancePlus(org, on) {
      const body = { governancePlus: isFlag(on, 'governancePlus') }
      return told(org, call('PUT /orgs/:org/admin/governance', { org }, { body }))
    },
    async setIpAllowlist(org, input) {
      // A missing or malformed list counts as empty. Since this is a PUT with both fields, callers
      // should pass the full list, not just the ranges to add.
      const ranges = Array.isArray(input?.ranges) ? input.ranges : []
      const body = {
        enabled: input?.enabled === true,
        ranges: ranges.flatMap((range) => (typeof range === 'string' ? range.trim() || [] : [])),
      }
      return told(org, call('PUT /orgs/:org/admin/ip-allowlist', { org }, { body }))
    },
    async addNetworkRange(org, typed) {
      // Non-text and blank input both become '' and so give the same error.
      const cidr = typeof typed === 'string' ? typed.trim() : ''
      if (!cidr) throw invalidFieldError('cidr', t('Enter an IP range like 203.0.113.0/24'))
      return (await call('POST /orgs/:org/admin/network-ranges', { org }, { body: { cidr } })).range
    },
    async setNetworkRange(org, range, state) {
      if (!matchingOption(state, 'testing', 'enforced', 'disabled'))
        throw invalidFieldError('state', 'state is testing, enforced or disabled')
      const route = 'PATCH /orgs/:org/admin/network-ranges/:id'
      return (await call(route, { org, id: range }, { body: { state } })).range
    },
    removeNetworkRange: async (org, range) =>
      void (await call('DELETE /orgs/:org/admin/network-ranges/:id', { org, id: range })),

    policies: async (org) => (await call('GET /orgs/:org/admin/policies', { org })).policies,
    async createPolicy(org, input) {
      const body = parsePolicy(input)
      return (await told(org, call('POST /orgs/:org/admin/policies', { org }, { body }))).policy
    },
    async setPolicyEnabled(org, policy, enabled) {
      const body = { enabled: isFlag(enabled, 'enabled') }
      const route = 'PATCH /orgs/:org/admin/policies/:id'
      return (await told(org, call(route, { org, id: policy }, { body }))).policy
    },
    pendingPolicies: async (org) => (await call('GET /orgs/:org/policies/pending', { org })).policies,
    async acknowledgePolicy(org, policy) {
      await told(org, call('POST /orgs/:org/policies/:policy/acknowledge', { org, policy }))
      // Runs only after the service has recorded the agreement and the `changed` hook has settled.
      // If the request fails, no retry is started.
      hooks.retry(String(org))
    },
    async setGuestExpiration(org, given, expiresAt) {
      // Makes the ids text before removing duplicates, so ['7', 7, ''] becomes ['7']. Input that
      // isn't an array gives an empty list and fails the next check.
      const userIds = [...new Set(toStringList(given).filter(Boolean))]
      if (userIds.length === 0) throw invalidFieldError('userIds', t('Choose the guests'))
      // Null is allowed and sent as it is. `Number.isFinite` doesn't convert its argument, so a
      // date given as text, undefined or NaN is refused.
      if (expiresAt !== null && !Number.isFinite(expiresAt))
        throw invalidFieldError('expiresAt', t('Choose a date'))
      await call('PUT /orgs/:org/admin/guests/expiration', { org }, { body: { userIds, expiresAt } })
    },

    ekm: (org) => call('GET /orgs/:org/admin/key-management', { org }),
    async enableEkm(org, input) {
      if (input?.source !== 'managed') throw invalidFieldError('source', 'source is managed')
      // The body is written out here instead of passing `input` on, so other fields of the input
      // aren't sent.
      return call('PUT /orgs/:org/admin/key-management', { org }, { body: { source: 'managed' } })
    },
    encryptNext: (org) => call('POST /orgs/:org/admin/key-management/encrypt-next', { org }),
    developerLogs: async (org, query) =>
      (await call('GET /orgs/:org/admin/developer-logs', { org }, { query: toLogQuery(query) })).meta,

    idps: async (org) => (await call('GET /orgs/:org/admin/identity/idps', { org })).idps,
    async saveIdp(org, tenant, input) {
      // A null `tenant` means a new provider, which needs the full settings. For an existing one,
      // a name alone is enough.
      const body = parseNamedProvider(input, tenant !== null)
      // The request starts here, in either branch; `told` below only waits for it.
      const saving =
        tenant === null
          ? call('POST /orgs/:org/admin/identity/idps', { org }, { body })
          : call('PUT /orgs/:org/admin/identity/idps/:tenant', { org, tenant }, { body })
      return (await told(org, saving)).idp
    },
    refreshIdp: async (org, tenant) =>
      (await call('POST /orgs/:org/admin/identity/idps/:tenant/refresh', { org, tenant })).idp,
    removeIdp: async (org, tenant) =>
      void (await told(org, call('DELETE /orgs/:org/admin/identity/idps/:tenant', { org, tenant }))),
    generateIdpScimToken: (org, tenant) =>
      call('POST /orgs/:org/admin/identity/idps/:tenant/scim-token', { org, tenant }),
    revokeIdpScimToken: async (org, tenant) =>
      void (await call('DELETE /orgs/:org/admin/identity/idps/:tenant/scim-token', { org, tenant })),
    async mapDomain(org, domain, tenantId) {
      // Null passes and is sent to the service, but an empty string is refused, so '' can't be
      // used in place of null.
      if (tenantId !== null && (typeof tenantId !== 'string' || !tenantId))
        throw invalidFieldError('tenantId', t('Choose an identity provider'))
      const route = 'PUT /orgs/:org/admin/domains/:name/idp'
      const mapping = call(route, { org, name: domain }, { body: { tenantId } })
      const answer = await told(org, mapping)
      // The answer holds `tenantId` beside the domain, so the two are merged into one record; the
      // outer `tenantId` wins if the domain has one as well.
      return { ...answer.domain, tenantId: answer.tenantId }
    },
  }
}
