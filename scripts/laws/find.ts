/*
 * Checks text search and replacement on a page against a small model of its own. A random case
 * becomes a document with a component, a card that nests it, placed instances and text layers. The
 * model predicts which words the text layers show, where the query occurs in them and what
 * replacing leaves behind. Shown words are checked first, then matches, replaced words with their
 * styles, and finally undo. Builder and model each derive layer ids and ignore ineffective
 * settings from the case, so a change to one needs the same change in the other.
 */
import { documentOf, layer } from '../../engine/fixture.ts'
import type { NodeRecord } from '../../engine/index.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { createTestEditor } from '../../src/renderer/editor/controller/fixture.ts'
import { replaceInLayers } from '../../src/renderer/editor/features/find/replace.ts'
import { searchLayers } from '../../src/renderer/editor/features/find/search.ts'
import { readPageForFind } from '../../src/renderer/editor/features/find/searchable-layers.ts'
import { decodeMessage } from '../../src/shared/schema/index.ts'
import { describeFirstDifference, recordsAsJson } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'

/** A random text layer. */
interface TextLayerCase {
  words: string
  name: string
  inComponent: boolean
  isHidden: boolean
  inCapitals: boolean
  /** Whether the layer's last word has another font size than the rest. */
  isStyled: boolean
  /** A variable or component property that sets the layer's text, if any. */
  by: 'variable' | 'property' | null
}

/** An instance of the main component, or of a card that contains such an instance. */
interface InstanceCase {
  isCard: boolean
  isDark: boolean
  /**
   * Applied in order, so the last entry for a layer wins. The index may point past the last text,
   * at a layer outside the component or at one set by a variable; such entries have no effect.
   */
  retyped: { nth: number; words: string }[]
}

interface Case {
  texts: TextLayerCase[]
  instances: InstanceCase[]
  query: string
  replaceWith: string
  matchCase: boolean
  wholeWords: boolean
  /** Index of the only match to replace; null replaces all. */
  only: number | null
}

/**
 * Several entries are near twins: Café composed and decomposed, a plain and a no-break space, a
 * heart with and without its variation selector. Taken as a pattern, a.c would also match abc, and
 * $& as a replacement pattern would insert the match instead of itself.
 */
const WORDS = [
  ...[
    'Buy',
    'buy',
    'BUY',
    'now',
    'Buy now',
    'İstanbul',
    'ISTANBUL',
    'ısı',
    'ışık',
    'Café',
    'Cafe\u0301',
    'cafe',
  ],
  ...[
    '👍',
    '👍🏽',
    '👩‍👩‍👧',
    '👩',
    '❤️',
    '❤️‍🔥',
    '1️⃣',
    '1',
    '❤',
    '10\u00a0kg',
    '10 kg',
    'don’t',
    "don't",
    'a.c',
    'abc',
    '$1',
    '$&',
    'Straße',
  ],
  ...[
    'Haupt\u00adschiff',
    'x\ny',
    '(b)',
    'Çağrı',
    'çağ',
    'naïve',
    '“go”',
    'привет',
    'A',
    'n',
    'i',
    'I',
    '50%',
  ],
]
const VALUES = { light: 'Buy now', dark: 'İstanbul cafe' }

const randomPhrase = (d: Dice) =>
  Array.from({ length: d.int(1, 4) }, () => d.of(WORDS)).join(d.of([' ', ' ', ' ', '']))

const randomTextLayer = (d: Dice): TextLayerCase => ({
  words: randomPhrase(d),
  name: d.of([...WORDS, 'Title']),
  inComponent: d.is(0.5),
  isHidden: d.is(0.15),
  inCapitals: d.is(0.15),
  isStyled: d.is(0.4),
  by: d.of([null, null, null, null, 'variable', 'property'] as const),
})

// ---------------------------------------------------------------- a simple reference search, character by character

const signs = new Intl.Segmenter('en', { granularity: 'grapheme' })
const QUOTES: Readonly<Record<string, string>> = { '‘': "'", '’': "'", '“': '"', '”': '"' }
/**
 * Looks at the first code point only, so a letter with a combining mark counts, and so does a
 * keycap, which begins with its digit. Undefined, the neighbour beyond either end of a text,
 * doesn't count.
 */
const isWordCharacter = (sign: string | undefined) => !!sign && /^[\p{L}\p{N}_]/u.test(sign)

/** Splits a text into visible characters (graphemes) with their indexes. Soft hyphens are dropped. */
const visibleCharacters = (text: string) =>
  [...signs.segment(text)]
    .map(({ segment, index }) => ({ sign: segment.replaceAll('\u00ad', ''), index }))
    .filter(({ sign }) => sign)

/**
 * Compares whole graphemes, so a lone 👩 doesn't match a family emoji that begins with it. Accents
 * count even when case is ignored.
 */
function isSameCharacter(a: string, b: string, matchCase: boolean): boolean {
  const plain = (sign: string) => {
    const one = (QUOTES[sign] ?? sign)
      .normalize('NFC')
      .replace(/\p{Zs}/gu, ' ')
      .replace('\ufe0f', '')
    return matchCase ? one : /^[iıIİ]$/.test(one) ? 'i' : one.toLowerCase()
  }
  return plain(a) === plain(b)
}

/**
 * Returns start and exclusive end in UTF-16 units, from left to right and without overlap. The
 * query needs at least one visible character, as the generated ones have.
 */
function findMatches(text: string, { query, matchCase, wholeWords }: Case): [number, number][] {
  const [all, wanted] = [visibleCharacters(text), visibleCharacters(query)]
  const places: [number, number][] = []
  for (let at = 0; at + wanted.length <= all.length; at++) {
    const end = at + wanted.length
    if (!wanted.every(({ sign }, i) => isSameCharacter(sign, all[at + i]!.sign, matchCase))) continue
    // True if position a falls between two word characters. In Buynow, the query Buy ends at 3,
    // between y and n, so a whole-word search drops it.
    const cuts = (a: number) => isWordCharacter(all[a - 1]?.sign) && isWordCharacter(all[a]?.sign)
    if (wholeWords && (cuts(at) || cuts(end))) continue
    const last = all[end - 1]!
    // The end is measured in the original text, not by counting compared characters. Hauptschiff
    // with its soft hyphen has 11 compared characters but 12 units, so its range is 0 to 12.
    places.push([all[at]!.index, last.index + signs.segment(text).containing(last.index)!.segment.length])
    at = end - 1
  }
  return places
}

/**
 * Replaces some ranges of a text. Also works on the result of `characterSizes`, which has one letter for the style of
 * each character.
 */
function replaceRanges(
  text: string,
  ranges: readonly [number, number][],
  replacementAt: (from: number) => string,
): string {
  let result = text
  // Goes from the last range to the first, because a replacement of another length shifts
  // everything after it. The ranges must be ascending and must not overlap. Slicing inserts $&
  // literally, where String.replace would expand it.
  for (const [from, to] of ranges.toReversed())
    result = result.slice(0, from) + replacementAt(from) + result.slice(to)
  return result
}

// ---------------------------------------------------------------- the document

const refOf = (nth: number) => `2:${nth + 1}`

/**
 * Ids are fixed by role: 1:1 is the component, 1:2 the card, 1:3 the component's instance in the
 * card, 2:n the texts and 3:n the placed instances. expectedTexts builds the same ids.
 */
async function openDocument({ texts, instances }: Case) {
  const text = ({ words, name, ...each }: TextLayerCase, nth: number) => {
    // Start of the last word, or 0 without a space, since lastIndexOf then gives -1. Buy now gives
    // 4, so its style ids are 0, 0, 0, 0, 1, 1, 1; a single word is styled throughout.
    const from = words.lastIndexOf(' ') + 1
    return layer(refOf(nth), each.inComponent ? '1:1' : '0:1', `b${String(nth).padStart(2, '0')}`, {
      type: 'TEXT',
      name,
      visible: !each.isHidden,
      textCase: each.inCapitals ? 'UPPER' : 'ORIGINAL',
      textData: each.isStyled
        ? {
            characters: words,
            characterStyleIDs: Array.from({ length: words.length }, (_, i) => (i < from ? 0 : 1)),
            styleOverrideTable: [{ styleID: 1, fontSize: 30 }],
          }
        : { characters: words },
    })
  }
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', 'a1', { type: 'SYMBOL', name: 'Main' }),
      layer('1:2', '0:1', 'a2', { type: 'SYMBOL', name: 'Card' }),
      layer('1:3', '1:2', 'a1', { type: 'INSTANCE', name: 'Inner', symbolData: { symbolID: '1:1' } }),
      ...texts.map(text),
      ...instances.map(({ isCard }, i) =>
        layer(`3:${i + 1}`, '0:1', `c${i}`, {
          type: 'INSTANCE',
          name: 'Placed',
          symbolData: { symbolID: isCard ? '1:2' : '1:1' },
        }),
      ),
    ),
  )
  const { engine } = ed
  // Turns a refused command into a fault, so that a failed setup step isn't taken for a search
  // problem. The returned id is meaningful only for commands that create something.
  const run = (name: Parameters<typeof engine.runCommand>[0], args: object) => {
    const { status, created } = engine.runCommand(name, { ...args })
    if (status) throw new Fault(`${name} is refused`)
    return created[0]!
  }
  const collection = run('CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
  const dark = run('ADD_VARIABLE_MODE', { collection, name: 'Dark' })
  const variable = run('CREATE_VARIABLE', { collection, type: 'STRING', name: 'Words' })
  const [light] = engine.variableCollections().find(({ id }) => id === collection)!.modes
  run('SET_VARIABLE_VALUE', { variable, mode: light!.modeId, value: VALUES.light })
  run('SET_VARIABLE_VALUE', { variable, mode: dark, value: VALUES.dark })
  for (const [nth, { by, inComponent }] of texts.entries()) {
    if (by === 'variable') run('BIND_VARIABLE', { refs: [refOf(nth)], target: 'TEXT_DATA', variable })
    if (by === 'property' && inComponent)
      run('ADD_COMPONENT_PROPERTY', { ref: '1:1', type: 'TEXT', name: `Words ${nth}`, bind: [refOf(nth)] })
  }
  for (const [i, { isDark, isCard, retyped }] of instances.entries()) {
    const ref = `3:${i + 1}`
    if (isDark) run('SET_VARIABLE_MODE', { refs: [ref], collection, mode: dark })
    // Ids inside instances are paths: the first text in a card placed as 3:1 is I3:1;1:3;2:1, and
    // I3:1;2:1 if the component is placed directly.
    for (const { nth, words } of retyped)
      if (texts[nth]?.inComponent && texts[nth].by !== 'variable')
        engine.setProps([`I${ref};${isCard ? '1:3;' : ''}${refOf(nth)}`], { textData: { characters: words } })
  }
  return ed
}

/** Returns the text that each text layer must show, by id. `isDriven`: whether a variable sets it. */
function expectedTexts({ texts, instances }: Case): Map<string, { words: string; isDriven: boolean }> {
  const shown = new Map<string, { words: string; isDriven: boolean }>()
  for (const [nth, { words, by, inComponent }] of texts.entries()) {
    const isDriven = by === 'variable'
    shown.set(refOf(nth), { words: isDriven ? VALUES.light : words, isDriven })
    if (!inComponent) continue
    // Nothing retypes the card's inner instance or switches its mode, so it shows the same words
    // as the component.
    shown.set(`I1:3;${refOf(nth)}`, shown.get(refOf(nth))!)
    for (const [i, { isCard, isDark, retyped }] of instances.entries()) {
      // The last retyping wins, because in openDocument each one overwrites the one before.
      const own = retyped.findLast((each) => each.nth === nth)?.words ?? words
      shown.set(`I3:${i + 1};${isCard ? '1:3;' : ''}${refOf(nth)}`, {
        words: isDriven ? VALUES[isDark ? 'dark' : 'light'] : own,
        isDriven,
      })
    }
  }
  return shown
}

type Editor = Awaited<ReturnType<typeof openDocument>>

/** Returns one letter per character: "L" for the large font size, "s" otherwise. */
const characterSizes = ({
  textData: { characters = '', characterStyleIDs: ids = [], styleOverrideTable = [] } = {},
}: NodeRecord) =>
  Array.from({ length: characters.length }, (_, i) => {
    // A missing style id counts as 0, the base style. Buy now with a styled last word gives
    // ssssLLL.
    const style = styleOverrideTable.find(({ styleID }) => styleID === (ids[i] ?? 0))
    return style?.fontSize ? 'L' : 's'
  }).join('')

const textLayersIn = ({ engine }: Editor) =>
  new Map(
    engine
      .readNodes(['0:1'], { subtree: true })
      .filter(({ type }) => type === 'TEXT')
      .map((node) => [node.guid, node]),
  )

/**
 * Compares only the layers in the map, so a caller can leave out those it expects nothing of. A
 * missing layer reads as undefined and fails.
 */
function expectTexts(faultPrefix: string, ed: Editor, expected: ReadonlyMap<string, string>) {
  const texts = textLayersIn(ed)
  for (const [ref, words] of expected) {
    const is = texts.get(ref)?.textData?.characters
    if (is !== words) throw new Fault(`${faultPrefix} { ${ref}: ${JSON.stringify({ is, wanted: words })}`)
  }
}

/**
 * Searches and replaces random text. The search must find the same matches as a simple search in the visible text,
 * replacing must not change anything else, and one undo must restore the document.
 */
export const find: PropertyTest<Case> = {
  generateCase(d) {
    const texts = Array.from({ length: d.int(1, 6) }, () => randomTextLayer(d))
    const instances = Array.from({ length: d.int(0, 3) }, () => ({
      isCard: d.is(0.4),
      isDark: d.is(0.4),
      retyped: Array.from({ length: d.int(0, 2) }, () => ({ nth: d.int(0, 5), words: randomPhrase(d) })),
    }))
    return {
      texts,
      instances,
      query: d.is(0.8) ? d.of(WORDS) : randomPhrase(d),
      replaceWith: d.of([...WORDS, '', 'Sell it']),
      matchCase: d.is(0.25),
      wholeWords: d.is(0.25),
      only: d.is(0.3) ? d.int(0, 5) : null,
    }
  },
  async checkCase(each) {
    const ed = await openDocument(each)
    const { engine } = ed
    try {
      const shown = expectedTexts(each)
      // Checks the setup before the search, so that a wrong text isn't reported as a wrong match.
      expectTexts('it shows other words', ed, new Map([...shown].map(([ref, { words }]) => [ref, words])))
      const found = searchLayers(readPageForFind(ed, '0:1'), each.query, each)
      // The first record is the page itself and is skipped. Hidden layers stay in, as the search
      // is expected to find them too.
      for (const { guid: ref, name = '', type } of engine.readNodes(['0:1'], { subtree: true }).slice(1)) {
        const inWords = findMatches(shown.get(ref)?.words ?? '', each)
        // A name counts only if the words have no match, and the ranges then refer to the name.
        const wanted = inWords.length ? inWords : findMatches(name, each)
        const { ranges = [], label } = found.find(({ id }) => id === ref) ?? {}
        if (JSON.stringify(ranges) !== JSON.stringify(wanted))
          throw new Fault(`found elsewhere { ${type} ${ref} ${JSON.stringify({ label, ranges, wanted })}`)
      }
      const inText = found.filter(({ inText }) => inText)
      if (!inText.length) return
      // Wraps the index: with 3 matching layers, 5 picks the third.
      const chosen = each.only === null ? inText : [inText[each.only % inText.length]!]
      const records = () => recordsAsJson(decodeMessage(engine.encodeDocumentKiwi({ derived: false })))
      const before = records()
      const from = engine.undoAt()
      const looks = new Map([...textLayersIn(ed)].map(([ref, node]) => [ref, characterSizes(node)]))
      replaceInLayers(ed, each, chosen)
      const what = each.only === null ? 'all replaced' : 'one replaced'
      const after = new Map<string, string>()
      const texts = textLayersIn(ed)
      for (const [id, { words, isDriven }] of shown) {
        if (!chosen.some((one) => one.id === id)) {
          // If the same text was replaced in the main component, this instance's text has followed it. Otherwise expect
          // the old text.
          if (!chosen.some((one) => id.endsWith(`;${one.id.replace('I', '')}`))) after.set(id, words)
          continue
        }
        // Text set by a variable must keep its words even when chosen, so it gets no ranges.
        const places = isDriven ? [] : findMatches(words, each)
        after.set(
          id,
          replaceRanges(words, places, () => each.replaceWith),
        )
        // Text that is replaced by equal text keeps its styles.
        if (after.get(id) === words) continue
        const look = looks.get(id)!
        // Inserted text takes the style of the first character it replaces. Replacing the last
        // word of Buy now, ssssLLL, with Sell it gives ssss and seven L.
        const wanted = replaceRanges(look, places, (at) => look[at]!.repeat(each.replaceWith.length))
        const is = characterSizes(texts.get(id)!)
        if (is !== wanted)
          throw new Fault(`${what}, with other looks { ${id} ${JSON.stringify({ is, wanted })}`)
      }
      expectTexts(what, ed, after)
      // If nothing was recorded, an undo would take back a step of the setup instead.
      if (engine.undoAt() === from) return
      engine.undo()
      const unlike = describeFirstDifference(before, records())
      if (unlike) throw new Fault(`undo of replacing { ${unlike}`)
    } finally {
      engine.destroy()
    }
  },
}
