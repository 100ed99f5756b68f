/** Creates the configuration of an identity provider from the data that an admin enters. */
import { IDP_PROVIDER_LABEL } from '../governance.ts'
import type { GeneratedScimToken, IdpConfig, IdpConnection, IdpInput } from './identity-records.ts'
import {
  DAY,
  logEvent,
  type OrgContext,
  type OrgState,
  orgEntity,
  personRefOf,
  randomDigits,
  randomHex,
  randomKey,
  refuse,
} from './org-context.ts'

const refuseInvalid = (message: string): never => refuse('invalid', message)
const HTTPS = /^https:\/\//

type Connection = Omit<IdpConnection, 'certificates'>

function fakeConnectionFromUrl(orgContext: OrgContext, address: string): Connection {
  if (!/^https:\/\/[^\s/]+\.[^\s/]+(\/\S*)?$/.test(address))
    refuseInvalid('The metadata URL must start with https://')
  const { host } = parseUrl(address)
  const key = () => randomHex(orgContext, 16)
  return {
    idpEntityId: `http://${host}/exk${key()}`,
    ssoUrl: `https://${host}/app/quorixv2/exk${key()}/sso/saml`,
    metadataUrl: address,
  }
}

/**
 * Finds the connection data in SAML metadata with regular expressions. The XML comes from outside, so it
 * isn't parsed and its entities are never expanded.
 */
function parseSamlMetadata(xml: string): Connection {
  if (/<!DOCTYPE/i.test(xml)) refuseInvalid("The metadata can't contain a DOCTYPE")
  const idpEntityId =
    /\bentityID\s*=\s*["']([^"']+)["']/.exec(xml)?.[1] ?? refuseInvalid('The metadata has no entityID')
  const services = xml.match(/<[^<>]*SingleSignOnService\b[^<>]*>/g) ?? []
  const redirect = services.find((tag) => tag.includes('urn:oasis:names:tc:SAML:2.0:bindings:HTTP-Redirect'))
  const ssoUrl =
    /\bLocation\s*=\s*["']([^"']+)["']/.exec(redirect ?? '')?.[1] ??
    refuseInvalid('The metadata has no SSO service with the HTTP-Redirect binding')
  if (!xml.includes('X509Certificate')) refuseInvalid('The metadata has no signing certificate')
  return { idpEntityId, ssoUrl, metadataUrl: null }
}

function connectionFromFields(input: IdpInput): Connection {
  const idpEntityId = input.idpEntityId?.trim() || refuseInvalid('Enter the IdP Entity ID')
  const ssoUrl = input.ssoUrl?.trim() ?? ''
  if (!HTTPS.test(ssoUrl)) refuseInvalid('The IdP SSO Target URL must start with https://')
  if (!input.certificate?.trim()) refuseInvalid('Add the signing certificate')
  return { idpEntityId, ssoUrl, metadataUrl: null }
}

function parseUrl(address: string): URL {
  try {
    return new URL(address)
  } catch {
    return refuseInvalid("The IdP SSO Target URL isn't an address")
  }
}

/** Generates connection data for synthetic organisations, whose identity providers are never contacted. */
function createFakeConnection(orgContext: OrgContext, input: IdpInput): IdpConnection {
  const connection = input.metadataUrl?.trim()
    ? fakeConnectionFromUrl(orgContext, input.metadataUrl.trim())
    : input.metadataXml?.trim()
      ? parseSamlMetadata(input.metadataXml)
      : connectionFromFields(input)
  const sha256 = randomHex(orgContext, 64)
    .toUpperCase()
    .replace(/..(?!$)/g, '$&:')
  const subject = `CN=${parseUrl(connection.ssoUrl).hostname}`
  return { ...connection, certificates: [{ sha256, subject, notAfter: orgContext.now() + 3 * 365 * DAY }] }
}

/** Creates the configuration of an identity provider. An admin must test it again, even if it replaces a tested one. */
export function createIdpConfig(
  orgContext: OrgContext,
  input: IdpInput,
  tenantId: string | null,
  previousConfig?: IdpConfig | null,
): IdpConfig {
  const connection = orgContext.connection ?? createFakeConnection(orgContext, input)
  const id = tenantId ?? randomDigits(orgContext, 18)
  const base = `${orgContext.origin}/saml/${id}`
  const name = input.name ?? previousConfig?.name
  return {
    tenantId: id,
    provider: input.provider,
    ...connection,
    signing: input.signing ?? 'assertion',
    spEntityId: base,
    spAcsUrl: `${base}/consume`,
    startUrl: `${base}/start`,
    testedAt: null,
    updatedAt: orgContext.now(),
    ...(name !== undefined && { name }),
    ...(previousConfig?.domains && { domains: previousConfig.domains }),
  }
}

export const scimBaseUrl = (orgContext: OrgContext, tenantId: string): string =>
  `${orgContext.origin}/scim/v2/${tenantId}`

export const createScimToken = (orgContext: OrgContext): GeneratedScimToken => ({
  token: `mrlo_scim_${randomKey(orgContext, 43)}`,
  info: {
    id: `scim${randomHex(orgContext, 8)}`,
    createdAt: orgContext.now(),
    createdBy: personRefOf(orgContext, orgContext.me),
    lastUsedAt: null,
  },
})

/**
 * Records a successful test login. From now on the organisation can require its members to log in through
 * this provider.
 */
export function markIdpTested(org: Pick<OrgState, 'identity' | 'governance'>, tenantId: string, now: number) {
  const idp = identityProvidersOf(org).find((one) => one.tenantId === tenantId)
  if (idp) idp.testedAt = now
}

/** Returns a function that logs changes to the login settings, together with the provider's display name. */
export const createIdentityLogger =
  (orgContext: OrgContext) => (type: string, details: Record<string, unknown>) => {
    const idp = identityProvidersOf(orgContext.org).find(({ tenantId }) => tenantId === details.tenant_id)
    logEvent(orgContext, type, orgEntity(orgContext), { ...details, ...(idp && { idp_name: idpLabel(idp) }) })
  }

export const idpLabel = ({ name, provider }: Pick<IdpConfig, 'name' | 'provider'>): string =>
  name || IDP_PROVIDER_LABEL[provider]

/**
 * Returns all identity providers of an organisation. Domains that aren't assigned to a provider belong to the
 * first.
 */
export const identityProvidersOf = ({
  identity,
  governance,
}: Pick<OrgState, 'identity' | 'governance'>): IdpConfig[] => [
  ...(identity.idp ? [identity.idp] : []),
  ...governance.extraIdps,
]
