/**
 * Operations for using several identity providers in one organisation. Each provider has separate domains and a
 * separate SCIM token.
 */
import { t } from '../../i18n/index.ts'
import type { GeneratedScimToken, IdpConfig, IdpInput, OrgDomain, ScimTokenInfo } from './identity-records.ts'
import {
  createIdentityLogger,
  createIdpConfig,
  createScimToken,
  identityProvidersOf,
  idpLabel,
  scimBaseUrl,
} from './idp.ts'
import { type OrgContext, refuse } from './org-context.ts'

export type IdpChange = IdpInput | { name: string }

const isRename = (input: IdpChange): input is { name: string } =>
  Object.keys(input).every((key) => key === 'name')

export const createIdpOperations = (orgContext: OrgContext, requireGovernancePlus: () => void) => {
  const { org } = orgContext
  const { governance, identity } = org
  const tell = createIdentityLogger(orgContext)
  const labelOf = (tenantId: string | null) => {
    const idp = all().find((one) => one.tenantId === tenantId)
    return idp ? idpLabel(idp) : null
  }
  const tellMapping = (domain: string, from: string | null, to: string | null) =>
    tell('org_domain_idp_mapping_change', {
      domain,
      from,
      to,
      from_label: labelOf(from),
      to_label: labelOf(to),
    })
  const all = () => identityProvidersOf(org)
  const find = (tenantId: string): IdpConfig =>
    all().find((idp) => idp.tenantId === tenantId) ??
    refuse('not-found', "This identity provider isn't set up")
  const domainsOf = (tenantId: string) =>
    identity.domains.map(({ domain }) => domain).filter((domain) => governance.domainIdp[domain] === tenantId)
  const tokenOf = (tenantId: string): ScimTokenInfo | null =>
    tenantId === identity.idp?.tenantId ? identity.scimToken : (governance.scimTokens[tenantId] ?? null)
  const whole = (idp: IdpConfig): IdpConfig => ({ ...idp, domains: domainsOf(idp.tenantId) })

  function setToken(tenantId: string, token: ScimTokenInfo | null): void {
    if (tenantId === identity.idp?.tenantId) identity.scimToken = token
    else if (token) governance.scimTokens[tenantId] = token
    else delete governance.scimTokens[tenantId]
  }
  function revoke(tenantId: string): void {
    if (!tokenOf(tenantId)) return
    setToken(tenantId, null)
    tell('scim_token_revoke', { tenant_id: tenantId })
  }
  function putBack(idp: IdpConfig): IdpConfig {
    if (identity.idp?.tenantId === idp.tenantId) identity.idp = idp
    else governance.extraIdps = governance.extraIdps.map((one) => (one.tenantId === idp.tenantId ? idp : one))
    return whole(idp)
  }
  /**
   * Throws if members have to log in through this identity provider, because they would be locked out without
   * it.
   */
  function checkUnused(tenantId: string): void {
    const used = tenantId === identity.idp?.tenantId || domainsOf(tenantId).length > 0
    if (org.settings.authMethod === 'saml' && used)
      refuse(
        'conflict',
        'Members must log in with SAML SSO through this identity provider. Change the authentication method first.',
      )
  }

  function add(input: IdpChange): IdpConfig {
    if (isRename(input)) return refuse('invalid', 'Choose the identity provider and its metadata')
    const idp = createIdpConfig(orgContext, { ...input, name: input.name?.trim() ?? '' }, null)
    if (all().some(({ idpEntityId }) => idpEntityId === idp.idpEntityId))
      refuse('conflict', 'This identity provider is already configured')
    if (identity.idp) governance.extraIdps.push(idp)
    else identity.idp = idp
    const { tenantId: tenant_id, provider, idpEntityId: idp_entity_id, name } = idp
    tell('idp_config_create', { tenant_id, provider, idp_entity_id, name })
    return whole(idp)
  }

  return {
    idps(_org: string): IdpConfig[] {
      return all().map((idp) => ({
        ...whole(idp),
        scim: { baseUrl: scimBaseUrl(orgContext, idp.tenantId), token: tokenOf(idp.tenantId) },
      }))
    },

    saveIdp(_org: string, tenantId: string | null, input: IdpChange): IdpConfig {
      requireGovernancePlus()
      if (tenantId === null) return add(input)
      const before = find(tenantId)
      if (isRename(input)) {
        const name = (input.name ?? '').trim()
        const renamed = putBack({ ...before, name, updatedAt: orgContext.now() })
        tell('idp_config_update', { tenant_id: tenantId, name })
        return renamed
      }
      checkUnused(tenantId)
      const idp = createIdpConfig(orgContext, input, tenantId, before)
      tell('idp_config_update', {
        tenant_id: tenantId,
        provider: idp.provider,
        idp_entity_id: idp.idpEntityId,
        ...(input.name !== undefined && { name: idp.name }),
      })
      return putBack(idp)
    },

    refreshIdp(_org: string, tenantId: string): IdpConfig {
      requireGovernancePlus()
      const idp = find(tenantId)
      if (!idp.metadataUrl) refuse('invalid', 'This configuration has no metadata URL')
      tell('idp_config_update', { tenant_id: tenantId, refreshed: true })
      return putBack({ ...idp, ...orgContext.connection, updatedAt: orgContext.now() })
    },

    removeIdp(_org: string, tenantId: string): void {
      requireGovernancePlus()
      find(tenantId)
      checkUnused(tenantId)
      for (const domain of domainsOf(tenantId)) {
        delete governance.domainIdp[domain]
        tellMapping(domain, tenantId, null)
      }
      revoke(tenantId)
      tell('idp_config_delete', { tenant_id: tenantId })
      if (identity.idp?.tenantId === tenantId) {
        // the next provider becomes the first one and keeps its SCIM token
        const next = governance.extraIdps.shift() ?? null
        const token = next && tokenOf(next.tenantId)
        if (next) delete governance.scimTokens[next.tenantId]
        identity.idp = next
        identity.scimToken = token
      } else governance.extraIdps = governance.extraIdps.filter((idp) => idp.tenantId !== tenantId)
    },

    generateIdpScimToken(_org: string, tenantId: string): GeneratedScimToken {
      requireGovernancePlus()
      find(tenantId)
      const made = createScimToken(orgContext)
      revoke(tenantId)
      setToken(tenantId, made.info)
      tell('scim_token_generate', { tenant_id: tenantId })
      return made
    },

    revokeIdpScimToken(_org: string, tenantId: string): void {
      requireGovernancePlus()
      revoke(tenantId)
    },

    mapDomain(_org: string, name: string, tenantId: string | null): OrgDomain {
      requireGovernancePlus()
      const domain =
        identity.domains.find((one) => one.domain === name) ??
        refuse('not-found', t("{domain} isn't added", { domain: name }))
      if (tenantId !== null && !find(tenantId).testedAt && org.settings.authMethod === 'saml')
        refuse('conflict', 'Test SAML SSO first')
      const from = governance.domainIdp[name] ?? null
      if (from !== tenantId) {
        if (tenantId === null) delete governance.domainIdp[name]
        else governance.domainIdp[name] = tenantId
        tellMapping(name, from, tenantId)
      }
      return { ...domain, tenantId }
    },
  }
}
