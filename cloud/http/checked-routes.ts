import { Readable } from 'node:stream'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { TSchema } from 'typebox'
import { Compile } from 'typebox/compile'
import { isId, isRoomKey, SHA1 } from '../../src/shared/cloud/keys.ts'
import type { Route } from '../../src/shared/cloud/route.ts'
import {
  type Answer,
  type Body,
  type Params,
  type Query,
  ROUTES,
  type RouteName,
} from '../../src/shared/cloud/routes.ts'
import { isObject } from '../../src/shared/json.ts'
import { type Access, accessOf, mainFileKeyOf } from '../access/access.ts'
import { authenticateToken } from '../accounts/api-tokens.ts'
import { authenticate, type Caller } from '../accounts/sessions.ts'
import { createSizeCheck } from '../engines/object-store.ts'
import { requireConditionsForRequest } from '../orgs/access-conditions.ts'
import { type AuthenticatedApiClient, authenticateApiClient } from '../orgs/org-tokens.ts'
import { forbidden, markForeignQuota, notFound, Refusal, toRefusal } from '../refusal.ts'
import { hashSecret } from '../secrets.ts'
import type { Service } from '../service.ts'
import { isLocalOnly, isLoopbackUrl } from '../settings.ts'
import { createBodyMemoryLimiter } from './body-memory.ts'
import { renderMessagePage, SCRIPT_HASH } from './page-template.ts'
import { createMinuteRateLimiter } from './rate-limits.ts'

type WhoOf<R extends RouteName> = (typeof ROUTES)[R]['who']

/** A request that has passed all checks: its values have the declared types, and its user has the declared rights. */
export interface CheckedRequest<R extends RouteName> {
  params: Params<R>
  query: Query<R>
  body: Body<R>
  /** The body, if the route receives binary data */
  bytes: { stream: Readable; size: number }
  caller: WhoOf<R> extends 'anybody' ? null : Caller
  program: (typeof ROUTES)[R] extends { plan: string } ? AuthenticatedApiClient : null
  access: WhoOf<R> extends 'viewer' | 'developer' | 'editor' | 'manager' | 'owner' ? Access : null
  /**
   * Checks the access rights again after an upload, because they may have changed in the meantime. Throws if the user
   * has lost them.
   */
  recheckAccess(): Promise<Access>
  header(name: string): string
  ip: string
  /** Whether the request comes from the device on which the service runs, as far as that can be determined */
  near: boolean
  client: string
  /** The header `accept-language` of the request */
  languages: string
}

/** A page or a redirect. A page with `framed` can be embedded in other websites. */
export type PageResponse = { html: string; status?: number; framed?: boolean } | { redirect: string }
export interface BytesResponse {
  bytes: Uint8Array | Readable
  /** The size in bytes; null if it is known only at the end */
  size: number | null
  headers?: Record<string, string>
}
type RouteResult<R extends RouteName> = (typeof ROUTES)[R]['answer'] extends 'page'
  ? PageResponse
  : (typeof ROUTES)[R]['answer'] extends 'bytes'
    ? BytesResponse
    : Answer<R>

export type RegisterRoute = <R extends RouteName>(
  name: R,
  run: (call: CheckedRequest<R>) => Promise<RouteResult<R>>,
) => void
export type RouteGroup = (serve: RegisterRoute, service: Service) => void

/**
 * Returns a function that registers a route of the shared table `ROUTES`. It checks each request as declared there,
 * before the route's own function runs.
 */
export function createRouteRegistrar(app: FastifyInstance, service: Service): RegisterRoute {
  const count = createMinuteRateLimiter()
  const atOnce = createConcurrencyLimiter()
  const hold = createBodyMemoryLimiter()
  const watchOutside = createMissingSettingsReporter(service)

  return (name, run) => {
    const route: Route = ROUTES[name]
    const [method, url] = name.split(' ')
    const checkQuery = route.query && createInputParser(route.query)
    const { body } = route
    const mostBytes = body && 'bytes' in body ? (body as { bytes: number }).bytes : null
    const fields = body && 'form' in body ? (body as { form: TSchema }).form : body
    const checkBody = fields && mostBytes === null ? createInputParser(fields) : null
    const checkAnswer =
      service.settings.dev && typeof route.answer !== 'string' ? Compile(route.answer) : null

    // If the service runs on a user's own device, any website that they visit could send forms to it. So forms to
    // create accounts or log in are accepted only from the service's own pages.
    const ownPagesOnly = (Boolean(body && 'form' in body) && !route.fromElsewhere) || url.startsWith('/dev/')

    const handle = async (request: FastifyRequest, reply: FastifyReply) => {
      const { faults } = service
      if (faults.busy > 0 && !url.startsWith('/dev')) {
        faults.busy--
        throw new Refusal('busy', 'The server is busy. Try again in a moment.')
      }
      const straight = isFromOwnDevice(request)
      if (!straight && url.startsWith('/dev/')) throw new Refusal('no_route', 'There is no such call')
      const near = straight && isLocalOnly(service.settings)
      if (!straight) watchOutside(request)
      if (ownPagesOnly && request.headers['sec-fetch-site'] === 'cross-site')
        throw new Refusal('invalid', 'This sign-in link isn’t complete. Start again from Mirelo.')
      const kind = route.rate ?? 'api'
      const ownHeader = (route.scope || route.plan) && request.headers['x-vuzir-token']
      const token = ownHeader ? String(ownHeader) : bearerTokenOf(request)
      const ip = service.passing.originOf(request.raw)?.ip ?? request.ip
      const byAddress =
        kind === 'page' || kind === 'token' || !token || (route.who === 'anybody' && !route.plan)
      // The limits remember each caller for a minute. A hash has a fixed length, so clients can't fill the memory with
      // long tokens.
      const who = byAddress ? ip : hashSecret(token)
      if (faults.limits) await count(kind, who)
      atOnce(who, reply)
      if (faults.delay > 0) await new Promise((done) => setTimeout(done, faults.delay))

      const caller = route.who === 'anybody' ? null : await authenticateRequest(service, route, token, ip)
      const program = route.plan ? await authenticateApiClient(service, token, route.plan) : null
      const params = request.params as Record<string, string>
      checkPathParameters(params)
      if (caller && !route.beforeGates)
        await requireConditionsForRequest(service, params, { id: caller.user.id, ip })
      if (route.ofMain) params.key = await mainFileKeyOf(service.db, params.key)
      const answer = async () => {
        // This runs when it is the request's turn in the room's queue. Check the rights only now, because they may have
        // changed while the request waited.
        const access =
          caller && 'key' in params
            ? await requireFileAccess(service, route, caller, params.key, request)
            : null
        return run({
          params,
          query: checkQuery ? checkQuery(request.query) : undefined,
          body: checkBody ? checkBody(request.body ?? {}) : undefined,
          bytes: mostBytes === null ? undefined : requireBinaryBody(request, mostBytes),
          caller,
          program,
          access,
          recheckAccess: async () =>
            requireFileAccess(
              service,
              route,
              await authenticateRequest(service, route, token, ip),
              params.key,
              request,
            ),
          header: (name: string) => String(request.headers[name] ?? ''),
          ip,
          near,
          client: request.headers['user-agent'] ?? '',
          languages: request.headers['accept-language'] ?? '',
        } as unknown as Parameters<typeof run>[0])
      }
      const answered = route.inRoom ? service.line.run(params.key, answer) : answer()
      const result = await answered.catch((error) => {
        throw markForeignQuota(error, caller?.user.id)
      })
      if (checkAnswer && !checkAnswer.Check(result))
        throw new Error(`Not the declared answer: ${JSON.stringify(checkAnswer.Errors(result)[0])}`)
      return sendResult(reply, route, result)
    }
    const handler =
      route.answer === 'page'
        ? (request: FastifyRequest, reply: FastifyReply) =>
            handle(request, reply).catch((error) => sendErrorPage(service, request, reply, error))
        : handle
    // Forwards a request to the process that owns the file's room. This must happen before the body is read, because it
    // can be read only once.
    const forwardToRoomOwner = async (request: FastifyRequest, reply: FastifyReply) => {
      const { key = '' } = request.params as { key?: string }
      if (isRoomKey(key)) await service.passing.call(request, reply, key)
    }
    const mostHeld = route.json ?? (route.held ? mostBytes : null)
    // Checks the user and reserves memory for the body before it is read, so that strangers can't fill the memory.
    const reserveBodyMemory = async (request: FastifyRequest, reply: FastifyReply) => {
      const { user } = await authenticateRequest(service, route, bearerTokenOf(request), request.ip)
      const most = mostHeld ?? 0
      const size = Math.min(Number(request.headers['content-length'] ?? most), most)
      await hold(user.id, route.json ? size * PARSED_JSON_FACTOR : size, reply)
    }
    app.route({
      method,
      url,
      exposeHeadRoute: false,
      handler,
      onRequest: [
        ...(route.inRoom || route.atRoom ? [forwardToRoomOwner] : []),
        ...(mostHeld ? [reserveBodyMemory] : []),
      ],
      ...(route.json && { bodyLimit: route.json }),
      config: { values: route.values },
    })
  }
}

const bearerTokenOf = ({ headers }: FastifyRequest) =>
  /^Bearer (\S+)$/i.exec(headers.authorization ?? '')?.[1]

/** How many times more memory JSON takes after parsing than as text */
const PARSED_JSON_FACTOR = 4

/**
 * Maximum number of unfinished requests of one user or IP address. Each uses memory until the client has received the
 * response.
 */
const MAX_CONCURRENT_REQUESTS = 64

/** Returns a function that throws if a user or IP address has too many unfinished requests. */
function createConcurrencyLimiter() {
  const open = new Map<string, number>()
  return (who: string, reply: FastifyReply) => {
    const before = open.get(who) ?? 0
    if (before >= MAX_CONCURRENT_REQUESTS)
      throw new Refusal('busy', 'The server is busy. Try again in a moment.')
    open.set(who, before + 1)
    reply.raw.once('close', () => {
      const left = (open.get(who) ?? 1) - 1
      if (left > 0) open.set(who, left)
      else open.delete(who)
    })
  }
}

/** Headers that proxies and tunnels add to the requests that they forward */
const PROXY_HEADERS = [
  'forwarded',
  'x-forwarded-for',
  'x-forwarded-host',
  'x-forwarded-proto',
  'x-real-ip',
  'via',
]

/**
 * Whether a request comes directly from the device on which the service runs. Users of that device may do more. The URL
 * must contain a loopback address, because the domain of any website could also lead here. The request must not come
 * through a proxy, because it could then be from anywhere.
 */
const isFromOwnDevice = ({ headers }: FastifyRequest): boolean =>
  isLoopbackUrl(`http://${headers.host}`) && !isForwarded(headers)

const isForwarded = (headers: FastifyRequest['headers']) => PROXY_HEADERS.some((name) => name in headers)

const MISSING_ORIGIN_HINT =
  'Somebody reached this service from outside: there, sign-up takes an invitation. MIRELO_CLOUD_ORIGIN names the address people use, MIRELO_CLOUD_PROXIES that of the proxy.'
const MISSING_PROXIES_HINT =
  'A proxy stands before this service. MIRELO_CLOUD_PROXIES names its address: until then, limits take everybody behind it for one person.'

/**
 * Returns a function that checks requests from other devices. If such a request shows that a setting of the service is
 * missing, prints a hint for the operator, but only once.
 */
function createMissingSettingsReporter({ settings }: Service) {
  let told = false
  return ({ headers }: FastifyRequest) => {
    const lack = isLocalOnly(settings)
      ? MISSING_ORIGIN_HINT
      : settings.proxies.length === 0 && isForwarded(headers)
        ? MISSING_PROXIES_HINT
        : null
    if (!lack || told) return
    told = true
    settings.printLine(lack)
  }
}

/**
 * Returns a function that checks a value against a schema. It returns the value with only the declared fields, or
 * throws an error that names the wrong field.
 */
function createInputParser(schema: TSchema) {
  const compiled = Compile(schema)
  return (value: unknown) => {
    if (compiled.Check(value) && !(value instanceof Readable)) return compiled.Clean(value)
    const field = isObject(value) ? findInvalidField(schema, value) : undefined
    throw new Refusal('invalid', field ? `“${field}” isn't right` : 'That call isn’t right', { field })
  }
}

/**
 * Returns the name of the first field that is missing or wrong. Checks each field only until its first error: listing
 * all errors of a million values would block the service for seconds.
 */
function findInvalidField(schema: TSchema, value: Record<string, unknown>): string | undefined {
  const { properties = {}, required = [] } = schema as {
    properties?: Record<string, TSchema>
    required?: string[]
  }
  return (
    required.find((name) => !(name in value)) ??
    Object.keys(properties).find((name) => name in value && !Compile(properties[name]).Check(value[name]))
  )
}

/** Path parameters whose format isn't checked, because they aren't IDs. Their routes look them up as they are. */
const UNCHECKED_PARAMETERS: ReadonlySet<string> = new Set(['email', 'name', 'principal', 'node', 'part'])

function checkPathParameters(params: Record<string, string>) {
  for (const [name, value] of Object.entries(params)) {
    const right =
      name === 'key'
        ? isRoomKey(value)
        : name === 'sha1'
          ? SHA1.test(value)
          : UNCHECKED_PARAMETERS.has(name) || isId(value)
    if (!right) throw notFound()
  }
}

function requireBinaryBody(request: FastifyRequest, maxBytes: number) {
  const size = Number(request.headers['content-length'] ?? Number.NaN)
  const stream = request.body
  if (!(stream instanceof Readable) || !Number.isInteger(size))
    throw new Refusal('invalid', 'Bytes come as application/octet-stream with their length')
  if (size > maxBytes) throw new Refusal('too_large', 'That is too large')
  return { stream, size }
}

async function authenticateRequest(
  service: Service,
  route: Route,
  token: string | undefined,
  ip: string,
): Promise<Caller> {
  if (!token) throw new Refusal('session_ended', 'Log in to do this')
  if (route.scope) return authenticateToken(service, token, route.scope, ip)
  const caller = await authenticate(service, token, ip)
  const forGuests = route.who === 'guest' || (route.who === 'viewer' && !route.account)
  if (caller.guest && !forGuests) throw new Refusal('login_required', 'Log in to do this')
  if (route.who === 'operator' && !caller.operator) throw forbidden()
  return caller
}

async function requireFileAccess(
  service: Service,
  { who, forPlayers, withoutPass }: Route,
  caller: Caller,
  fileKey: string,
  request: FastifyRequest,
): Promise<Access> {
  const pass = request.headers['x-file-pass']
  const ip = service.passing.originOf(request.raw)?.ip ?? request.ip
  const person = { id: caller.user.id, guest: caller.guest, ip }
  const access = await accessOf(service, person, fileKey, typeof pass === 'string' ? pass : undefined)
  if (access.locked && !withoutPass) throw new Refusal('forbidden', 'This file is password protected')
  if (access.rights.prototypeOnly && !forPlayers) throw forbidden()
  const { canEdit, develops } = access.rights
  if (who === 'editor' && !canEdit) throw forbidden()
  if (who === 'developer' && !canEdit && !develops) throw forbidden()
  if (who === 'manager' && !access.rights.canManage) throw forbidden()
  if (who === 'owner' && access.rights.role !== 'owner') throw forbidden()
  return access
}

/**
 * Content security policy of the service's pages. It doesn't limit `form-action`, because forms can lead back to the
 * application.
 */
const PAGE_POLICY = `default-src 'none'; style-src 'unsafe-inline'; script-src '${SCRIPT_HASH}'; img-src data:; base-uri 'none'`
/** Content security policy of stored data. Browsers run no scripts in it, whatever users have uploaded. */
const BYTES_POLICY = "default-src 'none'; sandbox"

/** The only message that clients get about an internal error of the service */
export const INTERNAL_ERROR_MESSAGE = 'Something went wrong here. Try again.'
export const logInternalError = ({ settings }: Service, request: FastifyRequest, error: Error) =>
  settings.printLine(`${request.method} ${request.routeOptions.url ?? ''} failed: ${error.stack ?? error}`)

/** Error codes that say that a file was deleted or isn't accessible, which isn't a malfunction */
const CLOSED_FILE_CODES: ReadonlySet<string> = new Set(['gone', 'link_expired', 'not_found'])

/** Responds to a failed request with an error page, because it came from a browser. */
function sendErrorPage(service: Service, request: FastifyRequest, reply: FastifyReply, error: Error) {
  const refusal = toRefusal(error)
  if (!refusal) logInternalError(service, request, error)
  const languages = request.headers['accept-language'] ?? ''
  const answer = (title: string, text: string) =>
    sendPage(reply, { html: renderMessagePage(languages, title, text), status: refusal?.status ?? 500 })
  if (refusal && CLOSED_FILE_CODES.has(refusal.code))
    return answer(refusal.message, 'Ask whoever shared it with you.')
  // Browsers check the fields of forms before they send them. So if a field is wrong here, a part of the link is
  // missing.
  const sentence = refusal?.detail.field
    ? 'This link isn’t complete. Start again from Mirelo.'
    : (refusal?.message ?? INTERNAL_ERROR_MESSAGE)
  return answer('That didn’t work', sentence)
}

export function sendPage(reply: FastifyReply, page: PageResponse) {
  reply.header('cache-control', 'no-store')
  if ('redirect' in page) return reply.redirect(page.redirect, 303)
  reply.headers({
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': `${PAGE_POLICY}; frame-ancestors ${page.framed ? '*' : "'none'"}`,
  })
  return reply.code(page.status ?? 200).send(page.html)
}

function sendResult(reply: FastifyReply, route: Route, result: unknown) {
  if (route.answer === 'page') return sendPage(reply, result as PageResponse)
  if (route.answer === 'bytes') {
    const { bytes, size, headers } = result as BytesResponse
    reply.headers({
      'content-type': 'application/octet-stream',
      ...(size !== null && { 'content-length': size }),
      'content-security-policy': BYTES_POLICY,
      'content-disposition': 'attachment',
      ...headers,
    })
    if (!(bytes instanceof Readable) || size === null) return reply.send(bytes)
    // Aborts the response if the stored object is damaged. Otherwise the client would wait forever for the missing
    // bytes.
    const whole = Readable.from(createSizeCheck(size)(bytes), { objectMode: false })
    // Close the stored object when the response ends, even if the client disconnects before the first byte.
    whole.once('close', () => bytes.destroy())
    return reply.send(whole)
  }
  return reply.send(result)
}
