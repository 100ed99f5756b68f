/*
 * Checks the HTML made from an answer's text: which marks turn into bold text, code or lists, and
 * which stay as typed, such as empty marks, mixed lines and HTML tags.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { renderAnswerText } from './markup.tsx'

test.each([
  ['a **bold** word', '<p>a <strong>bold</strong> word</p>'],
  ['**** and `` stay', '<p>**** and `` stay</p>'],
  ['`code`', '<p><code>code</code></p>'],
  ['- one\n- two', '<ul><li>one</li><li>two</li></ul>'],
  ['- one\ntwo', '<p>- one<br/>two</p>'],
  ['1. one\n2. two', '<ul><li>one</li><li>two</li></ul>'],
  ['-word', '<p>-word</p>'],
  ['\n\none\n\n\ntwo\n', '<p>one</p><p>two</p>'],
  ['# <img src=x onerror=alert(1)>', '<p># &lt;img src=x onerror=alert(1)&gt;</p>'],
])('%j', (text, html) => {
  expect(renderToStaticMarkup(renderAnswerText(text))).toBe(html)
})
