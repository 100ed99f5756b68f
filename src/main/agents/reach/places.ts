import { isIP } from 'node:net'
import { checkWebUrl, type WebUrlOptions } from '../../../shared/agents/reach/addresses.ts'
import { isPublicAddress } from '../../../shared/cloud/addresses.ts'
import { proxyFor } from '../../../shared/cloud/proxies.ts'
import { type Address, ownRanges, type Resolver, systemResolver } from '../../guarded-request.ts'

export interface PlaceParts {
  /** The application's own, which nobody reaches. */
  ownPorts(): readonly number[]
  resolver?: Resolver
  /** The proxy that leads to an address, where this computer needs one. */
  proxy?: typeof proxyFor
}

export type Place = { reason: string } | { address: Address; byProxy: false } | { byProxy: true }

/**
 * The one address that a request may go to. Whoever asks connects to it, and not to the name: that may mean something
 * else a moment later.
 */
export async function checkedPlace(
  url: URL,
  allowed: readonly string[],
  { ownPorts, resolver = systemResolver, proxy = proxyFor }: PlaceParts,
  options: Pick<WebUrlOptions, 'subresource'> = {},
): Promise<Place> {
  const check = checkWebUrl(url.href, allowed, { ...options, ownPorts: ownPorts() })
  if (!check.ok) return { reason: check.reason }
  const { host, hostPort, allowedLocal } = check
  const family = isIP(host)
  const byProxy = !allowedLocal && proxy(url) !== null
  const found = family ? [{ address: host, family }] : await resolver(host).catch(() => [])
  // where the proxy is the only way out, this computer often can't look names up
  if (found.length === 0) return byProxy ? { byProxy } : { reason: `${hostPort} wasn't found.` }
  const own = ownRanges()
  if (!allowedLocal && !found.every(({ address }) => isPublicAddress(address, own)))
    return {
      reason: `${hostPort} ${family ? 'is' : 'resolves to'} a local or private address (allow it in Agent settings › Access › Web if it is yours)`,
    }
  return byProxy ? { byProxy } : { address: found[0]!, byProxy }
}
