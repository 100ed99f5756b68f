import { isIP } from 'node:net'
import { checkWebUrl, type WebUrlOptions } from '../../../shared/agents/reach/addresses.ts'
import { isPublicIp } from '../../../shared/cloud/ip-addresses.ts'
import { proxyFor } from '../../../shared/cloud/proxies.ts'
import { type Address, ownAddressRanges, type Resolver, systemResolver } from '../../guarded-request.ts'

export interface DestinationParts {
  /** Returns the application's own ports, which agents can't access. */
  ownPorts(): readonly number[]
  resolver?: Resolver
  /** Returns the proxy that this device needs for a URL, or null. */
  proxy?: typeof proxyFor
}

export type Destination = { reason: string } | { address: Address; byProxy: false } | { byProxy: true }

/**
 * Checks whether a URL may be requested, and returns the IP address to connect to. Callers must connect to this address
 * and not to the host name, which may lead to another address a moment later.
 */
export async function checkDestination(
  url: URL,
  allowedHosts: readonly string[],
  { ownPorts, resolver = systemResolver, proxy = proxyFor }: DestinationParts,
  options: Pick<WebUrlOptions, 'subresource'> = {},
): Promise<Destination> {
  const check = checkWebUrl(url.href, allowedHosts, { ...options, ownPorts: ownPorts() })
  if (!check.ok) return { reason: check.reason }
  const { host, hostPort, allowedLocal } = check
  const family = isIP(host)
  const byProxy = !allowedLocal && proxy(url) !== null
  const found = family ? [{ address: host, family }] : await resolver(host).catch(() => [])
  // behind a proxy this isn't an error, because such devices often can't resolve host names themselves
  if (found.length === 0) return byProxy ? { byProxy } : { reason: `${hostPort} wasn't found.` }
  const own = ownAddressRanges()
  if (!allowedLocal && !found.every(({ address }) => isPublicIp(address, own)))
    return {
      reason: `${hostPort} ${family ? 'is' : 'resolves to'} a local or private address (allow it in Agent settings › Access › Web if it is yours)`,
    }
  return byProxy ? { byProxy } : { address: found[0]!, byProxy }
}
