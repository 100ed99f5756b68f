import { SAML, ValidateInResponseTo } from '@node-saml/node-saml'
import type { IdpConfig } from '../../src/shared/cloud/orgs/identity-records.ts'
import { createCode, redeemCode } from '../accounts/one-time-codes.ts'
import type { Service } from '../service.ts'
import { hasDoctype } from './xml.ts'

/** How long a user may take to log in at the identity provider, in ms. The application waits for the same time. */
const LOGIN_TIME_MS = 10 * 60 * 1000
/** Maximum difference between the clocks of the identity provider and this service, in ms */
const MAX_CLOCK_SKEW_MS = 3 * 60 * 1000
const BEARER = 'urn:oasis:names:tc:SAML:2.0:cm:bearer'

/** A user's identity, as the identity provider has confirmed it */
export interface SamlIdentity {
  email: string
  name: string
  /** When the identity provider ends the user's session, in ms since 1970; null if it sets no end */
  until: number | null
}

/** Prefix of request IDs, because an ID in XML must not start with a digit */
const REQUEST_ID_PREFIX = '_'

/**
 * Creates a client of the SAML library, which builds requests and verifies signatures. Two checks are made outside the
 * library: `validateAndReadSessionEnd` checks the times of a response, and `redeemLoginPurpose` ensures that each
 * request is answered only once.
 */
const createSamlClient = (service: Service, idp: IdpConfig, requestId: string) =>
  new SAML({
    entryPoint: idp.ssoUrl,
    idpIssuer: idp.idpEntityId,
    idpCert: idp.certificates.flatMap(({ pem }) => pem ?? []),
    issuer: idp.spEntityId,
    audience: idp.spEntityId,
    callbackUrl: idp.spAcsUrl,
    wantAssertionsSigned: idp.signing === 'assertion',
    wantAuthnResponseSigned: false,
    // Accept any login method that the provider requires, such as a password or a security key.
    disableRequestedAuthnContext: true,
    identifierFormat: 'urn:oasis:names:tc:SAML:1.1:nameid-format:emailAddress',
    // -1 turns off the library's check of times, because it uses the machine's clock. `validateAndReadSessionEnd` uses
    // the service's.
    acceptedClockSkewMs: -1,
    validateInResponseTo: ValidateInResponseTo.always,
    generateUniqueId: () => requestId,
    cacheProvider: {
      // There is nothing to store: `createLoginUrl` has stored the request already, and `redeemLoginPurpose` deletes
      // it.
      saveAsync: async () => null,
      getAsync: async (id) => (id === requestId ? new Date().toISOString() : null),
      removeAsync: async () => null,
    },
  })

/** Returns the SAML metadata of this service (XML), which an admin enters at the identity provider. */
export const createServiceProviderMetadata = (service: Service, idp: IdpConfig): string =>
  createSamlClient(service, idp, `${REQUEST_ID_PREFIX}${idp.tenantId}`).generateServiceProviderMetadata(
    null,
    null,
  )

/**
 * Returns the URL to which a user is redirected to log in at the identity provider. `purpose` is stored in the database
 * until the provider responds.
 */
export async function createLoginUrl(service: Service, idp: IdpConfig, purpose: object): Promise<string> {
  const data = { ...purpose, tenant: idp.tenantId }
  const code = await createCode(service, service.db, 'saml', { data, life: LOGIN_TIME_MS })
  return createSamlClient(service, idp, `${REQUEST_ID_PREFIX}${code}`).getAuthorizeUrlAsync('', undefined, {})
}

/**
 * Returns the ID of the request that a SAML response belongs to, or "" if it names none. Don't trust this ID yet,
 * because the response wasn't verified.
 */
export function extractRequestId(encodedResponse: string): string {
  // Anybody can send a response. So extract only the request ID here. The XML is parsed later, if this service has sent
  // that request.
  const xml = Buffer.from(encodedResponse, 'base64').toString()
  return /<(?:\w+:)?Response\s[^<>]*?\bInResponseTo="([^"<>]*)"/.exec(xml)?.[1] ?? ''
}

/**
 * Returns the purpose that `createLoginUrl` has stored for a request, and deletes it, so that each request is answered
 * only once. Returns null if the request is unknown, expired or was sent to another identity provider.
 */
export async function redeemLoginPurpose<T>(
  service: Service,
  requestId: string,
  tenantId: string,
): Promise<T | null> {
  const asked = await redeemCode<T & { tenant: string }>(
    service,
    'saml',
    requestId.slice(REQUEST_ID_PREFIX.length),
  )
  return asked?.data.tenant === tenantId ? asked.data : null
}

/**
 * Verifies an identity provider's response and returns the user's identity. Throws if the provider hasn't signed the
 * response, if it is meant for another service or request, or if it is out of date.
 */
export async function verifySamlResponse(
  service: Service,
  idp: IdpConfig,
  requestId: string,
  response: string,
): Promise<SamlIdentity> {
  if (hasDoctype(Buffer.from(response, 'base64').toString())) throw new Error('The answer has a DOCTYPE')
  const { profile } = await createSamlClient(service, idp, requestId).validatePostResponseAsync({
    SAMLResponse: response,
  })
  if (!profile?.getAssertion) throw new Error('The answer says nothing of anybody')
  const { Assertion: assertion } = profile.getAssertion() as unknown as Parsed
  const until = validateAndReadSessionEnd(assertion, {
    now: service.now(),
    question: requestId,
    address: idp.spAcsUrl,
  })
  const told = (profile.attributes ?? {}) as Record<string, unknown>
  const email = firstAttribute(told, EMAIL_ATTRIBUTES) ?? profile.nameID ?? ''
  return { email: email.trim(), name: (fullNameOf(told) ?? email.split('@')[0]).slice(0, 100), until }
}

/** The parts of a signed assertion (the provider's statement about a user) that `validateAndReadSessionEnd` reads */
interface Parsed {
  Assertion: {
    Conditions?: TimedElement[]
    Subject?: { SubjectConfirmation?: ({ SubjectConfirmationData?: TimedElement[] } & TimedElement)[] }[]
    AuthnStatement?: TimedElement[]
  }
}
/** An XML element with its attributes in `$` */
interface TimedElement {
  $?: Partial<
    Record<
      'NotBefore' | 'NotOnOrAfter' | 'SessionNotOnOrAfter' | 'Method' | 'Recipient' | 'InResponseTo',
      string
    >
  >
}

/**
 * Checks that an assertion is currently valid and meant for this service and request. Returns when the identity
 * provider ends the user's session, or null if it sets no end.
 */
function validateAndReadSessionEnd(
  { Conditions, Subject, AuthnStatement }: Parsed['Assertion'],
  { now, question, address }: { now: number; question: string; address: string },
): number | null {
  const isNow = ({ $ = {} }: TimedElement) =>
    !(Date.parse($.NotBefore ?? '') > now + MAX_CLOCK_SKEW_MS) &&
    !(Date.parse($.NotOnOrAfter ?? '') <= now - MAX_CLOCK_SKEW_MS)
  if (!Conditions?.every(isNow)) throw new Error('The assertion is out of date')
  const isForUs = Subject?.[0]?.SubjectConfirmation?.some(({ $, SubjectConfirmationData: [data] = [] }) => {
    if ($?.Method !== BEARER || !data?.$) return false
    const { Recipient, InResponseTo, NotOnOrAfter } = data.$
    return Recipient === address && InResponseTo === question && Boolean(NotOnOrAfter) && isNow(data)
  })
  if (!isForUs) throw new Error('The assertion is for somewhere else, or out of date')
  const ends = (AuthnStatement ?? []).flatMap(({ $ }) => Date.parse($?.SessionNotOnOrAfter ?? '') || [])
  if (ends.some((end) => end <= now)) throw new Error('The provider’s session has ended')
  return ends.length > 0 ? Math.min(...ends) : null
}

/** Prefix of some providers' attribute names */
const CLAIMS = 'http://schemas.xmlsoap.org/ws/2005/05/identity/claims'
/** Names under which identity providers send a user's email address, the preferred ones first */
const EMAIL_ATTRIBUTES = [
  'email',
  'mail',
  'emailAddress',
  `${CLAIMS}/emailaddress`,
  'urn:oid:0.9.2342.19200300.100.1.3',
]
/** Names under which identity providers send a user's full name, the preferred ones first */
const FULL_NAME_ATTRIBUTES = [
  'displayName',
  'name',
  'http://schemas.microsoft.com/identity/claims/displayname',
  'urn:oid:2.16.840.1.113730.3.1.241',
  'cn',
  'urn:oid:2.5.4.3',
]
const FIRST_NAME_ATTRIBUTES = ['firstName', 'givenName', `${CLAIMS}/givenname`, 'urn:oid:2.5.4.42']
const LAST_NAME_ATTRIBUTES = ['lastName', 'sn', 'surname', `${CLAIMS}/surname`, 'urn:oid:2.5.4.4']

function firstAttribute(attributes: Record<string, unknown>, names: readonly string[]): string | null {
  for (const name of names) {
    const [value] = [attributes[name]].flat()
    if (typeof value === 'string' && value.trim()) return value.trim()
  }
  return null
}

const fullNameOf = (attributes: Record<string, unknown>): string | null =>
  firstAttribute(attributes, FULL_NAME_ATTRIBUTES) ??
  ([firstAttribute(attributes, FIRST_NAME_ATTRIBUTES), firstAttribute(attributes, LAST_NAME_ATTRIBUTES)]
    .filter(Boolean)
    .join(' ') ||
    null)
