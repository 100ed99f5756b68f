/**
 * HTTP requests to URLs that come from plugins, agents and links. They connect to exactly the IP address that was
 * checked, and reach this device or its local network only if the caller allows it.
 */
import { lookup } from 'node:dns/promises'
import * as http from 'node:http'
import * as https from 'node:https'
import { isIP } from 'node:net'
import { networkInterfaces } from 'node:os'
import { Readable } from 'node:stream'
import { isLocalHost, isPublicIp, unbracketHost } from '../shared/cloud/ip-addresses.ts'

export interface Address {
  address: string
  family: number
}
export type Resolver = (host: string) => Promise<Address[]>
export interface GuardedRequest {
  headers: Record<string, string>
  signal: AbortSignal
  method?: string
  body?: string | Uint8Array
}

/**
 * Returns address ranges that look public but belong to this device or its local network. They are the device's own
 * addresses, and its IPv6 networks, in which every device at home has a public address.
 */
export const ownAddressRanges = (interfaces = networkInterfaces()): string[] =>
  Object.values(interfaces).flatMap((each = []) =>
    each.map(({ address, family, cidr }) => (family === 'IPv6' && cidr) || address),
  )

/** Whether a host name or IP address refers to this device or its local network. Names aren't resolved. */
export const isInOwnNetwork = (hostname: string): boolean =>
  isLocalHost(hostname) || (isIP(unbracketHost(hostname)) > 0 && !isPublicIp(hostname, ownAddressRanges()))

export const systemResolver: Resolver = (host) => lookup(host, { all: true })

/**
 * Resolves a host name to the IP address to connect to. Returns null if any of the name's addresses is local, because
 * the next lookup might return that one.
 */
export async function resolveAllowedAddress(
  hostname: string,
  resolver: Resolver,
  allowLocal: boolean,
): Promise<Address | null> {
  const host = unbracketHost(hostname)
  if (!allowLocal && isInOwnNetwork(host)) return null
  const family = isIP(host)
  if (family) return { address: host, family }
  const addresses = await resolver(host).catch(() => [])
  return allowLocal || !addresses.some(({ address }) => isInOwnNetwork(address))
    ? (addresses[0] ?? null)
    : null
}

/**
 * Sends a request to an IP address that has been checked. The host name isn't resolved again, since it could point to a
 * local address by now.
 */
export function fetchFromAddress(
  url: URL,
  requestOptions: GuardedRequest,
  address: Address,
): Promise<Response> {
  const { headers, signal, method, body: sentBody } = requestOptions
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
          options.all ? answer(null, [address]) : answer(null, address.address, address.family),
      },
      (incoming) => {
        const { statusCode = 502 } = incoming
        // some servers use status codes above 599, which `Response` refuses
        const status = statusCode <= 599 ? statusCode : 502
        const bare = status === 204 || status === 205 || (status >= 300 && status < 400)
        const copied = Object.entries(incoming.headers).map(([name, value]) => [name, String(value)])
        if (bare) incoming.resume()
        const body = bare ? null : (Readable.toWeb(incoming) as ReadableStream<Uint8Array>)
        const statusText = incoming.statusMessage ?? ''
        try {
          resolve(new Response(body, { status, statusText, headers: Object.fromEntries(copied) }))
        } catch (error) {
          // The constructor of `Response` throws for some headers and status texts. Reject the promise then, because
          // the caller can't catch an error that is thrown in this event listener.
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
 * Sends a request through the proxy that this process uses. The proxy also resolves the host name, because devices
 * behind a proxy often can't do that themselves.
 */
export const fetchThroughProxy = (url: URL, { headers, ...request }: GuardedRequest): Promise<Response> =>
  fetch(url, {
    ...request,
    // ask for an uncompressed body, as direct requests do
    headers: { 'accept-encoding': 'identity', ...headers },
    redirect: 'manual',
  } as RequestInit)

/**
 * Whether a request to this host may go through a proxy. False if the name or one of its addresses is local. Names that
 * this device can't resolve are left to the proxy.
 */
export async function mayUseProxy(hostname: string, resolver: Resolver): Promise<boolean> {
  const host = unbracketHost(hostname)
  if (isInOwnNetwork(host)) return false
  if (isIP(host)) return true
  const addresses = await resolver(host).catch(() => [])
  return !addresses.some(({ address }) => isInOwnNetwork(address))
}
