import { lookup } from 'node:dns/promises'
import * as http from 'node:http'
import * as https from 'node:https'
import { isIP } from 'node:net'
import { Readable } from 'node:stream'
import { isLocalHost } from '../../shared/cloud/addresses.ts'
import { proxyFor } from '../../shared/cloud/proxies.ts'
import { decode, readHead, titleOf } from './title.ts'

const LINK_TITLE_TIMEOUT_MS = 5000
const LINK_TITLE_MAX_BYTES = 512 * 1024
const MAX_REDIRECTS = 5
const MOST_CHARACTERS = 2048
const ACCEPT = 'text/html,application/xhtml+xml;q=0.9,*/*;q=0.1'

export interface Address {
  address: string
  family: number
}
export type Resolver = (host: string) => Promise<Address[]>
export interface Request {
  headers: Record<string, string>
  signal: AbortSignal
  method?: string
  body?: string | Uint8Array
}
export interface LinkTitleOptions {
  schemes?: readonly string[]
  resolver?: Resolver
  /** Only for tests against a server of their own. */
  allowLocal?: boolean
  timeoutMs?: number
  /** The proxy that leads to an address. */
  proxy?: (url: URL) => URL | null
  /** In place of the request to the address that passed. */
  fetcher?: (url: URL, request: Request) => Promise<Response>
}

export const systemResolver: Resolver = (host) => lookup(host, { all: true })

/** The address to connect to. None when any of a name's addresses is local: the next look-up might give that one. */
export async function checkedAddress(
  hostname: string,
  resolver: Resolver,
  allowLocal: boolean,
): Promise<Address | null> {
  const host = hostname.replace(/^\[|\]$/g, '')
  if (!allowLocal && isLocalHost(host)) return null
  const family = isIP(host)
  if (family) return { address: host, family }
  const addresses = await resolver(host).catch(() => [])
  return allowLocal || !addresses.some(({ address }) => isLocalHost(address)) ? (addresses[0] ?? null) : null
}

/** Connects to the address that was tested, whatever the name means by now. */
export function pinnedFetch(url: URL, asked: Request, pinned: Address): Promise<Response> {
  const { headers, signal, method, body: sentBody } = asked
  const { request } = url.protocol === 'https:' ? https : http
  return new Promise((resolve, reject) => {
    const sent = request(
      url,
      {
        method,
        headers,
        signal,
        agent: false,
        lookup: (_, options, answer) =>
          options.all ? answer(null, [pinned]) : answer(null, pinned.address, pinned.family),
      },
      (incoming) => {
        const { statusCode = 502 } = incoming
        // some servers answer with numbers of their own, which a response refuses
        const status = statusCode <= 599 ? statusCode : 502
        const bare = status === 204 || status === 205 || (status >= 300 && status < 400)
        const copied = Object.entries(incoming.headers).map(([name, value]) => [name, String(value)])
        if (bare) incoming.resume()
        const body = bare ? null : (Readable.toWeb(incoming) as ReadableStream<Uint8Array>)
        const statusText = incoming.statusMessage ?? ''
        try {
          resolve(new Response(body, { status, statusText, headers: Object.fromEntries(copied) }))
        } catch (error) {
          // a server may send what no response can hold; thrown in this event, nobody would hear of it
          incoming.destroy()
          reject(error)
        }
      },
    )
    sent.on('error', reject)
    sent.end(sentBody)
  })
}

/**
 * Asks through the proxy that all requests of this process take. It looks names up itself: where it is the only way out,
 * this computer often can't.
 */
export const proxiedFetch = (url: URL, { headers, ...request }: Request): Promise<Response> =>
  fetch(url, {
    ...request,
    // the body comes as it was sent, like that of a direct request
    headers: { 'accept-encoding': 'identity', ...headers },
    redirect: 'manual',
  } as RequestInit)

/** Whether a proxy may be asked for a host: none that is known here to lie on this machine or in its own network. */
export async function isOutside(hostname: string, resolver: Resolver): Promise<boolean> {
  const host = hostname.replace(/^\[|\]$/g, '')
  if (isLocalHost(host)) return false
  if (isIP(host)) return true
  const addresses = await resolver(host).catch(() => [])
  return !addresses.some(({ address }) => isLocalHost(address))
}

/** What a page calls itself, for a link to it. Nothing is asked of this machine or its own network. */
export async function linkTitle(
  url: unknown,
  options: LinkTitleOptions = {},
): Promise<{ title: string | null }> {
  if (typeof url !== 'string' || url.length > MOST_CHARACTERS) return { title: null }
  try {
    return { title: await titleAt(url, options) }
  } catch {
    return { title: null }
  }
}

async function titleAt(url: string, options: LinkTitleOptions): Promise<string | null> {
  const { schemes = ['https:'], resolver, allowLocal = false, fetcher, proxy = proxyFor } = options
  const signal = AbortSignal.timeout(options.timeoutMs ?? LINK_TITLE_TIMEOUT_MS)
  const request = { headers: { accept: ACCEPT }, signal }
  let at = new URL(url)
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    if (!schemes.includes(at.protocol) || at.username || at.password) return null
    if (!allowLocal && isLocalHost(at.hostname)) return null
    let response: Response
    if (!fetcher && proxy(at)) {
      if (!(await isOutside(at.hostname, resolver ?? systemResolver))) return null
      response = await proxiedFetch(at, request)
    } else {
      let pinned: Address | null = null
      if (!fetcher || resolver) {
        pinned = await checkedAddress(at.hostname, resolver ?? systemResolver, allowLocal)
        if (!pinned) return null
      }
      response = fetcher ? await fetcher(at, request) : await pinnedFetch(at, request, pinned!)
    }
    const location = response.headers.get('location')
    if (response.status >= 300 && response.status < 400 && location) {
      await response.body?.cancel()
      at = new URL(location, at)
      continue
    }
    const type = response.headers.get('content-type') ?? ''
    if (response.ok && /text\/html|application\/xhtml\+xml/i.test(type))
      return titleOf(decode(await readHead(response, LINK_TITLE_MAX_BYTES), type))
    await response.body?.cancel()
    return null
  }
  return null
}
