import { connect } from 'node:net'
import { fetchFromAddress } from '../../guarded-request.ts'
import type { ReachParts } from './index.ts'

interface SimulatedWeb {
  /** Port of the local server that responds for all public addresses. */
  port: number
  /** The IP addresses that each lookup of a host name returns, one list per lookup. The last list is repeated. */
  names: Record<string, string[][]>
}

/**
 * Simulates the web for tests with a server on this device. It only replaces the network: whether a URL may be
 * requested is checked as usual.
 */
export function createSimulatedWeb(settingsJson: string): NonNullable<ReachParts['web']> {
  const { port, names } = JSON.parse(settingsJson) as SimulatedWeb
  const isPlayed = (address: string) => !/^127\.|^::1$/.test(address)
  return {
    proxy: () => null,
    async resolver(host) {
      const answers = names[host] ?? [host === 'localhost' ? ['127.0.0.1'] : []]
      const found = answers.length > 1 ? answers.shift()! : answers[0]!
      return found.map((address) => ({ address, family: 4 }))
    },
    connectTo: ({ address }, to) => connect(isPlayed(address) ? port : to, '127.0.0.1'),
    fetcher(url, request, pinned) {
      if (!isPlayed(pinned.address)) return fetchFromAddress(url, request, pinned)
      const at = new URL(`${url.pathname}${url.search}`, `http://127.0.0.1:${port}`)
      const headers = { ...request.headers, host: url.host }
      return fetchFromAddress(at, { ...request, headers }, { address: '127.0.0.1', family: 4 })
    },
  }
}
