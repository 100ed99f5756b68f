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
import { type Access, accessOf, peopleKeyOf } from '../access/access.ts'
import { type Caller, callerOf } from '../accounts/sessions.ts'
import { callerOfToken } from '../accounts/tokens.ts'
import { counted } from '../engines/objects.ts'
import { passGatesTo } from '../orgs/gates.ts'
import { type Program, programOf } from '../orgs/tokens.ts'
import { forbidden, forCaller, notFound, Refusal, refusalFrom } from '../refusal.ts'
import { fingerprint } from '../secrets.ts'
import type { Service } from '../service.ts'
import { isOwnAddress, isPrivate } from '../settings.ts'
import { bodiesInMemory } from './held.ts'
import { notice, SCRIPT_HASH } from './page.ts'
import { minuteLimits } from './rates.ts'

type WhoOf<R extends RouteName> = (typeof ROUTES)[R]['who']

/** A call that was checked: its values have the declared shapes, its caller the declared rights. */
export interface Call<R extends RouteName> {
  params: Params<R>
  query: Query<R>
  body: Body<R>
  /** The body where the route takes bytes. */
  bytes: { stream: Readable; size: number }
  caller: WhoOf<R> extends 'anybody' ? null : Caller
  program: (typeof ROUTES)[R] extends { plan: string } ? Program : null
  access: WhoOf<R> extends 'viewer' | 'developer' | 'editor' | 'manager' | 'owner' ? Access : null
  /** Refuses a caller who lost the right to this while their bytes came in. */
  judgeAgain(): Promise<Access>
  header(name: string): string
  ip: string
  /** Who calls sits at this computer, for all that the call tells. */
  near: boolean
  client: string
  /** The languages a browser asks for. */
  languages: string
}

/** `framed` pages may stand in other people's pages. */
export type PageAnswer = { html: string; status?: number; framed?: boolean } | { redirect: string }
export interface BytesAnswer {
  bytes: Uint8Array | Readable
  /** Null where only the last byte tells. */
  size: number | null
  headers?: Record<string, string>
}
type Result<R extends RouteName> = (typeof ROUTES)[R]['answer'] extends 'page'
  ? PageAnswer
  : (typeof ROUTES)[R]['answer'] extends 'bytes'
    ? BytesAnswer
    : Answer<R>

export type Serve = <R extends RouteName>(name: R, run: (call: Call<R>) => Promise<Result<R>>) => void
export type Group = (serve: Serve, service: Service) => void

/** Registers routes of the shared table: whoever runs one finds everything about the call checked. */
export function routesOf(app: FastifyInstance, service: Service): Serve {
  const count = minuteLimits()
  const atOnce = callsAtOnce()
  const hold = bodiesInMemory()
  const watchOutside = outsideWatch(service)

  return (name, run) => {
    const route: Route = ROUTES[name]
    const [method, url] = name.split(' ')
    const checkQuery = route.query && checker(route.query)
    const { body } = route
    const mostBytes = body && 'bytes' in body ? (body as { bytes: number }).bytes : null
    const fields = body && 'form' in body ? (body as { form: TSchema }).form : body
    const checkBody = fields && mostBytes === null ? checker(fields) : null
    const checkAnswer =
      service.settings.dev && typeof route.answer !== 'string' ? Compile(route.answer) : null

    // other people's websites reach a service on their visitors' computer: none makes accounts or logs in there
    const ownPagesOnly = (Boolean(body && 'form' in body) && !route.fromElsewhere) || url.startsWith('/dev/')

    const handle = async (request: FastifyRequest, reply: FastifyReply) => {
      const { faults } = service
      if (faults.busy > 0 && !url.startsWith('/dev')) {
        faults.busy--
        throw new Refusal('busy', 'The server is busy. Try again in a moment.')
      }
      const straight = cameStraight(request)
      if (!straight && url.startsWith('/dev/')) throw new Refusal('no_route', 'There is no such call')
      const near = straight && isPrivate(service.settings)
      if (!straight) watchOutside(request)
      if (ownPagesOnly && request.headers['sec-fetch-site'] === 'cross-site')
        throw new Refusal('invalid', 'This sign-in link isn’t complete. Start again from Mirelo.')
      const kind = route.rate ?? 'api'
      const ownHeader = (route.scope || route.plan) && request.headers['x-vuzir-token']
      const token = ownHeader ? String(ownHeader) : bearerOf(request)
      const ip = service.passing.originOf(request.raw)?.ip ?? request.ip
      const byAddress =
        kind === 'page' || kind === 'token' || !token || (route.who === 'anybody' && !route.plan)
      // remembered for a minute, whatever was sent as a token: nobody fills the memory with long ones
      const who = byAddress ? ip : fingerprint(token)
      if (faults.limits) await count(kind, who)
      atOnce(who, reply)
      if (faults.delay > 0) await new Promise((done) => setTimeout(done, faults.delay))

      const caller = route.who === 'anybody' ? null : await callerFor(service, route, token, ip)
      const program = route.plan ? await programOf(service, token, route.plan) : null
      const params = request.params as Record<string, string>
      checkParams(params)
      if (caller && !route.beforeGates) await passGatesTo(service, params, { id: caller.user.id, ip })
      if (route.ofMain) params.key = await peopleKeyOf(service.db, params.key)
      const answer = async () => {
        // judged inside the room's line: rights may have changed while the call waited for its turn
        const access =
          caller && 'key' in params ? await accessFor(service, route, caller, params.key, request) : null
        return run({
          params,
          query: checkQuery ? checkQuery(request.query) : undefined,
          body: checkBody ? checkBody(request.body ?? {}) : undefined,
          bytes: mostBytes === null ? undefined : bytesOf(request, mostBytes),
          caller,
          program,
          access,
          judgeAgain: async () =>
            accessFor(service, route, await callerFor(service, route, token, ip), params.key, request),
          header: (name: string) => String(request.headers[name] ?? ''),
          ip,
          near,
          client: request.headers['user-agent'] ?? '',
          languages: request.headers['accept-language'] ?? '',
        } as unknown as Parameters<typeof run>[0])
      }
      const answered = route.inRoom ? service.line.run(params.key, answer) : answer()
      const result = await answered.catch((error) => {
        throw forCaller(error, caller?.user.id)
      })
      if (checkAnswer && !checkAnswer.Check(result))
        throw new Error(`Not the declared answer: ${JSON.stringify(checkAnswer.Errors(result)[0])}`)
      return send(reply, route, result)
    }
    const handler =
      route.answer === 'page'
        ? (request: FastifyRequest, reply: FastifyReply) =>
            handle(request, reply).catch((error) => sendRefusedPage(service, request, reply, error))
        : handle
    // before its body is read: the process that has the room gets it whole
    const toRoom = async (request: FastifyRequest, reply: FastifyReply) => {
      const { key = '' } = request.params as { key?: string }
      if (isRoomKey(key)) await service.passing.call(request, reply, key)
    }
    const mostHeld = route.json ?? (route.held ? mostBytes : null)
    // before its body is read, too: strangers fill no memory
    const beforeHeld = async (request: FastifyRequest, reply: FastifyReply) => {
      const { user } = await callerFor(service, route, bearerOf(request), request.ip)
      const most = mostHeld ?? 0
      const size = Math.min(Number(request.headers['content-length'] ?? most), most)
      await hold(user.id, route.json ? size * PARSED : size, reply)
    }
    app.route({
      method,
      url,
      exposeHeadRoute: false,
      handler,
      onRequest: [...(route.inRoom || route.atRoom ? [toRoom] : []), ...(mostHeld ? [beforeHeld] : [])],
      ...(route.json && { bodyLimit: route.json }),
      config: { values: route.values },
    })
  }
}

const bearerOf = ({ headers }: FastifyRequest) => /^Bearer (\S+)$/i.exec(headers.authorization ?? '')?.[1]

/** How many times the memory of its text JSON takes once it is read. */
const PARSED = 4

/** Calls of one caller whose answers aren't read yet: each holds memory. */
const AT_ONCE = 64

function callsAtOnce() {
  const open = new Map<string, number>()
  return (who: string, reply: FastifyReply) => {
    const before = open.get(who) ?? 0
    if (before >= AT_ONCE) throw new Refusal('busy', 'The server is busy. Try again in a moment.')
    open.set(who, before + 1)
    reply.raw.once('close', () => {
      const left = (open.get(who) ?? 1) - 1
      if (left > 0) open.set(who, left)
      else open.delete(who)
    })
  }
}

/** What proxies and tunnels add to a call. */
const FORWARDED = [
  'forwarded',
  'x-forwarded-for',
  'x-forwarded-host',
  'x-forwarded-proto',
  'x-real-ip',
  'via',
]

/**
 * Whoever is at this computer may do more on a service with a loopback address. But a proxy in front of it brings the
 * whole world there, and a website's name can lead there too.
 */
const cameStraight = ({ headers }: FastifyRequest): boolean =>
  isOwnAddress(`http://${headers.host}`) && !isForwarded(headers)

const isForwarded = (headers: FastifyRequest['headers']) => FORWARDED.some((name) => name in headers)

const OUTSIDE =
  'Somebody reached this service from outside: there, sign-up takes an invitation. MIRELO_CLOUD_ORIGIN names the address people use, MIRELO_CLOUD_PROXIES that of the proxy.'
const PROXY =
  'A proxy stands before this service. MIRELO_CLOUD_PROXIES names its address: until then, limits take everybody behind it for one person.'

/** Tells who runs the service, once, what the settings lack. */
function outsideWatch({ settings }: Service) {
  let told = false
  return ({ headers }: FastifyRequest) => {
    const lack = isPrivate(settings)
      ? OUTSIDE
      : settings.proxies.length === 0 && isForwarded(headers)
        ? PROXY
        : null
    if (!lack || told) return
    told = true
    settings.say(lack)
  }
}

/** Gives back the declared fields alone, or says which one is at fault. */
function checker(shape: TSchema) {
  const compiled = Compile(shape)
  return (value: unknown) => {
    if (compiled.Check(value) && !(value instanceof Readable)) return compiled.Clean(value)
    const field = isObject(value) ? faultIn(shape, value) : undefined
    throw new Refusal('invalid', field ? `“${field}” isn't right` : 'That call isn’t right', { field })
  }
}

/**
 * The first field that is missing or wrong. Each is looked at until its first error: a list of all that is wrong in a
 * million values takes seconds, in which nobody else is answered.
 */
function faultIn(shape: TSchema, value: Record<string, unknown>): string | undefined {
  const { properties = {}, required = [] } = shape as {
    properties?: Record<string, TSchema>
    required?: string[]
  }
  return (
    required.find((name) => !(name in value)) ??
    Object.keys(properties).find((name) => name in value && !Compile(properties[name]).Check(value[name]))
  )
}

/** Their routes look them up as they are. */
const FREE_NAMES: ReadonlySet<string> = new Set(['email', 'name', 'principal', 'node', 'part'])

function checkParams(params: Record<string, string>) {
  for (const [name, value] of Object.entries(params)) {
    const right =
      name === 'key'
        ? isRoomKey(value)
        : name === 'sha1'
          ? SHA1.test(value)
          : FREE_NAMES.has(name) || isId(value)
    if (!right) throw notFound()
  }
}

function bytesOf(request: FastifyRequest, most: number) {
  const size = Number(request.headers['content-length'] ?? Number.NaN)
  const stream = request.body
  if (!(stream instanceof Readable) || !Number.isInteger(size))
    throw new Refusal('invalid', 'Bytes come as application/octet-stream with their length')
  if (size > most) throw new Refusal('too_large', 'That is too large')
  return { stream, size }
}

async function callerFor(
  service: Service,
  route: Route,
  token: string | undefined,
  ip: string,
): Promise<Caller> {
  if (!token) throw new Refusal('session_ended', 'Log in to do this')
  if (route.scope) return callerOfToken(service, token, route.scope, ip)
  const caller = await callerOf(service, token, ip)
  const forGuests = route.who === 'guest' || (route.who === 'viewer' && !route.account)
  if (caller.guest && !forGuests) throw new Refusal('login_required', 'Log in to do this')
  if (route.who === 'operator' && !caller.operator) throw forbidden()
  return caller
}

async function accessFor(
  service: Service,
  { who, forPlayers, withoutPass }: Route,
  caller: Caller,
  key: string,
  request: FastifyRequest,
): Promise<Access> {
  const pass = request.headers['x-file-pass']
  const ip = service.passing.originOf(request.raw)?.ip ?? request.ip
  const person = { id: caller.user.id, guest: caller.guest, ip }
  const access = await accessOf(service, person, key, typeof pass === 'string' ? pass : undefined)
  if (access.locked && !withoutPass) throw new Refusal('forbidden', 'This file is password protected')
  if (access.rights.prototypeOnly && !forPlayers) throw forbidden()
  const { canEdit, develops } = access.rights
  if (who === 'editor' && !canEdit) throw forbidden()
  if (who === 'developer' && !canEdit && !develops) throw forbidden()
  if (who === 'manager' && !access.rights.canManage) throw forbidden()
  if (who === 'owner' && access.rights.role !== 'owner') throw forbidden()
  return access
}

/** Pages may hold forms that lead out to the application, so `form-action` stays open. */
const PAGE_POLICY = `default-src 'none'; style-src 'unsafe-inline'; script-src '${SCRIPT_HASH}'; img-src data:; base-uri 'none'`
/** What people stored is never run, whatever it is. */
const BYTES_POLICY = "default-src 'none'; sandbox"

/** All that callers learn of a fault of the service. */
export const FAULT = 'Something went wrong here. Try again.'
export const sayFault = ({ settings }: Service, request: FastifyRequest, error: Error) =>
  settings.say(`${request.method} ${request.routeOptions.url ?? ''} failed: ${error.stack ?? error}`)

/** Nothing went wrong: the file is gone, or closed. */
const OF_A_FILE: ReadonlySet<string> = new Set(['gone', 'link_expired', 'not_found'])

/** Who looks at a page reads a page, whatever went wrong. */
function sendRefusedPage(service: Service, request: FastifyRequest, reply: FastifyReply, error: Error) {
  const refusal = refusalFrom(error)
  if (!refusal) sayFault(service, request, error)
  const languages = request.headers['accept-language'] ?? ''
  const answer = (title: string, text: string) =>
    sendPage(reply, { html: notice(languages, title, text), status: refusal?.status ?? 500 })
  if (refusal && OF_A_FILE.has(refusal.code))
    return answer(refusal.message, 'Ask whoever shared it with you.')
  // browsers hold people to what a form takes, so a field at fault is an address that was cut short
  const sentence = refusal?.detail.field
    ? 'This link isn’t complete. Start again from Mirelo.'
    : (refusal?.message ?? FAULT)
  return answer('That didn’t work', sentence)
}

export function sendPage(reply: FastifyReply, page: PageAnswer) {
  reply.header('cache-control', 'no-store')
  if ('redirect' in page) return reply.redirect(page.redirect, 303)
  reply.headers({
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': `${PAGE_POLICY}; frame-ancestors ${page.framed ? '*' : "'none'"}`,
  })
  return reply.code(page.status ?? 200).send(page.html)
}

function send(reply: FastifyReply, route: Route, result: unknown) {
  if (route.answer === 'page') return sendPage(reply, result as PageAnswer)
  if (route.answer === 'bytes') {
    const { bytes, size, headers } = result as BytesAnswer
    reply.headers({
      'content-type': 'application/octet-stream',
      ...(size !== null && { 'content-length': size }),
      'content-security-policy': BYTES_POLICY,
      'content-disposition': 'attachment',
      ...headers,
    })
    if (!(bytes instanceof Readable) || size === null) return reply.send(bytes)
    // a damaged object breaks off: with bytes missing, its reader would wait for ever
    const whole = Readable.from(counted(size)(bytes), { objectMode: false })
    // whoever hangs up before its first byte leaves no open file behind
    whole.once('close', () => bytes.destroy())
    return reply.send(whole)
  }
  return reply.send(result)
}
