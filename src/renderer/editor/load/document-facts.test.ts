/*
 * Builds small documents from node changes and checks what `collectDocumentFacts` derives from
 * them: the fonts on each page, and whether the text needs a fallback font.
 */
import { expect, test } from 'vitest'
import { NodeTable } from '../../../shared/document/index.ts'
import type { NodeChange } from '../../../shared/schema/index.ts'
import { collectDocumentFacts } from './document-facts.ts'

const id = (localID: number) => ({ sessionID: 1, localID })
const font = (family: string, style = 'Regular') => ({ fontName: { family, style, postscript: '' } })
/**
 * `more` is spread last, so it can replace the default type FRAME. Without a parent, the node has
 * no `parentIndex` at all.
 */
const node = (n: number, parent: number | null, more: NodeChange): NodeChange => ({
  guid: id(n),
  phase: 'CREATED',
  type: 'FRAME',
  ...(parent === null ? {} : { parentIndex: { guid: id(parent), position: '!' } }),
  ...more,
})
const facts = (...nodeChanges: NodeChange[]) =>
  collectDocumentFacts(NodeTable.fromMessage({ type: 'NODE_CHANGES', nodeChanges }))
const byPage = (...nodes: NodeChange[]) =>
  Object.fromEntries(
    [...facts(...nodes).fontsByPage].map(([page, fonts]) => [
      page,
      fonts.map((f) => `${f.family} ${f.style}`),
    ]),
  )

const PAGES = [
  node(1, null, { type: 'CANVAS' }),
  node(2, null, { type: 'CANVAS' }),
  node(3, null, { type: 'CANVAS' }),
]

// Page 2 gets the override's font and those of the main component on page 1. An empty style is
// listed as Regular, and an empty family is left out. Layers 30 and 40 never reach a page through
// their parents, so their fonts are missing, and the empty third page has no entry.
test('lists the fonts on each page, including those in instances, and ignores cycles', () => {
  expect(
    byPage(
      ...PAGES,
      node(10, 1, { type: 'SYMBOL' }),
      node(11, 10, {
        type: 'TEXT',
        ...font('Main', ''),
        textData: { styleOverrideTable: [font('Run', 'Bold')] },
      }),
      // The main component contains an instance of itself.
      node(12, 10, { type: 'INSTANCE', symbolData: { symbolID: id(10) } }),
      node(20, 2, {
        type: 'INSTANCE',
        symbolData: { symbolID: id(10), symbolOverrides: [font('Override')] },
      }),
      node(30, 31, { type: 'TEXT', ...font('Loop') }),
      node(31, 30, {}),
      node(40, 40, { type: 'TEXT', ...font('Own parent') }),
      node(41, 1, { type: 'TEXT', ...font('') }),
    ),
  ).toEqual({
    '1:1': ['Main Regular', 'Run Bold'],
    '1:2': ['Override Regular', 'Main Regular', 'Run Bold'],
  })
})

// Accented Latin, Cyrillic, arrows and fractions need no fallback font, while Hebrew, Japanese and
// emoji do.
test.each([
  ['Crème brûlée → ½ “Привет”', false],
  ['שלום', true],
  ['日本語', true],
  ['👋', true],
])('%s needs a fallback font: %s', (characters, needed) => {
  expect(facts(...PAGES, node(5, 1, { type: 'TEXT', textData: { characters } })).needsFallbackFont).toBe(
    needed,
  )
})
