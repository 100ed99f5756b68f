/*
 * Checks the logic behind the message field without rendering it: completing words, moving through
 * suggestions, keeping drafts, building menu values, and drawing and wording usage. Most cases
 * compare plain inputs and results. The draft tests also depend on order, because they look at the
 * state both before and after a promise settles.
 */
import { expect, test } from 'vitest'
import { type ChatAttachment, MAX_ATTACHMENTS } from '../../../../../shared/agents/attachments.ts'
import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import { suggestionKeyAction } from '../../../../design/lists/suggestion-keys.ts'
import { countTokens, resetLabel } from '../settings/usage.ts'
import { filterByName, findPrefixedWord, insertPrefixedName } from './complete-word.ts'
import { Drafts } from './drafts.ts'
import { joinModelValue, modelMenuEntries, splitModelValue } from './model-menu.ts'
import { pieChartPath } from './pie-chart.ts'

/**
 * Has an id and nothing else, which is all that these tests compare.
 */
const file = (id: string) => ({ id }) as ChatAttachment

// With the caret at 9, the query is just "r", but the word still ends at 11, so "ev" is replaced
// too. The last row shows that spaces after the word are merged while line breaks are kept.
test.each([
  ['please /rev now', 11, 'please /review now', 'please /review '],
  ['please /rev now', 9, 'please /review now', 'please /review '],
  ['/', 1, '/review ', '/review '],
  ['/rev\n\nnow', 4, '/review \n\nnow', '/review '],
])(
  'in "%s" with the caret at %s, the skill replaces the word that was being typed',
  (text, caret, next, before) => {
    const word = findPrefixedWord(text, caret, '/')
    expect(insertPrefixedName(text, word, '/', 'review')).toEqual({ text: next, caret: before.length })
  },
)

test('a skill from the menu is put at the start; a "/" or "@" in an address starts no suggestions', () => {
  expect(insertPrefixedName('  make a post', null, '/', 'review').text).toBe('/review make a post')
  // The prefix counts only at the start of the text or after white space; here it follows "x", and
  // below it follows "a".
  expect(findPrefixedWord('see https://x/rev', 17, '/')).toBeNull()
  expect(findPrefixedWord('ada@exa', 7, '@')).toBeNull()
  // The weaker match is listed first, so the result also proves the sorting. "İM" becomes "im",
  // which is at index 0 in "images" and at 5 in "tidy-images".
  const names = [{ name: 'tidy-images' }, { name: 'images' }]
  expect(filterByName(names, 'İM', ({ name }) => name).map(({ name }) => name)).toEqual([
    'images',
    'tidy-images',
  ])
})

test('arrow keys move through a list, and Tab chooses an entry', () => {
  // Moving up from the first of three entries wraps around to index 2.
  expect(['ArrowUp', 'ArrowDown', 'Tab', 'a'].map((key) => suggestionKeyAction(key, 3, 0))).toEqual([
    2,
    1,
    'take',
    null,
  ])
  // Enter gives null for an empty list, which lets the composer send the message instead.
  expect([suggestionKeyAction('ArrowDown', 3, 2), suggestionKeyAction('Enter', 0, 0)]).toEqual([0, null])
})

test('collects files from several selections, up to the maximum number', async () => {
  const drafts = new Drafts()
  // One below the maximum, so that of the two files added later "a" still fits and "b" is dropped.
  const several = Array.from({ length: MAX_ATTACHMENTS - 1 }, (_, i) => file(`${i}`))
  drafts.updateDraft('c', { text: 'Hello' })
  const first = drafts.attachFiles('c', Promise.resolve({ attachments: several, errors: ['Too large'] }))
  // Checked before waiting: the job is counted as soon as it is handed over, which is what holds
  // back sending.
  expect(drafts.getDraft('c').adding).toBe(1)
  await first
  expect(drafts.getDraft('c').problems).toEqual(['Too large'])
  await drafts.attachFiles('c', Promise.resolve({ attachments: [file('a'), file('b')], errors: [] }))
  expect(drafts.getDraft('c').files.map(({ id }) => id)).toEqual([...several.map(({ id }) => id), 'a'])
  // A rejected job doesn't reject `attachFiles`. Its message becomes the problem and replaces
  // earlier ones, the text stays, and the count returns to 0.
  await drafts.attachFiles('c', Promise.reject(new Error('Gone')))
  expect(drafts.getDraft('c')).toMatchObject({ text: 'Hello', problems: ['Gone'], adding: 0 })
  const sent = drafts.clearWhileSending('c', Promise.resolve(true))
  // The field is emptied at once, not when sending ends.
  expect(drafts.getDraft('c')).toMatchObject({ text: '', files: [] })
  await sent
  expect(drafts.getDraft('c').text).toBe('')
})

// Sending can fail in two ways: false restores the message without a problem, and a rejection adds
// its message as one.
test.each([
  ['no agent answers', () => Promise.resolve(false), []],
  ['sending fails', () => Promise.reject(new Error('Gone')), ['Gone']],
])('if %s, the message returns to the text field, above newer text', async (_why, sending, problems) => {
  const drafts = new Drafts()
  const files = [file('a')]
  drafts.updateDraft('c', { text: 'First', files })
  const sent = drafts.clearWhileSending('c', sending())
  // Typed while the first message is still being sent, so restoring has to join both texts and not
  // overwrite this one.
  drafts.updateDraft('c', { text: 'Second' })
  await sent
  expect(drafts.getDraft('c')).toEqual({ text: 'First\nSecond', files, problems, adding: 0 })
})

test('a model’s menu value can be split into agent and model, whatever their names', () => {
  // Both names contain characters that could be mistaken for a separator, yet each part has to
  // come back unchanged.
  expect(splitModelValue(joinModelValue('custom:1', 'a:b/c'))).toEqual({
    providerId: 'custom:1',
    key: 'a:b/c',
  })
  // An agent without models gets one entry, whose value has no key. "b" is unavailable and leaves
  // no second separator behind. "c" copies the label "A", so the values are what tells the entries
  // apart.
  const provider = { id: 'a', kind: 'a', label: 'A', available: true, models: [] }
  const menu = modelMenuEntries(
    [provider, { ...provider, id: 'b', available: false }, { ...provider, id: 'c' }],
    {},
  )
  expect(menu).toEqual([
    { value: joinModelValue('a'), label: 'A' },
    '-',
    { value: joinModelValue('c'), label: 'A' },
  ])
})

// The pie starts at the top, (8, 3), and runs clockwise around (8, 8) with radius 5. A quarter
// ends at (13, 8), and above half the large-arc flag becomes 1. A full circle needs two half arcs,
// because an SVG arc that ends where it starts draws nothing.
test.each([
  [25, 'M8 8V3A5 5 0 0 1 13.00 8.00Z'],
  [50, 'M8 8V3A5 5 0 0 1 8.00 13.00Z'],
  [75, 'M8 8V3A5 5 0 1 1 3.00 8.00Z'],
  [130, 'M8 3a5 5 0 1 1 0 10a5 5 0 1 1 0 -10Z'],
])('draws a pie chart of %s per cent', (percent, path) => {
  expect(pieChartPath(percent)).toBe(path)
})

// Times in the past count as 0, and 59.6 minutes round up to a full hour. Days are rounded as
// well: 35 hours are 1.46 days and give 1, whereas 36 hours are 1.5 and give 2.
test.each([
  [-5, 'Resets in 0 min'],
  [59.6, 'Resets in 1 h'],
  [90, 'Resets in 1 h 30 min'],
  [35 * 60, 'Resets in 1 day'],
  [36 * 60, 'Resets in 2 days'],
])('names the time until a plan is reset in %s minutes', (minutes, words) => {
  // The current time is 0, so `resetsAt` in milliseconds equals the time that is left.
  expect(resetLabel({ label: '', usedPct: 0, resetsAt: minutes * 60_000 }, 0)).toBe(words)
})

test('counts tokens per agent, also if several agents have answered in one chat', () => {
  const answer = (providerId: string, endedAt: number, input: number) => ({
    role: 'assistant',
    providerId,
    endedAt,
    usage: { input, output: 1 },
  })
  // The chat belongs to "codex", but each answer counts for the agent that gave it, and a task
  // counts for the agent in its route.
  const chat = {
    providerId: 'codex',
    messages: [{ role: 'user' }, answer('claude-code', 5, 100), answer('codex', 10, 20)],
    tasks: [
      { route: { providerId: 'claude-code' }, worker: { usage: { input: 7, output: 0 } }, endedAt: 12 },
    ],
  } as unknown as AgentChat
  // 100 + 1 from the answer and 7 + 0 from the task make 108; 20 + 1 make 21.
  expect([countTokens([chat], 'claude-code'), countTokens([chat], 'codex')]).toEqual([108, 21])
  // Counting from 8 leaves out the answer that ended at 5, so the 7 tokens of the task remain.
  expect(countTokens([chat], 'claude-code', 8)).toBe(7)
})
