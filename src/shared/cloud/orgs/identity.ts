/**
 * Operations on an organisation's login settings: its first identity provider, its domains and the region of
 * its data.
 */
import { t } from '../../i18n/index.ts'
import {
  DATA_REGION_LABEL,
  type DataRegion,
  DOMAIN_TXT_PREFIX,
  emailDomain,
  normalizeDomain,
} from '../governance.ts'
import { captureDomainAccounts } from './domain-capture.ts'
import type {
  GeneratedScimToken,
  IdentityOverview,
  IdpConfig,
  IdpInput,
  OrgDomain,
  RegionStatus,
} from './identity-records.ts'
import { createIdentityLogger, createIdpConfig, createScimToken, scimBaseUrl } from './idp.ts'
import {
  logEvent,
  newGuestExpiry,
  type OrgContext,
  randomHex,
  refuse,
  removeAdminRoles,
  requirePerson,
  userEntity,
} from './org-context.ts'
import type { PersonRef } from './records.ts'

/**
 * Builds the operations on `org.identity`: login provider, SCIM token, domains and data region. A
 * domain is added with a random TXT value and counts as verified only once `verifyDomain` finds
 * that value in the domain's records, which can also pull in matching outside accounts. Removing a
 * domain reverses this by turning its members into guests. Choosing a region only sets the target;
 * `moveNext` then moves the stored objects one by one. The operations share the same state object,
 * and several depend on logging before or after a change.
 */
const NOT_SET_UP = "SAML SSO isn't set up"

export const createIdentityOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  const state = org.identity
  // This logger looks up the provider's name by the `tenant_id` in the details, so the provider
  // must be in the state at the moment of logging.
  const tell = createIdentityLogger(orgContext)
  const current = (): IdpConfig => state.idp ?? refuse('not-found', NOT_SET_UP)
  const domainOf = (domain: string): OrgDomain =>
    state.domains.find((one) => one.domain === domain) ??
    refuse('not-found', t("{domain} isn't added", { domain }))
  // Runs both when a domain is added and when it is verified, because another organisation may
  // have verified it in between.
  const checkFree = (domain: string) => {
    if (!state.taken.includes(domain)) return
    refuse('conflict', t('{domain} is verified by another organization', { domain }), {
      code: 'domain_taken',
    })
  }
  // Does nothing without a token, so callers needn't check first and no empty revocation is
  // logged.
  const revoke = (tenant_id: string) => {
    if (!state.scimToken) return
    state.scimToken = null
    tell('scim_token_revoke', { tenant_id })
  }

  const region = (moving: string | null): RegionStatus => {
    const count = (kind: 'file' | 'library') => {
      const all = state.objects.filter((object) => object.kind === kind)
      // Progress is measured against the current target region. If one of three files is in the
      // target region, `moved` is 1 of 3, and choosing another region changes the count without
      // moving anything.
      return { total: all.length, moved: all.filter((object) => object.region === state.region).length }
    }
    return {
      region: state.region,
      files: count('file'),
      libraries: count('library'),
      moving,
      available: state.regionAvailable,
    }
  }

  /**
   * Turns off domain capture if the organisation has no verified domain left. This also ends the restriction to the
   * organisation's own content, which only works with domain capture.
   */
  function endCapture(): void {
    // Unverified domains don't keep capture on: if the only verified one is removed, capture ends
    // even though others are still listed.
    if (!org.settings.domainCapture || state.domains.some(({ verified }) => verified)) return
    org.settings = { ...org.settings, domainCapture: false, externalContent: 'allowed' }
    tell('org_domain_capture_change', { setting: 'domainCapture', from: true, to: false })
  }

  return {
    overview: (_org: string): IdentityOverview => ({
      authMethod: org.settings.authMethod,
      idp: state.idp,
      scim: state.idp && { baseUrl: scimBaseUrl(orgContext, state.idp.tenantId), token: state.scimToken },
      domains: state.domains,
      domainCapture: org.settings.domainCapture,
    }),

    saveIdp(_org: string, input: IdpInput): IdpConfig {
      const before = state.idp
      // Passing on the old tenant ID keeps the service's own SAML URLs unchanged, so they needn't
      // be entered again at the provider. Invalid input is refused here, before the state changes.
      const idp = createIdpConfig(orgContext, input, before?.tenantId ?? null, before)
      state.idp = idp
      tell(`idp_config_${before ? 'update' : 'create'}`, { tenant_id: idp.tenantId, provider: idp.provider })
      return idp
    },

    refreshIdpMetadata(_org: string): IdpConfig {
      const idp = current()
      if (!idp.metadataUrl) refuse('invalid', 'This configuration has no metadata URL')
      // Changes the stored configuration in place, so its tenant ID and test time stay.
      // `Object.assign` skips a null or undefined connection, in which case only `updatedAt`
      // changes.
      Object.assign(idp, orgContext.connection, { updatedAt: orgContext.now() })
      tell('idp_config_update', { tenant_id: idp.tenantId, refreshed: true })
      return idp
    },

    deleteIdp(_org: string): void {
      const { tenantId } = current()
      // Without a provider, members who must log in with SAML would have no way in.
      if (org.settings.authMethod === 'saml')
        refuse('conflict', 'Members must log in with SAML SSO. Change the authentication method first.')
      revoke(tenantId)
      // Must come before the provider is cleared, or the logger could no longer find its name.
      tell('idp_config_delete', { tenant_id: tenantId })
      state.idp = null
    },

    generateScimToken(_org: string): GeneratedScimToken {
      const idp = state.idp ?? refuse('conflict', 'Set up SAML SSO first')
      const made = createScimToken(orgContext)
      // The old token has to be revoked before the new one is stored, because `revoke` clears
      // whatever token is in the state. Only the token's information is kept; the secret exists
      // just in the returned value.
      revoke(idp.tenantId)
      state.scimToken = made.info
      tell('scim_token_generate', { tenant_id: idp.tenantId })
      return made
    },

    revokeScimToken(_org: string): void {
      revoke(state.idp?.tenantId ?? '')
    },

    addDomain(_org: string, typed: string): OrgDomain {
      const domain =
        normalizeDomain(typed) ?? refuse('invalid', t('"{typed}" isn\'t a domain', { typed: typed.trim() }))
      // Compares the normalised form, so different spellings that normalise to the same domain
      // count as duplicates.
      if (state.domains.some((one) => one.domain === domain))
        refuse('conflict', t('{domain} is already added', { domain }))
      checkFree(domain)
      const added: OrgDomain = {
        domain,
        verified: false,
        verifiedAt: null,
        txtRecord: `${DOMAIN_TXT_PREFIX}${randomHex(orgContext, 32)}`,
        createdAt: orgContext.now(),
      }
      state.domains.push(added)
      tell('org_domain_add', { domain })
      return added
    },

    verifyDomain(_org: string, name: string): OrgDomain {
      const domain = domainOf(name)
      // A verified domain stays verified without a new look at its records.
      if (domain.verified) return domain
      checkFree(name)
      const found = state.dns[name] ?? []
      if (!found.includes(domain.txtRecord)) {
        // Hands back the records that were found, so the caller can compare them with the expected
        // one.
        const detail = { code: 'domain_unverified', found }
        refuse('conflict', t("The TXT record wasn't found on {domain}", { domain: name }), detail)
      }
      // Must happen before the capture below, which considers only verified domains and would
      // otherwise miss this one's accounts.
      Object.assign(domain, { verified: true, verifiedAt: orgContext.now() })
      tell('org_domain_verify', { domain: name })
      if (org.settings.domainCapture) captureDomainAccounts(orgContext)
      return domain
    },

    removeDomain(_org: string, name: string): void {
      const domain = domainOf(name)
      // Otherwise the acting user could be turned into a guest by the loop below.
      if (emailDomain(requirePerson(orgContext, orgContext.me).email) === name)
        refuse('conflict', "You can't remove the domain of your own email")
      state.domains = state.domains.filter((one) => one !== domain)
      // Drops the domain's assignment to a provider along with the domain.
      delete org.governance.domainIdp[name]
      // People stay in the organisation but lose their membership, and with it their admin roles.
      // Existing guests at the domain are skipped, so their expiry date isn't reset.
      for (const person of org.people)
        if (person.role === 'member' && emailDomain(person.email) === name) {
          person.role = 'guest'
          person.guestExpiresAt = newGuestExpiry(orgContext)
          removeAdminRoles(org, new Set([person.id]))
          logEvent(orgContext, 'org_user_permission_change', userEntity(person), {
            from: 'member',
            to: 'guest',
          })
        }
      tell('org_domain_remove', { domain: name })
      // Must come after the domain is gone, because it checks the domains that remain.
      endCapture()
    },

    // Lists matching accounts whether or not the domain is verified. It can include accounts that
    // an admin removed before, which capture leaves out.
    domainAccounts: (_org: string, domain: string): PersonRef[] =>
      state.outside.filter(({ email }) => emailDomain(email) === domain),

    dataRegion: (_org: string): RegionStatus => region(null),

    setDataRegion(_org: string, to: DataRegion): RegionStatus {
      if (to === 'eu' && !state.regionAvailable)
        refuse('invalid', "The European Union region isn't available")
      const from = state.region
      // Choosing the present region again logs nothing. Objects keep their old region until
      // `moveNext` reaches them.
      if (from !== to) {
        const labels = { from_label: DATA_REGION_LABEL[from], to_label: DATA_REGION_LABEL[to] }
        tell('data_storage_localization_change', { from, to, ...labels })
        state.region = to
      }
      return region(null)
    },

    moveNext(_org: string): RegionStatus {
      const away = state.objects.filter((object) => object.region !== state.region)
      // Files go before libraries. With one of each left, the first call moves the file, the
      // second the library, and the third returns null as `moving`.
      const next = away.find(({ kind }) => kind === 'file') ?? away[0]
      if (!next) return region(null)
      // Reads the old region before it is overwritten, because the event needs it.
      const { key, name, region: from } = next
      next.region = state.region
      const object = next.kind === 'file' ? 'room' : 'library'
      const details = { object, from, to: state.region }
      logEvent(orgContext, 'fig_file_region_move', { type: 'file', id: key, name, key }, details)
      return region(key)
    },
  }
}
