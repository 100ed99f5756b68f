/*
 * Checks text layout by setting strings and comparing lines, runs, glyph ids and positions with
 * known values, or with a second way of getting the same result. A plain label is enough where
 * characters, fields and a width decide the outcome; tests of hugging, splitting and editing use
 * an engine with one text layer. Fonts and cached shapes are shared between the tests, so the
 * shaping counter is compared with its earlier value and not with a fixed number. Expected pixel
 * values depend on the fonts that are loaded before the first test. Random texts come from fixed
 * seeds, so a failure can be repeated.
 */
import { LineBreaker } from 'linebreak'
import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer, random, testEngine } from '../fixture.ts'
import type { Fields } from '../layer.ts'
import { startTextInNode } from './fixture.ts'
import { fontTableOf } from './font-file.ts'
import { canSkipGlyphComposition } from './glyph-substitutions.ts'
import { findLineBreaks } from './line-breaks.ts'
import { splitIntoElements, type TextGrouping } from './text-elements.ts'
import { specForLabel, textSpecOf } from './text-spec.ts'
import type { TextLayout } from './text-types.ts'
import { layOutLabel, textLayoutOf, texts } from './texts.ts'

beforeAll(startTextInNode)

/**
 * Lays out a label at 16 px unless `fields` says otherwise. Tests that need lists or styled runs
 * put their own `textData` into `fields`.
 */
const set = (characters: string, fields: Partial<Fields> = {}, width?: number) =>
  layOutLabel(specForLabel(characters, { fontSize: 16, ...fields }), width)
/**
 * The slices keep trailing spaces and line break characters, so joining them gives the whole text
 * again.
 */
const linesOf = (characters: string, fields: Partial<Fields>, width: number) =>
  set(characters, fields, width).lines.map((line) => characters.slice(line.from, line.to))

// Some rows work as pairs. At 121 px three words of four letters fit on a line, so at 130 px it is
// balancing that moves the third one down. The PRETTY row repeats the text and width of the row
// for "as many words as fit", and differs by taking "cccc" along to the last line. The soft hyphen
// rows show that 98 px has room for "Hauptschiff" with its visible hyphen, while 88 px hasn't.
test.each([
  ['words', 'one two three four', {}, 70, ['one two ', 'three ', 'four']],
  ['a word longer than the line', 'incomprehensible', {}, 60, ['incomp', 'rehensi', 'ble']],
  ['line breaks of its own, and an empty end', 'a\u2028b\n', {}, 200, ['a\u2028', 'b\n', '']],
  ['lines that end as some systems write it', 'a b\r\n\r\nc\r', {}, 200, ['a b\r\n', '\r\n', 'c\r', '']],
  [
    'lines of one length',
    'aaaa bbbb cccc dddd',
    { textWrapStyle: 'BALANCE' },
    130,
    ['aaaa bbbb ', 'cccc dddd'],
  ],
  ['as many words as fit', 'aaaa bbbb cccc d', {}, 121, ['aaaa bbbb cccc ', 'd']],
  ['words of Thai, which has no spaces', 'ภาษาไทยเป็นภาษา', {}, 50, ['ภาษา', 'ไทย', 'เป็น', 'ภาษา']],
  [
    'parts of a word at soft hyphens',
    'Haupt\u00adschiff\u00adfahrt',
    {},
    98,
    ['Haupt\u00adschiff\u00ad', 'fahrt'],
  ],
  [
    'and leaves room for the hyphen',
    'Haupt\u00adschiff\u00adfahrt',
    {},
    88,
    ['Haupt\u00ad', 'schiff\u00adfahrt'],
  ],
  ['no lonely last word', 'aaaa bbbb cccc d', { textWrapStyle: 'PRETTY' }, 121, ['aaaa bbbb ', 'cccc d']],
] as const)('a text breaks into %s', (_, characters, fields, width, lines) => {
  expect(linesOf(characters, fields as Partial<Fields>, width)).toEqual(lines)
})

// The indent of 40 px exceeds the box of 5 px, and the second box has a negative width. Each line
// must still take at least one character, or breaking would never end. An empty text keeps one
// empty line.
test('a box that is too narrow for any text still gets a finite number of lines', () => {
  expect(linesOf('ab\n c', { paragraphIndent: 40 }, 5)).toEqual(['a', 'b\n', ' ', 'c'])
  expect(linesOf('', {}, -10)).toEqual([''])
})

test.each([
  ['1111', { fontVariantNumericSpacing: 'TABULAR' }],
  ['11/22', { fontVariantNumericFraction: 'DIAGONAL' }],
] as const)('a box that hugs %s follows %j', (characters, fields) => {
  const text = { type: 'TEXT', textAutoResize: 'WIDTH_AND_HEIGHT', fontSize: 40, textData: { characters } }
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', text)))
  // Changing the font size first makes the engine measure the box, so `before` is a width that
  // fits the text without the tested feature.
  engine.setProps(['1:1'], { fontSize: 41 })
  const before = engine.readNode('1:1')?.size?.x
  engine.setProps(['1:1'], fields)
  const { runs } = textLayoutOf(engine.it.doc.node('1:1')!)
  const width = runs.reduce((sum, run) => sum + run.advances.reduce((all, each) => all + each, 0), 0)
  // The text has one line, so the advances of all runs add up to its width. The box rounds that up
  // to a whole pixel.
  expect(engine.readNode('1:1')?.size?.x).toBe(Math.ceil(width))
  expect(engine.readNode('1:1')?.size?.x).not.toBe(before)
})

test('a soft hyphen is visible only where a line breaks', () => {
  const text = 'Haupt\u00adschiff\u00adfahrt'
  // Returns the line and the right edge of each run that was added to the text, which here can
  // only be hyphens.
  const hyphens = (fields: Partial<Fields>, width?: number) =>
    set(text, fields, width)
      .runs.filter((run) => run.added)
      .map((run) => [run.line, Math.round(run.x + run.advances[0])])
  expect(hyphens({})).toEqual([])
  expect(hyphens({}, 98)).toEqual([[0, 92]])
  // The line with its hyphen is 92 px wide, so aligning it to the right of 98 px moves it by 6 px.
  expect(hyphens({ textAlignHorizontal: 'RIGHT' }, 98)).toEqual([[0, 98]])
  // A single word has no spaces that could be widened
  expect(hyphens({ textAlignHorizontal: 'JUSTIFIED' }, 98)).toEqual([[0, 92]])
})

test('letter spacing skips invisible characters and keeps clear of the list number', () => {
  const letterSpacing = { value: 40, units: 'PERCENT' } as const
  // The spacing is 40% of 16 px, so a soft hyphen that received it would make the word 6.4 px
  // wider.
  expect(set('mid\u00adnight', { letterSpacing }).width).toBeCloseTo(set('midnight', { letterSpacing }).width)
  const textData = { characters: 'a', lines: [{ lineType: 'ORDERED_LIST' as const }] }
  const gapOf = (fields: Partial<Fields>) => {
    const { lines, runs } = set('', { textData, ...fields })
    const [marker] = runs.filter((run) => run.added)
    // Positions alternate between x and y, so the second to last number is the x of the marker's
    // last glyph. Adding its advance gives the marker's right edge, and the rest up to the line's
    // start is the gap.
    return lines[0].x - marker.positions.at(-2)! - marker.advances.at(-1)!
  }
  expect(gapOf({ letterSpacing })).toBeCloseTo(gapOf({}))
})

test('small capitals keep their accents', () => {
  // The accent shares cluster 0 with its x, and y follows at index 2. A second run would mean that
  // the text was split, which could part an accent from its letter.
  const [run, more] = set('x\u0302y', { textCase: 'SMALL_CAPS' }).runs
  expect([[...run.clusters], more]).toEqual([[0, 0, 2], undefined])
})

// A lone tab is as wide as the distance between two stops. Up to 39 digits before the tab move its
// start through many places between stops. The x must land on a multiple of that distance, and at
// least half a digit after the digits' end; a nearer stop is passed over.
test('a tab skips a tab stop that is too close', () => {
  const stop = set('\t').width
  const letters = '0'.repeat(40)
  for (let i = 1; i < letters.length; i++) {
    const layout = set(`${letters.slice(0, i)}\tx`)
    const [before, , after] = layout.runs
    const end = before.advances.reduce((sum, each) => sum + each, 0)
    expect(after.x / stop).toBeCloseTo(Math.round(after.x / stop), 3)
    expect(after.x - end).toBeGreaterThan(before.advances[0] / 2 - 0.01)
  }
})

// Line heights as measured in a browser
test.each([
  [12, 15],
  [13, 16],
  [16, 20],
  [20, 24],
  [32, 39],
])('a line of %i px is %i px high', (fontSize, height) => expect(set('Ag', { fontSize }).height).toBe(height))

// The deeper item starts its own count with letters, and the outer list goes on with 3 after it.
// Each level moves the text 24 px to the right.
test('lists continue their numbers on each level', () => {
  const list = (level: number) => ({ lineType: 'ORDERED_LIST' as const, indentationLevel: level })
  const textData = { characters: 'a\nb\nc\nd', lines: [list(1), list(1), list(2), list(1)] }
  const layout = set('', { textData })
  const { fonts } = texts()
  // Markers aren't part of the text, so they are compared by glyph ids, looked up in the font
  // instance of the first run.
  const glyphs = (text: string) =>
    [...text].map((sign) => fonts.glyphOf(layout.runs[0].instance, sign.charCodeAt(0)))
  const markers = layout.runs.filter((run) => run.added).map((run) => [...run.ids])
  expect(markers).toEqual(['1.', '2.', 'a.', '3.'].map(glyphs))
  expect(layout.lines.map((line) => line.x)).toEqual([24, 24, 48, 24])
})

test('truncated text ends with an ellipsis that fits', () => {
  const layout = set('A sentence that is too long', { textTruncation: 'ENDING', maxLines: 1 }, 120)
  expect(layout.lines).toHaveLength(1)
  // 13 characters stay, "A sentence th", followed by the ellipsis, whose width is included in the
  // line's width. Text that fits reports -1.
  expect(layout.truncatedAt).toBe(13)
  expect(layout.lines[0].width).toBeLessThanOrEqual(120)
  expect(set('Short', { textTruncation: 'ENDING', maxLines: 1 }, 120).truncatedAt).toBe(-1)
})

test('justified lines end at the edge, all but the last', () => {
  const { runs, lines } = set('aa bb cc dd ee', { textAlignHorizontal: 'JUSTIFIED' }, 70)
  const ends = lines.map((line) => line.x + line.width)
  expect(ends.slice(0, -1).every((end) => Math.abs(end - 70) < 0.01)).toBe(true)
  expect(ends.at(-1)).toBeLessThan(60)
  // The space at the end of a wrapped line overhangs the edge as a run of its own, so there are
  // more runs than lines.
  expect(runs.length).toBeGreaterThan(lines.length)
})

test.each([
  ['letters without spaces', 'あいうえおかきくけこさしすせそ', 70],
  ['those beside a word', 'あいう ABC えおかきくけこさし', 70],
])('justified lines move %s apart, evenly', (_, characters, width) => {
  const { runs, lines } = set(characters, { textAlignHorizontal: 'JUSTIFIED' }, width)
  const plain = set(characters, {}, width)
  // Subtracts the advances of the same text set without justification, glyph by glyph. This needs
  // both layouts to have the same runs in the same order.
  const wider = runs.flatMap(({ advances, line }, i) =>
    [...advances].map((advance, at) => [line, advance - plain.runs[i].advances[at]]),
  )
  const first = lines[0]
  expect(first.x + first.width).toBeCloseTo(width)
  const added = wider.filter(([line, more]) => line === 0 && more > 0.01).map(([, more]) => more)
  expect(added.length).toBeGreaterThan(2)
  expect(Math.max(...added) - Math.min(...added)).toBeLessThan(0.01)
})

test('Hebrew text inside Latin text runs from right to left', () => {
  const text = 'ab אבג cd'
  const places = new Map<number, number>()
  // Maps each index in the text to its x. Sorting by x then gives the letters as they stand from
  // left to right, so the Hebrew ones come out in reverse.
  for (const run of set(text).runs) run.clusters.forEach((at, i) => places.set(at, run.positions[i * 2]))
  const order = [...places].sort((a, b) => a[1] - b[1]).map(([at]) => text[at])
  expect(order.join('')).toBe('ab גבא cd')
})

test('a letter that becomes two in capitals keeps one index in the text', () => {
  const [run] = set('aßb', { textCase: 'UPPER' }).runs
  // Both capitals S point to index 1, so b stays at 2 and doesn't move to 3. Carets and selections
  // need indexes of the original text.
  expect([...run.clusters]).toEqual([0, 1, 1, 2])
})

// The language is decided for each paragraph: the i of the first line becomes a dotted capital,
// while "info" on the second line gets the plain I.
test('capitals of a Turkish paragraph keep the dot of the i', () => {
  const glyphs = (text: string, textCase: 'UPPER' | 'LOWER' | 'ORIGINAL') =>
    set(text, { textCase }).runs.map(({ line, ids }) => [line, ...ids])
  expect(glyphs('giriş ışık\ninfo', 'UPPER')).toEqual(glyphs('GİRİŞ IŞIK\nINFO', 'ORIGINAL'))
  expect(glyphs('GİRİŞ IŞIK\nINFO', 'LOWER')).toEqual(glyphs('giriş ışık\ninfo', 'ORIGINAL'))
})

// Greek capitals lose their accents, except a single ή, which is a word of its own. Where the lost
// accent kept two vowels apart, a diaeresis takes over, as in ΜΑΪΟΣ. In lower case a sigma at the
// end of a word becomes ς, but not in the abbreviation Σ΄.
test.each([
  ['UPPER', 'Μάιος, ΐδιος ή Ήλιος', 'ΜΑΪΟΣ, ΪΔΙΟΣ Ή ΗΛΙΟΣ'],
  ['LOWER', 'Ο ΟΔΥΣΣΕΑΣ. Σ΄ ΑΓΑΠΩ', 'ο οδυσσεας. σ΄ αγαπω'],
  ['TITLE', 'έλλη καλός', 'Έλλη Καλός'],
] as const)('Greek words are written as in Greek in %s', (textCase, characters, shown) => {
  const glyphs = (text: string, fields: Partial<Fields>) =>
    set(text, fields).runs.flatMap(({ ids }) => [...ids])
  expect(glyphs(characters, { textCase })).toEqual(glyphs(shown, {}))
})

test('trimming to cap height and baseline removes the space above and below the letters', () => {
  const trimmed = set('Ag', { fontSize: 100, leadingTrim: 'CAP_HEIGHT' })
  expect(trimmed.height).toBeCloseTo(72.75, 1)
  // A baseline equal to the height means that nothing is kept below it, so the tail of the g hangs
  // out of the box.
  expect(trimmed.lines[0].baseline).toBeCloseTo(72.75, 1)
})

// These words contain pairs that fonts move closer together. Shaping the coloured letter
// separately would lose that kerning and widen the word.
test("colouring one letter doesn't change the width of a word", () => {
  const blue = [{ type: 'SOLID', color: { r: 0, g: 0, b: 1, a: 1 } }]
  const styleOverrideTable = [{ styleID: 1, fillPaints: blue }]
  for (const characters of ['To', 'Wave', 'AVA'])
    expect(
      set(characters, { textData: { characters, characterStyleIDs: [1], styleOverrideTable } } as never)
        .width,
    ).toBeCloseTo(set(characters).width, 2)
})

test('equal words are shaped once, for all sizes and widths', () => {
  set('Only shaped once', {}, 90)
  const before = texts().fonts.stats.shapings
  // Narrower boxes break the lines elsewhere, but the words were already shaped at 90 px.
  for (const width of [80, 70, 60, 50]) set('Only shaped once', {}, width)
  expect(texts().fonts.stats.shapings).toBe(before)
})

test('tabs line up the columns of a table', () => {
  const places = (characters: string) => {
    // The text after a tab starts a new run, so the run that begins with x shows where its column
    // starts.
    const run = set(characters).runs.find(({ from }) => characters[from] === 'x')
    return run?.x
  }
  expect(places('a\tx')).toBe(places('il\tx'))
  expect(places('wide enough\tx')).toBeGreaterThan(places('a\tx') as number)
})

test('a text is split into characters, words and lines without white space', () => {
  const characters = 'One é two\n three'
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', { type: 'TEXT', size: { x: 62, y: 90 }, textData: { characters } })),
  )
  const node = engine.it.doc.node('1:1')!
  const parts = (grouping: TextGrouping) =>
    splitIntoElements(node, grouping).map(({ from, to }) => characters.slice(from, to))
  expect(parts('CHARACTER').join('')).toBe('Oneétwothree')
  expect(parts('WORD')).toEqual(['One', 'é', 'two', 'three'])
  expect(parts('LINE')).toEqual(['One é two', 'three'])
  // Skips the é in the middle. The line's box must reach from the left of its first word to the
  // right of its last one.
  const [one, , two] = splitIntoElements(node, 'WORD')
  const [line] = splitIntoElements(node, 'LINE')
  expect(line!.box.width).toBeCloseTo(two!.box.x + two!.box.width - one!.box.x)
})

/**
 * A letter that is repeated in `letters` is picked more often, so the string also sets the
 * frequencies.
 */
const pickFrom = (next: () => number, letters: string, count: number) =>
  Array.from({ length: count }, () => letters[Math.floor(next() * letters.length)]).join('')

test("the fast path for plain sentences finds the same line breaks as Unicode's rules", () => {
  const next = random(1)
  for (let i = 0; i < 60_000; i++) {
    // Texts of 2 to 8 characters, with many spaces and signs, since the rules depend on which
    // characters are next to each other.
    const text = pickFrom(next, "aaaé11    .,:;!?'’()", 2 + (i % 7))
    const breaker = new LineBreaker(text)
    const ends: number[] = []
    for (let at = breaker.nextBreak(); at; at = breaker.nextBreak()) ends.push(at.position)
    // Compares joined strings first and calls `expect` only on a difference, which keeps 60,000
    // rounds fast.
    if (findLineBreaks(text).ends.join() !== ends.join())
      expect(findLineBreaks(text).ends, text).toEqual(ends)
  }
})

test('combining marks are turned off for Latin text only where that changes nothing', () => {
  const { fonts } = texts()
  const { instance } = fonts.resolveInstance('Inter', 'Regular', 16)
  const glyphsOf = (text: string) =>
    new Set([...text].map((one) => fonts.glyphOf(instance, one.charCodeAt(0))))
  const gsub = fontTableOf(instance.face.bytes, 0, 'GSUB')
  // The 95 printable characters of ASCII, codes 32 to 126.
  const latin = String.fromCharCode(...Array.from({ length: 95 }, (_, i) => 32 + i))
  expect(canSkipGlyphComposition(gsub, glyphsOf(latin))).toBe(true)
  // An accent replaces the dot of an i, and a combining circle encloses its letter
  for (const text of ['i\u0301', 'B\u20dd'])
    expect(canSkipGlyphComposition(gsub, glyphsOf(text)), text).toBe(false)
  const text = pickFrom(random(2), `${latin}éİğß“”`, 5000)
  // The second call goes to HarfBuzz directly, so any shortcut that `fonts.shape` takes must give
  // identical glyphs and positions.
  expect(fonts.shape(instance, text, false, [])).toEqual(
    fonts.hb.shape(fonts.shaperFontOf(instance), text, false, []),
  )
})

test('editing a text gives the same layout as setting it from scratch', () => {
  const next = random(3)
  const line = (i: number) => ({ lineType: i % 3 ? 'ORDERED_LIST' : 'PLAIN', indentationLevel: i % 3 })
  const characters = pickFrom(next, 'AVTo  fi\n', 300)
  // The last nine of every 40 characters are 20 px high, and the paragraphs alternate between
  // plain text and two list levels, so edits meet changes of style and numbering.
  const textData = {
    characters,
    characterStyleIDs: [...characters].map((_, i) => Number(i % 40 > 30)),
    styleOverrideTable: [{ styleID: 1, fontSize: 20 }],
    lines: characters.split('\n').map((_, i) => line(i)),
  }
  const fields = { type: 'TEXT', textAutoResize: 'HEIGHT', size: { x: 90, y: 10 }, textData }
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', fields)))
  const node = engine.it.doc.node('1:1')!
  // Reduces runs to their clusters and positions, which is what has to agree however a layout was
  // reached.
  const seen = ({ lines, runs }: TextLayout) => [
    lines,
    runs.map((run) => [run.clusters, run.positions].join()),
  ]
  for (let i = 0; i < 150; i++) {
    const old = node.get('textData')?.characters ?? ''
    const from = Math.floor(next() * old.length)
    if (i % 5) {
      // Inserts up to two characters and deletes up to one. In round 2 two are inserted, in round
      // 3 one is deleted, and in round 6 the text stays the same.
      const typed = old.slice(0, from) + pickFrom(next, 'AV \n', i % 3) + old.slice(from + (i % 2))
      engine.setProps(['1:1'], { textData: { characters: typed } })
    } else {
      engine.setStyleRange({ from, to: from + 6 })
      engine.setProps(['1:1'], { fontSize: i % 2 ? 20 : 12 })
    }
    // The width of 90 is that of the layer, whose box grows in height alone. Comparing after each
    // round shows which edit first left something outdated.
    expect(seen(textLayoutOf(node))).toEqual(seen(layOutLabel(textSpecOf(node.rec), 90)))
  }
})

test.each([
  ['over a sigma', 'σ\u0302z'],
  ['over a tall beta', 'β\u0308z'],
  ['under a gamma', 'γ\u0323z'],
  ['over one another', 'σ\u0302\u0304z'],
  ['over a letter that knows its place', 'x\u0304z'],
])('signs of formulas stand %s', (_, characters) => {
  const { ids, positions, instance } = set(characters, { fontSize: 100 }).runs[0]
  const { fonts } = texts()
  // Leaves out the z at the end, so the boxes are those of the letter and its signs.
  const boxes = [...ids].slice(0, -1).map((id, i) => {
    const { x, y, width, height } = fonts.hb.glyphBounds(fonts.shaperFontOf(instance), id)!
    // Glyph bounds are relative to the font size, hence the factor of 100, and y grows downwards.
    const [left, top] = [positions[i * 2] + x * 100, positions[i * 2 + 1] + y * 100]
    return { middle: left + width * 50, top, bottom: top + height * 100 }
  })
  // Compares each sign with all glyphs before it, so signs over one another must also clear each
  // other. Centres may differ by less than 3% of the font size.
  for (const [i, sign] of boxes.entries())
    for (const below of boxes.slice(0, i)) {
      expect(Math.abs(sign.middle - below.middle)).toBeLessThan(3)
      expect(sign.bottom < below.top || sign.top > below.bottom).toBe(true)
    }
})
