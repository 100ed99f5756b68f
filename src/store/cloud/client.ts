import { isHtmlResponse, parseResponseBody } from '../../shared/cloud/responses.ts'
import { INBOX_PATH } from '../../shared/cloud/room.ts'
import type { Answer, Body, Params, Query, RouteName } from '../../shared/cloud/routes.ts'
import { getLocale, t } from '../../shared/i18n/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { BreakableRequest } from './breakable-request.ts'
import { closesFile, errorFromResponse } from './refusals.ts'
import {
  type Delays,
  fetchWithRetry,
  isAbortError,
  isErrorPage,
  parseJsonObject,
  READ_RETRY_DELAYS,
  type Sleep,
} from './retry.ts'
import { createProgressBody, readWithProgress } from './transfers/report-progress.ts'

/** The account that is signed in, and the URL of its cloud service. */
export interface CloudSession {
  server: string
  token: string
  /**
   * The account's id, saved since the login. It is needed to open the user's files while the service can't be reached.
   */
  userId?: string
  isGuest?: true
}

/** Why the service ended a session. `logged_out` means that the user logged out on another device. */
export type SessionEnd = 'idle_timeout' | 'account_deleted' | 'logged_out' | 'expired'
const ENDS: readonly unknown[] = ['idle_timeout', 'account_deleted', 'logged_out'] satisfies SessionEnd[]

/**
 * Describes that an organisation's rules deny access. This concerns the file `roomKey`, or everything in the
 * organisation if `roomKey` is missing.
 */
export interface AccessRefusal {
  code: string
  gate?: unknown
  roomKey?: string
}

/** Makes an option of `Sent` required, optional or absent, depending on what the route declares. */
type OptionOf<Name extends string, T> = unknown extends T
  ? {}
  : [T] extends [undefined]
    ? {}
    : {} extends T
      ? { [N in Name]?: T }
      : { [N in Name]: T }

export type Sent<R extends RouteName> = OptionOf<'params', Params<R>> &
  OptionOf<'query', Query<R>> &
  OptionOf<'body', Body<R>> & {
    /** The request body of routes that take binary data. */
    bytes?: Uint8Array
    signal?: AbortSignal
    /** Called with the number of bytes sent so far. */
    onSent?(bytes: number): void
  }

interface AnyRequest {
  params?: Record<string, string>
  query?: Record<string, string | undefined>
  body?: unknown
  bytes?: Uint8Array
  signal?: AbortSignal
  onSent?(bytes: number): void
}

export interface CloudClientParts {
  log: Log
  /** Called when the service has ended the session. The client is already signed out then. */
  onEnded(reason: SessionEnd): void
  onClosed?(closed: AccessRefusal): void
  /** Called when the service can be reached again, after the first successful request. */
  onBack?(): void
  fetch?: typeof fetch
  /**
   * Whether `fetch` can send a body as a stream, which is needed to report progress. Not every browser can: `onSent` is
   * then called only once, at the end.
   */
  streams?: boolean
  readDelays?: Delays
  sleep?: Sleep
}

/**
 * Time in ms after which the first attempt of a read request is given up and repeated. A connection that broke while
 * the device slept would never respond.
 */
const FIRST_ATTEMPT_TIMEOUT = 10_000

/**
 * Sends all requests to the cloud service. It adds the session's token and turns error responses into `StoreError`s.
 */
export class CloudClient {
  #session: CloudSession | null = null
  #isServiceUnreachable = false
  /** The requests in progress, so that `abortRequests` can abort them. */
  readonly #activeRequests = new Set<BreakableRequest>()
  /**
   * Tokens that open files whose link has a password, by the file's key at the service. They are stored only in memory
   * and in a browser's tab, so after a restart the user has to enter the password again.
   */
  readonly passes = new Map<string, string>()
  /** Called when `passes` has got a new token. */
  onPassAdded = () => {}
  /**
   * The guest session that the user had before logging in. Its `passes` are exchanged for passes of the account, so
   * that the user needn't enter passwords again.
   */
  formerGuest: { token: string; passes: Readonly<Record<string, string>> } | null = null

  constructor(private readonly parts: CloudClientParts) {}

  get session(): CloudSession | null {
    return this.#session
  }

  /**
   * Switches to another session, or signs out with null. Late responses to the old session's requests have no effect on
   * the new one.
   */
  setSession(session: CloudSession | null): void {
    this.#session = session
  }

  /**
   * Aborts all requests in progress, because the device has changed its network. Reads are repeated, and other requests
   * fail as if there were no connection.
   */
  abortRequests(): void {
    for (const way of this.#activeRequests) way.abort()
  }

  async #runAbortable<T>(call: (way: BreakableRequest) => Promise<T>): Promise<T> {
    const way = new BreakableRequest()
    this.#activeRequests.add(way)
    try {
      return await call(way)
    } finally {
      this.#activeRequests.delete(way)
    }
  }

  /** Sends a request and returns the JSON body of the response. */
  call<R extends RouteName>(route: R, sent: Sent<R>): Promise<Answer<R>> {
    return this.#runAbortable(async (way) => {
      const answer = await this.#ask(way, route, sent)
      return ((await parseResponseBody(answer).catch(throwAbortOrUnreachable)) ?? {}) as Answer<R>
    })
  }

  /** Sends a request and returns the binary body of the response, with its headers. */
  bytes<R extends RouteName>(
    route: R,
    sent: Sent<R>,
    /** Called with the number of bytes received so far. `total` is null if the service doesn't state it. */
    onReceived: (bytes: number, total: number | null) => void = () => {},
  ): Promise<{ bytes: Uint8Array; headers: Headers }> {
    return this.#runAbortable(async (way) => {
      const answer = await this.#ask(way, route, sent)
      const total = Number(answer.headers.get('content-length')) || null
      const bytes = await readWithProgress(answer, (received) => onReceived(received, total)).catch(
        throwAbortOrUnreachable,
      )
      return { bytes, headers: answer.headers }
    })
  }

  /** Sends a request and returns the response without reading its body. Throws if the service refuses the request. */
  ask<R extends RouteName>(route: R, sent: Sent<R>): Promise<Response> {
    return this.#runAbortable((way) => this.#ask(way, route, sent))
  }

  async #ask<R extends RouteName>(way: BreakableRequest, route: R, sent: Sent<R>): Promise<Response> {
    const session = this.#session
    if (!session) throw new StoreError('offline', t('Log in to share files'))
    const [method, pattern] = route.split(' ') as [string, string]
    const { params = {}, query, body, bytes, signal, onSent } = sent as AnyRequest
    const address = new URL(fillPath(pattern, params), session.server)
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
        ? { body: createProgressBody(bytes, onSent), duplex: 'half' }
        : {
            body: (bytes as BodyInit | undefined) ?? (body === undefined ? undefined : JSON.stringify(body)),
          }),
      headers: {
        authorization: `Bearer ${session.token}`,
        // the service writes its error messages and emails in this language
        'accept-language': getLocale(),
        ...(pass && { 'x-file-pass': pass }),
        ...(type && { 'content-type': type }),
        ...(isCounted && { 'content-length': String(bytes.length) }),
      },
    }
    // only the first attempt has a time limit, since a slow service or network may need longer for every response
    const send = (isTrial: boolean) =>
      way.send(fetchThrough, address, request, isTrial ? FIRST_ATTEMPT_TIMEOUT : undefined)
    const answer = await fetchWithRetry(method, readDelays, send, sleep).catch((error) => {
      this.#isServiceUnreachable ||= !isAbortError(error)
      return throwAbortOrUnreachable(error)
    })
    if (answer.ok) {
      if (isHtmlResponse(answer)) throw unreachableError()
      if (bytes && !isCounted) onSent?.(bytes.length)
      if (this.#isServiceUnreachable) {
        this.#isServiceUnreachable = false
        this.parts.onBack?.()
      }
      return answer
    }
    const text = await answer
      .clone()
      .text()
      .catch(() => '')
    if (session === this.#session && !isErrorPage(text))
      this.#handleRefusal(answer.status, parseJsonObject(text) ?? {}, roomKey)
    throw await errorFromResponse(answer)
  }

  /**
   * Handles refusals that concern more than one request: the service ended the session, or an organisation's rules
   * closed a file.
   */
  #handleRefusal(status: number, { code, gate }: Record<string, unknown>, roomKey: string | undefined) {
    if (status === 401 && code !== 'login_required') {
      const reason = ENDS.includes(code) ? (code as SessionEnd) : 'expired'
      this.#session = null
      this.parts.log('warn', `the server ended the session: ${reason}`)
      this.parts.onEnded(reason)
    } else if ((status === 403 || status === 503) && closesFile(code))
      this.parts.onClosed?.({ code: code as string, gate, roomKey })
  }

  /**
   * Returns the URL of the WebSocket for editing a shared file together, or null if no user is signed in. The URL
   * contains secrets: never log it.
   */
  roomSocketUrl(roomKey: string): string | null {
    const address = this.#socketUrl(fillPath('/files/:key/ws', { key: roomKey }))
    const pass = this.passes.get(roomKey)
    if (pass) address?.searchParams.set('pass', pass)
    return address && String(address)
  }

  /**
   * Returns the URL of the WebSocket that delivers the account's notifications. It contains the session's token: never
   * log it.
   */
  inboxSocketUrl(): string | null {
    const address = this.#socketUrl(INBOX_PATH)
    return address && String(address)
  }

  #socketUrl(path: string): URL | null {
    if (!this.#session) return null
    const address = new URL(path, this.#session.server)
    address.protocol = address.protocol === 'https:' ? 'wss:' : 'ws:'
    address.searchParams.set('token', this.#session.token)
    return address
  }
}

function throwAbortOrUnreachable(error: unknown): never {
  // if the caller aborted the request or its time limit passed, the connection isn't to blame
  if (isAbortError(error)) throw error
  throw unreachableError()
}

export const unreachableError = () =>
  new StoreError('offline', t("Couldn't reach the server. Check your connection and try again."))

/**
 * Inserts parameters into a route's path. They may come from a link that a stranger has sent. They must not be able to
 * change the route, because the request contains the user's token.
 */
function fillPath(pattern: string, params: Record<string, string>): string {
  return pattern.replace(/:(\w+)/g, (_, name: string) => {
    const value = params[name]
    if (!value || value === '.' || value === '..')
      throw new StoreError('invalid', t('This link is not valid'))
    return encodeURIComponent(value)
  })
}
