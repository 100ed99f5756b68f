import { connect } from 'node:net'
import { pinnedFetch } from '../../guarded-request.ts'
import type { ReachParts } from './index.ts'

interface Played {
  /** Where every public address leads. */
  port: number
  /** What each look-up of a name answers, the last one for ever. */
  names: Record<string, string[][]>
}

/**
 * A web for test runs, on this computer. It only answers for what lies outside: which places may be reached is decided
 * before, as always.
 */
export function playedWeb(given: string): NonNullable<ReachParts['web']> {
  const { port, names } = JSON.parse(given) as Played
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
      if (!isPlayed(pinned.address)) return pinnedFetch(url, request, pinned)
      const at = new URL(`${url.pathname}${url.search}`, `http://127.0.0.1:${port}`)
      const headers = { ...request.headers, host: url.host }
      return pinnedFetch(at, { ...request, headers }, { address: '127.0.0.1', family: 4 })
    },
  }
}
