import { proxyFor } from '../../shared/cloud/proxies.ts'
import {
  type Address,
  fetchFromAddress,
  fetchThroughProxy,
  type GuardedRequest,
  isInOwnNetwork,
  mayUseProxy,
  type Resolver,
  resolveAllowedAddress,
  systemResolver,
} from '../guarded-request.ts'
import { decodePage, parseTitle, readUntilTitle } from './parse-title.ts'

const LINK_TITLE_TIMEOUT_MS = 5000
const LINK_TITLE_MAX_BYTES = 512 * 1024
const MAX_REDIRECTS = 5
const MAX_URL_LENGTH = 2048
const ACCEPT = 'text/html,application/xhtml+xml;q=0.9,*/*;q=0.1'

export interface LinkTitleOptions {
  schemes?: readonly string[]
  resolver?: Resolver
  /** Allows requests to this device, for tests with their own server */
  allowLocal?: boolean
  timeoutMs?: number
  /** Returns the proxy for requests to a URL, or null if there is none */
  proxy?: (url: URL) => URL | null
  /** Replaces the function that sends the request */
  fetcher?: (url: URL, request: GuardedRequest) => Promise<Response>
}

/**
 * Returns the title of a web page, which can then be shown instead of its URL. Never sends requests to this device or
 * its local network.
 */
export async function fetchLinkTitle(
  url: unknown,
  options: LinkTitleOptions = {},
): Promise<{ title: string | null }> {
  if (typeof url !== 'string' || url.length > MAX_URL_LENGTH) return { title: null }
  try {
    return { title: await fetchTitle(url, options) }
  } catch {
    return { title: null }
  }
}

async function fetchTitle(url: string, options: LinkTitleOptions): Promise<string | null> {
  const { schemes = ['https:'], resolver, allowLocal = false, fetcher, proxy = proxyFor } = options
  const signal = AbortSignal.timeout(options.timeoutMs ?? LINK_TITLE_TIMEOUT_MS)
  const request = { headers: { accept: ACCEPT }, signal }
  let at = new URL(url)
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    if (!schemes.includes(at.protocol) || at.username || at.password) return null
    if (!allowLocal && isInOwnNetwork(at.hostname)) return null
    let response: Response
    if (!fetcher && proxy(at)) {
      if (!(await mayUseProxy(at.hostname, resolver ?? systemResolver))) return null
      response = await fetchThroughProxy(at, request)
    } else {
      let pinned: Address | null = null
      if (!fetcher || resolver) {
        pinned = await resolveAllowedAddress(at.hostname, resolver ?? systemResolver, allowLocal)
        if (!pinned) return null
      }
      response = fetcher ? await fetcher(at, request) : await fetchFromAddress(at, request, pinned!)
    }
    const location = response.headers.get('location')
    if (response.status >= 300 && response.status < 400 && location) {
      await response.body?.cancel()
      at = new URL(location, at)
      continue
    }
    const type = response.headers.get('content-type') ?? ''
    if (response.ok && /text\/html|application\/xhtml\+xml/i.test(type))
      return parseTitle(decodePage(await readUntilTitle(response, LINK_TITLE_MAX_BYTES), type))
    await response.body?.cancel()
    return null
  }
  return null
}
