/*
 * Tests the chat search: which chats are found and in what order, how a text is split for
 * highlighting, and which part of a message becomes the snippet. Many inputs contain characters
 * whose length or case conversion easily shifts positions in a string.
 */
import { expect, test } from 'vitest'
import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import { filterAndSortChats, matchSnippet, NO_FILTER, splitAtMatches } from './search-chats.ts'

/**
 * The agent follows from the time: odd numbers give codex, even ones claude-code.
 */
const chat = (title: string, updatedAt: number, ...said: string[]): AgentChat => ({
  id: title,
  title,
  updatedAt,
  providerId: updatedAt % 2 ? 'codex' : 'claude-code',
  messages: said.map((text, i) => ({ id: `${i}`, role: 'user', text })),
})
const CHATS = [
  chat('Button', 1, 'Hello', 'reddish'),
  chat('Another', 2, 'only red'),
  chat('Harita', 3, 'İSTANBUL’da bir ışık'),
]
const found = (filter: object) =>
  filterAndSortChats(CHATS, { ...NO_FILTER, ...filter }).map(({ title }) => title)

test('finds chats by words from different messages, regardless of case and Turkish letters', () => {
  // "red" occurs only in a message and "button" only in the title. "Another" contains "red" too,
  // but isn't found, because every word has to match.
  expect(found({ query: 'red  button' })).toEqual(['Button'])
  expect(found({ query: 'istanbul IŞIK' })).toEqual(['Harita'])
  expect(found({ query: 'nothing' })).toEqual([])
  expect(found({})).toEqual(['Harita', 'Another', 'Button'])
  expect(found({ sort: 'oldest', agent: 'codex' })).toEqual(['Button', 'Harita'])
})

test('highlights matches in the original text', () => {
  expect(splitAtMatches('İstanbul’da İki kart', 'kart iki')).toEqual(['İstanbul’da ', 'İki', ' ', 'kart', ''])
  expect(splitAtMatches('Plain', 'x')).toEqual(['Plain'])
})

test('the snippet starts shortly before the match in the newest message', () => {
  const long = `${'İ'.repeat(100)}needle${'b'.repeat(200)}`
  expect(matchSnippet(chat('', 0, long, 'Here  a\nneedle lies'), 'needle')).toBe('Here a needle lies')
  const snippet = matchSnippet(chat('', 0, long, 'later'), 'needle')
  // The snippet keeps 30 characters before the match and 120 in total: 30 + 6 + 84. Lowercasing
  // "İ" can make it two units long, so a position taken from the lowercased text would be wrong
  // here.
  expect(snippet).toBe(`…${'İ'.repeat(30)}needle${'b'.repeat(84)}`)
  // Each emoji takes two units, so starting exactly 30 units before the match would cut one in
  // half, and the pattern wouldn't accept the rest.
  expect(matchSnippet(chat('', 0, `${'🙂'.repeat(30)} needle`), 'needle')).toMatch(/^…🙂+ needle$/u)
  expect(matchSnippet(chat('', 0, 'x'), 'needle')).toBeNull()
})
