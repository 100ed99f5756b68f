/** Requests to places that others name: they go to the address that was tested, and to none on this machine by itself. */
import { lookup } from 'node:dns/promises'
import * as http from 'node:http'
import * as https from 'node:https'
import { isIP } from 'node:net'
import { networkInterfaces } from 'node:os'
import { Readable } from 'node:stream'
import { bareHost, isLocalHost, isPublicAddress } from '../shared/cloud/addresses.ts'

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

/**
 * What belongs to this computer although it looks public: its own addresses, and the networks in which it has an IPv6
 * address, since there every device at home has a public one.
 */
export const ownRanges = (interfaces = networkInterfaces()): string[] =>
  Object.values(interfaces).flatMap((each = []) =>
    each.map(({ address, family, cidr }) => (family === 'IPv6' && cidr) || address),
  )

/** Whether a name or an address means this computer or its own network. */
export const isInside = (hostname: string): boolean =>
  isLocalHost(hostname) || (isIP(bareHost(hostname)) > 0 && !isPublicAddress(hostname, ownRanges()))

export const systemResolver: Resolver = (host) => lookup(host, { all: true })

/** The address to connect to. None when any of a name's addresses is local: the next look-up might give that one. */
export async function checkedAddress(
  hostname: string,
  resolver: Resolver,
  allowLocal: boolean,
): Promise<Address | null> {
  const host = bareHost(hostname)
  if (!allowLocal && isInside(host)) return null
  const family = isIP(host)
  if (family) return { address: host, family }
  const addresses = await resolver(host).catch(() => [])
  return allowLocal || !addresses.some(({ address }) => isInside(address)) ? (addresses[0] ?? null) : null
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
  const host = bareHost(hostname)
  if (isInside(host)) return false
  if (isIP(host)) return true
  const addresses = await resolver(host).catch(() => [])
  return !addresses.some(({ address }) => isInside(address))
}
