import type { IncomingMessage } from 'node:http'
import { ipInCidr } from '../../src/shared/cloud/addresses.ts'
import type { Passing } from './passing.ts'

/** Where a socket really comes from: what proxies say counts only from those that the service knows. */
export function callerAddress(
  request: IncomingMessage,
  proxies: readonly string[],
  passing: Pick<Passing, 'originOf'>,
): string {
  const origin = passing.originOf(request)
  if (origin) return origin.ip
  const near = request.socket.remoteAddress ?? ''
  const said = [request.headers['x-forwarded-for'] ?? []].flat().join().split(',')
  const way = [...said.map((part) => part.trim()).filter(Boolean), near]
  const isProxy = (ip: string) => proxies.some((range) => ipInCidr(ip, range))
  // from the last one back to the first that isn't ours
  while (way.length > 1 && isProxy(way.at(-1) ?? '')) way.pop()
  return way.at(-1) ?? near
}
