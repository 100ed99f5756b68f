/*
 * Checks the conversions between Markdown, HTML and plain text with short notes. The cases
 * concentrate on text that looks like markup but has to survive, such as snake_case, escaped signs
 * and code blocks.
 */
import { expect, test } from 'vitest'
import {
  htmlToMarkdown,
  htmlToPlainText,
  markdownToPlainText,
  parseMarkdownLines,
  removeInlineMarkup,
} from './markdown.ts'

test.each([
  ['**Bold** and __more__, ~~gone~~', 'Bold and more, gone'],
  ['an *aside* and _another_', 'an aside and another'],
  ['snake_case_name, 2*3*4', 'snake_case_name, 2*3*4'],
  ['\\*kept\\* and \\_so\\_', '*kept* and _so_'],
  ['[a link](https://a.test) [](b)`code`', 'a link code'],
])('%s', (markdown, plain) => {
  expect(removeInlineMarkup(markdown)).toBe(plain)
})

test('splits a note into lines', () => {
  const note = '#Title\n\n- one *item*\n3) three\n-plain\n```\n  **code**\n```\nend'
  expect(markdownToPlainText(note)).toBe('Title\n• one item\n3. three\n-plain\n**code**\nend')
  // The blank line and both fences give no entry, which leaves six lines from nine.
  expect(parseMarkdownLines(note).map((line) => line.heading)).toEqual([
    true,
    false,
    false,
    false,
    false,
    false,
  ])
})

test('converts notes from HTML', () => {
  const html = '<div>A &amp;lt; B</div><ul><li class="x">one</li><li>two</li></ul><BR/><p>end</p>'
  // "&amp;lt;" must become "&lt;" and not "<", which requires that "&amp;" is decoded last.
  expect(htmlToMarkdown(html)).toBe('A &lt; B\n- one\n- two\n\nend')
  expect(htmlToPlainText(html)).toContain('• one\n• two')
  // Without a "<", the note counts as Markdown and its entities stay.
  expect(htmlToMarkdown('a &amp; b')).toBe('a &amp; b')
  expect(htmlToPlainText('a &amp; b')).toBe('a & b')
})
