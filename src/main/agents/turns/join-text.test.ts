/*
 * Checks joinTextEvents on a fake clock, so its pauses pass only when a test advances the time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { joinTextEvents, MAX_RESPONSE_LENGTH } from './join-text.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function talk() {
  const heard: string[] = []
  let ends = 0
  const emit = joinTextEvents(
    (event: AgentEvent) => void heard.push(event.type === 'text' ? event.delta : event.type),
    () => void ends++,
  )
  return { heard, emit, say: (delta: string) => emit({ type: 'text', delta }), ends: () => ends }
}

test('sends the first text at once and joins the next ones, in the right order', () => {
  const { heard, emit, say } = talk()
  for (const word of ['a', 'b', 'c']) say(word)
  expect(heard).toEqual(['a'])
  vi.advanceTimersByTime(50)
  for (const word of ['d', 'e']) say(word)
  emit({ type: 'done' })
  expect(heard).toEqual(['a', 'bc', 'de', 'done'])
  // The event "done" has cleared the timer, so nothing is sent here and "f" goes out at once, like
  // a first piece.
  vi.advanceTimersByTime(500)
  say('f')
  expect(heard.slice(4)).toEqual(['f'])
})

test('ends a response that exceeds the maximum length', () => {
  const { heard, say, ends } = talk()
  // The tenth piece of 50,000 characters reaches exactly the maximum, which is allowed. The
  // eleventh exceeds it and calls back, and the twelfth is dropped, so 550,000 characters are
  // heard.
  for (let i = 0; i < 12; i++) say('x'.repeat(MAX_RESPONSE_LENGTH / 10))
  vi.advanceTimersByTime(5000)
  expect(ends()).toBe(1)
  expect(heard.join('').length).toBeLessThan(MAX_RESPONSE_LENGTH * 1.2)
})
