/*
 * Runs whole logins between a test cloud and a SimpleSAMLphp identity provider, both started once
 * for all tests. `logInAtProvider` begins at the service, follows its redirect and returns the
 * provider's form; `sendResponse` posts that form back and reads the code or error from the
 * answer. `/auth/token` then exchanges the code for a session. The tests share one organisation,
 * its members and its settings, so their order matters, and a test that changes a setting puts it
 * back where later ones depend on it.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { SignedXml } from 'xml-crypto'
import { needs } from '../../scripts/needs.ts'
import { missingTools } from '../../scripts/setup.mjs'
import type { OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import { hashPassword } from '../secrets.ts'
import { EXAMPLE_IDP } from '../testing/example-provider.ts'
import {
  type IdentityProvider,
  type PostedForm,
  startIdentityProvider,
} from '../testing/identity-provider.ts'
import { startNameServer } from '../testing/name-server.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

/**
 * The name server gets this map while it is still empty. The TXT record is added in `beforeAll`,
 * once the service has made it up.
 */
const records = new Map<string, string[]>()
/**
 * Collects the lines that the service prints, so that a test can check what must not appear there.
 */
const said: string[] = []
let names: Awaited<ReturnType<typeof startNameServer>>
let cloud: TestCloud
let idp: IdentityProvider
let params: { org: string }
let tenant = ''

const person = (name: string, domain = 'corp.test') => ({ mail: `${name}@${domain}`, displayName: name })
/**
 * Only corp.test gets verified. Eve and the owner have addresses elsewhere, for the cases in which
 * the provider confirms a user whom the organisation must not accept.
 */
const PEOPLE = {
  ada: person('ada'),
  ben: person('ben'),
  cem: person('cem'),
  eve: person('eve', 'elsewhere.test'),
  owner: person('owner', 'example.com'),
}

beforeAll(async () => {
  // Without the tools nothing is started, and the variables above stay undefined. That is why
  // `afterAll` uses `?.`.
  if (missingTools('SimpleSAMLphp').length > 0) return
  names = await startNameServer(records)
  idp = await startIdentityProvider(PEOPLE)
  cloud = await startTestCloud({ dns: [names.address], local: true, printLine: (line) => said.push(line) })
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  params = { org: json.org.id }
  const made = await cloud.call('owner', 'POST /orgs/:org/admin/domains', {
    params,
    body: { domain: 'corp.test' },
  })
  // The record has to be published before the call to verify, which looks for it.
  records.set('corp.test', [made.json.domain.txtRecord])
  const domain = { ...params, name: 'corp.test' }
  await cloud.call('owner', 'POST /orgs/:org/admin/domains/:name/verify', { params: domain })
  tenant = await connect({ metadataUrl: idp.metadataUrl })
})
afterAll(async () => {
  await cloud?.stop()
  await idp?.stop()
  names?.stop()
})
beforeEach(() => needs('SimpleSAMLphp'))

async function connect(connection: Record<string, string>): Promise<string> {
  const body = { provider: 'other', ...connection } as const
  const saved = await cloud.call('owner', 'PUT /orgs/:org/admin/identity/saml', { params, body })
  // The answer's text is the message of the assertion, so a refused connection shows its reason.
  expect(saved.status, saved.text).toBe(200)
  // The provider has to know the service's entity ID and address before it can answer a login, so
  // this follows each save.
  await idp.trust(saved.json.idp)
  return saved.json.idp.tenantId
}
const overview = async () => {
  const { json } = await cloud.call('owner', 'GET /orgs/:org/admin/identity', { params })
  return { ...json, idp: json.idp! }
}
const people = async () =>
  (await cloud.call('owner', 'GET /orgs/:org/admin/people', { params })).json.items as OrgPerson[]
const changeOrgSettings = (body: object) =>
  cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params, body })

/**
 * The login starts with the hash alone, and `/auth/token` later gets the verifier itself. This
 * shows that whoever redeems the code is the one who began the login.
 */
const verifier = 'v'.repeat(64)
const challenge = createHash('sha256').update(verifier).digest('base64url')
const flow = { port: '4321', state: 'its state', challenge }

/**
 * Logs in at the identity provider as one of `PEOPLE`. Returns the form with the response that the browser would now
 * send to the service.
 */
async function logInAtProvider(name: keyof typeof PEOPLE): Promise<PostedForm> {
  const gone = await cloud.call(null, 'GET /auth/login', { query: { ...flow, tenant } })
  return idp.logIn(gone.headers.get('location')!, name)
}
async function sendResponse({ fields }: PostedForm) {
  const sent = await cloud.call(null, 'POST /saml/:tenant/consume', {
    params: { tenant },
    body: { SAMLResponse: fields.SAMLResponse },
    headers: { 'sec-fetch-site': 'cross-site' },
  })
  const to = sent.headers.get('location')
  // An answer without a redirect leaves both strings empty. Refusals shown as a page are therefore
  // recognised by `status` and `text`, and those sent back to the application by `error`.
  const { code = '', error = '' } = to ? Object.fromEntries(new URL(to).searchParams) : {}
  return { status: sent.status, code, error, text: sent.text }
}
const signIn = async (name: keyof typeof PEOPLE) => sendResponse(await logInAtProvider(name))

async function headersOf(name: keyof typeof PEOPLE) {
  const { code } = await signIn(name)
  const { token } = (await cloud.call(null, 'POST /auth/token', { body: { code, verifier } })).json
  return { authorization: `Bearer ${token}` }
}

it('creates an account at the first login, and makes the user a member', async () => {
  // This must run before any login through the provider, because a successful one counts as the
  // test that the setting demands.
  expect((await changeOrgSettings({ authMethod: 'saml' })).json.error).toBe('Test SAML SSO first')
  const answer = await logInAtProvider('ada')
  expect(answer.action).toBe((await overview()).idp.spAcsUrl)
  const { code } = await sendResponse(answer)
  const { json: session } = await cloud.call(null, 'POST /auth/token', { body: { code, verifier } })
  expect(session.user).toMatchObject({ email: 'ada@corp.test', name: 'ada' })
  // The session ends after eight hours, because this is the identity provider's limit for sessions.
  const hours = (session.expiresAt - cloud.service.now()) / 3_600_000
  // Some time passes between the login and this line, so the difference is slightly off a whole
  // number, such as 7.999, and has to be rounded.
  expect(Math.round(hours)).toBe(8)
  expect(await people()).toContainEqual(
    expect.objectContaining({
      email: 'ada@corp.test',
      role: 'member',
      idp: expect.objectContaining({ provisionedBy: 'jit' }),
    }),
  )
  expect((await overview()).idp.testedAt).toEqual(expect.any(Number))
  // The same form a second time is refused, because the first use has deleted the stored request.
  expect(await sendResponse(answer)).toMatchObject({ status: 400, code: '' })
  const headers = { authorization: `Bearer ${session.token}` }
  const bell = async () => (await cloud.call(null, 'GET /notifications', { headers })).json.items
  expect(await bell()).toMatchObject([{ kind: 'org_domain_captured', text: 'Studio' }])
})

it('doesn’t make removed people members again until an admin invites them', async () => {
  const cem = async () => (await people()).find(({ email }) => email === 'cem@corp.test')
  await signIn('cem')
  // The ID has to be read before the removal, since Cem is no longer in the list afterwards.
  const { id } = (await cem())!
  await cloud.call('owner', 'POST /orgs/:org/admin/people/remove', { params, body: { userIds: [id] } })
  // The login itself still succeeds and gives a code. Only the membership stays away, which the
  // check after the next step shows.
  expect((await signIn('cem')).code).toBeTruthy()
  await changeOrgSettings({ domainCapture: true })
  expect(await cem()).toBeUndefined()
  // Capture is off again before the invitation, so that only the invitation can explain why Cem is
  // back.
  await changeOrgSettings({ domainCapture: false })
  const body = { emails: ['cem@corp.test'], role: 'member' as const }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', { params, body })
  expect(await cem()).toMatchObject({ pending: false, role: 'member' })
  // After the invitation, Cem can leave, and the next login makes him a member again.
  await cloud.call(null, 'DELETE /orgs/:org/me', { params, headers: await headersOf('cem') })
  await signIn('cem')
  expect(await cem()).toBeDefined()
})

it('accepts only email addresses at verified domains of the organisation', async () => {
  // Owning the organisation doesn't help: the address is at example.com, which isn't verified.
  const { status, code, text } = await signIn('owner')
  expect([status, code]).toEqual([403, ''])
  expect(text).toContain('example.com isn’t a verified domain of Studio')
  expect((await signIn('eve')).text).toContain('elsewhere.test isn’t a verified domain')
  // The refusal has to come before an account is created, so no row may be left for Eve.
  const [count] = await cloud.service.db.all("SELECT id FROM users WHERE email LIKE 'eve@%'")
  expect(count).toBeUndefined()
})

/**
 * Returns the identity provider's response with changed XML. If `key` is given, the assertion is signed again with this
 * private key.
 */
function changeResponse(answer: PostedForm, change: (xml: string) => string, key?: string): PostedForm {
  let xml = change(Buffer.from(answer.fields.SAMLResponse!, 'base64').toString())
  if (key) {
    // The old signature has to go first, or the assertion would carry two. The flag `s` lets the
    // pattern run across line breaks.
    xml = xml.replace(/<ds:Signature.*?<\/ds:Signature>/s, '')
    const signed = new SignedXml({
      privateKey: key,
      signatureAlgorithm: 'http://www.w3.org/2001/04/xmldsig-more#rsa-sha256',
      canonicalizationAlgorithm: 'http://www.w3.org/2001/10/xml-exc-c14n#',
    })
    // The signature sits inside the assertion that it signs. The enveloped-signature transform
    // leaves it out of the digest, which would otherwise depend on itself.
    signed.addReference({
      xpath: "//*[local-name()='Assertion']",
      digestAlgorithm: 'http://www.w3.org/2001/04/xmlenc#sha256',
      transforms: [
        'http://www.w3.org/2000/09/xmldsig#enveloped-signature',
        'http://www.w3.org/2001/10/xml-exc-c14n#',
      ],
    })
    // SAML's schema wants the signature directly after the Issuer.
    signed.computeSignature(xml, {
      location: { reference: "//*[local-name()='Assertion']/*[local-name()='Issuer']", action: 'after' },
    })
    xml = signed.getSignedXml()
  }
  return { ...answer, fields: { SAMLResponse: Buffer.from(xml).toString('base64') } }
}
/**
 * The match is greedy, from the first opening tag to the last closing tag, so it expects a
 * response with one assertion.
 */
const assertionIn = (xml: string) => /<saml:Assertion.*<\/saml:Assertion>/s.exec(xml)![0]
/**
 * Makes a copy that names Ben but keeps Ada's signature. Its new ID differs from the one that the
 * signature refers to, so the original can stand beside it in the same document.
 */
const forged = (xml: string) =>
  assertionIn(xml)
    .replaceAll('ada@', 'ben@')
    .replace(/ ID="[^"]+"/, ' ID="_forged"')
const unsigned = (assertion: string) => assertion.replace(/<ds:Signature.*?<\/ds:Signature>/s, '')
/**
 * Checks first that the text is there. Otherwise a pattern that no longer fits would leave the
 * response as it was, and the case would test nothing. A regular expression needs the flag `g`, or
 * `replaceAll` throws.
 */
const swap = (from: string | RegExp, to: string) => (xml: string) => {
  expect(xml).toMatch(from)
  return xml.replaceAll(from as string, to)
}
const same = (xml: string) => xml

it('refuses responses that are forged, out of date or meant for another service', async () => {
  const { key } = idp
  const own = (await overview()).idp
  const foreign = (await import('node:crypto')).generateKeyPairSync('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  }).privateKey
  // Cases with `key` are signed again with the provider's own key, so the signature holds and only
  // the changed detail can lead to the refusal. Cases without a key leave the signature broken,
  // missing or attached to something other than the forged assertion.
  const cases: Record<string, [change: (xml: string) => string, key?: string]> = {
    'signed by somebody else': [same, foreign],
    altered: [swap(/ada@corp/g, 'ben@corp')],
    unsigned: [unsigned],
    'without a signature on the assertion, beside a signed one': [
      (xml) => xml.replace('<saml:Assertion', `${unsigned(forged(xml))}<saml:Assertion`),
    ],
    'wrapped around the signed one': [
      (xml) =>
        xml.replace(
          assertionIn(xml),
          unsigned(forged(xml)).replace('</saml:Issuer>', `</saml:Issuer><x>${assertionIn(xml)}</x>`),
        ),
    ],
    'with the signed one inside the signature': [
      (xml) =>
        xml.replace(
          assertionIn(xml),
          forged(xml).replace(
            '</ds:Signature>',
            `<ds:Object>${unsigned(assertionIn(xml))}</ds:Object></ds:Signature>`,
          ),
        ),
    ],
    'for another service': [
      swap(`<saml:Audience>${own.spEntityId}<`, '<saml:Audience>https://other.test<'),
      key,
    ],
    'for another address': [swap(`Recipient="${own.spAcsUrl}"`, 'Recipient="https://other.test"'), key],
    'to another question': [
      swap(/(<saml:SubjectConfirmationData[^>]*InResponseTo=")[^"]+/g, '$1_other'),
      key,
    ],
    'of another provider': [swap(/(<saml:Issuer[^>]*>)[^<]+/g, '$1https://other.test/'), key],
    'out of date': [swap(/ NotOnOrAfter="[^"]+"/g, ' NotOnOrAfter="2020-01-01T00:00:00Z"'), key],
    'from tomorrow': [swap(/ NotBefore="[^"]+"/g, ' NotBefore="2100-01-01T00:00:00Z"'), key],
  }
  // Each case logs in anew, because a request can be answered only once. A reused response would
  // be refused for that reason and hide the one under test.
  for (const [name, [change, by]] of Object.entries(cases))
    expect(await sendResponse(changeResponse(await logInAtProvider('ada'), change, by)), name).toMatchObject({
      code: '',
      error: 'saml_invalid',
    })
  // Without a change, a response that `changeResponse` has signed with the provider's key is accepted.
  expect((await sendResponse(changeResponse(await logInAtProvider('ada'), same, key))).code).toBeTruthy()
  // A DOCTYPE is refused, because its entities could expand without limit.
  const doctype = changeResponse(
    await logInAtProvider('ada'),
    (xml) => `<!DOCTYPE a [<!ENTITY b "c">]>${xml}`,
  )
  expect(await sendResponse(doctype)).toMatchObject({ code: '', error: 'saml_invalid' })
  expect(said.join('\n')).not.toContain('its state')

  const late = await logInAtProvider('ada')
  // Nine minutes are less than the ten for which the request is stored, so the times in the
  // assertion must cause the refusal. With three minutes of tolerance, it is refused if it ended
  // six minutes after the login or earlier.
  cloud.service.faults.ahead += 9 * 60_000
  expect((await sendResponse(late)).error).toBe('saml_invalid')
  // The later tests use the same service and need its clock to be right again.
  cloud.service.faults.ahead = 0
})

it('requires only members to log in through the provider, not guests or admins', async () => {
  // Makes sure that Ada has an account and that the connection counts as tested, without which the
  // setting below would be refused.
  await signIn('ada')
  const password = await hashPassword('correct horse')
  // An account made by a login through the provider has no password that the test knows, so one is
  // written straight to the database.
  await cloud.service.db.all("UPDATE users SET password = $1 WHERE email = 'ada@corp.test'", [password])
  const byPassword = async (typed = 'correct horse') => {
    const body = { email: 'ada@corp.test', password: typed }
    const { status, headers } = await cloud.call(null, 'POST /auth/password', { query: flow, body })
    const to = headers.get('location')
    return to ? new URL(to, cloud.service.origin) : status
  }
  // Before the provider is required, the right password gives a code and a wrong one is refused.
  // The steps below are compared with this.
  expect(String(await byPassword())).toContain('/callback?code=')
  expect(await byPassword('wrong')).toBe(403)

  expect((await changeOrgSettings({ authMethod: 'saml' })).status).toBe(200)
  // The right password no longer suffices for a member: the redirect now names the tenant. A wrong
  // one leads to the provider with a new request instead of to a 403.
  expect(((await byPassword()) as URL).searchParams.get('tenant')).toBe(tenant)
  expect(String(await byPassword('wrong'))).toContain('SAMLRequest=')
  expect((await signIn('ada')).code).toBeTruthy()
  const ada = (await people()).find(({ email }) => email === 'ada@corp.test')!
  const of = (role: 'guest' | 'member' | 'admin') => ({ params, body: { userIds: [ada.id], role } })
  // Guests and admins can still use a password. If the provider is down, admins must be able to change the settings.
  for (const role of ['guest', 'admin'] as const) {
    await cloud.call('owner', 'PATCH /orgs/:org/admin/people', of(role))
    expect(String(await byPassword())).toContain('/callback?code=')
  }

  // No user has logged in through the new connection yet, so members can still use a password.
  await connect({ metadataXml: idp.metadata })
  // The loop has left Ada an admin, who may use a password anyway. She has to be a member again
  // for this check to mean something.
  await cloud.call('owner', 'PATCH /orgs/:org/admin/people', of('member'))
  expect(String(await byPassword())).toContain('/callback?code=')
  await changeOrgSettings({ authMethod: 'any' })
})

it('lets an admin test the connection without logging anybody in', async () => {
  // Saving a connection again keeps the tenant ID, so `tenant` stays valid, but clears `testedAt`.
  // This time the data comes from single fields, which have to describe the same running provider.
  await connect({
    idpEntityId: new URL('/', idp.metadataUrl).href,
    ssoUrl: new URL('/saml2/idp/SSOService.php', idp.metadataUrl).href,
    certificate: idp.certificate,
  })
  const test = async (name: keyof typeof PEOPLE) => {
    const start = await cloud.call(null, 'GET /saml/:tenant/start', {
      params: { tenant },
      query: { test: '1' },
    })
    return sendResponse(await idp.logIn(start.headers.get('location')!, name))
  }
  // Eve's attempt comes before Ben's, to show that a refused login doesn't count as a test. After
  // Ben's, `testedAt` would already be set.
  expect((await test('eve')).text).toContain('elsewhere.test isn’t a verified domain of Studio')
  expect((await overview()).idp.testedAt).toBeNull()
  // A test ends on a page of the service, with status 200 and no code that an application could
  // exchange.
  expect(await test('ben')).toMatchObject({
    status: 200,
    code: '',
    text: expect.stringContaining('SAML SSO works'),
  })
  expect((await overview()).idp.testedAt).toEqual(expect.any(Number))
  // This holds only as long as no earlier test logs Ben in for real.
  expect((await people()).map(({ email }) => email)).not.toContain('ben@corp.test')
})

it('redirects users to the identity provider that is set for their email domain', async () => {
  await cloud.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  // Nobody logs in at this second provider. Only its address is compared, so it doesn't have to
  // run.
  const { json } = await cloud.call('owner', 'POST /orgs/:org/admin/identity/idps', {
    params,
    body: EXAMPLE_IDP,
  })
  const ask = async (email: string) => {
    const sent = await cloud.call(null, 'POST /auth/sso', { query: flow, body: { email } })
    return sent.headers.get('location') ?? sent.status
  }
  const name = 'corp.test'
  const map = (tenantId: string | null) =>
    cloud.call('owner', 'PUT /orgs/:org/admin/domains/:name/idp', {
      params: { ...params, name },
      body: { tenantId },
    })
  // The capital letters show that the domain is matched regardless of case.
  expect(await ask('Ada@Corp.test')).toContain(new URL(idp.metadataUrl).host)
  // This login starts while the first provider still serves the domain, and its response arrives
  // after the change. It is genuine and in time, but has to be refused because the domain now
  // belongs to the other provider.
  const late = await logInAtProvider('ada')
  await map(json.idp.tenantId)
  expect(await ask('ada@corp.test')).toContain(EXAMPLE_IDP.ssoUrl)
  expect((await sendResponse(late)).text).toContain('through another identity provider of Studio')
  // Null removes the assignment, and the domain falls back to the organisation's first provider.
  await map(null)
  expect(await ask('ada@corp.test')).toContain(new URL(idp.metadataUrl).host)
  expect(await ask('ada@nowhere.test')).toBe(403)
})
