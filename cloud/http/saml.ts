import type { SignInErrorCode } from '../../src/shared/cloud/errors.ts'
import { emailDomain } from '../../src/shared/cloud/governance.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { serverSettings } from '../accounts/server.ts'
import { createUser, type UserRow, userByEmail } from '../accounts/users.ts'
import { Refusal } from '../refusal.ts'
import {
  type Asserted,
  askWho,
  describeService,
  purposeOf,
  questionOf,
  readAnswer,
} from '../saml/assertion.ts'
import { joinBySignIn, noteTest } from '../saml/members.ts'
import { type Tenant, tenantOf } from '../saml/tenants.ts'
import type { Service } from '../service.ts'
import { type Flow, finish, goBack, wayBack } from './flow.ts'
import { html, page } from './page.ts'
import type { Group, PageAnswer } from './serve.ts'

/** Why somebody is sent to their provider: to log in, or for an admin to see whether it works. */
interface Purpose {
  flow: Flow | null
}

/** Sends somebody to their organisation's identity provider. */
export async function goToTenant(service: Service, flow: Flow, tenantId: string): Promise<PageAnswer> {
  const tenant = await tenantOf(service.db, tenantId)
  if (!tenant) return goBack(service, flow, { error: 'saml_invalid' })
  const purpose: Purpose = { flow }
  return { redirect: await askWho(service, tenant.idp, purpose) }
}

/** Where identity providers and this service meet. */
export const registerSaml: Group = (serve, service) => {
  const { db } = service
  const known = async (id: string): Promise<Tenant> => {
    const tenant = await tenantOf(db, id)
    if (!tenant) throw new Refusal('not_found', 'This single sign-on isn’t set up any more')
    return tenant
  }

  serve('GET /saml/:tenant', async ({ params }) => {
    const bytes = Buffer.from(describeService(service, (await known(params.tenant)).idp))
    const headers = { 'content-type': 'application/samlmetadata+xml' }
    return { bytes, size: bytes.length, headers }
  })

  serve('GET /saml/:tenant/start', async ({ params, query, languages }) => {
    const { org, idp } = await known(params.tenant)
    if (query.test) return { redirect: await askWho(service, idp, { flow: null } satisfies Purpose) }
    // a session belongs to who asked for it: so the application begins
    if (service.settings.web) return { redirect: `/?sso=${idp.tenantId}` }
    const link = `quorix://sso?tenant=${idp.tenantId}`
    return {
      html: page(languages, () => ({
        title: t('Log in'),
        body: html`<h1>${t('Log in to Mirelo')}</h1><p>${t('{org} logs you in. Mirelo on your computer goes on from here.', { org: org.name })}</p>
<a class="button" href="${link}">${t('Open in Mirelo')}</a>
<p class="quiet">${t('Mirelo has to be connected to {server}.', { server: service.origin })}</p>`,
      })),
    }
  })

  serve('POST /saml/:tenant/consume', async ({ params, body, languages, client, ip }) => {
    const tenant = await known(params.tenant)
    const question = questionOf(body.SAMLResponse)
    // somebody came from the provider's own page. Such an answer may be anybody's: it is asked anew
    if (!question) return { redirect: tenant.idp.startUrl }
    const purpose = await purposeOf<Purpose>(service, question, tenant.idp.tenantId)
    if (!purpose) throw new Refusal('invalid', 'This sign-in is out of date. Start again from Mirelo.')
    const { flow } = purpose
    const said = await readAnswer(service, tenant.idp, question, body.SAMLResponse).catch(
      (error: Error) => error,
    )
    if (said instanceof Error) {
      service.settings.say(
        `A sign-in through ${tenant.org.name}’s identity provider was refused: ${said.message.replace(/\s+/g, ' ')}`,
      )
      if (flow) return goBack(service, flow, { error: 'saml_invalid' })
      return testPage(languages, 'Mirelo refused the identity provider’s answer: {reason}', {
        reason: said.message,
      })
    }
    const fault = faultOf(tenant, said, flow === null)
    if (fault) {
      if (!flow) return testPage(languages, ...fault)
      const back = wayBack(service, flow, { error: 'saml_invalid' })
      return { status: 403, html: faultPage(languages, fault, back) }
    }
    await noteTest(service, tenant, flow === null)
    if (!flow) return testPage(languages, null, { email: said.email })
    const user = await accountOf(service, said)
    if (typeof user === 'string') return goBack(service, flow, { error: user })
    await joinBySignIn(service, tenant.org, user, { client, ip })
    const proof = { by: 'saml', tenant: tenant.idp.tenantId, until: said.until } as const
    return finish(service, flow, user, languages, proof)
  })
}

type Fault = [sentence: string, values: Record<string, string>]

/** What is wrong with an answer that the provider did give. */
function faultOf({ org, isProven, hasDomain }: Tenant, { email }: Asserted, isTest: boolean): Fault | null {
  const domain = /^[^@\s]+@[^@\s]+$/.test(email) ? emailDomain(email) : null
  if (!domain) return ['The identity provider told no email address.', {}]
  if (!isProven(domain))
    return [
      '{domain} isn’t a verified domain of {org}. An admin can add it in the console.',
      { domain, org: org.name },
    ]
  // before people of a domain are led there, an admin sees whether it works
  if (!isTest && !hasDomain(domain))
    return [
      'People at {domain} log in through another identity provider of {org}.',
      { domain, org: org.name },
    ]
  return null
}

/** The account behind a proven address. */
async function accountOf(service: Service, { email, name }: Asserted): Promise<UserRow | SignInErrorCode> {
  const user = await userByEmail(service.db, email)
  if (!user) {
    // the organisation's provider vouches for them, as an invitation would
    if ((await serverSettings(service.db)).signupMode === 'closed') return 'signup_closed'
    return createUser(service, service.db, { email, name, provider: 'saml', confirmed: true })
  }
  // whoever typed the address at sign-up never proved it, and still knows the password
  return user.confirmed_at === null ? 'email_unconfirmed' : user
}

const faultPage = (languages: string, [sentence, values]: Fault, back: string) =>
  page(languages, () => ({
    title: t('That didn’t work'),
    body: html`<h1>${t('That didn’t work')}</h1><p>${t(sentence, values)}</p>
<a class="button" href="${back}">${t('Back to Mirelo')}</a>`,
  }))

/** What an admin reads after a test; `sentence` is null where it worked. */
const testPage = (
  languages: string,
  sentence: string | null,
  values: Record<string, string>,
): PageAnswer => ({
  status: sentence ? 403 : 200,
  html: page(languages, () => {
    const title = sentence ? t('The test didn’t work') : t('SAML SSO works')
    const text = sentence ?? 'You’d be logged in as {email}. Go back to the admin console.'
    return { title, body: html`<h1>${title}</h1><p>${t(text, values)}</p>` }
  }),
})
