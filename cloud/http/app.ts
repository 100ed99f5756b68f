import Fastify, { type FastifyError, type FastifyInstance } from 'fastify'
import { SIZES } from '../../src/shared/cloud/limits.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { runWithLocale } from '../language.ts'
import { Refusal, toRefusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { registerAccountSecurity } from './account-security.ts'
import { registerAdministration } from './administration.ts'
import { registerAnalytics } from './analytics.ts'
import { registerBlobs } from './blobs.ts'
import { registerBranches } from './branches.ts'
import {
  createRouteRegistrar,
  INTERNAL_ERROR_MESSAGE,
  logInternalError,
  type RouteGroup,
  sendPage,
} from './checked-routes.ts'
import { registerComments } from './comments.ts'
import { registerFileContent } from './content.ts'
import { registerDev } from './dev.ts'
import { registerEmailLinks } from './email-links.ts'
import { registerProviderCallback } from './external-provider.ts'
import { registerFileApi } from './file-api.ts'
import { registerFileMembers } from './file-members.ts'
import { registerReports } from './file-reports.ts'
import { registerFiles } from './files.ts'
import { registerFolders } from './folders.ts'
import { registerFonts } from './fonts.ts'
import { registerHandOff } from './hand-off.ts'
import { limitJsonBodies } from './json-limits.ts'
import { registerLibraries } from './libraries.ts'
import { registerLinks } from './links.ts'
import { registerOwnAccount } from './me.ts'
import { registerNotifications } from './notifications.ts'
import { registerOperator } from './operator.ts'
import { registerOrgFiles } from './org-files.ts'
import { registerOrgPeople } from './org-people.ts'
import { registerOrganisationApi } from './organisation-api.ts'
import { registerOrgs } from './orgs.ts'
import { renderMessagePage } from './page-template.ts'
import { registerPlugins } from './plugins.ts'
import { registerPreviews } from './previews.ts'
import { registerPublicPages } from './public-pages.ts'
import { registerSaml } from './saml.ts'
import { registerScimRoutes } from './scim.ts'
import { registerSignIn } from './sign-in.ts'
import { registerTeams } from './teams.ts'
import { registerVersions } from './versions.ts'
import { serveWebBuild } from './web-build.ts'

/** Functions that register the service's routes, one for each file in this folder */
const ROUTE_GROUPS: RouteGroup[] = [
  registerSignIn,
  registerProviderCallback,
  registerSaml,
  registerEmailLinks,
  registerOwnAccount,
  registerAccountSecurity,
  registerOperator,
  registerFiles,
  registerLinks,
  registerFileMembers,
  registerComments,
  registerHandOff,
  registerNotifications,
  registerReports,
  registerFileContent,
  registerBlobs,
  registerVersions,
  registerBranches,
  registerOrgs,
  registerTeams,
  registerFolders,
  registerOrgFiles,
  registerOrgPeople,
  registerAdministration,
  registerFonts,
  registerLibraries,
  registerAnalytics,
  registerFileApi,
  registerOrganisationApi,
  registerPreviews,
  registerPlugins,
  registerPublicPages,
]

/**
 * Time without any traffic after which a connection is closed, in ms. WebSockets of open files have their own limit.
 */
const IDLE_TIMEOUT_MS = 5 * 60 * 1000
/**
 * Time in which a request's headers must arrive, in ms. Otherwise, clients could block connections by sending headers
 * very slowly. A body may take hours.
 */
const HEADERS_TIMEOUT_MS = 30_000

export function createHttpServer(service: Service): FastifyInstance {
  const { settings } = service
  const app = Fastify({
    // Requests aren't logged, because their URLs contain tokens and codes.
    logger: false,
    bodyLimit: SIZES.json,
    trustProxy: settings.proxies.length > 0 ? settings.proxies : false,
    forceCloseConnections: true,
    connectionTimeout: IDLE_TIMEOUT_MS,
    // Some URLs contain a member's email address, which can be longer than the default limit of 100 characters.
    routerOptions: { maxParamLength: 1000 },
  })
  app.server.headersTimeout = HEADERS_TIMEOUT_MS

  limitJsonBodies(app)
  // Binary bodies aren't read into memory. The route receives them as a stream.
  app.addContentTypeParser(['application/octet-stream', 'font/ttf', 'font/otf'], (_request, payload, done) =>
    done(null, payload),
  )
  app.addContentTypeParser(
    'application/x-www-form-urlencoded',
    { parseAs: 'string' },
    (_request, text, done) => done(null, Object.fromEntries(new URLSearchParams(text as string))),
  )

  app.addHook('onRequest', async (request, reply) => {
    // All websites may send requests. This is safe because access tokens are sent in a header, not in a cookie: a
    // website can't use its visitors' sessions.
    reply.headers({
      'access-control-allow-origin': '*',
      'access-control-expose-headers': 'x-seq, x-sha1, content-length, retry-after',
      'x-content-type-options': 'nosniff',
      'referrer-policy': 'no-referrer',
    })
    if (request.method !== 'OPTIONS') return
    reply.headers({
      'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE',
      'access-control-allow-headers': 'authorization, content-type, x-file-pass, x-vuzir-token',
      'access-control-max-age': '86400',
    })
    return reply.code(204).send()
  })

  if (settings.web) serveWebBuild(app, settings.web, service)
  registerScimRoutes(app, service)

  app.setNotFoundHandler(({ method, headers }, reply) => {
    // The request comes from a browser, not from a program, so the response is a page.
    if (method === 'GET' && headers.accept?.includes('text/html')) {
      const languages = headers['accept-language'] ?? ''
      return sendPage(reply, {
        html: renderMessagePage(languages, 'There is nothing here', 'Check the address.'),
        status: 404,
      })
    }
    const refusal = new Refusal('no_route', 'There is no such call')
    return reply.code(refusal.status).send(refusal.body)
  })
  app.setErrorHandler((error: FastifyError, request, reply) => {
    const refusal = toRefusal(error)
    // The client disconnected while it was sending the body. This is no fault of the service, so it isn't logged.
    if (error.code === 'ECONNRESET' && request.socket.destroyed) return reply.code(400).send()
    if (!refusal) {
      logInternalError(service, request, error)
      return reply.code(500).send({ error: INTERNAL_ERROR_MESSAGE })
    }
    if (refusal.detail.retryAfter) reply.header('retry-after', refusal.detail.retryAfter)
    const say = () => t(refusal.message)
    const sentence = runWithLocale(request.headers['accept-language'] ?? '', say)
    return reply.code(refusal.status).send({ ...refusal.body, error: sentence })
  })

  const routes = createRouteRegistrar(app, service)
  for (const register of settings.dev ? [...ROUTE_GROUPS, registerDev] : ROUTE_GROUPS)
    register(routes, service)
  return app
}
