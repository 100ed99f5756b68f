/*
 * Checks how GovernanceReports batches, retries, limits and withholds reports, using an in-memory
 * host and fake time. Each test calls start(), adds tool calls or prompts, and advances the clock
 * so that lookups and the one-minute timer run. Changing `state` midway switches the account or
 * makes the host fail, while `posts` records what got through.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { GovernanceReports } from './governance-reports.ts'

// The fake clock must be in place before start(), because the constructor keeps a reference to the
// current `Date.now`.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Creates reports for a user whose files belong to two organisations: keys that start with "a" to the first, with "b"
 * to the second, and all others to none.
 */
function start() {
  const posts: [path: string, body: any][] = []
  const state = { account: 'ada' as string | null, discovery: true, fails: false, isOffline: false }
  const reports = new GovernanceReports({
    account: () => state.account,
    async placeOf(fileKey) {
      if (state.fails) throw new Error('away')
      // The space in the id shows whether paths are encoded: "org a" must become "org%20a".
      return /^[ab]/.test(fileKey) ? { orgId: `org ${fileKey[0]}`, key: `cloud-${fileKey}` } : null
    },
    async collectsPrompts() {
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
/**
 * Lets pending promise callbacks finish without reaching the one-minute timer.
 */
const soon = () => vi.advanceTimersByTimeAsync(0)

test('sends calls in batches: after a minute, or when fifty wait for an organisation', async () => {
  const { reports, posts } = start()
  reports.addToolCall('a1', 'read')
  reports.addToolCall('none', 'read')
  await vi.advanceTimersByTimeAsync(59_000)
  expect(posts).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect(posts).toMatchObject([
    ['/orgs/org%20a/developer-logs/mcp', { calls: [{ tool: 'read', fileKey: 'cloud-a1' }] }],
  ])

  reports.addToolCall('b1', 'write')
  // The 50th call flushes all batches, so the single "b1" call goes out too, and first, because
  // its batch was created earlier.
  for (let i = 0; i < 50; i++) reports.addToolCall('a1', 'read')
  await soon()
  expect(posts.slice(1).map(([, { calls }]) => calls.length)).toEqual([1, 50])
})

test('sends calls made while offline once the connection is back', async () => {
  const { reports, posts, state } = start()
  state.isOffline = true
  for (let i = 0; i < 120; i++) reports.addToolCall('a1', 'read')
  await vi.advanceTimersByTimeAsync(60_000)
  state.isOffline = false
  await vi.advanceTimersByTimeAsync(60_000)
  // A post holds at most 100 calls, so the 120 that were kept need two.
  expect(posts.map(([, { calls }]) => calls.length)).toEqual([100, 20])
  await vi.advanceTimersByTimeAsync(120_000)
  expect(posts).toHaveLength(2)
})

test('sends no reports while another user or no user is signed in', async () => {
  const { reports, posts, state } = start()
  reports.addToolCall('a1', 'read')
  await soon()
  state.account = 'ben'
  await vi.advanceTimersByTimeAsync(60_000)
  state.account = null
  // Dropped at once, since nobody is signed in, whereas the call made as "ada" keeps waiting for
  // that account.
  reports.addToolCall('a1', 'read')
  reports.sendPromptIfCollected('a1', 'Hello', 'agents_chat')
  state.account = 'ben'
  await vi.advanceTimersByTimeAsync(60_000)
  expect(posts).toEqual([])
})

test('sends prompts only to organisations that have turned on their collection', async () => {
  const { reports, posts, state } = start()
  reports.sendPromptIfCollected('a1', '  ', 'agents_chat')
  reports.sendPromptIfCollected('a1', 'x'.repeat(30_000), 'agents_chat')
  await soon()
  expect(posts.map(([path, { text }]) => [path, text.length])).toEqual([
    ['/orgs/org%20a/discovery/ai-prompt', 20_000],
  ])
  state.discovery = false
  reports.sendPromptIfCollected('a1', 'Hello', 'agents_chat')
  await soon()
  // The organisation of "a1" is still remembered from the first prompt, so here the collection
  // check is what throws.
  state.fails = true
  reports.sendPromptIfCollected('a1', 'Hello', 'agents_chat')
  await soon()
  expect(posts).toHaveLength(1)
})

test('draining also sends calls whose organisation is still being looked up', async () => {
  const { reports, posts } = start()
  reports.addToolCall('a1', 'read')
  // Waits for the running lookup first; flushing alone would find no batch yet.
  await reports.flushPending()
  expect(posts).toHaveLength(1)
})
