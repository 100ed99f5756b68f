/*
 * Checks how long `ToolCalls` remembers the texts that an agent has read, with a faked clock that
 * only the test moves.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTestAgent } from '../tools/fixture.ts'
import { ToolCalls } from './tool-calls.ts'

afterEach(() => void vi.useRealTimers())

test('remembers what an outside agent has read until it is silent for long, and a chat’s agent until its response ends', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { ed, turns } = await createTestAgent()
  const calls = new ToolCalls(ed, turns, {} as never)
  const known = (turnId: string | null) => calls.createEnv({ turnId, client: 'Agent' }).knownTexts!
  // Each `known` call first trims the set to 200 texts, oldest first, so 300 additions leave
  // `story 299` but not `story 0`.
  for (let i = 0; i < 300; i++) known(null).add(`story ${i}`)
  known('t1').add('story')
  expect([known(null).has('story 299'), known(null).has('story 0'), known('t1').size]).toEqual([
    true,
    false,
    1,
  ])
  calls.forgetTurn('t1')
  expect(known('t1').size).toBe(0)
  // Two hours exceed the idle limit of one hour, so the next lookup starts with an empty set.
  vi.setSystemTime(Date.now() + 2 * 3600_000)
  expect(known(null).size).toBe(0)
})
