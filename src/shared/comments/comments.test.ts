/*
 * Runs the comment helpers on plain values: which people a text mentions, which formatting and
 * files get through, how comments become threads, and how emoji are found and their picker is
 * placed. Results are mostly compared as whole arrays, so a change in their order fails a test
 * just as a change in their content does.
 */
import { expect, test } from 'vitest'
import { checkAttachments, MAX_ATTACHMENTS } from './attachments.ts'
import { CATEGORIES, emojiPickerPosition, NAMES, searchEmoji } from './emoji.ts'
import type { Comment, CommentUser } from './records.ts'
import { cleanSegments, findMentionedIds, plainTextOfSegments } from './text.ts'
import { buildThreads } from './threads.ts'

/**
 * Ids equal names, which keeps the expected lists readable. "Ann" is also the start of "Ann Lee",
 * so the cases can show that the longer name wins.
 */
const people = ['Ann', 'Ann Lee', 'Çağla', '同事'].map((name) => ({ id: name, name }))

test.each([
  ['hi @ann lee', ['Ann Lee']],
  ['@anna', []],
  ['@anna, no: @ANN!', ['Ann']],
  ['@çağla and @Ann and @ann lee', ['Ann Lee', 'Çağla', 'Ann']],
  ['请@同事看一下', ['同事']],
  ['請@Ann看', ['Ann']],
])('%s mentions %j', (text, ids) => {
  // The ids come in the order in which names are tried, longest first, not in the order of the
  // text: "Ann Lee" (7 characters), "Çağla" (5), "Ann" (3).
  expect(findMentionedIds(text, people)).toEqual(ids)
})

test('removes unsafe formatting from a comment, or refuses the formatted text as a whole', () => {
  // The link has a scheme that isn't allowed, "x" is no known style, "b" is there twice, and
  // `onclick` is never copied. Only the text and one "b" remain.
  const dangerous = { t: 'go', link: 'javascript:alert(1)', styles: ['b', 'x', 'b'], onclick: 'x' }
  const list = { styles: ['ol'], children: [{ children: [{ t: 'one' }] }, { children: [{ t: 'two' }] }] }
  const kept = cleanSegments([
    dangerous,
    { t: 'web', link: 'HTTPS://a.b' },
    { t: '@Ann', user_id: 'u' },
    list,
  ])
  expect(kept).toEqual([
    { t: 'go', styles: ['b'] },
    { t: 'web', link: 'HTTPS://a.b' },
    { t: '@Ann', user_id: 'u' },
    list,
  ])
  // The list starts on a new line because the text before it doesn't end with one, and each item
  // adds its own line break, even the last.
  expect(plainTextOfSegments(kept!)).toBe('goweb@Ann\n1. one\n2. two\n')
  // Items of a list may only contain inline segments, so a list within a list makes the whole text
  // invalid.
  const nested = { styles: ['ul'], children: [{ children: [list] }] }
  for (const bad of [
    [nested],
    [{ ...list, styles: ['b'] }],
    [null],
    [{ t: 4 }],
    'text',
    [{ styles: ['ul'], children: [null] }],
  ])
    expect(cleanSegments(bad)).toBeNull()
})

test('reports the first error of each file that can’t be attached', () => {
  // With a fixed `lastModified`, the two "a.png" entries are equal in every field, so the second
  // counts as a duplicate.
  const file = (name: string, type: string, mb = 1) => ({ name, type, size: mb * 2 ** 20, lastModified: 5 })
  const files = [
    file('a.txt', 'text/plain'),
    file('a.png', 'image/png'),
    file('a.png', 'image/png'),
    file('big.png', 'image/png', 40),
    file('big.mp4', 'video/mp4', 150),
    file('logo.svg', 'image/svg+xml'),
  ]
  const { ok, errors } = checkAttachments([], files)
  expect(ok).toEqual([files[1]])
  expect(errors).toEqual([
    { error: 'INVALID_FILE_TYPE', names: ['a.txt', 'logo.svg'] },
    { error: 'DUPLICATE_FILE_UPLOAD', names: ['a.png'] },
    { error: 'MAX_IMAGE_SIZE_EXCEEDED', names: ['big.png'] },
    { error: 'MAX_VIDEO_SIZE_EXCEEDED', names: ['big.mp4'] },
  ])
  const full = Array.from({ length: MAX_ATTACHMENTS }, (_, n) => ({ name: `${n}` }))
  expect(checkAttachments(full, [files[1]!]).errors[0]?.error).toBe('MAX_UPLOADS_EXCEEDED')
})

test('sorts the replies of a thread by age, and marks threads with unread comments', () => {
  const user = (id: string): CommentUser => ({ id, name: id, email: null, picture: null })
  const comment = (id: string, threadId: string, by: string, createdAt: number): Comment => ({
    id,
    threadId,
    parentId: id === threadId ? null : threadId,
    user: user(by),
    createdAt,
    message: id,
    mentions: [],
    editedAt: null,
    reactions: [],
  })
  // Replies come before the first comment of their thread here, and "lost" belongs to a thread
  // that has no first comment, so it is left out.
  const rows = [
    { comment: comment('late', 'b', 'ann', 30) },
    { comment: comment('early', 'b', 'me', 20) },
    { comment: comment('b', 'b', 'me', 25), number: 2 },
    { comment: comment('a', 'a', 'ann', 10), number: 1 },
    { comment: comment('lost', 'gone', 'ann', 10) },
  ]
  // Thread "a" is read because its comment is exactly as old as the read time, 10. In "b", Ann's
  // comment at 30 is newer than 29.
  const threads = buildThreads(rows, { a: 10, b: 29 }, 'me')
  expect(threads.map(({ id, unread, comments }) => [id, unread, comments.map((each) => each.id)])).toEqual([
    ['a', false, ['a']],
    ['b', true, ['b', 'early', 'late']],
  ])
})

test('finds emoji by name, and keeps the emoji picker inside the window', () => {
  expect(CATEGORIES.flatMap(({ emoji }) => emoji)).toHaveLength(132)
  // A repeated emoji would make the map smaller, and a repeated name would make the set smaller.
  expect([NAMES.size, new Set(NAMES.values()).size]).toEqual([132, 132])
  expect(searchEmoji(' Thumbs ')).toEqual(['👍', '👎'])
  expect(searchEmoji('heart')).toHaveLength(8)
  expect(searchEmoji('  ')).toEqual([])
  const window = { width: 800, height: 600 }
  expect(emojiPickerPosition({ left: 780, top: 100, bottom: 120 }, window)).toEqual({ left: 462, top: 124 })
  // Below the button, the picker would end at 520 + 4 + 320 = 844, beyond the limit of 592, so it
  // opens above: 500 - 320 - 4 = 176.
  expect(emojiPickerPosition({ left: 0, top: 500, bottom: 520 }, window)).toEqual({ left: 8, top: 176 })
})
