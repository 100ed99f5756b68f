import type { SignInErrorCode } from '../../src/shared/cloud/errors.ts'
import { emailDomain } from '../../src/shared/cloud/governance.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { readServerSettings } from '../accounts/server-settings.ts'
import { createUser, type UserRow, userByEmail } from '../accounts/users.ts'
import { Refusal } from '../refusal.ts'
import {
  createLoginUrl,
  createServiceProviderMetadata,
  extractRequestId,
  redeemLoginPurpose,
  type SamlIdentity,
  verifySamlResponse,
} from '../saml/saml-requests.ts'
import { addMemberOnSignIn, markProviderTested } from '../saml/sso-members.ts'
import { findTenant, type Tenant } from '../saml/tenants.ts'
import type { Service } from '../service.ts'
import type { PageResponse, RouteGroup } from './checked-routes.ts'
import { html, renderPage } from './page-template.ts'
import { continueSignIn, redirectBack, returnUrlOf, type SignInParameters } from './sign-in-flow.ts'

/**
 * Why a user is sent to their identity provider. `flow` is the sign-in to continue, or null if an admin tests the
 * connection.
 */
interface SamlPurpose {
  flow: SignInParameters | null
}

/** Redirects a user to the identity provider of their organisation. */
export async function redirectToSsoProvider(
  service: Service,
  flow: SignInParameters,
  tenantId: string,
): Promise<PageResponse> {
  const tenant = await findTenant(service.db, tenantId)
  if (!tenant) return redirectBack(service, flow, { error: 'saml_invalid' })
  const purpose: SamlPurpose = { flow }
  return { redirect: await createLoginUrl(service, tenant.idp, purpose) }
}

/** Registers the routes for single sign-on (SAML), which identity providers and users' browsers call. */
export const registerSaml: RouteGroup = (serve, service) => {
  const { db } = service
  const requireTenant = async (id: string): Promise<Tenant> => {
    const tenant = await findTenant(db, id)
    if (!tenant) throw new Refusal('not_found', 'This single sign-on isn’t set up any more')
    return tenant
  }

  serve('GET /saml/:tenant', async ({ params }) => {
    const bytes = Buffer.from(
      createServiceProviderMetadata(service, (await requireTenant(params.tenant)).idp),
    )
    const headers = { 'content-type': 'application/samlmetadata+xml' }
    return { bytes, size: bytes.length, headers }
  })

  serve('GET /saml/:tenant/start', async ({ params, query, languages }) => {
    const { org, idp } = await requireTenant(params.tenant)
    if (query.test)
      return { redirect: await createLoginUrl(service, idp, { flow: null } satisfies SamlPurpose) }
    // Only the client that starts a sign-in can get its session. So open the application and let it start the sign-in.
    if (service.settings.web) return { redirect: `/?sso=${idp.tenantId}` }
    const link = `quorix://sso?tenant=${idp.tenantId}`
    return {
      html: renderPage(languages, () => ({
        title: t('Log in'),
        body: html`<h1>${t('Log in to Mirelo')}</h1><p>${t('{org} logs you in. Mirelo on your computer goes on from here.', { org: org.name })}</p>
<a class="button" href="${link}">${t('Open in Mirelo')}</a>
<p class="quiet">${t('Mirelo has to be connected to {server}.', { server: service.origin })}</p>`,
      })),
    }
  })

  serve('POST /saml/:tenant/consume', async ({ params, body, languages, client, ip }) => {
    const tenant = await requireTenant(params.tenant)
    const question = extractRequestId(body.SAMLResponse)
    // This response doesn't belong to a request of this service: the user has started at the identity provider's own
    // page. An attacker could have planted such a response, so start a new sign-in from here.
    if (!question) return { redirect: tenant.idp.startUrl }
    const purpose = await redeemLoginPurpose<SamlPurpose>(service, question, tenant.idp.tenantId)
    if (!purpose) throw new Refusal('invalid', 'This sign-in is out of date. Start again from Mirelo.')
    const { flow } = purpose
    const said = await verifySamlResponse(service, tenant.idp, question, body.SAMLResponse).catch(
      (error: Error) => error,
    )
    if (said instanceof Error) {
      service.settings.printLine(
        `A sign-in through ${tenant.org.name}’s identity provider was refused: ${said.message.replace(/\s+/g, ' ')}`,
      )
      if (flow) return redirectBack(service, flow, { error: 'saml_invalid' })
      return renderTestResultPage(languages, 'Mirelo refused the identity provider’s answer: {reason}', {
        reason: said.message,
      })
    }
    const fault = findSamlProblem(tenant, said, flow === null)
    if (fault) {
      if (!flow) return renderTestResultPage(languages, ...fault)
      const back = returnUrlOf(service, flow, { error: 'saml_invalid' })
      return { status: 403, html: renderProblemPage(languages, fault, back) }
    }
    await markProviderTested(service, tenant, flow === null)
    if (!flow) return renderTestResultPage(languages, null, { email: said.email })
    const user = await findOrCreateSamlUser(service, said)
    if (typeof user === 'string') return redirectBack(service, flow, { error: user })
    await addMemberOnSignIn(service, tenant.org, user, { client, ip })
    const proof = { by: 'saml', tenant: tenant.idp.tenantId, until: said.until } as const
    return continueSignIn(service, flow, user, languages, proof)
  })
}

type SamlProblem = [sentence: string, values: Record<string, string>]

/** Returns the reason why a valid response of the identity provider can't be accepted, or null. */
function findSamlProblem(
  { org, isVerifiedDomain, isResponsibleForDomain }: Tenant,
  { email }: SamlIdentity,
  isTest: boolean,
): SamlProblem | null {
  const domain = /^[^@\s]+@[^@\s]+$/.test(email) ? emailDomain(email) : null
  if (!domain) return ['The identity provider told no email address.', {}]
  if (!isVerifiedDomain(domain))
    return [
      '{domain} isn’t a verified domain of {org}. An admin can add it in the console.',
      { domain, org: org.name },
    ]
  // A test also accepts domains that aren't assigned to this provider yet, so that admins can try the provider before
  // members log in through it.
  if (!isTest && !isResponsibleForDomain(domain))
    return [
      'People at {domain} log in through another identity provider of {org}.',
      { domain, org: org.name },
    ]
  return null
}

/** Returns the account with an address that the identity provider has confirmed, or creates one. */
async function findOrCreateSamlUser(
  service: Service,
  { email, name }: SamlIdentity,
): Promise<UserRow | SignInErrorCode> {
  const user = await userByEmail(service.db, email)
  if (!user) {
    // The identity provider vouches for the user, which counts as an invitation. So new users are refused only if the
    // service accepts no new accounts at all.
    if ((await readServerSettings(service.db)).signupMode === 'closed') return 'signup_closed'
    return createUser(service, service.db, { email, name, provider: 'saml', confirmed: true })
  }
  // If the address was never confirmed, another person may have created this account with it, and may still know the
  // password.
  return user.confirmed_at === null ? 'email_unconfirmed' : user
}

const renderProblemPage = (languages: string, [sentence, values]: SamlProblem, back: string) =>
  renderPage(languages, () => ({
    title: t('That didn’t work'),
    body: html`<h1>${t('That didn’t work')}</h1><p>${t(sentence, values)}</p>
<a class="button" href="${back}">${t('Back to Mirelo')}</a>`,
  }))

/** Returns the page that an admin sees after a test. `sentence` is the error, or null if the test was successful. */
const renderTestResultPage = (
  languages: string,
  sentence: string | null,
  values: Record<string, string>,
): PageResponse => ({
  status: sentence ? 403 : 200,
  html: renderPage(languages, () => {
    const title = sentence ? t('The test didn’t work') : t('SAML SSO works')
    const text = sentence ?? 'You’d be logged in as {email}. Go back to the admin console.'
    return { title, body: html`<h1>${title}</h1><p>${t(text, values)}</p>` }
  }),
})
