/*
 * Pins the exact results of `mergeText` when two people change one text. The typing tests replay
 * keystrokes one merge at a time and feed each result back in as the current text, while each
 * person's base and incoming text follow their own typing. Later tests cover long texts, numbers
 * and styles. The last one hashes the results for generated texts, which depend on a fixed seed
 * and on the order in which random numbers are drawn.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { mergeText } from './merge-text.ts'

it('keeps words in one piece that two people type at the same position without seeing each other', () => {
  const merge = (base: string, now: string, next: string) =>
    mergeText({ characters: base }, { characters: now }, { characters: next }).characters
  let all = 'A  day'
  // Neither typist's base contains the other's letters; only `all` has both. The first round gives
  // "A g day" and then "A rg day", because an incoming letter goes directly behind the character
  // it followed. That puts "rare" before "good".
  for (let i = 0; i < 4; i++)
    for (const word of ['good', 'rare'])
      all = merge(`A ${word.slice(0, i)} day`, all, `A ${word.slice(0, i + 1)} day`)
  expect(all).toBe('A raregood day')
})

it('keeps typed words in one piece when somebody else replaces the whole text', () => {
  const [old, fresh] = ['Boats leave at noon from the pier', 'We meet by the old lighthouse and walk']
  const typed = 'quickly, every day'
  // `old.slice(11)` begins with the space after "leave", so the typed text stands between two
  // spaces.
  const withTyped = (count: number) => ({
    characters: `Boats leave ${typed.slice(0, count)}${old.slice(11)}`,
  })
  let now = { characters: fresh }
  for (let i = 0; i < typed.length; i++) now = mergeText(withTyped(i), now, withTyped(i + 1))
  expect(now.characters).toContain('every day')
  // The length shows that each of the 18 typed characters was inserted exactly once, wherever the
  // first ones ended up.
  expect(now.characters).toHaveLength(fresh.length + typed.length)
})

it('keeps the position of typed characters when others delete those before it', () => {
  const merge = (now: string, next: string) =>
    mergeText({ characters: 'some words' }, { characters: now }, { characters: next }).characters
  expect(merge('some wor', 'some words, more')).toBe('some wor, more')
  // The "x" was typed behind "wo", which is gone, so it moves back to the nearest character before
  // it that is left, the space.
  expect(merge('some ds', 'some woxrds')).toBe('some xds')
})

it('merges pasted texts of any length, and changes made in them', () => {
  const pasted = 'many words '.repeat(15_000)
  const merged = mergeText(
    { characters: 'A day' },
    { characters: 'A day!' },
    { characters: `A ${pasted}day` },
  )
  expect(merged.characters).toBe(`A ${pasted}day!`)
  // Both texts now have over 165,000 characters, so a table comparing each character with each
  // would need some 27 billion cells. The repeated words also offer few unique places to align by.
  const typed = mergeText(
    merged,
    { characters: `${merged.characters}!` },
    { characters: `1${merged.characters}` },
  )
  expect(typed.characters).toBe(`1A ${pasted}day!!`)
})

// `from` is the base, `now` the current text, `next` the incoming one and `is` the expected
// result. An incoming number replaces the current one, but a deletion doesn't remove a number that
// the other person changed. Number and letters merge separately only if each person changed just
// one of them: "Room 12 B" and "Room 14 A" give "Room 14 B", but "13.80 EUR" and "14 USD" give "14
// USD".
it.each([
  {
    what: 'the last of two prices',
    from: 'Soup 6.50',
    now: 'Soup 12.11',
    next: 'Soup 41.70',
    is: 'Soup 41.70',
  },
  { what: 'a price that is typed on', from: 'Soup 1', now: 'Soup 4', next: 'Soup 12', is: 'Soup 12' },
  {
    what: 'a price that others wrote while it went',
    from: 'Soup 6.50',
    now: 'Soup 6.90',
    next: 'Soup ',
    is: 'Soup 6.90',
  },
  {
    what: 'words beside it',
    from: 'Soup 6.50',
    now: 'Fish soup 7.90',
    next: 'Soup 6.80',
    is: 'Fish soup 6.80',
  },
  { what: 'two prices', from: '6.50 or 8.50', now: '6.90 or 8.50', next: '6.50 or 8.80', is: '6.90 or 8.80' },
  { what: 'a stop behind it', from: 'Soup 12', now: 'Soup 14', next: 'Soup 12.', is: 'Soup 14.' },
  { what: 'the last with its sign', from: '6.50 €', now: '12.11 €', next: '41.7', is: '41.7' },
  { what: 'the last with its money', from: '€6.50', now: '$7.20', next: '€8.90', is: '€8.90' },
  { what: 'sizes in a row', from: '36 38', now: '36 38 40', next: '34 38', is: '34 38 40' },
  { what: 'one of two new prices', from: 'Soup ', now: 'Soup 14 €', next: 'Soup 9 each', is: 'Soup 9 each' },
  { what: 'a point before the sign', from: '13 €', now: '14 €', next: '13. €', is: '13. €' },
  { what: 'the name of its money', from: '9 EUR', now: '13.80 EUR', next: '14 USD', is: '14 USD' },
  { what: 'a room and its letter', from: 'Room 12 A', now: 'Room 12 B', next: 'Room 14 A', is: 'Room 14 B' },
  { what: 'an hour and its half', from: '5 PM', now: '6 PM', next: '5 AM', is: '6 AM' },
  { what: 'both of two new sizes', from: '36 38', now: '36 38 40', next: '36 38 42', is: '36 38 42 40' },
  {
    what: 'signs of icon fonts',
    from: '\ue000 12',
    now: '\ue001 14',
    next: '\ue000 9 \ue002',
    is: '\ue001 9 \ue002',
  },
  { what: 'a stop that was there', from: 'Soup 12', now: 'Soup 12.', next: 'Soup 14', is: 'Soup 14.' },
  { what: 'letters', from: 'Hall A1', now: 'Hall A1b', next: 'Hall A1c', is: 'Hall A1cb' },
])('keeps $what where two write in the place of a number', ({ from, now, next, is }) => {
  const merged = mergeText({ characters: from }, { characters: now }, { characters: next })
  expect(merged.characters).toBe(is)
})

it('keeps a price bold when one person formats it and another changes it', () => {
  const bold = [{ styleID: 1, fontWeight: 700 }]
  const [base, next] = ['Soup 6.50', 'Soup 12.80'].map((characters) => ({ characters }))
  const now = { ...base, characterStyleIDs: [0, 0, 0, 0, 0, 1, 1, 1, 1], styleOverrideTable: bold }
  // "12.80" is one character longer than "6.50", so its last character takes the style of the old
  // price's last one.
  const both = { ...next, characterStyleIDs: [0, 0, 0, 0, 0, 1, 1, 1, 1, 1], styleOverrideTable: bold }
  expect(mergeText(base!, now, next!)).toEqual(both)
  expect(mergeText(base!, next!, now)).toEqual(both)
})

it('merges texts with the same result as before, since stored changes are merged again whenever a file is opened', () => {
  let seed = 1
  const below = (count: number) => {
    // The product stays below 2^53, so the numbers are exact and the sequence is the same on every
    // run.
    seed = (seed * 48271) % 2147483647
    return seed % count
  }
  const words = ['a', 'b', ' ', 'plan', 'to ', '\n', '12', '.50', ' €', 'EUR ', '😀']
  const write = (count: number) => Array.from({ length: count }, () => words[below(words.length)]!).join('')
  const edit = (text: string) => {
    for (let i = 1 + below(below(10) ? 4 : 40); i > 0; i--) {
      const at = below(text.length + 1)
      // Positions count UTF-16 units, so an edit can cut an emoji in half. Three times in five
      // nothing is deleted, otherwise up to five units.
      text = text.slice(0, at) + write(below(3)) + text.slice(at + (below(5) < 3 ? 0 : below(6)))
    }
    return text
  }
  // Style ids change every eight characters: 0, 1, 2, then 0 again. `Array.from` counts an emoji
  // once, so such texts have fewer ids than units, and the missing ones count as 0. Both ids can
  // get the same font size, which makes them one style in the result.
  const style = (characters: string) => ({
    characters,
    characterStyleIDs: Array.from(characters, (_, i) => (i >> 3) % 3),
    styleOverrideTable: [1, 2].map((styleID) => ({ styleID, fontSize: 10 + below(3) })),
    lines: characters.split('\n').map(() => ({ lineType: 'PLAIN', indentationLevel: below(2) })),
  })
  const digest = createHash('sha1')
  for (let i = 0; i < 1500; i++) {
    const base = write(below(i % 10 ? 20 : 300))
    // Every third round has styles and paragraph settings. An additional or reordered call of
    // `below` changes all later texts and thus the digest.
    const texts = [base, edit(base), edit(base)].map((text) => (i % 3 ? { characters: text } : style(text)))
    // `JSON.stringify` escapes lone halves of an emoji, so different halves stay distinct in the
    // hash.
    digest.update(JSON.stringify(mergeText(...(texts as Parameters<typeof mergeText>))))
  }
  // to change the result, raise PROTOCOL_VERSION and keep the former rule for stored changes
  expect(digest.digest('hex')).toBe('8fa17ca030c7ec4047df3d8e10194b6e2acf394a')
})
