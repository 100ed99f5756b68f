/*
 * Sends HTTP requests on behalf of plugins and limits where they can go. `fetchForPlugin` first
 * reduces the plugin's untyped options to a permitted method, headers and body. Then it handles
 * one hop at a time: it checks the URL against the allowed domains, lets `chooseConnection` pick
 * an address or the proxy, and sends the request. A redirect goes through the same checks again
 * before anything is sent to its target. The final answer is returned with its body read in full,
 * up to a size limit.
 */
import { proxyFor } from '../../shared/cloud/proxies.ts'
import {
  isHostNamedExplicitly,
  isUrlAllowed,
  urlNotAllowedMessage,
} from '../../shared/plugins/allowed-domains.ts'
import type { FetchAnswer } from '../../shared/plugins/plugin-calls.ts'
import {
  type Address,
  fetchFromAddress,
  fetchThroughProxy,
  isInOwnNetwork,
  type Resolver,
  resolveAllowedAddress,
  systemResolver,
} from '../guarded-request.ts'
import { readBodyWithLimit } from '../read-body.ts'

const METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS']
/** Request headers that browsers don't allow pages to set. */
const FORBIDDEN_HEADERS = new Set(
  `accept-charset accept-encoding access-control-request-headers access-control-request-method
  access-control-request-private-network connection content-length cookie cookie2 date dnt expect host keep-alive
  origin referer set-cookie te trailer transfer-encoding upgrade via`.split(/\s+/),
)
const MAX_BYTES = 20 * 1024 * 1024
const TIMEOUT_MS = 60_000
const MAX_REDIRECTS = 10

const tooLarge = () => new Error('fetch: the response is larger than 20 MB')

interface Request {
  method: string
  headers: Headers
  body?: string | Uint8Array
}

/**
 * Turns the plugin's options into a request. Unsuitable headers are skipped silently, while a
 * method or body that isn't permitted throws, before any connection is made.
 */
function parseFetchInit(init: unknown): Request {
  const given = (typeof init === 'object' && init !== null ? init : {}) as Record<string, unknown>
  const method = (typeof given.method === 'string' ? given.method : 'GET').toUpperCase()
  if (!METHODS.includes(method)) throw new Error(`fetch: the method ${method.slice(0, 20)} isn't allowed`)
  const headers = new Headers()
  const named =
    typeof given.headers === 'object' && given.headers !== null ? Object.entries(given.headers) : []
  // Headers after the first 100 are ignored.
  for (const [name, value] of named.slice(0, 100)) {
    const lower = name.toLowerCase()
    if (typeof value !== 'string' || name.length > 256 || value.length > 8192) continue
    // Names are compared in lower case because header names aren't case-sensitive. Browsers also
    // reserve all names that start with "sec-" or "proxy-".
    if (FORBIDDEN_HEADERS.has(lower) || /^(sec|proxy)-/.test(lower)) continue
    try {
      headers.set(name, value)
    } catch {
      // skip a header whose name or value is invalid
    }
  }
  const body = typeof given.body === 'string' || given.body instanceof Uint8Array ? given.body : undefined
  if (body === undefined) return { method, headers }
  if (method === 'GET' || method === 'HEAD') throw new Error('fetch: a GET or HEAD request has no body')
  // Text is measured in UTF-8 bytes, not characters: "é" counts as 2.
  if (Buffer.byteLength(body) > MAX_BYTES) throw new Error('fetch: the body is larger than 20 MB')
  return { method, headers, body }
}

export interface FetchOptions {
  /** Port of the application's own server, which plugins can't access */
  ownPort: number
  timeoutMs?: number
  maxBytes?: number
  resolver?: Resolver
  /** Returns the proxy for requests to a URL, or null if there is none */
  proxy?: (url: URL) => URL | null
}

/**
 * Sends a network request for a plugin. The plugin's allowed domains must include the requested URL and every URL that
 * it redirects to.
 */
export async function fetchForPlugin(
  allowedDomains: readonly string[],
  requestedUrl: unknown,
  init: unknown,
  options: FetchOptions,
): Promise<FetchAnswer> {
  if (typeof requestedUrl !== 'string' || requestedUrl.length > 8192) throw new Error('fetch: not a URL')
  if (!URL.canParse(requestedUrl)) throw new Error(`fetch: "${requestedUrl.slice(0, 200)}" isn't a URL`)
  const request = parseFetchInit(init)
  // One signal serves all hops, so a chain of redirects shares a single time limit instead of
  // getting a new one for each request.
  const signal = AbortSignal.timeout(options.timeoutMs ?? TIMEOUT_MS)
  const failed = (error: unknown) => {
    // An aborted request can fail with various errors, so the signal decides whether to report a
    // timeout.
    if (signal.aborted) return new Error('fetch: the request timed out')
    return new Error(`fetch: ${error instanceof Error ? error.message : String(error)}`)
  }
  let url = new URL(requestedUrl)
  // `hop` counts the redirects followed so far. With a limit of 10, up to 11 requests are sent,
  // and a redirect in the eleventh answer is an error.
  for (let hop = 0; ; hop++) {
    if (!/^https?:$/.test(url.protocol) || !isUrlAllowed(allowedDomains, url.href))
      throw new Error(urlNotAllowedMessage(url.href))
    const pinned = await chooseConnection(url, allowedDomains, options).catch((error) => {
      throw failed(error)
    })
    if (pinned === 'refused') throw new Error(urlNotAllowedMessage(url.href))
    const { method, headers, body } = request
    // Built anew for each hop, because a redirect may have changed the method, body or headers.
    const sent = { method, headers: Object.fromEntries(headers), body, signal }
    const asked = pinned === 'proxy' ? fetchThroughProxy(url, sent) : fetchFromAddress(url, sent, pinned)
    const response = await asked.catch((error) => {
      throw failed(error)
    })
    const { status } = response
    const location = response.headers.get('location')
    if (status >= 300 && status < 400 && location) {
      // The body of a redirect is never read, so cancel it to release the connection.
      await response.body?.cancel()
      if (hop === MAX_REDIRECTS) throw new Error('fetch: too many redirects')
      if (!URL.canParse(location, url)) throw new Error('fetch: a redirect to no address')
      const next = new URL(location, url)
      // As in browsers, a 303 turns every method except HEAD into GET, and a 301 or 302 does so
      // only for POST. A PUT answered with 302, or a POST answered with 307, is repeated with its
      // method and body.
      if (status === 303 || (status <= 302 && method === 'POST')) {
        if (method !== 'HEAD') request.method = 'GET'
        delete request.body
        headers.delete('content-type')
      }
      // Credentials meant for one origin mustn't reach another. A different scheme or port is also
      // a different origin. Once deleted, the header stays away, even if a later redirect leads
      // back.
      if (next.origin !== url.origin) headers.delete('authorization')
      url = next
      continue
    }
    const answered = [...response.headers].filter(([name]) => name !== 'set-cookie')
    const bytes =
      method === 'HEAD'
        ? new Uint8Array()
        : await readBodyWithLimit(response, options.maxBytes ?? MAX_BYTES, tooLarge).catch((error) => {
            // Only a timeout is reworded here. Other errors, such as the one for a response that
            // is too large, pass through unchanged.
            throw signal.aborted ? failed(error) : error
          })
    return { status, statusText: response.statusText, headers: Object.fromEntries(answered), body: bytes }
  }
}

/**
 * Decides how to connect to a host: returns its IP address, 'proxy', or 'refused'. A host in the user's local network
 * is allowed only if the manifest lists its local name or IP address. Neither "*" nor a public host name that resolves
 * to a local address is enough.
 */
async function chooseConnection(
  url: URL,
  allowedDomains: readonly string[],
  { ownPort, resolver = systemResolver, proxy = proxyFor }: FetchOptions,
): Promise<Address | 'refused' | 'proxy'> {
  const { hostname, port } = url
  const found = await resolveAllowedAddress(hostname, resolver, true)
  // Without a local answer for the name, the proxy may still be able to reach the host. Names in
  // the user's own network are never sent to it.
  if (!found && proxy(url) && !isInOwnNetwork(hostname)) return 'proxy'
  if (!found) throw new Error(`${hostname} wasn't found`)
  // This comes before the manifest is consulted, so no entry in the allowed domains can open the
  // application's own server.
  const ours = Number(port) === ownPort && isInOwnNetwork(found.address)
  if (ours) return 'refused'
  // If the host is itself local, its own entry is enough. If a public name leads to a local
  // address, both must be listed.
  const named = isInOwnNetwork(hostname)
    ? isHostNamedExplicitly(allowedDomains, url.href)
    : allowsLocalAddress(allowedDomains, url, found)
  // Without such an entry, look the host up again with local addresses excluded. If no other
  // address is left, the request is refused.
  const place = named ? found : await resolveAllowedAddress(hostname, resolver, false)
  if (!place) return 'refused'
  // A local address is contacted directly, even if a proxy is set for the URL.
  return !isInOwnNetwork(place.address) && proxy(url) ? 'proxy' : place
}

function allowsLocalAddress(
  allowedDomains: readonly string[],
  url: URL,
  { address, family }: Address,
): boolean {
  const direct = new URL(url)
  // An IPv6 address needs square brackets in a URL, as in [::1].
  direct.hostname = family === 6 ? `[${address}]` : address
  return isHostNamedExplicitly(allowedDomains, url.href) && isHostNamedExplicitly(allowedDomains, direct.href)
}
