import { lookup, Resolver } from 'node:dns/promises'
import { request as plainRequest } from 'node:http'
import { request } from 'node:https'
import { isIP } from 'node:net'
import { isLocalHost } from '../../src/shared/cloud/ip-addresses.ts'

/**
 * Sends requests to other servers on behalf of users: to URLs that they have entered, and for the DNS records of a
 * domain.
 */
export interface OutgoingHttpClient {
  /** Throws if `call` would refuse the URL */
  check(address: string): Promise<void>
  /**
   * Sends a request to a URL that a user has entered. Rejects for addresses in the service's own network, and after 10
   * seconds.
   */
  call(address: string, asked?: OutgoingRequest): Promise<{ status: number; text: string }>
  /** Returns the TXT records of a domain; empty if the domain is unknown */
  readTxtRecords(domain: string): Promise<string[]>
}

export interface OutgoingRequest {
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  body?: string
}

export interface OutgoingSettings {
  /** Whether to allow addresses in the service's own network, and unencrypted requests */
  local: boolean
  /** Name servers to use instead of the system's own */
  dns: string[]
}

const TIMEOUT_MS = 10_000
const MAX_RESPONSE_BYTES = 1024 * 1024

/** The reason why a URL can't be requested, as a text for users. */
export class OutgoingRequestError extends Error {}

export function createOutgoingHttpClient({ local, dns }: OutgoingSettings): OutgoingHttpClient {
  /**
   * Returns the IP address of a host. Throws if any of the host's addresses is local, because another lookup could
   * return that one.
   */
  async function addressOf(hostname: string) {
    const host = hostname.replace(/^\[|\]$/g, '')
    const family = isIP(host)
    const addresses = family
      ? [{ address: host, family }]
      : await lookup(host, { all: true }).catch(() => {
          throw new OutgoingRequestError(`Nobody knows ${host}`)
        })
    if (!local && [host, ...addresses.map(({ address }) => address)].some(isLocalHost))
      throw new OutgoingRequestError('That address isn’t on the public internet')
    return addresses[0]
  }

  async function target(address: string) {
    const url = URL.canParse(address) ? new URL(address) : null
    if (!url || !(url.protocol === 'https:' || (local && url.protocol === 'http:')))
      throw new OutgoingRequestError('The address must start with https://')
    return { url, pinned: await addressOf(url.hostname) }
  }

  return {
    async check(address) {
      await target(address)
    },
    async call(address, { method = 'GET', headers, body } = {}) {
      const { url, pinned } = await target(address)
      const signal = AbortSignal.timeout(TIMEOUT_MS)
      const options = {
        method,
        headers: { ...headers, ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }) },
        signal,
        agent: false,
        // Connect to the address that was checked, even if the host name leads to another one by now.
        lookup: (_: string, { all }: { all?: boolean }, answer: (...given: never[]) => void) =>
          (answer as (...given: unknown[]) => void)(
            null,
            ...(all ? [[pinned]] : [pinned.address, pinned.family]),
          ),
      }
      return new Promise((resolve, reject) => {
        const fail = () => reject(new OutgoingRequestError(`${url.host} didn’t answer`))
        const send = url.protocol === 'https:' ? request : plainRequest
        const sent = send(url, options as never, (answer) => {
          const chunks: Buffer[] = []
          let size = 0
          answer.on('data', (chunk: Buffer) => {
            size += chunk.length
            chunks.push(chunk)
            if (size <= MAX_RESPONSE_BYTES) return
            reject(new OutgoingRequestError(`${url.host} sent too much`))
            sent.destroy()
          })
          answer.on('error', fail)
          answer.on('end', () =>
            resolve({ status: answer.statusCode ?? 502, text: Buffer.concat(chunks).toString() }),
          )
        })
        sent.on('error', fail)
        sent.end(body)
      })
    },

    async readTxtRecords(domain) {
      const resolver = new Resolver({ timeout: 3000, tries: 2 })
      if (dns.length > 0) resolver.setServers(dns)
      const found = await resolver.resolveTxt(domain).catch(() => [])
      return found.map((parts) => parts.join(''))
    },
  }
}
