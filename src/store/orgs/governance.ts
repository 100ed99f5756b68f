import type {
  DeveloperLogPage,
  EkmState,
  GeneratedScimToken,
  GovernanceOverview,
  IdentityOverview,
  IdpConfig,
  IpAllowlist,
  NetworkRange,
  OrgDomain,
  OrgPolicy,
  RegionStatus,
} from '../../shared/cloud/orgs/identity-records.ts'
import type { PersonRef } from '../../shared/cloud/orgs/records.ts'
import { t } from '../../shared/i18n/index.ts'
import { type GovernanceRepository, type IdentityRepository, StoreError } from '../../shared/store/index.ts'
import { oneOf, texts } from './arguments.ts'
import { type OrgCloud, passOn } from './host.ts'
import { cleanDomain, cleanNamedProvider, cleanPolicy, cleanProvider, logQuery, refused } from './sign-in.ts'

export interface GovernanceHooks {
  /** Something about an organisation, or about the person's own account (null), is another by now. */
  changed(orgId: string | null): Promise<unknown>
  /** What waited for the person to meet a rule may try again. */
  retry(orgId: string | null): void
}

/** Calls below an organisation's "admin", each for its field of the answer. */
function calls(cloud: OrgCloud, hooks: Pick<GovernanceHooks, 'changed'>) {
  const ask = passOn(cloud)
  const requireAccount = () => {
    if (cloud.userId === null) throw new StoreError('offline', t('Log in to manage your organization'))
  }
  async function call<T>(
    route: string,
    params: Record<string, unknown> = {},
    rest: { body?: unknown; query?: Record<string, string> } = {},
  ): Promise<T> {
    requireAccount()
    const ids = Object.fromEntries(Object.entries(params).map(([name, value]) => [name, String(value)]))
    return ask<T>(route, { params: ids, ...rest })
  }
  /** What was stored stands, whatever becomes of what is kept here. */
  async function told<T>(orgId: unknown, answer: Promise<T>): Promise<T> {
    const done = await answer
    await hooks.changed(orgId === null ? null : String(orgId)).catch(() => {})
    return done
  }
  return { call, told }
}

/** The repository "identity": how people sign in, with one identity provider. */
export function identityRepository(
  cloud: OrgCloud,
  hooks: Pick<GovernanceHooks, 'changed'>,
): IdentityRepository {
  const { call, told } = calls(cloud, hooks)
  const admin = (path: string) => `/orgs/:org/admin/${path}`
  type Idp = { idp: IdpConfig }
  type Domain = { domain: OrgDomain }
  return {
    overview: (org) => call<IdentityOverview>(`GET ${admin('identity')}`, { org }),
    async saveIdp(org, input) {
      const body = cleanProvider(input)
      return (await told(org, call<Idp>(`PUT ${admin('identity/saml')}`, { org }, { body }))).idp
    },
    refreshIdpMetadata: async (org) =>
      (await call<Idp>(`POST ${admin('identity/saml/refresh')}`, { org })).idp,
    deleteIdp: async (org) => void (await told(org, call(`DELETE ${admin('identity/saml')}`, { org }))),
    generateScimToken: (org) => call<GeneratedScimToken>(`POST ${admin('identity/scim-token')}`, { org }),
    revokeScimToken: async (org) => void (await call(`DELETE ${admin('identity/scim-token')}`, { org })),
    async addDomain(org, typed) {
      const body = { domain: cleanDomain(typed) }
      return (await call<Domain>(`POST ${admin('domains')}`, { org }, { body })).domain
    },
    verifyDomain: async (org, domain) =>
      (await told(org, call<Domain>(`POST ${admin('domains/:domain/verify')}`, { org, domain }))).domain,
    removeDomain: async (org, domain) =>
      void (await told(org, call(`DELETE ${admin('domains/:domain')}`, { org, domain }))),
    domainAccounts: async (org, domain) =>
      (await call<{ people: PersonRef[] }>(`GET ${admin('domains/:domain/accounts')}`, { org, domain }))
        .people,
    dataRegion: (org) => call<RegionStatus>(`GET ${admin('data-region')}`, { org }),
    async setDataRegion(org, region) {
      if (!oneOf(region, 'default', 'eu')) throw refused('region', 'region is default or eu')
      return told(org, call<RegionStatus>(`PUT ${admin('data-region')}`, { org }, { body: { region } }))
    },
    moveNext: (org) => call<RegionStatus>(`POST ${admin('data-region/move')}`, { org }),
  }
}

/** The repository "governance", but for a person's own second factor. */
export function governanceRepository(
  cloud: OrgCloud,
  hooks: GovernanceHooks,
): Omit<
  GovernanceRepository,
  'twoFactor' | 'setupTwoFactor' | 'enableTwoFactor' | 'regenerateRecoveryCodes' | 'disableTwoFactor'
> {
  const { call, told } = calls(cloud, hooks)
  const admin = (path: string) => `/orgs/:org/admin/${path}`
  const isFlag = (value: unknown, field: string) => {
    if (typeof value !== 'boolean') throw refused(field, `${field} is true or false`)
    return value
  }
  type Range = { range: NetworkRange }
  type Policies = { policies: OrgPolicy[] }
  type Policy = { policy: OrgPolicy }
  type Idp = { idp: IdpConfig }
  return {
    overview: (org) => call<GovernanceOverview>(`GET ${admin('governance')}`, { org }),
    async setGovernancePlus(org, on) {
      const body = { governancePlus: isFlag(on, 'governancePlus') }
      return told(org, call<GovernanceOverview>(`PUT ${admin('governance')}`, { org }, { body }))
    },
    async setIpAllowlist(org, input) {
      const ranges = Array.isArray(input?.ranges) ? input.ranges : []
      const body = {
        enabled: input?.enabled === true,
        ranges: ranges.flatMap((range) => (typeof range === 'string' ? range.trim() || [] : [])),
      }
      return told(org, call<IpAllowlist>(`PUT ${admin('ip-allowlist')}`, { org }, { body }))
    },
    async addNetworkRange(org, typed) {
      const cidr = typeof typed === 'string' ? typed.trim() : ''
      if (!cidr) throw refused('cidr', t('Enter an IP range like 203.0.113.0/24'))
      return (await call<Range>(`POST ${admin('network-ranges')}`, { org }, { body: { cidr } })).range
    },
    async setNetworkRange(org, range, state) {
      if (!oneOf(state, 'testing', 'enforced', 'disabled'))
        throw refused('state', 'state is testing, enforced or disabled')
      const route = `PATCH ${admin('network-ranges/:range')}`
      return (await call<Range>(route, { org, range }, { body: { state } })).range
    },
    removeNetworkRange: async (org, range) =>
      void (await call(`DELETE ${admin('network-ranges/:range')}`, { org, range })),

    policies: async (org) => (await call<Policies>(`GET ${admin('policies')}`, { org })).policies,
    async createPolicy(org, input) {
      const body = cleanPolicy(input)
      return (await told(org, call<Policy>(`POST ${admin('policies')}`, { org }, { body }))).policy
    },
    async setPolicyEnabled(org, policy, enabled) {
      const body = { enabled: isFlag(enabled, 'enabled') }
      const route = `PATCH ${admin('policies/:policy')}`
      return (await told(org, call<Policy>(route, { org, policy }, { body }))).policy
    },
    pendingPolicies: async (org) =>
      (await call<Policies>('GET /orgs/:org/policies/pending', { org })).policies,
    async acknowledgePolicy(org, policy) {
      await told(org, call('POST /orgs/:org/policies/:policy/acknowledge', { org, policy }))
      hooks.retry(String(org))
    },
    async setGuestExpiration(org, given, expiresAt) {
      const userIds = [...new Set(texts(given).filter(Boolean))]
      if (userIds.length === 0) throw refused('userIds', t('Choose the guests'))
      if (expiresAt !== null && !Number.isFinite(expiresAt)) throw refused('expiresAt', t('Choose a date'))
      await call(`PUT ${admin('guests/expiration')}`, { org }, { body: { userIds, expiresAt } })
    },

    ekm: (org) => call<EkmState>(`GET ${admin('key-management')}`, { org }),
    async enableEkm(org, input) {
      if (input?.source !== 'managed') throw refused('source', 'source is managed')
      return call<EkmState>(`PUT ${admin('key-management')}`, { org }, { body: { source: 'managed' } })
    },
    encryptNext: (org) => call<EkmState>(`POST ${admin('key-management/encrypt-next')}`, { org }),
    developerLogs: async (org, query) =>
      (
        await call<{ meta: DeveloperLogPage }>(
          `GET ${admin('developer-logs')}`,
          { org },
          { query: logQuery(query) },
        )
      ).meta,

    idps: async (org) => (await call<{ idps: IdpConfig[] }>(`GET ${admin('identity/idps')}`, { org })).idps,
    async saveIdp(org, tenant, input) {
      const body = cleanNamedProvider(input, tenant !== null)
      const saving =
        tenant === null
          ? call<Idp>(`POST ${admin('identity/idps')}`, { org }, { body })
          : call<Idp>(`PUT ${admin('identity/idps/:tenant')}`, { org, tenant }, { body })
      return (await told(org, saving)).idp
    },
    refreshIdp: async (org, tenant) =>
      (await call<Idp>(`POST ${admin('identity/idps/:tenant/refresh')}`, { org, tenant })).idp,
    removeIdp: async (org, tenant) =>
      void (await told(org, call(`DELETE ${admin('identity/idps/:tenant')}`, { org, tenant }))),
    generateIdpScimToken: (org, tenant) =>
      call<GeneratedScimToken>(`POST ${admin('identity/idps/:tenant/scim-token')}`, { org, tenant }),
    revokeIdpScimToken: async (org, tenant) =>
      void (await call(`DELETE ${admin('identity/idps/:tenant/scim-token')}`, { org, tenant })),
    async mapDomain(org, domain, tenantId) {
      if (tenantId !== null && (typeof tenantId !== 'string' || !tenantId))
        throw refused('tenantId', t('Choose an identity provider'))
      const route = `PUT ${admin('domains/:domain/idp')}`
      const mapping = call<{ domain: OrgDomain; tenantId: string | null }>(
        route,
        { org, domain },
        { body: { tenantId } },
      )
      const answer = await told(org, mapping)
      return { ...answer.domain, tenantId: answer.tenantId }
    },
  }
}
