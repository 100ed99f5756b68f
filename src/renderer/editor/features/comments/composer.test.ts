/*
 * Checks the text field of a comment from typing to sending: nodes become message segments and
 * markup again, lines become list items, names become mentions, and files become attachments. The
 * functions get plain objects instead of browser elements, built by `nodeOf()` from short markup
 * descriptions. `read()` wraps these in a `div`, as the field itself would be. Attachments go
 * through a fake host whose return values reveal what was passed to it.
 */
import { expect, test, vi } from 'vitest'
import type { MessageSegment } from '../../../../shared/comments/records.ts'
import { type AttachmentHost, fitIntoWindow, uploadAttachments } from './attachments.ts'
import {
  type FieldNode,
  formatLikePrecedingText,
  type Line,
  readLines,
  replaceRangeWithLines,
  type TextPosition,
  toggleListItems,
} from './comment-field-lines.ts'
import {
  formatCommandForKey,
  normalizeTypedLink,
  restoreMentions,
  segmentsToCommentContent,
  splitAtMentions,
  suggestMentions,
  typedMention,
} from './comment-field-rules.ts'
import { hasFormatting, type Markup, readSegments, segmentsToMarkup } from './segments.ts'

/** Converts markup to the nodes that a browser would create from it. */
function nodeOf(markup: Markup): FieldNode {
  if (typeof markup === 'string') return { nodeName: '#text', textContent: markup, childNodes: [] }
  const childNodes = markup.children.map(nodeOf)
  // Mirrors the parts of a DOM node that the reader uses: an upper-case name, the joined text of
  // all descendants, and null for a missing attribute.
  return {
    nodeName: markup.tag.toUpperCase(),
    textContent: childNodes.map(({ textContent }) => textContent).join(''),
    childNodes,
    getAttribute: (name) => markup.attributes?.[name] ?? null,
  }
}
const read = (...children: Markup[]) => readSegments(nodeOf({ tag: 'div', children }))
const el = (tag: string, ...children: Markup[]): Markup => ({ tag, children })

test("reads the field's lines and lists as users see them", () => {
  // A block starts a new line, and empty lines at the end are dropped.
  expect(read('one', el('div', 'two'), el('div', el('br')), el('div', el('br')))).toEqual([{ t: 'one\ntwo' }])
  // Both tags for bold give the same style, so their text is merged into one segment. A
  // non-breaking space becomes an ordinary one.
  expect(read(el('b', 'a'), el('strong', 'b'), 'c\u00a0d')).toEqual([
    { t: 'ab', styles: ['b'] },
    { t: 'c d' },
  ])
  // Bold within bold is only listed once, so 'x' and 'y' have equal styles and are merged.
  expect(read(el('b', el('i', 'x', el('b', 'y'))))).toEqual([{ t: 'xy', styles: ['b', 'i'] }])
  const nested = el('ul', '\n', el('li', 'a', el('ul', el('li', 'b'))))
  // The whitespace between tags is ignored, and an item of the inner list becomes a further line
  // of the outer item.
  expect(read('x', el('br'), nested)).toEqual([
    { t: 'x' },
    { styles: ['ul'], children: [{ children: [{ t: 'a\nb' }] }] },
  ])
  // a line that the browser has put into a separate block
  expect(read('x', el('div', 'y', el('ul', el('li', 'a'), el('li', 'b')), 'c'), el('div', 'd'))).toEqual([
    { t: 'x\ny' },
    { styles: ['ul'], children: [{ children: [{ t: 'a' }] }, { children: [{ t: 'b' }] }] },
    { t: 'c\nd' },
  ])
  // A list ends the line even if it is inside an inline element, so 'b' doesn't join the 'x'
  // before it.
  expect(read(el('span', 'x', el('ul', el('li', 'a'))), 'b')).toEqual([
    { t: 'x' },
    { styles: ['ul'], children: [{ children: [{ t: 'a' }] }] },
    { t: 'b' },
  ])
})

test('a message is unchanged after it was put into the field and read again', () => {
  // Includes the cases that are easily lost on the way: adjacent mentions, an empty line, two
  // styles in a given order and an empty list item.
  const text: MessageSegment[] = [
    { t: 'Hi ' },
    { t: '@Ann', user_id: 'u1' },
    { t: '@Bo', user_id: 'u2' },
    { t: ' see\n\nthis', styles: ['i', 'b'] },
    { t: 'page', link: 'https://a.b/?c' },
    {
      styles: ['ol'],
      children: [{ children: [{ t: 'one' }, { t: '@Ann', user_id: 'u1' }] }, { children: [] }],
    },
    { t: 'end' },
  ]
  const back = readSegments(nodeOf({ tag: 'div', children: segmentsToMarkup(text) }))
  expect(back).toEqual(text)
  // A link with an unsupported scheme is dropped, but its text stays.
  expect(segmentsToMarkup([{ t: 'x', link: 'javascript:x' }])).toEqual(['x'])
  // Mentions alone don't count as formatting, so there is no `messageMeta` here.
  expect(segmentsToCommentContent(text.slice(0, 3), true)).toEqual({
    message: 'Hi @Ann@Bo',
    mentions: ['u1', 'u2'],
  })
  expect([
    hasFormatting(text),
    segmentsToCommentContent(text, true).messageMeta,
    segmentsToCommentContent(text, false).messageMeta,
  ]).toEqual([true, text, undefined])
  // pressing Enter at the end of a list adds an empty item, which isn't sent
  const list = (...items: string[]): MessageSegment => ({
    styles: ['ul'],
    children: items.map((t) => ({ children: t ? [{ t }] : [] })),
  })
  // Only the empty item at the end goes; the one in the middle stays.
  expect(segmentsToCommentContent([list('one', '', 'two', '')], true).messageMeta).toEqual([
    list('one', '', 'two'),
  ])
  // A list without any text disappears completely. What is left is plain, so `messageMeta` is
  // omitted too.
  expect(segmentsToCommentContent([{ t: 'end' }, list('')], true)).toEqual({ message: 'end', mentions: [] })
})

test('turns lines into list items and back, and inserts lines at the caret', () => {
  const { lines } = readLines(
    nodeOf(el('div', 'a\nb', el('ol', el('li', 'c', el('br'), 'd'), el('li', el('br'))), 'e\n\n')),
  )
  // Two spaces mark a line that continues the list item above it, as opposed to starting a new
  // one.
  const shown = (now: readonly Line[]) =>
    now.map(({ list, isWithin, children }) =>
      [list && (isWithin ? '  ' : `${list} `), ...children.map(({ t }) => t)].join(''),
    )
  expect(shown(lines)).toEqual(['a', 'b', 'ol c', '  d', 'ol ', 'e', ''])
  expect(shown(toggleListItems(lines, 1, 1, 'ol'))).toEqual(['a', 'ol b', 'ol c', '  d', 'ol ', 'e', ''])
  expect(shown(toggleListItems(lines, 3, 3, 'ol'))).toEqual(['a', 'b', 'c', 'd', 'ol ', 'e', ''])
  // The item changes its list type together with its continuation line, although 'd' is outside
  // the range.
  expect(shown(toggleListItems(lines, 1, 2, 'ul'))).toEqual(['a', 'ul b', 'ul c', '  d', 'ol ', 'e', ''])
  const written = (from: TextPosition, to: TextPosition, text: string) => {
    const made = replaceRangeWithLines(lines, from, to, formatLikePrecedingText(lines, from, text))
    return [...shown(made.lines), `${made.caret.line}:${made.caret.letter}`].join('|')
  }
  const place = (line: number, letter: number) => ({ line, letter })
  // Enter after 'c' starts a new item, and the continuation line 'd' now belongs to that one. The
  // caret is at its beginning.
  expect(written(place(2, 1), place(2, 1), '\n')).toBe('a|b|ol c|ol |  d|ol |e||3:0')
  expect(written(place(0, 1), place(5, 0), 'x\nyz')).toBe('ax|yze||1:2')
})

test('suggests people after an "@", and finds their names in messages', () => {
  // A letter directly before the "@" suggests an e-mail address, and a space ends the name.
  expect(['hi @an', '@', 'a@b', 'hi @a b', 'x @a@b'].map(typedMention)).toEqual(['an', '', null, null, null])
  // Chinese and Thai are written without spaces between words, so their letters may precede the
  // "@". A Latin letter still may not.
  expect(['请@同', 'ดู@', '请a@同'].map(typedMention)).toEqual(['同', '', null])
  const people = ['Joan', 'Lee Ann', 'Ann (UX)', 'Bo'].map((name) => ({ id: name, name, email: null }))
  // Names that start with the query come first, then those with a later word that does, then those
  // that merely contain it.
  expect(suggestMentions('an', people).map(({ name }) => name)).toEqual(['Ann (UX)', 'Lee Ann', 'Joan'])
  // The person in the third argument isn't offered first for an empty query, but still is when
  // their name is typed.
  expect(['', 'an'].map((query) => suggestMentions(query, people, 'Ann (UX)')[0]?.name)).toEqual([
    'Bo',
    'Ann (UX)',
  ])
  const turkish = ['İlker', 'Işıl'].map((name) => ({ id: name, name, email: null }))
  // Plain lower-casing turns "İ" into "i" plus a combining dot and "I" into "i" instead of "ı", so
  // a simple comparison would miss both names.
  expect(['ilk', 'ışı'].map((query) => suggestMentions(query, turkish)[0]?.name)).toEqual(['İlker', 'Işıl'])
  expect(splitAtMentions('Hi @Ann (UX), @Bo', people, ['Ann (UX)'])).toEqual([
    { text: 'Hi ', person: null },
    { text: '@Ann (UX)', person: 'Ann (UX)' },
    { text: ', @Bo', person: null },
  ])
  // Text that already has a style isn't searched for names.
  expect(restoreMentions([{ t: 'Hi @Ann (UX), @Bo' }, { t: '@Bo', styles: ['b'] }], people, ['Bo'])).toEqual([
    { t: 'Hi @Ann (UX), ' },
    { t: '@Bo', user_id: 'Bo' },
    { t: '@Bo', styles: ['b'] },
  ])
})

test('recognises formatting shortcuts, and accepts only supported links', () => {
  const key = { metaKey: false, ctrlKey: true, altKey: false, shiftKey: false }
  expect(formatCommandForKey({ ...key, code: 'KeyB' }, false)).toBe('bold')
  expect(formatCommandForKey({ ...key, code: 'KeyB' }, true)).toBeNull()
  expect(formatCommandForKey({ ...key, code: 'Digit7', shiftKey: true }, false)).toBe('insertOrderedList')
  expect(formatCommandForKey({ ...key, code: 'KeyX' }, false)).toBeNull()
  const typed = [' a.b/c ', 'mailto:x@y', 'javascript:x', '']
  expect(typed.map(normalizeTypedLink)).toEqual(['https://a.b/c', 'mailto:x@y', null, null])
})

test('names the files that cannot be added, and adds the others', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const said: string[] = []
  const host: AttachmentHost = {
    // Returns the type and size as the result, so the expectations show which bytes were stored: 2
    // for a file, 7 for a video's thumbnail.
    store: async (bytes, mime) => `${mime} ${bytes.length}`,
    async imageSize({ name }) {
      if (name === 'broken.png') throw new Error('no picture')
      return { width: 3, height: 4 }
    },
    videoThumbnail: async () => ({ width: 5, height: 6, png: new Uint8Array(7) }),
    showError: (message) => said.push(message),
  }
  const file = (name: string, type: string) => new File(['ab'], name, { type, lastModified: 1 })
  const files = [
    file('a.txt', 'text/plain'),
    file('broken.png', 'image/png'),
    file('a.png', 'image/png'),
    file('b.mp4', 'video/mp4'),
  ]
  const added = await uploadAttachments(host, [], files)
  expect(added).toMatchObject([
    { name: 'a.png', sha1: 'image/png 2', width: 3 },
    { name: 'b.mp4', thumb: 'image/png 7', height: 6 },
  ])
  // A wrong type and a failed upload have different messages, and neither stops the files that
  // follow.
  expect(said).toEqual(['Only images, GIFs and videos can be added: a.txt', "Couldn't upload broken.png"])
  // Both sides shrink to a quarter, which keeps the ratio of 2:1. Filling the window's width would
  // have given 900 by 450.
  expect(fitIntoWindow({ width: 2000, height: 1000 }, { width: 900, height: 660 })).toEqual({
    width: 500,
    height: 250,
  })
})
