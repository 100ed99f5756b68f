import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { GovernanceReports } from './governance-reports.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Files "a…" lie in one organisation, "b…" in another, all others in none. */
function start() {
  const posts: [path: string, body: any][] = []
  const state = { account: 'ada' as string | null, discovery: true, fails: false, isOffline: false }
  const reports = new GovernanceReports({
    account: () => state.account,
    async placeOf(fileKey) {
      if (state.fails) throw new Error('away')
      return /^[ab]/.test(fileKey) ? { orgId: `org ${fileKey[0]}`, key: `cloud-${fileKey}` } : null
    },
    async discoveryOn() {
      if (state.fails) throw new Error('away')
      return state.discovery
    },
    async post(path, body) {
      if (state.isOffline) throw new Error('away')
      posts.push([path, body])
    },
  })
  return { reports, posts, state }
}
const soon = () => vi.advanceTimersByTimeAsync(0)

test('calls go out in batches: after a minute, or when an organisation has fifty', async () => {
  const { reports, posts } = start()
  reports.mcpCall('a1', 'read')
  reports.mcpCall('none', 'read')
  await vi.advanceTimersByTimeAsync(59_000)
  expect(posts).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect(posts).toMatchObject([
    ['/orgs/org%20a/developer-logs/mcp', { calls: [{ tool: 'read', fileKey: 'cloud-a1' }] }],
  ])

  reports.mcpCall('b1', 'write')
  for (let i = 0; i < 50; i++) reports.mcpCall('a1', 'read')
  await soon()
  expect(posts.slice(1).map(([, { calls }]) => calls.length)).toEqual([1, 50])
})

test('calls that were made without a connection go out once it is back', async () => {
  const { reports, posts, state } = start()
  state.isOffline = true
  for (let i = 0; i < 120; i++) reports.mcpCall('a1', 'read')
  await vi.advanceTimersByTimeAsync(60_000)
  state.isOffline = false
  await vi.advanceTimersByTimeAsync(60_000)
  expect(posts.map(([, { calls }]) => calls.length)).toEqual([100, 20])
  await vi.advanceTimersByTimeAsync(120_000)
  expect(posts).toHaveLength(2)
})

test('nothing is sent in the name of somebody else, or of nobody', async () => {
  const { reports, posts, state } = start()
  reports.mcpCall('a1', 'read')
  await soon()
  state.account = 'ben'
  await vi.advanceTimersByTimeAsync(60_000)
  state.account = null
  reports.mcpCall('a1', 'read')
  reports.aiPrompt('a1', 'Hello', 'agents_chat')
  state.account = 'ben'
  await vi.advanceTimersByTimeAsync(60_000)
  expect(posts).toEqual([])
})

test('prompts are sent only to organisations that are known to want them', async () => {
  const { reports, posts, state } = start()
  reports.aiPrompt('a1', '  ', 'agents_chat')
  reports.aiPrompt('a1', 'x'.repeat(30_000), 'agents_chat')
  await soon()
  expect(posts.map(([path, { text }]) => [path, text.length])).toEqual([
    ['/orgs/org%20a/discovery/ai-prompt', 20_000],
  ])
  state.discovery = false
  reports.aiPrompt('a1', 'Hello', 'agents_chat')
  await soon()
  state.fails = true
  reports.aiPrompt('a1', 'Hello', 'agents_chat')
  await soon()
  expect(posts).toHaveLength(1)
})

test('the end waits for what is on its way into a batch', async () => {
  const { reports, posts } = start()
  reports.mcpCall('a1', 'read')
  await reports.drain()
  expect(posts).toHaveLength(1)
})
