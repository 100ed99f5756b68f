import { SAML, ValidateInResponseTo } from '@node-saml/node-saml'
import type { IdpConfig } from '../../src/shared/cloud/orgs/identity-records.ts'
import { makeCode, takeCode } from '../accounts/codes.ts'
import type { Service } from '../service.ts'
import { hasDoctype } from './xml.ts'

/** ms to log in at the provider: as long as the application waits. */
const AWAY = 10 * 60 * 1000
/** ms that the clocks of the provider and this service may be apart. */
const SKEW = 3 * 60 * 1000
const BEARER = 'urn:oasis:names:tc:SAML:2.0:cm:bearer'

/** Who somebody is, as the provider says. */
export interface Asserted {
  email: string
  name: string
  /** When what it says ends, in ms; null where it says nothing. */
  until: number | null
}

/** Ids of XML begin with no digit. */
const MARK = '_'

/** How requests and answers are written and signed is the library's; time and use are this service's own. */
const samlFor = (service: Service, idp: IdpConfig, request: string) =>
  new SAML({
    entryPoint: idp.ssoUrl,
    idpIssuer: idp.idpEntityId,
    idpCert: idp.certificates.flatMap(({ pem }) => pem ?? []),
    issuer: idp.spEntityId,
    audience: idp.spEntityId,
    callbackUrl: idp.spAcsUrl,
    wantAssertionsSigned: idp.signing === 'assertion',
    wantAuthnResponseSigned: false,
    // any way to log in that the provider finds good enough
    disableRequestedAuthnContext: true,
    identifierFormat: 'urn:oasis:names:tc:SAML:1.1:nameid-format:emailAddress',
    // it reads the machine's clock: `checkTimes` reads the service's
    acceptedClockSkewMs: -1,
    validateInResponseTo: ValidateInResponseTo.always,
    generateUniqueId: () => request,
    cacheProvider: {
      // kept by `askWho` with what it is for, and taken by `purposeOf`
      saveAsync: async () => null,
      getAsync: async (id) => (id === request ? new Date().toISOString() : null),
      removeAsync: async () => null,
    },
  })

/** What an identity provider has to know of this service. */
export const describeService = (service: Service, idp: IdpConfig): string =>
  samlFor(service, idp, `${MARK}${idp.tenantId}`).generateServiceProviderMetadata(null, null)

/** The address that asks a provider who somebody is. `purpose` is kept here until the answer comes. */
export async function askWho(service: Service, idp: IdpConfig, purpose: object): Promise<string> {
  const data = { ...purpose, tenant: idp.tenantId }
  const code = await makeCode(service, service.db, 'saml', { data, life: AWAY })
  return samlFor(service, idp, `${MARK}${code}`).getAuthorizeUrlAsync('', undefined, {})
}

/** The question that an answer says it is to: "" for none. Nothing is proven yet. */
export function questionOf(response: string): string {
  // anybody may send anything here, so nothing is parsed before its question is known
  const xml = Buffer.from(response, 'base64').toString()
  return /<(?:\w+:)?Response\s[^<>]*?\bInResponseTo="([^"<>]*)"/.exec(xml)?.[1] ?? ''
}

/** What the question was for; null for unknown and old ones, and those to another provider. It counts for one answer. */
export async function purposeOf<T>(service: Service, question: string, tenantId: string): Promise<T | null> {
  const asked = await takeCode<T & { tenant: string }>(service, 'saml', question.slice(MARK.length))
  return asked?.data.tenant === tenantId ? asked.data : null
}

/**
 * Reads the provider's answer to a question. Fails for everything that the provider didn't sign, for another service,
 * too old or too new, and for a second answer.
 */
export async function readAnswer(
  service: Service,
  idp: IdpConfig,
  question: string,
  response: string,
): Promise<Asserted> {
  if (hasDoctype(Buffer.from(response, 'base64').toString())) throw new Error('The answer has a DOCTYPE')
  const { profile } = await samlFor(service, idp, question).validatePostResponseAsync({
    SAMLResponse: response,
  })
  if (!profile?.getAssertion) throw new Error('The answer says nothing of anybody')
  const { Assertion: assertion } = profile.getAssertion() as unknown as Parsed
  const until = checkTimes(assertion, { now: service.now(), question, address: idp.spAcsUrl })
  const told = (profile.attributes ?? {}) as Record<string, unknown>
  const email = first(told, EMAIL) ?? profile.nameID ?? ''
  return { email: email.trim(), name: (nameOf(told) ?? email.split('@')[0]).slice(0, 100), until }
}

/** What of the signed assertion is read here. */
interface Parsed {
  Assertion: {
    Conditions?: Timed[]
    Subject?: { SubjectConfirmation?: ({ SubjectConfirmationData?: Timed[] } & Timed)[] }[]
    AuthnStatement?: Timed[]
  }
}
interface Timed {
  $?: Partial<
    Record<
      'NotBefore' | 'NotOnOrAfter' | 'SessionNotOnOrAfter' | 'Method' | 'Recipient' | 'InResponseTo',
      string
    >
  >
}

/** Holds an assertion to its time and its place, and says when the provider ends the session. */
function checkTimes(
  { Conditions, Subject, AuthnStatement }: Parsed['Assertion'],
  { now, question, address }: { now: number; question: string; address: string },
): number | null {
  const isNow = ({ $ = {} }: Timed) =>
    !(Date.parse($.NotBefore ?? '') > now + SKEW) && !(Date.parse($.NotOnOrAfter ?? '') <= now - SKEW)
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

/** How providers call an address, and a name. */
const CLAIMS = 'http://schemas.xmlsoap.org/ws/2005/05/identity/claims'
const EMAIL = ['email', 'mail', 'emailAddress', `${CLAIMS}/emailaddress`, 'urn:oid:0.9.2342.19200300.100.1.3']
const WHOLE = [
  'displayName',
  'name',
  'http://schemas.microsoft.com/identity/claims/displayname',
  'urn:oid:2.16.840.1.113730.3.1.241',
  'cn',
  'urn:oid:2.5.4.3',
]
const GIVEN = ['firstName', 'givenName', `${CLAIMS}/givenname`, 'urn:oid:2.5.4.42']
const FAMILY = ['lastName', 'sn', 'surname', `${CLAIMS}/surname`, 'urn:oid:2.5.4.4']

function first(told: Record<string, unknown>, names: readonly string[]): string | null {
  for (const name of names) {
    const [value] = [told[name]].flat()
    if (typeof value === 'string' && value.trim()) return value.trim()
  }
  return null
}

const nameOf = (told: Record<string, unknown>): string | null =>
  first(told, WHOLE) ?? ([first(told, GIVEN), first(told, FAMILY)].filter(Boolean).join(' ') || null)
