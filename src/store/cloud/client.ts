import { isPage, saidIn } from '../../shared/cloud/answers.ts'
import { INBOX_PATH } from '../../shared/cloud/room.ts'
import type { Answer, Body, Params, Query, RouteName } from '../../shared/cloud/routes.ts'
import { getLocale, t } from '../../shared/i18n/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { closesFile, errorOf } from './refusals.ts'
import {
  asObject,
  type Delays,
  fetchWithRetry,
  isAbort,
  isErrorPage,
  READ_RETRY_DELAYS,
  type Sleep,
} from './retry.ts'
import { countedBody, readCounting } from './transfers/counting.ts'
import { Way } from './way.ts'

/** Who is signed in, and where. */
export interface CloudSession {
  server: string
  token: string
  /** Whoever signed in knows it: so it is known offline too. */
  userId?: string
  isGuest?: true
}

/** `logged_out`: by its person, elsewhere. */
export type SessionEnd = 'idle_timeout' | 'account_deleted' | 'logged_out' | 'expired'
const ENDS: readonly unknown[] = ['idle_timeout', 'account_deleted', 'logged_out'] satisfies SessionEnd[]

/** An organisation's rules put a file, or all of it, out of reach. */
export interface Closed {
  code: string
  gate?: unknown
  roomKey?: string
}

/** Asked for only where the route needs it. */
type Given<Name extends string, T> = unknown extends T
  ? {}
  : [T] extends [undefined]
    ? {}
    : {} extends T
      ? { [N in Name]?: T }
      : { [N in Name]: T }

export type Sent<R extends RouteName> = Given<'params', Params<R>> &
  Given<'query', Query<R>> &
  Given<'body', Body<R>> & {
    /** For the routes that take bytes. */
    bytes?: Uint8Array
    signal?: AbortSignal
    /** How many of the bytes went out so far. */
    onSent?(bytes: number): void
  }

interface Loose {
  params?: Record<string, string>
  query?: Record<string, string | undefined>
  body?: unknown
  bytes?: Uint8Array
  signal?: AbortSignal
  onSent?(bytes: number): void
}

export interface CloudClientParts {
  log: Log
  /** The service ended the session: the client is signed out already. */
  onEnded(reason: SessionEnd): void
  onClosed?(closed: Closed): void
  /** The service answers again after it was out of reach. */
  onBack?(): void
  fetch?: typeof fetch
  /** Whether `fetch` sends bodies piece by piece. In a page it may not: then `onSent` hears of the whole at the end. */
  streams?: boolean
  readDelays?: Delays
  sleep?: Sleep
}

/** ms until a read is sent again: over a connection that died while the computer slept no answer ever comes. */
const PATIENCE = 10_000

/** Every call to the cloud service goes through here: it adds who asks, and makes errors of refusals. */
export class CloudClient {
  #session: CloudSession | null = null
  #isAway = false
  /** Those of the calls that go on. */
  readonly #ways = new Set<Way>()
  /**
   * What opens files whose links have a password, by room key. Kept nowhere else but in a browser's tab: after a restart
   * they're asked for.
   */
  readonly passes = new Map<string, string>()
  /** Hears that somebody gave another password. */
  onPass = () => {}
  /** What the guest had who logged in since: it is changed for passes of the account's own. */
  guest: { token: string; passes: Readonly<Record<string, string>> } | null = null

  constructor(private readonly parts: CloudClientParts) {}

  get session(): CloudSession | null {
    return this.#session
  }

  /** Answers that are still on their way to an earlier session change nothing any more. */
  use(session: CloudSession | null): void {
    this.#session = session
  }

  /** The network that everything went over is gone. Reads are sent again, the rest fails as without a connection. */
  renew(): void {
    for (const way of this.#ways) way.break()
  }

  async #along<T>(call: (way: Way) => Promise<T>): Promise<T> {
    const way = new Way()
    this.#ways.add(way)
    try {
      return await call(way)
    } finally {
      this.#ways.delete(way)
    }
  }

  /** The JSON that a route answers. */
  call<R extends RouteName>(route: R, sent: Sent<R>): Promise<Answer<R>> {
    return this.#along(async (way) => {
      const answer = await this.#ask(way, route, sent)
      return ((await saidIn(answer).catch(fail)) ?? {}) as Answer<R>
    })
  }

  bytes<R extends RouteName>(
    route: R,
    sent: Sent<R>,
    /** `total` is null where the service doesn't say it. */
    onReceived: (bytes: number, total: number | null) => void = () => {},
  ): Promise<{ bytes: Uint8Array; headers: Headers }> {
    return this.#along(async (way) => {
      const answer = await this.#ask(way, route, sent)
      const total = Number(answer.headers.get('content-length')) || null
      const bytes = await readCounting(answer, (received) => onReceived(received, total)).catch(fail)
      return { bytes, headers: answer.headers }
    })
  }

  /** The answer with its body unread. Fails for every refusal. */
  ask<R extends RouteName>(route: R, sent: Sent<R>): Promise<Response> {
    return this.#along((way) => this.#ask(way, route, sent))
  }

  async #ask<R extends RouteName>(way: Way, route: R, sent: Sent<R>): Promise<Response> {
    const session = this.#session
    if (!session) throw new StoreError('offline', t('Log in to share files'))
    const [method, pattern] = route.split(' ') as [string, string]
    const { params = {}, query, body, bytes, signal, onSent } = sent as Loose
    const address = new URL(pathOf(pattern, params), session.server)
    for (const [name, value] of Object.entries(query ?? {}))
      if (value !== undefined) address.searchParams.set(name, value)
    const roomKey = /^\/(files|branches)\/:key/.test(pattern) ? params.key : undefined
    const pass = roomKey && this.passes.get(roomKey)
    const type = bytes ? 'application/octet-stream' : body !== undefined && 'application/json'
    const { fetch: fetchThrough = fetch, streams = false, readDelays = READ_RETRY_DELAYS, sleep } = this.parts
    const isCounted = bytes !== undefined && onSent !== undefined && streams
    const request: RequestInit & { duplex?: 'half' } = {
      method,
      signal,
      ...(isCounted
        ? { body: countedBody(bytes, onSent), duplex: 'half' }
        : {
            body: (bytes as BodyInit | undefined) ?? (body === undefined ? undefined : JSON.stringify(body)),
          }),
      headers: {
        authorization: `Bearer ${session.token}`,
        // letters are written in it
        'accept-language': getLocale(),
        ...(pass && { 'x-file-pass': pass }),
        ...(type && { 'content-type': type }),
        ...(isCounted && { 'content-length': String(bytes.length) }),
      },
    }
    // once: a slow service or network may need longer for each answer
    const send = (isTrial: boolean) =>
      way.send(fetchThrough, address, request, isTrial ? PATIENCE : undefined)
    const answer = await fetchWithRetry(method, readDelays, send, sleep).catch((error) => {
      this.#isAway ||= !isAbort(error)
      return fail(error)
    })
    if (answer.ok) {
      if (isPage(answer)) throw unreachable()
      if (bytes && !isCounted) onSent?.(bytes.length)
      if (this.#isAway) {
        this.#isAway = false
        this.parts.onBack?.()
      }
      return answer
    }
    const text = await answer
      .clone()
      .text()
      .catch(() => '')
    if (session === this.#session && !isErrorPage(text))
      this.#heed(answer.status, asObject(text) ?? {}, roomKey)
    throw await errorOf(answer)
  }

  /** A refusal that is about more than this call. */
  #heed(status: number, { code, gate }: Record<string, unknown>, roomKey: string | undefined) {
    if (status === 401 && code !== 'login_required') {
      const reason = ENDS.includes(code) ? (code as SessionEnd) : 'expired'
      this.#session = null
      this.parts.log('warn', `the server ended the session: ${reason}`)
      this.parts.onEnded(reason)
    } else if ((status === 403 || status === 503) && closesFile(code))
      this.parts.onClosed?.({ code: code as string, gate, roomKey })
  }

  /** Where a file's room is; null while nobody is signed in. It holds secrets: never log it. */
  roomAddress(roomKey: string): string | null {
    const address = this.#socketAddress(pathOf('/files/:key/ws', { key: roomKey }))
    const pass = this.passes.get(roomKey)
    if (pass) address?.searchParams.set('pass', pass)
    return address && String(address)
  }

  /** Where the account hears what is new. Never log it either. */
  inboxAddress(): string | null {
    const address = this.#socketAddress(INBOX_PATH)
    return address && String(address)
  }

  #socketAddress(path: string): URL | null {
    if (!this.#session) return null
    const address = new URL(path, this.#session.server)
    address.protocol = address.protocol === 'https:' ? 'wss:' : 'ws:'
    address.searchParams.set('token', this.#session.token)
    return address
  }
}

function fail(error: unknown): never {
  // who gave up knows why
  if (isAbort(error)) throw error
  throw unreachable()
}

export const unreachable = () =>
  new StoreError('offline', t("Couldn't reach the server. Check your connection and try again."))

/** Values come out of links that strangers send: none may lead to another path, which would get the token. */
function pathOf(pattern: string, params: Record<string, string>): string {
  return pattern.replace(/:(\w+)/g, (_, name: string) => {
    const value = params[name]
    if (!value || value === '.' || value === '..')
      throw new StoreError('invalid', t('This link is not valid'))
    return encodeURIComponent(value)
  })
}
