import { expect, test } from 'vitest'
import { splitEmailList } from './emails.ts'

test.each([
  ['ada@example.com, bo@example.com;\n cy  ada@example.com', 'ada@example.com|bo@example.com|cy'],
  ['Ada Lovelace <ada@example.com>', 'ada@example.com'],
  ['"Lovelace, Ada" <ada@example.com>; Bo < bo@example.com >\nCy <cy@example.com>', 'ada@|bo@|cy@'],
  // lines pasted into a single-line field lose their line breaks
  ['Ada <ada@example.com>Bo <bo@example.com>', 'ada@|bo@'],
  ['"ada@example.com" <ada@example.com>', 'ada@'],
  // an address followed by a person's name is kept
  ['bo@example.com Ada <ada@example.com>', 'bo@|ada@'],
  ['cy, Ada <ada@example.com>', 'cy|ada@'],
  // incomplete input while the user is typing
  ['Ada Lovelace <ada@example.com', 'ada@'],
  ['Ada Lovelace <', 'Ada|Lovelace'],
  [' ,;"" ', ''],
])('reads %j', (text, found) => {
  expect(splitEmailList(text).join('|')).toBe(found.replace(/@(?=\||$)/g, '@example.com'))
})
