import type { IncomingMessage } from 'node:http'
import { isIpInCidr } from '../../src/shared/cloud/ip-addresses.ts'
import type { RequestForwarder } from './request-forwarding.ts'

/**
 * Returns the IP address of the client that sent a request. Addresses in the header `x-forwarded-for` count only if
 * they were added by one of the service's own proxies.
 */
export function clientIpOf(
  request: IncomingMessage,
  trustedProxies: readonly string[],
  forwarder: Pick<RequestForwarder, 'originOf'>,
): string {
  const origin = forwarder.originOf(request)
  if (origin) return origin.ip
  const socketIp = request.socket.remoteAddress ?? ''
  const reportedIps = [request.headers['x-forwarded-for'] ?? []].flat().join().split(',')
  const ipChain = [...reportedIps.map((part) => part.trim()).filter(Boolean), socketIp]
  const isProxy = (ip: string) => trustedProxies.some((range) => isIpInCidr(ip, range))
  // The addresses lead from the client to this service. Remove known proxies from the end; the last address that
  // remains is the client's.
  while (ipChain.length > 1 && isProxy(ipChain.at(-1) ?? '')) ipChain.pop()
  return ipChain.at(-1) ?? socketIp
}
