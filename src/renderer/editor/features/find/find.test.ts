/*
 * Checks the search from the matching of single strings up to the finder that drives the panel.
 * The first tests call the pure functions for patterns, layers and style ids. The later ones build
 * small documents in a test editor and compare texts, selection and undo state after replacing.
 * The finder updates its results asynchronously, so its tests poll for them before they go on; a
 * step or replacement made too early would work on an incomplete list.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../../../shared/schema/index.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { bindVariable, createCollection, createVariable } from '../../variables/index.ts'
import { finderOf } from './finder.ts'
import { adjustCharacterStyleIds, replaceInLayers, replaceText } from './replace.ts'
import { createSearchPattern, findMatches, searchLayers } from './search.ts'
import { readPageForFind, readPageInParts, type SearchableLayer } from './searchable-layers.ts'

const PLAIN = { matchCase: false, wholeWords: false }
/**
 * Returns the matched pieces of the text, or null if the query gives no pattern. An empty array
 * therefore means that the query was valid but found nothing.
 */
const found = (text: string, query: string, options = {}) => {
  const pattern = createSearchPattern(query, { ...PLAIN, ...options })
  return pattern ? findMatches(text, pattern).map(([from, to]) => text.slice(from, to)) : null
}

// Each row holds a title, the text, the query, the options and the expected pieces. The pieces are
// cut from the original text, so ranges have to count characters that the comparison ignores:
// "hauptschiff" has 11 characters, but its match has 12 because of the soft hyphen.
test.each([
  ['no query', 'any', '', {}, null],
  ['a dot matches only a dot', 'a.c abc (a.c)', 'a.c', {}, ['a.c', 'a.c']],
  [
    'all characters with a meaning in regular expressions',
    '^$.*+?()[]{}|/-\\',
    '^$.*+?()[]{}|/-\\',
    {},
    ['^$.*+?()[]{}|/-\\'],
  ],
  ['overlaps count once', 'aaaa', 'aa', {}, ['aa', 'aa']],
  ['case', 'Buy buy', 'buy', { matchCase: true }, ['buy']],
  [
    'the Turkish dotted and dotless i',
    'İstanbul ISTANBUL ıstanbul',
    'istanbul',
    {},
    ['İstanbul', 'ISTANBUL', 'ıstanbul'],
  ],
  ['the Turkish i if case matters', 'İstanbul istanbul', 'istanbul', { matchCase: true }, ['istanbul']],
  ['typed quotes find curly ones', 'Don’t “go”', 'don\'t "go"', {}, ['Don’t “go”']],
  ['soft hyphens', 'Haupt\u00adschiff\u00adfahrt', 'hauptschiff', {}, ['Haupt\u00adschiff']],
  ['no part of a word with a soft hyphen', 'Haupt\u00adschiff', 'haupt', { wholeWords: true }, []],
  [
    'non-breaking and narrow spaces',
    '10\u00a0kg 10\u202fkg 10 kg',
    '10 kg',
    {},
    ['10\u00a0kg', '10\u202fkg', '10 kg'],
  ],
  ['accents that are stored as separate characters', 'Cafe\u0301 Café', 'café', {}, ['Cafe\u0301', 'Café']],
  ['accents that are typed as separate characters', 'Café', 'cafe\u0301', {}, ['Café']],
  ['no letter without its accent', 'Cafe\u0301 Café', 'cafe', {}, []],
  ['no part of an emoji', '👍🏽 👍 👩‍👩‍👧', '👍', {}, ['👍']],
  ['no member of a family emoji', '👩‍👩‍👧 👩', '👩', {}, ['👩']],
  ['no digit of a keycap emoji', '1️⃣ 1', '1', {}, ['1']],
  ['keycap emoji', '1️⃣ 1', '1️⃣', {}, ['1️⃣']],
  ['symbols shown as text or as emoji', '❤️ ❤ ❤️‍🔥', '❤', {}, ['❤️', '❤']],
  ['words', 'art cart art-work çart', 'art', { wholeWords: true }, ['art', 'art']],
  ['words next to an emoji', '❤️art', 'art', { wholeWords: true }, ['art']],
  ['words in brackets', 'a (b) c(b)', '(b)', { wholeWords: true }, ['(b)', '(b)']],
])('finds: %s', (_, text, query, options, expected) => {
  expect(found(text, query, options)).toEqual(expected)
})

test('finds each layer once, by its text rather than its name, and only layers of the chosen types', () => {
  const row = (id: string, type: string, more: Partial<SearchableLayer>): SearchableLayer => ({
    id,
    page: 'p',
    type,
    name: id,
    ...more,
  })
  // The names all contain "buy", so the expected differences come only from the text, the type and
  // the chosen filters. "buy one" also matches in its text, which wins over the name. "buy two"
  // falls back to its name because "Sell" doesn't match. The slice belongs to no filter and is
  // left out.
  const rows = [
    row('buy one', 'TEXT', { text: 'Buy now, buy more' }),
    row('buy two', 'TEXT', { text: 'Sell' }),
    row('buy set', 'FRAME', { stateGroup: true }),
    row('buy photo', 'ROUNDED_RECTANGLE', { media: 'IMAGE' }),
    row('buy line', 'LINE', {}),
    row('buy slice', 'SLICE', {}),
  ]
  const results = searchLayers(rows, 'buy', PLAIN)
  expect(results.map(({ id, filter, label }) => [id, filter, label])).toEqual([
    ['buy one', 'text', 'Buy now, buy more'],
    ['buy two', 'text', 'buy two'],
    ['buy set', 'component', 'buy set'],
    ['buy photo', 'image', 'buy photo'],
    ['buy line', 'shape', 'buy line'],
  ])
  expect(results.map(({ inText }) => inText)).toEqual([true, false, false, false, false])
  // Both matches in "Buy now, buy more" are kept in the one result, as start and exclusive end.
  expect(results[0]!.ranges).toEqual([
    [0, 3],
    [9, 12],
  ])
  // Leaves "buy set", which counts as a component because of stateGroup, and "buy photo", which
  // counts as an image because of its media.
  const types = ['component', 'image'] as const
  expect(searchLayers(rows, 'buy', { ...PLAIN, types })).toHaveLength(2)
})

// The last two columns are the style ids before and after. The list may be shorter than the text,
// and characters beyond its end have no style of their own. That is why removing "cde" gives []
// rather than [0, 0], and why [7, 7] stays the same when only later characters are replaced.
test.each([
  [
    'new text gets the style of the first character it replaces',
    'abcde',
    'cde',
    'fghij',
    [0, 0, 5, 5, 5],
    [0, 0, 5, 5, 5, 5, 5],
  ],
  ['the styled end is removed', 'abcde', 'cde', '', [0, 0, 5, 5, 5], []],
  ['fewer styles than characters', 'abcabc', 'c', 'xyz', [7, 7], [7, 7]],
  ['several matches', 'a-a-', 'a', 'bb', [1, 2, 3, 4], [1, 1, 2, 3, 3, 4]],
  ['no styles at all', 'abc', 'b', 'x', undefined, undefined],
])('styles after replacing: %s', (_, text, query, replacement, ids, expected) => {
  expect(adjustCharacterStyleIds(ids, replaceText(text, query, replacement, PLAIN).edits)).toEqual(expected)
})

// The following tests search a document.

const node = (guid: string, parent: string, position: string, more: object): EngineNodeChange =>
  ({
    guid,
    phase: 'CREATED',
    parentIndex: { guid: parent, position },
    size: { x: 100, y: 20 },
    transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    ...more,
  }) as EngineNodeChange
/**
 * The second argument goes into textData, next to the characters. Properties of the layer itself,
 * such as its name, are added by the caller.
 */
const text = (characters: string, more = {}) => ({
  type: 'TEXT',
  textData: { characters, ...more },
})

/**
 * Adds the root 0:0, so the given nodes must include the pages, with 0:0 as their parent.
 */
const documentOf = (nodes: readonly EngineNodeChange[]) =>
  ({
    type: 'NODE_CHANGES',
    sessionID: 1,
    nodeChanges: [{ guid: '0:0', phase: 'CREATED', type: 'DOCUMENT' }, ...nodes],
  }) as never

/**
 * Two pages. Home has the component 1:1 with the text 1:2, the instance 1:3, which takes over that
 * text, and the instance 1:4, which overrides it with "Buy two". Shop has 1:5, whose last four
 * characters, "this", have their own style.
 */
const DOCUMENT = [
  node('0:1', '0:0', '!', { type: 'CANVAS', name: 'Home' }),
  node('0:2', '0:0', '"', { type: 'CANVAS', name: 'Shop' }),
  node('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
  node('1:2', '1:1', '!', { ...text('Buy'), name: 'Label' }),
  node('1:3', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
  node('1:4', '0:1', '#', {
    type: 'INSTANCE',
    symbolData: {
      symbolID: '1:1',
      symbolOverrides: [{ guidPath: { guids: ['1:2'] }, textData: { characters: 'Buy two' } }],
    },
  }),
  node('1:5', '0:2', '!', {
    ...text('Buy this', {
      characterStyleIDs: [0, 0, 0, 0, 3, 3, 3, 3],
      styleOverrideTable: [{ styleID: 3, fontSize: 40 }],
    }),
    name: 'Title',
  }),
]

const open = () => createTestEditor(documentOf(DOCUMENT))
/**
 * Reads the component's text, the same text inside both instances and the title on the second
 * page. An id such as "I1:3;1:2" means layer 1:2 inside instance 1:3.
 */
const characters = (ed: Awaited<ReturnType<typeof open>>) =>
  Object.fromEntries(
    ['1:2', 'I1:3;1:2', 'I1:4;1:2', '1:5'].map((id) => [id, ed.engine.readNode(id)?.textData?.characters]),
  )

test('replaces text in components, and in instances only where they override it', async () => {
  const ed = await open()
  const rows = readPageForFind(ed, '0:1')
  expect(rows.map(({ id, parent }) => [id, parent])).toEqual([
    ['1:1', undefined],
    ['1:2', 'Button'],
    ['1:3', undefined],
    ['I1:3;1:2', 'Button'],
    ['1:4', undefined],
    ['I1:4;1:2', 'Button'],
  ])
  const request = { ...PLAIN, query: 'buy', replaceWith: 'Buy it' }
  // All three matching texts count as changed, although the one in 1:3 only follows its component.
  expect(replaceInLayers(ed, request, searchLayers(rows, 'buy', PLAIN)).changed).toBe(3)
  expect(characters(ed)).toMatchObject({ '1:2': 'Buy it', 'I1:3;1:2': 'Buy it', 'I1:4;1:2': 'Buy it two' })
  // Instance 1:3 must not get an override of its own. With one, it would no longer follow later
  // changes of the component.
  expect(ed.engine.readNode('1:3')?.symbolData?.symbolOverrides ?? []).toEqual([])
  expect(ed.engine.undoState().undoLabel).toBe('Replace all')
  // A single undo has to take back all the replacements.
  ed.engine.undo()
  expect(characters(ed)).toMatchObject({ '1:2': 'Buy', 'I1:3;1:2': 'Buy', 'I1:4;1:2': 'Buy two' })
  // replace text inside one instance: its component stays unchanged
  const inner = searchLayers(rows, 'buy', PLAIN).filter(({ id }) => id === 'I1:3;1:2')
  // The component's text isn't among the results this time, so the new text has to be stored in
  // the instance.
  expect(replaceInLayers(ed, request, inner).changed).toBe(1)
  expect(ed.engine.undoState().undoLabel).toBe('Replace')
  expect(characters(ed)).toMatchObject({ '1:2': 'Buy', 'I1:3;1:2': 'Buy it' })
})

test('does not replace text that comes from a variable', async () => {
  const ed = await open()
  const collection = createCollection(ed)!
  const value = { kind: 'literal', value: 'Buy now' } as const
  const words = createVariable(ed, collection, 'STRING', '', value)!
  // From here on the variable supplies the text of 1:5, so "Buy this" becomes "Buy now". It still
  // matches the query, but replacing has to report it as driven and leave it alone.
  bindVariable(ed, ['1:5'], 'TEXT_DATA', words)
  expect(ed.engine.readNode('1:5')?.textData?.characters).toBe('Buy now')
  const found = searchLayers(readPageForFind(ed, '0:2'), 'buy', PLAIN)
  const request = { ...PLAIN, query: 'buy', replaceWith: 'Sell' }
  expect(replaceInLayers(ed, request, found)).toEqual({ changed: 0, driven: 1 })
  expect(ed.engine.readNode('1:5')?.textData?.characters).toBe('Buy now')
})

test('updates the results when the query, the scope or the document changes', async () => {
  const ed = await open()
  const finder = finderOf(ed)
  const results = () => expect.poll(() => finder.get().results.map(({ id }) => id))
  finder.open()
  // "this" occurs only in the title on the second page, so the search of the current page finds
  // nothing.
  finder.set({ query: 'this' })
  await results().toEqual([])
  finder.set({ scope: 'all' })
  // the results of the previous search are gone, so that nothing can be replaced in them
  expect(finder.get()).toEqual({ results: [], done: false })
  await results().toEqual(['1:5'])
  // There is no current result yet, so the step goes to index 0. It also has to open the second
  // page and select the layer there.
  finder.step(1)
  expect([ed.store.page, ed.selection, finder.state?.at]).toEqual(['0:2', ['1:5'], 0])
  finder.set({ replaceWith: 'the big one' })
  expect(finder.replaceAndShowNext().changed).toBe(1)
  // The 4 styled characters of "this" become the 11 of "the big one", all with style 3, and the 4
  // characters before them keep style 0.
  expect(ed.engine.readNode('1:5')?.textData?.characterStyleIDs).toEqual([0, 0, 0, 0, ...Array(11).fill(3)])
  // Checked without polling: the replaced text no longer matches and has to leave the results at
  // once.
  expect(finder.get().results).toEqual([])
  ed.engine.undo()
  // The query is unchanged, so the result comes back only because the finder notices the undo in
  // the document.
  await results().toEqual(['1:5'])
})

test('replaces each text only once, even if the new text contains the old one', async () => {
  const ed = await open()
  const finder = finderOf(ed)
  const results = () => expect.poll(() => finder.get().results.length)
  finder.open()
  finder.set({ query: 'buy', replaceWith: 'Buy it' })
  await results().toBe(3)
  // Three presses are enough to bring all three texts to their final state.
  for (let press = 0; press < 3; press++) finder.replaceAndShowNext()
  // the replaced texts still match
  await results().toBe(3)
  // "Buy it" still contains "buy", so the finder has to remember what it has replaced. Otherwise
  // these presses would produce "Buy it it".
  for (let press = 0; press < 3; press++) expect(finder.replaceAndShowNext().changed).toBe(0)
  const words = ['1:2', 'I1:3;1:2', 'I1:4;1:2'].map((id) => ed.engine.readNode(id)?.textData?.characters)
  expect(words).toEqual(['Buy it', 'Buy it', 'Buy it two'])
})

test('moves on to the next text after each replacement, even if the replaced ones still match', async () => {
  const ids = ['1:1', '1:2', '1:3', '1:4']
  // The positions are consecutive characters, so the texts are found in the order of their ids.
  const texts = ids.map((id, i) => node(id, '0:1', '!"#$'[i]!, text(`Buy ${id}`)))
  const ed = await createTestEditor(documentOf([...DOCUMENT.slice(0, 2), ...texts]))
  const finder = finderOf(ed)
  const labels = () => finder.get().results.map(({ label }) => label)
  finder.open()
  finder.set({ query: 'buy', replaceWith: 'Buy it' })
  await expect.poll(labels).toHaveLength(4)
  const way = []
  for (let press = 0; press < 4; press++) {
    finder.replaceAndShowNext()
    way.push(ed.selection[0])
    // The expected number equals the index of the press. The first press only goes to 1:1 and
    // replaces nothing; each later one replaces the text it stands on and moves on, so 3 are
    // replaced after the fourth.
    await expect.poll(() => labels().filter((label) => label.startsWith('Buy it'))).toHaveLength(press)
  }
  expect(way).toEqual(ids)
})

test('finds changed text on all pages, also in instances and new layers', async () => {
  // An instance on the second page of a component on the first, so that one change has to update
  // results on both pages.
  const elsewhere = node('1:6', '0:2', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } })
  const ed = await createTestEditor(documentOf([...DOCUMENT, elsewhere]))
  const finder = finderOf(ed)
  const results = () => expect.poll(() => finder.get().results.map(({ id }) => id))
  finder.open()
  finder.set({ query: 'sell', scope: 'all' })
  await results().toEqual([])
  const label = { textData: { characters: 'Sell' } }
  ed.engine.setProps(['1:2'], label)
  // Only the component's text was changed, but the instances that take it over have to be found
  // too. 1:4 is missing because it overrides the text.
  await results().toEqual(['1:2', 'I1:3;1:2', 'I1:6;1:2'])
  ed.engine.setProps(['1:5'], label)
  // The new result takes its place in document order, before the instance that follows it on the
  // page, instead of being added at the end.
  await results().toEqual(['1:2', 'I1:3;1:2', '1:5', 'I1:6;1:2'])
})

// Builds a section with three frames of 700 layers each, so 2103 of the page's 2106 layers belong
// to one top-level container. Splitting only between top-level layers would make a part far too
// large.
test('reads a large container in parts, with each layer once and in the right order', async () => {
  const ed = await createTestEditor(
    documentOf([
      node('0:1', '0:0', '!', { type: 'CANVAS', name: 'Home' }),
      node('1:1', '0:1', '!', { type: 'FRAME', name: 'Before' }),
      node('1:2', '0:1', '"', { type: 'SECTION', name: 'Designs' }),
      node('1:3', '0:1', '#', { type: 'FRAME', name: 'After' }),
      ...Array.from({ length: 3 }, (_, i) => node(`2:${i}`, '1:2', `${i}`, { type: 'FRAME', name: `S${i}` })),
      ...Array.from({ length: 3 * 700 }, (_, i) =>
        node(`3:${i}`, `2:${i % 3}`, `${String(i).padStart(5, '0')}`, { type: 'FRAME', name: `L${i}` }),
      ),
    ]),
  )
  const parts = [...readPageInParts(ed, '0:1')]
  const names = parts.flat().map(({ name }) => name)
  // Layer i belongs to frame i % 3, so frame 1 holds L1, L4, L7 and so on. The padded positions
  // make the order of the strings match that of the numbers.
  const screen = (at: number) => [`S${at}`, ...Array.from({ length: 700 }, (_, i) => `L${i * 3 + at}`)]
  expect(names).toEqual(['Before', 'Designs', ...screen(0), ...screen(1), ...screen(2), 'After'])
  expect(parts.every(({ length }) => length <= 1000)).toBe(true)
  // A layer has to keep its parent's name wherever the parts are divided: 4 % 3 is 1, so L4
  // belongs to S1.
  expect(parts.flat().find(({ name }) => name === 'L4')?.parent).toBe('S1')
})
